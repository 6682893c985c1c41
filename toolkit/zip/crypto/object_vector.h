// A list of objects that several pieces of work on the same context share and add to.

#pragma once

#include "archive/archive_context.h"

class ObjectVector : public ZuCounted<ZuObject> {
public:
    void* getInterface(unsigned int id) override { return partOf<ObjectVector>(this, id); }

    void push_back(ZuObject* object);
    // The newest last; what others add meanwhile isn't in it.
    std::vector<ZuPtr<ZuObject>> getObjects();

private:
    std::mutex mutex_;
    std::vector<ZuPtr<ZuObject>> objects_;
};

// The context's object of that name; made and put there when it is missing or something else.
template <class T>
ZuPtr<T> sharedObject(ZuArchiveContext* context, wchar_t const* name)
{
    ZuPtr<ZuObject> const present = context ? context->getObject(name) : ZuPtr<ZuObject>();
    if (auto* const object = interfaceOf<T>(static_cast<ZuObject*>(present)))
        return object;
    ZuPtr<T> made = makeObject<T>();
    if (context)
        context->setObject(name, made);
    return made;
}
