// Archives without a directory, in one file or several, and the decoder that both formats share.

#include "helpers/segments_in_memory.h"
#include "zip_reading.h"

namespace {

ZuPtr<ZuStream> streamOver(std::string_view archive)
{
    constexpr std::string_view cut = "NEXT FILE";

    std::vector<std::string> files;
    // Each marker ends one file and is itself dropped, so "aNEXT FILEb" becomes "a" and "b".
    // Markers next to each other give an empty file between them.
    for (std::size_t end; (end = archive.find(cut)) != archive.npos; archive.remove_prefix(end + cut.size()))
        files.emplace_back(archive.substr(0, end));
    // What follows the last marker is added even if it is empty, so there is at least one file and
    // front() is valid.
    files.emplace_back(archive);
    if (files.size() == 1)
        return makeObject<TestStream>(files.front());
    return makeObject<SegmentsInMemory>(files, MultiStream::openEnd);
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(std::uint8_t const* data, std::size_t size)
{
    if (size == 0)
        return 0;
    std::string_view const archive(reinterpret_cast<char const*>(data), size);
    for (ZU_ARCHIVE_TYPE const type : {ZU_ARCHIVE_LHA, ZU_ARCHIVE_ARJ}) {
        try {
            ZuPtr<ZuArchiveContext> const context = newContext();
            ZuPtr<ZuExtractArchive> const reader =
                zuOpenArchiveStream(sharedSession(), context, streamOver(archive), type, nullptr);
            // At most four files are extracted, to keep a run short however many entries the
            // archive claims.
            for (unsigned int i = 0; i < reader->itemCount(ZuItemFlag::file, true) && i < 4; ++i) {
                // A damaged entry must not end the loop: the outer try would give up the ones
                // behind it.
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
