/*
 * Adds up the work that encrypted keys ask for and refuses what would exceed the rest. The
 * overload for an algorithm unpacks its parameters, finds an iteration count or scrypt's cost
 * there and hands it to the overload for a number, which takes it off left_. The sum lasts as long
 * as the object, so the keys of one file have to share it.
 */
#include "crypto/platform/derivation_budget.h"

#include "crypto/platform/openssl_objects.h"

#include <openssl/asn1t.h>

namespace {

template <class T>
T* unpack(X509_ALGOR const* algorithm, ASN1_ITEM const* item)
{
    return static_cast<T*>(ASN1_TYPE_unpack_sequence(item, algorithm->parameter));
}

bool isScheme(X509_ALGOR const* algorithm, int nid)
{
    return OBJ_obj2nid(algorithm->algorithm) == nid;
}

} // namespace

bool DerivationBudget::allows(ASN1_INTEGER const* iterations)
{
    // A missing count stands for 1. A number too large for a long comes back as -1 and is refused.
    // After a key with 6,000,000 a second one with 5,000,000 fails, and left_ stays at 4,000,000.
    long const count = iterations ? ASN1_INTEGER_get(iterations) : 1;
    if (count < 0 || count > left_)
        return false;
    left_ -= count;
    return true;
}

bool DerivationBudget::allows(X509_ALGOR const* encryption)
{
    if (!isScheme(encryption, NID_pbes2)) {
        OpenSslPtr<PBEPARAM, PBEPARAM_free> const old(unpack<PBEPARAM>(encryption, ASN1_ITEM_rptr(PBEPARAM)));
        return old && allows(old->iter);
    }
    OpenSslPtr<PBE2PARAM, PBE2PARAM_free> const scheme(unpack<PBE2PARAM>(encryption, ASN1_ITEM_rptr(PBE2PARAM)));
    if (!scheme)
        return false;
    if (isScheme(scheme->keyfunc, NID_id_scrypt)) {
        // OpenSSL bounds the memory for one run, but not the number of runs.
        OpenSslPtr<SCRYPT_PARAMS, SCRYPT_PARAMS_free> const scrypt(
            unpack<SCRYPT_PARAMS>(scheme->keyfunc, ASN1_ITEM_rptr(SCRYPT_PARAMS)));
        return scrypt && ASN1_INTEGER_get(scrypt->parallelizationParameter) == 1 && allows(scrypt->costParameter);
    }
    OpenSslPtr<PBKDF2PARAM, PBKDF2PARAM_free> const pbkdf2(
        unpack<PBKDF2PARAM>(scheme->keyfunc, ASN1_ITEM_rptr(PBKDF2PARAM)));
    return pbkdf2 && allows(pbkdf2->iter);
}
