/*
 * Keeps one folder's sub-folders and items in two lists ordered by name, and turns paths into
 * places in the tree. A path is normalised by trimPath, which may climb to a folder further up,
 * then walked by parsePath, which can make missing folders. What is found there goes to
 * findItemType, or, when adding, through insertUnderName to insertItem or insertFolder. Children
 * get the owner as their parent, not this object, so the owner must be set before they are added.
 * Sub-folders take over the case rule and link flag when they are inserted.
 */
#include "archive/tree/archive_folder.h"

#include "archive/tree/archive_folder_item.h"
#include "archive/tree/item_iterator.h"
#include "archive/tree/sh_link.h"

#include <Brimcore/archive/items/alternate_streams.h>
#include <Brimcore/foundation/file_names.h>

namespace {

// No path on a disk has more components; the tree's walks recurse.
constexpr unsigned int maxComponents = 2048;

} // namespace

ArchiveFolder::ArchiveFolder() = default;

ArchiveFolder::~ArchiveFolder()
{
    removeAll();
}

void* ArchiveFolder::getInterface(unsigned int id)
{
    return partOf<ZuArchiveFolder, ArchiveFolder>(this, id);
}

void ArchiveFolder::setOwner(ZuArchiveFolder* owner)
{
    // Compares with the old owner, so owner_ may change only after both lists have been gone
    // through.
    auto const move = [&](auto* child) {
        // An editable archive may have taken it into a tree of its own.
        if (child->getParentFolder() == owner_)
            child->setParentFolder(owner);
        return true;
    };
    folders_.every(move);
    items_.every(move);
    owner_ = owner;
}

ArchiveFolder* ArchiveFolder::getFolderAbove() const
{
    // An owner that is no item itself, such as the archive at the top, ends the climb.
    auto* const entry = interfaceOf<ZuArchiveItem>(owner_);
    return entry ? interfaceOf<ArchiveFolder>(entry->getParentFolder()) : nullptr;
}

ZuPtr<ZuIterator> ArchiveFolder::itemIterator(unsigned int flags, bool recurse, ZU_ITEM_SORT sort, unsigned int exclude)
{
    return flags == 0 ? nullptr : createItemIterator(this, flags, recurse, sort, exclude);
}

unsigned int ArchiveFolder::itemCount(unsigned int flags, bool recurse)
{
    std::size_t count = 0;
    if (flags & ZuItemFlag::folder)
        count += folders_.size();
    if (flags & ZuItemFlag::file)
        count += items_.size();
    if (recurse) {
        folders_.every([&](ArchiveFolderItem* entry) {
            count += entry->itemCount(flags, true);
            return true;
        });
    }
    return count;
}

ZuArchiveItem* ArchiveFolder::getItem(unsigned int index, unsigned int flags)
{
    // Folders come first in the numbering. With 3 folders and both kinds asked for, index 4 is the
    // item at 1; with files alone it is the item at 4.
    std::size_t at = index;
    if (flags & ZuItemFlag::folder) {
        if (at < folders_.size())
            return folders_.at(at);
        at -= folders_.size();
    }
    return (flags & ZuItemFlag::file) ? items_.at(at) : nullptr;
}

// A folder wins over a file of the same name when both kinds are asked for. Links come last, so
// that a real entry hides what a link would lead to.
ZuArchiveItem* ArchiveFolder::findItemType(wchar_t const* name, unsigned int flags)
{
    if (flags & ZuItemFlag::folder) {
        if (auto const place = folders_.find(name, isCaseSensitive()); place.found)
            return folders_[place];
    }
    if (flags & ZuItemFlag::file) {
        if (auto const place = items_.find(name, isCaseSensitive()); place.found)
            return items_[place];
    }
    bool const throughLinks =
        (folderFlags_ & hasLinks) && (flags & ZuItemFlag::folder) && !(flags & ZuItemFlag::noLinks);
    return throughLinks ? findLinkedFolder(name) : nullptr;
}

ZuArchiveItem* ArchiveFolder::findItemType(ZuArchiveItem* item, unsigned int flags)
{
    // Without noLinks, a symbolic link to a folder would count as a folder of that name, and the
    // clash checks in insertUnderName would take a file for one.
    return findItemType(item->getName(), flags | ZuItemFlag::noLinks);
}

