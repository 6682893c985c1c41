// The key of an archive, encrypted for the holder of a certificate.

#include "crypto/certificates/keychain_certificate.h"
#include "crypto/provider/crypto_key.h"

#include "crypto/test_certificates.h"
#include "crypto/test_session.h"

extern "C" int LLVMFuzzerTestOneInput(unsigned char const* data, std::size_t size)
{
    static ZuPtr<TestSession> const session = makeObject<TestSession>();
    static ZuPtr<X509CertApple> const certificate =
        makeCertificate({.subject = {{NID_commonName, "holder"}}}).object(true);
    try {
        certificate->importKey(session, data, size, 0);
    } catch (ZuException const&) {
    }
    return 0;
}
