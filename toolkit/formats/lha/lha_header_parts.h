// Reads the header of an LHA entry part by part, and keeps all of it for its checksum.

#pragma once

#include "formats/entry_chain_reader.h"
#include "foundation/values/record_fields.h"

#include <Brimcore/foundation/stream.h>

#include <span>
#include <vector>

class LhaHeaderParts {
public:
    // The stream stands behind the first part.
    LhaHeaderParts(ZuStream* stream, std::span<unsigned char const> first)
        : stream_(stream), bytes_(first.begin(), first.end())
    {
    }

    ZuBuffer take(std::size_t size);
    template <class Number>
    Number takeNumber()
    {
        ZuBuffer const number = take(sizeof(Number));
        return FieldReader(number.bytes(), sizeof(Number), EntryChainStatus::damagedHeader).template take<Number>();
    }

    // So far.
    std::span<unsigned char const> bytes() const { return bytes_; }

    // A damaged size would lead past entries, or to what looks like the end of the archive. Levels 0 and 1 begin with
    // the size and the sum of what follows these two. Extended headers don't count.
    std::size_t countedSize() const { return bytes_[0] + uncounted; }
    bool isSumRight() const;
    // Levels 1 and 2 may have a checksum over everything, with zeros in its own place.
    void setCheckSumAt(std::size_t place) { checkSumAt_ = place; }
    bool isCheckSumRight() const;

private:
    static constexpr std::size_t uncounted = 2;

    ZuStream* const stream_;
    std::vector<unsigned char> bytes_;
    std::size_t checkSumAt_ = 0;
};
