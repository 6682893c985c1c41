// Reads an OpenPGP message as an archive of one file, or as the TAR archive that it holds.
//
// A message is a chain of packets, and some of them hold packets again: compressed or encrypted ones. The walk follows
// them inwards to the literal data, and whoever extracts these lets it go on afterwards: signatures and the integrity
// code come behind the data. Between the two calls the walk's state lies in the archive context.

#pragma once

#include "archive/extract_archive.h"
#include "archive/format_extras.h"
#include "openpgp/key_rings/key_ring.h"
#include "openpgp/keys/key_packet.h"
#include "openpgp/reader/message_item.h"

#include <atomic>

namespace PgpStatus {

// There is no key for a message, it's the wrong one, or the message was changed: these look alike.
inline constexpr unsigned int notDecrypted = 9;

} // namespace PgpStatus

class SessionKeySearch;

class PGPExtractArchive : public ExtractArchive, public DirectoryProperties {
public:
    static ZuPtr<PGPExtractArchive> create() { return makeObject<PGPExtractArchive>(); }
    PGPExtractArchive();

    void* getInterface(unsigned int id) override;
    ZU_ARCHIVE_TYPE getArchiveType() override { return ZU_ARCHIVE_OPENPGP; }

    // opening.cpp
    void initialize(ZuSession* session, ZuArchiveOptions* archiveOptions, ZuItemOptions* itemOptions, ZuStream* stream,
                    ArchiveRootFolder* rootFolder) override;
    bool initializeStream(ZuStream* stream) override;
    bool loadDirectory(ZuArchiveContext* context) override;

    // extraction.cpp
    ZuPtr<ZuStream> extractStream(ZuArchiveContext* context, ZuArchiveItem* item, unsigned int flags) override;
    unsigned long long extractVerify(ZuArchiveContext* context, ZuArchiveItem* item, ZuStream* source,
                                     ZuStream* target) override;
    unsigned int extractArchive(ZuArchiveContext* context, ZuExtractCallback* callback, void* userData,
                                unsigned int flags) override;

    // Whoever changes an encrypted message doesn't mean to publish it: with its cipher it is written again.
    ZU_ENCRYPT_METHOD getDirectoryEncryption(unsigned int* keyBits, unsigned int* flags) override;
    ZuCryptoMethod* getCentralMethod() const override { return nullptr; }
    std::span<unsigned char const> getCentralExtraFields() override { return {}; }

    // key_certificates.cpp. The certificates of the keys that were met, judged once; they belong to the reader.
    std::vector<ZuPtr<PGPCert>>& getKeyRing();

private:
    // How far the walk goes: with one of the low bits to the literal data, without them to the message's end.
    static constexpr unsigned int toLiteralMask = 0x1F;
    static constexpr unsigned int toLiteral = 0x10;
    static constexpr unsigned int toEnd = 0;

    struct PacketStart {
        unsigned int tag = 0;
        unsigned int length = 0;
        bool definite = false;

        // Whether the body ends before what holds the packet.
        bool hasEnd() const;
        // The length of a packet that is read into memory: it must be known, and not too large.
        unsigned int wholeLength() const;
    };
    struct Walk;

    // From then on several threads may read the message.
    bool isListed() const { return tarReader_ || (item_ && item_->getParentFolder()); }

    // extraction.cpp
    class LiteralStream;
    bool isFromTar(ZuArchiveItem* item) const { return tarReader_ && item != +item_; }
    unsigned int extractOnlyItem(ZuArchiveContext* context, ZuExtractCallback* callback, void* userData,
                                 unsigned int flags, ZuPtr<ZuStream> data);

    // packet_walk.cpp. Answers the literal data's stream, or nothing at the end. The stream is where the walk starts,
    // or that of the literal data behind which it goes on.
    ZuPtr<ZuStream> parsePGPStream(ZuArchiveContext* context, ZuStream* stream, unsigned int mode);
    // Removes all that the context keeps of a walk. The next one starts anew.
    void forgetWalk(ZuArchiveContext* context);
    ZuPtr<ZuStream> walkPackets(Walk& walk);
    PacketStart nextPacket(Walk& walk);
    // Answers no tag at the end. Text that was copied and pasted has empty lines around it; anything else that is no
    // packet was damaged, and could hide that a key was revoked. Once a message is over, its file may be filled up.
    static PacketStart readHeader(ZuStream* stream, bool armorAllowed, bool isOver);
    void readPacket(Walk& walk, PacketStart const& packet);
    void leaveLayer(Walk& walk);
    void leaveLiteral(Walk& walk);
    void endMessage(Walk const& walk);
    void enterProtectedData(Walk& walk, PacketStart const& packet);
    void checkIntegrity(Walk& walk);
    ZuPtr<ZuStream> getBody(ZuStream* stream, unsigned long long length, bool definite);
    void skipPacket(ZuStream* stream, PacketStart const& packet);

