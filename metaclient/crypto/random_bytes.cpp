/*
 * Fills a string with bytes from OpenSSL's random generator, and throws instead of returning it
 * when that fails.
 */
#include "crypto/random_bytes.h"

#include "daxel_exception.h"

#include <openssl/rand.h>

namespace DaxelMeta {

std::string randomBytes(int count)
{
    std::string bytes(count, '\0');
    if (RAND_bytes(reinterpret_cast<unsigned char*>(bytes.data()), count) != 1)
        throw DaxelException("Internal Error", "RAND_bytes() failed");
    return bytes;
}

} // namespace DaxelMeta