ZuArchiveItem* ArchiveFolder::findLinkedFolder(wchar_t const* name)
{
    auto const place = items_.find(name, isCaseSensitive());
    if (!place.found)
        return nullptr;
    ZuArchiveItem* const item = items_[place];
    if (linkKindOf(item) != ZU_LINK_SYMBOLIC)
        return nullptr;
    ZuArchiveItem* const target = interfaceOf<ZuSHLink>(item)->getLinkedItem(1);
    // A link to a file, or one whose target isn't there, is no way to go on.
    return target && (target->getFlags() & ZuItemFlag::folder) ? target : nullptr;
}

ArchiveFolder* ArchiveFolder::trimPath(ZuString& out, wchar_t const* path, unsigned int* trimFlags)
{
    unsigned int const trimmed = zuFileNameTrimName(out, path, ZU_OS_LOCAL, ZuTrim::relative | ZuTrim::dropFinalSlash);
    if (trimFlags)
        *trimFlags = trimmed;
    ArchiveFolder* start = this;
    if (!owner_)
        return start;
    // The -1 wraps to the largest unsigned value, so the loop runs until there is no folder above.
    // Otherwise the upper 16 bits say how far to climb: with 2 there, it goes up two folders, or
    // fewer if the top comes sooner.
    unsigned int levels = (trimmed & ZuTrimmed::madeRelative)    ? -1 // to the top
                          : (trimmed & ZuTrimmed::droppedDotDot) ? trimmed >> 16
                                                                 : 0;
    for (; levels > 0; --levels) {
        ArchiveFolder* const above = start->getFolderAbove();
        if (!above)
            break;
        start = above;
    }
    return start;
}

// For "a/b//c" this answers the folder b, with name at "c" and a length of 1. The name isn't
// terminated at its length: "a/b/" gives "b/" and 1. For a path that is empty or all slashes, name
// and length are left untouched, so callers set them beforehand.
ArchiveFolder* ArchiveFolder::parsePath(wchar_t const* path, bool create, wchar_t const*& name, unsigned int& length,
                                        bool noLinks)
{
    unsigned int const lookup = ZuItemFlag::folder | (noLinks ? ZuItemFlag::noLinks : 0);
    ArchiveFolder* folder = this;
    ZuPtr<ArchiveFolderItem> held;
    std::wstring component;
    for (;;) {
        path += std::wcsspn(path, L"/");
        if (!*path)
            return folder;
        std::size_t const size = std::wcscspn(path, L"/");
        wchar_t const* const rest = path + size + std::wcsspn(path + size, L"/");
        if (!*rest) {
            name = path;
            length = size;
            return folder;
        }
        component.assign(path, size);
        ZuPtr<ArchiveFolderItem> entry;
        if (ZuArchiveItem* const found = folder->findItemType(component.c_str(), lookup)) {
            entry = interfaceOf<ArchiveFolderItem>(found);
        } else if (create && folder->depth_ < maxComponents) {
            entry = ArchiveFolderItem::create(path, size);
            // The folder in the tree is what counts, so the answer replaces the entry that was
            // made.
            entry = folder->insertFolder(entry, 0);
            // Counted on the folder where the walk began, not on the one that got the new entry.
            ++impliedFolders_;
        }
        if (!entry)
            return nullptr;
        folder = &entry->getFolder();
        // The folder is a part of its entry, so the entry is held while the next component is
        // looked up in it.
        held = entry;
        path = rest;
    }
}

ArchiveFolder* ArchiveFolder::parsePath(ZuString& name, wchar_t const* path, bool create, unsigned int* trimFlags,
                                        bool noLinks)
{
    name.truncate(0);
    ZuString trimmed;
    ArchiveFolder* const start = trimPath(trimmed, path, trimFlags);
    // Nothing is left when the path led just to a folder; the name stays empty to say so.
    if (trimmed.empty())
        return start;
    wchar_t const* last = nullptr;
    unsigned int length = 0;
    ArchiveFolder* const folder = start->parsePath(trimmed, create, last, length, noLinks);
    if (folder)
        name.append(last, length);
    return folder;
}

