/*
 * Round trips through ZIP encryption: the tests write archives in a scratch folder, read them back
 * with chosen passwords or certificates, and compare contents, failures and the number of requests
 * made. What they share sits in the fixture: the session, the path of the current archive, the log
 * of the last extraction and the answers of the newest context. So a test that has to change or
 * count the answers of one context does so before it makes another, or keeps its own pointer to
 * them. Several tests flip single bits in finished archives to see whether damage is told apart
 * from a wrong password. The last test does without the fixture and checks the stream that puts a
 * hash behind transformed data.
 */
#include "archive/extract_archive.h"
#include "archive/session/session.h"
#include "crypto/test_certificates.h"
#include "helpers/hex.h"
#include "helpers/test_stream.h"
#include "zip/crypto/transform_stream_with_hash.h"
#include "zip/zip_fixture.h"

#include <Brimcore/crypto/certificate_functions.h>
#include <Brimcore/crypto/crypto_method.h>
#include <Brimcore/zip/zip_extract_archive.h>

#include <cstring>

namespace {

// Stands in for a cipher with blocks of one byte. Complementing a byte twice gives it back, so the
// same class serves for writing and for reading, and it keeps no state between calls.
class Inversion : public ZuCounted<ZuDataTransform> {
public:
    void* getInterface(unsigned int) override { return nullptr; }
    unsigned int capabilities() const override { return 0; }
    unsigned int inputBlockSize() const override { return 1; }
    unsigned int outputBlockSize() const override { return 1; }
    // Returns as many bytes as it was given, also for the last block: there is no padding, so
    // whatever a stream adds to the length comes from the stream itself.
    unsigned int transform(void const* in, unsigned int size, void* out, unsigned int, bool) override
    {
        auto const* const from = static_cast<unsigned char const*>(in);
        std::transform(from, from + size, static_cast<unsigned char*>(out), [](unsigned char c) { return ~c; });
        return size;
    }
};

} // namespace

