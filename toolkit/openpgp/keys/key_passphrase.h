// Asks the session's listener for the passphrase of a key.

#pragma once

#include "archive/session/session.h"

#include <Brimcore/foundation/buffer.h>

class ZUBRIPW {
public:
    // Added to the request for the passphrase of a key that has a name.
    static constexpr unsigned int namedKey = 0x600;

    ZUBRIPW(ZuSession* session, ZuString const& name, unsigned int flags)
        : session_(interfaceOf<Session>(session)), name_(name), flags_(flags)
    {
    }

    // Answers what the listener says, 0 with a passphrase; 3 when there is nobody to ask. terminate adds a zero byte.
    unsigned int getPW(SimpleSecureBuffer& passphrase, int attempt, bool terminate);

private:
    ZuPtr<Session> session_;
    ZuString name_;
    unsigned int flags_;
};
