// Weak pointers to an object that derives from WeakSource. What is resolved has a reference of its own or is empty: an
// object that is being destroyed can't be had any more.

#pragma once

#include <Brimcore/foundation/object_interfaces.h>

#include <mutex>

// What a source asks of its object, since the last reference may go at any moment.
class WeakTarget {
public:
    // Adds a reference unless there is none left.
    virtual bool addRefIfAlive() = 0;

protected:
    ~WeakTarget() = default;
};

template <class T>
class WeakPointer : public ZuCounted<ZuWeakPointer<T>> {
public:
    WeakPointer(T* target, WeakTarget* life) : target_(target), life_(life) {}

    void* getInterface(unsigned int) override { return nullptr; }

    ZuPtr<T> resolve() const override
    {
        std::lock_guard const lock(mutex_);
        ZuPtr<T> resolved;
        if (target_ && life_->addRefIfAlive())
            resolved.attach(target_);
        return resolved;
    }

    void clear()
    {
        std::lock_guard const lock(mutex_);
        target_ = nullptr;
    }

private:
    mutable std::mutex mutex_;
    T* target_;
    WeakTarget* life_;
};

// The base of objects that can be held weakly. All get the same pointer.
template <class T>
class WeakSource : public ZuWeakSource<T>, public WeakTarget {
public:
    ZuPtr<ZuWeakPointer<T>> getWeakPoiner() override
    {
        std::lock_guard const lock(mutex_);
        if (!pointer_)
            pointer_ = makeObject<WeakPointer<T>>(weakTarget(), this);
        return pointer_;
    }

protected:
    ~WeakSource() = default;

    virtual T* weakTarget() = 0;

    // First thing in the object's destructor.
    void clearWeakPointer()
    {
        std::lock_guard const lock(mutex_);
        if (pointer_)
            pointer_->clear();
    }

private:
    std::mutex mutex_;
    ZuPtr<WeakPointer<T>> pointer_;
};

// Holds an object weakly. What can't be held so, or nothing, leaves it empty.
template <class T>
class ZuWeakPtr {
public:
    ZuWeakPtr() = default;
    explicit ZuWeakPtr(T* target) { set(target); }

    void set(T* target)
    {
        auto* const source = dynamic_cast<ZuWeakSource<T>*>(target);
        pointer_ = source ? source->getWeakPoiner() : nullptr;
    }

    ZuPtr<T> resolve() const { return pointer_ ? pointer_->resolve() : ZuPtr<T>(); }

private:
    ZuPtr<ZuWeakPointer<T>> pointer_;
};
