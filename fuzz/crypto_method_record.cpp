// The header of a strongly encrypted entry, up to the test of the password.

#include "crypto/strong_encryption/crypto_method.h"

#include <vector>

extern "C" int LLVMFuzzerTestOneInput(unsigned char const* data, std::size_t size)
{
    ZuPtr<CryptoMethod> const method = makeObject<CryptoMethod>(nullptr);
    try {
        method->load(data, size, 0);
        for (unsigned int const form : {1, 2}) {
            std::vector<unsigned char> record(method->sizeMax(form));
            method->save(record.data(), record.size(), form);
            method->isEqual(data, size, form);
        }
        // Deriving a key as slowly as the record may ask for would stop the fuzzer.
        constexpr unsigned char slowVersion = 4;
        if (data[0] == slowVersion)
            return 0;
        method->deriveKey("password", 8);
        constexpr unsigned char iv[16] = {};
        ZuPtr<ZuCryptoMethod> const entry = method->adjustKey(iv, sizeof iv);
        entry->isValid(entry->createDecryptor(iv, sizeof iv), sizeof iv, iv);
    } catch (ZuException const&) {
    }
    return 0;
}
