// Getting at certificates: from the session's stores, from files, from memory.

#pragma once

#include <Brimcore/crypto/certificate_store.h>

class ZuStream;

// The low half of a store's type.
namespace ZuStoreType {

// These decrypt what is encrypted for their owner. On the disk they are encrypted too: adding one fails unless the
// session has a listener for the passwords of keys.
inline constexpr unsigned int ownKeys = 1;
inline constexpr unsigned int addressBook = 2;
inline constexpr unsigned int authorities = 4;
inline constexpr unsigned int roots = 5;
inline constexpr unsigned int memory = 32;
// The name is the path of a certificate file.
inline constexpr unsigned int file = 33;

} // namespace ZuStoreType

BRIMCORE_FUNCTION ZuPtr<ZuCertificateStore> zuCreateCertificateStore(ZuSession* session, unsigned int type,
                                                                     wchar_t const* name);
BRIMCORE_FUNCTION ZuPtr<ZuCertificateStore> zuCreateCertificateMemStore(ZuSession* session, ZuCertificateStore* store,
                                                                        unsigned int flags);

// Everything in a file or block of certificates and identities; empty when nothing in it is recognised. A private key
// has to stand beside its certificate, in the same PEM or PKCS #12 data: one in keyFile or keyData is ignored. Without
// it nothing is signed, as ZU_PROGRESS_NOT_SIGNED and ZU_PROGRESS_SIGN_DIRECTORY tell.
BRIMCORE_FUNCTION ZuPtr<ZuCertificateStore>
zuCreateCertificateFromFile(ZuSession* session, wchar_t const* certificateFile, wchar_t const* keyFile);
BRIMCORE_FUNCTION ZuPtr<ZuCertificateStore> zuCreateCertificate(ZuSession* session, unsigned char const* data,
                                                                unsigned int size, unsigned char const* keyData,
                                                                unsigned int keySize);
BRIMCORE_FUNCTION ZuPtr<ZuCertificateStore> CreateCertificate(ZuSession* session, unsigned char const* data,
                                                              unsigned int size, unsigned char const* keyData,
                                                              unsigned int keySize, wchar_t const* name);

// The store's own object for the certificate, borrowed, or null.
BRIMCORE_FUNCTION ZuCertificate* zuFindCertificate(ZuCertificateStore* store, ZuCertificate* certificate,
                                                   unsigned int flags);
// Also answers through status what checkEx says of the certificate.
BRIMCORE_FUNCTION ZuPtr<ZuCertificate> zuCertificateGetIssuer(ZuCertificate* certificate, unsigned int flags,
                                                              ZuDate* date, unsigned int* status, unsigned int* info);
// Corrects the status of a check by what the certificate is used for. Flag 1: usage must be allowed; 2 and 4: faults of
// the certificate's validity, and of its chain's, count.
BRIMCORE_FUNCTION unsigned int zuCertificateStrictCheck(ZuSession* session, ZuCertificate* certificate,
                                                        unsigned int status, unsigned int usage, unsigned int flags);

// Not offered here: both answer 104.
BRIMCORE_FUNCTION unsigned int zuExportCertificatePKCS12(ZuSession* session, ZuCertificate* certificate,
                                                         wchar_t const* file, wchar_t const* password,
                                                         unsigned int flags);
BRIMCORE_FUNCTION unsigned int zuExportCertificatePKCS12Stream(ZuSession* session, ZuCertificate* certificate,
                                                               ZuStream* stream, wchar_t const* password,
                                                               unsigned int flags);
