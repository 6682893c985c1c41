// The base of all certificates. Each is a crypto provider too: hashes for its own work come from itself.

#pragma once

#include <Brimcore/crypto/base_provider.h>
#include <Brimcore/crypto/certificate.h>

class BaseCert : public ZuCounted<ZuCertificate, CryptoProvider> {
public:
    void* getInterface(unsigned int id) override;

    bool getBlob(unsigned char* data, unsigned int* size, unsigned int flags) override;
    using ZuCertificate::getBlob;
    // The blob in hexadecimal digits.
    bool getText(ZuString& text, unsigned int flags) override;
    ZuPtr<ZuHash> createHash(unsigned short algorithm) override { return CryptoProvider::createHash(algorithm); }

    // Flags: a space between all bytes (0x04), or behind every second (0x08) or fourth (0x20) one.
    static void encodeBase16(ZuString& text, unsigned char const* data, unsigned int size, unsigned int flags);

protected:
    // What the flags ask for, without the bits that choose its form.
    static unsigned int kindOf(unsigned int flags) { return flags & 0xFFFF0000; }
};
