// Beside it: openssl speed -evp aes-256-cbc -bytes 16384, and with -decrypt.

#include "crypto/strong_encryption/crypto_method.h"

#include <benchmark/benchmark.h>

#include <vector>

namespace {

// Measures AES-256 in three ways: a running transform fed with 16 KiB at a time, the setup of
// provider, method and derived key, and a file of 64 KiB that gets a transform of its own. The
// last two are to be compared, since the setup is paid again for each small file.
constexpr unsigned int callSize = 16384;
constexpr unsigned char iv[16] = {1, 2, 3};

void transformData(benchmark::State& state, bool encrypt)
{
    ZuPtr<DefCryptoProvider> const provider = DefCryptoProvider::create();
    ZuPtr<CryptoKey> const key = provider->createKey(ZU_ENCRYPT_AES_256, nullptr, 256, false);
    ZuPtr<ZuDataTransform> const transform = provider->createTransform(encrypt, key, iv, sizeof iv, nullptr, 0);
    // The output has room for one more AES block than the input, as padding or bytes held back
    // from an earlier call can make it longer.
    std::vector<unsigned char> in(callSize), out(callSize + 16);
    // The transform is made before the loop and goes on through all iterations, so only the work
    // on the data is timed.
    for (auto _ : state)
        benchmark::DoNotOptimize(transform->transform(in.data(), callSize, out.data(), out.size(), false));
    state.SetBytesProcessed(state.iterations() * callSize);
}
BENCHMARK_CAPTURE(transformData, encrypt, true);
BENCHMARK_CAPTURE(transformData, decrypt, false);

// Everything that a small file needs anew; it should take less than encryptSmallFile.
void setUpKeys(benchmark::State& state)
{
    for (auto _ : state) {
        ZuPtr<DefCryptoProvider> const provider = DefCryptoProvider::create();
        ZuPtr<CryptoMethod> const method = makeObject<CryptoMethod>(nullptr);
        method->init(ZuEncryptFlag::password, ZU_ENCRYPT_AES_256, 256);
        method->deriveKey("password", 8);
        benchmark::DoNotOptimize(method->adjustKey(iv, sizeof iv)->createEncryptor(iv, sizeof iv));
    }
}
BENCHMARK(setUpKeys);

void encryptSmallFile(benchmark::State& state)
{
    ZuPtr<DefCryptoProvider> const provider = DefCryptoProvider::create();
    ZuPtr<CryptoKey> const key = provider->createKey(ZU_ENCRYPT_AES_256, nullptr, 256, false);
    std::vector<unsigned char> in(65536), out(in.size() + 16);
    for (auto _ : state) {
        // Made within the loop, because the final true in the call below ends the stream and the
        // next file needs a new one.
        ZuPtr<ZuDataTransform> const encryptor = provider->createTransform(true, key, iv, sizeof iv, nullptr, 0);
        benchmark::DoNotOptimize(encryptor->transform(in.data(), in.size(), out.data(), out.size(), true));
    }
}
BENCHMARK(encryptSmallFile);

} // namespace
