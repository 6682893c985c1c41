/*
 * Registers a compression method under a number of its own and checks that writing, reading,
 * naming and listing find it in the codec table. Its two functions hand the data to the deflate
 * streams, so a round trip needs no new algorithm. Registration happens while static objects are
 * initialised, before the test uses the number.
 */
#include "codecs/codec_table.h"
#include "codecs/deflate/deflate_compress_stream.h"
#include "codecs/inflate/deflate_extract_stream.h"
#include "zip/zip_fixture.h"

#include <Brimcore/zip/zip_archive_item.h>

namespace {

// A method as somebody would add it, whose data happen to look like deflate's. Only the table knows of it.
constexpr auto addedMethod = static_cast<ZU_COMPRESS_METHOD>(93);

bool const registered = registerCodec({
    .method = addedMethod,
    .name = L"Added",
    .version = 64,
    .capabilities = 3,
    .compress =
        [](CodecRequest const& request) {
            // The stream is told deflate's number, not 93, which stays a matter of the table and
            // the archive.
            return DeflateCompressStream::create(request.stream, ZU_METHOD_DEFLATE, request.level);
        },
    .extract =
        [](CodecRequest const& request) {
            return DeflateExtractStream::create(request.stream, ZU_METHOD_DEFLATE, false);
        },
});

} // namespace

class AddedCodec : public ZipTest {};

TEST_F(AddedCodec, WritesArchivesThatAreReadAgain)
{
    Files const files{{"a.txt", compressible(100'000)}, {"b.txt", "b"}};
    write(nullptr, files, itemOptions(addedMethod));
    EXPECT_EQ(difference(readAll(newContext()), files), "");

    ZuPtr<ZuExtractArchiveFile> const reader =
        zuOpenArchiveFile(session, newContext(), wide(archive).c_str(), ZU_ARCHIVE_ZIP, nullptr);
    ZuArchiveItem* const item = reader->findItem(L"a.txt", ZuItemFlag::file);
    ZuString name;
    EXPECT_EQ(ZuString(item->getCompressMethodName(name, 0)), L"Added");
    // The same 64 that was given at registration.
    EXPECT_EQ(interfaceOf<ZuZipArchiveItem>(item)->getVersionToExtract(), 64);
    // Rules out that the data were merely stored.
    EXPECT_LT(item->getCompressSize(), item->getSize());

    auto const offered = session->getCompressMethodIterator(0);
    bool isOffered = false;
    while (ZuCompressMethod const* const method = offered->next())
        isOffered |= method->getMethodID() == addedMethod;
    EXPECT_TRUE(isOffered);
}
