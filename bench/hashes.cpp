// The toolkit's checksums and digests, beside the functions of zlib and libdeflate, and beside
// openssl speed -bytes 16384 -evp NAME.

#include "crypto/provider/crypto_provider.h"

#include <benchmark/benchmark.h>
#include <libdeflate.h>
#include <zlib.h>

#include <vector>

namespace {

// 16 KiB, the same block size as in the openssl command above, so that the rates can be compared.
std::vector<unsigned char> const data(16384, 'x');

void toolkitHash(benchmark::State& state, unsigned int algorithm)
{
    ZuPtr<DefCryptoProvider> const provider = DefCryptoProvider::create();
    // Identifiers below 0x8000 come from the toolkit's own function, the others from the provider.
    // Either way the object is made once, outside the loop.
    ZuPtr<ZuHash> const hash = algorithm < 0x8000 ? zuCreateHash(nullptr, algorithm) : provider->createHash(algorithm);
    for (auto _ : state)
        hash->calculate(data.data(), data.size());
    state.SetBytesProcessed(state.iterations() * data.size());
}
BENCHMARK_CAPTURE(toolkitHash, crc32, ZU_HASH_CRC32);
BENCHMARK_CAPTURE(toolkitHash, crc24, ZU_HASH_CRC24);
BENCHMARK_CAPTURE(toolkitHash, adler32, ZU_HASH_ADLER32);
BENCHMARK_CAPTURE(toolkitHash, sha1, ZU_HASH_SHA1);
BENCHMARK_CAPTURE(toolkitHash, sha256, ZU_HASH_SHA256);

// Works for zlib's and libdeflate's functions alike, as both take the value so far, the data and
// its size.
template <class Function>
void checksum(benchmark::State& state, Function function)
{
    unsigned long value = 0;
    // Each result is the starting value of the next call, so the calls depend on one another and
    // none can be left out or merged.
    for (auto _ : state)
        benchmark::DoNotOptimize(value = function(value, data.data(), data.size()));
    state.SetBytesProcessed(state.iterations() * data.size());
}
BENCHMARK_CAPTURE(checksum, crc32_zlib, crc32);
BENCHMARK_CAPTURE(checksum, crc32_libdeflate, libdeflate_crc32);
BENCHMARK_CAPTURE(checksum, adler32_zlib, adler32);
BENCHMARK_CAPTURE(checksum, adler32_libdeflate, libdeflate_adler32);

} // namespace
