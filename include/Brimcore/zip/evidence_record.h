// Keeps an archive's signature provable after its certificates have expired: a chain of time-stamps, the first over the
// signature, each further one over the one before it.

#pragma once

#include <Brimcore/zip/timestamp.h>

class BRIMCORE_API ZuZipEvidenceRecord : public ZuObject {
public:
    // What the check of the whole archive's signature said of this record; 0 when it proves the signature.
    virtual unsigned int getStatus() = 0;
    virtual unsigned int getVersion() = 0;
    virtual unsigned int getTimestampCount() = 0;
    // The oldest is the first; empty behind the last.
    virtual ZuPtr<ZuZipTimestamp> getTimestamp(unsigned int index) = 0;

protected:
    virtual ~ZuZipEvidenceRecord() = default;
};

// Readers and writers of ZIP archives offer this to list the evidence records of the archive.
class BRIMCORE_API ZuZipEvidenceRecordList : public ZuObject {
public:
    virtual unsigned int getEvidenceRecordCount() = 0;
    virtual ZuPtr<ZuZipEvidenceRecord> getEvidenceRecord(unsigned int index) = 0;

protected:
    ~ZuZipEvidenceRecordList() = default;
};
