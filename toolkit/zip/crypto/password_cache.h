// The passwords that opened something in a context, so that nobody is asked twice. In memory they are masked.

#pragma once

#include <Brimcore/foundation/object.h>

#include <mutex>
#include <vector>

class PasswordCache : public ZuCounted<ZuObject> {
public:
    static ZuPtr<PasswordCache> create() { return makeObject<PasswordCache>(); }

    void* getInterface(unsigned int id) override { return partOf<PasswordCache>(this, id); }

    // Each once; 104 for an empty password.
    void addItem(SimpleSecureBuffer const& password);
    // The oldest first.
    unsigned int getItemCount();
    SimpleSecureBuffer getItem(unsigned int index);

private:
    std::mutex mutex_;
    std::vector<SimpleSecureBuffer> masked_;
};
