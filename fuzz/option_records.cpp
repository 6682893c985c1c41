// Options that were saved once, and what became of them. What loads has to save, and to load again as the same.

#include "archive/options/signature_list.h"

#include <Brimcore/archive/items/data_link.h>
#include <Brimcore/archive/options/archive_options.h>
#include <Brimcore/archive/options/compress_profile.h>
#include <Brimcore/archive/options/item_filter.h>
#include <Brimcore/archive/options/item_options.h>

#include <cstdlib>
#include <vector>

namespace {

// The buffer starts with the size that sizeMax names and is then cut to the count that save
// answers, so records compare by the bytes written and not by spare room at the end.
std::vector<unsigned char> saved(ZuPersistMemory& object)
{
    std::vector<unsigned char> record(object.sizeMax(0));
    record.resize(object.save(record.data(), record.size(), 0));
    return record;
}

// The input itself is never compared, only the two records saved after each load. Both loads go
// into the same object, so one that added to the old content instead of replacing it would show as
// a different second record.
void check(ZuPersistMemory& object, unsigned char const* data, std::size_t size)
{
    object.load(data, size, 0);
    std::vector<unsigned char> const record = saved(object);
    object.load(record.data(), record.size(), 0);
    if (saved(object) != record)
        std::abort();
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(std::uint8_t const* input, std::size_t size)
{
    if (size < 2)
        return 0;
    unsigned char const* const data = input + 1;
    --size;
    try {
        // The first byte picks the kind of object and the rest is its record: 9 gives 9 % 7 = 2,
        // an item filter.
        switch (*input % 7) {
        case 0:
            check(*zuCreateArchiveOptions(ZU_ARCHIVE_ZIP), data, size);
            break;
        case 1:
            check(*zuCreateItemOptions(ZU_ARCHIVE_ZIP), data, size);
            break;
        case 2:
            check(*zuCreateItemFilter(), data, size);
            break;
        case 3:
            check(*zuCreateCompressFilter(nullptr), data, size);
            break;
        case 4:
            check(*zuCreateCompressProfile(), data, size);
            break;
        case 5: {
            SignatureList signatures;
            check(signatures, data, size);
            break;
        }
        // Only remainder 6 comes here. The link is made by the loading function itself, so this
        // case loads without saving and comparing.
        default: {
            ZuPtr<ZuDataLink> link;
            zuLoadDataLink(link, data, size);
            break;
        }
        }
    } catch (ZuException const&) {
    }
    return 0;
}
