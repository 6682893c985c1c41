/*
 * Keeps the running operations in one list for the process, guarded by a mutex. add gives a
 * context its number, find turns the number back into a counted reference, and remove ends the
 * registration.
 */
#include "formats/rar/rar_context_map.h"

#include "formats/rar/rar_extract_archive.h"

#include <algorithm>

RarContext::RarContext(ZuArchiveContext* archiveContext, RarExtractArchive* archiveReader)
    : context(archiveContext), reader(archiveReader)
{
}

RarContext::~RarContext() = default;

RarContextMap& RarContextMap::get()
{
    static RarContextMap map;
    return map;
}

RarContextMap::~RarContextMap()
{
    std::lock_guard const lock(mutex_);
    for (ZuPtr<RarContext> const& context : contexts_)
        context->reader->cleanup();
}

auto RarContextMap::position(long id)
{
    // The caller must hold the lock, for as long as it uses the iterator.
    return std::ranges::find_if(contexts_, [&](ZuPtr<RarContext> const& context) { return context->id == id; });
}

ZuPtr<RarContext> RarContextMap::find(long id)
{
    std::lock_guard const lock(mutex_);
    auto const found = position(id);
    // The reference is counted while the lock is held, so the context outlives a remove that comes
    // right after.
    return found == contexts_.end() ? nullptr : *found;
}

long RarContextMap::add(RarContext* context)
{
    std::lock_guard const lock(mutex_);
    // Numbers count up and aren't given again after a removal, so a late one finds no other
    // operation.
    context->id = nextId_++;
    contexts_.emplace_back(context);
    return context->id;
}

void RarContextMap::remove(long id)
{
    // Released without the lock: the reader may go with its last reference.
    ZuPtr<RarContext> removed;
    std::lock_guard const lock(mutex_);
    if (auto const found = position(id); found != contexts_.end()) {
        removed = *found;
        contexts_.erase(found);
    }
}
