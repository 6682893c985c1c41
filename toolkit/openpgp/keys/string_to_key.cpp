#include "openpgp/keys/string_to_key.h"

#include "crypto/provider/openssl_binding.h"
#include "openpgp/keys/key_lookup.h"
#include "openpgp/keys/key_passphrase.h"
#include "openpgp/packets/algorithm_ids.h"

#include <Brimcore/foundation/text_conversion.h>

#include <algorithm>
#include <string_view>

namespace {

constexpr unsigned int mostHashes = 8;
// The hashes are fed repetitions of salt and passphrase; single ones are too short to keep them busy.
constexpr std::size_t blockSize = 16384;

// In front of the specifier stand the byte that says there is one, and the cipher.
constexpr unsigned int specifierOffset = 2;
constexpr unsigned char firstWithSpecifier = 254;

struct Specifier {
    unsigned int size;
    unsigned char hash;
    std::span<unsigned char const> salt;
    // Bytes to hash; salt and passphrase go in whole once at least.
    unsigned long long count = 0;
};

Specifier readSpecifier(std::span<unsigned char const> data)
{
    constexpr unsigned char simple = 0, salted = 1, iterated = 3;
    constexpr std::size_t saltSize = 8;
    unsigned char const type = data.empty() ? 0xFF : data[0];
    if (type == simple && data.size() >= 2)
        return {2, data[1], {}};
    if (type == salted && data.size() >= 2 + saltSize)
        return {2 + saltSize, data[1], data.subspan(2, saltSize)};
    if (type == iterated && data.size() >= 3 + saltSize) {
        unsigned int const coded = data[2 + saltSize];
        return {3 + saltSize, data[1], data.subspan(2, saltSize), (16ULL + (coded & 15)) << ((coded >> 4) + 6)};
    }
    throw ZuException(ZuStatus::invalidArgument);
}

class HashInput {
public:
    HashInput(Specifier const& specifier, std::string_view passphrase)
    {
        std::size_t const unit = specifier.salt.size() + passphrase.size();
        total_ = std::max<unsigned long long>(specifier.count, unit);
        if (unit == 0)
            return;
        std::size_t const repetitions = std::clamp<std::size_t>(blockSize / unit, 1, total_ / unit + 1);
        block_.allocate(repetitions * unit);
        for (unsigned char* out = block_.bytes(); out < block_.bytes() + block_.size();)
            out = std::ranges::copy(passphrase, std::ranges::copy(specifier.salt, out).out).out;
    }

    void feed(ZuHash& hash) const
    {
        for (unsigned long long left = total_; left > 0;) {
            auto const size = static_cast<unsigned int>(std::min<unsigned long long>(left, block_.size()));
            hash.calculate(block_.bytes(), size);
            left -= size;
        }
    }

private:
    SimpleSecureBuffer block_;
    unsigned long long total_;
};

// Where a key is longer than a digest, further hashes begin with one more zero byte each.
void deriveKey(ZuSession* session, unsigned short algorithm, HashInput const& input, std::span<unsigned char> key)
{
    constexpr unsigned char zeros[mostHashes] = {};
    for (unsigned int i = 0; !key.empty(); ++i) {
        ZuPtr<ZuHash> const hash = zuCreateHash(session, algorithm);
        hash->calculate(zeros, i);
        input.feed(*hash);
        SimpleSecureBuffer digest;
        hash->getHashValue(digest);
        std::size_t const size = std::min<std::size_t>(key.size(), digest.size());
        std::copy_n(digest.bytes(), size, key.data());
        key = key.subspan(size);
    }
}

} // namespace

bool zuDecodeS2K(ZuSession* session, unsigned char* key, unsigned int& specifierLength, unsigned int keyLength,
                 unsigned char const* specifier, unsigned int available, char const* keyName, char* passphrase)
{
    if (!session || !specifier || !key)
        throw ZuException(ZuStatus::missingObject);
    Specifier const how = readSpecifier({specifier, available});
    specifierLength = how.size;
    unsigned int digestLength = 0;
    unsigned short const algorithm = zuPGPHash2CALG(how.hash, &digestLength);
    if (keyLength == 0 || keyLength > mostHashes * digestLength)
        throw ZuException(ZuStatus::invalidArgument);

    SimpleSecureBuffer answer;
    if (!passphrase) {
        ZUBRIPW request(session, ZuString(keyName, -1, zuCodePageNative), keyName ? ZUBRIPW::namedKey : 0);
        if (request.getPW(answer, 0, true) != ZuPasswordListener::given)
            return false;
        passphrase = reinterpret_cast<char*>(answer.bytes());
    }
    deriveKey(session, algorithm, HashInput(how, passphrase), {key, keyLength});
    return true;
}

ZuPtr<CryptoKey> zuGetPGPPassKey(ZuArchiveContext* context, unsigned char const* protection, unsigned int available,
                                 char* passphrase, unsigned int& consumed, bool secretKey)
{
    if (!context || !protection || !passphrase)
        throw ZuException(ZuStatus::missingObject);
    consumed = 0;
    if (available == 0)
        throw ZuException(ZuStatus::invalidArgument);
    ZuPtr<ZuSession> const session = context->getSession();
    unsigned int keyLength = 0;
    SimpleSecureBuffer key;
    unsigned short cipher;
    if (secretKey && protection[0] < firstWithSpecifier) {
        // This key is older than specifiers.
        cipher = zuPGPCrypt2CALG(protection[0], keyLength);
        ZuPtr<ZuHash> const hash = zuCreateHash(session, ZU_HASH_MD5);
        hash->calculate(passphrase, std::string_view(passphrase).size());
        hash->getHashValue(key);
        if (keyLength > key.size())
            throw ZuException(ZuStatus::cipherFailed);
        consumed = 1;
    } else {
        if (available < specifierOffset)
            throw ZuException(ZuStatus::invalidArgument);
        cipher = zuPGPCrypt2CALG(protection[1], keyLength);
        key.allocate(keyLength);
        unsigned int length = 0;
        if (!zuDecodeS2K(session, key.bytes(), length, keyLength, protection + specifierOffset,
                         available - specifierOffset, nullptr, passphrase))
            throw ZuException(ZuStatus::cipherFailed);
        consumed = specifierOffset + length;
    }
    return zuGetProvider(context)->createKey(cipher, key.bytes(), keyLength, 0, 1);
}

bool isKeptElsewhere(std::span<unsigned char const> secretPart)
{
    constexpr unsigned char mark = 101;
    return secretPart.size() > specifierOffset && secretPart[0] >= firstWithSpecifier &&
           secretPart[specifierOffset] == mark;
}

void requireKnownProtection(std::span<unsigned char const> secretPart)
{
    bool const oldForm = !secretPart.empty() && secretPart[0] < firstWithSpecifier;
    if (secretPart.empty() || (!oldForm && secretPart.size() < specifierOffset))
        throw ZuException(ZuStatus::cipherFailed);
    if (!oldForm)
        zuPGPHash2CALG(readSpecifier(secretPart.subspan(specifierOffset)).hash, nullptr);
    unsigned int keyLength = 0;
    ZuAlg const* cipher = nullptr;
    zuIsAlgorithmValid(zuPGPCrypt2CALG(secretPart[oldForm ? 0 : 1], keyLength), &cipher);
    if (!cipher || !boundAlgorithm(*cipher).cfb)
        throw ZuException(ZuStatus::unknownAlgorithm);
}
