// A time-stamp after RFC 3161: an authority's word that a digest existed at a certain time.

#pragma once

#include <Brimcore/crypto/certificate.h>
#include <Brimcore/foundation/buffer.h>
#include <Brimcore/foundation/wide_string.h>

// How the last verification ended.
namespace ZuTimestampStatus {

inline constexpr unsigned short notVerified = 0;
inline constexpr unsigned short verified = 1;
inline constexpr unsigned short unknownVersion = 2;
inline constexpr unsigned short badSignature = 3;
inline constexpr unsigned short otherDigest = 4;
// The authority's certificate must be meant for time-stamps, and for nothing else.
inline constexpr unsigned short otherPurpose = 6;
inline constexpr unsigned short severalSigners = 7;
inline constexpr unsigned short outsideValidity = 8;
inline constexpr unsigned short notSignedData = 255;

} // namespace ZuTimestampStatus

class BRIMCORE_API ZuZipTimestamp : public ZuObject {
public:
    // One of ZuTimestampStatus.
    virtual unsigned short getStatus() = 0;
    virtual unsigned int getVersion() = 0;
    virtual unsigned int getHashAlgID() = 0;
    virtual unsigned int getTSANameCount() = 0;
    virtual bool getTSAName(unsigned int index, ZuString& name) = 0;
    // Both numbers begin with their lowest byte.
    virtual ZuBuffer const& getSerialNumber() = 0;
    virtual ZuBuffer const& getNonce() = 0;
    virtual ZuDate getTime() = 0;
    virtual ZuPtr<ZuCertificate> getSigner() = 0;
    virtual char const* getPolicy() = 0;

protected:
    virtual ~ZuZipTimestamp() = default;
};
