// The codecs as plain functions. Buffer codecs pull and push their data through two callbacks and keep all their state
// in a work area of the caller's; stream codecs work on a record of input and output pointers. Codecs that run side by
// side need nothing but a work area or a record each.

#pragma once

#include <Brimcore/export.h>

#include <cstdint>

// Delivers up to size bytes; 0 says that the input has ended.
typedef std::uint32_t zu_read_func(void* buffer, std::uint32_t size, void* parameter);

// Has to take all the bytes: what it returns is not looked at. A failure is kept by the caller's side until the codec
// is done, because no exception may pass through a codec.
typedef std::uint32_t zu_write_func(void const* data, std::uint32_t size, void* parameter);

struct zu_stream {
    std::uint8_t const* next_in;
    std::uint32_t avail_in;
    std::uint64_t total_in;
    std::uint8_t* next_out;
    std::uint32_t avail_out;
    std::uint64_t total_out;
    char const* msg;
    void* state;
    void* (*zalloc)(void* opaque, std::uint32_t items, std::uint32_t size);
    void (*zfree)(void* opaque, void* block);
    void* opaque;
};

// For the record of a stream codec: zero-filled memory of the process heap. Both ignore opaque.
BRIMCORE_FUNCTION void* _ZuBrimcore_zalloc(void* opaque, std::uint32_t items, std::uint32_t size);
BRIMCORE_FUNCTION void _ZuBrimcore_zfree(void* opaque, void* block);

// The memory that some buffer codecs need besides their work area comes from the caller, too.
typedef void* zu_allocate_func(std::uint32_t size, void* parameter);
typedef void zu_release_func(void* block, void* parameter);

// The size of the work area that a buffer codec needs, which has to be aligned as memory from malloc is. The id is
// ZIP's method number for a compressor, and 0x8000 more for a decompressor.
BRIMCORE_FUNCTION std::uint32_t zuGetBufferSize(std::int32_t id);

// Compresses with deflate, or with deflate64 when isDeflate is 0. Levels go from 1, the fastest, to 9; all answer 0.
BRIMCORE_FUNCTION std::uint32_t zuGetDeflateBufferSize();
// Compresses all that read delivers.
BRIMCORE_FUNCTION std::int32_t zudeflate(zu_read_func* read, zu_write_func* write, void* workArea, void* parameter,
                                         std::uint32_t level, std::int32_t isDeflate);
// The same for callers who push their data: reset, any number of writes, and one flush, which ends the compressed data.
BRIMCORE_FUNCTION std::int32_t zudeflate_reset(zu_write_func* write, void* workArea, void* parameter,
                                               std::uint32_t level, std::int32_t isDeflate);
BRIMCORE_FUNCTION std::int32_t zudeflate_write(void* workArea, void const* data, std::uint32_t size);
BRIMCORE_FUNCTION std::int32_t zudeflate_flush(void* workArea);
// 1 for text, 0 for anything else, judged by a part of the data.
BRIMCORE_FUNCTION std::int32_t zuget_data_type(void const* data, std::uint32_t size);

// The same encoder on a record, which needs zalloc and zfree at Init. A step uses up its input and fills the output as
// far as both go. With flush mode 0 it answers 0; with 2, once all input was given, 1 when the compressed data are
// complete, and 0 while it needs more room. Wrong calls: -1 no record or no next_in, -2 not initialised, -3 no memory.
BRIMCORE_FUNCTION std::int32_t zuDeflateStreamInit(zu_stream* stream, std::uint32_t level, std::int8_t isDeflate);
BRIMCORE_FUNCTION std::int32_t zuDeflateStream(zu_stream* stream, std::int32_t flush);
BRIMCORE_FUNCTION std::int32_t zuDeflateStreamEnd(zu_stream* stream);

// Decodes deflate data, or deflate64 data when isDeflate is 0. 0 is success, 5 and 6 stand for data that contradict
// themselves, 7 for bits without a meaning and for data that end too early. No data at all are no fault.
BRIMCORE_FUNCTION std::uint32_t zuGetInflateBufferSize();
// Decodes the whole data and hands the result to write.
BRIMCORE_FUNCTION std::int32_t zuinflate(zu_read_func* read, zu_write_func* write, void* workArea, void* parameter,
                                         std::int32_t isDeflate);
// The same for callers who fetch the result piece by piece: reset, then reads, which fill the buffer unless the data
// end or are damaged; zuinflate_error tells which.
BRIMCORE_FUNCTION std::uint32_t zuinflate_reset(zu_read_func* read, void* workArea, void* parameter,
                                                std::int32_t isDeflate);
BRIMCORE_FUNCTION std::uint32_t zuinflate_read(void* workArea, void* buffer, std::uint32_t size);
BRIMCORE_FUNCTION std::int32_t zuinflate_error(void* workArea);
// How many bytes were read that lie behind the compressed data, known once everything was fetched; first gets their
// place, or null.
BRIMCORE_FUNCTION std::int32_t zuinflate_unused(void* workArea, std::uint8_t const** first);

