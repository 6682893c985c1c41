/*
 * Holds a selection of items in two lists, folders and other items, and presents it as a
 * collection that can be iterated, searched, summed up and walked with a callback. Lookups by
 * index and by name try the folders first, while getSummary and forEach begin with the other
 * items. inSet, getSummary and forEach go down level by level through anyIn, which doesn't recurse
 * itself, so that each can keep to its depth.
 */
#include "archive/tree/item_set.h"

#include "archive/tree/item_iterator.h"

#include <algorithm>

namespace {

// Calls visit with each entry of one kind directly in the folder, until it answers true.
template <class Visit>
bool anyIn(ZuArchiveFolder* folder, unsigned int kind, unsigned int exclude, Visit const& visit)
{
    auto const entries = folder->itemIterator(kind, false, ZU_SORT_NONE, exclude);
    while (ZuArchiveItem* const entry = entries->next()) {
        if (visit(entry))
            return true;
    }
    return false;
}

bool contains(ZuArchiveItem* folder, ZuArchiveItem* item, unsigned int depth)
{
    // At depth 0 nothing is opened, which also keeps depth - 1 from wrapping round. Depth 1
    // compares the direct entries only.
    auto* const contents = depth > 0 ? interfaceOf<ZuArchiveFolder>(folder) : nullptr;
    if (!contents)
        return false;
    return anyIn(contents, ZuItemFlag::file, 0, [&](ZuArchiveItem* entry) { return entry == item; }) ||
           anyIn(contents, ZuItemFlag::folder, 0,
                 [&](ZuArchiveItem* entry) { return entry == item || contains(entry, item, depth - 1); });
}

struct Summing {
    _ZU_ARCHIVE_ITEM_SET_SUM& sum;
    unsigned int kinds;
    unsigned int exclude;

    bool wants(ZuArchiveItem* item) const
    {
        unsigned int const flags = item->getFlags();
        // For members of the set only; entries below them are filtered by the iterator that anyIn
        // asks for.
        return (flags & kinds) && !(flags & exclude);
    }

    void addAttributes(ZuArchiveItem* item)
    {
        // Read before the counters rise. The first item has to start allAttributes, or the zero it
        // begins with would swallow all bits: 0x21 and then 0x20 give anyAttributes 0x21 and
        // allAttributes 0x20.
        bool const first = sum.itemCount + sum.folderCount == 0;
        sum.anyAttributes |= item->getAttributes();
        sum.allAttributes = first ? item->getAttributes() : sum.allAttributes & item->getAttributes();
    }

    void addItem(ZuArchiveItem* item)
    {
        addAttributes(item);
        ++sum.itemCount;
        sum.size += item->getSize();
        sum.compressSize += item->getCompressSize();
    }

    // Answers the deepest level that was reached.
    unsigned int addFolder(ZuArchiveItem* folder, unsigned int level, unsigned int depth)
    {
        addAttributes(folder);
        ++sum.folderCount;
        auto* const contents = level < depth ? interfaceOf<ZuArchiveFolder>(folder) : nullptr;
        if (!contents)
            return level;
        // An opened folder reaches the next level even when it is empty. With depth 2, a folder of
        // the set opens level 1 and its subfolder level 2, where a further folder is counted but
        // stays shut, so the answer is 2.
        unsigned int deepest = level + 1;
        if (kinds & ZuItemFlag::file) {
            anyIn(contents, ZuItemFlag::file, exclude, [&](ZuArchiveItem* entry) {
                addItem(entry);
                return false;
            });
        }
        if (kinds & ZuItemFlag::folder) {
            anyIn(contents, ZuItemFlag::folder, exclude, [&](ZuArchiveItem* entry) {
                deepest = std::max(deepest, addFolder(entry, level + 1, depth));
                return false;
            });
        }
        return deepest;
    }
};

// The callback's answer that ends the whole walk, and what forEach then returns.
constexpr unsigned int endWalk = 4;

struct Walk {
    ZuArchiveContext* context;
    ZuItemCallback* callback;
    void* data;
    unsigned int kinds;
    unsigned int exclude;

    bool wants(ZuArchiveItem* item) const
    {
        unsigned int const flags = item->getFlags();
        return (flags & kinds) && !(flags & exclude);
    }

    bool endsAtItem(ZuArchiveItem* item) const { return callback(context, item, data) == endWalk; }

    bool endsAtFolder(ZuArchiveItem* folder, unsigned int depth) const
    {
        unsigned int const answer = callback(context, folder, data);
        if (answer == endWalk)
            return true;
        // The callback sees a folder before its contents and can keep the walk out of them: an
        // answer that is neither 0 nor endWalk skips what lies below, and the walk goes on with
        // the next entry.
        auto* const contents = answer == 0 && depth > 0 ? interfaceOf<ZuArchiveFolder>(folder) : nullptr;
        if (!contents)
            return false;
        if ((kinds & ZuItemFlag::file) &&
            anyIn(contents, ZuItemFlag::file, exclude, [&](ZuArchiveItem* entry) { return endsAtItem(entry); }))
            return true;
        return (kinds & ZuItemFlag::folder) && anyIn(contents, ZuItemFlag::folder, exclude, [&](ZuArchiveItem* entry) {
                   return endsAtFolder(entry, depth - 1);
               });
    }
};

// Turns a failed allocation into the library's own exception; the list is then unchanged.
void append(std::vector<ZuPtr<ZuArchiveItem>>& items, ZuArchiveItem* item)
try {
    items.emplace_back(item);
} catch (std::bad_alloc const&) {
    throw ZuException(ZuStatus::outOfMemory);
}

} // namespace

ZuPtr<ZuArchiveItemSet> zuCreateArchiveItemSet()
{
    return ArchiveItemSet::create();
}

