/*
 * Opens whole messages, either made by gpg on the spot or put together from packets, and compares
 * contents, names, comments, statuses and verdicts on signatures. The tests share a folder for the
 * files, a session and a context. The answers of user open messages with a passphrase, those of
 * keyUser open secret keys, and both are used up in their order, so loops refill them. The
 * verdicts gather in signatures->text while a message is opened or extracted, and have to be
 * cleared before the next one. Opening and extracting decrypt separately, so a message with a
 * passphrase may need two answers.
 */
#include "openpgp/keys/string_to_key.h"
#include "openpgp/packets/cfb_transform.h"
#include "openpgp/reader/message_reader.h"

#include "helpers/full_disk.h"
#include "helpers/hex.h"
#include "openpgp/message_fixture.h"

#include <Brimcore/archive/archive_detection.h>
#include <Brimcore/foundation/file_system.h>
#include <Brimcore/openpgp/key_ring.h>

#include <thread>

namespace {

// Options for gpg as a shell takes them, hence the quotes around the comment. They vary one thing
// at a time where possible: cipher, the way from passphrase to key, compression, armor. Those with
// --store aren't encrypted at all.
constexpr char const* passphraseCases[] = {
    "-c",
    "-c --cipher-algo 3DES",
    "-c --cipher-algo CAST5",
    "-c --cipher-algo AES",
    "-c --cipher-algo AES192 --s2k-digest-algo SHA1",
    "-c --cipher-algo AES256 --s2k-digest-algo SHA512 --s2k-mode 1",
    "-c --s2k-mode 0 --s2k-digest-algo MD5",
    "-c --compress-algo none",
    "-c --compress-algo zip",
    "-c --compress-algo zlib",
    "-c --compress-algo bzip2",
    "-c --armor --comment 'for a friend'",
    "-c --rfc2440",
    "--store --compress-algo zip",
    "--store --compress-algo bzip2",
    "--store --armor",
};

TEST_F(PgpMessages, OpenWhateverGpgWrites)
{
    // Nothing, less than a cipher's block, and far more than a single piece of a stream.
    for (std::size_t const size : {0, 5, 300'000}) {
        std::string const text = numberedText(size);
        writeFile(folder / "notes.txt", text);
        for (char const* const arguments : passphraseCases) {
            ASSERT_EQ(gpg(std::string(arguments) + " -o message.gpg notes.txt").status, 0) << arguments;
            // One answer for opening and one for extracting. With --store nobody asks, and the
            // next round replaces what is left.
            user->answers = {passphrase, passphrase};
            // The comparison stands inside EXPECT_TRUE because EXPECT_EQ would print both texts
            // when they differ, up to 300,000 bytes each.
            EXPECT_TRUE(extract("message.gpg") == (Files{{"notes.txt", text}})) << arguments << ", " << size;
        }
    }
    // Its length isn't known in advance.
    std::string const text = numberedText(300'000);
    writeFile(folder / "notes.txt", text);
    // Standard input gives gpg no file name either, so the name expected below is that of the
    // message without .gpg.
    ASSERT_EQ(gpg("-c --compress-algo none -o letter.txt.gpg < notes.txt").status, 0);
    user->answers = {passphrase, passphrase};
    EXPECT_TRUE(extract("letter.txt.gpg") == (Files{{"letter.txt", text}}));
}

TEST_F(PgpMessages, OpenAsTheArchivesThatTheyHold)
{
    // The tar has to vanish from the result: expected are the files in it, with their paths, and
    // no files.tar.
    Files const files = {{"a/one", numberedText(70'000)}, {"two", "2"}};
    std::filesystem::create_directory(folder / "a");
    for (auto const& [name, content] : files)
        writeFile(folder / name, content);
    ASSERT_EQ(runCommand("cd " + folder.path().native() + " && tar cf files.tar a two").status, 0);
    writeFile(folder / "notes.txt", "text");
    for (char const* const arguments : {"-c", "--store", "-c --compress-algo none", "-c --armor"}) {
        ASSERT_EQ(gpg(std::string(arguments) + " -o files.gpg files.tar").status, 0);
        ASSERT_EQ(gpg(std::string(arguments) + " -o notes.gpg notes.txt").status, 0);
        for (unsigned int const flags : {0U, ZuArchiveOption::sequential}) {
            // Twice as many answers as for the plain text below, since the archive inside has to
            // be read as well. Here too assign drops what an earlier round left over.
            user->answers.assign(4, passphrase);
            EXPECT_TRUE(extract("files.gpg", flags) == files) << arguments << ", " << flags;
            user->answers.assign(2, passphrase);
            EXPECT_EQ(extract("notes.gpg", flags), (Files{{"notes.txt", "text"}})) << arguments << ", " << flags;
        }
    }
}

TEST_F(PgpMessages, AreReadByManyThreadsAtOnce)
{
    constexpr int threads = 4, rounds = 1000;

    // File 0 is full of a, file 1 of b and so on, so that a block which one thread got from
    // another's reading shows at once.
    for (int i = 0; i < threads; ++i)
        writeFile(folder / std::to_string(i), std::string(1000, static_cast<char>('a' + i)));
    ASSERT_EQ(runCommand("cd " + folder.path().native() + " && tar cf files.tar 0 1 2 3").status, 0);
    // Without encryption nobody has to answer, and the threads share nothing but the message and
    // the session.
    ASSERT_EQ(gpg("--store --armor --comment 'for everybody who reads it' -o files.gpg files.tar").status, 0);
    ZuPtr<ZuExtractArchiveFile> const message = open("files.gpg");
    std::atomic<int> right = 0;
    auto const read = [&](int i) {
        // The message is shared, but each thread brings a context of its own and locks the message
        // with it for a stream of its own. The same context has to go into the calls that follow
        // and into unlock.
        ZuPtr<ZuArchiveContext> const own = zuCreateArchiveContext(session);
        // A failure here leaves just this lambda. The test still notices, because the rounds of
        // this thread are then missing from the sum.
        ASSERT_TRUE(message->lock(own, ZU_LOCK_OWN_STREAM));
        ZuArchiveItem* const item = message->findItem(std::to_wstring(i).c_str(), ZuItemFlag::file);
        for (int round = 0; round < rounds; ++round) {
            ZuPtr<ZuStream> const text = zuCreateMemoryStream(nullptr, 2000);
            message->extractToStream(own, item, text, ZuExtractFlag::verify | 0x2);
            // Writing has left the position behind the text, where there would be nothing to read.
            text->seek(0, ZU_SEEK_BEGIN);
            // Adds 1 for a right text and 0 for a wrong one; the counter is atomic because four
            // threads add to it. In the end it has to be 4 * 1000 = 4000.
            right += readText(text, 1000) == std::string(1000, static_cast<char>('a' + i));
        }
        message->unlock(own, ZU_LOCK_OWN_STREAM);
    };
    {
        // At the end of the block the vector destroys its threads, and a jthread joins then.
        // Without the block the sum would be compared while they still count.
        std::vector<std::jthread> readers;
        for (int i = 0; i < threads; ++i)
            readers.emplace_back(read, i);
    }
    EXPECT_EQ(right, threads * rounds);
}

// What gpg says of the same messages, with the keys that both have.
constexpr struct {
    char const* what;
    char const* arguments;
    // The verdicts of one message in a row, each sentence with a blank behind it. With two signers
    // their order counts too. A hash that can't be calculated gives an unknown signer without good
    // or bad, although the key is there.
    char const* said;
} signatureCases[] = {
    {"one signer", "-s -u rsa", "Rivest <rsa@example.org>: good. "},
    {"compressed and encrypted", "-s -e -u rsa -r elg", "Rivest <rsa@example.org>: good. "},
    {"encrypted for an RSA key", "-s -e -u elg -r rsa", "Elgamal <elg@example.org>: good. "},
    {"two signers", "-s -u rsa -u elg", "Rivest <rsa@example.org>: good. Elgamal <elg@example.org>: good. "},
    {"two kinds of hashes", "-s -u rsa -u elg --personal-digest-preferences SHA512",
     "Rivest <rsa@example.org>: good. Elgamal <elg@example.org>: good. "},
    {"text", "-s --textmode -u rsa", "Rivest <rsa@example.org>: good. "},
    {"a hash that is unknown here", "-s -u rsa --digest-algo RIPEMD160", "unknown signer. "},
};

TEST_F(PgpMessages, TellWhoSignedThem)
{
    useKeys();
    // Both kinds of line ends, an empty line, blanks at the start and end and no last line end: a
    // signature over text hashes its line ends in one form, whichever the file has, so a slip
    // there would make it bad.
    std::string const text = "first line\nsecond line\r\n\n  last line ";
    writeFile(folder / "notes.txt", text);
    for (auto const& [what, arguments, said] : signatureCases) {
        // The passphrase of the secret keys, which gpg needs to sign.
        CommandResult const made = gpg(std::string(arguments) + " -o notes.txt.gpg notes.txt", "secret");
        ASSERT_EQ(made.status, 0) << made.output;
        signatures->text.clear();
        keyUser->answers = {"secret", "secret"};
        ZuPtr<ZuExtractArchiveFile> const message = open("notes.txt.gpg");
        // Nothing has been extracted yet: the verdict has to be there once the message is open.
        EXPECT_EQ(signatures->text, said) << what;
    }
}

// The verdicts of gpg, each with ours.
TEST_F(PgpMessages, JudgeSignaturesAsGpgDoes)
{
    writeFile(folder / "notes.txt", "text");
    ASSERT_EQ(gpg("--quick-gen-key revoked rsa1024 sign").status, 0);
    // This has to come before the import of the revocation, after which gpg would refuse to sign
    // with the key.
    ASSERT_EQ(gpg("-z 0 -u revoked -o revoked.gpg -s notes.txt").status, 0);
    // A colon guards the certificate against mishaps.
    ASSERT_EQ(runCommand("sed -i 's/^:-/-/' " + home() + "/openpgp-revocs.d/*.rev").status, 0);
    ASSERT_EQ(gpg("--import gpg/openpgp-revocs.d/*.rev").status, 0);
    // Signatures and keys that last two days from the start of 2020 have run out by now, without
    // any waiting.
    std::string const then = "--faked-system-time 20200101T000000 ";
    ASSERT_EQ(gpg(then + "--quick-gen-key expired rsa1024 sign 2d").status, 0);
    ASSERT_EQ(gpg(then + "-z 0 -u expired -o expired.gpg -s notes.txt").status, 0);
    // This key is made in 2020 as well, since the signature that follows is dated then and mustn't
    // be older than its key. It doesn't run out: in outdated.gpg just the signature does.
    ASSERT_EQ(gpg(then + "--quick-gen-key valid rsa1024 sign 0").status, 0);
    ASSERT_EQ(gpg(then + "--default-sig-expire 2d -z 0 -u valid -o outdated.gpg -s notes.txt").status, 0);
    ASSERT_EQ(gpg("-z 0 -u valid -o valid.gpg -s notes.txt").status, 0);
    std::string changed = readFile(folder / "valid.gpg");
    // With -z 0 the text stands readable in the message. The new word is as long as the old one,
    // so the packet lengths still hold and nothing but the hash can give the change away.
    changed.replace(changed.rfind("text"), 4, "next");
    writeFile(folder / "changed.gpg", changed);

    // The export comes after the last change to the keys, so that the ring holds the revocation
    // and the dates of expiry.
    ASSERT_EQ(gpg("-o ring --export").status, 0);
    std::vector<ZuPtr<BaseCert>> ring;
    zuLoadKeyRing(ring, session, pathOf("ring").c_str(), 0);
    std::vector<ZuPtr<PGPCert>> keys;
    for (BaseCert* const key : ring)
        keys.emplace_back(interfaceOf<PGPCert>(key));
    setKeys(keys);
    constexpr struct {
        char const* message;
        char const* ofGpg;
        // Where gpg has three words, an expired signature, an expired key and a revoked one share
        // a verdict here: faulty key, good. For a changed text no signer is named, even though the
        // key is in the ring.
        char const* said;
    } cases[] = {
        {"valid.gpg", "GOODSIG", "valid: good. "},
        {"changed.gpg", "BADSIG", "unknown signer. bad. "},
        {"outdated.gpg", "EXPSIG", "valid: faulty key, good. "},
        {"expired.gpg", "EXPKEYSIG", "expired: faulty key, good. "},
        {"revoked.gpg", "REVKEYSIG", "revoked: faulty key, good. "},
    };
    for (auto const& [message, ofGpg, said] : cases) {
        // The status lines go to the error output and are caught with it. The exit status of gpg
        // isn't looked at, because a bad signature makes it fail.
        std::string const output = gpg(std::string("--status-fd 2 -o - -d ") + message).output;
        EXPECT_NE(output.find(ofGpg), output.npos) << output;
        signatures->text.clear();
        open(message);
        EXPECT_EQ(signatures->text, said) << message;
    }
    // Without keys nothing can be judged: the signer is unknown, and no good or bad follows as it
    // does for the changed text.
    setKeys({});
    signatures->text.clear();
    open("valid.gpg");
    EXPECT_EQ(signatures->text, "unknown signer. ");
}

// Whatever a host does with the report: the message can be read.
class FailingLog : public SignatureLog {
public:
    // What the next report on a signature throws; the test sets it before each opening.
    unsigned int status = 0;

    unsigned int progressEnd(ZuArchiveRootFolder*, ZuArchiveItem*, ZU_PROGRESS kind, wchar_t const*,
                             unsigned int) override
    {
        // Other kinds of progress get 0 and go on, so the failure falls on the report alone.
        if (kind == ZU_PROGRESS_SIGNATURE)
            throw ZuException(status);
        return 0;
    }
};

TEST_F(PgpMessages, OpenThoughTheReportOnTheirSignatureFails)
{
    useKeys();
    writeFile(folder / "notes.txt", "text");
    ASSERT_EQ(gpg("-s -u rsa -o notes.gpg notes.txt", "secret").status, 0);
    ZuPtr<FailingLog> const log = makeObject<FailingLog>();
    context->addProgressListener(log);
    for (bool const isKnown : {true, false}) {
        // A status of the host's own, 1000, is swallowed and the message opens; a cancellation
        // ends the opening with 4. The plus makes a plain number of the constant, so that both
        // pairs have the same type, as the braced list demands.
        for (auto const& [thrown, status] : {std::pair(1000U, 0U), std::pair(+ZuStatus::cancelled, 4U)}) {
            log->status = thrown;
            EXPECT_EQ(statusOf([&] { open("notes.gpg"); }), status) << isKnown << ' ' << thrown;
        }
        // The second round has no keys, and so covers the report on an unknown signer.
        setKeys({});
    }
}

// Each signature is good for something, and none for the text that somebody else has put beside it.
TEST_F(PgpMessages, TakeNoOtherSignatureForOneOfTheirText)
{
    std::vector<ZuPtr<PGPCert>> const keys = keysOf(session, openPgpFile("secret_keys.gpg"));
    PGPCert& signer = *keys.front();
    setKeys(keys);
    keyUser->answers = {"secret"};
    // The body of a literal packet: b for binary, a byte 0 for a name of no length, four bytes 0
    // for the date, and then the text.
    auto const literal = [](std::string const& text) {
        return RawPacket{PgpTag::literal, 'b' + std::string(5, '\0') + text};
    };
    // Version 3, type 00 for binary data, the hash, the key's algorithm, eight bytes of key ID,
    // and 01 when no further announcement follows. It tells the reader what to hash before the
    // text comes.
    RawPacket const announced = {PgpTag::onePassSignature, bytesOfHex("03000801" + std::string(16, '0') + "01")};
    RawPacket const ofNothing = signatureOn(session, signer, 0, {}, "", 1'600'000'000);

    std::string const name = "Rivest";
    RawPacket const ofName = signatureOn(session, signer, 0x10, {{PgpTag::userId, name}}, "", 1'600'000'000);
    // A user ID goes into a hash behind b4 and its length in four bytes, here b4 00 00 00 06
    // Rivest. The text holds the very same bytes, so the hash alone would fit: the type, 10, has
    // to set the two apart.
    RawPacket const nameAsText = literal('\xB4' + bigEndian(name.size(), 4) + name);

    // Beside a signature over text, the data come out with other line ends.
    std::string const lines = "a\nb";
    RawPacket const ofLines = signatureOn(session, signer, 0, {{PgpTag::userId, lines}}, "", 1'600'000'000);
    RawPacket const linesAsText = literal('\xB4' + bigEndian(lines.size(), 4) + lines);
    // As above, but with type 01 for text, and 00 at the end because another announcement may
    // follow.
    RawPacket const announcedText = {PgpTag::onePassSignature, bytesOfHex("03010801" + std::string(16, '0') + "00")};

    // What version 4 hashes of itself becomes text, but for its last bytes: version 3 ends in so many.
    std::size_t const hashedSize = 12, unhashedSize = 12;
    // The part that is hashed: version, type, two algorithms, two bytes of length, and six for the
    // time, 12 in all. The other 12 are two bytes of length and a key ID of ten with its head.
    std::string const hashed = ofNothing.body.substr(0, hashedSize);
    // Version 4 hashes its 12 bytes and then 04 ff 00 00 00 0c. Version 3 hashes five bytes behind
    // the text, its type and its time. With 04 as the last byte of the text, ff as the type and 12
    // as the time, both hash the same bytes, so the old signature value would fit.
    RawPacket const older = {PgpTag::signature, "\x03\x05\xFF" + bigEndian(hashedSize, 4) +
                                                    bigEndian(signer.getKeyId(), 8) + "\x01\x08" +
                                                    ofNothing.body.substr(hashedSize + unhashedSize)};
    struct {
        char const* what;
        RawPackets packets;
        // Good is expected in just three cases: the signature fits the text and nothing else has
        // changed what is hashed. The others carry a genuine signature too, but one made for
        // something else, and have to give no signer's name.
        char const* said;
    } const cases[] = {
        {"its own", {announced, literal(""), ofNothing}, "Rivest <rsa@example.org>: good. "},
        {"its own, in front", {ofNothing, literal("")}, "Rivest <rsa@example.org>: good. "},
        {"one of another file", {ofName}, "unknown signer. "},
        {"one of no text, before another",
         {announced, ofNothing, literal("text")},
         "unknown signer. bad. unknown signer. bad. "},
        {"one of no text, behind another", {literal("text"), announced, ofNothing}, "unknown signer. bad. "},
        {"one of other line ends, alone", {announced, linesAsText, ofLines}, "Rivest <rsa@example.org>: good. "},
        {"one of other line ends",
         {announcedText, announced, linesAsText, ofLines},
         "unknown signer. bad. unknown signer. bad. "},
        {"its own, announced as one of text: the lines come out with other ends",
         {announcedText, linesAsText, ofLines},
         "unknown signer. bad. "},
        {"one of a name", {announced, nameAsText, ofName}, "unknown signer. bad. "},
        {"one of a name, in front", {ofName, nameAsText}, "unknown signer. bad. "},
        {"one of another version", {announced, literal(hashed + '\x04'), older}, "unknown signer. bad. "},
    };
    for (auto const& [what, packets, said] : cases) {
        writeFile(folder / "message.pgp", joined(packets));
        signatures->text.clear();
        open("message.pgp");
        EXPECT_EQ(signatures->text, said) << what;
    }
}

// Somebody has changed the passphrase, and kept the older copy of the key.
TEST_F(PgpMessages, OpenWithEachCopyOfAKey)
{
    useKeys();
    writeFile(folder / "notes.txt", "text");
    ASSERT_EQ(gpg("-e -r rsa -o notes.gpg notes.txt").status, 0);
    std::vector<ZuPtr<PGPCert>> keys = keysOf(session, openPgpFile("secret_keys.gpg"));
    // The same key again with another protection, so the two copies can't be taken for one when a
    // passphrase fails.
    ASSERT_EQ(gpg("--export-secret-keys --s2k-count 1024 -o again rsa", "secret").status, 0);
    for (PGPCert* const key : keysOf(session, readFile(folder / "again")))
        keys.emplace_back(key);
    setKeys(keys);
    // The copy that is asked for first gets the wrong answer, whichever it is. The message opens
    // if the other one is tried too.
    keyUser->answers = {"wrong", "secret"};
    EXPECT_EQ(statusOf([&] { open("notes.gpg"); }), 0U);
}

TEST_F(PgpMessages, AskOnceForAKeyWithSeveralNames)
{
    useKeys();
    std::vector<ZuPtr<PGPCert>> keys = keysOf(session, openPgpFile("secret_keys.gpg"));
    // The same file once more: these copies, unlike those of the test before, are protected alike,
    // so one refusal has to settle both.
    for (PGPCert* const key : keysOf(session, openPgpFile("secret_keys.gpg")))
        keys.emplace_back(key);
    setKeys(keys);
    writeFile(folder / "notes.txt", "text");
    ASSERT_EQ(gpg("-e -r rsa -o notes.gpg notes.txt").status, 0);
    EXPECT_EQ(statusOf([&] { open("notes.gpg"); }), PgpStatus::notDecrypted);
    // One question for two copies in the ring.
    EXPECT_EQ(keyUser->asked.size(), 1u);
}

// Gives the packet the stated number of times in a row, and an empty string for 0, as the count is
// compared before it goes down.
std::string repeated(std::string const& packet, unsigned int times)
{
    std::string all;
    while (times-- > 0)
        all += packet;
    return all;
}

// A small message can name any number of keys and passphrases: neither the processor nor the user goes on for ever.
TEST_F(PgpMessages, AreGivenUpWhenNoKeyFits)
{
    useKeys();
    writeFile(folder / "notes.txt", "text");
    // A hidden recipient has no key ID in the packet, so the reader can't choose a key and has to
    // try those it has.
    ASSERT_EQ(gpg("-e --hidden-recipient rsa -o notes.gpg notes.txt").status, 0);
    std::string const message = readFile(folder / "notes.gpg");
    // For somebody else whom it doesn't name.
    std::string const hidden = "\xC1\x0E\x03" + std::string(8, '\0') + bytesOfHex("010010ff01");
    // The real packet stands last. Behind 100 others it still has to be found; behind 5000 the
    // reader has to have given up, although the right key is there.
    for (auto const& [others, status] : {std::pair(100U, 0U), std::pair(5000U, PgpStatus::notDecrypted)}) {
        writeFile(folder / "hidden.gpg", repeated(hidden, others) + message);
        keyUser->answers.assign(3, "secret");
        EXPECT_EQ(statusOf([&] { open("hidden.gpg"); }), status) << others;
    }
    // The keys are loaded anew, so that no passphrase given in the loop above can help. The
    // message is still the one with 5000 strangers.
    setKeys(keysOf(session, openPgpFile("secret_keys.gpg")));
    keyUser->answers.clear();
    keyUser->asked.clear();
    EXPECT_EQ(statusOf([&] { open("hidden.gpg"); }), PgpStatus::notDecrypted);
    // Two questions for 5001 packets: once refused, a key isn't asked for again at the next
    // packet.
    EXPECT_EQ(keyUser->asked.size(), 2U) << "once for each key that can decrypt it";

    ASSERT_EQ(gpg("-c -o notes.gpg notes.txt").status, 0);
    std::string const secret = readFile(folder / "notes.gpg");
    std::string const packet = secret.substr(0, secret.find('\xD2'));
    writeFile(folder / "notes.gpg", repeated(packet, 300) + secret);
    // There are enough answers for 300 questions, so it has to be the reader that stops, after ten
    // at most, and not a lack of answers.
    user->answers.assign(300, "wrong");
    EXPECT_EQ(statusOf([&] { open("notes.gpg"); }), PgpStatus::notDecrypted);
    EXPECT_LE(user->asked, 10U);
}

TEST_F(PgpMessages, ArriveThroughPipes)
{
    useKeys();
    std::string const text = numberedText(300'000);
    writeFile(folder / "notes.txt", text);
    ASSERT_EQ(runCommand("cd " + folder.path().native() + " && tar cf files.tar notes.txt && mkfifo pipe").status, 0);
    auto const extractFromPipe = [&](std::string const& message) {
        // Opening a pipe to write waits until somebody opens it to read. On the same thread
        // extract would never be reached.
        std::thread sender([&] { std::ofstream(folder / "pipe") << message; });
        // A pipe can't be read twice or backwards, which the flag tells the reader.
        Files const files = extract("pipe", ZuArchiveOption::sequential);
        // The sender uses the message by reference, so it has to be finished before this returns.
        sender.join();
        return files;
    };
    for (char const* const arguments : {"-c", "-c --armor", "-s -e -u rsa -r rsa", "--store --compress-algo none"}) {
        // The tar holds nothing but notes.txt, so the same result is expected from both.
        for (char const* const file : {"notes.txt", "files.tar"}) {
            ASSERT_EQ(gpg(std::string(arguments) + " -o message.gpg " + file, "secret").status, 0) << arguments;
            // One answer suffices, unlike for files: what comes through a pipe is decrypted once.
            user->answers = {"secret"};
            keyUser->answers = {"secret"};
            EXPECT_TRUE(extractFromPipe(readFile(folder / "message.gpg")) == (Files{{"notes.txt", text}}))
                << arguments << ' ' << file;
        }
    }
    ASSERT_EQ(gpg("-c -o message.gpg notes.txt").status, 0);
    std::string cut = readFile(folder / "message.gpg");
    // The text is whole and just the end of the integrity code is missing. Even so, the file
    // mustn't be left as if it were good.
    cut.pop_back();
    user->answers = {passphrase};
    EXPECT_FALSE(extractFromPipe(cut).contains("notes.txt"));
}

// Compressed packets in each other, and in the innermost a text.
std::string nested(unsigned int layers)
{
    // The literal packet with A, to which each round adds a layer in front. The head a3 is the old
    // format for tag 8 without a length, and 00 means stored, so a layer costs two bytes and no
    // length has to be worked out.
    std::string message = bytesOfHex("cb0762000000000041");
    for (unsigned int i = 0; i < layers; ++i)
        message = bytesOfHex("a300") + message;
    return message;
}

// Five signatures of 16 MiB, all zeros, that bzip2 has compressed.
constexpr char const* hugeSignatures =
    "a303425a68393141592653595c45fdf7057e37c004e20010000008a0005060026a934397692055662aa422ad6c"
    "2920aabcc6b2a2a025e7cc50564994d65bf8c6150037c3100138800400000228001505290d02949a1cea4aa833"
    "200806b6915094b58eb252a908d7c5dc914e142435da38ee80";

std::string textOf(std::string const& hex)
{
    return bytesOfHex(hex);
}

// Packets put together by hand: a literal packet with the byte "A" is cb 07 62 00 00000000 41.
struct HandMade {
    char const* what;
    std::string message;
    // What open has to end with; 0 means that it opens.
    unsigned int status;
};

TEST_F(PgpMessages, AreRefusedWhenTheyMakeNoSense)
{
    std::string const literal = "cb076200"
                                "00000000"
                                "41";
    // Packet c4 with 0d = 13 bytes: version, type, hash and key algorithm, eight bytes of key ID,
    // and the flag for the last one. The reader starts a hash for it.
    auto const announced = [](std::string const& type) { return "c40d03" + type + "0801" + "0000000000000000" + "01"; };
    // Packet c2 with 14 = 20 bytes: four for version, type and algorithms, and sixteen zeros,
    // which make two empty lists of subpackets and a signature of no value. It has the right form,
    // which is enough for opening.
    auto const signature = [](std::string const& type) { return "c21404" + type + "0108" + std::string(32, '0'); };
    // Some numbers: e8 announces a segment of 2^8 = 256 bytes, and the 7 in hex with 249 letters
    // fill it, so what is missing is the next length. The layer 0b is one byte longer than its
    // algorithm and the literal packet, which leaves 41 as a stray packet head. nested(31) has 32
    // layers, as the text counts as one. Lengths and counts that would take too much memory have
    // to be refused, not tried.
    HandMade const cases[] = {
        {"one literal packet", textOf(literal), 0},
        {"filled up to a block", textOf(literal) + std::string(100, '\0'), 0},
        {"an empty line behind it", textOf(literal) + "\r\n\r\n", 0},
        {"a marker first", textOf("ca03504750" + literal), 0},
        {"stored as compressed", textOf("c80a00" + literal), 0},
        {"damaged before its end: what follows the text is no packet", textOf("c80b00" + literal + "41"),
         ZuStatus::invalidArgument},
        {"cut in a packet that nobody reads", textOf(literal + "ca035047"), ZuStatus::missingData},
        {"unknown compression", textOf("c80a04" + literal), ZuStatus::unknownMethod},
        {"a second text, which would stand under the first one's signature", textOf(literal + literal),
         ZuStatus::invalidArgument},
        {"cut text", textOf("cb0862000000000041"), ZuStatus::missingData},
        {"cut between segments", textOf("cbe862000000000041") + std::string(249, 'A'), ZuStatus::missingData},
        {"name that reaches beyond the packet", textOf("cb07620200000000"), ZuStatus::invalidArgument},
        {"encryption of newer programs", textOf("d40101"), ZuStatus::unknownAlgorithm},
        {"encrypted without a key", textOf("d2020101"), PgpStatus::notDecrypted},
        {"integrity code of nothing", textOf("d314") + std::string(20, 'x'), PgpStatus::notDecrypted},
        {"key packet of 4 GiB", textOf("c1fffffffff0") + std::string(100, 'x'), ZuStatus::invalidArgument},
        {"more signatures than memory holds", textOf(hugeSignatures), ZuStatus::invalidArgument},
        {"32 layers with the text", nested(31), 0},
        {"33 layers", nested(32), ZuStatus::invalidArgument},
        {"a signature more than was announced", textOf(announced("01") + literal + signature("00") + signature("01")),
         0},
        {"100,000 signatures, each with a hash of its own", textOf(repeated(announced("00"), 100'000) + literal),
         ZuStatus::invalidArgument},
    };
    for (auto const& [what, message, status] : cases) {
        writeFile(folder / "message.pgp", message);
        EXPECT_EQ(statusOf([&] { open("message.pgp"); }), status) << what;
    }
}

TEST_F(PgpMessages, AreFoundInTheirArmor)
{
    // The sign = begins the checksum, and mail programs write it as =3D. The two lines of the
    // comment are joined before they are decoded: c3 ends one and a9 begins the other, and just
    // together they make é.
    constexpr struct {
        char const* what;
        char const* text;
        wchar_t const* comment;
        unsigned int status;
    } cases[] = {
        {"plain", "-----BEGIN PGP MESSAGE-----\n\nywdiAAAAAABB\n=freD\n-----END PGP MESSAGE-----\n", L"", 0},
        {"without a checksum", "-----BEGIN PGP MESSAGE-----\n\nywdiAAAAAABB\n-----END PGP MESSAGE-----\n", L"", 0},
        {"a changed letter", "-----BEGIN PGP MESSAGE-----\n\nywdiAAAAAABC\n=freD\n-----END PGP MESSAGE-----\n", L"",
         ZuStatus::wrongCheckValue},
        {"damaged by a mail program, which knows the sign for its own",
         "-----BEGIN PGP MESSAGE-----\n\nywdiAAAAAABB\n=3DfreD\n-----END PGP MESSAGE-----\n", L"", 0},
        {"among empty lines", "\r\n \t\n-----BEGIN PGP MESSAGE-----\n \nywdi\n\nAAAAAABB\n\n=freD\n\n", L"", 0},
        {"text behind it", "-----BEGIN PGP MESSAGE-----\n\nywdiAAAAAABB\n=freD\n-----END PGP MESSAGE-----\nyours, Bob",
         L"", 0},
        {"text behind it, without the last line", "-----BEGIN PGP MESSAGE-----\n\nywdiAAAAAABB\n\nyours\n--\nBob", L"",
         0},
        {"comment in two lines, broken within a letter",
         "-----BEGIN PGP MESSAGE----- \r\nVersion: 1\r\nComment: caf\xC3\r\nComment: \xA9\r\n\r\nywdiAAAAAABB\r\n",
         L"caf\u00e9", 0},
        {"no empty line", "-----BEGIN PGP MESSAGE-----\rVersion: 1\rywdiAAAAAABB\r", L"", 0},
        {"detached signature", "-----BEGIN PGP SIGNATURE-----\n\nywdiAAAAAABB\n", L"", ZuStatus::invalidArgument},
        {"nothing but a dash", "-\n\n\n", L"", ZuStatus::invalidArgument},
        {"empty lines before something else", "\n\nHello", L"", ZuStatus::invalidArgument},
    };
    for (auto const& [what, text, comment, status] : cases) {
        writeFile(folder / "letter.pgp", text);
        ZuPtr<ZuExtractArchiveFile> message;
        // A message that is refused leaves the pointer null, so the checks below are for those
        // that open. ASSERT is needed because they would use it.
        ASSERT_EQ(statusOf([&] { message = open("letter.pgp"); }), status) << what;
        if (status != 0)
            continue;
        // No comment may come as null, which counts as an empty one here.
        EXPECT_EQ(ZuString::compare(message->getComment() ? message->getComment() : L"", comment), 0) << what;
        EXPECT_EQ(extract("letter.pgp"), (Files{{"letter", "A"}})) << what;
        // Recognizing the format must agree with opening it, also with empty lines in front or
        // without a checksum.
        EXPECT_EQ(zuDetectArchiveFile(session, pathOf("letter.pgp").c_str(), nullptr), ZU_ARCHIVE_OPENPGP) << what;
    }
}

TEST_F(PgpMessages, GiveTheirContentAName)
{
    // The ending goes, in large letters or small. Without one, .out is added, so that the content
    // doesn't get the name of the message. From .gpg nothing is left, from ..gpg one dot and from
    // ...PGP two, and as those are no names for a file, data takes their place; .notes is one and
    // stays.
    for (auto const& [message, content] :
         {std::pair("notes.txt.gpg", "notes.txt"), std::pair("notes", "notes.out"), std::pair(".gpg", "data"),
          std::pair("..gpg", "data"), std::pair("...PGP", "data"), std::pair(".notes.gpg", ".notes")}) {
        // The packet itself has a name of length 0, so the name has to come from the message's
        // file.
        writeFile(folder / message, bytesOfHex("cb0762000000000041"));
        EXPECT_EQ(extract(message), (Files{{content, "A"}})) << message;
    }
}

TEST_F(PgpMessages, OpenWithTheRightPassphraseAfterAWrongOne)
{
    writeFile(folder / "notes.txt", "text");
    for (char const* const arguments : {"-c -o notes.gpg notes.txt", "-c --rfc2440 -o notes.gpg notes.txt"}) {
        ASSERT_EQ(gpg(arguments).status, 0);
        // Used up in this order: a first opening that fails, a second that works, a first
        // extraction that fails, and a second that works.
        user->answers = {"wrong", passphrase, "wrong", passphrase};
        EXPECT_EQ(statusOf([&] { open("notes.gpg"); }), PgpStatus::notDecrypted);
        ZuPtr<ZuExtractArchiveFile> const message = open("notes.gpg");
        ZuArchiveItem* const item = message->getItem(0, ZuItemFlag::any);
        // The failure mustn't spoil the open message: the same item is extracted with the next
        // answer.
        EXPECT_EQ(statusOf([&] { message->extractStream(context, item, ZuExtractFlag::verify); }),
                  PgpStatus::notDecrypted);
        EXPECT_EQ(readText(message->extractStream(context, item, ZuExtractFlag::verify), 100), "text");
    }
}

TEST_F(PgpMessages, TellThatTheirCipherIsMissing)
{
    writeFile(folder / "notes.txt", "text");
    ASSERT_EQ(gpg("-c --cipher-algo IDEA -o notes.gpg notes.txt").status, 0);
    user->answers = {passphrase};
    // The passphrase is right, so the status has to blame the algorithm and not say that
    // decryption failed.
    EXPECT_EQ(statusOf([&] { open("notes.gpg"); }), ZuStatus::unknownAlgorithm);
}

// As other programs write them: a cipher's number and a hash's, without a salt.
std::string const protection = bytesOfHex("04090008");

// Derives the key that encrypts the data itself, since these messages carry no session key of
// their own. The password comes by value because the call wants characters that it may write to.
ZuPtr<CryptoKey> keyFrom(ZuArchiveContext* context, std::string password)
{
    unsigned int consumed = 0;
    return zuGetPGPPassKey(context, reinterpret_cast<unsigned char const*>(protection.data()), 4, password.data(),
                           consumed, false);
}

// Encrypts in place, in its own copy of the data, and without an IV: a message begins with filler
// bytes instead, which the callers supply.
std::string encrypted(CryptoKey* key, std::string data)
{
    auto const size = static_cast<unsigned int>(data.size());
    PgpCfbTransform::create(true, key)->transform(data.data(), size, data.data(), size, true);
    return data;
}

std::string protectedPacket(ZuSession* session, CryptoKey* key, std::string const& packets, bool withCode)
{
    // One block of 16 bytes and a repetition of its last two, by which a reader recognizes a wrong
    // key early. With x throughout, the repetition is right.
    std::string data = std::string(18, 'x') + packets;
    if (withCode) {
        // The head of the code's packet, d3 and 14 = 20 bytes, is part of what is hashed, so it
        // has to be there before the hash is calculated, and the digest comes behind it.
        data += "\xD3\x14";
        ZuPtr<ZuHash> const hash = zuCreateHash(session, ZU_HASH_SHA1);
        hash->calculate(data.data(), static_cast<unsigned int>(data.size()));
        ZuBuffer digest;
        hash->getHashValue(digest);
        data.append(reinterpret_cast<char*>(digest.bytes()), digest.size());
    }
    // The version byte 01 stays unencrypted but counts in the length, hence + 1. The length is a
    // single byte, so it has to stay below 192: with the text and a code it is 1 + 18 + 9 + 22 =
    // 50.
    return "\xD2" + bigEndian(data.size() + 1, 1) + "\x01" + encrypted(key, data);
}

// Each encrypted packet has a code of its own: a good one must not stand for one that was cut off before.
TEST_F(PgpMessages, AreOnlyWholeWithAllIntegrityCodes)
{
    ZuPtr<CryptoKey> const key = keyFrom(context, passphrase);
    std::string const start = bytesOfHex("c304") + protection;
    // The marker says nothing, so a second packet can follow without a second text, which would be
    // refused for itself.
    std::string const text = bytesOfHex("cb0762000000000041"), marker = bytesOfHex("ca03504750");
    auto const packet = [&](std::string const& packets, bool withCode) {
        return protectedPacket(session, key, packets, withCode);
    };
    // The last case matters: the code of the second packet is right, but covers just the marker,
    // and the text before it has none.
    std::pair<std::string, unsigned int> const cases[] = {
        {packet(text, true), 0},
        {packet(text, true) + packet(marker, true), 0},
        {packet(text, false), PgpStatus::notDecrypted},
        {packet(text, false) + packet(marker, true), PgpStatus::notDecrypted},
    };
    for (auto const& [packets, status] : cases) {
        writeFile(folder / "message.pgp", start + packets);
        user->answers = {passphrase};
        EXPECT_EQ(statusOf([&] { open("message.pgp"); }), status) << packets.size();
    }
}

// One passphrase in 256 seems to open the key of another: only the data show that it didn't.
TEST_F(PgpMessages, OpenWithEachOfTheirPassphrases)
{
    ZuPtr<CryptoKey> const key = keyFrom(context, passphrase);
    // Decrypted, this begins with 09, a cipher that exists, and has the 32 bytes of key that it
    // needs. The passphrase thus seems right, but the key of y doesn't fit the data.
    std::string const seeminglyRight = protection + encrypted(key, '\x09' + std::string(32, 'y'));
    std::string const text = bytesOfHex("cb0762000000000041");
    std::string plain = std::string(18, 'x');
    std::string older = encrypted(key, plain);
    // Behind the prefix the cipher starts anew.
    std::string rest = text;
    // The older kind of packet, without a code: the last 16 of the 18 encrypted prefix bytes
    // become the IV for the rest. The nine bytes are the literal packet.
    PgpCfbTransform::create(true, key, {reinterpret_cast<unsigned char const*>(older.data()) + 2, 16})
        ->transform(rest.data(), 9, rest.data(), 9, true);
    // Heads and lengths: c9 is the older kind, with 1b = 27 = 18 + 9 bytes. Below, c3 25 announces
    // 37 = 4 + 33, and c3 04 the protection alone.
    for (std::string const& data : {protectedPacket(session, key, text, true), "\xC9\x1B" + older + rest}) {
        for (unsigned int const others : {0, 1, 3}) {
            std::string message;
            for (unsigned int i = 0; i < others; ++i)
                message += "\xC3\x25" + seeminglyRight;
            // The right packet stands last, so each of the others takes a question first: with
            // three of them it is asked four times.
            writeFile(folder / "message.pgp", message + "\xC3\x04" + protection + data);
            user->asked = 0;
            user->answers.assign(others + 1, passphrase);
            EXPECT_EQ(statusOf([&] { open("message.pgp"); }), 0u) << others;
            EXPECT_EQ(user->asked, others + 1);
            // Nobody is asked again once the right one was found.
            writeFile(folder / "message.pgp", "\xC3\x04" + protection + message + data);
            user->asked = 0;
            user->answers = {passphrase};
            EXPECT_EQ(statusOf([&] { open("message.pgp"); }), 0u) << others;
            EXPECT_EQ(user->asked, 1u);
        }
    }
}

// Somebody on the way changes or cuts the message after it was opened: what is there already stays.
TEST_F(PgpMessages, LeaveTheOlderFileWhenTheyWereChanged)
{
    std::string const text = numberedText(200'000);
    writeFile(folder / "notes.txt", text);
    for (char const* const algorithm : {"none", "zip", "zlib", "bzip2"}) {
        ASSERT_EQ(gpg(std::string("-c -o notes.gpg --compress-algo ") + algorithm + " notes.txt").status, 0);
        std::string const whole = readFile(folder / "notes.gpg");
        std::string changed = whole;
        // The code and its head are the last 22 bytes, so this lies 8 bytes before them, at the
        // end of the content. Nearly the whole text has been read before anything can be wrong.
        changed[whole.size() - 30] ^= 1;
        for (std::string const& damaged : {changed, whole.substr(0, whole.size() - 1), whole.substr(0, 10'000)}) {
            // The message has to be opened while it is whole, or opening would already fail. Just
            // then the damaged one takes its place.
            writeFile(folder / "notes.gpg", whole);
            user->answers = {passphrase, passphrase};
            ZuPtr<ZuExtractArchiveFile> const message = open("notes.gpg");
            writeFile(folder / "notes.gpg", damaged);
            std::filesystem::create_directory(folder / "target");
            writeFile(folder / "target/notes.txt", "older");
            // The damage comes out as a count of 0 files here, and not as an exception.
            EXPECT_EQ(
                message->extractFilePattern(context, L"*", pathOf("target").c_str(), nullptr, nullptr, nullptr, 0), 0u)
                << algorithm;
            // The older file may give way just after the whole message has been checked.
            EXPECT_EQ(readFile(folder / "target/notes.txt"), "older") << algorithm << ' ' << damaged.size();
            writeFile(folder / "notes.gpg", damaged);
            user->answers = {passphrase};
            EXPECT_NE(statusOf([&] { open("notes.gpg"); }), 0u) << algorithm << ' ' << damaged.size();
        }
    }
}

// A host works on with the same context for years, and not each message is read to its end.
TEST_F(PgpMessages, ArentKeptOpenAfterTheirUse)
{
    writeFile(folder / "notes.txt", numberedText(1000));
    ASSERT_EQ(runCommand("cd " + folder.path().native() + " && tar cf files.tar notes.txt").status, 0);
    auto const fillDisk = [&](ZuExtractArchiveFile& message, ZuArchiveItem* item) {
        // The target has to exist before the disk is full, as what should fail is writing the text
        // and not creating the file.
        ZuPtr<ZuStream> const target =
            zuCreateFileStream(pathOf("target").c_str(), ZuFileAccess::write, 1, ZuFileDisposition::createAlways);
        // Leaves room for 100 of the 1000 bytes, until the lambda ends.
        FullDisk const disk(100);
        EXPECT_NE(statusOf([&] { message.extractToStream(context, item, target, ZuExtractFlag::verify); }), 0u);
    };
    auto const readWithoutCheck = [&](ZuExtractArchiveFile& message, ZuArchiveItem* item) {
        EXPECT_EQ(message.extractToStream(context, item, zuCreateMemoryStream(nullptr, 1000), 0), 1000u);
    };
    // Takes ten of 1000 bytes and drops the stream, so that the end of the message isn't reached.
    auto const readBeginning = [&](ZuExtractArchiveFile& message, ZuArchiveItem* item) {
        EXPECT_EQ(readText(message.extractStream(context, item, ZuExtractFlag::verify), 10), numberedText(10));
    };
    for (char const* const file : {"notes.txt", "files.tar"}) {
        ASSERT_EQ(gpg(std::string("--store -o message.gpg ") + file).status, 0);
        // Three ways to leave a message: an error, a full read without a check, and a read broken
        // off.
        for (std::function<void(ZuExtractArchiveFile&, ZuArchiveItem*)> const& use :
             {std::function(fillDisk), std::function(readWithoutCheck), std::function(readBeginning)}) {
            {
                // The block releases the message before the descriptors are looked at, while the
                // context lives on. If the context kept a stream of the message, the file would
                // still be open.
                ZuPtr<ZuExtractArchiveFile> const message = open("message.gpg");
                use(*message, message->findItem(L"notes.txt", ZuItemFlag::file));
            }
            // The directory has a link for each open file of the process. A descriptor that is
            // gone when its link is read sets this error and gives an empty path, instead of
            // throwing.
            std::error_code gone;
            for (auto const& descriptor : std::filesystem::directory_iterator("/proc/self/fd"))
                EXPECT_NE(std::filesystem::read_symlink(descriptor, gone), folder / "message.gpg") << file;
        }
    }
}

// Nobody can look at the end of a pipe before its files are there.
TEST_F(PgpMessages, TakeBackTheFilesOfAnArchiveThatWasChanged)
{
    std::string const text = numberedText(50'000);
    Files const files = {{"a/one", text}, {"b/two", text}, {"three", text}},
                older = {{"a/own", "own"}, {"folder/own", "own"}, {"three", "3"}};
    for (auto const& [name, content] : files) {
        std::filesystem::create_directories((folder / name).parent_path());
        writeFile(folder / name, content);
    }
    // A symbolic link, a hard link and a link whose name is taken by a folder in the target, so
    // that taking back has to deal with more than plain files.
    std::filesystem::create_symlink("three", folder / "link");
    std::filesystem::create_hard_link(folder / "three", folder / "twin");
    std::filesystem::create_symlink("three", folder / "folder");
    ASSERT_EQ(runCommand("cd " + folder.path().native() + " && tar cf files.tar a b/two three link twin folder").status,
              0);
    ASSERT_EQ(gpg("-c -z 0 -o files.gpg files.tar").status, 0);
    std::string const whole = readFile(folder / "files.gpg");
    std::string changed = whole;
    // Without compression this lies in the 50,000 bytes of a/one, the first file. The tar still
    // reads well, and just the code at the end tells of the change, when the other files have long
    // been written.
    changed[20'000] ^= 1;
    // Sets up the older files, opens the whole message and then puts the given one in its place
    // before it extracts, so a change meets a message that is already open.
    auto const extractOver = [&](std::string const& message, unsigned int flags) {
        for (auto const& [name, content] : older) {
            std::filesystem::create_directories((folder / "extracted" / name).parent_path());
            writeFile(folder / "extracted" / name, content);
        }
        writeFile(folder / "files.gpg", whole);
        user->answers = {passphrase, passphrase};
        ZuPtr<ZuExtractArchiveFile> const archive = open("files.gpg", flags);
        writeFile(folder / "files.gpg", message);
        ZuPtr<ZuItemOptions> const options = zuCreateItemOptions(ZU_ARCHIVE_OPENPGP);
        // Without this the older file named three would decide the result, and nothing would have
        // to be put back.
        options->setOverwrite(ZU_OVERWRITE_ALWAYS);
        return statusOf([&] {
            archive->extractFilePattern(context, L"*", pathOf("extracted").c_str(), nullptr, options, nullptr,
                                        ZuExtractFileFlag::keepPaths | ZuExtractFileFlag::recurse);
        });
    };
    // Lists what is there, with folders as empty strings and links as the content they lead to. It
    // removes the folder afterwards, so that the next round starts from the older files again.
    auto const found = [&] {
        Files all;
        for (auto const& entry : std::filesystem::recursive_directory_iterator(folder / "extracted"))
            all[entry.path().lexically_relative(folder / "extracted").native()] =
                entry.is_directory() ? "" : readFile(entry.path());
        std::filesystem::remove_all(folder / "extracted");
        return all;
    };
    for (unsigned int const flags : {0U, ZuArchiveOption::sequential}) {
        // Not a trace may be left: a/one and the new folder b are gone, and three has its old
        // content back.
        EXPECT_EQ(extractOver(changed, flags), PgpStatus::notDecrypted) << flags;
        EXPECT_EQ(found(), (Files{{"a", ""}, {"a/own", "own"}, {"folder", ""}, {"folder/own", "own"}, {"three", "3"}}))
            << flags;
        EXPECT_EQ(extractOver(whole, flags), 0U) << flags;
        // With the whole message the new files stand beside the older ones. The folder with a file
        // of its own isn't replaced by the link of the same name.
        EXPECT_TRUE(found() == (Files{{"a", ""},
                                      {"a/one", text},
                                      {"a/own", "own"},
                                      {"b", ""},
                                      {"b/two", text},
                                      {"folder", ""},
                                      {"folder/own", "own"},
                                      {"link", text},
                                      {"three", text},
                                      {"twin", text}}))
            << flags;
    }
}

// Somebody changes the message and puts it back: what was read meanwhile must not be taken for its text.
TEST_F(PgpMessages, GiveNothingOfWhatWasChangedBefore)
{
    useKeys();
    std::string names;
    for (char name = 'a'; name < 'i'; ++name) {
        writeFile(folder / std::string(1, name), numberedText(3'000));
        names += std::string(" ") + name;
    }
    ASSERT_EQ(runCommand("cd " + folder.path().native() + " && tar cf files.tar" + names).status, 0);
    for (char const* const arguments : {"-c", "-s -u rsa"}) {
        ASSERT_EQ(gpg(std::string(arguments) + " -z 0 -o files.gpg files.tar", "secret").status, 0);
        std::string const whole = readFile(folder / "files.gpg");
        std::string changed = whole;
        // In the tar, a takes 512 bytes of head and 3000 of text, filled up to 3584. The text of b
        // thus lies from 4096 to 7096, and 5000 falls into it, the file that is extracted below.
        changed[5'000] ^= 1;
        user->answers.assign(4, "secret");
        ZuPtr<ZuExtractArchiveFile> const message = open("files.gpg");
        auto const extracted = [&] {
            ZuPtr<ZuStream> const text = zuCreateMemoryStream(nullptr, 100'000);
            // Drops the verdict of the opening or of the extraction before, so that just this
            // extraction's remains.
            signatures->text.clear();
            message->extractToStream(context, message->findItem(L"b", ZuItemFlag::file), text,
                                     ZuExtractFlag::verify | 0x2);
            text->seek(0, ZU_SEEK_BEGIN);
            return readText(text, 3'000);
        };
        writeFile(folder / "files.gpg", changed);
        // An encrypted message has to be refused. One that is merely signed may give its text, but
        // then has to report the signature as bad.
        if (unsigned int const status = statusOf(extracted))
            EXPECT_EQ(status, PgpStatus::notDecrypted) << arguments;
        else
            EXPECT_EQ(signatures->text, "unknown signer. bad. ") << arguments;
        writeFile(folder / "files.gpg", whole);
        // The message was not opened again: if it had kept anything from the changed file, it
        // would come out here.
        EXPECT_TRUE(extracted() == numberedText(3'000)) << arguments << ' ' << signatures->text;
    }
}

} // namespace
