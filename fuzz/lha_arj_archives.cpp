// Archives without a directory, and the decoder that both formats share.

#include "zip_reading.h"

#include <vector>

extern "C" int LLVMFuzzerTestOneInput(std::uint8_t const* data, std::size_t size)
{
    if (size == 0)
        return 0;
    std::vector<unsigned char> archive(data, data + size);
    for (ZU_ARCHIVE_TYPE const type : {ZU_ARCHIVE_LHA, ZU_ARCHIVE_ARJ}) {
        try {
            ZuPtr<ZuArchiveContext> const context = newContext();
            ZuPtr<ZuExtractArchive> const reader = zuOpenArchiveStream(
                sharedSession(), context, zuCreateMemoryStream(archive.data(), archive.size()), type, nullptr);
            for (unsigned int i = 0; i < reader->itemCount(ZuItemFlag::file, true) && i < 4; ++i) {
                try {
                    reader->extractToStream(context, reader->getItem(i, ZuItemFlag::file), makeObject<BoundedTarget>(),
                                            ZuExtractFlag::verify | 0x2);
                } catch (ZuException const&) {
                }
            }
        } catch (ZuException const&) {
        }
    }
    return 0;
}
