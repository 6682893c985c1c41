// The end of central directory record with its ZIP64 companions. It is part of the writer or reader that holds it, and
// is copied from one to the other.

#pragma once

#include <Brimcore/foundation/stream.h>
#include <Brimcore/zip/central_end.h>

#include <optional>

// Ten times the version of the format that archives are written in. Nobody can say what a newer one will hold.
inline constexpr unsigned short newestZipVersion = 65;

// How the directory itself is compressed, encrypted and checked.
struct ZipDirectoryCoding {
    unsigned short compressMethod = 0;
    unsigned long long compressSize = 0;
    unsigned long long normalSize = 0;
    unsigned short encryptMethod = 0;
    unsigned short keyBits = 0;
    unsigned short encryptFlags = 0;
    unsigned short hashAlgorithm = 1;
    ZuBuffer hash;

    bool isCoded() const { return compressMethod != 0 || encryptMethod != 0; }
};

class ZipCentralDirEnd : public ZuZipCentralEndCompress {
public:
    unsigned int addRef() override { return 0; }
    unsigned int release() override { return 0; }
    void* getInterface(unsigned int id) override { return partOf<ZuZipCentralEnd, ZuZipCentralEndCompress>(this, id); }

    unsigned short getVersionCreatedBy() override { return versionMadeBy_; }
    unsigned short getVersionToExtract() override { return versionNeeded_; }
    unsigned int getSegment() override { return segment_; }
    unsigned long long getSegmentItemCount() override { return segmentItemCount_; }
    unsigned long long getItemCount() override { return itemCount_; }
    unsigned long long getDirectorySize() override { return directorySize_; }
    unsigned long long getDirectoryOffset() override { return directoryOffset_; }
    unsigned int getDirectorySegment() override { return directorySegment_; }
    wchar_t const* getComment() override { return comment_; }
    unsigned long long getCompressSize() override { return coding_.compressSize; }
    unsigned long long getNormalSize() override { return coding_.normalSize; }
    unsigned short getCompressMethodID() override { return coding_.compressMethod; }
    unsigned int getEncryptMethod(unsigned int* keyBits, unsigned int* flags) override;
    unsigned int getHashAlgID() override { return coding_.hashAlgorithm; }

    void setSegmentItemCount(unsigned long long count) { segmentItemCount_ = count; }
    void setItemCount(unsigned long long count) { itemCount_ = count; }
    void setDirectorySize(unsigned long long size) { directorySize_ = size; }
    void setDirectoryOffset(unsigned long long offset) { directoryOffset_ = offset; }
    void setDirectorySegment(unsigned int segment) { directorySegment_ = segment; }
    // 104 when it has no room in the record.
    void setComment(wchar_t const* comment);
    void setVersionNeeded(unsigned short version) { versionNeeded_ = version; }

    ZipDirectoryCoding& getCoding() { return coding_; }

    // Where the first of the records stands.
    unsigned long long getRecordOffset() const { return recordOffset_; }
    unsigned int getRecordSegment() const { return recordSegment_; }

    // Then the records are those of an archive inside this one, whose own end is missing.
    bool isFollowedByHeaders() const { return isFollowedByHeaders_; }

    // Finds the record at the end of the archive's last segment; tailLength counts all that comes from it on.
    static bool find(ZuStream* stream, unsigned long long* offset, unsigned int* tailLength);
    // False when there is none; load also reads the records.
    bool read(ZuStream* stream, bool load);
    // The stream stands at the end record.
    void load(ZuStream* stream, unsigned int tailLength);
    // Reads front to back from a stream that stands behind the signature of the first record.
    void readStream(ZuStream* stream, bool zip64);
    // The bytes that the records of a plain directory take at most.
    unsigned int getLongestForm() const;
    // reserve keeps the records in one segment.
    void write(ZuStream* stream, bool reserve);

    static constexpr unsigned int signature = 0x06054b50;
    static constexpr unsigned int signature64 = 0x06064b50;
    static constexpr unsigned int signatureLocator = 0x07064b50;

private:
    void readZip32(unsigned char const* data, unsigned int length, bool checkSignature);
    void readZip64(unsigned char const* data, unsigned int length);
    void readComment(unsigned char const* data, unsigned int length);
    static std::optional<unsigned long long> findMoved64(ZuStream* stream, unsigned long long locator);
    bool readLocated64(ZuStream* stream, unsigned int segment, unsigned long long offset, unsigned long long limit);
    unsigned char* writeZip64(unsigned char* buffer, unsigned int length, unsigned long long recordOffset) const;
    unsigned char* writeZip32(unsigned char* buffer) const;
    bool needsZip64() const;

    unsigned int segment_ = 0;
    unsigned long long segmentItemCount_ = 0;
    unsigned long long itemCount_ = 0;
    unsigned long long directorySize_ = 0;
    unsigned long long directoryOffset_ = 0;
    unsigned int directorySegment_ = 0;
    ZuString comment_;
    // As it is stored.
    ZuBuffer commentBytes_;
    unsigned int commentLength_ = 0;
    unsigned short versionMadeBy_ = 0;
    unsigned short versionNeeded_ = 0;
    ZipDirectoryCoding coding_;
    unsigned long long recordOffset_ = 0;
    unsigned int recordSegment_ = 0;
    bool isFollowedByHeaders_ = false;
};
