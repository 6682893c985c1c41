// Several iterators, one after the other.

#pragma once

#include <Brimcore/foundation/object_interfaces.h>

#include <vector>

// Gives the elements of its members in the order in which the members were pushed, leaving a
// member as soon as it returns an empty element.
template <class T>
class IteratorIterator : public ZuCounted<ZuObjectIterator<T>> {
public:
    void* getInterface(unsigned int) override { return nullptr; }

    void push_back(ZuPtr<ZuObjectIterator<T>> member)
    try {
        members_.push_back(std::move(member));
    } catch (std::bad_alloc const&) {
        throw ZuException(ZuStatus::outOfMemory);
    }

    void reset() override
    {
        current_ = 0;
        for (auto const& member : members_)
            member->reset();
    }

    T next() override
    {
        // With members of two, none and one elements, the third call passes the second member and
        // gives the element of the last.
        for (; current_ < members_.size(); ++current_) {
            if (T element = members_[current_]->next())
                return element;
        }
        return T();
    }

private:
    std::vector<ZuPtr<ZuObjectIterator<T>>> members_;
    std::size_t current_ = 0;
};
