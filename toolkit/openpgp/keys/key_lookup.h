// Where an operation on a message finds keys, and the provider that works with them.

#pragma once

#include "crypto/provider/crypto_provider.h"

#include <Brimcore/archive/archive_context.h>
#include <Brimcore/crypto/certificate_store.h>

// The user's own keys, or the address book. Stores that the caller has put into the context come before the session's;
// empty when there is none.
ZuPtr<ZuCertificateStore> zuGetStore(ZuArchiveContext* context, bool own);
ZuPtr<CryptoProvider> zuGetProvider(ZuArchiveContext* context);
// Answers 0 without a certificate, 1 for X.509, 2 for OpenPGP.
unsigned int zuGetCertificateType(ZuCertificate* certificate);
// Whether an OpenPGP key is known to be its owner's, and hasn't ended or been revoked: somebody else may have it by
// now.
bool isInUse(ZuCertificate& key);
