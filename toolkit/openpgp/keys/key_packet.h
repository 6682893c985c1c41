// One packet of a key, a user id or a signature on them, as it was read. It never changes, so certificates share it.

#pragma once

#include "openpgp/keys/pgp_certificate.h"

#include <array>

// X.509's bits for what a key may do.
namespace PgpKeyUsage {

inline constexpr unsigned char signs = 0x80;
inline constexpr unsigned char encrypts = 0x30;

} // namespace PgpKeyUsage

// What OpenPGP's algorithms can be used for, and how many numbers their public keys have.
struct PgpKeyKind {
    unsigned char algorithm;
    unsigned char usage;
    unsigned char numbers;
    wchar_t const* name;
    char const* oid;
};

class PGPCert::Packet : public ZuCounted<ZuObject> {
public:
    // Without copy the packet takes the buffer's block over.
    static ZuPtr<Packet> create(unsigned char tag, ZuBuffer& body, bool copy);

    Packet(unsigned char tag, ZuBuffer body) : tag_(tag) { body_.ZuBuffer::operator=(std::move(body)); }

    void* getInterface(unsigned int) override { return nullptr; }

    unsigned char getTag() const { return tag_; }
    std::span<unsigned char const> getBody() const { return body_.span(); }

    // The part of a key that everybody may know.
    struct PublicKey {
        bool version4 = false;
        unsigned int created = 0;
        // This is noExpiry when the packet sets no end, as in version 4.
        unsigned int expires = noExpiry;
        PgpKeyKind const* kind = nullptr;
        // The numbers' bytes, where they stand in the packet.
        std::array<std::span<unsigned char const>, 4> numbers;
        unsigned short size = 0;
    };
    static constexpr unsigned int noExpiry = 0xFFFFFFFF;
    PublicKey getPublicKey() const;

    // How much of a key's body everybody may know; 0 for other packets.
    unsigned short getPublicKeyBodyLength() const;
    // What the signed part of a signature says of the key: the seconds that it is valid for, and its usage. Both stay
    // as they are where it says nothing.
    void getTimeAndFlags(std::optional<unsigned int>& expiry, std::optional<unsigned int>& usage) const;
    // Feeds the packet to a hash as signatures on keys cover it; those of version 4 have a prefix to user ids.
    void calculate(ZuHash* hash, bool withPrefix) const;

private:
    // A secret key may lie in it unprotected.
    SimpleSecureBuffer body_;
    unsigned char const tag_;
};
