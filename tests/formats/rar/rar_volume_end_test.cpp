#include "archive/extract_archive.h"
#include "formats/packed_files.h"
#include "formats/rar/rar_volume_end.h"
#include "formats/rar/unrar_library.h"

namespace {

using namespace std::literals;

class RarVolumeEnd : public PackedFiles {
protected:
    // Protected, because the class that TEST_F derives for each test has to reach it.
    static unsigned int statusOfVolume(std::string bytes)
    {
        return statusOf([&] { requireWholeRarVolume(streamOver(bytes)); });
    }
};

// Two stored files, as the usual tool packs them.
constexpr std::string_view packed =
    "Rar!\x1A\x07\x01\x00\x33\x92\xB5\xE5\x0A\x01\x05\x06\x00\x05\x01\x01\x80\x80\x00\xB7\x0E\x07\xE0\x22\x02\x03"
    "\x0B\x84\x00\x04\x84\x00\xA4\x83\x02\x9F\xA8\x17\xF8\x80\x00\x01\x04"
    "1one\x0A\x03\x13\x66\xEF\x2D\x6B\x1A\x60\x7D\x02"
    "one\n\xBF\x68\x56\x01\x22\x02\x03\x0B\x84\x00\x04\x84\x00\xA4\x83\x02\x74\x08\x17\x96\x80\x00\x01\x04"
    "2two\x0A\x03\x13\x66\xEF\x2D\x6B\x1A\x69\xBA\x02"
    "two\n"sv;
// Four bytes of checksum, then the size 3, which covers the type 5 (end of archive) and two bytes
// of flags.
constexpr std::string_view lastBlock = "\x1D\x77\x56\x51\x03\x05\x04\x00"sv;

TEST_F(RarVolumeEnd, IsMissedWhereverTheVolumeWasCut)
{
    EXPECT_EQ(statusOfVolume(std::string(packed) + std::string(lastBlock)), 0);
    // Bytes behind the last block don't count against the volume.
    EXPECT_EQ(statusOfVolume(std::string(packed) + std::string(lastBlock) + "signed by somebody"), 0);
    // Starts with the bare signature of 8 bytes and ends with both files complete: even then the
    // last block is still missing.
    for (std::size_t length = 8; length <= packed.size(); ++length)
        EXPECT_EQ(statusOfVolume(std::string(packed.substr(0, length))), ZuStatus::missingData) << length;
    // A size that leads back to the block itself.
    std::string const endless = "Rar!\x1A\x07\x01\0crc_\xF2"s + std::string(8, '\xFF') + "\1\2\0"s;
    // The size decodes to 2^64 - 14. Added to the 14 bytes of checksum and size field, it wraps to
    // 0, so a reader that just adds would stay at this block forever.
    EXPECT_EQ(statusOfVolume(endless), ZuStatus::missingData);
}

TEST_F(RarVolumeEnd, IsLessSureInOldArchives)
{
    std::string const archive = "Rar!\x1A\x07\0\xCF\x90\x73\0\0\x0D\0\0\0\0\0\0\0"s;
    // Name, data and their size are as short as they can be.
    std::string const file = "\1\2\x74\0\x80\x21\0\2\0\0\0\2\0\0\0\3\1\2\3\4\1\2\3\4\x14\x30\1\0\xA4\x81\0\0a"s,
                      data = "hi";
    std::string largeFile = file + data;
    // Sets the flag for large sizes, raises the header's size from 33 to 37 and puts the upper
    // half of the packed size in front of the name. The data should then take 2^32 + 2 bytes, but
    // 2 are there.
    largeFile.replace(3, 4, "\0\x81\x25\0"s).insert(32, "\1\0\0\0"s);
    // A last block is optional here, so a volume that stops between two blocks passes as whole.
    // Only a cut within a header or its data can be told.
    struct {
        char const* what;
        std::string bytes;
        unsigned int status;
    } const volumes[] = {
        {"whole", archive + file + data + "\xC4\x3D\x7B\0\x40\7\0"s, 0},
        {"without a last block", archive + file + data, 0},
        {"filled up", archive + file + data + std::string(20, 0), 0},
        {"cut in the data", archive + file + "h", ZuStatus::missingData},
        {"cut in a name", archive + file.substr(0, 32), ZuStatus::missingData},
        {"cut in a size", archive + file.substr(0, 6), ZuStatus::missingData},
        {"4 GiB missing", archive + largeFile, ZuStatus::missingData},
        {"encrypted headers", "Rar!\x1A\x07\0\xCF\x90\x73\x80\0\x0D\0\0\0\0\0\0\0salt"s, 0},
        {"of a self-extractor", "MZ", 0},
    };
    for (auto const& [what, bytes, status] : volumes)
        EXPECT_EQ(statusOfVolume(bytes), status) << what;
}

TEST_F(RarVolumeEnd, IsMissedWhenTheRestIsRead)
{
    UnrarLibrary::setPath(UNRAR_DOUBLE);
    // The lines for the stand-in are the block's data.
    std::string const cut = "Rar!\x1A\x07\x01\0crc_\4\2\2\x80\1\na|||first\n"s;
    writeFile(folder / "cut.rar", cut);
    ZuPtr<ZuExtractArchiveFile> const archive = open("cut.rar");
    EXPECT_EQ(interfaceOf<ExtractArchive>(&*archive)->getLoadStatus(), ZuStatus::missingData);
    EXPECT_EQ(readText(archive->extractStream(newContext(), archive->findItem(L"a", ZuItemFlag::file), 0), 10),
              "first");
    // Opening and extracting still work on the cut archive, whereas copying it has to end with the
    // status.
    ZuPtr<ZuArchiveContext> const context = newContext();
    EXPECT_EQ(statusOf([&] {
                  zuOpenDelayFile(session, context, wide(folder / "cut.rar").c_str(), ZU_ARCHIVE_DETECT, nullptr)
                      ->saveCopy(context, wide(folder / "copy.zip").c_str(), nullptr, ZU_ARCHIVE_ZIP, nullptr, nullptr,
                                 ZU_SORT_NONE);
              }),
              ZuStatus::missingData);
    writeFile(folder / "whole.rar", cut + std::string(128 - 12, '-') + std::string(lastBlock));
    EXPECT_EQ(extract("whole.rar"), Files({{"a", "first"}}));
}

} // namespace