ZuArchiveItem* ArchiveFolder::findItem(wchar_t const* path, unsigned int flags)
{
    ZuString name;
    ArchiveFolder* const folder = parsePath(name, path, false, nullptr, (flags & ZuItemFlag::noLinks) != 0);
    if (!folder || name.empty())
        return nullptr;
    // Dots as the last component mean the folder itself or the one around it. Both are answered
    // through the owner, and give null where that is no item.
    if (name == L".")
        return interfaceOf<ZuArchiveItem>(folder->owner_);
    if (name == L"..") {
        auto* const entry = interfaceOf<ZuArchiveItem>(folder->owner_);
        return entry ? interfaceOf<ZuArchiveItem>(entry->getParentFolder()) : nullptr;
    }
    if (flags & ZuItemFlag::alternateStreams) {
        ZuString base;
        ZuString stream;
        unsigned int kind = 0;
        // When the stream isn't found, the search goes on with the whole name, as an item may
        // really be called that.
        if (zuAltStreamParseName(name, base, kind, stream)) {
            auto* const streams = interfaceOf<ZuItemCollection>(folder->findItemType(base, flags));
            if (ZuArchiveItem* const found = streams ? streams->findItem(stream, ZuItemFlag::any) : nullptr)
                return found;
        }
    }
    return folder->findItemType(name, flags);
}

ZuArchiveItemUpdate* ArchiveFolder::insertItem(ZuArchiveItemUpdate* item, unsigned int flags)
{
    if (!item)
        throw ZuException(ZuStatus::invalidArgument);
    if (flags & ZuAddItem::append) {
        // No search is made here: the caller vouches that the name belongs at the end and isn't
        // taken yet.
        items_.append(item);
    } else {
        auto const place = items_.find(item->getName(), isCaseSensitive());
        if (!place.found) {
            items_.insert(place, item);
        } else if (flags & ZuAddItem::replace) {
            // The old item is cut loose while its place still leads to it.
            items_[place]->setParentFolder(nullptr);
            items_.replace(place, item);
        } else {
            return nullptr;
        }
    }
    // The flag lets findItemType skip the search for links where none was added. Removing a single
    // link leaves it set, which costs a search but finds nothing wrong.
    if (linkKindOf(item) == ZU_LINK_SYMBOLIC)
        folderFlags_ |= hasLinks;
    item->setParentFolder(owner_);
    return item;
}

ArchiveFolderItem* ArchiveFolder::insertFolder(ArchiveFolderItem* entry, unsigned int flags)
{
    if (!entry)
        throw ZuException(ZuStatus::invalidArgument);
    if (flags & ZuAddItem::append) {
        folders_.append(entry);
    } else {
        auto const place = folders_.find(entry->getName(), isCaseSensitive());
        if (!place.found) {
            folders_.insert(place, entry);
        } else {
            ArchiveFolderItem* const existing = folders_[place];
            // A path such as "a/b.txt" may have made a virtual "a" before the item for "a" itself
            // turns up. The entry in the tree then takes over that item and keeps its contents,
            // whether or not replace is set. Callers must go on with the answer, not with what
            // they passed in.
            if (existing->getFlags() & ZuItemFlag::virtualFolder) {
                if (entry->getRealItem())
                    existing->convertToReal(entry->getRealItem());
                return existing;
            }
            if (!(flags & ZuAddItem::replace))
                return nullptr;
            existing->setParentFolder(nullptr);
            folders_.replace(place, entry);
        }
    }
    // The top has depth 0 and its sub-folders 1; parsePath makes no folder in one that has reached
    // maxComponents.
    entry->getFolder().depth_ = depth_ + 1;
    // The entry may bring contents along, and with them links.
    entry->getFolder().setFolderFlags(folderFlags_ | (entry->getFolder().folderFlags_ & hasLinks));
    entry->setParentFolder(owner_);
    return entry;
}

