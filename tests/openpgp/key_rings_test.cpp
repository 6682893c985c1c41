/*
 * Loads OpenPGP key rings and checks which certificates come out of them, what each may be used
 * for, and when a ring is refused as a whole. The fixture splits a file with two keys into raw
 * packets. Tests insert, replace or sign packets, join them again and send the bytes through the
 * loader. The certificates are then turned into short texts, which are compared with fixed lists
 * or with what gpg says of the same file. Later tests put the certificates into stores, save them,
 * and search them from several threads.
 */
#include "crypto/stores/memory_store.h"
#include "foundation/text_streams/encode_stream.h"

#include <Brimcore/crypto/certificate_functions.h>
#include <Brimcore/openpgp/key_ring.h>

#include "helpers/command.h"
#include "helpers/wide_path.h"
#include "openpgp/key_fixture.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <future>
#include <map>
#include <set>
#include <sstream>

namespace {

std::string narrow(ZuString const& text)
{
    ZuBuffer buffer;
    return text.empty() ? "" : text.convertToAnsi(buffer);
}

// What it is good for, and what is wrong with it.
std::string useOf(BaseCert& key)
{
    // Every word brings its own leading space, so the result can be put straight behind a name:
    // "Rivest" and " signs revoked". A key without use or faults gives an empty text.
    unsigned int const faults = key.check(0, nullptr);
    std::string text;
    text += key.isSigningKey() ? " signs" : "";
    text += key.isEncryptionKey() ? " encrypts" : "";
    // A revoked key isn't called expired as well, because gpg has one validity letter for a key
    // and listedByGpg() can give just one of the two words.
    if (faults & PgpTrustFlag::revoked)
        text += " revoked";
    else if (faults & ZuCertificateFault::outsideValidity)
        text += " expired";
    text += faults & PgpTrustFlag::badSignature ? " bad" : "";
    text += faults & PgpTrustFlag::unbound ? " unbound" : "";
    return text;
}

std::string ownerOf(BaseCert& key)
{
    ZuString owner;
    key.getText(owner, ZuCertificateInfo::subject);
    return narrow(owner);
}

// Key id, algorithm and dates, use, and the owner.
std::string describe(BaseCert& key)
{
    ZuDate created, end;
    ZuString id, algorithm;
    key.getText(id, ZuCertificateInfo::keyId);
    key.getText(algorithm, ZuCertificateInfo::keyAlgorithm);
    key.getDate(created, ZuCertificateInfo::validFrom);
    key.getDate(end, ZuCertificateInfo::validUntil);
    // An end of 0x7FFFFFFF counts as no end and is left empty, as gpg leaves the field of a key
    // that doesn't expire. Other dates are seconds, which --fixed-list-mode makes gpg print too.
    std::string const lastDay = end.getStdTime64() == 0x7FFFFFFF ? "" : std::to_string(end.getStdTime64());
    return narrow(id) + ' ' + narrow(algorithm) + ' ' + std::to_string(created.getStdTime64()) + '-' + lastDay +
           useOf(key) + ' ' + ownerOf(key);
}

std::vector<std::string> fieldsOf(std::string const& line)
{
    std::vector<std::string> fields;
    std::istringstream stream(line);
    for (std::string field; std::getline(stream, field, ':');)
        fields.push_back(field);
    // getline gives no field behind a last colon, and some lines are shorter than others. Padding
    // to 20 lets the caller read fields[11] of any line.
    fields.resize(20);
    return fields;
}

// What gpg lists of a file of keys, less elliptic curves and user ids that were withdrawn from a key in use.
std::multiset<std::string> listedByGpg(std::filesystem::path const& file)
{
    // An empty home of its own keeps the user's key rings and settings out of the listing.
    TemporaryFolder const home;
    std::istringstream listing(runCommand("gpg --homedir " + home.path().native() +
                                          " --batch --quiet --with-colons --fixed-list-mode --show-keys '" +
                                          file.native() + "'")
                                   .output);
    // Keys with other algorithm numbers are left out of the list.
    std::map<std::string, std::string> const algorithms = {{"1", "RSA"}, {"16", "Elgamal"}, {"17", "DSA"}};
    std::map<std::string, std::string> const faults = {{"r", " revoked"}, {"e", " expired"}};
    std::vector<std::string> keys, owners;
    std::multiset<std::string> all;
    std::string primaryValidity;
    // gpg lists the user ids between the key and its subkeys, so the pairs can't be made before
    // the whole key is read. A key with one subkey and two user ids gives four entries.
    auto const finishKey = [&] {
        for (std::string const& key : keys)
            for (std::string const& owner : owners)
                all.insert(key + ' ' + owner);
        keys.clear();
        owners.clear();
    };
    for (std::string line; std::getline(listing, line);) {
        auto const fields = fieldsOf(line);
        std::string const &kind = fields[0], &validity = fields[1], &usage = fields[11];
        if (kind == "pub" || kind == "sec") {
            finishKey();
            primaryValidity = validity;
        }
        // When the whole key is revoked, gpg marks its user ids as revoked too. They are kept
        // then, or the key would vanish from the list.
        if (kind == "uid" && (validity != "r" || primaryValidity == "r"))
            owners.push_back(fields[9]);
        // Lines for user ids and fingerprints have no algorithm in this field and end here, too.
        if (!algorithms.contains(fields[3]))
            continue;
        std::string key = fields[4] + ' ' + algorithms.at(fields[3]) + ' ' + fields[5] + '-' + fields[6];
        // Small letters are what this very key can do. The capitals on the line of a primary key
        // sum up its subkeys as well and must not count. Authentication is taken for signing.
        key += usage.find_first_of("sa") != usage.npos ? " signs" : "";
        key += usage.find('e') != usage.npos ? " encrypts" : "";
        keys.push_back(key + (faults.contains(validity) ? faults.at(validity) : ""));
    }
    // No further "pub" or "sec" line follows the last key, so it has to be finished here.
    finishKey();
    return all;
}

// The packets of secret_keys.gpg: two keys, each with a subkey.
enum Packet { rsaKey, rsaUserId, rsaCertification, rsaSubkey, rsaBinding, dsaKey, dsaUserId };

// Gives each test a session, two keys that can sign, and the packets of the file to change. A test
// works on copies of key or both, signs with owner or stranger, and reads the outcome from
// judged().
class KeyRings : public testing::Test {
protected:
    KeyRings()
    {
        // Signing asks for passphrases through the session. Two answers are ready, and a further
        // request would be refused.
        user->answers = {"secret", "secret"};
        session->setKeyPasswordListener(user);
    }

