// Hands out text line by line: a read gives one line without its end.

#pragma once

#include "foundation/streams/filtered_stream.h"

class LineStream : public FilteredStream {
public:
    enum Flag : unsigned int {
        trimsEnds = 1,
        skipsEmptyLines = 2,
        // The first line that holds nothing but Base64 gives an empty read before it.
        holdsBackBase64 = 4,
    };

    static ZuPtr<LineStream> create(ZuStream* parent, unsigned int flags, unsigned int bufferSize);

    LineStream(ZuStream* parent, unsigned int flags, unsigned int bufferSize);

    void* getInterface(unsigned int id) override { return partOf<ZuStream, FilteredStream, LineStream>(this, id); }

    // Lines of size characters and more come in pieces. Only getStat tells an empty line from the end of the text.
    unsigned int read(void* buffer, unsigned int size) override;
    unsigned int write(void const*, unsigned int) override { throw ZuException(ZuStatus::cannotWrite); }
    // Goes back to the start, or tells the parent's position behind the last line.
    unsigned long long seek(long long offset, ZU_SEEK_DIR origin, unsigned int segment) override;
    unsigned int getStat(ZuStat* stat) override;
    ZuPtr<ZuStream> clone() override { return {}; }

    // Once more, as with the flag.
    void holdBackBase64Again() { awaitsBase64_ = true; }

    // The last read came to the end of its line. False in the midst of long lines, and for a last one that just stops.
    bool hadLineEnd() const { return hadLineEnd_; }

    // Puts zeros in place of the blanks at the end, and answers the length without them.
    static unsigned int trim(unsigned char* line, unsigned int length);

private:
    bool refill();
    // Answers the length; a line that fills the room isn't over yet.
    unsigned int takeLine(unsigned char* line, unsigned int room);
    void takeLineEnd();
    unsigned int takePending(unsigned char* line, unsigned int room);
    bool shouldHoldBack(unsigned char const* line, unsigned int length);

    unsigned int const flags_;
    ZuBuffer buffer_;
    unsigned int position_ = 0;
    unsigned int count_ = 0;
    bool parentEnded_ = false;
    bool hadLineEnd_ = false;
    bool awaitsBase64_;
    ZuBuffer pending_;
};
