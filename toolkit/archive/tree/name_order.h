// Entries of a folder in the order of their names. Blocks of a few hundred keep it quick to add a hundred thousand
// names in any order, where one long array would move half of itself for each.

#pragma once

#include <Brimcore/foundation/object.h>

#include <algorithm>
#include <cwchar>
#include <vector>

template <class Entry>
class NameOrder {
public:
    struct Place {
        std::size_t block;
        std::size_t index;
        bool found;
    };

    NameOrder() = default;
    NameOrder(NameOrder const&) = delete;
    NameOrder& operator=(NameOrder const&) = delete;
    ~NameOrder()
    {
        removeAll([](Entry*) {});
    }

    // Where the name stands, or where it belongs.
    Place find(wchar_t const* name, bool caseSensitive) const
    {
        if (!name)
            name = L"";
        auto const compare = [&](Entry* entry) {
            wchar_t const* const other = nameOf(entry);
            return caseSensitive ? std::wcscmp(other, name) : ZuString::compareIgnoreCase(other, name);
        };
        if (blocks_.empty())
            return {0, 0, false};
        // Directories are mostly sorted already: most names belong behind the last one.
        if (compare(blocks_.back().entries.back()) < 0)
            return behindAll();
        auto const block = std::partition_point(blocks_.begin(), blocks_.end(),
                                                [&](Block const& b) { return compare(b.entries.back()) < 0; });
        auto const& entries = block->entries;
        auto const entry =
            std::partition_point(entries.begin(), entries.end(), [&](Entry* e) { return compare(e) < 0; });
        return {static_cast<std::size_t>(block - blocks_.begin()), static_cast<std::size_t>(entry - entries.begin()),
                compare(*entry) == 0};
    }

    Entry* operator[](Place place) const { return blocks_[place.block].entries[place.index]; }

    void insert(Place place, Entry* entry)
    try {
        if (blocks_.empty() || isBehindFullBlock(place)) {
            blocks_.push_back({size(), {entry}});
            entry->addRef();
            return;
        }
        if (blocks_[place.block].entries.size() == blockSize) {
            split(place.block);
            if (place.index > blockSize / 2)
                place = {place.block + 1, place.index - blockSize / 2, false};
        }
        auto& entries = blocks_[place.block].entries;
        entries.insert(entries.begin() + place.index, entry);
        entry->addRef();
        moveStarts(place.block + 1, 1);
    } catch (std::bad_alloc const&) {
        throw ZuException(ZuStatus::outOfMemory);
    }

    // For entries that come in order already.
    void append(Entry* entry) { insert(behindAll(), entry); }

    void replace(Place place, Entry* entry)
    {
        entry->addRef();
        std::exchange(blocks_[place.block].entries[place.index], entry)->release();
    }

    bool erase(Entry* entry, bool caseSensitive)
    {
        if (Place const place = find(entry->getName(), caseSensitive); place.found && (*this)[place] == entry) {
            eraseAt(place);
            return true;
        }
        // The name may have changed since the entry was put in.
        for (std::size_t b = 0; b < blocks_.size(); ++b) {
            auto const& entries = blocks_[b].entries;
            auto const found = std::ranges::find(entries, entry);
            if (found == entries.end())
                continue;
            eraseAt({b, static_cast<std::size_t>(found - entries.begin()), true});
            return true;
        }
        return false;
    }

    std::size_t size() const { return blocks_.empty() ? 0 : blocks_.back().start + blocks_.back().entries.size(); }

    Entry* at(std::size_t index) const
    {
        if (index >= size())
            return nullptr;
        auto const next = std::ranges::upper_bound(blocks_, index, {}, &Block::start);
        Block const& block = *std::prev(next);
        return block.entries[index - block.start];
    }

    // Calls visit for each entry, in order, until it answers false.
    template <class Visit>
    bool every(Visit&& visit) const
    {
        return std::ranges::all_of(blocks_,
                                   [&](Block const& block) { return std::ranges::all_of(block.entries, visit); });
    }

    // Calls visit for each entry that was there.
    template <class Visit>
    void removeAll(Visit const& visit)
    {
        for (Block const& block : std::exchange(blocks_, {})) {
            for (Entry* const entry : block.entries) {
                visit(entry);
                entry->release();
            }
        }
    }

private:
    struct Block {
        // How many entries come before it.
        std::size_t start;
        // Each counts as a reference. Plain pointers are moved by the hundred in no time.
        std::vector<Entry*> entries;
    };
    static constexpr std::size_t blockSize = 512;

    static wchar_t const* nameOf(Entry* entry)
    {
        wchar_t const* const name = entry->getName();
        return name ? name : L"";
    }

    Place behindAll() const
    {
        return blocks_.empty() ? Place{0, 0, false} : Place{blocks_.size() - 1, blocks_.back().entries.size(), false};
    }

    void eraseAt(Place place)
    {
        auto& entries = blocks_[place.block].entries;
        Entry* const entry = entries[place.index];
        entries.erase(entries.begin() + place.index);
        moveStarts(place.block + 1, -1);
        if (entries.empty())
            blocks_.erase(blocks_.begin() + place.block);
        entry->release();
    }

    bool isBehindFullBlock(Place place) const { return place.block + 1 == blocks_.size() && place.index == blockSize; }

    void split(std::size_t block)
    {
        auto const& entries = blocks_[block].entries;
        Block upper{blocks_[block].start + blockSize / 2, {entries.begin() + blockSize / 2, entries.end()}};
        blocks_.insert(blocks_.begin() + block + 1, std::move(upper));
        blocks_[block].entries.resize(blockSize / 2);
    }

    void moveStarts(std::size_t firstBlock, int by)
    {
        for (std::size_t b = firstBlock; b < blocks_.size(); ++b)
            blocks_[b].start += by;
    }

    std::vector<Block> blocks_;
};