    std::vector<ZuPtr<BaseCert>> load(std::string data)
    {
        std::vector<ZuPtr<BaseCert>> keys;
        // The count that the loader returns has to agree with the certificates it has added,
        // whatever ring a test hands in.
        unsigned int const count = zuLoadKeyRing(keys, session, streamOver(data), 0);
        EXPECT_EQ(count, keys.size());
        return keys;
    }

    // The first key of the file with changed packets: how each of its certificates can be used, and whose it is.
    std::vector<std::string> judged(RawPackets const& changed)
    {
        std::vector<std::string> found;
        for (BaseCert* const key : load(joined(changed)))
            found.push_back(ownerOf(*key).substr(0, 6) + useOf(*key));
        return found;
    }

    // As gpg --export --armor writes them.
    static std::string armored(RawPackets const& packets)
    {
        std::string const data = joined(packets);
        // Base64 makes four letters of three bytes, so twice the size and 100 more hold the text
        // with its line ends and checksum: 300 bytes need 400 letters and have room for 700.
        std::string text(2 * data.size() + 100, '\0');
        ZuPtr<ZuStream> const target = streamOver(text);
        ZuPtr<EncodeStream> const encoder = EncodeStream::create(target, ZU_ENCODE_RADIX64, ZU_EOL_LF, 0);
        encoder->write(data.data(), static_cast<unsigned int>(data.size()));
        // Base64 works on groups of three bytes, so the encoder has to learn that no more follow
        // before the text is complete. The first zero left in the buffer then marks its end.
        encoder->close();
        text.resize(text.find('\0'));
        return "-----BEGIN PGP PUBLIC KEY BLOCK-----\n\n" + text + "-----END PGP PUBLIC KEY BLOCK-----\n";
    }