// Such archives come from other writers: a key for the directory that also authenticates what it encrypts.
TEST_F(ZipTest, AuthenticatedItemsAreWrittenAndRead)
{
    // This context has no password to offer. The key for the directory therefore has to come from
    // the method that is set below.
    ZuPtr<ZuArchiveContext> const context = newContext({});
    ZuPtr<ZuCryptoMethod> const method = interfaceOf<Session>(static_cast<ZuSession*>(session))->createMethod();
    method->init(ZuEncryptFlag::password | ZuEncryptFlag::authenticated, ZU_ENCRYPT_AES_256, 256);
    // The key has to be derived before the method is handed to the context, and from the fixture's
    // password, because the reading further down knows nothing of this method object.
    ASSERT_EQ(method->deriveKey(password, std::strlen(password)), 0U);
    context->setObject(ContextObject::centralMethod, method);
    ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context);
    Files files;
    // Lengths around one AES block of 16 bytes and around 65,536, besides nothing at all and an
    // item much longer than both.
    for (std::size_t const size : {0, 1, 15, 16, 17, 65'535, 65'536, 65'537, 1'500'000})
        files["noise" + std::to_string(size)] = incompressible(size);
    for (auto const& [name, content] : files)
        add(context, writer, wideFromNative(name), content, itemOptions());
    ASSERT_TRUE(writer->saveFile(context, 0));
    EXPECT_EQ(difference(readAll(newContext()), files), "");

    // A byte of the largest item, which is stored as it is.
    std::string damaged = readFile(archive);
    // The other items have 196,657 bytes together, the largest has 1,500,000. Wherever it stands
    // among them, the middle of the archive, at about 848,000, falls into its data and not into a
    // header.
    damaged[damaged.size() / 2] ^= 1;
    writeFile(archive, damaged);
    Files const found = readAll(newContext());
    // The damage must cost one item and leave the others readable, which also shows that the
    // directory was still understood.
    EXPECT_EQ(found.size(), files.size() - 1);
    EXPECT_EQ(log->failures.size(), 1U);
}

// The older encryptions take some wrong passwords for the right one. The traditional one does so with one in 256.
TEST_F(ZipTest, NoPasswordKeepsTheRightOneFromItsTurn)
{
    Files const files = {{"noise", incompressible(200'000)}, {"text", compressible(200'000)}, {"tiny", "x"}};
    write(nullptr, files, itemOptions(ZU_METHOD_DEFLATE, ZU_ENCRYPT_TRADITIONAL));
    for (auto const& [name, content] : files) {
        SCOPED_TRACE(name);
        ZuPtr<ZuExtractArchiveFile> const reader =
            zuOpenArchiveFile(session, newContext(), wide(archive).c_str(), ZU_ARCHIVE_ZIP, nullptr);
        ZuArchiveItem* const item = reader->findItem(wideFromNative(name).c_str(), ZuItemFlag::file);
        // Tells whether a password gets past the check at the beginning of an item, not whether it
        // is right. Each try has a context of its own with a single password, and both a null
        // stream and an exception count as a refusal.
        auto const seemsToOpen = [&](std::string const& tried) {
            try {
                return reader->extractStream(newContext({tried}), item, ZuExtractFlag::verify) != nullptr;
            } catch (ZuException const&) {
                return false;
            }
        };
        unsigned int wrong = 0;
        // Tries "0", "1", "2" and so on. With one in 256 accepted, this takes some 256 tries on
        // average.
        while (!seemsToOpen(std::to_string(wrong)))
            ++wrong;
        // The wrong password comes first and is accepted at first. Just the check at the end of
        // the data exposes it, and then the right one still has to get its turn. The other two
        // files must come out as well, whether or not they accept the wrong one.
        EXPECT_EQ(difference(readAll(newContext({std::to_string(wrong), password})), files), "");

        // What a copy has compressed or encrypted anew can't be taken back.
        std::filesystem::path const source = std::exchange(archive, folder / "copy.zip");
        ZuPtr<ZuItemOptions> const options = itemOptions(ZU_METHOD_DEFLATE, ZU_ENCRYPT_AES_256);
        for (unsigned short const wanted : {ZuItemOption::encryptCopies, ZuItemOption::compressCopies}) {
            options->setOptionFlags(wanted);
            ZuPtr<ZuArchiveContext> const context = newContext({std::to_string(wrong), password});
            ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context);
            // The same two passwords in the same order as before, but now the item is read in
            // order to be written again. The wrong password has to be found out before its output
            // gets into the copy.
            writer->addExistingItem(context, reader, item, nullptr, nullptr, options);
            ASSERT_TRUE(writer->saveFile(context, 0));
            EXPECT_EQ(difference(readAll(newContext({std::to_string(wrong), password})), {{name, content}}), "");
        }
        // Nor what has gone into a pipe or a compressed archive.
        for (ZU_ARCHIVE_TYPE const type : {ZU_ARCHIVE_TAR, ZU_ARCHIVE_TAR_GZIP, ZU_ARCHIVE_GZIP}) {
            SCOPED_TRACE(type);
            ZuPtr<ZuArchiveContext> const context = newContext({std::to_string(wrong), password});
            ZuPtr<ZuCreateArchiveFile> const writer =
                zuCreateArchiveFile(session, context, wide(archive).c_str(), type, nullptr, nullptr);
            // These formats have no encryption of their own, so the item must be decrypted on the
            // way. Finding the wrong password must remain an internal matter: the call may not
            // throw, and the content below has to be that of the right one.
            EXPECT_NO_THROW(writer->addExistingItem(context, reader, item, nullptr, nullptr, nullptr));
            ASSERT_TRUE(writer->saveFile(context, 0));
            EXPECT_EQ(difference(readAll(newContext(), type), {{name, content}}), "");
        }
        archive = source;
    }

    // WinZip's takes one in 65,536, and 198115 is one of them here.
    writeFile(
        archive,
        bytesOfHex(
            "504b030433000100630000002158000000001b0000000700000001000b006101990700020041450100000001020304050607"
            "84476845735aafb162b8bdbf13d0d77dab53de504b0102330033000100630000002158000000001b0000000700000001000b"
            "000000000000000000000000000000610199070002004145010000504b050600000000010001003a000000450000000000"));
    // The false password is offered first and passes the short check, so the item has to be
    // rejected by its content before the second password is tried.
    EXPECT_EQ(difference(readAll(newContext({"198115", password})), {{"a", "content"}}), "");
}

