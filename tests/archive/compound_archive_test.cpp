/*
 * Checks archive types that put one format inside another. An outer format of the tests' own is
 * registered while static objects are set up, before the first test runs: its writer puts a mark
 * and a name in front and hands on the inner bytes, and unwrap checks the mark and gives the rest
 * back as a stream. The fixture's write packs two files through the type it is given and returns
 * the reader that saving hands back. The tests then read the result, leave out one of the two
 * writers, fill up the disk or write into a pipe.
 */
#include "archive/factory/archive_streams.h"
#include "archive/factory/nested_create_archive.h"
#include "archive/writer/create_archive_file.h"
#include "foundation/streams/filtered_stream.h"
#include "foundation/streams/sub_stream.h"
#include "helpers/full_disk.h"
#include "helpers/stream_helpers.h"
#include "zip/zip_fixture.h"

#include <sys/stat.h>

#include <thread>

namespace {

constexpr int wrapperType = 200;
// The outer type stands above the low eight bits and the inner one in them: 200 << 8 is 51200, and
// the number of ZIP is put on top of that.
constexpr auto zipInWrapper = static_cast<ZU_ARCHIVE_TYPE>(wrapperType << 8 | ZU_ARCHIVE_ZIP);
constexpr std::string_view mark = "wrapped:";

// Holds one item, plainly, behind a mark and the item's name.
class Wrapper : public CreateArchive {
public:
    ZU_ARCHIVE_TYPE getArchiveType() override { return static_cast<ZU_ARCHIVE_TYPE>(wrapperType); }
    ZuArchiveItem* addItemBegin(ZuArchiveContext*, ZuStat& stat, ZuArchiveFolder*, ZuPtr<ZuStream>& out,
                                ZuItemOptions*) override
    {
        // The line break ends the name, and unwrap looks for it to find where the data begin.
        std::string const head = std::string(mark) + nativeFromWide(stat.getName().view()) + '\n';
        stream_->write(head.data(), head.size());
        out = makeObject<Output>(&*stream_);
        return nullptr;
    }
    ZuArchiveItem* addItemEnd(ZuArchiveContext*, bool) override { return nullptr; }
    unsigned int abort(ZuArchiveContext*) override { return deleteArchive(); }
    // Head and data have gone to the stream already, so nothing is left to finish, and there is no
    // reader to hand back.
    ZuPtr<ZuExtractArchive> save(ZuArchiveContext*) override { return {}; }

    ZuArchiveItem* addItem(ZuArchiveContext*, ZuStat&, ZuArchiveFolder*, ZuStream*, ZuItemOptions*) override
    {
        // An int passes a handler for ZuException, so a call that the nested writer shouldn't make
        // can't be taken for an expected status.
        throw 1;
    }
    ZuArchiveItem* addFolder(ZuArchiveContext*, ZuStat&, ZuArchiveFolder*, ZuItemOptions*) override { throw 1; }
    ZuArchiveItem* copyItem(ZuArchiveContext*, ZuExtractArchive*, ZuArchiveItem*, ZuArchiveFolder*, ZuStat*,
                            ZuItemOptions*) override
    {
        throw 1;
    }
    ZuArchiveItem* addItemBeginEx(ZuArchiveContext*, ZuStat&, ZuArchiveFolder*, ZuPtr<ZuStream>&, ZuItemOptions*,
                                  unsigned int) override
    {
        throw 1;
    }
    ZuArchiveItem* addItemEx(ZuArchiveContext*, ZuStat&, ZuArchiveFolder*, wchar_t const*, ZuStream*, ZuItemOptions*,
                             unsigned int) override
    {
        throw 1;
    }

private:
    // Like the output of a codec, it can't be gone back in.
    class Output : public FilteredStream {
    public:
        using FilteredStream::FilteredStream;
        unsigned int getStat(ZuStat*) override { return ZuStreamState::writable; }
        unsigned int read(void*, unsigned int) override { throw ZuException(ZuStatus::cannotSeek); }
        unsigned int write(void const* buffer, unsigned int size) override
        {
            // Counts just what came through here: after the head wrapped:report.old with its line
            // break the parent stands at 19, while this stream still says 0.
            written_ += size;
            return parent_->write(buffer, size);
        }
        unsigned long long seek(long long offset, ZU_SEEK_DIR origin, unsigned int) override
        {
            // Asking for the position is allowed; a real move throws.
            return offset == 0 && origin == ZU_SEEK_CURRENT ? written_ : throw ZuException(ZuStatus::cannotSeek);
        }

