/*
 * Gives out a certificate's data as a copy in plain memory or as hexadecimal text, both taken from
 * the getBlob that fills a ZuBuffer.
 */
#include <Brimcore/crypto/base_certificate.h>

#include <algorithm>
#include <string>

void* BaseCert::getInterface(unsigned int id)
{
    return partOf<ZuCertificate, BaseCert, ZuCryptoProvider>(this, id);
}

bool BaseCert::getBlob(unsigned char* data, unsigned int* size, unsigned int flags)
{
    ZuBuffer blob;
    // Null data asks for the size alone. When data has too little room, *size stays as it was.
    if (!size || !getBlob(blob, flags) || (data && *size < blob.size()))
        return false;
    if (data)
        std::ranges::copy(blob.span(), data);
    *size = blob.size();
    return true;
}

bool BaseCert::getText(ZuString& text, unsigned int flags)
{
    ZuBuffer blob;
    if (!getBlob(blob, flags))
        return false;
    encodeBase16(text, blob.bytes(), blob.size(), flags);
    return true;
}

void BaseCert::encodeBase16(ZuString& text, unsigned char const* data, unsigned int size, unsigned int flags)
{
    if (!data || size == 0)
        throw ZuException(ZuStatus::invalidArgument);
    // The lowest of the three flags wins and sets the bytes in a group: DE AD BE EF with 0x08
    // becomes DEAD BEEF. Without a flag the whole is one group, so no space is added.
    unsigned int const group = flags & 0x04 ? 1 : flags & 0x08 ? 2 : flags & 0x20 ? 4 : size;
    constexpr wchar_t digits[] = L"0123456789ABCDEF";
    std::wstring encoded;
    encoded.reserve(size * 3ULL);
    for (unsigned int i = 0; i < size; ++i) {
        if (i != 0 && i % group == 0)
            encoded += L' ';
        encoded += digits[data[i] >> 4];
        encoded += digits[data[i] & 15];
    }
    text = encoded.c_str();
}
