// A solid archive in memory: its entries tell their links and modes, and can only be had one after the other.

#pragma once

#include "archive/extract_archive.h"
#include "archive/tree_items.h"
#include "foundation/streams/sub_stream.h"

class MemoryItem : public LinkItem {
public:
    MemoryItem(wchar_t const* name, unsigned int mode, std::string content, ZU_LINK_KIND kind = ZU_LINK_NONE,
               wchar_t const* linkTarget = nullptr)
        : LinkItem(name, kind, linkTarget), data(std::move(content))
    {
        setAttributes(mode << 16);
        setFlags(kind == ZU_LINK_NONE ? 0 : ZuItemFlag::link, ZuItemFlag::link);
        setSize(data.size());
    }

    std::string data;

    void getStat(ZuStat& stat, unsigned short mode, ZuArchiveFolder* relativeTo) override
    {
        BaseArchiveItem::getStat(stat, mode, relativeTo);
        ZuString target;
        if (getLinkInfo(target) == ZU_LINK_SYMBOLIC)
            stat.setLinkName(target);
    }
};

class MemoryArchive : public ExtractArchive {
public:
    ZU_ARCHIVE_TYPE getArchiveType() override { return ZU_ARCHIVE_7Z; }
    bool loadDirectory(ZuArchiveContext*) override
    {
        establishLink(itemCount(ZuItemFlag::any, true));
        return true;
    }
    // How often an entry was asked for by itself, with all that is in front of it.
    unsigned int singleReads = 0;

    unsigned int extractArchive(ZuArchiveContext* context, ZuExtractCallback* callback, void* userData,
                                unsigned int flags) override
    {
        unsigned int const before = singleReads;
        unsigned int const count = ExtractArchive::extractArchive(context, callback, userData, flags);
        singleReads = before;
        return count;
    }
    ZuPtr<ZuStream> extractStream(ZuArchiveContext*, ZuArchiveItem* item, unsigned int) override
    {
        ++singleReads;
        std::string& data = static_cast<MemoryItem*>(interfaceOf<BaseArchiveItem>(item))->data;
        if (data == "damaged")
            throw ZuException(ZuStatus::damagedArchive);
        ZuPtr<ZuStream> const stream = zuCreateMemoryStream(nullptr, data.size() + 1);
        stream->write(data.data(), data.size());
        stream->seek(0, ZU_SEEK_BEGIN);
        return SubStream::create(stream, data.size());
    }
};

// In the order of their names, as the tree walks them.
inline ZuPtr<MemoryArchive> newMemoryArchive(ZuSession* session, std::initializer_list<ZuPtr<MemoryItem>> items)
{
    ZuPtr<MemoryArchive> const archive = makeObject<MemoryArchive>();
    archive->initialize(session, nullptr, nullptr, nullptr, nullptr);
    for (ZuPtr<MemoryItem> const& item : items)
        interfaceOf<ArchiveFolder>(&*archive)->addItem(item, 0);
    archive->setArchiveFlags(archive->getArchiveFlags() | ZuArchiveFlag::solid);
    archive->loadDirectory(nullptr);
    return archive;
}
