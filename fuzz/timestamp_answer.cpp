// What a time-stamp authority answers, and the token in it.

#include "zip/signature/timestamp.h"

#include <Brimcore/crypto/crypto_provider.h>

namespace {

// The seed is the answer to it.
ZuBuffer makeRequest(ZuBuffer const& digest)
{
    ZuBuffer nonce;
    nonce.assign("12345678", 8);
    return ZipTimestamp::createRequest(zuGetDefaultProvider(), ZU_HASH_SHA256, digest, nullptr, nonce);
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(unsigned char const* data, std::size_t size)
{
    static ZuPtr<ZuSession> const session = zuCreateSession(nullptr);
    ZuBuffer digest, answer;
    // The text has exactly 32 characters, and the terminating null stays out.
    digest.assign("a digest of SHA-256 has 32 bytes", 32);
    // Made once, from a fixed digest and nonce, so that the same input meets the same request in
    // every run.
    static ZuBuffer const request = makeRequest(digest);
    answer.assign(size ? data : nullptr, size);
    try {
        ZuPtr<ZipTimestamp> const timestamp = makeObject<ZipTimestamp>(session);
        timestamp->takeResponse(request, answer);
        // Checks against the digest that went into the request, and only if takeResponse didn't
        // throw.
        timestamp->verify(ZU_HASH_SHA256, digest, ZuDate::currentTime());
    } catch (ZuException const&) {
    }
    return 0;
}
