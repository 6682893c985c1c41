/*
 * Hands out the model's memory in units of 12 bytes from one heap. Text grows upwards from the
 * heap's start; above it, blocks are taken from the low end of a gap and contexts from its high
 * end. What neither the gap nor the free list of the right size can give comes from joined
 * neighbours, from larger blocks that get split, and at last from the space just above the text.
 * Lists link blocks by 32-bit offsets from the heap's start. makeTables and layOutHeap have to run
 * before the first allocation.
 */
#include "codecs/ppmd/unit_allocator.h"

#include <Brimcore/foundation/exception.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <sys/mman.h>

namespace {

constexpr std::uint32_t freeStamp = 0xFFFFFFFF;
constexpr std::uint32_t allocationsBetweenGluing = 8192;
// How far above the text a block has to lie to be left there.
constexpr std::uint32_t textNeighbourhood = 16 * 1024;

// Laid over the first unit of a free block. What is in use never begins with the stamp: no context has all its flags
// set, and no state so high a frequency.
struct [[gnu::may_alias]] FreeBlock {
    std::uint32_t stamp;
    std::uint32_t next;
    std::uint32_t units;
};
// behind and file step through the heap by adding units to a FreeBlock pointer, which works just
// as long as the two sizes agree.
static_assert(sizeof(FreeBlock) == ppmdUnitSize);

FreeBlock* asFree(void* block)
{
    return static_cast<FreeBlock*>(block);
}

FreeBlock* behind(FreeBlock* block)
{
    return block + block->units;
}

// Joining stops where the free space between blocks and contexts begins.
void markLowUnit(MEM_CTX& memory)
{
    if (memory.lowUnit != memory.highUnit)
        asFree(memory.lowUnit)->stamp = 0;
}

// Takes all blocks off their lists, each joined with the free ones behind it. They are linked in the order in which
// they were found; one that was joined to another later stays in the chain with no units.
std::uint32_t joinFreeBlocks(MEM_CTX& memory)
{
    std::uint32_t first = 0;
    std::uint32_t* link = &first;
    for (BLK_NODE& list : memory.freeLists)
        while (list.first) {
            FreeBlock* const block = asFree(list.remove(memory.heapStart));
            // Was joined to a block before it while still on its own list. Its space belongs to
            // that block now.
            if (block->units == 0)
                continue;
            for (FreeBlock* next = behind(block); next->stamp == freeStamp; next = behind(block)) {
                block->units += next->units;
                next->units = 0;
            }
            *link = memory.offsetOf(block);
            link = &block->next;
            *link = 0;
        }
    return first;
}

// Cuts free units into sizes that have a list. Neighbouring sizes differ by 4 at most, so a
// remainder is 1 to 3, and those sizes have the lists at rest - 1: 17 units become 15 and 2. units
// must be at least 1.
void file(MEM_CTX& memory, FreeBlock* block, std::uint32_t units)
{
    for (; units > MEM_CTX::mostUnits; units -= MEM_CTX::mostUnits, block += MEM_CTX::mostUnits)
        memory.freeLists[MEM_CTX::indexCount - 1].insert(memory.heapStart, block, MEM_CTX::mostUnits);
    unsigned index = memory.indexFor(units);
    if (memory.unitsOfIndex[index] != units) {
        std::uint32_t const rest = units - memory.unitsOfIndex[--index];
        memory.freeLists[rest - 1].insert(memory.heapStart, block + (units - rest), rest);
    }
    memory.freeLists[index].insert(memory.heapStart, block, memory.unitsOfIndex[index]);
}

void glueFreeBlocks(MEM_CTX& memory)
{
    markLowUnit(memory);
    for (std::uint32_t place = joinFreeBlocks(memory); place;) {
        FreeBlock* const block = memory.at<FreeBlock>(place);
        // Read before file runs, which writes new list links over the block.
        place = block->next;
        if (block->units > 0)
            file(memory, block, block->units);
    }
    memory.glueCount = allocationsBetweenGluing;
}

// A model jumps about in all of its heap. With pages of the usual size, finding them takes as long as reading them.
std::uint8_t* takeHeap(std::size_t size)
{
    constexpr std::size_t hugePage = 2 << 20;

    void* heap = nullptr;
    if (::posix_memalign(&heap, hugePage, size) != 0)
        return nullptr;
    // A system without huge pages works as well.
    ::madvise(heap, size, MADV_HUGEPAGE);
    return static_cast<std::uint8_t*>(heap);
}

} // namespace