// Nobody is asked for each of the damaged items whether there is another password.
TEST_F(ZipTest, DamageIsNoReasonToAskAgainAndAgain)
{
    Files files;
    for (char const* const name : {"a", "b", "c", "d"})
        files[name] = incompressible(1000 + *name);
    write(nullptr, files, itemOptions(ZU_METHOD_DEFLATE, ZU_ENCRYPT_TRADITIONAL));
    std::string bytes = readFile(archive);
    // Hits 500, 1,550, 2,600 and 3,650. An item with its header is somewhat longer than the step
    // of 1,050, so the position moves slowly towards the front of the items but still falls once
    // into the data of each of the four.
    for (std::size_t at = 500; at < 4000; at += 1050)
        bytes[at] ^= 1;
    writeFile(archive, bytes);
    EXPECT_TRUE(readAll(newContext()).empty());
    EXPECT_EQ(log->failures.size(), files.size());
    // The password was right, so the status has to speak of the data and not of a missing
    // password.
    EXPECT_EQ(log->failures["a"], ZuStatus::wrongCheckValue);
    // Fewer requests than damaged items: at least one of the four was reported without another
    // question.
    EXPECT_EQ(answers->requests.size(), 3U);
}

// Such a copy reads all the data before it writes any.
TEST_F(ZipTest, CopiesOutOfOlderEncryptionsCanBeCancelledFromTheStart)
{
    // Cancels at the very first report of progress, whatever it is about.
    class Impatient : public ExtractionLog {
        unsigned int progress(ZuArchiveRootFolder*, ZuArchiveItem*, ZU_PROGRESS, wchar_t const*, unsigned long long,
                              unsigned long long) override
        {
            return ZuStatus::cancelled;
        }
    };
    // Counts what was really delivered, not what was asked for, since a read near the end may
    // return less.
    struct Source : TestStream {
        using TestStream::TestStream;
        std::size_t bytesRead = 0;
        unsigned int read(void* buffer, unsigned int size) override
        {
            unsigned int const count = TestStream::read(buffer, size);
            bytesRead += count;
            return count;
        }
    };

    constexpr std::size_t size = 3'000'000;
    // Stored and not compressed, so that the item takes up at least its 3,000,000 bytes in the
    // archive and the count below can be compared with this size.
    write(nullptr, {{"a", incompressible(size)}}, itemOptions(ZU_METHOD_STORE, ZU_ENCRYPT_TRADITIONAL));
    // Works on a copy of the archive in memory, which lets the path be changed to that of the new
    // archive below.
    ZuPtr<Source> const source = makeObject<Source>(readFile(archive));
    ZuPtr<ZuExtractArchive> const reader = zuOpenArchiveStream(session, newContext(), source, ZU_ARCHIVE_ZIP, nullptr);
    ZuPtr<ZuArchiveContext> const context = newContext();
    context->addProgressListener(makeObject<Impatient>());
    ZuPtr<ZuItemOptions> const options = itemOptions();
    options->setOptionFlags(ZuItemOption::compressCopies);
    archive = folder / "copy.zip";
    ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context);
    // The cancellation has to arrive in this call already and not wait until the archive is saved.
    EXPECT_THROW(
        writer->addExistingItem(context, reader, reader->getItem(0, ZuItemFlag::any), nullptr, nullptr, options),
        ZuException);
    // The count includes what was read to open the archive. Staying below the size of the item
    // proves that the copy stopped before it had gone through the data.
    EXPECT_LT(source->bytesRead, size);
}

// Each entry opens for those whom it was meant for, also when others came before with the same demands.
TEST_F(ZipTest, ItemsAreEncryptedForTheirOwnRecipients)
{
    ::setenv("XDG_DATA_HOME", folder.path().c_str(), 1);
    session->setKeyPasswordListener(makeObject<PasswordAnswers>(std::vector<std::string>{password}));
    TestCertificate const me = makeCertificate({.subject = {{NID_commonName, "me"}}, .serial = 1});
    TestCertificate const other = makeCertificate({.subject = {{NID_commonName, "other"}}, .serial = 2});
    // Only the first certificate gets into the store of own keys, with what is needed to decrypt.
    // The recipient lists take the certificates without it, and nothing here can open what is
    // meant for the other one.
    zuCreateCertificateStore(session, ZuStoreType::ownKeys, nullptr)->add(me.object(true), 6, nullptr);

    // Nobody to ask, and somebody who names neither a password nor anybody else.
    for (ZuPtr<ZuArchiveContext> const& context : {zuCreateArchiveContext(session), newContext({})}) {
        ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context);
        // The order matters. The second entry differs from the first in nothing but its recipient,
        // so a key reused because of equal options would show. The third goes back to the first
        // recipient after the change.
        for (auto const& [name, recipient] : {std::pair("mine", &me), {"not mine", &other}, {"mine, too", &me}}) {
            // A new list for every entry, so that no recipient of an earlier one remains in it.
            ZuPtr<ZuCertificateStore> const recipients =
                zuCreateCertificateStore(session, ZuStoreType::memory, nullptr);
            recipients->add(recipient->object(), 6, nullptr);
            ZuPtr<ZuItemOptions> const options = itemOptions(
                ZU_METHOD_DEFLATE, ZU_ENCRYPT_AES_256, ZuEncryptFlag::certificates | ZuEncryptFlag::simplePadding);
            options->setRecipientList(recipients);
            add(context, writer, wideFromNative(name), name, options);
        }
        ASSERT_TRUE(writer->saveFile(context, 0));
        // Each entry has its name as its content. Reading happens without anybody to ask, so the
        // two entries can have been opened by the stored key alone.
        EXPECT_EQ(readAll(zuCreateArchiveContext(session)), (Files{{"mine", "mine"}, {"mine, too", "mine, too"}}));
        EXPECT_EQ(log->failures, (std::map<std::string, unsigned int>{{"not mine", ZuStatus::certificateNeeded}}));
    }
}

