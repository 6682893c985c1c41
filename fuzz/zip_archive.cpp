// Opens, lists and extracts whatever calls itself a ZIP archive.

#include "zip_reading.h"

#include <vector>

namespace {

void readArchive(std::vector<unsigned char>& archive, ZU_ARCHIVE_TYPE type)
{
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuExtractArchive> reader;
    try {
        reader = zuOpenArchiveStream(sharedSession(), context, zuCreateMemoryStream(archive.data(), archive.size()),
                                     type, nullptr);
    } catch (ZuException const&) {
        // Without a reader there is nothing to list, and a refused archive is a normal end.
        return;
    }
    // The iterator is made and moved on outside any try: an exception from either would leave the
    // function uncaught and fail the run.
    ZuPtr<ZuIterator> const items = reader->itemIterator(ZuItemFlag::any, true, ZU_SORT_FULL_NAME, 0);
    while (ZuArchiveItem* const item = items->next()) {
        // Each item has its own try, so a damaged one doesn't keep the following ones from being
        // read. Within an item, a failure of the raw extraction skips the decoded one.
        try {
            ZuStat stat;
            item->getStat(stat, ZuStatMode::fullName, nullptr);
            ZuString method;
            item->getCompressMethodName(method, 0);
            reader->extractToStream(context, item, makeObject<BoundedTarget>(), ZuExtractFlag::raw);
            constexpr unsigned int decoded = ZuExtractFlag::verify | 0x2 | ZuExtractFlag::progress;
            reader->extractToStream(context, item, makeObject<BoundedTarget>(), decoded);
            item->getEncryptMethodName(method, 0);
        } catch (ZuException const&) {
        }
    }
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(std::uint8_t const* input, std::size_t size)
{
    if (size == 0)
        return 0;
    // A copy, since the memory stream takes a pointer to bytes that aren't const, and the fuzzer's
    // input must not change. Both readings use it.
    std::vector<unsigned char> archive(input, input + size);
    readArchive(archive, ZU_ARCHIVE_ZIP);
    // The same by its local headers.
    readArchive(archive, ZU_ARCHIVE_ZIP_LOCAL);
    return 0;
}
