// Writes one file as an OpenPGP message.
//
// The message is a stack of layers: armor around encryption, compression, a signature, and innermost the literal data.
// They are opened when the item begins, and its bytes go through all of them. Each has something to write at its end,
// and into the one around it, so they are closed from the inside out.

#pragma once

#include "archive/writer/item_input.h"
#include "archive/writer/one_item_writer.h"
#include "foundation/streams/buffered_stream.h"
#include "foundation/streams/hash_stream.h"
#include "openpgp/reader/message_item.h"

#include <optional>
#include <span>
#include <vector>

class PGPCreateArchive : public OneItemWriter {
public:
    static ZuPtr<PGPCreateArchive> create() { return makeObject<PGPCreateArchive>(); }
    ~PGPCreateArchive() override { dropLayers(); }

    void* getInterface(unsigned int id) override;
    ZU_ARCHIVE_TYPE getArchiveType() override { return ZU_ARCHIVE_OPENPGP; }

    // item_data.cpp
    ZuArchiveItem* addItemBeginEx(ZuArchiveContext* context, ZuStat& stat, ZuArchiveFolder* folder,
                                  ZuPtr<ZuStream>& out, ZuItemOptions* options, unsigned int addFlags) override;
    // Without its one item the message is given up.
    ZuArchiveItem* addItemEnd(ZuArchiveContext* context, bool keep) override;
    unsigned int abort(ZuArchiveContext* context) override;
    // Nothing is read back: the message may be for somebody else.
    ZuPtr<ZuExtractArchive> save(ZuArchiveContext* context) override;

private:
    ZuPtr<BaseArchiveItem> newItem() override { return PGPArchiveItem::create(); }

    // layers.cpp
    void initPGP(ZuArchiveContext* context, ZU_CONTENT_TYPE contentType);
    void makeCompressedStream();
    void makeLiteralStream(ZU_CONTENT_TYPE contentType);
    std::string literalName();
    void finishMessage(ZuArchiveContext* context);
    ZuStream& innermost() const { return *layers_.back(); }
    void writeInside(std::span<unsigned char const> bytes);
    void enterLayer(ZuPtr<ZuStream> layer) { layers_.push_back(std::move(layer)); }
    void enterPacket(unsigned int tag);
    // Closes the layers inside one, or all of them without any.
    void closeLayersIn(ZuStream* layer);
    // Leaves the message without its end, so that nobody takes what is there for all of it.
    void dropLayers();

    // armor_header.cpp
    void writeArmorHeader();
    void writeArmorEnd();

    // encryption.cpp. The key is empty when nobody asked for encryption. Who did never gets a readable message.
    ZuPtr<CryptoKey> setupEncryption(ZuArchiveContext* context);
    ZuPtr<CryptoKey> createKey(ZuArchiveContext* context, unsigned short cipher);
    // Answers false for a key that can't be used.
    bool writeKeyFor(PGPCert& recipient, SimpleSecureBuffer const& block);
    // Both write the session key for those who may read the message, and answer for how many.
    unsigned int wrapKey(CryptoKey* sessionKey, ZuCertificateStore* recipients);
    unsigned int wrapSymKey(ZuArchiveContext* context, CryptoKey* sessionKey, SimpleSecureBuffer const& passphrase);
    void encryptedStreamBegin(ZuArchiveContext* context, CryptoKey* sessionKey);
    void encryptedStreamEnd();

    // signing.cpp
    void signedStreamBegin(ZuArchiveContext* context);
    void signedStreamEnd();
    // Tells the listeners that the message isn't signed, and answers what they say.
    unsigned int reportNotSigned(ZuArchiveContext* context, unsigned int status);

    struct Signature {
        ZuPtr<ZuCertificate> signer;
        ZuPtr<ZuHash> hash;
        unsigned char hashAlgorithm;
        unsigned char keyAlgorithm;
        ZuBuffer keyId;
    };

    ItemInput input_;
    // The layers that are open, from the outside in.
    std::vector<ZuPtr<ZuStream>> layers_;
    // The outermost layer: packets come in small pieces.
    ZuPtr<BufferedStream> buffer_;
    // Decided when the item begins: a comment that is set later comes too late.
    bool isArmored_ = false;
    // Computes the integrity code of encrypted data.
    ZuPtr<HashStream> integrity_;
    ZuPtr<ZuStream> compressed_;
    std::optional<Signature> signature_;
};
