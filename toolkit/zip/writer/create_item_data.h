// All that the ZIP writers know of one item while they write it. With several threads it travels from the one that
// compressed the item to the one that writes the archive.

#pragma once

#include "archive/archive_context.h"
#include "archive/writer/item_input.h"
#include "codecs/compress_stream.h"
#include "foundation/streams/hash_stream.h"
#include "zip/item/zip_archive_item.h"

#include <Brimcore/archive/options/item_options.h>
#include <Brimcore/crypto/certificate.h>
#include <Brimcore/crypto/crypto_method.h>

#include <optional>
#include <vector>

// Somebody who signs an item, and with which digest.
struct ZipSignRequest {
    unsigned short hashAlgorithm;
    ZuPtr<ZuCertificate> signer;
    // A signature by somebody else would do.
    bool anySigner;
};

class ZipCreateItemData : public ZuCounted<ZuObject> {
public:
    void* getInterface(unsigned int) override { return nullptr; }

    // Makes ready for the next item.
    void clear();

    ZuPtr<ArchiveContext> context;
    // Takes the data of an item that the caller writes.
    ItemInput input;
    ZuPtr<CompressStream> compressStream;
    ZuPtr<HashStream> hashStream;
    // Between the codec and the output. It is closed before sizes and headers are written: the last block comes then.
    ZuPtr<ZuStream> encryptStream;
    // Where the data wait until the header in front of them is known.
    ZuPtr<ZuStream> buffer;
    // Gives the buffer back to whom it belongs, when it is dropped.
    ZuPtr<ZuObject> bufferLoan;
    ZuPtr<ZipArchiveItem> item;
    // For a copy, this is the item that its data come from.
    ZuPtr<ZipArchiveItem> original;
    ZipArchiveItem::HeaderInfo headerInfo;

    ZuPtr<ZuCryptoMethod> cryptoMethod;
    ZuPtr<ZuDataTransform> cipher;
    ZuBuffer encryptionHeader;
    // The bytes around the encrypted data.
    unsigned int encryptionOverhead = 0;
    // The password of traditional encryption. It stays for a second attempt at the same item.
    SimpleSecureBuffer password;
    bool traditionalEncryption = false;
    bool authenticated = false;

    std::vector<ZipSignRequest> signRequests;
    // Only room is made for the signatures: somebody else puts them in.
    bool zeroSignatures = false;

    // What is written can't be taken back, or shall stay compressed even if that makes it larger.
    bool noStoreFallback = false;
    bool sizeKnown = true;
    // Encrypts a copy whatever the options say.
    bool encryptCopy = false;
    // Whether the writer's count includes the item, and whether the listeners heard of its beginning.
    bool counted = false;
    bool reported = false;

    // Where the item begins in this archive, once its header has room there.
    struct Place {
        unsigned long long offset;
        unsigned int segment;
    };
    std::optional<Place> start;

    // Another thread writes the item to the archive, and can't be stopped.
    bool handedOver = false;

protected:
    ~ZipCreateItemData() override { clear(); }

private:
    friend class ZipCreateArchive;
    void releaseStreams();
    void releaseEncryption();
};
