/*
 * Writes OpenPGP messages with the library and has gpg, and mostly the library too, read them
 * back, so that each side checks the other. The fixture builds the archive options, the recipient
 * stores and the archives; gpg then runs on the file left in the test's folder. Listeners shared
 * through the fixture supply passphrases and recipients and log what is said of signatures, so
 * their answers and logs have to be set before the step that uses them. Other tests provoke
 * refusals, full disks and broken-off writing, and check both the status and that no file stays
 * behind.
 */
#include "crypto/test_certificates.h"
#include "helpers/full_disk.h"
#include "helpers/hex.h"
#include "openpgp/message_fixture.h"

#include <Brimcore/archive/delay_archive.h>
#include <Brimcore/archive/options/item_options.h>
#include <Brimcore/crypto/certificate_functions.h>
#include <Brimcore/foundation/hash_stream.h>

#include <future>

namespace {

// Bits that can be combined: 3 asks for a passphrase and for keys. With 0, options() sets no
// encryption at all.
constexpr unsigned int passphraseWanted = 1, keysWanted = 2;

// The order of secret_keys.gpg.
enum Key { rsaKey, rsaSubkey, dsaKey, elgamalSubkey };

// Adds writing to the reading fixture. A message is described by options(), its recipients by
// user->recipients, and write() puts both to work on files in the test's folder.
class WrittenMessages : public PgpMessages {
protected:
    // Lies outside Key, whose values start at 0, so signer >= 0 is the same as "signed".
    static constexpr int unsignedMessage = -1;

    // The signature always uses SHA-256. The cipher matters only when secrets isn't 0, since
    // setEncryptMethod is skipped otherwise.
    ZuPtr<ZuArchiveOptions> options(unsigned int secrets, int signer = unsignedMessage, unsigned int flags = 0,
                                    ZU_ENCRYPT_METHOD cipher = ZU_ENCRYPT_AES_256)
    {
        ZuPtr<ZuArchiveOptions> const made = zuCreateArchiveOptions(ZU_ARCHIVE_OPENPGP);
        made->setFlags(flags);
        if (secrets != 0)
            interfaceOf<ZuArchiveOptionsCD>(+made)->setEncryptMethod(cipher, 0, secrets);
        if (signer != unsignedMessage)
            made->addSignature(keys[signer], ZU_HASH_SHA256, nullptr, 0);
        return made;
    }

    // Key values serve as indexes into keys, so the store keeps the order of members.
    // HoldWholeFolders and the roads test hand the result to user->recipients.
    ZuPtr<ZuCertificateStore> storeOf(std::vector<Key> const& members)
    {
        constexpr unsigned int anyCertificate = 32;
        ZuPtr<CertStoreCollection> const store = CertStoreCollection::create(session, anyCertificate);
        for (Key const member : members)
            store->add(keys[member], 0, nullptr);
        return store;
    }

    // The user types the passphrases that the options ask for.
    ZuPtr<ZuExtractArchiveFile> write(std::string const& name, std::vector<std::string> const& files,
                                      ZuArchiveOptions* archiveOptions, wchar_t const* comment = nullptr,
                                      ZU_ARCHIVE_TYPE type = ZU_ARCHIVE_OPENPGP)
    {
        // Options may be null here: CarryTheirComment writes that way. Names are relative to the
        // test's folder.
        ZuPtr<ZuCreateArchiveFile> const writer =
            zuCreateArchiveFile(session, context, pathOf(name).c_str(), type, nullptr, archiveOptions);
        writer->setComment(comment);
        // Recursion lets a caller name a folder, as HoldWholeFolders does with "in", and get the
        // files below it.
        for (std::string const& file : files)
            writer->addFile(context, pathOf(file).c_str(), nullptr, nullptr, nullptr, nullptr, ZuAddFlag::recurse);
        // The archive returned is already open for reading. Tests that only want the file drop it.
        return writer->saveFile(context, 0);
    }

