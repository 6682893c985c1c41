// Hands work to other threads. Whoever takes from it waits until there is something, or until nothing comes any more.

#pragma once

#include <condition_variable>
#include <deque>
#include <mutex>
#include <vector>

template <class T, bool fifo>
class CZuEventQueue {
public:
    void push(T const& element)
    {
        {
            std::lock_guard const lock(mutex_);
            elements_.push_back(element);
        }
        condition_.notify_one();
    }

    // Whoever waits is woken once for all of them.
    void pushAll(std::vector<T> const& elements)
    {
        {
            std::lock_guard const lock(mutex_);
            elements_.insert(elements_.end(), elements.begin(), elements.end());
        }
        condition_.notify_all();
    }

    // False when there is nothing more to do.
    bool pop(T& element)
    {
        std::unique_lock lock(mutex_);
        condition_.wait(lock, [&] { return abort_ || done_ || !elements_.empty(); });
        return take(element);
    }

    // False when there is nothing to do now.
    bool tryPop(T& element)
    {
        std::lock_guard const lock(mutex_);
        return take(element);
    }

    bool hasElements()
    {
        std::lock_guard const lock(mutex_);
        return !abort_ && !elements_.empty();
    }

    // Nothing is added any more; what is there is still taken.
    void finish() { raise(done_); }
    // What is there is left alone.
    void abort() { raise(abort_); }

    bool isAborted()
    {
        std::lock_guard const lock(mutex_);
        return abort_;
    }

private:
    bool take(T& element)
    {
        if (abort_ || elements_.empty())
            return false;
        if constexpr (fifo) {
            element = std::move(elements_.front());
            elements_.pop_front();
        } else {
            element = std::move(elements_.back());
            elements_.pop_back();
        }
        return true;
    }

    void raise(bool& flag)
    {
        {
            std::lock_guard const lock(mutex_);
            flag = true;
        }
        condition_.notify_all();
    }

    std::mutex mutex_;
    std::condition_variable condition_;
    bool abort_ = false;
    bool done_ = false;
    std::deque<T> elements_;
};
