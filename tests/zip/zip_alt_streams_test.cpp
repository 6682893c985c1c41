/*
 * Gives files and folders of ZIP archives alternate streams and checks that these come back with
 * the right owner, kind, name and content. A test builds an archive with addFile and addStream,
 * saves it and compares the map from readStreams with the one it expects; readAll then shows that
 * the items' own contents are unharmed. Helpers and tests share the fixture's archive path:
 * newArchive writes there and readStreams without arguments opens what lies there, so saving has
 * to come before reading back. Besides new archives, the tests cover edited and signed ones,
 * adding from many threads, and additions that must be refused.
 */
#include "crypto/test_certificates.h"
#include "helpers/test_stream.h"
#include "zip/item/signature_fields.h"
#include "zip/item/zip_archive_item.h"
#include "zip/zip_fixture.h"

#include <thread>

namespace {

// Streams are compared as a whole map, so one too many counts as a failure just like one too few
// or one with the wrong content.
class AlternateStreams : public ZipTest {
protected:
    // By "file:kind:stream".
    using Streams = std::map<std::string, std::string>;

    // The item is looked up by name once it is in the writer, so a name may be given to only one
    // file of an archive. The result serves as the owner for addStream.
    static ZuArchiveItem* addFile(ZuArchiveContext* context, ZuCreateArchive* writer, std::wstring const& name)
    {
        add(context, writer, name, "content", itemOptions());
        return writer->findItem(name.c_str(), ZuItemFlag::file);
    }

    // Puts the content into a stream in memory and hands it to the writer's interface for
    // alternate streams. Name, owner and kind go through unchecked, even null or out of range,
    // because BelongToOneItemUnderOneName needs the writer itself to refuse them. The returned
    // item stands for the stream, not for its file.
    static ZuArchiveItem* addStream(ZuArchiveContext* context, ZuCreateArchive* writer, ZuArchiveItem* file,
                                    wchar_t const* name, ZU_ALT_STREAM kind, std::string content,
                                    ZuItemOptions* options = nullptr)
    {
        ZuPtr<TestStream> const data = makeObject<TestStream>(std::move(content));
        return interfaceOf<ZuCreateArchiveAltStream>(writer)->addItemAltStream(context, file, name, kind, data, options,
                                                                               0);
    }

    // Goes through the items in folders too and extracts each stream that hangs on them. The key
    // has the item's name without its folder: the stream of "folder/moved" is found as
    // "moved:3:rsrc". Items of the same name in two folders would therefore share their keys.
    Streams readStreams(ZuArchiveContext* context, ZuExtractArchive* reader)
    {
        Streams found;
        ZuPtr<ZuIterator> const items = reader->itemIterator(ZuItemFlag::any, true, ZU_SORT_NONE, 0);
        while (ZuArchiveItem* const entry = items->next()) {
            auto* const item = interfaceOf<ZipArchiveItem>(entry);
            // Streams are numbered from 0 and the first null ends them. An entry that doesn't
            // offer the interface gives null at once, so the loop has no round for it.
            for (std::size_t i = 0; ZipArchiveItem* const stream = item ? item->getAltStream(i) : nullptr; ++i) {
                ZuPtr<TestStream> const target = makeObject<TestStream>();
                reader->extractToStream(context, static_cast<ZuArchiveItem*>(stream), target, ZuExtractFlag::verify);
                // The verdict of the check lies in the context, so it is asked for after each
                // single extraction; that way a failure belongs to the stream just read.
                EXPECT_EQ(ownContext(context)->takeCheckResult(), 0U);
                found[nativeFromWide(entry->getName()) + ":" + std::to_string(stream->getStreamKind()) + ":" +
                      nativeFromWide(ZuString(stream->getStreamName()).view())] = target->data;
            }
        }
        return found;
    }

