// The passwords that opened something in a context, so that nobody is asked twice. In memory they are masked.

#pragma once

#include <Brimcore/archive/items/archive_item.h>

#include <map>
#include <mutex>
#include <vector>

class PasswordCache : public ZuCounted<ZuObject> {
public:
    static ZuPtr<PasswordCache> create() { return makeObject<PasswordCache>(); }

    void* getInterface(unsigned int id) override { return partOf<PasswordCache>(this, id); }

    // False when it is there already; 104 for an empty password.
    bool addItem(SimpleSecureBuffer const& password);
    // The oldest first.
    unsigned int getItemCount();
    SimpleSecureBuffer getItem(unsigned int index);

    // So many of the passwords that seem to open an item have turned out to be wrong, in the order above.
    unsigned int getMistakes(ZuArchiveItem* item);
    void addMistake(ZuArchiveItem* item);
    void forgetMistakes(ZuArchiveItem* item);

private:
    std::mutex mutex_;
    std::vector<SimpleSecureBuffer> masked_;
    std::map<ZuPtr<ZuArchiveItem>, unsigned int> mistakes_;
};
