// The extra field of a signed entry.

#include "crypto/certificates/signature_method_record.h"

#include <vector>

extern "C" int LLVMFuzzerTestOneInput(unsigned char const* data, std::size_t size)
{
    CAVMethod method;
    try {
        method.load(data, size, 0);
        // Reached only if load took the bytes. The record is saved into as much room as sizeMax
        // asks for.
        std::vector<unsigned char> record(method.sizeMax(0));
        method.save(record.data(), record.size(), 0);
    } catch (ZuException const&) {
    }
    return 0;
}
