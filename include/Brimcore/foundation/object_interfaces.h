// Small interfaces that objects of every kind offer or ask for.

#pragma once

#include <Brimcore/foundation/object.h>

#include <vector>

class ZuStat;

// Asked whenever a password or the certificates for a recipient are needed; by several threads at once when they save
// one archive together.
class ZuPasswordListener : public ZuObject {
public:
    void* getInterface(unsigned int id) override { return partOf<ZuPasswordListener>(this, id); }

    // Why the secret is needed. forDirectory is added while an archive is opened or closed rather than one of its
    // items. A private key is asked for without an archive, and with one of the last two.
    enum Reason : unsigned int {
        forDecryption = 0x1,
        forEncryption = 0x2,
        forDirectory = 0x10,
        forKey = 0x601,
        forKeyAgain = 0x602,
    };
    enum Wanted : unsigned int { wantsPassword = 1, wantsStore = 2 };
    enum Answer : unsigned int { given = 0, none = 3, cancelled = 4 };

    // item is named for what the secret belongs to; archive may be null. attempt counts the refused answers so far.
    // wanted tells in its low half what will do, and in its high half the ZU_ENCRYPT_METHOD; 0 as a whole is a
    // password.
    virtual unsigned int onNeedPassword(ZuArchiveRootFolder* archive, ZuStat const& item, unsigned int reason,
                                        unsigned int wanted, unsigned int attempt, ZuBuffer& password,
                                        ZuPtr<ZuCertificateStore>* store) = 0;

protected:
    ~ZuPasswordListener() = default;
};

// Saves an object's state into a block of memory, and reads it back. A missing block gives 102, one that is too small
// 104.
class ZuPersistMemory {
public:
    // The most that save writes with these flags.
    virtual unsigned int sizeMax(unsigned int flags) const = 0;
    // Both answer the bytes that they used.
    virtual unsigned int load(void const* data, unsigned int size, unsigned int flags) = 0;
    virtual unsigned int save(void* data, unsigned int size, unsigned int flags) const = 0;

protected:
    ~ZuPersistMemory() = default;
};

template <class T>
class ZuObjectIterator : public ZuObject {
public:
    virtual void reset() = 0;
    // The empty value says that there is no further element.
    virtual T next() = 0;

protected:
    ~ZuObjectIterator() = default;
};

template <class T>
class ObjectIterator : public ZuCounted<ZuObjectIterator<T>> {
public:
    void* getInterface(unsigned int) override { return nullptr; }

    void push_back(T element)
    try {
        elements_.push_back(std::move(element));
    } catch (std::bad_alloc const&) {
        throw ZuException(ZuStatus::outOfMemory);
    }

    void reset() override { next_ = 0; }
    T next() override { return next_ < elements_.size() ? elements_[next_++] : T(); }

private:
    std::vector<T> elements_;
    std::size_t next_ = 0;
};

// For whoever must not keep its target alive.
template <class T>
class ZuWeakPointer : public ZuObject {
public:
    // A new reference to the target, or empty once that is gone.
    virtual ZuPtr<T> resolve() const = 0;

protected:
    ~ZuWeakPointer() = default;
};

template <class T>
class ZuWeakSource {
public:
    virtual ZuPtr<ZuWeakPointer<T>> getWeakPoiner() = 0;

protected:
    ~ZuWeakSource() = default;
};
