// Reads entries encrypted with WinZip's AES scheme. The toolkit itself never writes it.

#pragma once

#include "foundation/streams/filtered_stream.h"

#include <openssl/evp.h>

#include <memory>

class WinZipDecryptStream : public FilteredStream {
public:
    // Empty when the password is wrong. The salt is read once and kept for the next try. bufferSize bytes of key stream
    // are made at a time.
    static ZuPtr<WinZipDecryptStream> create(ZuStream* stream, void const* password, unsigned int length,
                                             ZuArchiveItem* item, ZuBuffer& salt, unsigned int bufferSize);

    WinZipDecryptStream(ZuStream* stream, unsigned int bufferSize);
    ~WinZipDecryptStream() override;

    void* getInterface(unsigned int id) override;
    unsigned int read(void* buffer, unsigned int size) override;
    unsigned int write(void const*, unsigned int) override { throw ZuException(ZuStatus::cannotWrite); }
    void flush() override {}
    // Only tells the position.
    unsigned long long seek(long long offset, ZU_SEEK_DIR origin, unsigned int segment) override;
    unsigned int getSegment() override { return 0; }
    bool setSize(unsigned long long) override { return false; }
    unsigned int getStat(ZuStat* stat) override;

    // 0 once all data were read and their authentication code is right; 1107 before, and when it is wrong.
    unsigned int getAuthenticationStatus() const { return status_; }

private:
    static constexpr unsigned long long unknownSize = ~0ULL;

    struct FreeCipher {
        void operator()(EVP_CIPHER_CTX* context) const { EVP_CIPHER_CTX_free(context); }
    };
    struct FreeMac {
        void operator()(EVP_MAC_CTX* context) const { EVP_MAC_CTX_free(context); }
    };

    bool init(std::span<unsigned char const> saltAndVerifier, void const* password, unsigned int length,
              unsigned int strength);
    void setEnd(unsigned long long compressSize, unsigned int saltSize);
    void findEnd();
    void decrypt(std::span<unsigned char> data);
    void makeKeyStream();
    void verify();

    std::unique_ptr<EVP_CIPHER_CTX, FreeCipher> cipher_;
    std::unique_ptr<EVP_MAC_CTX, FreeMac> mac_;
    SimpleSecureBuffer keyStream_;
    SimpleSecureBuffer counters_;
    unsigned int used_;
    unsigned long long counter_ = 0;
    unsigned long long position_ = 0;
    unsigned long long dataSize_ = 0;
    unsigned int status_ = ZuStatus::notAuthentic;
    bool verified_ = false;
};