// The same decoder on a record. A step answers 0 while it needs more input or more room, and 1 at the end of the data,
// with next_in on the first byte behind them. With flush mode 2 no input will follow. -29, -30 and -31 are the faults
// 5, 6 and 7; every call after one answers 1. Wrong calls: -1 no record or no next_in, -2 not initialised, -3 no zalloc
// or zfree, -10 no memory.
BRIMCORE_FUNCTION std::int32_t zuInflateStreamInit(zu_stream* stream, std::uint8_t isDeflate);
BRIMCORE_FUNCTION std::int32_t zuInflateStream(zu_stream* stream, std::int32_t flush);
BRIMCORE_FUNCTION std::int32_t zuInflateStreamEnd(zu_stream* stream);

// bzip2. Blocks are of 1 to 9 times 100,000 bytes. Below 0 all answers are failures.
BRIMCORE_FUNCTION std::uint32_t zuGetBzip2BufferSize();
BRIMCORE_FUNCTION std::int32_t zuBzip2(zu_read_func* read, zu_write_func* write, void* workArea, void* parameter,
                                       std::int32_t blockSize, zu_allocate_func* allocate, zu_release_func* release,
                                       void* allocatorParameter);
// The same for callers who push their data. The flush ends them, and frees what the reset took.
BRIMCORE_FUNCTION std::int32_t zuBzip2_reset(zu_write_func* write, void* workArea, void* parameter,
                                             std::int32_t blockSize, zu_allocate_func* allocate,
                                             zu_release_func* release, void* allocatorParameter);
BRIMCORE_FUNCTION std::int32_t zuBzip2_write(void* workArea, void const* data, std::uint32_t size);
BRIMCORE_FUNCTION std::int32_t zuBzip2_flush(void* workArea);
// Extracts the first bzip2 stream of the input: 0 when it is whole, 3 when it is damaged or cut short.
BRIMCORE_FUNCTION std::uint32_t zuGetBunzip2BufferSize();
BRIMCORE_FUNCTION std::int32_t zuBunzip2(zu_read_func* read, zu_write_func* write, void* workArea, void* parameter,
                                         zu_allocate_func* allocate, zu_release_func* release,
                                         void* allocatorParameter);
// Parts of the above: decoding with what zuBunzip2 has set up, which answers 4 at the end of the stream, and handing
// the output buffer to the write callback, which answers the buffer's size.
BRIMCORE_FUNCTION std::int32_t bzip2_decompress(void* workArea);
BRIMCORE_FUNCTION std::uint32_t bzip2_flush(void* workArea);

// LZMA behind the head that ZIP gives it. Level 1 compresses better, 0 faster; with option 1 no mark ends the data. 0
// is success, 2 refused settings, 3 any other failure, 8 a lack of memory.
BRIMCORE_FUNCTION std::int32_t zuLZMA(zu_read_func* read, zu_write_func* write, void* readParameter,
                                      void* writeParameter, std::uint32_t level, std::uint32_t option,
                                      std::uint32_t dictionarySize);
// Only data with a mark at their end can do without the size, which is all ones then. Answers 7 when the head is
// missing or wrong.
BRIMCORE_FUNCTION std::int32_t zuLZMAExtract(zu_read_func* read, zu_write_func* write, void* readParameter,
                                             void* writeParameter, std::uint64_t size);

// Compresses for ZIP's method 10, with a dictionary of 1024, 2048 or 4096 bytes. Literal mode 1 suits text, 0 all else.
// 1 stands for another dictionary, 2 for another mode; there is no other failure. Used as zudeflate is.
BRIMCORE_FUNCTION std::uint32_t zuGetImplodeBufferSize();
BRIMCORE_FUNCTION std::int32_t zuimplode(zu_read_func* read, zu_write_func* write, void* workArea, void* parameter,
                                         std::uint32_t literalMode, std::uint32_t dictionarySize);
BRIMCORE_FUNCTION std::int32_t zuimplode_reset(zu_write_func* write, void* workArea, void* parameter,
                                               std::uint32_t literalMode, std::uint32_t dictionarySize);
BRIMCORE_FUNCTION std::int32_t zuimplode_write(void* workArea, void const* data, std::uint32_t size);
BRIMCORE_FUNCTION std::int32_t zuimplode_flush(void* workArea);

// The same encoder on a record, used as deflate's, whose state must be null at the first Init. Any flush mode but 0
// says that all input was given. A dictionary of another size becomes one of 1024 bytes; a step answers 2 for another
// literal mode.
BRIMCORE_FUNCTION std::uint32_t zuGetImplodeStreamBufferSize();
BRIMCORE_FUNCTION std::int32_t zuImplodeStreamInit(zu_stream* stream, std::uint32_t literalMode,
                                                   std::uint32_t dictionarySize);
BRIMCORE_FUNCTION std::int32_t zuImplodeStream(zu_stream* stream, std::int32_t flush);
BRIMCORE_FUNCTION std::int32_t zuImplodeStreamEnd(zu_stream* stream);

