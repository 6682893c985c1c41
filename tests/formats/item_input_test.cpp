// Items whose data a caller writes piece by piece.

#include "helpers/test_stream.h"
#include "zip/zip_fixture.h"

namespace {

// Runs its tests once for each format listed at the end. The items get a name and attributes but
// no size, so the writers can't know in advance how much will come.
class ItemInputs : public ZipTest, public testing::WithParamInterface<ZU_ARCHIVE_TYPE> {
protected:
    // Data that don't compress, so that about as much arrives at the disk as is written.
    std::string const piece_ = incompressible(200'000);

    void write(ZuStream* out) { out->write(piece_.data(), piece_.size()); }

    static ZuPtr<ZuStream> begin(ZuArchiveContext* context, ZuCreateArchive* writer)
    {
        // Only the name is marked as known; the size stays open.
        ZuStat stat(L"item", ZuStatField::name);
        stat.setAttributes(0100644u << 16); // TAR would have nobody read it
        ZuPtr<ZuStream> out;
        writer->addItemBegin(context, stat, nullptr, out, nullptr);
        return out;
    }
};

} // namespace

// Programs put buffers in front of the stream, which flush when they like.
TEST_P(ItemInputs, GoOnAfterAFlush)
{
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuCreateArchiveFile> const writer =
        zuCreateArchiveFile(session, context, wide(archive).c_str(), GetParam(), nullptr, nullptr);
    ZuPtr<ZuStream> const out = begin(context, writer);
    write(out);
    // A flush in the middle may not end the item or its packed data.
    out->flush();
    write(out);
    writer->addItemEnd(context, true);
    writer->saveFile(context, 0);
    Files const found = readAll(newContext(), GetParam());
    // Has to stop the test when it fails, as the next line needs a first entry.
    ASSERT_EQ(found.size(), 1U);
    EXPECT_EQ(found.begin()->second, piece_ + piece_);
}

// The caller may go on after the failure, and ask for the item to be kept.
TEST_P(ItemInputs, KeepNoItemWithAGap)
{
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<TestStream> const disk = makeObject<TestStream>();
    ZuPtr<ZuCreateArchive> const writer = zuCreateArchiveStream(session, context, disk, GetParam(), nullptr);
    ZuPtr<ZuStream> const out = begin(context, writer);
    disk->failure = ZuStatus::writingFailed;
    // Writers may hold data back, so the first write need not fail. Twenty pieces make 4,000,000
    // bytes, of which some must reach the disk.
    auto const writeAll = [&] {
        for (int i = 0; i < 20; ++i)
            write(out);
    };
    EXPECT_THROW(writeAll(), ZuException);
    disk->failure = 0;
    // The disk works again, but bytes are already lost, so the stream has to go on refusing.
    EXPECT_THROW(write(out), ZuException);
    // Asking to keep the item has to fail as well, or an archive with a hole would look complete.
    EXPECT_THROW(writer->addItemEnd(context, true), ZuException);
}

// The next item may be a folder, which takes no data.
TEST_F(ZipTest, FailureOfADroppedItemIsForgotten)
{
    // Large enough that a single write gets through to the failing disk.
    std::string const data = incompressible(3'000'000);
    for (ZU_ARCHIVE_TYPE const type : {ZU_ARCHIVE_ZIP, ZU_ARCHIVE_TAR}) {
        SCOPED_TRACE(type);
        ZuPtr<ZuArchiveContext> const context = newContext();
        ZuPtr<TestStream> const disk = makeObject<TestStream>();
        ZuPtr<ZuCreateArchive> const writer = zuCreateArchiveStream(session, context, disk, type, nullptr);
        ZuStat file(L"item", ZuStatField::name), folder(L"folder", ZuStatField::name | ZuStatField::size);
        ZuPtr<ZuStream> out;
        writer->addItemBegin(context, file, nullptr, out, nullptr);
        disk->failure = ZuStatus::writingFailed;
        EXPECT_THROW(out->write(data.data(), data.size()), ZuException);
        disk->failure = 0;
        // Dropping the item, unlike keeping it, also drops its failure, and the writer can be used
        // again.
        writer->addItemEnd(context, false);
        EXPECT_TRUE(writer->addFolder(context, folder, nullptr, nullptr));
    }
}

// What would stay behind holds the file open.
TEST_P(ItemInputs, DontKeepAnAbandonedWriter)
{
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<TestStream> const disk = makeObject<TestStream>();
    // Writer and stream are temporaries and go at the end of this statement, with the item never
    // ended. The context lives on and must not hold them either.
    write(begin(context, zuCreateArchiveStream(session, context, disk, GetParam(), nullptr)));
    // The count after adding one: the test's own pointer and this one make 2. A higher number
    // means that something left behind still holds the stream. The release below takes the added
    // one back.
    EXPECT_EQ(disk->addRef(), 2U);
    disk->release();
}

INSTANTIATE_TEST_SUITE_P(Formats, ItemInputs,
                         testing::Values(ZU_ARCHIVE_ZIP, ZU_ARCHIVE_TAR, ZU_ARCHIVE_GZIP, ZU_ARCHIVE_UU,
                                         ZU_ARCHIVE_OPENPGP));
