// The symbols of an alphabet that a block uses, in order. A short block uses few, so loops over them are short as well.

#pragma once

#include <array>
#include <cstdint>

class UsedSymbols {
public:
    static constexpr unsigned mostSymbols = 288;

    // Does without a branch, which no processor would predict.
    template <class IsUsed>
    UsedSymbols(unsigned symbolCount, IsUsed isUsed)
    {
        for (unsigned symbol = 0; symbol < symbolCount; ++symbol) {
            symbols_[size_] = static_cast<std::uint16_t>(symbol);
            size_ += isUsed(symbol);
        }
    }

    unsigned size() const { return size_; }
    std::uint16_t const* begin() const { return symbols_.data(); }
    std::uint16_t const* end() const { return begin() + size_; }

private:
    std::array<std::uint16_t, mostSymbols> symbols_;
    unsigned size_ = 0;
};
