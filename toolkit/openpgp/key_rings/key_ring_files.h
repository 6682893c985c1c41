#pragma once

#include "openpgp/keys/pgp_certificate.h"

// The certificates of a key ring, armored or not. A stream that can't go back to its start gives none.
std::vector<ZuPtr<PGPCert>> readKeyRing(ZuSession* session, ZuStream* stream);
