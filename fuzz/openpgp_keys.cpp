// A key ring, and session keys for the secret keys in it.

#include "openpgp/keys/key_material.h"

#include <Brimcore/archive/session.h>
#include <Brimcore/openpgp/key_ring.h>

#include <algorithm>
#include <cstdlib>

namespace {

// Behind a version and a hidden recipient stand the algorithm and the input's last bytes.
void importSessionKey(ZuSession* session, BaseCert& key, std::span<unsigned char const> input)
{
    constexpr std::size_t longest = 300;
    ZuString algorithm;
    key.getText(algorithm, ZuCertificateInfo::keyAlgorithm);
    std::vector<unsigned char> packet(9);
    packet.push_back(algorithm == L"RSA" ? 1 : 16);
    auto const end = input.last(std::min(longest, input.size()));
    packet.insert(packet.end(), end.begin(), end.end());
    key.importKey(session, packet.data(), static_cast<unsigned int>(packet.size()), PGPCert::Key::openPgpForm);
}

// A certificate that comes back from its saved form must not be good for more than before, nor bring others along.
void saveAndLoad(ZuSession* session, BaseCert& key)
{
    ZuBuffer saved;
    unsigned int const size = key.sizeMax(0);
    if (size == 0)
        return;
    key.save(saved.allocate(size), size, 0);
    std::vector<ZuPtr<BaseCert>> back;
    zuLoadKeyRing(back, session, saved.bytes(), size, 0);
    if (back.size() != 1 || back[0]->check(0, nullptr) != key.check(0, nullptr) ||
        back[0]->isSigningKey() != key.isSigningKey() || back[0]->isEncryptionKey() != key.isEncryptionKey())
        std::abort();
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(unsigned char const* data, std::size_t size)
{
    static ZuPtr<ZuSession> const session = zuCreateSession(nullptr);
    std::vector<unsigned char> input(data, data + size);
    std::vector<ZuPtr<BaseCert>> keys;
    try {
        zuLoadKeyRing(keys, session, input.data(), static_cast<unsigned int>(size), 0);
    } catch (ZuException const&) {
    }
    for (BaseCert* const key : keys) {
        try {
            ZuBuffer blob;
            key->getBlob(blob, ZuCertificateInfo::sha1);
            key->hasName(L"name", 3);
            saveAndLoad(session, *key);
            if (key->hasPrivateKey())
                importSessionKey(session, *key, input);
            key->getBlob(blob, ZuCertificateInfo::publicKeySha1);
        } catch (ZuException const&) {
        }
    }
    return 0;
}
