// The block of settings between a program and its archive.

#include <Brimcore/zip/sfx_options.h>

#include <vector>

extern "C" int LLVMFuzzerTestOneInput(std::uint8_t const* data, std::size_t size)
{
    if (size == 0)
        return 0;
    std::vector<unsigned char> program(data, data + size);
    ZuPtr<ZuZipSfxOptions> const options = zuCreateZipSfxOptions();
    options->load(zuCreateMemoryStream(program.data(), program.size()));
    options->getProgramGroupItems();
    options->getRegisterExtensionsDisplay();
    return 0;
}