// Decodes data of ZIP's method 10. 0 is success; 1 and 2 stand for a dictionary and a literal mode that don't exist, 3
// for fewer than 5 bytes, 4 for data without an end, of which all that is there was written. Empty data have 4 bytes,
// so that 3 may stand for them too.
BRIMCORE_FUNCTION std::uint32_t zuGetExplodeBufferSize();
BRIMCORE_FUNCTION std::int32_t zuexplode(zu_read_func* read, zu_write_func* write, void* workArea, void* parameter);

// The same decoder on a record, whose state must be null at the first Init. A step answers 0 while it needs more input
// or more room, and 1 at the end of the data, with next_in on the first byte behind them. With flush mode 2 no input
// will follow: then data without an end answer 1 as well. -27 and -28 are the faults 1 and 2; each call after one
// answers -2. Other wrong calls are answered as deflate's are.
BRIMCORE_FUNCTION std::uint32_t zuGetExplodeStreamBufferSize();
BRIMCORE_FUNCTION std::int32_t zuExplodeStreamInit(zu_stream* stream);
BRIMCORE_FUNCTION std::int32_t zuExplodeStream(zu_stream* stream, std::int32_t flush);
BRIMCORE_FUNCTION std::int32_t zuExplodeStreamEnd(zu_stream* stream);

// Decodes data of ZIP's method 6. Of the item's general flags, 2 says that the dictionary has 8 KiB, and 4 that the
// literals have a code. 5 stands for unreadable codes. Other damage shows only in the checksum: the data have no end of
// their own, and all that read delivers is decoded.
BRIMCORE_FUNCTION std::uint32_t zuGetExplBufferSize();
BRIMCORE_FUNCTION std::uint32_t zuexpl(zu_read_func* read, zu_write_func* write, void* workArea, void* parameter,
                                       std::uint16_t flags);

// Decodes data of ZIP's method 1, as far as read delivers them. -1 stands for data that contradict themselves; what
// came before was written.
BRIMCORE_FUNCTION std::uint32_t zuGetShrunkBufferSize();
BRIMCORE_FUNCTION std::int32_t zuunshrink(zu_read_func* read, zu_write_func* write, void* workArea, void* parameter);

// Decodes a ".Z" file, whose header says how: the last parameter, once the size of its codes, has no meaning. -1 stands
// for damage, of which all that came before was written, and for a lack of memory.
BRIMCORE_FUNCTION std::int32_t zextract(zu_read_func* read, zu_write_func* write, void* parameter, std::uint32_t bits);

// PPMd, variant I: a model of the contexts in which each byte was met so far, of up to order bytes. A run takes all its
// memory from one sub-allocator; runs with one of their own each go side by side.
struct MEM_CTX;

// What happens when the model has used up its memory: it starts afresh, loses its rarest contexts, or learns no more.
enum MR_METHOD : std::int32_t { MR_RESTART = 0, MR_CUT_OFF = 1, MR_FREEZE = 2 };

// Where a run takes its bytes from, and where it puts them. What these functions throw ends the run.
class PPMDStream {
public:
    // The next byte, or -1 at the end.
    virtual std::int32_t get() = 0;
    virtual void put(std::int32_t byte) = 0;
    virtual std::int32_t read(void* buffer, std::int32_t size) = 0;

protected:
    ~PPMDStream() = default;
};

// Throws 101 when there is not so much memory.
BRIMCORE_FUNCTION MEM_CTX* StartSubAllocator(std::uint32_t megabytes);
BRIMCORE_FUNCTION void StopSubAllocator(MEM_CTX* memory);
BRIMCORE_FUNCTION std::uint32_t GetUsedMemory(MEM_CTX* memory);

// Both take an order from 2 to 16. The data carry their own end but no check value: damaged ones decode to something
// else. To be decoded they need the order, the memory and the method that they were encoded with.
BRIMCORE_FUNCTION void EncodeFile(MEM_CTX* memory, PPMDStream* encoded, PPMDStream* decoded, std::int32_t order,
                                  MR_METHOD restoration);
BRIMCORE_FUNCTION void DecodeFile(MEM_CTX* memory, PPMDStream* decoded, PPMDStream* encoded, std::int32_t order,
                                  MR_METHOD restoration);

// Expands the symbols of z/OS, which have symbolBits bits, with a dictionary of 65,536 bytes. read answers -1 for
// damaged data, else 0; count falls short of size only at their end.
BRIMCORE_FUNCTION std::uint32_t zuGetZOSCMPSCBufferSize();
// Answers the work area, or null for wrong arguments.
BRIMCORE_FUNCTION void* zuzoscmpsc_init(zu_read_func* read, std::uint32_t workSize, void* workArea,
                                        std::uint8_t symbolBits, std::uint8_t const* dictionary, void* parameter);
BRIMCORE_FUNCTION std::int32_t zuzoscmpsc_read(void* workArea, std::uint8_t* out, std::uint32_t size,
                                               std::uint32_t* count);
// Writes what a symbol stands for, up to 260 bytes, and answers its length, or -1.
BRIMCORE_FUNCTION std::int32_t CMPSC_ExpandSymbol(std::uint16_t symbol, std::uint8_t const* dictionary,
                                                  std::uint8_t* out);
