// Reads a ZIP archive from a stream that can't go back, as it comes out of a pipe.

#include "zip_reading.h"

namespace {

class Pipe : public TestStream {
public:
    explicit Pipe(std::string content) : TestStream(std::move(content))
    {
        state = ZuStreamState::readable | ZuStreamState::readAccess;
    }
    unsigned long long seek(long long offset, ZU_SEEK_DIR origin, unsigned int) override
    {
        if (offset != 0 || origin != ZU_SEEK_CURRENT)
            throw ZuException(ZuStatus::cannotSeek);
        return position;
    }
};

unsigned int extract(ZuArchiveContext*, ZuArchiveItem*, unsigned int phase, ZuPtr<ZuStream>& stream, unsigned int,
                     void* count)
{
    // Every third entry is passed over.
    if (phase == 0)
        return ++*static_cast<unsigned int*>(count) % 3 == 0;
    if (phase == 1)
        stream = makeObject<BoundedTarget>();
    return 0;
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(std::uint8_t const* input, std::size_t size)
{
    ZuPtr<ZuArchiveContext> const context = newContext();
    try {
        ZuPtr<ZuExtractArchive> const reader = zuOpenArchiveStream(
            sharedSession(), context, makeObject<Pipe>(std::string(input, input + size)), ZU_ARCHIVE_ZIP, nullptr);
        unsigned int count = 0;
        reader->extractArchive(context, extract, &count, 0x000E);
    } catch (ZuException const&) {
    }
    return 0;
}
