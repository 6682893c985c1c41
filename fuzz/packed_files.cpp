// Opens, lists and extracts whatever calls itself a gzip, bzip2 or ".Z" file, as a file and as a pipe.

#include "zip_reading.h"

#include <string>

namespace {

unsigned int extract(ZuArchiveContext* context, ZuArchiveItem* item, unsigned int phase, ZuPtr<ZuStream>& target,
                     unsigned int, void*)
{
    ZuStat stat;
    item->getStat(stat, ZuStatMode::fullName, nullptr);
    // The target goes back through the reference in phase 1 alone; the other phases leave it as it
    // was.
    if (phase == 1)
        target = makeObject<BoundedTarget>();
    return context ? 0 : 1;
}

void readAll(ZuExtractArchive& reader, ZuArchiveContext* context)
{
    constexpr unsigned int decoded = ZuExtractFlag::verify | 0x2;
    // Without a first item both single extractions are left out, and only extractArchive runs.
    if (ZuArchiveItem* const item = reader.getItem(0, ZuItemFlag::any)) {
        // Each extraction gets its own target, because BoundedTarget counts its limit from its own
        // start. An exception here also skips the decoded passes, as the nearest catch is in the
        // caller.
        reader.extractToStream(context, item, makeObject<BoundedTarget>(), ZuExtractFlag::raw);
        reader.extractToStream(context, item, makeObject<BoundedTarget>(), decoded);
    }
    reader.extractArchive(context, extract, nullptr, decoded);
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(std::uint8_t const* input, std::size_t size)
{
    std::string const data(reinterpret_cast<char const*>(input), size);
    for (ZU_ARCHIVE_TYPE const type : {ZU_ARCHIVE_GZIP, ZU_ARCHIVE_BZIP2, ZU_ARCHIVE_COMPRESS}) {
        for (bool const isPipe : {false, true}) {
            // A new stream for each of the six rounds, so that none starts at the position or in
            // the state that the last one left.
            ZuPtr<TestStream> const stream = makeObject<TestStream>(data);
            if (isPipe) {
                stream->state = ZuStreamState::readable;
                stream->atOnce = 100;
            }
            // The try is inside both loops: input refused as one type is still tried as the
            // others.
            try {
                ZuPtr<ZuArchiveContext> const context = newContext();
                readAll(*zuOpenArchiveStream(sharedSession(), context, stream, type, nullptr), context);
            } catch (ZuException const&) {
            }
        }
    }
    return 0;
}
