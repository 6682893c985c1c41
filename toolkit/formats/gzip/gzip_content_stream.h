// The data of a gzip file. A file may consist of several members, as appending to it and tools that compress on all
// processors make them; their data follow each other without a gap.

#pragma once

#include "codecs/compress_stream.h"
#include "foundation/streams/hash_stream.h"

class GZipContentStream final : public CompressStream {
public:
    // What happens to a member's checksum that doesn't fit: somebody asks for it, or the end of the data is an
    // exception.
    enum class Damage { kept, thrown };

    // The stream stands behind the header of the first member.
    static ZuPtr<GZipContentStream> create(ZuStream* stream, Damage damage);

    explicit GZipContentStream(Damage damage) : CompressStream(false), damage_(damage) {}

    unsigned int read(void* buffer, unsigned int size) override;
    ZU_COMPRESS_METHOD getCompressMethodID() override;

    // 0 when all is well so far, else 1002: then no further member is read.
    unsigned int getCheckResult() const { return checkResult_ == 0 ? 0 : +ZuStatus::wrongCheckValue; }

private:
    void algorithmStart() override;
    void algorithmEnd() override;

    void startMember();
    // Between two members. False when there is no further one.
    bool goToNextMember();
    unsigned int readMember(void* buffer, unsigned int size);
    bool isCut();
    long long missingBytes(unsigned char const* size);
    // 0 when the member's data were right.
    unsigned int checkTrailer();
    bool isAtMember();

    Damage const damage_;
    // The decoder of a member reads on into the next one, and gives that back.
    ZuPtr<ZuStream> window_;
    ZuPtr<ZuStream> member_;
    ZuPtr<HashStream> hash_;
    // What is wrong behind a member whose data could be decoded.
    unsigned int checkResult_ = 0;
};