    // Signatures have the same date unless a test gives one, so tests about newer and older ones
    // must pass their own dates.
    RawPacket sign(PGPCert& signer, int type, RawPackets const& covered, std::string const& more = "",
                   unsigned int date = 0x60000000)
    {
        return signatureOn(session, signer, type, covered, more, date);
    }

    // Members are initialised in the order in which they stand here, and the later ones need the
    // earlier: signers needs the session, owner and stranger refer into signers, and key is cut
    // from both.
    ZuPtr<ZuSession> const session = zuCreateSession(L"");
    ZuPtr<KeyPassphrases> const user = makeObject<KeyPassphrases>();
    std::vector<ZuPtr<PGPCert>> const signers = keysOf(session, openPgpFile("secret_keys.gpg"));
    PGPCert& owner = *signers[0];
    // signers counts keys and subkeys but no other packets: 0 and 1 are the RSA key and its
    // subkey, 2 is the DSA key.
    PGPCert& stranger = *signers[2];
    RawPackets const both = packetsOf(openPgpFile("secret_keys.gpg"));
    // Packets 0 to 4, the whole first key with its subkey and binding.
    RawPackets const key{both.begin(), both.begin() + dsaKey};
};

TEST_F(KeyRings, ShowWhatGpgLists)
{
    for (char const* const name : {"public_keys.gpg", "secret_keys.gpg"}) {
        std::multiset<std::string> described;
        for (BaseCert* const found : load(openPgpFile(name)))
            described.insert(describe(*found));
        // Two empty lists would be equal and prove nothing.
        EXPECT_FALSE(described.empty());
        EXPECT_EQ(described, listedByGpg(std::filesystem::path(TEST_DATA_FOLDER) / "openpgp" / name)) << name;
    }
}

using Judged = std::vector<std::string>;

TEST_F(KeyRings, BelieveOnlyTheKeyItself)
{
    Judged const untouched = {"Rivest signs", "Rivest encrypts"};
    // All that follows is measured against this, so the test stops here if the unchanged key is
    // judged otherwise.
    ASSERT_EQ(judged(key), untouched);

    // Revocations, certifications and bindings by somebody else change nothing.
    RawPackets changed = key;
    changed.insert(changed.begin() + rsaUserId, sign(stranger, 0x20, {key[rsaKey]}));
    // The packet inserted above has moved the user id from 1 to 2, so 1 + 2 = 3 is the place right
    // behind it.
    changed.insert(changed.begin() + rsaUserId + 2, sign(stranger, 0x13, {key[rsaKey], key[rsaUserId]}));
    EXPECT_EQ(judged(changed), untouched);
    RawPacket const otherName = {PgpTag::userId, "Mallory"};
    changed = key;
    changed.insert(changed.begin() + rsaUserId, {otherName, sign(stranger, 0x13, {key[rsaKey], otherName})});
    EXPECT_EQ(judged(changed), untouched);
    changed = key;
    changed.insert(changed.begin() + rsaUserId, otherName);
    EXPECT_EQ(judged(changed), untouched) << "a name that nobody has signed";
    // A name without a signature is passed over above, where another name is signed. If the key
    // has no signature at all, it is accepted, and with no flags to limit it, it both signs and
    // encrypts.
    EXPECT_EQ(judged({key[rsaKey], key[rsaUserId]}), Judged{"Rivest signs encrypts"}) << "as older versions saved keys";
    // Nor does one that only claims to be the key's own.
    RawPacket forged = sign(stranger, 0x20, {key[rsaKey]});
    // The key id isn't covered by the signature, so the packet stays intact and now names the
    // owner. It can be told apart only by checking its numbers with the owner's key.
    forged.body.replace(forged.body.find(bigEndian(stranger.getKeyId(), 8)), 8, bigEndian(owner.getKeyId(), 8));
    changed = key;
    changed.insert(changed.begin() + rsaUserId, forged);
    EXPECT_EQ(judged(changed), untouched);
    changed = key;
    // The subkey stays in the list and keeps its use, but it is marked as unbound, as no signature
    // of the owner ties it to the key.
    changed[rsaBinding] = sign(stranger, 0x18, {key[rsaKey], key[rsaSubkey]});
    EXPECT_EQ(judged(changed), (Judged{"Rivest signs", "Rivest encrypts unbound"}));

    // Its own signature for another subkey.
    changed = key;
    // Key and subkey packets have the same body and differ in their tag, so the DSA key can stand
    // in for the subkey. The binding behind it is the owner's but was made over other data, hence
    // "bad" as well as "unbound".
    changed[rsaSubkey] = {PgpTag::secretSubkey, both[dsaKey].body};
    EXPECT_EQ(judged(changed), (Judged{"Rivest signs", "Rivest bad unbound"}));
}

TEST_F(KeyRings, SeeARevocationWhereverItStands)
{
    Judged const revoked = {"Rivest signs revoked", "Rivest encrypts revoked"};
    // The places are 1, 2, 4 and 5, the last being the end of the key. A revocation of the primary
    // key covers the subkey too, wherever it stands.
    for (unsigned int const place : {+rsaUserId, +rsaCertification, +rsaBinding, +dsaKey}) {
        RawPackets changed = key;
        changed.insert(changed.begin() + place, sign(owner, 0x20, {key[rsaKey]}));
        EXPECT_EQ(judged(changed), revoked) << place;
    }
    // Covers the primary key and the subkey, and counts against this subkey alone. At places 1 and
    // 2 it comes before the subkey that it withdraws.
    RawPacket const ofSubkey = sign(owner, 0x28, {key[rsaKey], key[rsaSubkey]});
    for (unsigned int const place : {+rsaUserId, +rsaCertification, +rsaBinding, +dsaKey}) {
        RawPackets changed = key;
        changed.insert(changed.begin() + place, ofSubkey);
        EXPECT_EQ(judged(changed), (Judged{"Rivest signs", "Rivest encrypts revoked"})) << place;
    }
    RawPackets changed = key;
    // The last two packets of the file are the second key's subkey and its binding, so size() - 2
    // is the subkey.
    RawPacket const replacement = {PgpTag::secretSubkey, both[both.size() - 2].body};
    // The old revocation stands right behind the new subkey here, and still has to hit the one it
    // was made for.
    changed.insert(changed.end(), {replacement, sign(owner, 0x18, {key[rsaKey], replacement}), ofSubkey});
    EXPECT_EQ(judged(changed), (Judged{"Rivest signs", "Rivest encrypts revoked", "Rivest encrypts"}));
}

TEST_F(KeyRings, GrowByAppendingArmoredFiles)
{
    std::string ring;
    // The revocation stands behind another key, and an older copy of its own follows.
    RawPackets const other{both.begin() + dsaKey, both.end()}, revocation = {sign(owner, 0x20, {key[rsaKey]})};
    // Each part gets an armor block of its own, so the loader has to go on behind the first END
    // line and gather what belongs to one key from several blocks.
    for (RawPackets const& part : {key, other, revocation, key})
        ring += armored(part) + "\n";
    std::vector<std::string> found;
    for (BaseCert* const each : load(ring))
        found.push_back(ownerOf(*each).substr(0, 6) + useOf(*each));
    // The order of the certificates isn't tested here. Two come from the other key and two from
    // each copy of the first, and both copies are revoked.
    std::ranges::sort(found);
    EXPECT_EQ(found,
              (std::vector<std::string>{"Elgama encrypts", "Elgama signs", "Rivest encrypts revoked",
                                        "Rivest encrypts revoked", "Rivest signs revoked", "Rivest signs revoked"}));
}

// Damage that hides a revocation would make the key look good.
TEST_F(KeyRings, AreReadToTheirEndOrNotAtAll)
{
    RawPackets const revocation = {sign(owner, 0x20, {key[rsaKey]})};
    std::string const first = joined(key), second = joined(revocation);
    std::string const text = armored(key), more = armored(revocation);
    // A place well behind the empty line that ends the armor's head, so that changes there hit the
    // encoded data.
    std::size_t const inData = more.find("\n\n") + 100;
    // Works on a copy. A length of 0 inserts, and one beyond the end cuts off the rest.
    auto const with = [](std::string changed, std::size_t at, std::size_t length, std::string const& replacement) {
        return changed.replace(at, length, replacement);
    };
    RawPacket newer = key[rsaKey];
    // A version byte and four bytes of date come first, so byte 5 is the algorithm.
    newer.body[5] = 22;
    // The last line that starts with "=" is the checksum: the line end, the sign and four letters
    // make six characters.
    std::string const withoutChecksum = with(more, more.rfind("\n="), 6, "");
    // A status of 0 means that the ring loads. In the cut comment, FD is the header of tag 61 and
    // BF announces 191 bytes, but at most 50 follow. Text around armor blocks is allowed, while
    // between binary packets a single stray byte makes the loader refuse everything.
    struct {
        char const* what;
        std::string ring;
        unsigned int status;
    } const cases[] = {
        {"as they are", first + second, 0},
        {"the revocation first", second + first, 0},
        {"a key of another kind between them", first + joined({newer}) + second, 0},
        {"a comment between them", first + joined({{61, "created by hand"}}) + second, 0},
        {"a cut comment between them", first + "\xFD\xBF" + second.substr(0, 50), ZuStatus::missingData},
        {"a letter between them", first + "x" + second, ZuStatus::invalidArgument},
        {"a zero between them", first + '\0' + second, ZuStatus::invalidArgument},
        {"an empty line between them", first + "\r\n" + second, ZuStatus::invalidArgument},
        {"armor behind them", first + more, ZuStatus::invalidArgument},
        {"damage in front", "x" + first + second, ZuStatus::invalidArgument},
        {"cut in a header", first + second.substr(0, 1), ZuStatus::invalidArgument},
        {"empty lines behind them", first + second + "\r\n\n", 0},
        {"empty lines around the armor", "\n \t\r\n" + text + "\n\n" + more + "\n", 0},
        {"text around the armor", text + "My old key:\n" + more + "Goodbye\n", 0},
        {"a missing last line", with(text, text.rfind("-----END"), 99, "") + more, 0},
        {"no empty line below the first", text + with(more, more.find("\n\n"), 1, ""), 0},
        {"no checksum", text + withoutChecksum, 0},
        {"an empty line in the data", text + with(withoutChecksum, more.find('\n', inData), 0, "\n"), 0},
        {"an empty line in the midst of one", text + with(withoutChecksum, inData + 1, 0, "\n\n"),
         ZuStatus::wrongCheckValue},
        {"a changed letter", text + with(more, inData, 1, more[inData] == 'A' ? "B" : "A"), ZuStatus::wrongCheckValue},
        {"a letter that is none of Base64", text + with(more, inData, 1, "*"), ZuStatus::wrongCheckValue},
        {"the same without a checksum", text + with(withoutChecksum, inData, 1, "*"), ZuStatus::wrongCheckValue},
    };
    for (auto const& [what, ring, status] : cases) {
        std::vector<ZuPtr<BaseCert>> found;
        EXPECT_EQ(statusOf([&] { found = load(ring); }), status) << what;
        // Wherever loading succeeds, the revocation must have been seen, also when it stands first
        // or behind a key that can't be used.
        for (BaseCert* const each : found)
            EXPECT_NE(useOf(*each).find("revoked"), std::string::npos) << what;
        // The key and its subkey, or nothing: no certificate may be left over from a ring that was
        // refused halfway.
        EXPECT_EQ(found.size(), status == 0 ? 2U : 0U) << what;
    }
}

// The last word on a key stands behind one of its copies only.
TEST_F(KeyRings, JudgeAllCopiesOfAKeyAlike)
{
    RawPackets const name = {key[rsaKey], key[rsaUserId]};
    // Subpackets again: key flags (0x1B) with the bit for signing, and the key's lifetime (9),
    // counted in seconds from its creation.
    std::string const maySign = "\x02\x1B\x02", forAnHour = "\x05\x09" + bigEndian(3600, 4);
    auto const certified = [&](int type, std::string const& more, unsigned int date) {
        RawPackets changed = key;
        changed[rsaCertification] = sign(owner, type, name, more, date);
        return changed;
    };
    RawPackets withoutSubkey = key;
    withoutSubkey.push_back(sign(owner, 0x28, {key[rsaKey], key[rsaSubkey]}));
    // each is what one copy should give. The second case has a lifetime of an hour in the older
    // signature and none in the newer, so the key must not show as expired. In the third the one
    // name is withdrawn, and no certificate is left.
    struct {
        char const* what;
        RawPackets older, newer;
        Judged each;
    } const cases[] = {
        {"revoked subkey", key, withoutSubkey, {"Rivest signs", "Rivest encrypts revoked"}},
        {"prolonged",
         certified(0x13, maySign + forAnHour, 0x60000000),
         certified(0x13, maySign, 0x60000001),
         {"Rivest signs", "Rivest encrypts"}},
        {"withdrawn name", certified(0x13, maySign, 0x60000000), certified(0x30, "", 0x60000001), {}},
    };
    for (auto const& [what, older, newer, each] : cases) {
        // Both orders are tried, because the dates have to decide and not the place in the ring.
        for (auto const& [first, second] : {std::pair(older, newer), std::pair(newer, older)}) {
            RawPackets ring = first;
            ring.insert(ring.end(), second.begin(), second.end());
            // Both copies must be judged alike, so the expected list is the same one twice.
            Judged both = each;
            both.insert(both.end(), each.begin(), each.end());
            EXPECT_EQ(judged(ring), both) << what;
        }
    }
}

TEST_F(KeyRings, LetTheNewestSignatureDecide)
{
    RawPacket const name = {PgpTag::userId, "Second"};
    RawPackets const covered = {key[rsaKey], name};
    // The three dates follow one another by a second: certified, withdrawn, certified again.
    RawPacket const certified = sign(owner, 0x13, covered, "", 0x60000001);
    RawPacket const withdrawn = sign(owner, 0x30, covered, "", 0x60000002);
    RawPacket const again = sign(owner, 0x13, covered, "", 0x60000003);
    Judged const without = {"Rivest signs", "Rivest encrypts"};
    Judged const with = {"Rivest signs", "Rivest encrypts", "Second signs", "Second encrypts"};
    auto const judge = [&](RawPackets const& more) {
        RawPackets changed = key;
        // Behind the first name's certification and before the subkey, where further names of a
        // key belong.
        changed.insert(changed.begin() + rsaSubkey, more.begin(), more.end());
        return judged(changed);
    };
    // Each of the two keys appears once with each name, which makes four certificates.
    EXPECT_EQ(judge({name, certified}), with);
    // The withdrawal stands first but is the newer one. With the still newer certification, below,
    // the name counts again.
    EXPECT_EQ(judge({name, withdrawn, certified}), without);
    EXPECT_EQ(judge({name, again, withdrawn, certified}), with);
}

// People replace their subkeys from time to time.
TEST_F(KeyRings, FindTheSubkeyThatIsStillInUse)
{
    auto const found = [&](RawPackets const& packets) {
        ZuPtr<CertStoreCollection> const store = CertStoreCollection::create(session, ZuStoreType::memory);
        for (BaseCert* const each : load(joined(packets)))
            store->add(each, 0, nullptr);
        return useOf(*interfaceOf<BaseCert>(
            +store->findBySubject(L"rsa@example.org", ZuSubjectSearch::email | ZuSubjectSearch::toEncrypt)));
    };
    RawPackets changed = key;
    changed.push_back(sign(owner, 0x28, {key[rsaKey], key[rsaSubkey]}));
    // A revoked subkey is still found when there is no other, and the caller sees from its faults
    // that it is revoked.
    EXPECT_EQ(found(changed), " encrypts revoked") << "the other one couldn't be written for at all";
    RawPacket const replacement = {PgpTag::secretSubkey, both[both.size() - 2].body};
    changed.insert(changed.end(), {replacement, sign(owner, 0x18, {key[rsaKey], replacement})});
    // The replacement was added to the store after the revoked subkey, and the search must prefer
    // it all the same.
    EXPECT_EQ(found(changed), " encrypts");
}

// Whoever binds another's signing key to his own would pass for the author of what it signed.
TEST_F(KeyRings, AdoptNoSigningKeyThatDoesntAgree)
{
    // The stranger's primary key, dressed as a subkey of the owner.
    RawPacket const subkey = {PgpTag::secretSubkey, both[dsaKey].body};
    RawPackets const covered = {key[rsaKey], subkey};
    std::string const maySign = "\x02\x1B\x02";
    RawPackets changed = key;
    changed.insert(changed.end(), {subkey, sign(owner, 0x18, covered, maySign)});
    // The owner's binding allows signing, but the subkey itself hasn't agreed. It stays in the
    // list without any use.
    EXPECT_EQ(judged(changed).back(), "Rivest");

    // Type 0x19 is the subkey's consent, made with its own key over the same two packets as the
    // binding.
    std::string const agreed = sign(stranger, 0x19, covered).body;
    // The consent is embedded in the binding as a subpacket of type 0x20. Its length counts the
    // type byte, hence the 1. A single length byte does only below 192; a longer signature would
    // need the two-byte form.
    changed.back() = sign(owner, 0x18, covered, maySign + static_cast<char>(agreed.size() + 1) + "\x20" + agreed);
    EXPECT_EQ(judged(changed).back(), "Rivest signs");
}

TEST_F(KeyRings, LoseOnlyTheKeyThatTheyCantUse)
{
    Judged const others = {"Elgama signs", "Elgama encrypts"};
    RawPackets changed = both;
    changed[rsaKey].body[5] = 22;
    // The subkey goes with its primary key, while the second key isn't touched.
    EXPECT_EQ(judged(changed), others) << "unknown algorithm";
    changed = both;
    changed[rsaUserId].body.clear();
    EXPECT_EQ(judged(changed), others) << "no name";
    // Photos are no names, and a certificate without one would end every search.
    changed = both;
    changed.insert(changed.begin() + rsaUserId, {PgpTag::userAttribute, "photo"});
    // Two certificates for each of the two keys: the photo adds none and costs none.
    EXPECT_EQ(judged(changed).size(), 4u);
    // Each subkey with each name would take more memory than there is.
    changed = both;
    RawPackets const named = {{PgpTag::userId, "name"}, sign(owner, 0x13, {key[rsaKey], {PgpTag::userId, "name"}})};
    // With the first name there would be 1001 names for two keys, that is 2002 certificates. The
    // loader gives up this key and goes on with the next.
    for (int i = 0; i < 1000; ++i)
        changed.insert(changed.begin() + rsaSubkey, named.begin(), named.end());
    EXPECT_EQ(judged(changed), others) << "too many certificates";

    std::string cut = openPgpFile("secret_keys.gpg");
    // The last packet is now a byte shorter than its header says. Unlike a key of an unknown kind,
    // this makes the loader refuse the whole ring.
    cut.pop_back();
    EXPECT_EQ(statusOf([&] { load(cut); }), ZuStatus::invalidArgument);
}

// Each certificate by itself, and as a key that others read, too: with its end, its use and its revocations.
TEST_F(KeyRings, AreSavedInStoresWithAllThatIsKnownOfThem)
{
    // Collects texts in a multiset, so that the order within a store doesn't matter but the number
    // of equal entries does.
    auto const describeAll = [](ZuCertificateStore& store) {
        std::multiset<std::string> all;
        for (auto const members = store.getIterator(0); ZuPtr<ZuCertificate> const found = members->next();)
            all.insert(describe(*interfaceOf<BaseCert>(+found)));
        return all;
    };
    // What the second name's signature says counts for the key.
    RawPacket const name = {PgpTag::userId, "Second"};
    RawPackets prolonged = key;
    prolonged.insert(prolonged.begin() + rsaSubkey,
                     {name, sign(owner, 0x13, {key[rsaKey], name}, "\x05\x09" + bigEndian(0x50000000, 4))});
    auto const keys = load(openPgpFile("public_keys.gpg") + joined(prolonged));

    ZuPtr<CertStoreCollection> store = CertStoreCollection::create(session, ZuStoreType::memory);
    for (BaseCert* const found : keys)
        store->add(found, 0, nullptr);
    auto const before = describeAll(*store);
    // The store must have taken every certificate and merged none, or the comparisons below would
    // miss the loss.
    EXPECT_EQ(before.size(), keys.size());
    // The second round saves what was itself loaded, so it also finds things that survive the
    // first save but aren't kept for the next.
    for (int i = 0; i < 2; ++i) {
        ZuBuffer saved;
        saved.allocate(store->sizeMax(0));
        ASSERT_EQ(store->save(saved, saved.size(), 0), saved.size());
        store = CertStoreCollection::create(session, ZuStoreType::memory);
        store->load(saved, saved.size(), 0);
        EXPECT_EQ(describeAll(*store), before);
    }

    std::vector<ZuPtr<BaseCert>> all = keys, back;
    ZuBuffer payload;
    unsigned int const size = zuSavePayload(all, payload);
    EXPECT_EQ(zuLoadKeyRing(back, session, payload.bytes(), size, 0), keys.size());
    TemporaryFolder const folder;
    writeFile(folder / "saved", {reinterpret_cast<char const*>(payload.bytes()), size});
    auto const listed = listedByGpg(folder / "saved");
    // Compared as sets, so equal entries count once on either side.
    EXPECT_EQ(std::set(listed.begin(), listed.end()), std::set(before.begin(), before.end()));
    std::vector<ZuPtr<BaseCert>> none;
    EXPECT_EQ(statusOf([&] { zuSavePayload(none, payload); }), ZuStatus::invalidArgument);
}

// What belongs to the user lies in folders of the test.
class KeyRingStores : public KeyRings {
protected:
    // The folder is a member and therefore exists when this body runs.
    KeyRingStores() { setenv("XDG_DATA_HOME", folder.path().c_str(), 1); }

