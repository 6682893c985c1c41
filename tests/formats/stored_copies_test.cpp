// From one archive into another, data that are compressed alike go as they are.

#include "formats/packed_files.h"

namespace {

// With these flags a copy may take over compressed data. The first test sets them against flags
// that contain compressCopies.
constexpr unsigned short keepsData = 1;

// Copies an item from one archive to another and looks at the bytes of the result to tell whether
// the compressed data were taken over or made anew.
class StoredCopies : public PackedFiles {
protected:
    // The first file of the source, in a new archive.
    void copy(std::string const& source, std::string const& target, ZU_ARCHIVE_TYPE type,
              unsigned short optionFlags = keepsData, char const* secret = password)
    {
        ZuPtr<ZuExtractArchiveFile> const reader = open(source);
        ZuPtr<ZuCreateArchiveFile> const writer = create(target, type);
        ZuPtr<ZuItemOptions> const options = zuCreateItemOptions(type);
        options->setOptionFlags(optionFlags);
        // The secret belongs to the context for reading the source, and matters only if that is
        // encrypted. The new archive gets no password.
        writer->addExistingItem(newContext({secret}), reader, reader->getItem(0, ZuItemFlag::file), nullptr, nullptr,
                                options);
        writer->saveFile(nullptr, 0);
    }
};

} // namespace

TEST_F(StoredCopies, KeepTheirCompressedData)
{
    constexpr unsigned short anew = ZuItemOption::keepSignatures | ZuItemOption::compressCopies;
    // The second gzip call appends a member to text.gz, which therefore unpacks to the text twice.
    // Level 1 is used throughout.
    run("gzip -1k text && gzip -1c text >> text.gz && bzip2 -1k text && zip -1 deflated.zip text"
        " && 7z a -mm=BZip2 -mx1 bzip2.zip text && 7z a -mm=Deflate -mx1 -mem=AES256 '-pcorrect horse' aes.zip text"
        " && zip -0 stored.zip text && zip -1 -P 'correct horse' old.zip text");
    // "keeps" is true only where the source has the target's method and isn't encrypted: aes.zip
    // is deflated, yet its bytes are of no use in a gzip file.
    struct {
        char const* source;
        ZU_ARCHIVE_TYPE type;
        bool keeps;
        std::string content;
    } const cases[] = {
        {"text.gz", ZU_ARCHIVE_GZIP, true, text + text},   {"deflated.zip", ZU_ARCHIVE_GZIP, true, text},
        {"bzip2.zip", ZU_ARCHIVE_GZIP, false, text},       {"aes.zip", ZU_ARCHIVE_GZIP, false, text},
        {"old.zip", ZU_ARCHIVE_GZIP, false, text},         {"stored.zip", ZU_ARCHIVE_GZIP, false, text},
        {"text.bz2", ZU_ARCHIVE_GZIP, false, text},        {"text.bz2", ZU_ARCHIVE_BZIP2, true, text},
        {"bzip2.zip", ZU_ARCHIVE_BZIP2, true, text},       {"deflated.zip", ZU_ARCHIVE_BZIP2, false, text},
        {"text.gz", ZU_ARCHIVE_BZIP2, false, text + text},
    };
    for (auto const& [source, type, keeps, content] : cases) {
        SCOPED_TRACE(testing::Message() << source << " to type " << type);
        std::string const tool = type == ZU_ARCHIVE_GZIP ? "gzip" : "bzip2";
        // 5,000 bytes from offset 1,000 lie behind the headers, within the data. If they turn up
        // in the copy, they were taken over.
        std::string const stored = readFile(folder / source).substr(1000, 5000);
        for (unsigned short const flags : {keepsData, anew}) {
            copy(source, "text.copy", type, flags);
            run(tool + " -dc < text.copy > out");
            EXPECT_TRUE(readFile(folder / "out") == content);
            bool const isThere = readFile(folder / "text.copy").find(stored) != std::string::npos;
            // With "anew" the same pair must not contain the old bytes, while the unpacked content
            // checked above is the same either way.
            EXPECT_EQ(isThere, keeps && flags == keepsData);
        }
    }
    // A ZIP archive takes the members together, whatever the end of the file says.
    copy("text.gz", "copy.zip", ZU_ARCHIVE_ZIP);
    EXPECT_EQ(difference(extract("copy.zip"), {{"text", text + text}}), "");
}

// A gzip file tells its size modulo 4 GiB. So much would take too long here, but the room for it can be seen.
TEST_F(StoredCopies, HaveRoomForMoreThanAFileTells)
{
    writeFile(folder / "large", incompressible(5'000'000));
    run("gzip -1 large");
    copy("large.gz", "copy.zip", ZU_ARCHIVE_ZIP);
    constexpr char versionOfLargeFiles = 45;
    // In a ZIP file the version needed for extraction follows the four bytes of the signature. 45
    // stands for 4.5, which brought the 64-bit sizes.
    EXPECT_EQ(readFile(folder / "copy.zip")[4], versionOfLargeFiles);
    run("unzip -tq copy.zip");
}

TEST_F(StoredCopies, AreNotMadeOfDamagedOrLockedData)
{
    run("gzip -k text && zip cut.zip text && 7z a -mem=AES256 '-pcorrect horse' aes.zip text");
    std::string damaged = readFile(folder / "text.gz");
    // A gzip file ends with four bytes of check value and four of size, so this flips a bit in the
    // check value and leaves the data intact.
    damaged[damaged.size() - 8] ^= 1;
    writeFile(folder / "text.gz", damaged);
    // For BZIP2 the data are unpacked and compressed again, for ZIP they could go as they are. The
    // wrong check value must be noticed on both ways.
    for (ZU_ARCHIVE_TYPE const type : {ZU_ARCHIVE_BZIP2, ZU_ARCHIVE_ZIP})
        EXPECT_EQ(statusOf([&] { copy("text.gz", "copy", type); }), ZuStatus::wrongCheckValue) << type;
    for (ZU_ARCHIVE_TYPE const type : {ZU_ARCHIVE_GZIP, ZU_ARCHIVE_BZIP2}) {
        EXPECT_NE(statusOf([&] { copy("aes.zip", "copy", type, keepsData, "wrong"); }), 0U) << type;
        // One byte says that the file is in use.
        EXPECT_EQ(std::filesystem::file_size(folder / "copy"), 1U);
    }
}