// Goes through the two ways one after the other. The key is not in the store at first, so the
// password has to do the work; later the contexts have no password, so the key has to. The same is
// then repeated with an encrypted directory.
TEST_F(ZipTest, EitherTheKeyOrThePasswordOpensAnItem)
{
    ::setenv("XDG_DATA_HOME", folder.path().c_str(), 1);
    session->setKeyPasswordListener(makeObject<PasswordAnswers>(std::vector<std::string>{password}));
    TestCertificate const me = makeCertificate({.subject = {{NID_commonName, "me"}}});
    ZuPtr<ZuArchiveContext> const context = newContext();
    // Belongs to the context made just before, and has to be set before the first item is added.
    // The items bring no recipients with them, so the listener supplies them together with the
    // password.
    answers->recipients = zuCreateCertificateStore(session, ZuStoreType::memory, nullptr);
    answers->recipients->add(me.object(), 6, nullptr);
    ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context);
    constexpr unsigned int either =
        ZuEncryptFlag::password | ZuEncryptFlag::certificates | ZuEncryptFlag::simplePadding;
    Files const files = {{"a", "content"}, {"b", "more"}};
    for (auto const& [name, content] : files)
        add(context, writer, wideFromNative(name), content, itemOptions(ZU_METHOD_DEFLATE, ZU_ENCRYPT_AES_256, either));
    ASSERT_TRUE(writer->saveFile(context, 0));

    // The first item uses up both answers, the wrong one and the right one. The second item must
    // take the known password, which leaves two requests for two items.
    EXPECT_EQ(difference(readAll(newContext({"wrong", password})), files), "");
    // Once it is known, nobody asks for it again.
    EXPECT_EQ(answers->requests.size(), 2U);
    EXPECT_TRUE(readAll(newContext({"wrong"})).empty());
    // With neither of the two at hand, the status names both ways and not just the password.
    EXPECT_EQ(log->failures["a"], ZuStatus::passwordOrCertificateNeeded);
    // From here on the key is available, and the same archive opens with an empty list of
    // passwords.
    zuCreateCertificateStore(session, ZuStoreType::ownKeys, nullptr)->add(me.object(true), 6, nullptr);
    EXPECT_EQ(difference(readAll(newContext({})), files), "");
    // The key is tried before the listener is troubled, so there has been no request at all.
    EXPECT_TRUE(answers->requests.empty());

    // The directory, too.
    ZuPtr<ZuArchiveContext> const another = newContext();
    answers->recipients = zuCreateCertificateStore(session, ZuStoreType::memory, nullptr);
    answers->recipients->add(me.object(), 6, nullptr);
    ZuPtr<ZuArchiveOptions> const options = zuCreateArchiveOptions(ZU_ARCHIVE_ZIP);
    interfaceOf<ZuArchiveOptionsCD>(static_cast<ZuArchiveOptions*>(options))
        ->setEncryptMethod(ZU_ENCRYPT_AES_256, 256, either);
    ZuPtr<ZuCreateArchiveFile> const hidden = newArchive(another, options);
    // The items now have default options. What accepts either a password or a certificate is the
    // encryption set for the archive.
    for (auto const& [name, content] : files)
        add(another, hidden, wideFromNative(name), content, itemOptions());
    ASSERT_TRUE(hidden->saveFile(another, 0));
    EXPECT_EQ(difference(readAll(newContext({})), files), "");
    EXPECT_EQ(difference(readAll(newContext()), files), "");
}

