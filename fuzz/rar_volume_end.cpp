// Where blocks claim to end, in volumes of both forms.

#include "formats/rar/rar_volume_end.h"

extern "C" int LLVMFuzzerTestOneInput(unsigned char const* data, std::size_t size)
{
    if (size == 0)
        return 0;
    ZuPtr<ZuStream> const volume = zuCreateMemoryStream(const_cast<unsigned char*>(data), size);
    try {
        requireWholeRarVolume(volume);
    } catch (ZuException const&) {
        // It is cut.
    }
    return 0;
}