    // Opens the archive from disk in a context of its own, so that nothing the writing context
    // holds can help the reading.
    Streams readStreams()
    {
        ZuPtr<ZuArchiveContext> const context = newContext();
        return readStreams(context,
                           zuOpenArchiveFile(session, context, wide(archive).c_str(), ZU_ARCHIVE_ZIP, nullptr));
    }
};

} // namespace

// Four rounds, with and without hidden names and threads, write the same streams over the same
// path.
TEST_F(AlternateStreams, NewOnesReadBack)
{
    // The keys also say what to add. In "file:3:rsrc" the first colon is at 4, so the kind is the
    // digit at 5 and the name starts at 7. "file:2:" has nothing from there on and yields an empty
    // name.
    Streams const expected = {{"file:1:a@b", compressible(50'000)},
                              {"file:2:", "access"},
                              {"file:3:rsrc", incompressible(2'000'000)},
                              {"file:1:empty", ""},
                              {"folder:1:of a folder", "x"}};
    for (bool const hiddenNames : {false, true}) {
        // The plus makes a plain unsigned int of the flag: the members of a braced list that a
        // loop goes through must have one type.
        for (unsigned int const flags : {0U, +ZuArchiveFlag::threaded}) {
            SCOPED_TRACE(testing::Message() << "hidden names: " << hiddenNames << ", flags: " << flags);
            ZuPtr<ZuArchiveOptions> const options = zuCreateArchiveOptions(ZU_ARCHIVE_ZIP);
            // The encryption of the directory has its own interface on the options. It has to be
            // set before the archive is created, since the options are handed over there.
            if (hiddenNames)
                interfaceOf<ZuArchiveOptionsCD>(&*options)->setEncryptMethod(ZU_ENCRYPT_AES_256, 256, 1);
            ZuPtr<ZuArchiveContext> const context = newContext();
            ZuPtr<ZuCreateArchiveFile> const writer =
                zuCreateArchiveFileEx(session, context, wide(archive).c_str(), ZU_ARCHIVE_ZIP, nullptr, options, flags);
            ZuStat folderStat(L"folder", ZuStatField::name | ZuStatField::size);
            writer->addFolder(context, folderStat, nullptr, itemOptions());
            ZuArchiveItem* const file = addFile(context, writer, L"file");
            for (auto const& [name, content] : expected) {
                std::size_t const colon = name.find(':');
                // "folder" doesn't begin with "file", so the prefix is enough to tell the two
                // owners apart.
                ZuArchiveItem* const owner =
                    name.starts_with("file") ? file : writer->findItem(L"folder", ZuItemFlag::folder);
                addStream(context, writer, owner, wideFromNative(name.substr(colon + 3)).c_str(),
                          static_cast<ZU_ALT_STREAM>(name[colon + 1] - '0'), content);
            }
            // Saving returns a reader for the finished archive. The streams are read through it
            // and once more through a newly opened one, and both have to agree with what was
            // added.
            ZuPtr<ZuExtractArchiveFile> const reader = writer->saveFile(context, 0);
            ASSERT_TRUE(reader);
            // Comparing inside EXPECT_TRUE keeps two megabytes of noise out of the message when
            // the maps differ.
            EXPECT_TRUE(readStreams(context, reader) == expected);
            EXPECT_TRUE(readStreams() == expected);
            // Streams are stored as entries of the archive, yet they must not turn up among the
            // files.
            EXPECT_EQ(difference(readAll(newContext()), {{"file", "content"}}), "");
        }
    }
    // The last one has hidden names.
    ZuPtr<ZuArchiveContext> const context = newContext();
    // Without options the directory stays readable, which the tools below depend on.
    ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context);
    addStream(context, writer, addFile(context, writer, L"file"), L"note", ZU_ALT_NTFS_STREAM, "text");
    writer->saveFile(context, 0);
    // It doesn't know their version, but extracts all others.
    constexpr int entriesSkipped = 81 << 8;
    // The status is the one that waiting for a process gives, with the exit code above the low
    // eight bits. Exit code 81, by which unzip reports skipped entries, thus becomes 81 * 256 =
    // 20736.
    CommandResult const unzip = runCommand("unzip -t " + archive.native());
    EXPECT_EQ(unzip.status, entriesSkipped) << unzip.output;
    EXPECT_NE(unzip.output.find("testing: file                     OK"), std::string::npos) << unzip.output;
    // 7z counts two files, as the stream is an entry beside the one it belongs to.
    CommandResult const sevenZip = runCommand("7z t " + archive.native());
    EXPECT_EQ(sevenZip.status, 0) << sevenZip.output;
    EXPECT_NE(sevenZip.output.find("Files: 2"), std::string::npos) << sevenZip.output;
}

// Whatever happens to the file in an editable archive, its streams stay with it.
TEST_F(AlternateStreams, SurviveTheThreadsOfEditing)
{
    // The key has the name after editing and the content the one before: "of renamed" under "new
    // name" proves that the stream came along with its file. "deleted" isn't listed, so its stream
    // has to go with it.
    Streams const expected = {{"replaced:1:note", "of replaced"},    {"new name:1:note", "of renamed"},
                              {"untouched:1:note", "of untouched"},  {"encoded again:1:note", "of encoded again"},
                              {"moved:3:rsrc", "of moved"},          {"folder:1:note", "of folder"},
                              {"new folder:1:note", "of old folder"}};
    writeFile(folder / "new content", "new content");
    for (unsigned int const flags : {0U, +ZuArchiveFlag::threaded}) {
        // The names aren't added in alphabetical order, so sorting makes the save write the items
        // in another order than they have in the old archive.
        for (ZU_ITEM_SORT const sort : {ZU_SORT_NONE, ZU_SORT_NAME}) {
            SCOPED_TRACE(testing::Message() << "flags: " << flags << ", sort: " << sort);
            ZuPtr<ZuArchiveContext> const context = newContext();
            ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context);
            for (std::wstring const name : {L"folder", L"old folder"}) {
                ZuStat stat(name.c_str(), ZuStatField::name | ZuStatField::size);
                writer->addFolder(context, stat, nullptr, itemOptions());
                // Files and folders get their streams in the same way; the folder only has to be
                // looked up as one.
                addStream(context, writer, writer->findItem(name.c_str(), ZuItemFlag::folder), L"note",
                          ZU_ALT_NTFS_STREAM, "of " + nativeFromWide(name));
            }
            for (char const* const name : {"replaced", "renamed", "untouched", "encoded again", "moved", "deleted"})
                addStream(context, writer, addFile(context, writer, wideFromNative(name)),
                          std::string(name) == "moved" ? L"rsrc" : L"note",
                          std::string(name) == "moved" ? ZU_ALT_RESOURCE_FORK : ZU_ALT_NTFS_STREAM,
                          "of " + std::string(name));
            writer->saveFile(context, 0);

            ZuPtr<ZuDelayArchive> const edited =
                zuOpenDelayFile(session, context, wide(archive).c_str(), ZU_ARCHIVE_ZIP, nullptr);
            // The flags are added to those the archive already has, so that its defaults stay in
            // force.
            edited->setArchiveFlags(edited->getArchiveFlags() | flags);
            auto const find = [&](wchar_t const* name) { return edited->findItem(name, ZuItemFlag::file); };
            ZuPtr<ZuDataLink> const data = zuCreateDataLinkFile(wide(folder / "new content").c_str());
            // Only the file's data is replaced. Its stream comes from the old archive, where it
            // wasn't encrypted, but takes on the encryption of these options, as the check after
            // saving shows.
            edited->modifyItem(context, find(L"replaced"), nullptr, nullptr, data,
                               itemOptions(ZU_METHOD_DEFLATE, ZU_ENCRYPT_AES_256));
            edited->renameItem(context, find(L"renamed"), nullptr, L"new name");
            ZuPtr<ZuItemOptions> const again = itemOptions(ZU_METHOD_BZIP2, ZU_ENCRYPT_AES_256);
            // With no new data given, an item is normally copied as it stands. These two flags
            // demand that the copy is compressed and encrypted anew.
            again->setOptionFlags(again->getOptionFlags() | ZuItemOption::compressCopies | ZuItemOption::encryptCopies);
            edited->modifyItem(context, find(L"encoded again"), nullptr, nullptr, nullptr, again);
            // A folder as the target moves the item there; null, as in the other calls, leaves it
            // in its place.
            edited->renameItem(context, find(L"moved"),
                               interfaceOf<ZuArchiveFolder>(edited->findItem(L"folder", ZuItemFlag::folder)), L"moved");
            edited->renameItem(context, edited->findItem(L"old folder", ZuItemFlag::folder), nullptr, L"new folder");
            // The folder is already found under its new name, although nothing has been saved. The
            // renaming must therefore come before this line, and the old name would no longer do.
            edited->modifyItem(context, edited->findItem(L"new folder", ZuItemFlag::folder), nullptr, nullptr, nullptr,
                               again);
            // The item is only marked here; saving is what leaves it out, together with its
            // stream.
            edited->modifyItemFlags(context, find(L"deleted"), ZuItemFlag::deleted, 0, false);
            edited->save(context, nullptr, nullptr, nullptr, nullptr, sort);
            EXPECT_EQ(readStreams(), expected);
            // Nobody may read beside the file what was encrypted in it.
            for (wchar_t const* const name : {L"encoded again", L"new folder", L"replaced"}) {
                // After saving, the same object shows the new archive, so the streams can be asked
                // for their state without opening it again.
                auto* const item = interfaceOf<ZipArchiveItem>(edited->findItem(name, ZuItemFlag::any));
                EXPECT_TRUE(item->getAltStream(0)->isEncrypted()) << name;
            }
            EXPECT_EQ(difference(readAll(newContext()), {{"replaced", "new content"},
                                                         {"new name", "content"},
                                                         {"untouched", "content"},
                                                         {"encoded again", "content"},
                                                         {"folder/moved", "content"}}),
                      "");
        }
    }
}