// In one context the listener is asked once, and the answer holds for names as for data.
TEST_F(ZipTest, DirectoryIsEncryptedLikeEarlierItems)
{
    ::setenv("XDG_DATA_HOME", folder.path().c_str(), 1);
    session->setKeyPasswordListener(makeObject<PasswordAnswers>(std::vector<std::string>{password}));
    TestCertificate const me = makeCertificate({.subject = {{NID_commonName, "me"}}});
    zuCreateCertificateStore(session, ZuStoreType::ownKeys, nullptr)->add(me.object(true), 6, nullptr);
    constexpr unsigned int either =
        ZuEncryptFlag::password | ZuEncryptFlag::certificates | ZuEncryptFlag::simplePadding;
    ZuPtr<ZuArchiveContext> const context = newContext();
    // Later calls of newContext() replace the fixture's answers. The count at the end is about
    // this context, so its answers are kept here.
    ZuPtr<PasswordAnswers> const asked = answers;
    asked->recipients = zuCreateCertificateStore(session, ZuStoreType::memory, nullptr);
    asked->recipients->add(me.object(), 6, nullptr);
    ZuPtr<ZuArchiveOptions> const hidingNames = zuCreateArchiveOptions(ZU_ARCHIVE_ZIP);
    interfaceOf<ZuArchiveOptionsCD>(static_cast<ZuArchiveOptions*>(hidingNames))
        ->setEncryptMethod(ZU_ENCRYPT_AES_256, 256, either);
    // The first archive encrypts just its item, and that gives rise to the one question. The next
    // two also encrypt the directory and must manage with the answer already given. The plus signs
    // turn the smart pointers into plain ones, as the list needs a single type.
    for (ZuArchiveOptions* const options : {static_cast<ZuArchiveOptions*>(nullptr), +hidingNames, +hidingNames}) {
        ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context, options);
        // Stored, because compression alone could already hide the content from the search below.
        add(context, writer, L"secret name", "content", itemOptions(ZU_METHOD_STORE, ZU_ENCRYPT_AES_256, either));
        ASSERT_TRUE(writer->saveFile(context, 0));
        EXPECT_EQ(readFile(archive).find("content"), std::string::npos);
        // Checked in both directions: the name must be found while the directory is plain, and
        // must be gone once it is encrypted.
        EXPECT_EQ(readFile(archive).find("secret name") == std::string::npos, options != nullptr);
        // The first context has no password and depends on the key, so it fails if the recipients
        // got lost on the way to the item or the directory.
        for (ZuPtr<ZuArchiveContext> const& reading : {newContext({}), newContext()})
            EXPECT_EQ(difference(readAll(reading), {{"secret name", "content"}}), "");
        ZuPtr<ZuExtractArchiveFile> const reader =
            zuOpenArchiveFile(session, newContext(), wide(archive).c_str(), ZU_ARCHIVE_ZIP, nullptr);
        // The list belongs to the directory. An archive with encrypted items and a plain directory
        // has none.
        EXPECT_EQ(interfaceOf<ZuZipExtractArchive>(&*reader)->getRecipientList() != nullptr, options != nullptr);
    }
    // One request for three archives with three encrypted items and two encrypted directories.
    EXPECT_EQ(asked->requests.size(), 1U);
}

