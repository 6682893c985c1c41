/*
 * Computes a digest on a second thread, fed with blocks of at least 1 MiB that the caller gathers.
 * Only one block is under way at a time, so the data reach the hash in their order. The caller
 * touches the hash itself only while no thread runs, which is why reading, setting and resetting
 * the value all end the thread first.
 */
#include "zip/signature/concurrent_hash.h"

namespace {

// Less than this isn't worth a thread.
constexpr std::size_t blockSize = 1 << 20;

} // namespace

// Three calls with 400000 bytes each hand over one block of 1200000 bytes at the third; a smaller
// rest waits for finish.
void ConcurrentHash::calculate(void const* data, unsigned int size)
{
    auto const* const from = static_cast<unsigned char const*>(data);
    gathered_.insert(gathered_.end(), from, from + size);
    if (gathered_.size() < blockSize)
        return;
    if (startThread())
        handOver();
    else
        calculateGathered();
}

// False when no thread can be had. Then the caller computes the digest, which only takes longer.
bool ConcurrentHash::startThread()
try {
    if (!isRunning_)
        thread_.start([this] { work(); });
    return isRunning_ = true;
} catch (ZuException const&) {
    return false;
}

void ConcurrentHash::calculateGathered()
{
    hash_->calculate(gathered_.data(), gathered_.size());
    gathered_.clear();
}

void ConcurrentHash::handOver()
{
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [this] { return handed_.empty(); });
    // Both sides swap their memory, so that none is allocated anew.
    handed_.swap(gathered_);
    changed_.notify_all();
}

void ConcurrentHash::work()
{
    std::unique_lock lock(mutex_);
    for (;;) {
        changed_.wait(lock, [this] { return !handed_.empty() || isEnding_; });
        if (handed_.empty())
            return;
        // The lock isn't needed while hashing: handOver leaves handed_ alone until it is empty.
        lock.unlock();
        try {
            hash_->calculate(handed_.data(), handed_.size());
        } catch (...) {
            // An exception mustn't leave the thread. It is kept for finish, which reads it after
            // the join, and stays until reset.
            failure_ = std::current_exception();
        }
        lock.lock();
        handed_.clear();
        changed_.notify_all();
    }
}

void ConcurrentHash::endThread()
{
    if (!isRunning_)
        return;
    {
        // Set under the lock, or the thread could miss the change between its test and its sleep.
        // A block already handed over is still hashed before the thread ends.
        std::lock_guard const lock(mutex_);
        isEnding_ = true;
    }
    changed_.notify_all();
    thread_.join();
    isRunning_ = isEnding_ = false;
}

void ConcurrentHash::finish()
{
    endThread();
    if (failure_)
        std::rethrow_exception(failure_);
    calculateGathered();
}

void ConcurrentHash::getHashValue(ZuBuffer& value)
{
    finish();
    hash_->getHashValue(value);
}

void ConcurrentHash::setHashValue(void const* value, unsigned int size)
{
    finish();
    hash_->setHashValue(value, size);
}

void ConcurrentHash::reset()
{
    endThread();
    gathered_.clear();
    failure_ = nullptr;
    hash_->reset();
}