// Who signed an item or one of its streams still vouches for it when others have edited the archive.
TEST_F(AlternateStreams, KeepTheirSignatures)
{
    using ZuAuthMethod::signItem;

    TestCertificate const anna = makeCertificate({.subject = {{NID_commonName, "Anna"}}});
    // The same options serve for the files and for their streams, so each of them carries a
    // signature of its own.
    ZuPtr<ZuItemOptions> const signedByAnna = itemOptions();
    signedByAnna->setAuthMethod(signItem);
    signedByAnna->addSignature(anna.object(true), ZU_HASH_SHA256, nullptr, 0);
    writeFile(folder / "new content", "new content");
    for (unsigned int const flags : {0U, +ZuArchiveFlag::threaded}) {
        SCOPED_TRACE(flags);
        ZuPtr<ZuArchiveContext> const context = newContext();
        ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context);
        for (wchar_t const* const name : {L"renamed", L"replaced", L"untouched"}) {
            add(context, writer, name, "content", signedByAnna);
            addStream(context, writer, writer->findItem(name, ZuItemFlag::file), L"note", ZU_ALT_NTFS_STREAM, "text",
                      signedByAnna);
        }
        writer->saveFile(context, 0);

        ZuPtr<ZuDelayArchive> const edited =
            zuOpenDelayFile(session, context, wide(archive).c_str(), ZU_ARCHIVE_ZIP, nullptr);
        edited->setArchiveFlags(edited->getArchiveFlags() | flags);
        edited->renameItem(context, edited->findItem(L"renamed", ZuItemFlag::file), nullptr, L"new name");
        // The new content comes with options that sign nothing, so Anna's signature can't cover it
        // any longer.
        edited->modifyItem(context, edited->findItem(L"replaced", ZuItemFlag::file), nullptr, nullptr,
                           zuCreateDataLinkFile(wide(folder / "new content").c_str()), itemOptions());
        edited->save(context, nullptr, nullptr, nullptr, nullptr, ZU_SORT_NONE);

        ZuPtr<ZuExtractArchiveFile> const reader =
            zuOpenArchiveFile(session, context, wide(archive).c_str(), ZU_ARCHIVE_ZIP, nullptr);
        std::string signers;
        // Extracts the item into a stream nobody looks at, because the status of the signature is
        // asked for after the data has been verified. It appends one entry to signers, such as
        // "note: Anna " for a good signature or "replaced: ? " for none.
        auto const check = [&](ZipArchiveItem& item) {
            reader->extractToStream(context, static_cast<ZuArchiveItem*>(&item), makeObject<TestStream>(),
                                    ZuExtractFlag::verify);
            // It starts with no bit set, so an item without a signature doesn't pass for a good
            // one.
            unsigned short status = 0;
            ZuPtr<ZuCertificate> const signer = item.getSignature(0, nullptr, &status);
            ZuString name;
            if (signer)
                signer->getText(name, 0);
            signers += nativeFromWide(ZuString(item.getName()).view()) + ": " + nativeFromWide(name.view()) +
                       ((status & ZipSignatureCheck::good) ? " " : "? ");
        };
        // The order of this list is the order of the entries in the expected text; after each file
        // comes its stream.
        for (wchar_t const* const name : {L"new name", L"replaced", L"untouched"}) {
            auto* const item = interfaceOf<ZipArchiveItem>(reader->findItem(name, ZuItemFlag::file));
            check(*item);
            check(*item->getAltStream(0));
        }
        // Only the replaced content has lost its signer. The stream beside it wasn't touched, so
        // Anna still stands for that one.
        EXPECT_EQ(signers, "new name: Anna note: Anna replaced: ? note: Anna untouched: Anna note: Anna ");
    }
}