// Files and folders lie in separate lists, and each insert sees clashes in its own list alone. The
// other list is checked here, unless asIs lets a file and a folder share a name.
ZuArchiveItem* ArchiveFolder::insertUnderName(ZuArchiveItemUpdate* item, ArchiveFolderItem* entry, unsigned int flags)
{
    if (entry) {
        bool const taken = !(flags & ZuAddItem::asIs) && findItemType(item, ZuItemFlag::file);
        return taken ? nullptr : insertFolder(entry, flags);
    }
    bool const taken = !(flags & ZuAddItem::asIs) && findItemType(item, ZuItemFlag::folder);
    return taken ? nullptr : insertItem(item, flags);
}

ZuArchiveItem* ArchiveFolder::insertNumbered(ZuArchiveItemUpdate* item, ArchiveFolderItem* entry, unsigned int flags)
{
    constexpr int attempts = 1000;
    constexpr std::size_t roomForNumber = 12;

    // A numbered name has to be free among files and folders alike.
    flags &= ~ZuAddItem::asIs;
    if (ZuArchiveItem* const added = insertUnderName(item, entry, flags))
        return added;
    if (!numbered_)
        numbered_ = std::make_unique<std::map<std::wstring, std::wstring>>();
    std::wstring const taken = item->getName();
    // A reference into the map, so each name made below is remembered. The next item with the same
    // original name goes on from there rather than trying all the earlier numbers again.
    std::wstring& last = numbered_->try_emplace(taken, taken).first->second;
    // What was removed meanwhile left its number free.
    if (!findItemType(last.c_str(), ZuItemFlag::any | ZuItemFlag::noLinks))
        last = taken;
    // Gives up with null after 999 further names.
    for (int attempt = 1; attempt < attempts; ++attempt) {
        std::size_t const length = last.size();
        // The name is counted up in place and needs room for the digits; afterwards the string is
        // cut back to its terminator.
        last.resize(length + roomForNumber);
        zuFileNameIncrementName(last.data(), last.size(), ZU_NAME_LONG);
        last.resize(std::wcslen(last.c_str()));
        item->setName(last.c_str());
        item->setFlags(ZuItemFlag::renamed, 0);
        if (ZuArchiveItem* const added = insertUnderName(item, entry, flags))
            return added;
    }
    return nullptr;
}

namespace {

// "a/b/" gives "b", and nothing but slashes gives an empty name. Without a slash, rfind answers
// npos, which plus 1 wraps to 0 and leaves the whole name.
std::wstring_view lastComponent(std::wstring_view path)
{
    while (path.ends_with(L'/'))
        path.remove_suffix(1);
    return path.substr(path.rfind(L'/') + 1);
}

bool isDots(std::wstring_view name)
{
    return name == L"." || name == L"..";
}

// Whether a way to the last component leads through dots, which no folder can be called.
bool passesDots(std::wstring_view path)
{
    // Looks at components that a slash follows: "a/../b" counts, "a/.." doesn't. addItem tests the
    // last one by itself.
    for (std::size_t start = 0, slash; (slash = path.find(L'/', start)) != path.npos; start = slash + 1) {
        if (isDots(path.substr(start, slash - start)))
            return true;
    }
    return false;
}

// Whether trimming would leave the path as it is. Names that begin with a dot are rare enough to try it.
bool isTrimmed(std::wstring_view path)
{
    // Starting as if after a slash makes a leading slash or dot count too. "a//b", "a/" and an
    // empty path fail as well, while "a.b" passes.
    wchar_t before = L'/';
    for (wchar_t const character : path) {
        if (before == L'/' && (character == L'/' || character == L'.'))
            return false;
        before = character;
    }
    return before != L'/';
}

} // namespace

bool ArchiveFolder::namesNothing(wchar_t const* path)
{
    std::wstring_view const name = lastComponent(path ? path : L"");
    return name.empty() || isDots(name);
}

