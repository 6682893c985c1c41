// Files that were sent as text: UU, XX, Base64 and BinHex.

#include "zip_reading.h"

#include <vector>

extern "C" int LLVMFuzzerTestOneInput(std::uint8_t const* data, std::size_t size)
{
    if (size == 0)
        return 0;
    std::vector<unsigned char> text(data, data + size);
    for (ZU_ARCHIVE_TYPE const type : {ZU_ARCHIVE_UU, ZU_ARCHIVE_XX, ZU_ARCHIVE_BINHEX}) {
        // Each format gets a context and a stream of its own, and the try stands inside the loop,
        // so text that one reader rejects still reaches the next.
        try {
            ZuPtr<ZuArchiveContext> const context = newContext();
            ZuPtr<ZuExtractArchive> const reader = zuOpenArchiveStream(
                sharedSession(), context, zuCreateMemoryStream(text.data(), text.size()), type, nullptr);
            // Only the first file is extracted, however many the text holds.
            reader->extractToStream(context, reader->getItem(0, ZuItemFlag::file), makeObject<BoundedTarget>(),
                                    ZuExtractFlag::verify | 0x2);
        } catch (ZuException const&) {
        }
    }
    return 0;
}
