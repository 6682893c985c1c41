/*
 * Moves data between streams in pieces and allows for reads that come back short. copyTo hands
 * over to zuStreamCopyTo, which takes what there is up to a limit. readFully fills a buffer as far
 * as the data go, and readExactly builds on it but insists on the full size.
 */
#include <Brimcore/foundation/stream.h>

#include <algorithm>
#include <array>

void ZuStream::copyTo(ZuStream* target, unsigned long long size, unsigned long long* bytesRead,
                      unsigned long long* bytesWritten)
{
    zuStreamCopyTo(this, target, size, bytesRead, bytesWritten);
}

void zuStreamCopyTo(ZuStream* source, ZuStream* target, unsigned long long size, unsigned long long* bytesRead,
                    unsigned long long* bytesWritten)
{
    if (!source)
        throw ZuException(ZuStatus::invalidArgument);
    unsigned long long total = 0;
    unsigned long long written = 0;
    // So large that a file hands them over without a buffer of its own.
    std::array<char, 65536> piece;
    // Without a target the bytes are read and dropped, which serves to skip forward. A target that
    // takes less than it was given doesn't stop the loop; the two counts then differ.
    while (total < size) {
        unsigned int const count = source->read(piece.data(), std::min<unsigned long long>(size - total, piece.size()));
        if (count == 0)
            break;
        total += count;
        if (target)
            written += target->write(piece.data(), count);
    }
    if (bytesRead)
        *bytesRead = total;
    if (bytesWritten)
        *bytesWritten = written;
}

unsigned int readFully(ZuStream* stream, void* buffer, unsigned int size)
{
    unsigned int total = 0;
    while (total < size) {
        unsigned int const count = stream->read(static_cast<char*>(buffer) + total, size - total);
        if (count == 0)
            break;
        total += count;
    }
    return total;
}

ZuBuffer readExactly(ZuStream* stream, unsigned long long size, unsigned int status)
{
    if (!stream)
        throw ZuException(ZuStatus::missingObject);
    ZuBuffer data;
    if (size == 0)
        return data;
    if (size > UINT32_MAX)
        throw ZuException(status);
    // Doubled whenever the last piece came in whole.
    std::uint64_t room = std::min<std::uint64_t>(size, 1 << 20);
    // 3 MiB are read with room for 1, 2 and then 3 MiB, so a size far beyond the real data fails
    // before that much memory is taken.
    data.allocate(room);
    std::uint64_t total = 0;
    for (;;) {
        total += readFully(stream, data.bytes() + total, room - total);
        if (total < room)
            throw ZuException(status);
        if (room == size)
            return data;
        room = std::min<std::uint64_t>(size, room * 2);
        ZuBuffer grown;
        std::copy_n(data.bytes(), total, static_cast<unsigned char*>(grown.allocate(room)));
        data = std::move(grown);
    }
}
