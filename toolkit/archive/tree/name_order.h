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

    // Where the name stands, or where it belongs.
    Place find(wchar_t const* name, bool caseSensitive) const
    {
        if (!name)
            name = L"";
        auto const compare = [&](ZuPtr<Entry> const& entry) {
            wchar_t const* const other = nameOf(entry);
            return caseSensitive ? std::wcscmp(other, name) : wcscasecmp(other, name);
        };
        if (blocks_.empty())
            return {0, 0, false};
        // Directories are mostly sorted already: most names belong behind the last one.
        if (compare(blocks_.back().back()) < 0)
            return {blocks_.size() - 1, blocks_.back().size(), false};
        auto const block =
            std::partition_point(blocks_.begin(), blocks_.end(), [&](Block const& b) { return compare(b.back()) < 0; });
        auto const entry =
            std::partition_point(block->begin(), block->end(), [&](ZuPtr<Entry> const& e) { return compare(e) < 0; });
        return {static_cast<std::size_t>(block - blocks_.begin()), static_cast<std::size_t>(entry - block->begin()),
                compare(*entry) == 0};
    }

    Entry* operator[](Place place) const { return blocks_[place.block][place.index]; }

    void insert(Place place, Entry* entry)
    try {
        if (blocks_.empty())
            blocks_.emplace_back();
        Block& block = blocks_[place.block];
        if (block.size() < blockSize) {
            block.insert(block.begin() + place.index, entry);
        } else if (place.index == block.size() && place.block + 1 == blocks_.size()) {
            blocks_.emplace_back(1, entry);
        } else {
            Block upper(block.begin() + blockSize / 2, block.end());
            blocks_.insert(blocks_.begin() + place.block + 1, std::move(upper));
            blocks_[place.block].resize(blockSize / 2);
            insert(place.index <= blockSize / 2 ? place
                                                : Place{place.block + 1, place.index - blockSize / 2, place.found},
                   entry);
            return;
        }
        ++size_;
    } catch (std::bad_alloc const&) {
        throw ZuException(ZuStatus::outOfMemory);
    }

    // For entries that come in order already.
    void append(Entry* entry)
    {
        insert(blocks_.empty() ? Place{0, 0, false} : Place{blocks_.size() - 1, blocks_.back().size(), false}, entry);
    }

    void replace(Place place, Entry* entry) { blocks_[place.block][place.index] = entry; }

    void erase(Place place)
    {
        Block& block = blocks_[place.block];
        block.erase(block.begin() + place.index);
        if (block.empty())
            blocks_.erase(blocks_.begin() + place.block);
        --size_;
    }

    // By identity: the name may have changed since the entry was put in.
    bool erase(Entry* entry)
    {
        for (std::size_t b = 0; b < blocks_.size(); ++b) {
            auto const found = std::ranges::find_if(blocks_[b], [&](auto const& e) { return e == entry; });
            if (found != blocks_[b].end()) {
                erase(Place{b, static_cast<std::size_t>(found - blocks_[b].begin()), true});
                return true;
            }
        }
        return false;
    }

    std::size_t size() const { return size_; }

    Entry* at(std::size_t index) const
    {
        for (Block const& block : blocks_) {
            if (index < block.size())
                return block[index];
            index -= block.size();
        }
        return nullptr;
    }

    // Calls visit for each entry, in order, until it answers false.
    template <class Visit>
    bool every(Visit&& visit) const
    {
        return std::ranges::all_of(blocks_, [&](Block const& block) {
            return std::ranges::all_of(block,
                                       [&](ZuPtr<Entry> const& entry) { return visit(static_cast<Entry*>(entry)); });
        });
    }

    std::vector<std::vector<ZuPtr<Entry>>> takeAll()
    {
        size_ = 0;
        return std::exchange(blocks_, {});
    }

private:
    using Block = std::vector<ZuPtr<Entry>>;
    static constexpr std::size_t blockSize = 512;

    static wchar_t const* nameOf(Entry* entry)
    {
        wchar_t const* const name = entry->getName();
        return name ? name : L"";
    }

    std::vector<Block> blocks_;
    std::size_t size_ = 0;
};