// Whoever could read the names before an archive was edited can do so afterwards, and everybody sees who that is.
TEST_F(ZipTest, RewrittenDirectoriesKeepTheirRecipients)
{
    ::setenv("XDG_DATA_HOME", folder.path().c_str(), 1);
    session->setKeyPasswordListener(makeObject<PasswordAnswers>(std::vector<std::string>{password}));
    TestCertificate const me = makeCertificate({.subject = {{NID_commonName, "me"}}, .serial = 1});
    TestCertificate const other = makeCertificate({.subject = {{NID_commonName, "other"}}, .serial = 2});
    zuCreateCertificateStore(session, ZuStoreType::ownKeys, nullptr)->add(me.object(true), 6, nullptr);
    ZuPtr<ZuArchiveContext> context = newContext();
    answers->recipients = zuCreateCertificateStore(session, ZuStoreType::memory, nullptr);
    for (TestCertificate const* const recipient : {&me, &other})
        answers->recipients->add(recipient->object(), 6, nullptr);
    ZuPtr<ZuArchiveOptions> const options = zuCreateArchiveOptions(ZU_ARCHIVE_ZIP);
    // Certificates without a password: if the recipients were dropped when the directory is
    // rewritten, nobody could open it any more.
    interfaceOf<ZuArchiveOptionsCD>(static_cast<ZuArchiveOptions*>(options))
        ->setEncryptMethod(ZU_ENCRYPT_AES_256, 256, ZuEncryptFlag::certificates | ZuEncryptFlag::simplePadding);
    ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context, options);
    add(context, writer, L"a", "content", itemOptions());
    ASSERT_TRUE(writer->saveFile(context, 0));

    // Lives longer than one turn, so that the second rename can work on the object that has just
    // saved the first.
    ZuPtr<ZuDelayArchive> edited;
    for (std::wstring const name : {L"b", L"c", L"d"}) {
        // After a save it goes on with what it has written.
        if (name != L"c") {
            // This context has no recipients to offer. Those of the rewritten directory can
            // therefore come just from the archive that is being edited.
            context = newContext({});
            edited = zuOpenDelayFile(session, context, wide(archive).c_str(), ZU_ARCHIVE_ZIP, nullptr);
        }
        ZuPtr<ZuCertificateStore> const recipients = interfaceOf<ZuZipExtractArchive>(&*edited)->getRecipientList();
        ASSERT_TRUE(recipients);
        std::set<std::string> names;
        ZuPtr<ZuObjectIterator<ZuPtr<ZuCertificate>>> const all = recipients->getIterator(0);
        // The iterator returns null after the last certificate, which ends the loop.
        while (ZuPtr<ZuCertificate> const recipient = all->next()) {
            ZuString recipientName;
            recipient->getText(recipientName, 0);
            names.insert(nativeFromWide(recipientName.view()));
        }
        // Asked before each change, so the second and third turn check the list left by the save
        // before, once in the same object and once after opening the file again.
        EXPECT_EQ(names, (std::set<std::string>{"me", "other"}));
        // The encrypted directory holds the name, so renaming the item makes it necessary to write
        // the directory again.
        edited->renameItem(context, edited->getItem(0, ZuItemFlag::file), nullptr, name.c_str());
        edited->save(context, nullptr, nullptr, nullptr, nullptr, ZU_SORT_NONE);
        EXPECT_EQ(difference(readAll(newContext({})), {{nativeFromWide(name), "content"}}), "");
    }
}

// A refusal counts for all files of a call, and is forgotten with it.
TEST_F(ZipTest, RefusedPassphraseIsNotAskedForAgain)
{
    ::setenv("XDG_DATA_HOME", folder.path().c_str(), 1);
    session->setKeyPasswordListener(makeObject<PasswordAnswers>(std::vector<std::string>{password}));
    TestCertificate const me = makeCertificate({.subject = {{NID_commonName, "me"}}});
    zuCreateCertificateStore(session, ZuStoreType::ownKeys, nullptr)->add(me.object(true), 6, nullptr);
    ZuPtr<ZuCertificateStore> const recipients = zuCreateCertificateStore(session, ZuStoreType::memory, nullptr);
    recipients->add(me.object(), 6, nullptr);
    ZuPtr<ZuItemOptions> const options =
        itemOptions(ZU_METHOD_DEFLATE, ZU_ENCRYPT_AES_256, ZuEncryptFlag::certificates | ZuEncryptFlag::simplePadding);
    options->setRecipientList(recipients);
    ZuPtr<ZuArchiveContext> context = zuCreateArchiveContext(session);
    ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context);
    // Three items for the same certificate, so that a question for each item would show as three
    // requests in one call.
    for (wchar_t const* const name : {L"a", L"b", L"c"})
        add(context, writer, name, "x", options);
    ASSERT_TRUE(writer->saveFile(context, 0));

    // Keys are locked when they come from the disk.
    ZuPtr<ZuSession> later = zuCreateSession(nullptr);
    ZuPtr<PasswordAnswers> const refusing = makeObject<PasswordAnswers>(std::vector<std::string>{});
    later->setKeyPasswordListener(refusing);
    // The fixture reads with its own session, so the new one takes that place. The old one stays
    // alive in the other variable until the test ends.
    std::swap(session, later);
    context = zuCreateArchiveContext(session);
    // Both calls share one context. Each has three items but adds a single request, so the count
    // is 1 and then 2: the refusal lasts for the call and is not kept in the context.
    for (std::size_t call = 1; call <= 2; ++call) {
        EXPECT_TRUE(readAll(context).empty());
        EXPECT_EQ(refusing->requests.size(), call);
    }
}

