// Shrinks as the old archivers did, so that there is something to expand.

#pragma once

#include "codecs/bit_fields.h"

#include <array>
#include <map>
#include <string>

// Replaces the longest known string at each place by its code. strings_ finds the code of a string
// and one more byte; prefixes_ tracks which codes are taken. Nothing resets them or codes_, so an
// object serves for one call of shrink().
class ShrinkEncoder {
public:
    std::string shrink(std::string const& data)
    {
        // -1 means that no string has begun; empty data therefore adds no code.
        int string = -1;
        for (char const letter : data) {
            int const byte = static_cast<std::uint8_t>(letter);
            if (string < 0) {
                string = byte;
            } else if (auto const longer = strings_.find({string, byte}); longer != strings_.end()) {
                string = longer->second;
            } else {
                // The code goes out before add(), which may append a clearing behind it. The next
                // string starts as a single byte, and those codes are never cleared.
                put(string);
                add(string, byte);
                string = byte;
            }
        }
        if (string >= 0)
            put(string);
        return bits(codes_);
    }

    int clearings() const { return clearings_; }

private:
    static constexpr int control = 256, firstString = 257, codeCount = 8192;

    void put(int code)
    {
        // Widens only when a code needs it: 512 doesn't fit into 9 bits, so 256 and 1 go out in 9
        // bits and then 512 in 10.
        while (code >> codeSize_ != 0) {
            codes_.insert(codes_.end(), {{control, codeSize_}, {1, codeSize_}});
            ++codeSize_;
        }
        codes_.push_back({static_cast<unsigned>(code), codeSize_});
    }

    int nextFree() const
    {
        int code = nextFree_;
        while (code < codeCount && prefixes_[code] != 0)
            ++code;
        // codeCount means that the table is full.
        return code;
    }

    void add(int prefix, int byte)
    {
        nextFree_ = nextFree();
        bool isForgotten = false;
        if (nextFree_ == codeCount) {
            forgetEnds();
            isForgotten = prefix >= firstString && prefixes_[prefix] == 0;
            nextFree_ = nextFree();
        }
        // The decoder gives the number away in any case, but what it stands for then is no longer the string.
        prefixes_[nextFree_] = prefix + 1;
        if (!isForgotten)
            strings_[{prefix, byte}] = nextFree_;
    }

    void forgetEnds()
    {
        ++clearings_;
        codes_.insert(codes_.end(), {{control, codeSize_}, {2, codeSize_}});
        // Marks all prefixes before freeing anything, so a string that loses its last extension
        // now stays until the next clearing. If 258 extends 257 and nothing extends 258, only 258
        // goes.
        std::array<bool, codeCount> isPrefix = {};
        for (int const prefix : prefixes_)
            if (prefix != 0)
                isPrefix[prefix - 1] = true;
        for (int code = firstString; code < codeCount; ++code)
            if (!isPrefix[code])
                prefixes_[code] = 0;
        std::erase_if(strings_, [&](auto const& string) { return prefixes_[string.second] == 0; });
        nextFree_ = firstString;
    }

    Fields codes_;
    int codeSize_ = 9;
    int nextFree_ = firstString;
    int clearings_ = 0;
    std::map<std::pair<int, int>, int> strings_;
    // By code, and one more; 0 for a free one.
    std::array<int, codeCount> prefixes_ = {};
};
