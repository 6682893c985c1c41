// Encrypts the data of a ZIP item in the traditional way.

#pragma once

#include "codecs/zip_cipher/cipher_stream.h"

class ZelmorEncryptStream : public ZipCipherStream {
public:
    // What the header in front of the data is made from.
    struct Item {
        std::uint32_t checkSum;
        std::uint32_t dosDateTime;
        std::uint32_t compressSize;
        // The checksum is only known behind the data, so the time stands in for it.
        bool checkedByTime;
    };

    // Writes that header at once.
    static ZuPtr<ZuStream> create(ZuStream* parent, void const* password, unsigned int length, Item const& item,
                                  unsigned int bufferSize);
    static ZuPtr<ZuStream> create(ZuStream* parent, void const* password, unsigned int length, ZuArchiveItem* item,
                                  unsigned int bufferSize);

    ZelmorEncryptStream(ZuStream* parent, unsigned int bufferSize) : ZipCipherStream(parent, bufferSize) {}

    unsigned int read(void*, unsigned int) override { throw ZuException(ZuStatus::cannotRead); }
    unsigned int write(void const* buffer, unsigned int size) override;
    unsigned int getStat(ZuStat* stat) override;
};