    private:
        unsigned long long written_ = 0;
    };
};

ZuPtr<ZuStream> unwrap(ZuSession*, ZuStream* stream)
{
    // The head has to end within these 200 bytes, which leaves 191 for the name after the 8 of the
    // mark and the line break.
    std::string const head = readText(stream, 200);
    // Without a line break find gives npos, and adding 1 wraps it round to 0, which the next line
    // takes as no head.
    std::size_t const start = head.find('\n') + 1;
    if (!head.starts_with(mark) || start == 0)
        return {};
    ZuStat stat(nullptr, 0);
    stream->getStat(&stat);
    // Reading the head has moved the position, and the sub stream is to begin right behind the
    // line break.
    stream->seek(start, ZU_SEEK_BEGIN);
    return SubStream::create(stream, stat.getSize() - start);
}

bool const registered = registerArchiveFormat({
    .types = {static_cast<ZU_ARCHIVE_TYPE>(wrapperType)},
    .createWriter = [](ZU_ARCHIVE_TYPE) -> ZuPtr<CreateArchive> { return makeObject<Wrapper>(); },
    .unwrap = unwrap,
});

class CompoundArchive : public ZipTest {
protected:
    Files const files = {{"a", "content"}, {"sub/b", compressible(50'000)}};

    ZuPtr<ZuExtractArchiveFile> write(ZuArchiveContext* context, ZU_ARCHIVE_TYPE type, ZuStat const* stat = nullptr)
    {
        ZuPtr<ZuCreateArchiveFile> const writer =
            zuCreateArchiveFile(session, context, wide(archive).c_str(), type, stat, nullptr);
        EXPECT_EQ(writer->getArchiveType(), type);
        for (auto const& [name, content] : files)
            add(context, writer, wideFromNative(name), content, itemOptions());
        // The folder of sub/b doesn't count as a file.
        EXPECT_EQ(writer->itemCount(ZuItemFlag::file, true), 2U);
        return writer->saveFile(context, 0);
    }
};

} // namespace

TEST_F(CompoundArchive, IsWrittenAndReadThroughItsWrapper)
{
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuStat const stat(L"/x/report.old.txt", ZuStatField::name);
    ZuPtr<ZuExtractArchiveFile> const written = write(context, zipInWrapper, &stat);
    ASSERT_TRUE(written);
    EXPECT_EQ(written->itemCount(ZuItemFlag::file, true), 2U);
    // The name in the head has lost its folder and its last extension, and the ZIP archive begins
    // directly behind the line break.
    EXPECT_TRUE(readFile(archive).starts_with("wrapped:report.old\nPK"));

    ZuPtr<ZuExtractArchiveFile> const reader =
        zuOpenArchiveFile(session, context, wide(archive).c_str(), zipInWrapper, nullptr);
    ZuPtr<ZuStream> const text = zuCreateMemoryStream(nullptr, 100'000);
    ZuArchiveItem* const item = reader->findItem(L"sub/b", ZuItemFlag::file);
    ASSERT_TRUE(item);
    EXPECT_EQ(reader->extractToStream(context, item, text, ZuExtractFlag::verify | 0x2), 50'000U);

    writeFile(archive, "something else");
    // Where the mark is missing, opening to read gives no reader, while opening to edit throws.
    EXPECT_FALSE(zuOpenArchiveFile(session, context, wide(archive).c_str(), zipInWrapper, nullptr));
    EXPECT_EQ(statusOf([&] { zuOpenDelayFile(session, context, wide(archive).c_str(), zipInWrapper, nullptr); }),
              ZuStatus::fileNotFound);
}

TEST_F(CompoundArchive, SaysWhenAWriterIsMissing)
{
    ZuPtr<ZuStream> const output = zuCreateMemoryStream(nullptr, 100'000);
    ZuPtr<CreateArchive> const zip =
        newCreateArchive(session, nullptr, output, ZU_ARCHIVE_ZIP, nullptr, nullptr, ZuArchiveFlag::caseSensitive);
    // No writer, the outer one alone, the inner one alone.
    for (auto const& [outer, inner] :
         {std::pair<CreateArchive*, CreateArchive*>(), {&*zip, nullptr}, {nullptr, &*zip}}) {
        ZuPtr<NestedCreateArchive> const writer = NestedCreateArchive::create(zipInWrapper, outer, inner);
        EXPECT_EQ(statusOf([&] { writer->save(nullptr); }), ZuStatus::missingObject);
        // The comment needs just the outer writer and the size just the inner one, while save
        // needs both.
        EXPECT_EQ(statusOf([&] { writer->getComment(); }), outer ? 0U : +ZuStatus::missingObject);
        EXPECT_EQ(statusOf([&] { writer->getSize(); }), inner ? 0U : +ZuStatus::missingObject);
    }
}

TEST_F(CompoundArchive, NeitherHoldsItselfNorLeavesACutFile)
{
    // The archive is written into the very folder that is packed, so a count of 1 shows that it
    // left itself out.
    writeFile(folder / "file", incompressible(200'000));
    auto const writeFolder = [&] {
        ZuPtr<ZuArchiveContext> const context = newContext();
        ZuPtr<ZuCreateArchiveFile> const writer =
            zuCreateArchiveFile(session, context, wide(archive).c_str(), zipInWrapper, nullptr, nullptr);
        writer->addFile(context, wide(folder.path()).c_str(), nullptr, L"in", itemOptions(), nullptr,
                        ZuAddFlag::recurse);
        return writer->saveFile(context, 0)->itemCount(ZuItemFlag::file, true);
    };
    EXPECT_EQ(writeFolder(), 1U);
    // Or the last check would find the archive of the first run.
    std::filesystem::remove(archive);
    // The data don't compress, so 200'000 bytes can't fit and the writing breaks off in the
    // middle.
    FullDisk const limit(100'000);
    EXPECT_THROW(writeFolder(), ZuException);
    EXPECT_FALSE(std::filesystem::exists(archive));
}

// What went down a pipe can't be opened again.
TEST_F(CompoundArchive, GoesDownAPipe)
{
    for (ZU_ARCHIVE_TYPE const type : {ZU_ARCHIVE_ZIP, zipInWrapper}) {
        std::filesystem::remove(archive);
        ASSERT_EQ(::mkfifo(archive.c_str(), 0600), 0);
        std::string received;
        // Opening a pipe for writing waits until somebody reads, so the reader needs a thread of
        // its own, and it has to be joined before received is used.
        std::thread reader([&] { received = readFile(archive); });
        EXPECT_FALSE(write(newContext(), type));
        reader.join();
        std::filesystem::remove(archive);
        // Without its head line the wrapped archive is a plain ZIP file, which readAll can open
        // without being told a type.
        writeFile(archive, type == ZU_ARCHIVE_ZIP ? received : received.substr(received.find('\n') + 1));
        EXPECT_EQ(difference(readAll(newContext()), files), "");
    }
}
