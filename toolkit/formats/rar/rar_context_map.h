// The library's callback is one for the whole process, and all that it gets of ours is a number. Each operation of a
// reader is registered under one while it lasts.

#pragma once

#include <Brimcore/archive/archive_context.h>
#include <Brimcore/archive/items/archive_item.h>
#include <Brimcore/foundation/buffer.h>

#include <mutex>
#include <string>
#include <vector>

class RarExtractArchive;

class RarContext : public ZuCounted<ZuObject> {
public:
    // The context may be null, and must outlive the operation.
    RarContext(ZuArchiveContext* archiveContext, RarExtractArchive* archiveReader);
    ~RarContext() override;

    void* getInterface(unsigned int) override { return nullptr; }

    long id = 0;
    ZuArchiveContext* const context;
    ZuPtr<RarExtractArchive> const reader;
    // None while headers are read.
    ZuPtr<ZuArchiveItem> item;
    // For the next time that the library asks, when it was known before.
    SimpleSecureBuffer password;
    // Why the callback couldn't answer.
    unsigned int status = 0;
    // The volume last asked for, and how often the listener was.
    unsigned int volume = 0;
    unsigned int attempts = 0;
    // The path of the one that was opened last; empty in the first.
    std::string openVolume;
    // The library asks once more when it got no password in the wide form.
    bool isRefused = false;
};

class RarContextMap {
public:
    static RarContextMap& get();

    RarContextMap() = default;
    // A process that ends in the middle of an operation leaves no password in memory, and no extracted files.
    ~RarContextMap();
    RarContextMap(RarContextMap const&) = delete;
    RarContextMap& operator=(RarContextMap const&) = delete;

    ZuPtr<RarContext> find(long id);
    long add(RarContext* context);
    void remove(long id);

private:
    auto position(long id);

    std::mutex mutex_;
    long nextId_ = 0;
    std::vector<ZuPtr<RarContext>> contexts_;
};
