// An iterator that asks its collection for every element, so that it also gives what was added meanwhile.

#pragma once

#include <Brimcore/foundation/object_interfaces.h>

template <class T, class Position>
class LiveObjectIteratorHelper {
public:
    // The element at the position, which moves on; the empty value behind the last one.
    virtual T getNext(Position& position) = 0;

protected:
    ~LiveObjectIteratorHelper() = default;
};

template <class T, class Position>
class LiveObjectIterator : public ZuCounted<ZuObjectIterator<T>> {
public:
    // The source is a part of the collection, which lives as long as the iterator.
    LiveObjectIterator(Position const& start, LiveObjectIteratorHelper<T, Position>* source, ZuObject* collection)
        : start_(start), current_(start), source_(source), collection_(collection)
    {
    }

    void* getInterface(unsigned int) override { return nullptr; }
    void reset() override { current_ = start_; }
    T next() override { return source_ ? source_->getNext(current_) : T(); }

private:
    Position const start_;
    Position current_;
    LiveObjectIteratorHelper<T, Position>* const source_;
    ZuPtr<ZuObject> const collection_;
};
