// The archive extra data record. It is part of the writer or reader that holds it.

#pragma once

#include <Brimcore/foundation/stream.h>
#include <Brimcore/zip/central_extra_data.h>

class ZipCentralExtraData : public ZuZipCentralExtraData, public ZuPersistMemory {
public:
    unsigned int addRef() override { return 0; }
    unsigned int release() override { return 0; }
    void* getInterface(unsigned int id) override { return partOf<ZuZipCentralExtraData, ZuPersistMemory>(this, id); }

    unsigned char const* getExtraData() override { return data_.bytes(); }
    unsigned int getExtraSize() override { return length_; }
    unsigned char const* parseExtraField(unsigned char const* data, unsigned short& id, unsigned int& size,
                                         unsigned int& remaining) override;
    void addExtraField(unsigned short id, unsigned char const* data, unsigned int size) override;
    void appendExtraField(unsigned short id, unsigned char const* data, unsigned int size) override;
    void delExtraField(unsigned short id) override;

    unsigned int sizeMax(unsigned int) const override { return length_; }
    unsigned int load(void const* data, unsigned int size, unsigned int flags) override;
    // Answers the length in every case; writes only when it fits.
    unsigned int save(void* data, unsigned int size, unsigned int flags) const override;

    // The data behind the record's signature and length.
    unsigned int read(ZuStream* stream, unsigned int size);
    // An empty record isn't written at all.
    unsigned int write(ZuStream* stream);

    static constexpr unsigned int signature = 0x08064b50;

private:
    ZuBuffer data_;
    unsigned int length_ = 0;
};
