// Descriptors come out of stored options and profiles. Whatever is loaded has to be in range, and saving has to keep
// it.

#include <Brimcore/codecs/compress_method.h>

#include <cstdlib>

extern "C" int LLVMFuzzerTestOneInput(std::uint8_t const* input, std::size_t size)
{
    ZuCompressMethod loaded;
    try {
        loaded.load(input, size, 0);
    } catch (ZuException const&) {
        return 0;
    }
    unsigned char saved[6];
    loaded.save(saved, sizeof(saved), 0);
    ZuCompressMethod again;
    again.load(saved, sizeof(saved), 0);
    bool const isKept = again.getMethodID() == loaded.getMethodID() && again.getLevel() == loaded.getLevel() &&
                        again.getOptions() == loaded.getOptions();
    bool const isInRange =
        loaded.getMethodID() != ZU_METHOD_DEFLATE || (loaded.getLevel() >= 1 && loaded.getLevel() <= 9);
    if (!isKept || !isInRange)
        std::abort();
    return 0;
}
