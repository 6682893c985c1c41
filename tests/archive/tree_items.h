// Items for trees that belong to no archive file.

#pragma once

#include "archive/tree/archive_root_folder.h"
#include "archive/tree/base_archive_item.h"
#include "archive/tree/sh_link.h"

#include <Brimcore/archive/archive_factories.h>
#include <Brimcore/archive/session.h>

// An archive with nothing in it yet: links are resolved from its top.
inline ZuPtr<ZuCreateArchive> newEmptyArchive(ZuSession* session)
{
    return zuCreateArchiveStream(session, nullptr, zuCreateMemoryStream(nullptr, 1024), ZU_ARCHIVE_ZIP, nullptr);
}

inline ZuPtr<BaseArchiveItem> newItem(wchar_t const* name, unsigned int kind = ZuItemFlag::file)
{
    auto item = makeObject<BaseArchiveItem>();
    item->setName(name);
    item->setFlags(kind, ZuItemFlag::any);
    return item;
}

// An item and a link interface in one object. The target is stored as text and looked up at each
// call of getLinkedItem, so the link can be made before the item it names.
class LinkItem : public BaseArchiveItem, public SHLink {
public:
    LinkItem(wchar_t const* name, ZU_LINK_KIND kind, wchar_t const* target) : kind_(kind), target_(target)
    {
        setName(name);
        setFlags(ZuItemFlag::link, 0);
    }

    // These override the functions of both base classes, so a pointer to either part counts
    // references on the same object.
    unsigned int addRef() override { return doAddRef(); }
    unsigned int release() override { return doRelease(); }
    void* getInterface(unsigned int id) override
    {
        // BaseArchiveItem answers for the remaining interfaces; the link part has to be offered
        // here.
        void* const part = partOf<ZuSHLink>(this, id);
        return part ? part : BaseArchiveItem::getInterface(id);
    }

    unsigned int isLink() override { return kind_; }
    unsigned int getLinkInfo(ZuString& target) override
    {
        target = target_;
        return kind_;
    }
    ZuArchiveItem* getLinkedItem(unsigned int allowContaining) override
    {
        ZuArchiveItem* const target = findLinkedItem(this);
        // A link in d that leads to d itself gives null unless allowContaining is set; a walk that
        // followed it down would never end.
        return allowContaining || !isParent(this, target) ? target : nullptr;
    }

private:
    ZU_LINK_KIND kind_;
    ZuString target_;
};
