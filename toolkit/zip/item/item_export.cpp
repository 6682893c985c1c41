#include "foundation/values/byte_order.h"
#include "zip/item/zip_archive_item.h"

#include <Brimcore/archive/options/archive_options.h>
#include <Brimcore/foundation/text_conversion.h>

#include <array>

namespace {

constexpr unsigned int countSize = 4;

ZuPtr<ZipArchiveItem> asZipItem(ZuArchiveItem* item)
{
    if (auto* const zip = interfaceOf<ZipArchiveItem>(item))
        return zip;
    ZuStat stat;
    item->getStat(stat, ZuStatMode::fullName, nullptr);
    ZuPtr<ZipArchiveItem> zip = ZipArchiveItem::create();
    zip->setStat(stat, 0);
    zip->setStreamPosition(item->getStreamOffset(0), item->getStreamSegment(0), 0);
    zip->resetFlags();
    return zip;
}

void save(ZuArchiveItem* item, ZuBuffer& out)
{
    ZuPtr<ZipArchiveItem> const main = asZipItem(item);
    std::vector<ZipArchiveItem*> items = {main};
    for (std::size_t i = 0; ZipArchiveItem* const stream = main->getAltStream(i); ++i)
        items.push_back(stream);
    std::vector<ZipArchiveItem::HeaderInfo> headers(items.size());
    unsigned int size = countSize;
    for (std::size_t i = 0; i < items.size(); ++i) {
        // The local header's rules for text: the central one only follows them.
        ZipArchiveItem::HeaderInfo local;
        items[i]->getLocalHeaderSize(local, 0, 0, 0, zuCodePageDos);
        size += items[i]->getCentralHeaderSize(headers[i], ZuExtraData::usual, ZipHeaderFlag::zip64, zuCodePageDos);
    }
    out.release();
    auto* to = static_cast<unsigned char*>(out.allocate(size, true));
    to = storeLittleEndian<std::uint32_t>(to, items.size() - 1);
    for (std::size_t i = 0; i < items.size(); ++i)
        to = items[i]->writeCentralHeader(to, headers[i]);
}

ZuPtr<ZipArchiveItem> load(ZuBuffer const& in)
{
    if (in.size() < countSize)
        throw ZuException(ZuStatus::invalidArgument);
    ZuPtr<ZuStream> const stream = zuCreateMemoryStream(const_cast<unsigned char*>(in.bytes()), in.size());
    std::array<unsigned char, countSize> count;
    readFully(stream, count.data(), count.size());
    ZuPtr<ZipArchiveItem> main = ZipArchiveItem::create();
    main->readCentralHeader(stream, false);
    for (auto left = loadLittleEndian<std::uint32_t>(count.data()); left > 0; --left) {
        ZuPtr<ZipArchiveItem> const item = ZipArchiveItem::create();
        item->readCentralHeader(stream, false);
        ZuString base, name;
        unsigned int kind = 0;
        if (!zuAltStreamParseName(item->getName(), base, kind, name))
            continue;
        item->setName(name);
        main->addAltStream(item, kind);
    }
    return main;
}

template <class Action>
unsigned int statusOf(Action action)
try {
    action();
    return 0;
} catch (ZuException const& failure) {
    return failure.getStatus();
} catch (std::bad_alloc const&) {
    return ZuStatus::outOfMemory;
}

} // namespace

unsigned int zuSaveZipArchiveItemCD(ZuArchiveItem* item, ZuBuffer* out)
{
    if (!item || !out)
        return ZuStatus::missingObject;
    return statusOf([&] { save(item, *out); });
}

unsigned int zuCreateZipArchiveItem(ZuBuffer const* in, ZuPtr<ZipArchiveItem>& out)
{
    if (!in)
        return ZuStatus::missingObject;
    return statusOf([&] { out = load(*in); });
}
