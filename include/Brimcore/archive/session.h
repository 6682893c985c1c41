// The root of the toolkit: settings, key rings, certificate stores and the list of what can compress and encrypt.
// One session may serve many threads.

#pragma once

#include <Brimcore/foundation/object_interfaces.h>

class ZuCompressMethod;

class BRIMCORE_API ZuSession : public ZuObject {
public:
    enum Path : unsigned int { folder = 0, secretKeyRing = 1, publicKeyRing = 2 };

    virtual wchar_t const* getLocale() = 0;
    // The methods that have one of these capabilities; 0 asks for all.
    virtual ZuPtr<ZuObjectIterator<ZuCompressMethod const*>> getCompressMethodIterator(unsigned int capabilities) = 0;
    virtual ZuPtr<ZuObjectIterator<ZuPtr<ZuCryptoAlg>>> getCryptoAlgIterator(unsigned int filter) = 0;
    virtual wchar_t const* getPath(unsigned int index) = 0;
    virtual void setPath(wchar_t const* path, unsigned int index) = 0;
    virtual unsigned int getFlags() = 0;
    // Clears the bits of mask, then sets those of value; a few bits stay once they are set.
    virtual void setFlags(unsigned int value, unsigned int mask) = 0;
    // The listener is asked for the passwords of private keys.
    virtual void setKeyPasswordListener(ZuPasswordListener* listener) = 0;
    virtual ZuPtr<ZuObject> createObject(unsigned int id, void* parameter) = 0;

protected:
    virtual ~ZuSession() = default;
};

BRIMCORE_FUNCTION ZuPtr<ZuSession> zuCreateSession(wchar_t const* locale);
BRIMCORE_FUNCTION wchar_t const* zuGetBuildStringBrimcore();
