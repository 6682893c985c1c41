// What both ways of reading a ZIP archive need.

#pragma once

#include "../tests/helpers/test_stream.h"

#include <Brimcore/archive/archive_context.h>
#include <Brimcore/archive/archive_factories.h>
#include <Brimcore/archive/session.h>

// A few bytes can stand for gigabytes: whoever extracts gives up at some point.
class BoundedTarget : public TestStream {
public:
    unsigned int write(void const* buffer, unsigned int size) override
    {
        // Tested before anything is stored. The sum and the shift bind tighter than the
        // comparison: a write that ends at 1,048,576 bytes still passes, one byte more throws.
        if (position + size > 1 << 20)
            throw ZuException(ZuStatus::diskFull);
        return TestStream::write(buffer, size);
    }
};

class SamePassword : public ZuCounted<ZuPasswordListener> {
public:
    void* getInterface(unsigned int id) override { return partOf<ZuPasswordListener>(this, id); }
    unsigned int onNeedPassword(ZuArchiveRootFolder*, ZuStat const&, unsigned int, unsigned int, unsigned int attempt,
                                ZuBuffer& password, ZuPtr<ZuCertificateStore>*) override
    {
        password.assign("secret", 6);
        // The password is offered on the first attempt only. Answering none after that ends the
        // questions where it doesn't fit.
        return attempt == 0 ? given : none;
    }
};

// Made at the first call and kept to the end of the process. The static pointer owns it, so
// callers don't have to hold it.
inline ZuSession* sharedSession()
{
    static ZuPtr<ZuSession> const session = zuCreateSession(nullptr);
    return session;
}

// A new context for each reading, because a context keeps archives and passwords: only the session
// carries over from one input to the next.
inline ZuPtr<ZuArchiveContext> newContext()
{
    ZuPtr<ZuArchiveContext> const context = zuCreateArchiveContext(sharedSession());
    context->setPasswordListener(makeObject<SamePassword>());
    return context;
}
