// The signatures of an item, as they stand in its extra fields.

#pragma once

#include "crypto/certificates/signature_method_record.h"
#include "zip/item/header_flags.h"

#include <Brimcore/crypto/certificate_store.h>
#include <Brimcore/zip/extra_field.h>

// What the second byte of a signature tells, once the item was extracted.
namespace ZipSignatureCheck {

inline constexpr unsigned short good = 0x01;
inline constexpr unsigned short bad = 0x02;
inline constexpr unsigned short itemChanged = 0x04;
inline constexpr unsigned short hashCompared = 0x08;
inline constexpr unsigned short refusedInFips = 0x10;

} // namespace ZipSignatureCheck

class SignatureFields {
public:
    explicit SignatureFields(std::span<unsigned char const> extra) : next_(extra.data()), remaining_(extra.size()) {}

    // Also finds fields that hold no readable record.
    bool next()
    {
        constexpr int sizeWidth = 2;

        unsigned short id = 0;
        unsigned int size = 0;
        while (unsigned char const* const data = zuParseExtraField(next_, id, size, remaining_, sizeWidth)) {
            next_ = data + size;
            remaining_ -= size;
            if (id == ZipExtraField::signature) {
                data_ = {data, size};
                return true;
            }
        }
        return false;
    }

    std::span<unsigned char const> getData() const { return data_; }

    bool load(CAVMethod& record) const
    try {
        return record.load(data_.data(), data_.size(), 0) == data_.size();
    } catch (ZuException const&) {
        return false;
    }

private:
    unsigned char const* next_;
    unsigned int remaining_;
    std::span<unsigned char const> data_;
};

// How far a signature was checked is not for others to believe, neither as we tell it nor as they do.
inline void forgetSignatureChecks(std::span<unsigned char> extra)
{
    for (SignatureFields fields(extra); fields.next();) {
        if (fields.getData().size() > 1)
            extra[fields.getData().data() + 1 - extra.data()] = 0;
    }
}

// Without a store there is nobody.
inline ZuPtr<ZuCertificate> findSigner(ZuCertificateStore* store, CertificateID const& signer)
{
    if (!store)
        return {};
    return store->findByID(signer.getIssuer(), signer.getIssuerSize(), signer.getSerial(), signer.getSerialSize());
}
