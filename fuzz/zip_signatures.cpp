// What an archive says of its signature: the size of its extra data, these, and the records behind the directory.

#include "archive/archive_context.h"
#include "foundation/values/byte_order.h"
#include "zip/item/zip_archive_item.h"
#include "zip/records/central_extra_data.h"
#include "zip/signature/signature_engine.h"

#include <Brimcore/archive/archive_factories.h>

#include <algorithm>

extern "C" int LLVMFuzzerTestOneInput(unsigned char const* data, std::size_t size)
{
    static ZuPtr<ZuSession> const session = zuCreateSession(nullptr);
    static ZuPtr<ZuArchiveContext> const context = zuCreateArchiveContext(session);
    // Opened without a path, this is a new, empty archive. It only supplies the root folder that
    // the engine's calls ask for, so one serves all runs.
    static ZuPtr<ZuDelayArchive> const archive = zuOpenDelayFile(session, context, nullptr, ZU_ARCHIVE_ZIP, nullptr);
    auto* const root = interfaceOf<ZuArchiveRootFolder>(static_cast<ZuDelayArchive*>(archive));
    if (size < 3)
        return 0;
    // The first two bytes give the size of the extra data, low byte first, capped so that at least
    // one byte is left for the records. With 10 bytes of input and a claimed size of 65,535 it is
    // 7, and the records are the last byte. The test above keeps size - 3 from wrapping around.
    std::size_t const extraSize = std::min<std::size_t>(loadLittleEndian<std::uint16_t>(data), size - 3);
    std::vector<unsigned char> records(data + 2 + extraSize, data + size);
    // A new engine for each input, so that nothing parsed from an earlier one is left in it.
    ZuPtr<ZipDS> const engine = makeObject<ZipDS>(session);
    try {
        ZipCentralExtraData extraData;
        extraData.load(data + 2, extraSize, 0);
        ZuPtr<ZipArchiveItem> const item = ZipArchiveItem::create();
        // This field takes the whole input, its size bytes included; the next two share the bytes
        // behind the extra data.
        item->addExtraField(0x0014, data, size);
        item->appendExtraField(0x0015, records.data(), records.size());
        item->appendExtraField(0x0016, records.data(), records.size());
        engine->parseItem(item);
        engine->parseCentral(&extraData);
        ZuPtr<ZuHashStream> const hashes = zuCreateHashStream(session, nullptr, ZU_HASH_SHA256);
        engine->verifyItemDS(ownContext(context), root, item, hashes);
        // The same records serve as the stream here, with the digest that the hash stream gives
        // after verifyItemDS.
        engine->verifyCentralDS(ownContext(context), root, zuCreateMemoryStream(records.data(), records.size()),
                                hashes->getHash(ZU_HASH_SHA256), nullptr);
        engine->reportCentralDS(ownContext(context), root);
    } catch (ZuException const&) {
    }
    return 0;
}
