/*
 * Saves links as bytes and makes them again from these. The first byte tells zuLoadDataLink which
 * class to create, and the new object's load then reads the record.
 */
#include "archive/links/data_link_record.h"

#include "archive/links/file_link.h"
#include "archive/links/named_item_link.h"

RecordReader openLinkRecord(void const* data, unsigned int size, ZuDataLink::Type type)
{
    RecordReader record(data, size);
    if (record.take<unsigned char>() != type)
        throw ZuException(ZuStatus::invalidArgument);
    return record;
}

unsigned int zuSaveDataLink(ZuDataLink* link, void* buffer, unsigned int size)
{
    if (!link)
        throw ZuException(ZuStatus::missingObject);
    auto* const persistent = interfaceOf<ZuPersistMemory>(link);
    // An item of an open archive can't be named in another process.
    if (!persistent || link->getType() == ZuDataLink::archiveItem)
        return 0;
    // With a null buffer the answer is the room needed, so a caller can ask first and save
    // afterwards.
    return buffer ? persistent->save(buffer, size, 0) : persistent->sizeMax(0);
}

unsigned int zuLoadDataLink(ZuPtr<ZuDataLink>& out, void const* data, unsigned int size)
{
    out = nullptr;
    ZuPtr<ZuDataLink> link;
    // This reader only looks at the type. load gets the data from the first byte on, type
    // included.
    switch (RecordReader(data, size).take<unsigned char>()) {
    case ZuDataLink::file:
        link = DataLinkFile::create(L"", 0);
        break;
    case ZuDataLink::namedItem:
        link = DataLinkMoniker::create(L"", L"");
        break;
    default:
        throw ZuException(ZuStatus::notSupported);
    }
    unsigned int const used = interfaceOf<ZuPersistMemory>(static_cast<ZuDataLink*>(link))->load(data, size, 0);
    // Set only now: when load throws, out stays null and the half-made link goes with the local
    // pointer.
    out = link;
    return used;
}
