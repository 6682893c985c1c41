// One of ZIP's compression methods with its level and options.

#pragma once

#include <Brimcore/foundation/object_interfaces.h>

enum ZU_COMPRESS_METHOD : int {
    ZU_METHOD_STORE = 0,
    ZU_METHOD_SHRINK = 1,
    ZU_METHOD_IMPLODE = 6,
    ZU_METHOD_DEFLATE = 8,
    ZU_METHOD_DEFLATE64 = 9,
    ZU_METHOD_KVD_IMPLODE = 10,
    ZU_METHOD_BZIP2 = 12,
    ZU_METHOD_LZMA = 14,
    ZU_METHOD_CMPSC = 16,
    ZU_METHOD_WAVPACK = 97,
    ZU_METHOD_PPMD = 98,
    ZU_METHOD_END = 255, // closes a list of methods
    ZU_METHOD_COMPRESS = 0x10000,
};

// Levels count from 1 to 9; for both implodes they are the dictionary's size in bytes, for PPMd its order. Level 0 asks
// for the method's own default, and what a method doesn't know is brought into its range.
class BRIMCORE_API ZuCompressMethod : public ZuPersistMemory {
public:
    ZuCompressMethod() : ZuCompressMethod(ZU_METHOD_DEFLATE) {}
    explicit ZuCompressMethod(ZU_COMPRESS_METHOD method) { setMethod(method, 0, 0); }

    ZU_COMPRESS_METHOD getMethodID() const { return static_cast<ZU_COMPRESS_METHOD>(method_); }
    void setMethodID(ZU_COMPRESS_METHOD method) { method_ = method; }
    unsigned short getLevel() const;
    void setLevel(unsigned short level);
    unsigned short getOptions() const;
    void setOptions(unsigned short options);
    void setMethod(ZU_COMPRESS_METHOD method, unsigned short level, unsigned short options);

    wchar_t const* getName() const { return getName(getMethodID()); }
    // Ten times the version of ZIP that can extract the method.
    unsigned short getVersion() const { return getVersion(getMethodID()); }
    unsigned int getCapabilities() const { return getCapabilities(getMethodID()); }
    static wchar_t const* getName(ZU_COMPRESS_METHOD method);
    static unsigned short getVersion(ZU_COMPRESS_METHOD method);
    static unsigned int getCapabilities(ZU_COMPRESS_METHOD method);

    unsigned int sizeMax(unsigned int flags) const override;
    unsigned int load(void const* data, unsigned int size, unsigned int flags) override;
    unsigned int save(void* data, unsigned int size, unsigned int flags) const override;

private:
    unsigned char method_ = 0;
    // Packed: the implodes' dictionary in KiB; PPMd's order with its option 0x100 as the highest bit.
    unsigned char level_ = 0;
    unsigned char options_ = 0;
};