// Old archives have the next entry where the padding of an empty one should be.
TEST_F(ZipTest, EmptyItemsNeedNoPadding)
{
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context);
    ZuStat stat = fileStat(L"empty", 0);
    ZuPtr<ZuStream> out;
    // Begins and ends the item without writing anything, so nothing but what the encryption itself
    // adds lies between its header and the next one.
    writer->addItemBegin(context, stat, nullptr, out, itemOptions(ZU_METHOD_STORE, ZU_ENCRYPT_AES_256));
    writer->addItemEnd(context, true);
    add(context, writer, L"next", "x", itemOptions());
    ASSERT_TRUE(writer->saveFile(context, 0));
    std::string bytes = readFile(archive);
    // The search starts behind the signature of the first entry and so finds the header of the
    // second.
    std::size_t const next = bytes.find("PK\3\4", 4);
    ASSERT_NE(next, std::string::npos);
    // Puts the first 16 bytes of the next header where the block of padding was. The archive keeps
    // its length, so the positions in the directory stay right, but this block no longer decrypts
    // to valid padding.
    bytes.replace(next - 16, 16, bytes, next, 16);
    writeFile(archive, bytes);
    EXPECT_EQ(difference(readAll(newContext()), {{"empty", ""}, {"next", "x"}}), "");
}

// Other tools encrypt the nothing in them, and ask for its password for as long as it is there.
TEST_F(ZipTest, EmptyFilesForgetTheOldPassword)
{
    // Answers by purpose: the new password for what is written, the old one for what is read. It
    // answers the first attempt only, so a password that doesn't fit ends in a failure and not in
    // an endless repetition.
    struct NewPassword : ZuCounted<ZuPasswordListener> {
        void* getInterface(unsigned int id) override { return partOf<ZuPasswordListener>(this, id); }
        unsigned int onNeedPassword(ZuArchiveRootFolder*, ZuStat const&, unsigned int reason, unsigned int,
                                    unsigned int attempt, ZuBuffer& answer, ZuPtr<ZuCertificateStore>*) override
        {
            answer.assign((reason & forEncryption) ? "new" : "old", 3);
            return attempt == 0 ? given : none;
        }
    };

    Files const files = {{"empty", ""}, {"full", "text"}};
    // Needs zip and 7z on the machine. The empty file is named first in both archives.
    CommandResult const made = runCommand("cd '" + folder.path().native() +
                                          "'"
                                          " && : > empty && printf text > full && zip -qP old zip.zip empty full"
                                          " && 7z a -pold -mem=AES256 winzip.zip empty full");
    ASSERT_EQ(made.status, 0) << made.output;
    for (char const* const source : {"zip.zip", "winzip.zip"}) {
        for (unsigned short const how : {ZuItemOption::encryptCopies, ZuItemOption::compressCopies}) {
            for (ZU_ENCRYPT_METHOD const encryption : {ZU_ENCRYPT_NONE, ZU_ENCRYPT_TRADITIONAL, ZU_ENCRYPT_AES_256}) {
                SCOPED_TRACE(source + (", options " + std::to_string(how)) + ", encryption " +
                             std::to_string(encryption));
                // Reading and writing share this context, so its listener gets both kinds of
                // request and must not have the answer to one taken for the other.
                ZuPtr<ZuArchiveContext> const context = zuCreateArchiveContext(session);
                context->setPasswordListener(makeObject<NewPassword>());
                ZuPtr<ZuExtractArchiveFile> const reader =
                    zuOpenArchiveFile(session, context, wide(folder / source).c_str(), ZU_ARCHIVE_ZIP, nullptr);
                ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context);
                ZuPtr<ZuItemOptions> const options = itemOptions(ZU_METHOD_DEFLATE, encryption);
                options->setOptionFlags(how);
                for (unsigned int i = 0; i < files.size(); ++i)
                    writer->addExistingItem(context, reader, reader->getItem(i, ZuItemFlag::any), nullptr, nullptr,
                                            options);
                ASSERT_TRUE(writer->saveFile(context, 0));
                // A second opinion from another program: an empty item still encrypted with the
                // old password would make this test fail.
                CommandResult const test = runCommand("7z t -pnew '" + archive.native() + "'");
                EXPECT_EQ(test.status, 0) << test.output;
                // Offers nothing but the new password, for the empty file as for the full one.
                EXPECT_EQ(difference(readAll(newContext({"new"})), files), "");
            }
        }
    }
}