    TemporaryFolder const folder;
};

TEST_F(KeyRingStores, FindKeysForAllThreads)
{
    writeFile(folder / "secret.gpg", openPgpFile("secret_keys.gpg"));
    writeFile(folder / "public.gpg", openPgpFile("public_keys.gpg"));
    session->setPath(WidePath(folder / "secret.gpg"), ZuSession::secretKeyRing);
    // Set before the threads start and removed after the last one has answered, because changing
    // the environment while another thread reads it is undefined.
    setenv("ZU_OPENPGP_PUBLIC_RING", (folder / "public.gpg").c_str(), 1);

    constexpr unsigned int ownKeys = 0xF0001, addressBook = 0xF0002;
    constexpr int threads = 4;
    std::vector<std::future<bool>> found;
    for (int i = 0; i < threads; ++i) {
        // The launch policy forces real threads; by default the work might wait until get() and
        // run one after the other. The references stay valid because every answer is fetched
        // before the test ends.
        found.push_back(std::async(std::launch::async, [&] {
            using namespace ZuSubjectSearch;
            // Every thread opens both stores for itself but on the one session, so that they meet
            // while the rings are read.
            auto const own = zuCreateCertificateStore(session, ownKeys, nullptr);
            auto const others = zuCreateCertificateStore(session, addressBook, nullptr);
            // The address is written in capitals on purpose: the search must not depend on their
            // use.
            ZuPtr<ZuCertificate> const mine = own->findBySubject(L"RSA@example.org", email | toEncrypt);
            ZuPtr<ZuCertificate> const friendly = others->findBySubject(L"classic@example.org", email | toSign);
            ZuBuffer hash;
            return mine && mine->hasPrivateKey() && mine->isEncryptionKey() && friendly && friendly->isSigningKey() &&
                   friendly->getBlob(hash, ZuCertificateInfo::publicKeySha1);
        }));
    }
    for (std::future<bool>& answer : found)
        EXPECT_TRUE(answer.get());
    unsetenv("ZU_OPENPGP_PUBLIC_RING");
}

// To decrypt it the reader would ask for the very store that is being opened.
TEST_F(KeyRingStores, DontWaitForThemselvesWhenTheFileIsAMessage)
{
    constexpr unsigned int keyRingOnly = 0x80001;
    writeFile(folder / "message.gpg", openPgpFile("message_for_rsa.gpg"));
    session->setPath(WidePath(folder / "message.gpg"), ZuSession::secretKeyRing);
    // Any error will do. What counts is that the call comes back.
    EXPECT_NE(statusOf([&] { zuCreateCertificateStore(session, keyRingOnly, nullptr); }), 0u);
    session->setPath(L"/missing", ZuSession::secretKeyRing);
    // A ring that doesn't exist is no error: there is no store then, and nothing is thrown.
    EXPECT_FALSE(zuCreateCertificateStore(session, keyRingOnly, nullptr));
}

} // namespace
