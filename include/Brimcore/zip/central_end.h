// The records that close a ZIP archive.

#pragma once

#include <Brimcore/foundation/object.h>

class BRIMCORE_API ZuZipCentralEnd : public ZuObject {
public:
    virtual unsigned short getVersionCreatedBy() = 0;
    virtual unsigned short getVersionToExtract() = 0;
    virtual unsigned int getSegment() = 0;
    virtual unsigned long long getSegmentItemCount() = 0;
    virtual unsigned long long getItemCount() = 0;
    virtual unsigned long long getDirectorySize() = 0;
    virtual unsigned long long getDirectoryOffset() = 0;
    virtual unsigned int getDirectorySegment() = 0;
    virtual wchar_t const* getComment() = 0;

protected:
    ~ZuZipCentralEnd() = default;
};

// The end records of an archive whose directory is compressed or encrypted.
class BRIMCORE_API ZuZipCentralEndCompress : public ZuZipCentralEnd {
public:
    virtual unsigned long long getCompressSize() = 0;
    virtual unsigned long long getNormalSize() = 0;
    virtual unsigned short getCompressMethodID() = 0;
    virtual unsigned int getEncryptMethod(unsigned int* keyBits, unsigned int* flags) = 0;
    virtual unsigned int getHashAlgID() = 0;

protected:
    virtual ~ZuZipCentralEndCompress() = default;
};
