// Bytes with a position: a file, a block of memory, an archive entry, or a filter over another stream.
// A stream serves one thread at a time; only its reference count may be shared.

#pragma once

#include <Brimcore/foundation/item_stat.h>
#include <Brimcore/foundation/object.h>

enum ZU_SEEK_DIR { ZU_SEEK_BEGIN = 0, ZU_SEEK_CURRENT = 1, ZU_SEEK_END = 2 };

// How text is written into 7-bit characters, and which line ends it gets.
enum ZU_ENCODE_TYPE : int;
enum ZU_EOL : int;

// For streams of one segment every number but this one and 0 is wrong.
inline constexpr unsigned int zuCurrentSegment = 0xFFFFFFFE;

inline constexpr unsigned long long zuCopyAll = ~0ULL;

// What getStat answers. A filter passes on its parent's bits, less what it can't honour.
namespace ZuStreamState {

inline constexpr unsigned int atEnd = 0x001;
inline constexpr unsigned int readable = 0x002;
inline constexpr unsigned int writable = 0x004;
// The stream can go back to its start, as a codec does to begin anew.
inline constexpr unsigned int canRewind = 0x008;
inline constexpr unsigned int canSeek = 0x010;
inline constexpr unsigned int segmented = 0x020;
inline constexpr unsigned int resizable = 0x040;
inline constexpr unsigned int shared = 0x100;
inline constexpr unsigned int readAccess = 0x200;

} // namespace ZuStreamState

class BRIMCORE_API ZuStream : public ZuObject {
public:
    // May return less than size before the end; only 0 says that nothing more comes.
    virtual unsigned int read(void* buffer, unsigned int size) = 0;

    // A filter takes everything or throws 202: it could not say which bytes its neighbour kept.
    virtual unsigned int write(void const* buffer, unsigned int size) = 0;

    virtual void flush() = 0;

    // Answers the new position, or throws 206 where the stream can't go there.
    virtual unsigned long long seek(long long offset, ZU_SEEK_DIR origin, unsigned int segment = zuCurrentSegment) = 0;
    virtual unsigned long long tell() { return seek(0, ZU_SEEK_CURRENT, zuCurrentSegment); }

    virtual unsigned int getSegment() { return 0; }
    virtual unsigned int getSegmentCount() { return 1; }

    virtual bool isOpen() = 0;

    // An independent stream over the same data with its own position; empty when there can't be one.
    virtual ZuPtr<ZuStream> clone() { return {}; }

    // Writes what is still buffered, so a full disk may show only here. Destructors have to swallow that.
    virtual void close() = 0;

    virtual bool setSize(unsigned long long size) = 0;

    // The ZuStreamState bits; stat, if given, gets what the stream knows of its data.
    virtual unsigned int getStat(ZuStat* stat) = 0;

    // Makes room for size more bytes and moves on by as much: a writer leaves a gap that it fills in later. With flag 1
    // a stream of several segments begins the next one when the current one lacks the room.
    virtual bool reserve(unsigned int size, unsigned int /*flags*/) { return setSize(tell() + size); }

    virtual void copyTo(ZuStream* target, unsigned long long size, unsigned long long* bytesRead,
                        unsigned long long* bytesWritten);

protected:
    virtual ~ZuStream() = default;
};

// Copies size bytes, or up to the end; without a target the bytes are skipped.
BRIMCORE_FUNCTION void zuStreamCopyTo(ZuStream* source, ZuStream* target, unsigned long long size,
                                      unsigned long long* bytesRead = nullptr,
                                      unsigned long long* bytesWritten = nullptr);

// Fills the request unless the data end before. The count is short only then.
BRIMCORE_API unsigned int readFully(ZuStream* stream, void* buffer, unsigned int size);

// The next size bytes, or an exception of the given status when fewer are left. The size may be a claim of the data:
// memory grows only as they arrive.
BRIMCORE_API ZuBuffer readExactly(ZuStream* stream, unsigned long long size, unsigned int status);

BRIMCORE_FUNCTION ZuPtr<ZuStream> zuCreateBufferedStream(ZuStream* parent, unsigned int bufferSize);
BRIMCORE_FUNCTION ZuPtr<ZuStream> zuCreateDecodeStream(ZuStream* parent, ZU_ENCODE_TYPE type, unsigned int size);
BRIMCORE_FUNCTION ZuPtr<ZuStream> zuCreateEncodeStream(ZuStream* parent, ZU_ENCODE_TYPE type, ZU_EOL eol,
                                                       unsigned int size);
// Without a block the stream makes one of its own. Neither grows: what has no room isn't written.
BRIMCORE_FUNCTION ZuPtr<ZuStream> zuCreateMemoryStream(unsigned char* block, unsigned int size);
BRIMCORE_FUNCTION ZuPtr<ZuStream> zuCreateSubStream(ZuStream* parent, unsigned long long length);
