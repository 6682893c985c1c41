// One run of data through a cipher.

#pragma once

#include <Brimcore/foundation/object.h>

class BRIMCORE_API ZuDataTransform : public ZuObject {
public:
    // Set for ciphers that hold back the last block while decrypting: it comes with the data behind it, or at the end.
    static constexpr unsigned int holdsBlock = 4;

    virtual unsigned int capabilities() const = 0;
    // 1 for stream ciphers.
    virtual unsigned int inputBlockSize() const = 0;
    virtual unsigned int outputBlockSize() const = 0;

    // Answers the bytes written to out, which must not be in itself. Calls that aren't final may give up to a block
    // less or more than they got; the final one needs room for a whole block behind its data.
    virtual unsigned int transform(void const* in, unsigned int inSize, void* out, unsigned int outSize,
                                   bool final) = 0;

protected:
    virtual ~ZuDataTransform() = default;
};
