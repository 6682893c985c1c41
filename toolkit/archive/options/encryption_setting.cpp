/*
 * Checks an encryption method and key length and stores them with their flags. set() asks
 * keyLength for the length to keep and assigns only after that has succeeded; get() reads the
 * three values back.
 */
#include "archive/options/encryption_setting.h"

#include <Brimcore/foundation/exception.h>

#include <optional>

namespace {

// For a method of fixed length the wanted one is ignored: 3DES_168 with 128 wanted still gives
// 168.
std::optional<unsigned short> keyLength(ZU_ENCRYPT_METHOD method, unsigned int wanted)
{
    switch (method) {
    case ZU_ENCRYPT_NONE:
        return 0;
    case ZU_ENCRYPT_TRADITIONAL:
        return 96;
    case ZU_ENCRYPT_DES:
        return 56;
    case ZU_ENCRYPT_3DES_168:
        return 168;
    case ZU_ENCRYPT_3DES_112:
        return 112;
    case ZU_ENCRYPT_AES_128:
    case ZU_ENCRYPT_IDEA:
    case ZU_ENCRYPT_CAST5:
        return 128;
    case ZU_ENCRYPT_AES_192:
        return 192;
    case ZU_ENCRYPT_AES_256:
        return 256;
    case ZU_ENCRYPT_RC2:
    case ZU_ENCRYPT_RC4:
        // A wanted 0 is kept as 0 and not replaced by a usual length.
        if (wanted == 0 || wanted == 40 || wanted == 64 || wanted == 128)
            return wanted;
        break;
    }
    // Reached by an unknown method and by RC2 or RC4 with a length such as 56.
    return std::nullopt;
}

} // namespace

void EncryptionSetting::set(ZU_ENCRYPT_METHOD newMethod, unsigned int newKeyBits, unsigned int newFlags,
                            unsigned short defaultFlags)
{
    auto const bits = keyLength(newMethod, newKeyBits);
    if (!bits)
        throw ZuException(ZuStatus::invalidArgument);
    method = newMethod;
    keyBits = *bits;
    flags = newFlags == 0 && newMethod != ZU_ENCRYPT_NONE ? defaultFlags : newFlags;
}

ZU_ENCRYPT_METHOD EncryptionSetting::get(unsigned int* outKeyBits, unsigned int* outFlags) const
{
    // Either pointer may be null when the caller doesn't need that value.
    if (outKeyBits)
        *outKeyBits = keyBits;
    if (outFlags)
        *outFlags = flags;
    return method;
}
