/*
 * Fills buffers from the random generator of the toolkit's own OpenSSL context.
 */
#include "crypto/platform/random_bytes.h"

#include "crypto/provider/openssl_binding.h"

#include <openssl/rand.h>

bool fillRandom(void* buffer, std::size_t size)
{
    return RAND_bytes_ex(_zuGetInitOpenSSL().context(), static_cast<unsigned char*>(buffer), size, 0) == 1;
}