ZuArchiveItem* ArchiveFolder::addItem(ZuArchiveItemUpdate* item, unsigned int flags)
{
    if (!item)
        throw ZuException(ZuStatus::invalidArgument);
    // A copy, because the item is renamed further down while the path is still needed.
    std::wstring path = item->getName() ? item->getName() : L"";
    if (zuFileNameGetPathComponentCount(path.c_str()) > maxComponents)
        return nullptr;
    // Dots name no entry of their own.
    bool const dots = isDots(lastComponent(path));

    ArchiveFolder* start = this;
    unsigned int trimmed = 0;
    // As-is paths are normalised only when dots lie on the way; others whenever isTrimmed finds
    // cause.
    if ((flags & ZuAddItem::asIs) ? passesDots(path) : !isTrimmed(path)) {
        ZuString rest;
        start = trimPath(rest, path.c_str(), &trimmed);
        path = rest.view();
    }
    // For "docs/a.txt" the walk finds or makes "docs" and leaves last at "a.txt" with a length of
    // 5. It points into path, which must not change until name has been copied from it.
    wchar_t const* last = nullptr;
    unsigned int length = 0;
    ArchiveFolder* const folder = start->parsePath(path.c_str(), true, last, length, false);
    // Links on the way can add up to a deeper path than the name alone.
    if (!folder)
        return nullptr;

    ZuPtr<ArchiveFolderItem> entry;
    // A trailing slash makes a folder even of an item that isn't marked as one.
    if ((item->getFlags() & ZuItemFlag::folder) || (trimmed & ZuTrimmed::endsWithSlash))
        entry = ArchiveFolderItem::create(item);
    std::wstring name(last, length);
    if (name.empty() || dots) {
        if ((flags & ZuAddItem::skipEmpty) && item->getSize() == 0)
            return nullptr;
        // Readers take an entry without a name for the end of the directory.
        name = L"no_name";
        item->setFlags(ZuItemFlag::renamed, 0);
    }
    if (ZuString::compare(item->getName(), name.c_str()) != 0)
        item->setName(name.c_str());
    return (flags & ZuAddItem::number) ? folder->insertNumbered(item, entry, flags)
                                       : folder->insertUnderName(item, entry, flags);
}

void ArchiveFolder::removeItem(ZuArchiveItem* item)
{
    auto* const update = interfaceOf<ZuArchiveItemUpdate>(item);
    // Keeps the item alive past the erase, so that its parent can still be cleared. An item that
    // isn't in this folder keeps its parent.
    ZuPtr<ZuArchiveItemUpdate> const held = update;
    if (update && items_.erase(update, isCaseSensitive()))
        update->setParentFolder(nullptr);
}

void ArchiveFolder::removeFolder(ZuArchiveFolderItem* entry)
{
    ZuPtr<ArchiveFolderItem> const held = interfaceOf<ArchiveFolderItem>(static_cast<ZuArchiveItem*>(entry));
    if (held && folders_.erase(held, isCaseSensitive()))
        held->setParentFolder(nullptr);
}

void ArchiveFolder::removeEmptyFolders()
{
    std::vector<ArchiveFolderItem*> empty;
    folders_.every([&](ArchiveFolderItem* entry) {
        // Goes to the bottom first: if a virtual "a" holds just an empty virtual "b", "b" goes,
        // and "a" is then empty too.
        entry->getFolder().removeEmptyFolders();
        if ((entry->getFlags() & ZuItemFlag::virtualFolder) && entry->itemCount(ZuItemFlag::any, false) == 0)
            empty.push_back(entry);
        return true;
    });
    // Removal waits until the walk is over, since it changes the list being walked.
    for (ArchiveFolderItem* const entry : empty)
        removeFolder(entry);
}

void ArchiveFolder::removeAll()
{
    // Whoever still holds a child must not be left with a parent that is going away.
    folders_.removeAll([](ArchiveFolderItem* entry) { entry->setParentFolder(nullptr); });
    items_.removeAll([](ZuArchiveItemUpdate* item) { item->setParentFolder(nullptr); });
    folderFlags_ &= ~hasLinks;
}

bool ArchiveFolder::isDirty()
{
    constexpr unsigned int changes =
        ZuItemFlag::renamed | ZuItemFlag::deleted | ZuItemFlag::modified | ZuItemFlag::added;
    // Stops at the first change. It goes by the marks on what is still in the tree, so an entry
    // already taken out by removeItem or removeFolder doesn't show.
    return !items_.every([](ZuArchiveItemUpdate* item) { return (item->getFlags() & changes) == 0; }) ||
           !folders_.every([](ArchiveFolderItem* entry) {
               return (entry->getFlags() & changes) == 0 && !entry->getFolder().isDirty();
           });
}