// Eight threads add 160 files to one writer, each with a copied stream, and 160 more streams to a
// single file that they share. One context serves them all.
TEST_F(AlternateStreams, ManyThreadsAddThemSideBySide)
{
    constexpr unsigned int threadCount = 8, filesOfEach = 20;

    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuCreateArchiveFile> const source = newArchive(context);
    addStream(context, source, addFile(context, source, L"old"), L"copied", ZU_ALT_NTFS_STREAM, compressible(100'000));
    // The old archive has to stay open until the threads are done, since they copy from a stream
    // that belongs to it.
    ZuPtr<ZuExtractArchiveFile> const old = source->saveFile(context, 0);
    auto* const oldStream = interfaceOf<ZipArchiveItem>(old->findItem(L"old", ZuItemFlag::file))->getAltStream(0);

    // Another path, because the first archive is still being read while this one is written.
    archive = folder / "many.zip";
    ZuPtr<ZuCreateArchiveFile> const writer = zuCreateArchiveFileEx(
        session, context, wide(archive).c_str(), ZU_ARCHIVE_ZIP, nullptr, nullptr, ZuArchiveFlag::threaded);
    // It exists before the threads start, so that none of them has to wait for another to create
    // it.
    ZuArchiveItem* const shared = addFile(context, writer, L"shared");
    Streams expected;
    for (unsigned int i = 0; i < threadCount * filesOfEach; ++i) {
        // The streams of the shared file are 0 to 159 characters long, so the length alone tells
        // whether one got the content of another.
        expected["shared:1:" + std::to_string(i)] = std::string(i, 's');
        expected[std::to_string(i) + ":1:copied"] = compressible(100'000);
    }
    std::vector<std::thread> threads;
    for (unsigned int thread = 0; thread < threadCount; ++thread) {
        // The number is captured by value, as the loop changes it while the threads run. Thread 2
        // takes 40 to 59, so no two threads use the same name.
        threads.emplace_back([&, thread] {
            for (unsigned int i = thread * filesOfEach; i < (thread + 1) * filesOfEach; ++i) {
                std::wstring const name = std::to_wstring(i);
                ZuStat stat = fileStat(name, 7);
                ZuPtr<TestStream> const data = makeObject<TestStream>("content");
                ZuArchiveItem* const file = writer->addItem(context, stat, nullptr, data, itemOptions());
                auto* const streams = interfaceOf<ZuCreateArchiveAltStream>(&*writer);
                streams->addExistingItemAltStream(context, old, static_cast<ZuArchiveItem*>(oldStream), file, L"copied",
                                                  ZU_ALT_NTFS_STREAM, itemOptions(), 0);
                addStream(context, writer, shared, name.c_str(), ZU_ALT_NTFS_STREAM, std::string(i, 's'));
                // Its source fails, so the call must throw and leave no trace: "broken" isn't
                // among the expected streams. The exception has to be caught in the thread, since
                // one that leaves it ends the program.
                ZuPtr<TestStream> const broken = makeObject<TestStream>(std::string(1000, 'x'));
                broken->failure = ZuStatus::fileError;
                EXPECT_THROW(
                    streams->addItemAltStream(context, file, L"broken", ZU_ALT_NTFS_STREAM, broken, nullptr, 0),
                    ZuException);
            }
        });
    }
    // Only when all have finished is everything added that saving has to write, and the references
    // the threads hold are valid until then.
    for (std::thread& thread : threads)
        thread.join();
    ASSERT_TRUE(writer->saveFile(context, 0));
    EXPECT_TRUE(readStreams() == expected);
}

TEST_F(AlternateStreams, BelongToOneItemUnderOneName)
{
    ZuPtr<ZuArchiveContext> const context = newContext();
    // The path changes between the two writers, so that each has a file of its own. The other
    // archive is needed only for an item that the writer under test doesn't own.
    archive = folder / "other.zip";
    ZuPtr<ZuCreateArchiveFile> const other = newArchive(context);
    ZuArchiveItem* const stranger = addFile(context, other, L"stranger");
    archive = folder / "test.zip";
    ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context);
    ZuArchiveItem* const file = addFile(context, writer, L"file");
    ZuArchiveItem* const stream = addStream(context, writer, file, L"taken", ZU_ALT_NTFS_STREAM, "first");
    // Each case has one thing wrong and the rest right, so the refusal can only be due to that.
    struct {
        char const* what;
        ZuArchiveItem* owner;
        wchar_t const* name;
        ZU_ALT_STREAM kind;
    } const cases[] = {
        {"a stream of a stream", stream, L"name", ZU_ALT_NTFS_STREAM},
        {"a stream of another archive's item", stranger, L"name", ZU_ALT_NTFS_STREAM},
        {"a stream of nothing", nullptr, L"name", ZU_ALT_NTFS_STREAM},
        {"a second stream of that name", file, L"taken", ZU_ALT_NTFS_STREAM},
        {"a stream without a name", file, nullptr, ZU_ALT_NTFS_STREAM},
        {"an unknown kind", file, L"name", static_cast<ZU_ALT_STREAM>(9)},
    };
    for (auto const& [what, owner, name, kind] : cases) {
        SCOPED_TRACE(what);
        // The status matters as well as the exception, so the failure is caught by hand; reaching
        // the line after the call is an error.
        try {
            addStream(context, writer, owner, name, kind, "second");
            ADD_FAILURE() << "was added";
        } catch (ZuException const& failure) {
            EXPECT_EQ(failure.getStatus(), ZuStatus::invalidArgument);
        }
    }
    // After six refusals the archive must still be complete, with "first" as the content of the
    // stream that "second" tried to replace.
    writer->saveFile(context, 0);
    EXPECT_EQ(readStreams(), (Streams{{"file:1:taken", "first"}}));
    EXPECT_EQ(difference(readAll(newContext()), {{"file", "content"}}), "");
}
