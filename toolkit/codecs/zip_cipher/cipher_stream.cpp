/*
 * Seeks in a cipher stream and wipes both sets of keys at its end. Since the keys depend on all
 * bytes before, seek can only tell the position or return to the start.
 */
#include "codecs/zip_cipher/cipher_stream.h"

#include <Brimcore/foundation/text_functions.h>

ZipCipherStream::~ZipCipherStream()
{
    zuCleanseMemory(savedKeys_.data(), sizeof(savedKeys_));
    zuCleanseMemory(keys_.data(), sizeof(keys_));
}

unsigned long long ZipCipherStream::seek(long long offset, ZU_SEEK_DIR origin, unsigned int segment)
{
    ZuStream& parent = openParent();
    bool const here = segment == 0 || segment == zuCurrentSegment;
    // Needs nothing of the parent's position, so it works where the parent cannot rewind.
    if (here && offset == 0 && origin == ZU_SEEK_CURRENT)
        return count_;
    if (!here || offset != 0 || origin != ZU_SEEK_BEGIN || !(parent.getStat(nullptr) & ZuStreamState::canRewind))
        throw ZuException(ZuStatus::cannotSeek);
    parent.seek(startPosition_, ZU_SEEK_BEGIN, startSegment_);
    std::array<unsigned char, zipCipherHeaderSize> header;
    readFully(&parent, header.data(), header.size());
    keys_ = savedKeys_;
    return count_ = 0;
}