// Overwrites the block's first 12 bytes. An offset of 0 marks an empty list, which is unambiguous
// since the text holds the start of the heap.
void BLK_NODE::insert(void* heapStart, void* block, std::int32_t units)
{
    *asFree(block) = {freeStamp, first, static_cast<std::uint32_t>(units)};
    first = static_cast<std::uint32_t>(static_cast<std::uint8_t*>(block) - static_cast<std::uint8_t*>(heapStart));
    ++count;
}

// The list mustn't be empty. The stamp stays in the block, so the new owner has to write over it
// before free blocks are joined again, or the block would be taken for free.
void* BLK_NODE::remove(void* heapStart)
{
    void* const block = static_cast<std::uint8_t*>(heapStart) + first;
    first = asFree(block)->next;
    --count;
    return block;
}

// Sizes go 1, 2, 3, 4, then 6 to 12 by 2, 15 to 24 by 3, and on by 4. indexOfUnits is entered with
// one less than the number of units and gives the smallest size that is enough: entry 4, for 5
// units, is index 4, the size 6.
void MEM_CTX::makeTables()
{
    unsigned index = 0, units = 0;
    for (unsigned const step : {1, 2, 3})
        for (unsigned i = 0; i < 4; ++i)
            unitsOfIndex[index++] = units += step;
    while (index < indexCount)
        unitsOfIndex[index++] = units += 4;
    for (index = units = 0; units < mostUnits; ++units) {
        index += unitsOfIndex[index] <= units;
        indexOfUnits[units] = index;
    }
}

void MEM_CTX::layOutHeap()
{
    std::ranges::fill(freeLists, BLK_NODE{});
    text = heapStart;
    highUnit = heapStart + heapSize;
    // Seven eighths go to units, the rest to the text. Dividing first keeps the product within 32
    // bits and a whole number of units: 16 MB give 14680008 bytes for units.
    lowUnit = unitsStart = highUnit - heapSize / 8 / ppmdUnitSize * 7 * ppmdUnitSize;
    glueCount = 0;
}

// Gives free blocks that border on the text's space back to it. A singly linked list can't drop a
// block without its predecessor, so the first pass stamps the blocks and counts them by size, and
// the second goes through the lists until that many are unlinked.
void MEM_CTX::expandText()
{
    constexpr std::uint32_t taken = 0;

    markLowUnit(*this);
    std::uint32_t takenOf[indexCount] = {};
    while (asFree(unitsStart)->stamp == freeStamp) {
        FreeBlock* const block = asFree(unitsStart);
        block->stamp = taken;
        ++takenOf[indexFor(block->units)];
        unitsStart = reinterpret_cast<std::uint8_t*>(behind(block));
    }
    for (unsigned index = 0; index < indexCount; ++index) {
        BLK_NODE& list = freeLists[index];
        list.count -= takenOf[index];
        for (std::uint32_t* link = &list.first; takenOf[index] > 0;) {
            FreeBlock* const block = at<FreeBlock>(*link);
            if (block->stamp == taken) {
                *link = block->next;
                --takenOf[index];
            } else {
                link = &block->next;
            }
        }
    }
}

MEM_CTX* StartSubAllocator(std::uint32_t megabytes)
{
    // Links reach no further.
    constexpr std::uint32_t mostMegabytes = 4095;

    if (megabytes > mostMegabytes)
        throw ZuException(ZuStatus::outOfMemory);
    std::uint32_t const size = megabytes << 20;
    auto* const memory = static_cast<MEM_CTX*>(std::calloc(1, sizeof(MEM_CTX)));
    std::uint8_t* const heap = takeHeap(size);
    if (!memory || !heap) {
        std::free(heap);
        std::free(memory);
        throw ZuException(ZuStatus::outOfMemory);
    }
    memory->heapSize = size;
    memory->heapStart = heap;
    return memory;
}

void StopSubAllocator(MEM_CTX* memory)
{
    if (!memory)
        return;
    std::free(memory->heapStart);
    std::free(memory);
}

std::uint32_t GetUsedMemory(MEM_CTX* memory)
{
    if (!memory)
        return 0;
    std::uint32_t used = memory->heapSize - (memory->highUnit - memory->lowUnit) - (memory->unitsStart - memory->text);
    for (unsigned index = 0; index < MEM_CTX::indexCount; ++index)
        used -= ppmdUnitSize * memory->unitsOfIndex[index] * memory->freeLists[index].count;
    return used;
}

void* AllocUnits(MEM_CTX& memory, std::uint32_t units)
{
    unsigned const index = memory.indexFor(units);
    if (BLK_NODE& list = memory.freeLists[index]; list.first)
        return list.remove(memory.heapStart);
    std::uint32_t const size = memory.unitsOfIndex[index] * ppmdUnitSize;
    if (memory.highUnit - memory.lowUnit < size)
        return AllocUnitsRare(memory, index);
    void* const block = memory.lowUnit;
    memory.lowUnit += size;
    return block;
}

