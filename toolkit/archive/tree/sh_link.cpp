/*
 * Resolves links inside an archive by asking each link for its path and looking that path up,
 * again and again, until an item that is no link turns up. The overloads of zuFindLinkedItem call
 * each other, by way of enter too, and share one Links counter, which is what ends a circle of
 * links.
 */
#include "archive/tree/sh_link.h"

namespace {

constexpr unsigned int maxLinks = 32;
// Links are followed and counted in this code, so the lookups ask with noLinks.
constexpr unsigned int lookup = ZuItemFlag::any | ZuItemFlag::noLinks;

// One step of a path; null when the component is no folder and leads to none.
ZuArchiveFolder* enter(Links& links, ZuArchiveFolder* folder, wchar_t const* component)
{
    if (ZuString::compare(component, L".") == 0)
        return folder;
    if (ZuString::compare(component, L"..") == 0) {
        auto* const entry = interfaceOf<ZuArchiveItem>(folder);
        return entry ? entry->getParentFolder() : nullptr;
    }
    ZuArchiveItem* const found = folder->findItem(component, lookup);
    if (auto* const inner = interfaceOf<ZuArchiveFolder>(found))
        return inner;
    return interfaceOf<ZuArchiveFolder>(zuFindLinkedItem(links, found));
}

} // namespace

ZuArchiveItem* SHLink::findLinkedItem(ZuArchiveItem* item)
{
    Links links;
    return zuFindLinkedItem(links, item);
}

// Looks at each folder above the item, not just the nearest. An item is not its own parent.
bool SHLink::isParent(ZuArchiveItem* container, ZuArchiveItem* item)
{
    if (!item)
        return false;
    if (!container)
        return true;
    auto* const folder = interfaceOf<ZuArchiveFolder>(container);
    while (folder && item) {
        ZuArchiveFolder* const parent = item->getParentFolder();
        if (parent == folder)
            return true;
        item = interfaceOf<ZuArchiveItem>(parent);
    }
    return false;
}

ZuArchiveItem* zuFindLinkedItem(Links& links, ZuArchiveItem* item)
{
    while (item) {
        auto* const link = interfaceOf<ZuSHLink>(item);
        ZuString path;
        unsigned int const kind = link ? link->getLinkInfo(path) : ZU_LINK_NONE;
        if (kind == ZU_LINK_NONE)
            return item;
        if (links.count == maxLinks)
            return nullptr;
        ++links.count;
        // A hard link's path starts at the top of the archive, that of another link at the folder
        // in which the link lies.
        ZuArchiveFolder* const base = kind == ZU_LINK_HARD ? item->getArchive() : item->getParentFolder();
        item = zuFindLinkedItem(links, base, path);
    }
    return nullptr;
}

ZuArchiveItem* zuFindLinkedItem(Links& links, ZuArchiveFolder* base, wchar_t const* path)
{
    if (!base || !path)
        return nullptr;
    ZuArchiveItem* found = base->findItem(path, lookup);
    if (!found) {
        ZuArchiveFolder* folder = base;
        ZuString component;
        // For "../lib/a" this enters "..", then "lib", and leaves "a" to the lookup behind the
        // loop. A link in that last place is returned as it is.
        while (wchar_t const* const slash = std::wcschr(path, L'/')) {
            component.truncate(0).append(path, slash - path);
            folder = enter(links, folder, component.empty() ? L"" : component.str());
            if (!folder)
                return nullptr;
            path = slash + 1;
        }
        found = folder->findItem(path, lookup);
    }
    // The 32nd link raises the count to 32 and ends the search here, so at most 31 are followed.
    return links.count < maxLinks ? found : nullptr;
}

unsigned int linkKindOf(ZuArchiveItem* item)
{
    // item must not be null.
    auto* const link = (item->getFlags() & ZuItemFlag::link) ? interfaceOf<ZuSHLink>(item) : nullptr;
    return link ? link->isLink() : +ZU_LINK_NONE;
}

ZuArchiveItem* zuFindHardLinkedFile(ZuArchiveItem* link)
{
    Links links;
    ZuArchiveItem* file = link;
    while (file && linkKindOf(file) == ZU_LINK_HARD) {
        ZuString path;
        interfaceOf<ZuSHLink>(file)->getLinkInfo(path);
        // Counted here because the search by path counts just the links it meets on its way.
        ++links.count;
        file = zuFindLinkedItem(links, file->getArchive(), path);
    }
    return file && !(file->getFlags() & ZuItemFlag::folder) ? file : nullptr;
}
