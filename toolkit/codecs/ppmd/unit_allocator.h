// The memory of a PPMd model: one heap, handed out in units of 12 bytes. When it runs out, the model has to forget; so
// encoder and decoder must place every block alike, on every machine, and links are offsets of 32 bits.
//
// From the heap's start grows a text of the symbols last coded. Above it lie the units: blocks are carved upward from
// lowUnit, and contexts, which are single units, downward from highUnit.

#pragma once

#include <Brimcore/codecs/codec_library.h>

constexpr std::uint32_t ppmdUnitSize = 12;

struct BLK_NODE {
    std::uint32_t count;
    std::uint32_t first;

    BRIMCORE_API void insert(void* heapStart, void* block, std::int32_t units);
    void* remove(void* heapStart);
};

struct MEM_CTX {
    static constexpr unsigned indexCount = 38;
    static constexpr unsigned mostUnits = 128;

    BLK_NODE freeLists[indexCount];
    std::uint8_t unitsOfIndex[indexCount];
    std::uint8_t indexOfUnits[mostUnits];
    // Allocations that may still go by before the free blocks are joined again.
    std::uint32_t glueCount;
    std::uint32_t heapSize;
    std::uint8_t* heapStart;
    std::uint8_t* text;
    std::uint8_t* unitsStart;
    std::uint8_t* lowUnit;
    std::uint8_t* highUnit;

    // The smallest blocks that hold so many units.
    unsigned indexFor(std::uint32_t units) const { return indexOfUnits[units - 1]; }

    template <class T>
    T* at(std::uint32_t offset) const
    {
        return reinterpret_cast<T*>(heapStart + offset);
    }
    std::uint32_t offsetOf(void const* place) const
    {
        return static_cast<std::uint32_t>(static_cast<std::uint8_t const*>(place) - heapStart);
    }
    // A successor below the units is a place in the text, not yet made into a context.
    bool isUnit(std::uint32_t offset) const { return heapStart + offset >= unitsStart; }

    void makeTables();
    void layOutHeap();
    // Gives the free blocks at the start of the units to the text.
    void expandText();
};

// These answer null when no memory is left.
BRIMCORE_API void* AllocUnits(MEM_CTX& memory, std::uint32_t units);
BRIMCORE_API void* AllocUnitsRare(MEM_CTX& memory, std::uint32_t index);
BRIMCORE_API void* AllocContext(MEM_CTX& memory);
// Makes room for one unit more.
BRIMCORE_API void* ExpandUnits(MEM_CTX& memory, void* block, std::uint32_t oldUnits);

BRIMCORE_API void* ShrinkUnits(MEM_CTX& memory, void* block, std::uint32_t oldUnits, std::uint32_t newUnits);
BRIMCORE_API void FreeUnits(MEM_CTX& memory, void* block, std::uint32_t units);
// For a single unit, which the text gets when it lies next to it.
BRIMCORE_API void SpecialFreeUnit(MEM_CTX& memory, void* block);
// Takes a block away from the text's end, if there is a free one further up.
BRIMCORE_API void* MoveUnitsUp(MEM_CTX& memory, void* block, std::uint32_t units);
BRIMCORE_API void SplitBlock(MEM_CTX& memory, void* block, std::uint32_t oldIndex, std::uint32_t newIndex);
BRIMCORE_API void UnitsCpy(void* target, void const* source, std::uint32_t units);
