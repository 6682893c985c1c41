/*
 * Packs and unpacks bzip2 data between callbacks, with all state in memory that the caller
 * provides. Packing in steps needs zuBzip2_reset() first, then any number of zuBzip2_write()
 * calls, and zuBzip2_flush() once to finish; zuBzip2() and zuBunzip2() do the whole job in one
 * call. Both directions share WorkArea and empty its output buffer through bzip2_flush().
 */
#include "codecs/bzip2/work_factor.h"

#include <Brimcore/codecs/codec_library.h>

#include <bzlib.h>

#include <new>

namespace {

constexpr std::uint32_t bufferSize = 8192;

// Must stay where it was constructed: stream points back to it and into its output buffer, and
// libbz2 remembers the address of stream.
struct WorkArea {
    bz_stream stream = {};
    // Set only for unpacking; zuBzip2() calls its own argument instead.
    zu_read_func* read = nullptr;
    zu_write_func* write;
    void* parameter;
    zu_allocate_func* allocate;
    zu_release_func* release;
    void* allocatorParameter;
    char input[bufferSize];
    char output[bufferSize];

    WorkArea(zu_write_func* write, void* parameter, zu_allocate_func* allocate, zu_release_func* release,
             void* allocatorParameter);
};

WorkArea& in(void* workArea)
{
    return *std::launder(static_cast<WorkArea*>(workArea));
}

void* bzip2_alloc(void* workArea, int items, int size)
{
    WorkArea& area = in(workArea);
    return area.allocate(items * size, area.allocatorParameter);
}

void bzip2_free(void* workArea, void* block)
{
    WorkArea& area = in(workArea);
    area.release(block, area.allocatorParameter);
}

WorkArea::WorkArea(zu_write_func* write, void* parameter, zu_allocate_func* allocate, zu_release_func* release,
                   void* allocatorParameter)
    : write(write), parameter(parameter), allocate(allocate), release(release), allocatorParameter(allocatorParameter)
{
    stream.bzalloc = bzip2_alloc;
    stream.bzfree = bzip2_free;
    stream.opaque = this;
    stream.next_out = output;
    stream.avail_out = bufferSize;
}

} // namespace

std::uint32_t zuGetBzip2BufferSize()
{
    return sizeof(WorkArea);
}

std::int32_t zuBzip2_reset(zu_write_func* write, void* workArea, void* parameter, std::int32_t blockSize,
                           zu_allocate_func* allocate, zu_release_func* release, void* allocatorParameter)
{
    // Constructed in the caller's memory, which must hold zuGetBzip2BufferSize() bytes. libbz2
    // accepts block sizes from 1 to 9.
    auto& area = *new (workArea) WorkArea(write, parameter, allocate, release, allocatorParameter);
    return BZ2_bzCompressInit(&area.stream, blockSize, 0, bzip2WorkFactor);
}

std::int32_t zuBzip2_write(void* workArea, void const* data, std::uint32_t size)
{
    // libbz2 reports BZ_RUN without input as a parameter error.
    if (size == 0)
        return 0;
    bz_stream& stream = in(workArea).stream;
    stream.next_in = static_cast<char*>(const_cast<void*>(data));
    stream.avail_in = size;
    int result;
    do {
        result = BZ2_bzCompress(&stream, BZ_RUN);
        // Emptying the output after each step gives the next one the full 8192 bytes of room.
        bzip2_flush(workArea);
    } while (result >= 0 && stream.avail_in > 0);
    // Success is BZ_RUN_OK, which is 1, so callers must test for a negative result and not for 0.
    return result;
}

std::int32_t zuBzip2_flush(void* workArea)
{
    bz_stream& stream = in(workArea).stream;
    int result;
    do {
        result = BZ2_bzCompress(&stream, BZ_FINISH);
        bzip2_flush(workArea);
    } while (result == BZ_FINISH_OK);
    // Runs after a failure too, as it gives back the memory of libbz2. An error from the loop
    // takes precedence over its result.
    int const ended = BZ2_bzCompressEnd(&stream);
    return result == BZ_STREAM_END ? ended : result;
}

std::int32_t zuBzip2(zu_read_func* read, zu_write_func* write, void* workArea, void* parameter, std::int32_t blockSize,
                     zu_allocate_func* allocate, zu_release_func* release, void* allocatorParameter)
{
    std::int32_t const started =
        zuBzip2_reset(write, workArea, parameter, blockSize, allocate, release, allocatorParameter);
    if (started != BZ_OK)
        return started;
    WorkArea& area = in(workArea);
    // 20000 bytes arrive as 8192, 8192 and 3616; a read of 0 ends the loop. Even after a failed
    // write, the flush below is needed to end the compressor.
    while (std::uint32_t const size = read(area.input, bufferSize, parameter))
        if (zuBzip2_write(workArea, area.input, size) < 0)
            break;
    return zuBzip2_flush(workArea);
}

std::uint32_t zuGetBunzip2BufferSize()
{
    return sizeof(WorkArea);
}

std::int32_t zuBunzip2(zu_read_func* read, zu_write_func* write, void* workArea, void* parameter,
                       zu_allocate_func* allocate, zu_release_func* release, void* allocatorParameter)
{
    constexpr std::int32_t damagedOrCut = 3;

    auto& area = *new (workArea) WorkArea(write, parameter, allocate, release, allocatorParameter);
    area.read = read;
    if (int const started = BZ2_bzDecompressInit(&area.stream, 0, 0); started != BZ_OK)
        return started;
    std::int32_t const result = bzip2_decompress(workArea);
    BZ2_bzDecompressEnd(&area.stream);
    // Whatever stopped the decoder before the end of the stream is reported as 3, input that ran
    // out included. Only a failed start returns the code of libbz2.
    return result == BZ_STREAM_END ? 0 : damagedOrCut;
}

std::int32_t bzip2_decompress(void* workArea)
{
    WorkArea& area = in(workArea);
    bz_stream& stream = area.stream;
    int result;
    // The input is empty at first, so the first round merely leads to the first read.
    while ((result = BZ2_bzDecompress(&stream)) == BZ_OK) {
        // Only a decoder that leaves room has nothing more to give.
        if (stream.avail_out == 0) {
            bzip2_flush(workArea);
            continue;
        }
        stream.next_in = area.input;
        stream.avail_in = area.read(area.input, bufferSize, area.parameter);
        // Leaves result at BZ_OK, by which zuBunzip2() knows that the data was cut off.
        if (stream.avail_in == 0)
            break;
    }
    // Delivers what was decoded last, even when an error ended the loop.
    bzip2_flush(workArea);
    return result;
}

std::uint32_t bzip2_flush(void* workArea)
{
    WorkArea& area = in(workArea);
    // With 8000 bytes still free, 192 are written. An empty buffer causes no call.
    if (std::uint32_t const size = bufferSize - area.stream.avail_out)
        area.write(area.output, size, area.parameter);
    area.stream.next_out = area.output;
    area.stream.avail_out = bufferSize;
    return bufferSize;
}