// Decrypted, a changed directory is still one: with another name here and another date there.
TEST_F(ZipTest, EncryptedDirectoryTellsItsDamage)
{
    ZuPtr<ZuArchiveContext> context = newContext();
    ZuPtr<ZuArchiveOptions> const options = zuCreateArchiveOptions(ZU_ARCHIVE_ZIP);
    interfaceOf<ZuArchiveOptionsCD>(static_cast<ZuArchiveOptions*>(options))
        ->setEncryptMethod(ZU_ENCRYPT_AES_256, 256, 1);
    ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context, options);
    // So long that many of the damaged bytes fall into the name. With one byte for each letter,
    // every third position hits it about 100 times.
    std::wstring const name(300, L'n');
    add(context, writer, name, "x", itemOptions());
    ASSERT_TRUE(writer->saveFile(context, 0));
    std::string const whole = readFile(archive);
    unsigned int listed = 0;
    for (std::size_t i = 0; i < whole.size(); i += 3) {
        SCOPED_TRACE(i);
        std::string damaged = whole;
        damaged[i] ^= 1;
        writeFile(archive, damaged);
        context = newContext();
        try {
            ZuPtr<ZuExtractArchiveFile> const reader =
                zuOpenArchiveFile(session, context, wide(archive).c_str(), ZU_ARCHIVE_ZIP, nullptr);
            ZuArchiveItem* const item = reader ? reader->getItem(0, ZuItemFlag::any) : nullptr;
            // Counts just the cases in which an item is listed under a changed name. A directory
            // that isn't opened, or one whose name is intact, says nothing about the matter.
            if (!item || item->getName() == name)
                continue;
            ++listed;
            // The changed directory may be shown, but the archive has to report that something was
            // wrong when it was loaded. Throwing while it is opened is just as good.
            EXPECT_NE(interfaceOf<ExtractArchive>(static_cast<ZuExtractArchive*>(reader))->getLoadStatus(), 0U);
        } catch (ZuException const&) {
        }
    }
    // Without this the test would also pass if every damaged archive were refused and the status
    // never looked at.
    EXPECT_GT(listed, 50U);
}

// The writer appends 38 bytes to the data, 32 of which are needed for SHA-256. The reader isn't
// told where the data ends, so it has to hold back the last 38 bytes it has seen until the stream
// is over. Lengths of 37, 38 and 39 lie around this limit, and 100,000 takes many reads.
TEST(TransformStreamWithHash, FindsTheCodeAtTheEndOfAnyStream)
{
    ZuPtr<ZuSession> const session = zuCreateSession(nullptr);
    for (std::size_t const size : {0, 1, 37, 38, 39, 100'000}) {
        SCOPED_TRACE(size);
        std::string const data(size, 'x');
        ZuPtr<TestStream> const stored = makeObject<TestStream>();
        ZuPtr<ZuStream> const writer = TransformStreamWithHash::create(true, zuCreateHash(session, ZU_HASH_SHA256),
                                                                       session, makeObject<Inversion>(), stored, 1000);
        writer->write(data.data(), data.size());
        writer->close();
        // Measured after closing, as the hash is complete only when no more data can follow.
        EXPECT_EQ(stored->data.size(), size + 38);
        // The intact stream comes first, because the damage done in the second turn is not undone.
        for (bool const whole : {true, false}) {
            // Writing, and later the first reading, leave the position at the end.
            stored->position = 0;
            if (!whole)
                stored->data[size / 2] ^= 1;
            // It doesn't say how long it is.
            ZuPtr<TransformStreamWithHash> const reader = TransformStreamWithHash::create(
                false, zuCreateHash(session, ZU_HASH_SHA256), session, makeObject<Inversion>(), stored, 1000);
            ZuPtr<TestStream> const read = makeObject<TestStream>();
            reader->copyTo(read, zuCopyAll, nullptr, nullptr);
            // For an empty stream the damage hits the appended bytes, so the data is still right
            // although the check has to fail.
            EXPECT_EQ(read->data == data, whole || size == 0);
            // Asked after the whole stream has been copied, since the code at its end can't be
            // compared earlier.
            EXPECT_EQ(reader->isValid(), whole);
        }
    }
}
