// The data of an item whose length nobody knows beforehand: they end where a fitting data descriptor stands. The parent
// then stands there. It must be able to step back by a window.

#pragma once

#include "foundation/streams/filtered_stream.h"

#include <array>
#include <optional>

class ZipDataSubStream : public FilteredStream {
public:
    // zip64: the descriptor has 8-byte sizes. Some writers leave it blank; that isn't believed of data which may well
    // hold such bytes themselves.
    static ZuPtr<ZipDataSubStream> create(ZuStream* parent, bool zip64, bool blankAllowed);

    ZipDataSubStream(ZuStream* parent, bool zip64, bool blankAllowed)
        : FilteredStream(parent), zip64_(zip64), blankAllowed_(blankAllowed)
    {
    }

    unsigned int read(void* buffer, unsigned int size) override;
    unsigned int write(void const*, unsigned int) override { return 0; }
    ZuPtr<ZuStream> clone() override { return {}; }
    // Only tells the position.
    unsigned long long seek(long long offset, ZU_SEEK_DIR origin, unsigned int segment) override;
    unsigned int getStat(ZuStat* stat) override;

private:
    static constexpr unsigned int windowSize = 4096;
    // No test looks further ahead.
    static constexpr unsigned int lookAhead = 24;

    void fill();
    // How much of the window can be delivered, and whether the data end behind it.
    void search();
    std::optional<unsigned int> findDescriptor() const;
    bool isDescriptor(unsigned int at, bool hasSignature) const;
    bool isBlankDescriptor(unsigned int at) const;

    std::array<unsigned char, windowSize> window_;
    unsigned int start_ = 0;
    unsigned int end_ = 0;
    // Up to here no end begins.
    unsigned int safe_ = 0;
    bool endFound_ = false;
    bool parentEnded_ = false;
    bool ended_ = false;
    unsigned long long delivered_ = 0;
    bool const zip64_;
    bool const blankAllowed_;
};
