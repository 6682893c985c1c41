// An OpenPGP key as a certificate, beside those of X.509: a primary key or a subkey, with a user id of its owner.
// It is put together from packets by one thread, and then shared.

#pragma once

#include "crypto/provider/crypto_key.h"

#include <Brimcore/crypto/base_certificate.h>

#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string_view>
#include <vector>

// What was found out about a key when it was read. check reports it.
namespace PgpTrustFlag {

inline constexpr unsigned int revoked = 0x4;
inline constexpr unsigned int badSignature = 0x8;
inline constexpr unsigned int notTrusted = 0x20;
// Nothing proves yet that the subkey belongs to its primary key.
inline constexpr unsigned int unbound = 0x10000;

} // namespace PgpTrustFlag

class PGPCert : public BaseCert {
public:
    class Packet;
    class Key;

    // Which packets clone takes along.
    static constexpr unsigned int keyPackets = 1;
    static constexpr unsigned int userIds = 2;
    static constexpr unsigned int signatures = 4;
    static constexpr unsigned int rawPackets = 8;

    static ZuPtr<PGPCert> create();
    PGPCert();

    void* getInterface(unsigned int id) override;

    ZuPtr<PGPCert> clone(ZuSession* session, unsigned int parts) const;
    // keep files a user id or signature where the certificate finds it. Otherwise the packet only waits to be judged;
    // the first key packet counts in either case.
    void addPacket(ZuSession* session, Packet* packet, bool keep);
    void addPacket(ZuSession* session, unsigned char tag, ZuBuffer& body, bool copy, bool keep);
    void setTrustFlags(unsigned int set, unsigned int clear) { trustFlags_ = (trustFlags_ & ~clear) | set; }
    // The key may not sign from now on, whatever the signatures on it say. Copies keep to that.
    void forbidSigning();
    // A subkey can't be used any longer than its primary key, though it may have a later end, or none.
    void endWith(PGPCert const& primaryKey) { primaryEnd_ = primaryKey.end_; }
    unsigned int getTrustFlags() const { return trustFlags_; }
    std::vector<ZuPtr<Packet>> const& getPackets() const { return packets_; }
    Packet* getKeyPacket() const { return keyPacket_; }
    // Proves to everybody whose the key is, how long it is valid and what it may do: the primary key, user ids and the
    // subkey, each with the signatures that count. The user id and the key of this certificate stand last among them.
    // The certificate is saved in this form.
    void setProof(std::vector<ZuPtr<Packet>> proof);
    // Behind the primary key of a saved certificate stands this as a trust packet, which other programs pass over. It
    // says that only the last key and the last user id are meant.
    static constexpr std::string_view savedMark = "Brimcore certificate";
    void markAsSaved() { isSaved_ = true; }
    bool isSaved() const { return isSaved_; }
    // The 8 bytes of the key's id as a number; 0 without a key.
    unsigned long long getKeyId() const;

    using BaseCert::getBlob;
    bool getBlob(ZuBuffer& blob, unsigned int flags) override;
    bool getDate(ZuDate& date, unsigned int flags) override;
    bool getText(ZuString& text, unsigned int flags) override;
    unsigned int check(unsigned int flags, unsigned int* info) override { return checkEx(flags, nullptr, info); }
    ZuPtr<ZuCertificate> getIssuer() override { return {}; }
    bool isEqual(ZuCertificate* other) override;
    bool isEncryptionKey() override;
    bool isSigningKey() override;
    bool hasPrivateKey() override;
    // A key isn't saved when nothing proves that it is its owner's, or that it has the faults that were found: it would
    // come back without them.
    unsigned int sizeMax(unsigned int flags) const override;
    unsigned int save(void* data, unsigned int size, unsigned int flags) const override;
    unsigned int getFlags() override { return 1; }
    unsigned int getType() override { return 2; }
    unsigned int checkEx(unsigned int flags, ZuDate* date, unsigned int* info) override;
    bool hasName(wchar_t const* name, unsigned int flags) override;
    void getCertificateID(CertificateID& id) override;

    bool signHash(ZuSession* session, ZuHash* hash, ZuBuffer& signature, unsigned int flags) override;
    bool verifyHash(ZuSession* session, ZuHash* hash, unsigned char const* signature, unsigned int size,
                    unsigned int flags) override;
    void exportKey(ZuSession* session, CryptoKey* key, ZuBuffer& blob, unsigned int flags) override;
    void exportKeyPGP(ZuSession* session, SimpleSecureBuffer const& block, ZuBuffer& out);
    ZuPtr<CryptoKey> importKey(ZuSession* session, unsigned char const* blob, unsigned int size,
                               unsigned int flags) override;
    void clearPrivateKey() override;
    // Whether the private key can be used without a passphrase by now.
    bool isUnlocked() const;

protected:
    ~PGPCert() override;

private:
    // Load the key, and take dates and usage from the signatures.
    void init(ZuSession* session);
    void update(ZuSession* session);
    // Splits the first user id into a name and an address.
    void parseName();
    void requireKey() const;
    std::span<unsigned char const> firstUserId() const;
    ZuBuffer digestOfIdentity(unsigned short algorithm);
    bool getPublicKeyDigest(ZuBuffer& digest, unsigned short algorithm);

    struct SavedPart {
        unsigned int tag;
        std::span<unsigned char const> body;
    };
    std::vector<SavedPart> savedParts() const;

    unsigned int trustFlags_ = PgpTrustFlag::notTrusted;
    ZuDate created_;
    std::optional<ZuDate> end_;
    std::optional<ZuDate> primaryEnd_;
    unsigned char usage_ = 0;
    unsigned char forbiddenUsage_ = 0;
    // Everything that was read with the key, in its order.
    std::vector<ZuPtr<Packet>> packets_;
    ZuPtr<Packet> keyPacket_;
    std::vector<ZuPtr<Packet>> userIds_;
    std::vector<ZuPtr<Packet>> signatures_;
    std::vector<ZuPtr<Packet>> proof_;
    bool isSaved_ = false;
    // The parts of the first user id, by the kind of text that getText is asked for.
    std::map<unsigned int, ZuString> names_;
    std::unique_ptr<Key> key_;
    // Filled when it is first asked for, under hashMutex_.
    std::mutex hashMutex_;
    ZuBuffer publicKeyHash_;
};