void* AllocContext(MEM_CTX& memory)
{
    if (memory.highUnit != memory.lowUnit)
        return memory.highUnit -= ppmdUnitSize;
    BLK_NODE& singles = memory.freeLists[0];
    return singles.first ? singles.remove(memory.heapStart) : AllocUnitsRare(memory, 0);
}

void* AllocUnitsRare(MEM_CTX& memory, std::uint32_t index)
{
    if (memory.glueCount == 0) {
        glueFreeBlocks(memory);
        if (BLK_NODE& list = memory.freeLists[index]; list.first)
            return list.remove(memory.heapStart);
    }
    for (unsigned larger = index + 1; larger < MEM_CTX::indexCount; ++larger)
        if (BLK_NODE& list = memory.freeLists[larger]; list.first) {
            void* const block = list.remove(memory.heapStart);
            SplitBlock(memory, block, larger, index);
            return block;
        }
    --memory.glueCount;
    std::uint32_t const size = memory.unitsOfIndex[index] * ppmdUnitSize;
    // The text keeps at least one byte.
    if (memory.unitsStart - memory.text <= size)
        return nullptr;
    return memory.unitsStart -= size;
}

void* ExpandUnits(MEM_CTX& memory, void* block, std::uint32_t oldUnits)
{
    // 5 and 6 units share the size 6, so such a block grows in place. If nothing larger can be
    // had, the answer is null and the old block stays valid.
    if (memory.indexFor(oldUnits) == memory.indexFor(oldUnits + 1))
        return block;
    void* const larger = AllocUnits(memory, oldUnits + 1);
    if (larger) {
        UnitsCpy(larger, block, oldUnits);
        FreeUnits(memory, block, oldUnits);
    }
    return larger;
}

void* ShrinkUnits(MEM_CTX& memory, void* block, std::uint32_t oldUnits, std::uint32_t newUnits)
{
    unsigned const oldIndex = memory.indexFor(oldUnits), newIndex = memory.indexFor(newUnits);
    if (oldIndex == newIndex)
        return block;
    BLK_NODE& list = memory.freeLists[newIndex];
    // A fitting free block is preferred, because the old one then stays whole for larger requests;
    // otherwise it is split where it lies. Callers must go on with the returned address.
    if (!list.first) {
        SplitBlock(memory, block, oldIndex, newIndex);
        return block;
    }
    void* const smaller = list.remove(memory.heapStart);
    UnitsCpy(smaller, block, newUnits);
    FreeUnits(memory, block, oldUnits);
    return smaller;
}

void FreeUnits(MEM_CTX& memory, void* block, std::uint32_t units)
{
    unsigned const index = memory.indexFor(units);
    memory.freeLists[index].insert(memory.heapStart, block, memory.unitsOfIndex[index]);
}

void SpecialFreeUnit(MEM_CTX& memory, void* block)
{
    if (block != memory.unitsStart) {
        memory.freeLists[0].insert(memory.heapStart, block, 1);
        return;
    }
    asFree(block)->stamp = freeStamp;
    memory.unitsStart += ppmdUnitSize;
}

void* MoveUnitsUp(MEM_CTX& memory, void* block, std::uint32_t units)
{
    unsigned const index = memory.indexFor(units);
    BLK_NODE& list = memory.freeLists[index];
    // An empty list has first at 0, below the block's offset, so this also keeps remove from
    // running on one. Moving pays just for blocks near the text, where expandText can win the
    // space.
    if (block > memory.unitsStart + textNeighbourhood || memory.offsetOf(block) > list.first)
        return block;
    void* const higher = list.remove(memory.heapStart);
    UnitsCpy(higher, block, units);
    if (block != memory.unitsStart)
        list.insert(memory.heapStart, block, memory.unitsOfIndex[index]);
    else
        memory.unitsStart += memory.unitsOfIndex[index] * ppmdUnitSize;
    return higher;
}

void SplitBlock(MEM_CTX& memory, void* block, std::uint32_t oldIndex, std::uint32_t newIndex)
{
    // newIndex must be the lower one. Going from 24 units to 15 leaves 9, which file lists as 8
    // and 1.
    std::uint32_t const kept = memory.unitsOfIndex[newIndex];
    file(memory, asFree(block) + kept, memory.unitsOfIndex[oldIndex] - kept);
}

void UnitsCpy(void* target, void const* source, std::uint32_t units)
{
    std::memcpy(target, source, std::size_t{units} * ppmdUnitSize);
}
