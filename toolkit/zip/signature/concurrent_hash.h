// The digest of an item that is signed. It takes longer than everything else that is done with the data, so that of a
// large item is computed on a thread of its own while they go on.

#pragma once

#include "archive/worker_threads.h"

#include <Brimcore/crypto/hash.h>

#include <condition_variable>
#include <exception>
#include <mutex>

class ConcurrentHash : public ZuCounted<ZuHash> {
public:
    static ZuPtr<ConcurrentHash> create(ZuSession* session, unsigned short algorithm)
    {
        return makeObject<ConcurrentHash>(zuCreateHash(session, algorithm));
    }
    explicit ConcurrentHash(ZuHash* hash) : hash_(hash) {}

    void* getInterface(unsigned int id) override { return partOf<ZuHash>(this, id); }

    unsigned int getAlgorithmID() const override { return hash_->getAlgorithmID(); }
    void calculate(void const* data, unsigned int size) override;
    void getHashValue(ZuBuffer& value) override;
    void setHashValue(void const* value, unsigned int size) override;
    void reset() override;

protected:
    ~ConcurrentHash() override { endThread(); }

private:
    bool startThread();
    void calculateGathered();
    void handOver();
    void work();
    void endThread();
    void finish();

    ZuPtr<ZuHash> const hash_;
    std::vector<unsigned char> gathered_;

    std::mutex mutex_;
    std::condition_variable changed_;
    // What the thread works on; empty when it waits for more.
    std::vector<unsigned char> handed_;
    std::exception_ptr failure_;
    bool isRunning_ = false;
    bool isEnding_ = false;
    WorkerThreads thread_;
};
