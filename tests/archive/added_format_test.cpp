/*
 * Registers an archive type made of the ZIP classes, then creates such an archive, edits it and
 * reads it back. The type number leads to the registered functions, which make the reader and the
 * writer. The edited archive is saved over the file it was opened from, so both are needed.
 */
#include "archive/factory/format_table.h"
#include "zip/reader/zip_extract_archive.h"
#include "zip/writer/zip_create_archive.h"
#include "zip/zip_fixture.h"

namespace {

// A format as somebody would add it, that happens to look like ZIP. Only the table knows of it.
constexpr auto addedType = static_cast<ZU_ARCHIVE_TYPE>(201);

// Fits reader and writer alike: all but the reported type is inherited from the ZIP class.
template <class Zip>
class Added : public Zip {
public:
    ZU_ARCHIVE_TYPE getArchiveType() override { return addedType; }
};

bool const registered = registerArchiveFormat({
    .types = {addedType},
    .createWriter = [](ZU_ARCHIVE_TYPE) -> ZuPtr<CreateArchive> { return makeObject<Added<ZipCreateArchive>>(); },
    .createReader = [](ZU_ARCHIVE_TYPE) -> ZuPtr<ExtractArchive> { return makeObject<Added<ZipExtractArchive>>(); },
});

} // namespace

class AddedFormat : public ZipTest {};

TEST_F(AddedFormat, IsSavedInPlace)
{
    std::wstring const path = wide(archive);
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuCreateArchiveFile> const writer =
        zuCreateArchiveFile(session, context, path.c_str(), addedType, nullptr, nullptr);
    for (wchar_t const* const name : {L"kept", L"removed"})
        add(context, writer, name, "old", itemOptions());
    writer->saveFile(context, 0);

    ZuPtr<ZuDelayArchive> const edited = zuOpenDelayFile(session, context, path.c_str(), addedType, nullptr);
    writeFile(folder / "new", "new");
    ASSERT_TRUE(edited->addFile(context, wide(folder / "new").c_str(), nullptr, L"sub/new", itemOptions(), nullptr, 0));
    // This marks the item; it's missing from the archive after save().
    edited->modifyItemFlags(context, edited->findItem(L"removed", ZuItemFlag::file), ZuItemFlag::deleted, 0, false);
    EXPECT_TRUE(edited->getDelayFlags(true) & ZuDelayFlag::savable);
    // Without a path the result goes back to the opened file, which readAll() then reads.
    edited->save(context, nullptr, nullptr, nullptr, nullptr, ZU_SORT_NONE);
    EXPECT_EQ(difference(readAll(newContext()), {{"kept", "old"}, {"sub/new", "new"}}), "");
}
