// Opens, lists and extracts whatever calls itself a TAR archive, with free access and front to back.

#include "zip_reading.h"

#include <Brimcore/archive/options/archive_options.h>

namespace {

unsigned int takeItem(ZuArchiveContext*, ZuArchiveItem* item, unsigned int phase, ZuPtr<ZuStream>& stream, unsigned int,
                      void*)
{
    ZuStat stat;
    item->getStat(stat, ZuStatMode::fullName, nullptr);
    // One target for each entry, so that the limit of BoundedTarget counts anew for each and not
    // for the archive as a whole.
    if (phase == 1)
        stream = makeObject<BoundedTarget>();
    return 0;
}

// The try block is the whole body of the function: an archive refused in one reading ends that
// reading only, and the caller goes on with the next.
void read(std::string const& archive, unsigned int state, unsigned int flags)
try {
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<TestStream> const stream = makeObject<TestStream>(archive);
    stream->state = state;
    ZuPtr<ZuArchiveOptions> const options = zuCreateArchiveOptions(ZU_ARCHIVE_TAR);
    options->setFlags(flags);
    zuOpenArchiveStream(sharedSession(), context, stream, ZU_ARCHIVE_TAR, options)
        ->extractArchive(context, takeItem, nullptr, ZuExtractFlag::verify);
} catch (ZuException const&) {
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(std::uint8_t const* input, std::size_t size)
{
    std::string const archive(reinterpret_cast<char const*>(input), size);
    // Three readings of the same bytes: with the state that a TestStream has by default, with a
    // stream that is readable and can rewind, and with one that is only readable, for which the
    // sequential option is set.
    read(archive, TestStream().state, 0);
    read(archive, ZuStreamState::readable | ZuStreamState::canRewind, 0);
    read(archive, ZuStreamState::readable, ZuArchiveOption::sequential);
    return 0;
}
