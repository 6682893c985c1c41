// One run of type detection.

#pragma once

#include <Brimcore/archive/archive_detection.h>

class FileFormat {
public:
    // With details a ZIP archive's version and encryption are read, too.
    ZU_ARCHIVE_TYPE getFormat(bool details, wchar_t const* path, unsigned int length, ZuStream* stream);
    // The first takes a whole path, the other only what stands behind its dot.
    static ZU_ARCHIVE_TYPE getFormatByExtension(wchar_t const* path, unsigned int length);
    static ZU_ARCHIVE_TYPE getFormatByExtend(wchar_t const* extension);

    unsigned int archiveInfo = 0;
    ZU_ENCRYPT_METHOD encryptAlgorithm = ZU_ENCRYPT_NONE;
    unsigned int encryptBitLength = 0;
    unsigned int encryptFlags = 0;

private:
    ZU_ARCHIVE_TYPE detect(bool details, ZU_ARCHIVE_TYPE byName);
    ZU_ARCHIVE_TYPE checkZip(bool details);
    ZU_ARCHIVE_TYPE checkHeader();
    ZU_ARCHIVE_TYPE checkVolume();
    bool isZeros(std::size_t size);
    ZU_ARCHIVE_TYPE checkEncoding(ZU_ARCHIVE_TYPE hint);
    ZU_ARCHIVE_TYPE checkEncodedBody(ZuStream* lines, ZU_ARCHIVE_TYPE hint);
    ZU_ARCHIVE_TYPE checkCab();
    ZU_ARCHIVE_TYPE checkPGP();
    void readHeader();

    ZuBuffer header_;
    unsigned int headerLength_ = 0;
    ZuPtr<ZuStream> stream_;
};
