// Whatever names, kinds and links an archive lists, its tree can be walked, asked and taken apart again.

#include "archive/tree_items.h"

#include <Brimcore/foundation/text_conversion.h>

#include <cstdlib>
#include <string_view>

namespace {

unsigned int count(ZuItemCollection& tree, ZU_ITEM_SORT sort)
{
    unsigned int items = 0;
    ZuPtr<ZuIterator> const walk = tree.itemIterator(ZuItemFlag::any, true, sort, 0);
    ZuString name;
    while (ZuArchiveItem* const item = walk->next()) {
        item->getFullName(name, nullptr, true);
        ++items;
    }
    return items;
}

} // namespace

// Each item is a byte of flags, a name that ends in 0, and for links a target that does.
extern "C" int LLVMFuzzerTestOneInput(std::uint8_t const* input, std::size_t size)
{
    std::string_view rest(reinterpret_cast<char const*>(input), size);
    auto const takeText = [&] {
        std::wstring const text = wideFromNative(rest.substr(0, rest.find('\0')));
        rest.remove_prefix(std::min(rest.size(), rest.find('\0')));
        rest.remove_prefix(std::min<std::size_t>(rest.size(), 1));
        return text;
    };
    static ZuPtr<ZuSession> const session = zuCreateSession(nullptr);
    ZuPtr<ZuCreateArchive> const archive = newEmptyArchive(session);
    ZuPtr<ArchiveRootFolder> const tree = interfaceOf<ArchiveRootFolder>(&*archive);
    tree->setFolderFlags(size & 1 ? ArchiveFolder::caseSensitive : 0);
    while (!rest.empty()) {
        unsigned char const how = rest.front();
        rest.remove_prefix(1);
        std::wstring const name = takeText();
        ZuPtr<ZuArchiveItemUpdate> item;
        if (how & 0x80)
            item = makeObject<LinkItem>(name.c_str(), how & 0x40 ? ZU_LINK_HARD : ZU_LINK_SYMBOLIC, takeText().c_str());
        else
            item = newItem(name.c_str(), how & 0x40 ? ZuItemFlag::folder : ZuItemFlag::file);
        // Nobody appends items that don't come in order.
        ZuArchiveItem* const added = tree->addItem(item, how & 0x1E);
        // Whoever sees a path in a listing can ask for it, unless it was taken as it stood.
        ZuString path;
        bool const canBeFound = added && !ZuString(added->getName()).empty() && !(how & 0x08);
        if (canBeFound && added->getFullName(path, nullptr, true) && !tree->findItem(path, ZuItemFlag::any))
            std::abort();
    }
    if (count(*tree, ZU_SORT_NONE) != tree->itemCount(ZuItemFlag::any, true) ||
        count(*tree, ZU_SORT_FULL_NAME) != tree->itemCount(ZuItemFlag::any, true))
        std::abort();
    ZuPtr<ZuIterator> const links = tree->itemIterator(ZuItemFlag::link, true, ZU_SORT_NONE, 0);
    while (ZuArchiveItem* const item = links->next()) {
        if (auto* const link = interfaceOf<ZuSHLink>(item))
            link->getLinkedItem(0);
    }
    tree->isDirty();
    tree->removeEmptyFolders();
    return 0;
}
