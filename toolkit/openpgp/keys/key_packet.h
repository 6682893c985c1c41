// One packet of a key, a user id or a signature on them, as it was read. It never changes, so certificates share it.

#pragma once

#include "openpgp/keys/pgp_certificate.h"

class PGPCert::Packet : public ZuCounted<ZuObject> {
public:
    // Without copy the packet takes the buffer's block over.
    static ZuPtr<Packet> create(unsigned char tag, ZuBuffer& body, bool copy);

    Packet(unsigned char tag, ZuBuffer body) : body_(std::move(body)), tag_(tag) {}

    void* getInterface(unsigned int) override { return nullptr; }

    unsigned char getTag() const { return tag_; }
    std::span<unsigned char const> getBody() const { return body_.span(); }

    // How much of a key's body everybody may know; 0 for other packets.
    unsigned short getPublicKeyBodyLength() const;
    // What the signed part of a signature says of the key: the seconds that it is valid for, and its usage. Both stay
    // as they are where it says nothing.
    void getTimeAndFlags(unsigned int& expiry, std::optional<unsigned int>& usage) const;
    // Feeds the packet to a hash as signatures on keys cover it; those of version 4 have a prefix to user ids.
    void calculate(ZuHash* hash, bool withPrefix) const;

private:
    ZuBuffer const body_;
    unsigned char const tag_;
};
