// Random bytes, the wrapping of archive passwords under asset keys, and the text forms of both.

#pragma once

#include <cstdlib>
#include <memory>
#include <string>

namespace Daxel {

// What the functions below allocate belongs to the caller and is released with free.
struct FreeMemory {
    void operator()(void* memory) const { std::free(memory); }
};
using AllocatedBytes = std::unique_ptr<unsigned char, FreeMemory>;

class CryptoHelper {
public:
    // 1, or 0 and no buffer.
    static int genRandomBuffer(unsigned char** out, int size);

    // AES-256 in CBC mode. The wrapped bytes begin with their random initialisation vector; length is that of the input
    // first and then that of the result. Null on failure.
    static unsigned char* encryptBufferAES(unsigned char* in, int* length, std::string& key);
    // A wrong key isn't noticed here: it gives rubbish that opens no archive.
    static unsigned char* decryptBufferAES(unsigned char* in, std::string& key, int* length);

    // 32 bytes: those that 64 hexadecimal digits or 43 or 44 Base64 characters stand for, else the text's SHA-256.
    static void setKey(unsigned char** key, std::string& text);

    static void charToHex(unsigned char const* data, int size, std::string& out);
    // Null when the text isn't made of pairs of hexadecimal digits.
    static unsigned char* hexToChar(std::string const& hex, int* size);

    // 32 bytes at *out.
    static void sha256(char const* text, unsigned char** out);

    static bool isHex(std::string const& text);
    static bool isBase64(std::string const& text);
    static std::string base64Encode(std::string const& bytes);
    static std::string base64Decode(std::string const& text);
};

std::string base64_encode(unsigned char const* bytes, unsigned int size);
std::string base64_encode(std::string const& bytes);
// Ends at the first character that isn't in the alphabet.
std::string base64_decode(std::string const& text);

} // namespace Daxel