    // Has to have the order of Key, which indexes it. This initialiser runs before any SetUp, so
    // it relies on the base class constructor having made the session.
    std::vector<ZuPtr<PGPCert>> const keys = keysOf(session, openPgpFile("secret_keys.gpg"));
};

// Each row is one way to write a message, and OpenInGpgAndHere runs every row with every text.
constexpr struct {
    char const* what;
    unsigned int secrets;
    // An index into Key, or -1 for no signature, the value of unsignedMessage.
    int signer;
    unsigned int flags;
} roads[] = {
    {"for a passphrase", passphraseWanted, -1, 0},
    {"plain", 0, -1, 0},
    {"as text", passphraseWanted, -1, ZuArchiveOption::armor},
    {"for keys", keysWanted, -1, 0},
    {"for both", passphraseWanted | keysWanted, -1, 0},
    {"signed with RSA", 0, rsaKey, 0},
    {"signed with DSA", 0, dsaKey, ZuArchiveOption::armor},
    {"signed for keys", keysWanted, rsaKey, ZuArchiveOption::armor},
};

// Each message is read twice, first by gpg and then by the library, and both must give back the
// exact text.
TEST_F(WrittenMessages, OpenInGpgAndHere)
{
    useKeys();
    // A long text, one with three kinds of line ends that must survive byte for byte, and an empty
    // one.
    std::string const texts[] = {numberedText(300'000), "Unix\nDOS\r\nMac\r", ""};
    for (std::string const& text : texts) {
        for (auto const& [what, secrets, signer, flags] : roads) {
            // Written afresh on each round, because the file is removed below before gpg runs.
            writeFile(folder / "notes.txt", text);
            user->answers.clear();
            if (secrets & passphraseWanted)
                user->answers = {passphrase};
            // A null store stands for no recipients. Otherwise the message goes to both encryption
            // subkeys, and either one can open it.
            user->recipients = secrets & keysWanted ? storeOf({rsaSubkey, elgamalSubkey}) : nullptr;
            keyUser->answers = {"secret"};
            write("message.gpg", {"notes.txt"}, options(secrets, signer, flags));

            // With the source gone, a notes.txt found later can only come from gpg.
            std::filesystem::remove(folder / "notes.txt");
            // Only a message with no keys is opened by the passphrase. For both, secrets is 3, so
            // gpg gets "secret" and goes by way of a key.
            std::string const password = secrets == passphraseWanted ? passphrase : "secret";
            // The embedded name decides where gpg writes, so reading notes.txt afterwards checks
            // the name in the message along with the content.
            CommandResult const opened = gpg("--status-fd 2 --use-embedded-filename message.gpg", password);
            EXPECT_EQ(opened.status, 0) << what << opened.output;
            EXPECT_TRUE(readFile(folder / "notes.txt") == text) << what << opened.output;
            // Compares two truths, so a signature reported for an unsigned message fails just as a
            // missing one does.
            EXPECT_EQ(opened.output.find("GOODSIG") != std::string::npos, signer >= 0) << what << opened.output;

            // Drops what writing may have logged, so that the comparison below sees only the
            // extraction.
            signatures->text.clear();
            user->answers.assign(2, passphrase);
            keyUser->answers = {"secret"};
            EXPECT_TRUE(extract("message.gpg") == (Files{{"notes.txt", text}})) << what;
            // Any signer other than rsaKey is taken for the DSA key's owner. A road with a third
            // signer needs a case of its own here.
            std::string const good = signer < 0         ? ""
                                     : signer == rsaKey ? "Rivest <rsa@example.org>: good. "
                                                        : "Elgamal <elg@example.org>: good. ";
            // One extract() leaves the verdict twice. For an unsigned message both halves are
            // empty, so the log must be empty too.
            EXPECT_EQ(signatures->text, good + good) << what;
        }
    }
}

TEST_F(WrittenMessages, TakeEachCipherThatOpenPgpHas)
{
    constexpr struct {
        ZU_ENCRYPT_METHOD cipher;
        // Null marks a cipher that writing has to refuse.
        char const* name;
    } ciphers[] = {{ZU_ENCRYPT_AES_128, "AES"},
                   {ZU_ENCRYPT_AES_192, "AES192"},
                   {ZU_ENCRYPT_CAST5, "CAST5"},
                   {ZU_ENCRYPT_3DES_168, "3DES"},
                   {ZU_ENCRYPT_DES, nullptr}};
    writeFile(folder / "notes.txt", "text");
    for (auto const& [cipher, name] : ciphers) {
        user->answers = {passphrase};
        unsigned int const status = statusOf(
            [&] { write("message.gpg", {"notes.txt"}, options(passphraseWanted, unsignedMessage, 0, cipher)); });
        // Success is expected exactly when there is a name: status 0 for CAST5, any other status
        // for DES.
        EXPECT_EQ(status == 0, name != nullptr) << cipher;
        if (!name)
            continue;
        std::string const said = gpg("--verbose -d message.gpg").output;
        // The words after the name matter: "AES encrypted data" isn't found in "AES192 encrypted
        // data", so the key lengths can't be mixed up.
        EXPECT_NE(said.find(name + std::string(" encrypted data")), said.npos) << said;
        EXPECT_NE(said.find("text"), said.npos) << said;
    }
}

// They may be for somebody else: nobody is asked for a passphrase to see what was written.
TEST_F(WrittenMessages, HoldWholeFolders)
{
    useKeys();
    Files const files = {{"in/a/one", numberedText(70'000)}, {"in/two", "2"}};
    std::filesystem::create_directories(folder / "in/a");
    for (auto const& [name, content] : files)
        writeFile(folder / name, content);
    user->recipients = storeOf({rsaSubkey});
    // A comment is given although the options have no armor flag. The message must still be
    // readable by gpg and by the library.
    ZuPtr<ZuExtractArchiveFile> const written =
        write("files.gpg", {"in"}, options(keysWanted), L"too late for armor", ZU_ARCHIVE_TAR_OPENPGP);
    ASSERT_TRUE(written);
    // The archive that write() returns can list its files without the private key; the key is
    // needed only for the content further down.
    EXPECT_EQ(keyUser->asked.size(), 0u);
    EXPECT_EQ(written->itemCount(ZuItemFlag::file, true), 2u);

    // Removes the sources, so that tar has to create the folder again.
    std::filesystem::remove_all(folder / "in");
    // The status of a pipe is that of its last command, tar. That gpg did its part shows in the
    // contents compared next.
    EXPECT_EQ(gpg("-o - -d files.gpg | tar x -C " + folder.path().native(), "secret").status, 0);
    for (auto const& [name, content] : files)
        EXPECT_TRUE(readFile(folder / name) == content) << name;

    keyUser->answers = {"secret"};
    ZuPtr<ZuStream> const text = zuCreateMemoryStream(nullptr, 100'000);
    EXPECT_EQ(written->extractToStream(context, written->findItem(L"in/a/one", ZuItemFlag::file), text,
                                       ZuExtractFlag::verify | 0x2),
              70'000u);
    EXPECT_TRUE(extract("files.gpg") == files);
}

// Checks whom a message is encrypted for by reading the key ids in its front packets. If somebody
// chosen can't be served, the whole message is refused instead of quietly leaving him out.
TEST_F(WrittenMessages, OpenForNobodyElse)
{
    // The item comes from memory and its ZuStat declares only a name, so no notes.txt is needed on
    // the disk.
    auto const writeText = [&](ZuArchiveOptions* wanted) {
        ZuPtr<ZuCreateArchiveFile> const writer =
            zuCreateArchiveFile(session, context, pathOf("message.gpg").c_str(), ZU_ARCHIVE_OPENPGP, nullptr, wanted);
        std::string text = "text";
        ZuStat stat(L"notes.txt", ZuStatField::name);
        writer->addItem(context, stat, nullptr, streamOver(text), nullptr);
        writer->save(context);
    };
    // Loads the key ring anew for each copy, because setting flags on keys[] itself would spoil
    // the later checks.
    auto const markedCopy = [&](unsigned int flag, Key key = rsaSubkey) {
        ZuPtr<PGPCert> const copy = keysOf(session, openPgpFile("secret_keys.gpg"))[key];
        copy->setTrustFlags(flag, 0);
        return copy;
    };
    constexpr unsigned int anyCertificate = 32;
    // Key ids of the packets in front of the encrypted data, or the status.
    auto const recipientsOf = [&](std::vector<ZuPtr<BaseCert>> const& members) {
        ZuPtr<CertStoreCollection> const store = CertStoreCollection::create(session, anyCertificate);
        for (BaseCert* const member : members)
            store->add(member, 0, nullptr);
        user->recipients = store;
        // Without this, a message from the call before would make the check for a leftover file
        // fail.
        std::filesystem::remove(folder / "message.gpg");
        std::vector<std::string> ids;
        // A refusal is returned as a list with the status as its only entry, so callers compare
        // ids and refusals in the same way.
        if (unsigned int const status = statusOf([&] { writeText(options(passphraseWanted | keysWanted)); })) {
            EXPECT_FALSE(std::filesystem::exists(folder / "message.gpg"));
            return std::vector{std::to_string(status)};
        }
        std::string message = readFile(folder / "message.gpg");
        unsigned int length = 0;
        ZuPtr<ZuStream> const stream = streamOver(message);
        // Reading the body takes the stream to the next packet header, and the first packet of
        // another kind ends the loop. In the body, one byte of version comes before the eight
        // bytes of the key id, hence substr(1, 8).
        for (bool definite; zuGetPGPPacketType(stream, false, length, definite) == PgpTag::publicKeySessionKey;)
            ids.push_back(readText(stream, length).substr(1, 8));
        return ids;
    };
    // The packet holds the id with its highest byte first, so the expected value is brought into
    // the same form.
    std::string const rsa = bigEndian(keys[rsaSubkey]->getKeyId(), 8);
    std::string const elgamal = bigEndian(keys[elgamalSubkey]->getKeyId(), 8);
    using Ids = std::vector<std::string>;
    Ids const nobody = {std::to_string(ZuStatus::missingObject)};
    // The DSA key can't encrypt, but its owner is served by the Elgamal subkey, so it is passed
    // over. Below, without that subkey, the same key makes the whole message fail.
    EXPECT_EQ(recipientsOf({keys[rsaSubkey], keys[elgamalSubkey], keys[dsaKey]}), (Ids{rsa, elgamal}));
    // The copy has the same key id as the first, and one packet for it is enough.
    EXPECT_EQ(recipientsOf({keys[rsaSubkey], markedCopy(0)}), Ids{rsa}) << "two names";
    EXPECT_EQ(recipientsOf({keys[dsaKey]}), nobody);
    // Each flag alone is enough for a refusal.
    for (unsigned int const flag : {PgpTrustFlag::revoked, PgpTrustFlag::badSignature, PgpTrustFlag::unbound})
        EXPECT_EQ(recipientsOf({markedCopy(flag)}), nobody) << flag;
    // The same key is there in a usable form too, so its owner loses nothing when the revoked copy
    // is passed over.
    EXPECT_EQ(recipientsOf({markedCopy(PgpTrustFlag::revoked), keys[rsaSubkey]}), Ids{rsa}) << "an old key";
    EXPECT_EQ(recipientsOf({keys[rsaSubkey], markedCopy(PgpTrustFlag::revoked, elgamalSubkey)}), nobody)
        << "one of two would lose it";
    EXPECT_EQ(recipientsOf({keys[rsaSubkey], keys[dsaKey]}), nobody) << "he only has a key to sign with";
    EXPECT_EQ(recipientsOf({}), nobody);
    // Adds an X.509 certificate with the given address to the RSA subkey. Whether it does harm
    // depends on whether an OpenPGP key covers that address.
    auto const withCertificateFor = [&](char const* address) {
        return recipientsOf(
            {keys[rsaSubkey], makeCertificate({.subject = {{NID_pkcs9_emailAddress, address}}}).object()});
    };
    EXPECT_EQ(withCertificateFor("somebody@example.org"), nobody) << "X.509";
    EXPECT_EQ(withCertificateFor("RSA@example.org"), Ids{rsa}) << "he has an OpenPGP key as well";
    user->recipients = nullptr;
    // There is a listener but no passphrase queued by this test, which counts as cancelling. With
    // no listener at all, the status below is a different one.
    EXPECT_EQ(statusOf([&] { writeText(options(passphraseWanted)); }), ZuStatus::cancelled);
    context->setPasswordListener(nullptr);
    EXPECT_EQ(statusOf([&] { writeText(options(passphraseWanted)); }), ZuStatus::missingObject);
}

// Who wants a signature gets one that others believe, or hears that there is none.
TEST_F(WrittenMessages, ArentSignedWithKeysThatMustNotSign)
{
    writeFile(folder / "notes.txt", "text");
    keyUser->answers = {"secret"};
    // Returns the log followed by the status, so "0" means written without a word of complaint.
    auto const written = [&](ZuCertificate* signer) {
        std::filesystem::remove(folder / "message.gpg");
        signatures->text.clear();
        ZuPtr<ZuArchiveOptions> const wanted = options(0);
        wanted->addSignature(signer, ZU_HASH_SHA256, nullptr, 0);
        unsigned int const status = statusOf([&] { write("message.gpg", {"notes.txt"}, wanted); });
        // A file must exist exactly when writing succeeded, which is why the old one is removed
        // first.
        EXPECT_EQ(std::filesystem::exists(folder / "message.gpg"), status == 0);
        return signatures->text + std::to_string(status);
    };
    std::string const refused = "not signed. " + std::to_string(ZuStatus::notSigned);
    // A fresh copy each time: flags and packets added to one key must not carry over to the next
    // case.
    auto const changedKey = [&] { return keysOf(session, openPgpFile("secret_keys.gpg"))[rsaKey]; };
    EXPECT_EQ(written(changedKey()), "0");
    ZuPtr<PGPCert> const revoked = changedKey();
    revoked->setTrustFlags(PgpTrustFlag::revoked, 0);
    EXPECT_EQ(written(revoked), refused);
    // The flags of a key to certify others with, and the end of one that was good for a minute.
    for (char const* const said : {"041301080003021b01", "04130108000605090000003c"}) {
        ZuPtr<PGPCert> const changed = changedKey();
        changed->addPacket(session, packetObject({PgpTag::signature, bytesOfHex(said)}), true);
        EXPECT_EQ(written(changed), refused) << said;
    }
    // Unlike the refusals above, this one is only logged: the status is 0 and the message is
    // there, unsigned.
    EXPECT_EQ(written(makeCertificate({.subject = {{NID_commonName, "alice"}}}).object(true)), "not signed. 0")
        << "X.509 certificates sign other archives";
}

// The end of each layer comes last of all, and is as easily lost as any other part.
TEST_F(WrittenMessages, FailWhenTheyDontFitOnTheDisk)
{
    // Must stay long enough for every message below to exceed 5000 bytes, or size - missing would
    // wrap round to a huge number and the disk would have room.
    writeFile(folder / "notes.txt", numberedText(100'000));
    for (ZU_ARCHIVE_TYPE const type : {ZU_ARCHIVE_OPENPGP, ZU_ARCHIVE_TAR_OPENPGP}) {
        for (unsigned int const flags : {0U, ZuArchiveOption::armor}) {
            for (unsigned int const secrets : {0U, passphraseWanted}) {
                // Queues the passphrase on every call, as the same lambda runs once with enough
                // room and then once for each shortage.
                auto const writeIt = [&] {
                    user->answers = {passphrase};
                    write("message.gpg", {"notes.txt"}, options(secrets, unsignedMessage, flags), nullptr, type);
                };
                // This run has room enough and only serves to learn the size.
                writeIt();
                auto const size = std::filesystem::file_size(folder / "message.gpg");
                // The time in the message makes a byte or two of difference when it is compressed.
                for (std::size_t const missing : {5, 10, 30, 50, 5000}) {
                    std::filesystem::remove(folder / "message.gpg");
                    // Lives until the end of the loop body, so each round sets its own limit. Five
                    // bytes short hits the very end of the message, 5000 a place well before it.
                    FullDisk const disk(size - missing);
                    EXPECT_NE(statusOf(writeIt), 0u) << type << ' ' << flags << ' ' << secrets << ' ' << missing;
                    EXPECT_FALSE(std::filesystem::exists(folder / "message.gpg"));
                }
            }
        }
    }
}

// Covers the ways in which writing ends early: an item given up, a key that stays locked, a source
// file that vanishes, and a stream in memory.
TEST_F(WrittenMessages, AreGivenUpWithoutTheirItem)
{
    writeFile(folder / "notes.txt", "text");
    ZuPtr<ZuCreateArchiveFile> const writer =
        zuCreateArchiveFile(session, context, pathOf("message.gpg").c_str(), ZU_ARCHIVE_OPENPGP, nullptr, nullptr);
    ZuStat stat(L"notes.txt", 0);
    ZuPtr<ZuStream> out;
    writer->addItemBegin(context, stat, nullptr, out, nullptr);
    out->write("te", 2);
    // False says that the item failed. That ends the whole archive: its file is gone, and the
    // writer takes neither another item nor save().
    writer->addItemEnd(context, false);
    EXPECT_FALSE(std::filesystem::exists(folder / "message.gpg"));
    EXPECT_EQ(statusOf([&] { writer->addItemBegin(context, stat, nullptr, out, nullptr); }), ZuStatus::notOpen);
    EXPECT_EQ(statusOf([&] { writer->save(context); }), ZuStatus::notOpen);

    // Nobody unlocks the signer's key, which shows only at the end.
    EXPECT_NE(statusOf([&] { write("message.gpg", {"notes.txt"}, options(0, rsaKey)); }), 0u);
    EXPECT_FALSE(std::filesystem::exists(folder / "message.gpg"));

    // An editable archive that is empty, or whose file is gone before it is saved.
    ZuPtr<ZuDelayArchive> const edited = zuOpenDelayFile(session, context, nullptr, ZU_ARCHIVE_OPENPGP, nullptr);
    auto const save = [&] {
        edited->save(context, pathOf("message.gpg").c_str(), nullptr, nullptr, nullptr, ZU_SORT_NONE);
    };
    EXPECT_EQ(statusOf(save), ZuStatus::emptyArchive);
    // Succeeds while the file exists; its absence is noticed only by save(), which has to read it.
    edited->addFile(context, pathOf("notes.txt").c_str(), nullptr, nullptr, nullptr, nullptr, 0);
    std::filesystem::remove(folder / "notes.txt");
    EXPECT_EQ(statusOf(save), ZuStatus::fileNotFound);
    EXPECT_FALSE(std::filesystem::exists(folder / "message.gpg"));

    // What goes elsewhere than into a file must not look whole, either.
    ZuPtr<ZuStream> const memory = zuCreateMemoryStream(nullptr, 1000);
    ZuPtr<ZuCreateArchive> const cut = zuCreateArchiveStream(session, context, memory, ZU_ARCHIVE_OPENPGP, nullptr);
    cut->addItemBegin(context, stat, nullptr, out, nullptr);
    out->write("te", 2);
    cut->abort(context);
    // Lets go of the item's stream before looking, so that anything written on its release would
    // show in the position too.
    out = nullptr;
    EXPECT_EQ(memory->tell(), 0u);
}

// save() has to end an item for which addItemEnd was never called.
TEST_F(WrittenMessages, EndTheItemThatIsStillOpen)
{
    ZuPtr<ZuCreateArchiveFile> const writer =
        zuCreateArchiveFile(session, context, pathOf("message.gpg").c_str(), ZU_ARCHIVE_OPENPGP, nullptr, nullptr);
    ZuStat stat(L"notes.txt", 0);
    ZuPtr<ZuStream> out, second;
    writer->addItemBegin(context, stat, nullptr, out, nullptr);
    out->write("te", 2);
    // A flush between the two writes must not break the item: gpg still has to read "text" as one
    // piece.
    out->flush();
    out->write("xt", 2);
    // A second item is refused while the first is open, but the first is not harmed and can still
    // be saved.
    EXPECT_EQ(statusOf([&] { writer->addItemBegin(context, stat, nullptr, second, nullptr); }),
              ZuStatus::invalidTarget);
    ZuPtr<ZuExtractArchive> const written = writer->save(context);
    EXPECT_EQ(written->getItem(0, ZuItemFlag::any)->getSize(), 4u);
    // The one item accounts for the whole file, packet headers included.
    EXPECT_EQ(written->getItem(0, ZuItemFlag::any)->getCompressSize(),
              std::filesystem::file_size(folder / "message.gpg"));
    EXPECT_EQ(gpg("-o - -d message.gpg").output, "text");
}

TEST_F(WrittenMessages, CarryTheirComment)
{
    std::wstring const letters(150, L'x');
    struct {
        // As given to setComment. Line ends and tabs turn into single spaces, and a line end at
        // the close is dropped.
        std::wstring comment;
        // A line holds up to 65 characters of comment, so 150 make 65 + 65 + 20. A break next to a
        // space puts the space on the following line, which is why "Comment:  y" has two: the
        // separator and one of the text.
        std::string lines;
        // The lines joined with nothing between them. This works because the space at a break is
        // kept; of 200 spaces in a row, one remains.
        std::wstring readBack;
    } const cases[] = {
        {L"a\r\nb\tc\nd\n", "Comment: a b c d\n", L"a b c d"},
        {letters,
         "Comment: " + std::string(65, 'x') + "\nComment: " + std::string(65, 'x') +
             "\nComment: " + std::string(20, 'x') + '\n',
         letters},
        {letters.substr(0, 64) + L" y", "Comment: " + std::string(64, 'x') + "\nComment:  y\n",
         letters.substr(0, 64) + L" y"},
        {L"caf\u00e9", "Comment: caf\xC3\xA9\n", L"caf\u00e9"},
        {L"a" + std::wstring(200, L' ') + L"b", "Comment: a\nComment:  b\n", L"a b"},
    };
    writeFile(folder / "notes.txt", "text");
    for (auto const& [comment, lines, readBack] : cases) {
        // No options are given, so it is the comment alone that makes the message armored text.
        write("letter.asc", {"notes.txt"}, nullptr, comment.c_str());
        std::string const start = "-----BEGIN PGP MESSAGE-----\nVersion: Zelmor Brimcore 10.0 (Mac)\n";
        // The extra line end demands the empty line that closes the headers, so a Comment line too
        // many fails as well.
        EXPECT_TRUE(readFile(folder / "letter.asc").starts_with(start + lines + '\n')) << lines;
        EXPECT_EQ(std::wstring(open("letter.asc")->getComment()), readBack);
        EXPECT_EQ(gpg("-o - -d letter.asc").output, "text");
    }
}

// What merely looks like text stays as it is. Said to be text, it gets the line ends of the reader's system.
TEST_F(WrittenMessages, AreTextOnlyWhenSomebodySaysSo)
{
    useKeys();
    keyUser->answers = {"secret"};
    writeFile(folder / "notes.txt", "one\r\ntwo\n");
    // The type belongs to the item, not to the archive, so it is passed with addFile below.
    ZuPtr<ZuItemOptions> const text = zuCreateItemOptions(ZU_ARCHIVE_OPENPGP);
    text->setContentType(ZU_CONTENT_TEXT);
    ZuPtr<ZuCreateArchiveFile> const writer = zuCreateArchiveFile(session, context, pathOf("text.gpg").c_str(),
                                                                  ZU_ARCHIVE_OPENPGP, nullptr, options(0, rsaKey));
    writer->addFile(context, pathOf("notes.txt").c_str(), nullptr, nullptr, text, nullptr, 0);
    writer->saveFile(context, 0);
    // The message is signed too, so this status also covers a signature made over the converted
    // text.
    EXPECT_EQ(gpg("-o text -d text.gpg").status, 0);
    EXPECT_EQ(readFile(folder / "text"), "one\ntwo\n");
    EXPECT_NE(gpg("--list-packets text.gpg").output.find("mode t"), std::string::npos);
    // Both lines end in CRLF here: "two", which had a bare line feed, has gained a carriage
    // return.
    EXPECT_EQ(extract("text.gpg"), (Files{{"notes.txt", "one\r\ntwo\r\n"}}));
}

// Keeps no state, so all threads can ask it at once without a lock.
class AlwaysSecret : public ZuCounted<ZuPasswordListener> {
public:
    void* getInterface(unsigned int) override { return nullptr; }
    unsigned int onNeedPassword(ZuArchiveRootFolder*, ZuStat const&, unsigned int, unsigned int, unsigned int,
                                ZuBuffer& password, ZuPtr<ZuCertificateStore>*) override
    {
        password.assign("secret", 6);
        return given;
    }
};

// Key rings as gpg exports them are all that a session needs.
TEST_F(WrittenMessages, FindTheSessionsKeysInAllThreads)
{
    using namespace ZuSubjectSearch;
    constexpr unsigned int ownKeys = 0xF0001, addressBook = 0xF0002, anyCertificate = 32;
    constexpr int threads = 4;

    useKeys();
    // Changes the environment of the whole process, so it is done before any thread starts.
    setenv("XDG_DATA_HOME", folder.path().c_str(), 1);
    ASSERT_EQ(gpg("-o public --export").status, 0);
    ASSERT_EQ(gpg("-o secret --export-secret-keys", "secret").status, 0);
    writeFile(folder / "notes.txt", numberedText(100'000));
    // The one object that the threads share. Its key rings and its listener are set before the
    // first thread runs.
    ZuPtr<ZuSession> const shared = zuCreateSession(L"");
    shared->setPath(pathOf("secret").c_str(), ZuSession::secretKeyRing);
    shared->setPath(pathOf("public").c_str(), ZuSession::publicKeyRing);
    shared->setKeyPasswordListener(makeObject<AlwaysSecret>());

    // One thread's work: find the keys by address, write, read back. Context, listeners and
    // options are made here for each call, so only the session and the source file are shared.
    auto const exchange = [&](std::string const& name) {
        ZuPtr<ZuArchiveContext> const own = zuCreateArchiveContext(shared);
        ZuPtr<Passphrases> const recipients = makeObject<Passphrases>();
        ZuPtr<CertStoreCollection> const chosen = CertStoreCollection::create(shared, anyCertificate);
        // The purpose is part of the search, so the address yields a key that can encrypt; the
        // signer below is found in the same way with toSign.
        chosen->add(zuCreateCertificateStore(shared, addressBook, nullptr)
                        ->findBySubject(L"elg@example.org", email | toEncrypt),
                    0, nullptr);
        recipients->recipients = chosen;
        ZuPtr<SignatureLog> const said = makeObject<SignatureLog>();
        own->setPasswordListener(recipients);
        own->addProgressListener(said);
        ZuPtr<ZuArchiveOptions> const wanted = options(keysWanted);
        wanted->addSignature(
            zuCreateCertificateStore(shared, ownKeys, nullptr)->findBySubject(L"rsa@example.org", email | toSign),
            ZU_HASH_SHA256, nullptr, 0);
        ZuPtr<ZuCreateArchiveFile> const writer =
            zuCreateArchiveFile(shared, own, pathOf(name).c_str(), ZU_ARCHIVE_OPENPGP, nullptr, wanted);
        writer->addFile(own, pathOf("notes.txt").c_str(), nullptr, nullptr, nullptr, nullptr, 0);
        writer->saveFile(own, 0);
        ZuPtr<ZuExtractArchiveFile> const reader =
            zuOpenArchiveFile(shared, own, pathOf(name).c_str(), ZU_ARCHIVE_OPENPGP, nullptr);
        return said->text + std::to_string(reader->getItem(0, ZuItemFlag::any)->getSize());
    };
    std::vector<std::future<std::string>> results;
    // The launch policy forces real threads; by default the calls might run one after the other
    // inside get(). Each one writes a file of its own, from 0.gpg to 3.gpg.
    for (int i = 0; i < threads; ++i)
        results.push_back(std::async(std::launch::async, exchange, std::to_string(i) + ".gpg"));
    for (int i = 0; i < threads; ++i) {
        // get() also rethrows what a thread threw, so a failure there shows up in this test.
        EXPECT_EQ(results[i].get(), "Rivest <rsa@example.org>: good. 100000");
        CommandResult const opened = gpg("--status-fd 2 -o out -d " + std::to_string(i) + ".gpg", "secret");
        EXPECT_NE(opened.output.find("GOODSIG"), std::string::npos) << opened.output;
    }
}

// The primary key lies in a safe, as gpg advises: a subkey signs.
TEST_F(WrittenMessages, AreSignedByTheKeyThatIsThere)
{
    constexpr unsigned int ownKeys = 0xF0001;
    ASSERT_EQ(gpg("--quick-gen-key 'Ann <ann@example.org>' rsa1024 cert,sign 0").status, 0);
    std::string const listed = gpg("--list-keys --with-colons").output;
    std::string const before = "fpr:::::::::";
    // gpg lists a primary key before its subkeys, so the first fpr record is the primary key's.
    // Its fingerprint has 40 hex digits.
    std::string const fingerprint = listed.substr(listed.find(before) + before.size(), 40);
    ASSERT_EQ(gpg("--quick-add-key " + fingerprint + " rsa1024 sign 1y").status, 0);
    // This export leaves out the secret part of the primary key, so the new subkey is the only one
    // able to sign.
    ASSERT_EQ(gpg("-o secret --export-secret-subkeys").status, 0);
    session->setPath(pathOf("secret").c_str(), ZuSession::secretKeyRing);
    // The key made here opens with this passphrase, not with the "secret" of the fixture's key
    // ring.
    keyUser->answers = {passphrase};
    writeFile(folder / "notes.txt", "text");
    ZuPtr<ZuArchiveOptions> const wanted = options(0);
    wanted->addSignature(zuCreateCertificateStore(session, ownKeys, nullptr)
                             ->findBySubject(L"ann@example.org", ZuSubjectSearch::email | ZuSubjectSearch::toSign),
                         ZU_HASH_SHA256, nullptr, 0);
    ASSERT_EQ(statusOf([&] { write("message.gpg", {"notes.txt"}, wanted); }), 0u);
    EXPECT_NE(gpg("--status-fd 2 -o - -d message.gpg").output.find("GOODSIG"), std::string::npos);
}

// Whoever changes a file in an encrypted message doesn't mean to publish the others.
TEST_F(WrittenMessages, StayEncryptedWhenTheyAreChanged)
{
    writeFile(folder / "notes.txt", "text");
    writeFile(folder / "more.txt", "more");
    ASSERT_EQ(gpg("-c -o notes.gpg notes.txt").status, 0);
    // In the order in which they are asked for: the old passphrase, the new one for the result,
    // and the old one again.
    user->answers = {passphrase, "new", passphrase};
    ZuPtr<ZuDelayArchive> const edited =
        zuOpenDelayFile(session, context, pathOf("notes.gpg").c_str(), ZU_ARCHIVE_OPENPGP, nullptr);
    edited->addFile(context, pathOf("more.txt").c_str(), nullptr, nullptr, nullptr, nullptr, 0);
    // No path means saving over notes.gpg, the file that was opened.
    edited->save(context, nullptr, nullptr, nullptr, nullptr, ZU_SORT_NONE);
    EXPECT_EQ(user->asked, 3u);
    EXPECT_EQ(edited->itemCount(ZuItemFlag::file, true), 2u);
    // gpg is not told "new" here, and the old passphrase must no longer open the file.
    EXPECT_NE(gpg("-o - -d notes.gpg").status, 0);
    // With a second file the message has become a tar archive, listed in the order in which the
    // files were added.
    EXPECT_EQ(gpg("-o - -d notes.gpg | tar t", "new").output, "notes.txt\nmore.txt\n");
    // After saving, edited reads from the new file, so the new passphrase is the one that counts.
    user->answers = {"new"};
    ZuArchiveItem* const more = edited->findItem(L"more.txt", ZuItemFlag::file);
    EXPECT_EQ(readText(edited->extractStream(context, more, ZuExtractFlag::verify), 100), "more");
}

} // namespace