    // literal_data.cpp. Answers the data's stream, or nothing when the walk has read them itself.
    ZuPtr<ZuStream> readLiteral(Walk& walk, PacketStart const& packet);
    ZuPtr<PGPArchiveItem> loadPGPItem(ZuStream* stream, unsigned int length, bool definite, unsigned int& dataLength);
    // Sends the data through the hashes of all signatures that are expected.
    ZuPtr<ZuStream> hashData(ZuArchiveContext* context, ZuStream* body);
    void openTar(ZuArchiveContext* context, ZuStream* data);
    // Answers nothing when nobody has registered the format.
    static ZuPtr<ExtractArchive> newTarReader();
    void attachToTar(ExtractArchive& reader, ZuStream* data) const;

    // armor.cpp
    ZuPtr<ZuStream> decodeStream(ZuStream* stream, bool firstCharRead);

    // compressed_data.cpp
    ZuPtr<ZuStream> getCompressed(ZuArchiveContext* context, ZuStream* body, ZuStream* outer);

    // decryption.cpp. The first session key that is found stays for the message, if it opens the data.
    void unwrapKey(ZuArchiveContext* context, ZuStream* body, unsigned int length);
    ZuPtr<CryptoKey> unwrapKeyPGP(ZuCertificateStore* store, unsigned char const* packet, unsigned int length,
                                  SessionKeySearch& search);
    void unwrapSymKey(ZuArchiveContext* context, ZuStream* body, unsigned int length);
    // Finds another session key in place of one that was wrong. Empty when none is left.
    ZuPtr<CryptoKey> nextSessionKey(ZuArchiveContext* context);
    ZuPtr<ZuStream> getEncrypted(ZuArchiveContext* context, ZuStream* body, unsigned int& blockSize, bool resync);
    bool readPrefix(ZuStream* stream, unsigned int blockSize);

    // signatures.cpp
    void readSignature1(ZuArchiveContext* context, ZuStream* body, unsigned int length);
    void readSignature(ZuArchiveContext* context, ZuStream* body, unsigned int length);
    void expectSignature(ZuArchiveContext* context, unsigned char type, unsigned char hashAlgorithm);
    void setupSignature(ZuArchiveContext* context, unsigned char* signature, unsigned int length);
    void verifySignatures(ZuArchiveContext* context);
    void verifySignature(ZuArchiveContext* context, unsigned char* signature, unsigned int length);
    // Whether the signature is good. signer also gets a certificate that has the key id, but refuses the signature.
    bool verifySignature(ZuPtr<ZuCertificate>& signer, bool& quickCheck, ZuArchiveContext* context, ZuHash* hash,
                         unsigned char const* keyId, unsigned char const* signatureData,
                         unsigned int signatureDataLength, PGPCert* key);
    bool verifySign(ZuPtr<ZuCertificate>& signer, ZuSession* session, ZuCertificateStore* store, ZuHash* hash,
                    unsigned char const* keyId, unsigned int keyIdLength, unsigned char const* numbers,
                    unsigned int numbersLength);
    bool verifySign(ZuSession* session, ZuHash* hash, unsigned char const* keyId, unsigned int keyIdLength,
                    unsigned char const* numbers, unsigned int numbersLength, ZuCertificate* certificate,
                    bool& keyIdMatched);

    // signature_trailer.cpp. Feeds the hashes what a signature covers of itself, and finds its parts.
    void calculateTrailer(ZuHash* hash, ZuHash* textHash, unsigned char const* signature, unsigned int length,
                          unsigned char const*& keyId, unsigned char const*& signatureData,
                          unsigned int& signatureDataLength, unsigned int& hashAlgorithm);

    // signature_report.cpp
    void reportSignStatus(ZuArchiveContext* context, ZuCertificate* signer, bool valid, bool outdated = false);
    void reportMissingSignatures(ZuArchiveContext* context, bool hadData);

    // key_packets.cpp. Takes one key with all that belongs to it, and leaves the packet behind; true when that is the
    // beginning of another one.
    bool parseKeyRing(Walk& walk, PacketStart& packet, PGPKeyRing& ring);
    void keepIfRevocation(ZuBuffer& signature);

    // key_certificates.cpp. Whether the key itself made the signature at index of its packets.
    bool parseKeyRingSingature(std::vector<ZuPtr<PGPCert::Packet>> const& packets, unsigned int index, bool& revoked,
                               bool&, PGPCert* certificate);

    ZuPtr<PGPArchiveItem> item_;
    // What the data are encrypted with. Several threads may find it out, all the same.
    std::atomic<ZU_ENCRYPT_METHOD> cipher_ = ZU_ENCRYPT_NONE;
    // Reads the archive that literal data hold whose name ends in ".tar".
    ZuPtr<ExtractArchive> tarReader_;
    std::vector<ZuPtr<PGPCert>> certificates_;
    PGPKeyRing keyRing_;
    // What revokes a key, and stands in front of all keys or behind one that can't be used here.
    std::vector<ZuPtr<PGPCert::Packet>> strayRevocations_;

    // A header that was read ahead, as the first one is when the stream is given.
    PacketStart firstPacket_;
    ZuPtr<ZuStream> armorStream_;
};
