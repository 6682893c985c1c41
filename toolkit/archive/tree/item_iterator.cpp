/*
 * Walks a collection either live or from a sorted list. ArchiveIterator asks the collection for
 * one index after another and, when recursing, lets nested iterators go through a folder's streams
 * and contents before it moves on. ArchiveSortIterator runs an unsorted walk once, at its
 * creation, and then only steps through the resulting list. createItemIterator chooses between
 * them by the sort order.
 */
#include "archive/tree/item_iterator.h"

#include <algorithm>
#include <stdexcept>

namespace {

constexpr unsigned int kindBits = ZuItemFlag::any | ZuItemFlag::alternateStreams;

} // namespace

ZuPtr<ArchiveIterator> ArchiveIterator::create(ZuItemCollection* collection, unsigned int flags, bool recurse,
                                               unsigned int exclude)
{
    if (!collection)
        throw ZuException(ZuStatus::invalidArgument);
    return makeObject<ArchiveIterator>(collection, flags, recurse, exclude);
}

// Splits flags in two: the kind bits choose what the collection is asked for, the rest become a
// condition on each item. Flags without a kind bit mean any kind.
ArchiveIterator::ArchiveIterator(ZuItemCollection* collection, unsigned int flags, bool recurse, unsigned int exclude)
    : collection_(collection), kinds_((flags & kindBits) ? flags & kindBits : ZuItemFlag::any), recurse_(recurse),
      required_(flags & ~kindBits), exclude_(exclude)
{
}

void* ArchiveIterator::getInterface(unsigned int id)
{
    return partOf<ZuIterator, ArchiveIterator>(this, id);
}

void ArchiveIterator::reset()
{
    pending_ = nullptr;
    inner_ = nullptr;
    contents_ = nullptr;
    index_ = 0;
}

bool ArchiveIterator::hasNext()
{
    // The item fetched ahead waits in pending_ for next(), so asking repeatedly skips nothing.
    if (!pending_)
        pending_ = fetch();
    return pending_ != nullptr;
}

ZuArchiveItem* ArchiveIterator::next()
{
    return pending_ ? std::exchange(pending_, nullptr) : fetch();
}

bool ArchiveIterator::wants(unsigned int itemFlags) const
{
    // One of the required bits is enough, and one excluded bit rules an item out.
    return (required_ == 0 || (itemFlags & required_)) && !(itemFlags & exclude_);
}

ZuPtr<ZuIterator> ArchiveIterator::iterate(ZuItemCollection* below) const
{
    return below ? below->itemIterator(required_ | kinds_, true, ZU_SORT_NONE, exclude_) : ZuPtr<ZuIterator>();
}

ZuArchiveItem* ArchiveIterator::fetch()
{
    for (;;) {
        // Streams are walked before contents; taking contents_ out also empties it, so the same
        // contents aren't walked again.
        if (!inner_)
            inner_ = std::exchange(contents_, nullptr);
        if (inner_) {
            if (ZuArchiveItem* const item = inner_->next())
                return item;
            inner_ = nullptr;
            continue;
        }
        // When recursing, folders are asked for even if unwanted, since wanted files may lie below
        // them; index_ counts in this wider selection.
        ZuArchiveItem* const item = collection_->getItem(index_, recurse_ ? kinds_ | ZuItemFlag::folder : kinds_);
        if (!item)
            return nullptr;
        ++index_;
        unsigned int const itemFlags = item->getFlags();
        if (recurse_) {
            // A folder may have alternate streams besides its contents.
            if (kinds_ & itemFlags & ZuItemFlag::alternateStreams)
                inner_ = iterate(interfaceOf<ZuItemCollection>(item));
            // Set before the item is filtered, so the contents are walked even when the folder
            // itself is not given out.
            contents_ = iterate(interfaceOf<ZuArchiveFolder>(item));
            if (!(itemFlags & kinds_))
                continue;
        }
        if (wants(itemFlags))
            return item;
    }
}

ZuPtr<ArchiveSortIterator> ArchiveSortIterator::create(ZuItemCollection* collection, unsigned int flags, bool recurse,
                                                       ZU_ITEM_SORT sort, unsigned int exclude)
{
    if (!collection)
        throw ZuException(ZuStatus::invalidArgument);
    auto iterator = makeObject<ArchiveSortIterator>();
    // Only a size to reserve: the count knows nothing of exclude, so the walk may give fewer
    // items.
    unsigned int const count = collection->itemCount(flags, recurse);
    if (count >= 0x40000000)
        throw std::length_error("vector::reserve");
    iterator->items_.reserve(count);
    auto const walk = collection->itemIterator(flags, recurse, ZU_SORT_NONE, exclude);
    while (ZuArchiveItem* const item = walk->next())
        iterator->items_.push_back(item);
    // The order is looked up without the reverse bit; the finished list is turned round instead.
    sortItems(iterator->items_, sort & ~ZU_SORT_REVERSE);
    if (sort & ZU_SORT_REVERSE)
        std::ranges::reverse(iterator->items_);
    return iterator;
}

void* ArchiveSortIterator::getInterface(unsigned int id)
{
    return partOf<ZuIterator, ArchiveSortIterator>(this, id);
}

ZuPtr<ZuIterator> createItemIterator(ZuItemCollection* collection, unsigned int flags, bool recurse, ZU_ITEM_SORT sort,
                                     unsigned int exclude)
{
    if (sort == ZU_SORT_NONE)
        return ArchiveIterator::create(collection, flags, recurse, exclude);
    return ArchiveSortIterator::create(collection, flags, recurse, sort, exclude);
}
