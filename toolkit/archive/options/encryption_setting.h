// An encryption method as options hold it.

#pragma once

#include <Brimcore/crypto/algorithm_ids.h>

struct EncryptionSetting {
    ZU_ENCRYPT_METHOD method = ZU_ENCRYPT_NONE;
    unsigned short keyBits = 0;
    unsigned short flags = 0;

    // The method fixes the key's length, except for RC2 and RC4, which take 0, 40, 64 or 128 bits. Throws 104, and
    // changes nothing, for what doesn't exist. Flags 0 ask for the default.
    void set(ZU_ENCRYPT_METHOD newMethod, unsigned int newKeyBits, unsigned int newFlags, unsigned short defaultFlags);
    ZU_ENCRYPT_METHOD get(unsigned int* outKeyBits, unsigned int* outFlags) const;
};
