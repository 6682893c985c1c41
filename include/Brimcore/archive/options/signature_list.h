// The certificates with which items or archives are signed, each with the digest of its signature.

#pragma once

#include <Brimcore/foundation/object.h>

// What setAuthMethod asks for. The list alone signs nothing: without one of these bits a ZIP archive is written
// unsigned, and nobody is told. An OpenPGP message needs only the list, that of the archive's options.
namespace ZuAuthMethod {

// Answered for an item that was read: other tools have signed it in their way.
inline constexpr unsigned short foreignSignature = 0x01;
// In an item's options: signs its data, by everybody in the list.
inline constexpr unsigned short signItem = 0x02;
// In an archive's options: signs the directory, by the first in the list. It holds no more of a file's data than their
// CRC-32, so whoever can write the archive can give a file other data that fit. Use signEverything against that.
inline constexpr unsigned short signDirectory = 0x04;
// In an archive's options: signs each item and the directory, with a time-stamp where the options name an authority.
inline constexpr unsigned short signEverything = 0x08;
// In both options: leaves room for a signature that somebody else puts in.
inline constexpr unsigned short blankSignature = 0x80;

} // namespace ZuAuthMethod

class BRIMCORE_API ZuSignatureList {
public:
    // Answers the number of entries. A certificate stands once for each digest. There are no data to give:
    // pass null and 0.
    virtual unsigned int addSignature(ZuCertificate* certificate, unsigned short hashAlgorithm,
                                      unsigned char const* data, unsigned int size) = 0;
    virtual unsigned int getSignatureCount() = 0;
    virtual ZuPtr<ZuCertificate> getSignature(unsigned int index, unsigned short* hashAlgorithm,
                                              unsigned short* kind) = 0;
    virtual void removeSignature(unsigned int index) = 0;
    virtual void clearSignatureList() = 0;

protected:
    ~ZuSignatureList() = default;
};
