// Plain containers that can be handed around, and kept, as toolkit objects.

#pragma once

#include <Brimcore/crypto/hash.h>
#include <Brimcore/foundation/stream.h>

#include <stack>
#include <vector>

// Gives any type a reference count. There is nothing to ask it for.
template <class T>
class ZuSmartObject : public T, protected ZuObjBaseMT {
public:
    virtual unsigned int addRef() { return doAddRef(); }
    virtual unsigned int release() { return doRelease(); }
    virtual void* getInterface(unsigned int) { return nullptr; }
};

// The streams that lie nested in a message.
class ZuStreamStack : public ZuSmartObject<ZuObject>, public std::stack<ZuPtr<ZuStream>> {
public:
    static ZuPtr<ZuStreamStack> create() { return makeObject<ZuStreamStack>(); }
};

// What is buffered of each layer of a message.
class ZuBufferStack : public ZuSmartObject<ZuObject>, public std::stack<ZuBuffer> {
public:
    static ZuPtr<ZuBufferStack> create() { return makeObject<ZuBufferStack>(); }
};

// Hashes that are computed side by side.
class ZuHashVector : public ZuSmartObject<ZuObject>, public std::vector<ZuPtr<ZuHash>> {
public:
    static ZuPtr<ZuHashVector> create() { return makeObject<ZuHashVector>(); }
};
