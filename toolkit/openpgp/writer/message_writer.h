// Writes one file as an OpenPGP message. Its bytes pass a chain of layers, which are made when the file begins: the
// hash of its signature, the literal packet, the compressed one, the encrypted one, and armor.

#pragma once

#include "archive/create_archive.h"
#include "archive/progress_stream.h"
#include "openpgp/packets/segmented_stream.h"
#include "openpgp/reader/message_item.h"

#include <Brimcore/crypto/certificate_store.h>
#include <Brimcore/foundation/hash_stream.h>

#include <array>

class BaseCert;
class CryptoKey;

class PGPCreateArchive : public CreateArchive {
public:
    static ZuPtr<PGPCreateArchive> create() { return makeObject<PGPCreateArchive>(); }
    PGPCreateArchive();

    void* getInterface(unsigned int id) override;
    ZU_ARCHIVE_TYPE getArchiveType() override { return ZU_ARCHIVE_OPENPGP; }

    void initialize(ZuSession* session, ZuArchiveContext* context, ZuStream* stream, ZuArchiveOptions* options,
                    unsigned int flags) override;

    // item_data.cpp. A message takes one file, and none any more after one that failed.
    ZuArchiveItem* addItemBegin(ZuArchiveContext* context, ZuStat& stat, ZuArchiveFolder* folder, ZuPtr<ZuStream>& out,
                                ZuItemOptions* options) override;
    ZuArchiveItem* addItemBeginEx(ZuArchiveContext* context, ZuStat& stat, ZuArchiveFolder* folder,
                                  ZuPtr<ZuStream>& out, ZuItemOptions* options, unsigned int addFlags) override;
    ZuArchiveItem* addItemEnd(ZuArchiveContext* context, bool keep) override;
    ZuArchiveItem* addItem(ZuArchiveContext* context, ZuStat& stat, ZuArchiveFolder* folder, ZuStream* data,
                           ZuItemOptions* options) override;
    ZuArchiveItem* addItemEx(ZuArchiveContext* context, ZuStat& stat, ZuArchiveFolder* folder, wchar_t const* path,
                             ZuStream* data, ZuItemOptions* options, unsigned int addFlags) override;
    ZuArchiveItem* addFolder(ZuArchiveContext*, ZuStat&, ZuArchiveFolder*, ZuItemOptions*) override { return nullptr; }
    ZuArchiveItem* copyItem(ZuArchiveContext* context, ZuExtractArchive* source, ZuArchiveItem* item,
                            ZuArchiveFolder* folder, ZuStat* stat, ZuItemOptions* options) override;

    // layers.cpp
    unsigned int abort(ZuArchiveContext* context) override;
    ZuPtr<ZuExtractArchive> save(ZuArchiveContext* context) override;

protected:
    ~PGPCreateArchive() override;

private:
    // layers.cpp
    void initPGP(ZuArchiveContext* context, wchar_t const* name, unsigned int contentType);
    ZuPtr<ZuStream> makeCompressedStream(ZuArchiveContext* context, ZuStream* stream);
    ZuPtr<ZuStream> makeLiteralStream(ZuArchiveContext* context, ZuStream* stream, wchar_t const* name,
                                      unsigned int contentType);

    // armor_header.cpp
    void writeArmorHeader();

    // encryption.cpp. Nothing is ever written in the clear once encryption was asked for.
    void setupEncryption(ZuArchiveContext* context, ZuStream* stream, ZuArchiveOptions* options);
    void createKey(ZuArchiveContext* context, ZuArchiveOptions* options, unsigned int cipherId);
    void wrapKey(ZuArchiveContext* context, ZuStream* stream, ZuCertificateStore* store);
    void wrapSymKey(ZuArchiveContext* context, ZuStream* stream, SimpleSecureBuffer const& passphrase);
    ZuPtr<ZuStream> encryptedStreamBegin(ZuArchiveContext* context, ZuStream* stream);
    ZuPtr<ZuStream> getEncrypted(ZuArchiveContext* context, ZuStream* stream, unsigned int& ivSize);
    void encryptedStreamEnd(ZuArchiveContext* context, ZuStream* encryptionLayer);

    // signing.cpp
    void signedStreamBegin(ZuArchiveContext* context, ZuStream* stream, ZuArchiveOptions* options);
    void signedStreamEnd(ZuArchiveContext* context, ZuStream* stream);

    ZuPtr<PGPArchiveItem> item_;
    bool itemOpen_ = false;
    bool started_ = false;
    bool armored_ = false;
    unsigned int savedFlags_ = 0;
    ZuPtr<ZuStream> output_;

    // All layers, each closed before the one below it: the last bytes of each leave only then, and a full disk must not
    // pass unnoticed.
    ZuPtr<ZuStream> itemStream_;
    ZuPtr<ZuStream> literalLayer_;
    ZuPtr<ZuStream> compressedLayer_;
    ZuPtr<SegmentedStream> compressedBody_;
    ZuPtr<ZuStream> encryptionLayer_;
    ZuPtr<SegmentedStream> encryptedBody_;
    ZuPtr<ZuStream> armorLayer_;

    ZuPtr<CryptoKey> sessionKey_;
    unsigned int keyPackets_ = 0;
    ZuPtr<ZuHash> integrityHash_;

    ZuPtr<BaseCert> signer_;
    ZuPtr<ZuHash> signatureHash_;
    std::array<unsigned char, 15> onePassSignature_{};
};
