// How toolkit objects live: shared by reference counting, reached through their Zu interfaces, asked for further ones
// by number. References may be added and dropped on any thread; the last one deletes the object on its own thread.

#pragma once

#include <Brimcore/export.h>
#include <Brimcore/foundation/exception.h>
#include <Brimcore/foundation/interface_numbers.h>

#include <atomic>
#include <new>
#include <type_traits>
#include <utility>

class ZuObject {
public:
    virtual unsigned int addRef() = 0;
    virtual unsigned int release() = 0;

    // The part of the object that implements the interface or class of this number, or null. Borrowed: it lives as long
    // as the caller's reference to the object. interfaceOf below finds the number and casts.
    virtual void* getInterface(unsigned int id) = 0;

protected:
    ~ZuObject() = default;
};

// The count behind addRef and release. It starts at 0: whoever creates the object takes the first reference.
class BRIMCORE_API ZuObjBaseMT {
protected:
    ZuObjBaseMT() = default;
    ZuObjBaseMT(ZuObjBaseMT const&) = delete;
    ZuObjBaseMT& operator=(ZuObjBaseMT const&) = delete;
    virtual ~ZuObjBaseMT() = default;

    int doAddRef() { return ++references_; }
    int doRelease();
    // For weak pointers: false when the last reference is gone already.
    bool doAddRefIfAlive();

private:
    std::atomic<int> references_ = 0;
};

// What every concrete class derives from: its interfaces, and their reference counting written once.
template <class... Interfaces>
class ZuCounted : public Interfaces..., protected ZuObjBaseMT {
public:
    unsigned int addRef() override { return doAddRef(); }
    unsigned int release() override { return doRelease(); }
};

// Owns one reference. U is only there because interfaces are named twice in places.
template <class T, class U = T>
class ZuPtr {
public:
    ZuPtr() = default;
    ZuPtr(T* object) : object_(object)
    {
        if (object_)
            object_->addRef();
    }
    ZuPtr(ZuPtr const& other) : ZuPtr(other.object_) {}
    ZuPtr(ZuPtr&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
    template <class D>
    requires std::is_convertible_v<D*, T*> ZuPtr(ZuPtr<D> const& other) : ZuPtr(static_cast<D*>(other)) {}
    ~ZuPtr()
    {
        if (object_)
            object_->release();
    }

    ZuPtr& operator=(ZuPtr other) noexcept
    {
        std::swap(object_, other.object_);
        return *this;
    }

    // Takes over a reference that the caller owns.
    void attach(T* object)
    {
        if (T* const old = std::exchange(object_, object))
            old->release();
    }

    operator T*() const { return object_; }
    T* operator->() const
    {
        if (!object_)
            throw ZuException(ZuStatus::missingObject);
        return object_;
    }
    T& operator*() const { return *operator->(); }

private:
    T* object_ = nullptr;
};

// The part of an object that is a T, or null: safer than getInterface, whose untyped pointer fits exactly one type.
template <class T, class Object>
T* interfaceOf(Object* object)
{
    return object ? static_cast<T*>(object->getInterface(zuInterfaceNumber<T>)) : nullptr;
}

// For getInterface: the object as the one of Parts that id names, or null.
template <class... Parts, class Self>
void* partOf(Self* self, unsigned int id)
{
    void* part = nullptr;
    ((id == zuInterfaceNumber<Parts> && (part = static_cast<Parts*>(self))) || ...);
    return part;
}

// Makes an object and takes its first reference; a lack of memory, in its constructor too, gets its status.
template <class T, class... Arguments>
ZuPtr<T> makeObject(Arguments&&... arguments)
{
    try {
        if (T* const object = new (std::nothrow) T(std::forward<Arguments>(arguments)...))
            return object;
    } catch (std::bad_alloc const&) {
    }
    throw ZuException(ZuStatus::outOfMemory);
}
