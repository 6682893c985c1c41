// Keys from passphrases, and large key rings, beside gpg.

#include "archive_benchmark.h"

#include "openpgp/keys/string_to_key.h"

#include <Brimcore/openpgp/key_ring.h>

#include "openpgp/key_fixture.h"

namespace {

// Measures deriving a key from a passphrase and loading a ring of 5000 certificates, each with a
// primary key and a subkey. makeSamples has gpg generate a single RSA key and builds the whole
// ring from its material, as generating thousands would take far too long. For each certificate it
// signs with the secret packets, then cuts them down to public ones and writes those.
constexpr unsigned int keys = 5000;

std::string const gpg = "gpg --homedir home --batch --quiet --pinentry-mode loopback ";

} // namespace

// Keys of different ages are different keys, also where their numbers are the same.
void makeSamples()
{
    run("mkdir -m 700 home && : > empty && " + gpg + "--passphrase secret --s2k-count 65011712 -o empty.gpg -c empty");
    run(gpg + "--passphrase '' --quick-gen-key someone rsa2048 && " + gpg + "--export-secret-keys > secret.gpg");
    // gpg leaves an agent running for this home directory, which isn't needed once the key is
    // exported.
    run("gpgconf --homedir home --kill all");
    ZuPtr<ZuSession> const session = zuCreateSession(nullptr);
    RawPacket const key = packetsOf(readFile("secret.gpg")).front();
    std::ofstream ring("ring.gpg", std::ios::binary);
    for (unsigned int i = 0; i < keys; ++i) {
        RawPacket const name = {PgpTag::userId, "Number " + std::to_string(i)};
        RawPackets parts = {key, {PgpTag::secretSubkey, key.body}};
        // Bytes 1 to 4, behind the version, hold the creation time. It goes into the fingerprint,
        // so a new time makes another key of the same numbers.
        for (RawPacket& part : parts)
            part.body.replace(1, 4, bigEndian(0x50000000 + i, 4));
        // Filled before the loop below cuts the parts, since signing needs the secret packets.
        ZuPtr<PGPCert> const signer = PGPCert::create();
        signer->addPacket(session, packetObject(parts[0]), true);
        signer->addPacket(session, packetObject(name), true);
        for (RawPacket& part : parts) {
            part.tag = part.tag == PgpTag::secretKey ? PgpTag::publicKey : PgpTag::publicSubkey;
            // The body of a secret key begins with that of the public key, so cutting it there
            // leaves a valid public packet.
            part.body.resize(packetObject(part)->getPublicKeyBodyLength());
        }
        // Each signature follows the packet it covers: 0x13 certifies the name, 0x18 binds the
        // subkey. Their time is later than that of the youngest key, 0x50000000 + 4999.
        ring << joined({parts[0], name, signatureOn(session, *signer, 0x13, {parts[0], name}, "", 0x60000000), parts[1],
                        signatureOn(session, *signer, 0x18, parts, "", 0x60000000)});
    }
}

namespace {

void deriveKey()
{
    // AES-256, and SHA-256 over the most bytes that can be asked for.
    unsigned char const protection[] = {4, 9, 3, 8, 1, 2, 3, 4, 5, 6, 7, 8, 0xFF};
    char passphrase[] = "secret";
    unsigned int consumed = 0;
    zuGetPGPPassKey(zuCreateArchiveContext(zuCreateSession(nullptr)), protection, sizeof protection, passphrase,
                    consumed, false);
}

void loadKeyRing()
{
    std::vector<ZuPtr<BaseCert>> certificates;
    // Subkeys are counted too: 5000 certificates make 10,000 keys.
    if (zuLoadKeyRing(certificates, zuCreateSession(nullptr), L"ring.gpg", 0) != 2 * keys)
        throw std::runtime_error("Keys are missing");
}

MEASURE(keyFromPassphrase, deriveKey());
COMPARE(keyFromPassphrase_gpg, gpg + "--passphrase secret -o out -d empty.gpg");
MEASURE(largeKeyRing, loadKeyRing());
COMPARE(largeKeyRing_gpg, "gpg --homedir home --batch --show-keys ring.gpg");

} // namespace
