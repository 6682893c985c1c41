// Decrypts the data of a ZIP item that were encrypted in the traditional way.

#pragma once

#include "codecs/zip_cipher/cipher_stream.h"

class ZelmorDecryptStream : public ZipCipherStream {
public:
    // Empty when the password is wrong; one wrong password in 256 isn't noticed. The header is read when it is empty,
    // and stays for the next try.
    static ZuPtr<ZuStream> create(ZuStream* parent, void const* password, unsigned int length,
                                  std::uint8_t expectedCheck, ZuBuffer& header, unsigned int bufferSize);
    static ZuPtr<ZuStream> create(ZuStream* parent, void const* password, unsigned int length, ZuArchiveItem* item,
                                  ZuBuffer& header, unsigned int bufferSize);

    ZelmorDecryptStream(ZuStream* parent, unsigned int bufferSize) : ZipCipherStream(parent, bufferSize)
    {
        startPosition_ -= zipCipherHeaderSize;
    }

    unsigned int read(void* buffer, unsigned int size) override;
    unsigned int write(void const*, unsigned int) override { throw ZuException(ZuStatus::cannotWrite); }
    unsigned int getStat(ZuStat* stat) override;
};
