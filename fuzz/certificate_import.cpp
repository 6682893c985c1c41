// Files of certificates and keys, and what is read from the certificates in them.

#include "crypto/certificates/certificate_id.h"
#include "crypto/certificates/x509_certificate.h"

#include "crypto/test_session.h"

#include <Brimcore/crypto/certificate_functions.h>

// Each input is imported as a store of certificates, and every certificate in it is asked for its
// texts, dates, ID, flags and a name. The answers are ignored: a ZuException is an accepted
// outcome, so only crashes and other exceptions count.
extern "C" int LLVMFuzzerTestOneInput(unsigned char const* data, std::size_t size)
{
    static ZuPtr<TestSession> const session = makeObject<TestSession>();
    // Filled anew each time, because the session is kept between inputs.
    session->passphrases = {"secret"};
    try {
        ZuPtr<ZuCertificateStore> const store = zuCreateCertificate(session, data, size, nullptr, 0);
        auto const certificates = store ? store->getIterator(0) : nullptr;
        while (ZuPtr<ZuCertificate> const certificate = certificates ? certificates->next() : nullptr) {
            // Kinds are 0x10000 apart, and each is asked for as text and as date alike.
            for (unsigned int kind = 0; kind <= ZuCertificateInfo::keyAlgorithm; kind += 0x10000) {
                ZuString text;
                certificate->getText(text, kind);
                certificate->getText(text, kind | ZuCertificateInfo::shortName);
                ZuDate date;
                certificate->getDate(date, kind);
            }
            CertificateID id;
            certificate->getCertificateID(id);
            certificate->getFlags();
            certificate->hasName(L"name", 7);
        }
    } catch (ZuException const&) {
    }
    return 0;
}