void* ArchiveItemSet::getInterface(unsigned int id)
{
    if (id == zuInterfaceNumber<ZuArchiveFolder>)
        return static_cast<ZuItemCollection*>(this);
    return partOf<ZuArchiveItemSet>(this, id);
}

ZuPtr<ZuIterator> ArchiveItemSet::itemIterator(unsigned int flags, bool recurse, ZU_ITEM_SORT sort,
                                               unsigned int exclude)
{
    return createItemIterator(this, flags, recurse, sort, exclude);
}

unsigned int ArchiveItemSet::itemCount(unsigned int flags, bool recurse)
{
    std::size_t count = 0;
    if (flags & ZuItemFlag::folder)
        count += folders_.size();
    if (flags & ZuItemFlag::file)
        count += items_.size();
    if (recurse) {
        // Folders are descended into whatever kinds flags asks for. Each member of folders_ must
        // offer ZuArchiveFolder, since the result is used at once.
        for (auto const& folder : folders_)
            count += interfaceOf<ZuArchiveFolder>(static_cast<ZuArchiveItem*>(folder))->itemCount(flags, true);
    }
    return count;
}

ZuArchiveItem* ArchiveItemSet::getItem(unsigned int index, unsigned int flags)
{
    // One numbering runs through both lists: with 2 folders and 3 files, index 3 of both kinds is
    // items_[3 - 2], the second file; for files alone it is past the end and gives null.
    std::size_t at = index;
    if (flags & ZuItemFlag::folder) {
        if (at < folders_.size())
            return folders_[at];
        at -= folders_.size();
    }
    return (flags & ZuItemFlag::file) && at < items_.size() ? static_cast<ZuArchiveItem*>(items_[at]) : nullptr;
}

ZuArchiveItem* ArchiveItemSet::findItem(wchar_t const* name, unsigned int flags)
{
    auto const named = [&](auto const& members) -> ZuArchiveItem* {
        auto const found = std::ranges::find_if(
            members, [&](auto const& member) { return ZuString::compare(member->getName(), name) == 0; });
        return found == members.end() ? nullptr : static_cast<ZuArchiveItem*>(*found);
    };
    // A folder wins over a file of the same name; the contents of the set's folders aren't
    // searched.
    ZuArchiveItem* found = (flags & ZuItemFlag::folder) ? named(folders_) : nullptr;
    if (!found && (flags & ZuItemFlag::file))
        found = named(items_);
    return found;
}

void ArchiveItemSet::addItem(ZuArchiveItem* item)
{
    if (!item)
        throw ZuException(ZuStatus::invalidArgument);
    // Duplicates aren't looked for: an item added twice is listed and counted twice.
    append(interfaceOf<ZuArchiveFolderItem>(item) ? folders_ : items_, item);
}

void ArchiveItemSet::addFolder(ZuArchiveFolder* folder)
{
    if (!folder)
        throw ZuException(ZuStatus::invalidArgument);
    // A folder that is an entry joins as one member. One that isn't, such as the top of an
    // archive, is replaced by its direct entries of this moment; what is added to it later stays
    // outside the set.
    if (auto* const entry = interfaceOf<ZuArchiveFolderItem>(folder))
        return append(folders_, entry);
    for (unsigned int const kind : {ZuItemFlag::folder, ZuItemFlag::file}) {
        anyIn(folder, kind, 0, [&](ZuArchiveItem* entry) {
            append(kind == ZuItemFlag::folder ? folders_ : items_, entry);
            return false;
        });
    }
}

bool ArchiveItemSet::inSet(ZuArchiveItem* item, unsigned int depth)
{
    if (!item)
        throw ZuException(ZuStatus::invalidArgument);
    auto const same = [&](auto const& member) { return member == item; };
    // The set's own members are compared first, as this opens no folder; with depth 0 they are all
    // that counts.
    return std::ranges::any_of(items_, same) || std::ranges::any_of(folders_, same) ||
           std::ranges::any_of(folders_, [&](auto const& folder) { return contains(folder, item, depth); });
}

void ArchiveItemSet::clear()
{
    items_.clear();
    folders_.clear();
}

unsigned int ArchiveItemSet::getSummary(_ZU_ARCHIVE_ITEM_SET_SUM* summary, unsigned int kinds, unsigned int exclude,
                                        unsigned int depth)
{
    if (!summary)
        throw ZuException(ZuStatus::invalidArgument);
    *summary = {};
    // Works on the caller's summary, zeroed just before, since the sums and the test for the first
    // item start from zero.
    Summing summing{*summary, kinds, exclude};
    // Starts at 1, so an empty set or folders left unopened answer 1 as well.
    unsigned int deepest = 1;
    for (auto const& item : items_) {
        if (summing.wants(item))
            summing.addItem(item);
    }
    for (auto const& folder : folders_) {
        if (summing.wants(folder))
            deepest = std::max(deepest, summing.addFolder(folder, 0, depth));
    }
    return deepest;
}

unsigned int ArchiveItemSet::forEach(ZuArchiveContext* context, ZuItemCallback* callback, void* data,
                                     unsigned int kinds, unsigned int exclude, unsigned int depth)
{
    if (!callback)
        throw ZuException(ZuStatus::invalidArgument);
    Walk const walk{context, callback, data, kinds, exclude};
    if (kinds & ZuItemFlag::file) {
        for (auto const& item : items_) {
            if (walk.wants(item) && walk.endsAtItem(item))
                return endWalk;
        }
    }
    if (kinds & ZuItemFlag::folder) {
        for (auto const& folder : folders_) {
            // Here depth counts down from level to level; at 0 the folder gets its call but isn't
            // opened.
            if (walk.wants(folder) && walk.endsAtFolder(folder, depth))
                return endWalk;
        }
    }
    return 0;
}
