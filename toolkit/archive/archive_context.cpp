/*
 * Holds what the steps of one piece of work share: listeners, objects by name, objects and streams
 * by archive, archives opened by name, the first failed check and the refused keys. One recursive
 * mutex guards these, and the getters for single objects hand out counted pointers, so that what a
 * caller got outlives a change made by another thread. Progress calls end in tellListeners, which
 * asks the listeners one after another. Those for extracting a set or saving also open and close
 * the span in which refuseKey remembers anything.
 */
#include "archive/archive_context.h"

#include <Brimcore/archive/archive_factories.h>

#include <algorithm>

namespace {

// Takes out what stands under the key, and puts object there unless it is null.
template <class Map, class Key, class Object>
ZuPtr<Object> exchange(Map& map, Key const& key, Object* object)
try {
    // Keeps the former object alive past the erase, so that setting the same object again can't
    // destroy it before it is stored. Handing it back also leaves the release to whoever called
    // the setter, after the setter's lock is gone.
    ZuPtr<Object> old;
    if (auto const found = map.find(key); found != map.end()) {
        old = found->second;
        map.erase(found);
    }
    if (object)
        map.emplace(key, object);
    return old;
} catch (std::bad_alloc const&) {
    throw ZuException(ZuStatus::outOfMemory);
}

bool coversManyItems(ZU_PROGRESS kind)
{
    // A test run carries an extra bit. Unless it is masked off, ZU_PROGRESS_EXTRACT_SET together
    // with ZU_PROGRESS_TEST_ONLY would equal neither kind, and no refused key would be remembered
    // during a test.
    unsigned int const step = kind & ~ZU_PROGRESS_TEST_ONLY;
    return step == ZU_PROGRESS_EXTRACT_SET || step == ZU_PROGRESS_SAVE;
}

} // namespace

ZuPtr<ZuArchiveContext> zuCreateArchiveContext(ZuSession* session)
{
    // The session must answer for the toolkit's own Session too; ArchiveContext::create itself
    // refuses nothing but null.
    if (!session || !session->getInterface(zuInterfaceNumber<Session>))
        throw ZuException(ZuStatus::invalidArgument);
    return ArchiveContext::create(session);
}

ZuPtr<ArchiveContext> ArchiveContext::create(ZuSession* session)
{
    if (!session)
        throw ZuException(ZuStatus::invalidArgument);
    return makeObject<ArchiveContext>(session);
}

void* ArchiveContext::getInterface(unsigned int id)
{
    // An unset listener gives null, and the default branch isn't tried for its id.
    auto const ask = [&](ZuObject* object) { return object ? object->getInterface(id) : nullptr; };
    switch (id) {
    case zuInterfaceNumber<ZuSession>:
    case zuInterfaceNumber<Session>:
        return ask(session_);
    case zuInterfaceNumber<ZuItemFilterListener>:
        return ask(getFilterListener());
    case zuInterfaceNumber<ZuPasswordListener>:
        return ask(getPasswordListener());
    case zuInterfaceNumber<ZuSplitArchiveListener>:
        return ask(getSplitListener());
    case zuInterfaceNumber<ZuArchiveLocator>:
        return ask(getArchiveLocator());
    default:
        return partOf<ZuArchiveContext, ZuArchiveContext2, ArchiveContext>(this, id);
    }
}

void ArchiveContext::addProgressListener(ZuProgressListener* listener)
try {
    // tellListeners dereferences the entries unchecked, so null must not get into the list.
    if (!listener)
        throw ZuException(ZuStatus::invalidArgument);
    std::lock_guard const lock(mutex_);
    progressListeners_.emplace_back(listener);
    // Set after the listener is in the list: if emplace_back throws, the flag still fits the list.
    hasProgressListeners_ = true;
} catch (std::bad_alloc const&) {
    throw ZuException(ZuStatus::outOfMemory);
}

void ArchiveContext::removeProgressListener(ZuProgressListener* listener)
{
    std::lock_guard const lock(mutex_);
    // Only the first match goes, so a listener that was added twice has to be removed twice. One
    // that isn't in the list changes nothing.
    auto const found = std::ranges::find_if(progressListeners_, [&](auto const& held) { return held == listener; });
    if (found != progressListeners_.end())
        progressListeners_.erase(found);
    hasProgressListeners_ = !progressListeners_.empty();
}

void ArchiveContext::removeProgressListeners()
{
    std::lock_guard const lock(mutex_);
    progressListeners_.clear();
    hasProgressListeners_ = false;
}

unsigned int ArchiveContext::getProgressListenerCount()
{
    std::lock_guard const lock(mutex_);
    return progressListeners_.size();
}

ZuPtr<ZuProgressListener> ArchiveContext::getProgressListener(unsigned int index)
{
    std::lock_guard const lock(mutex_);
    // The count and the listener are asked for under separate locks. If another thread removes a
    // listener in between, a loop over the indices ends up here.
    if (index >= progressListeners_.size())
        throw ZuException(ZuStatus::invalidArgument);
    return progressListeners_[index];
}

ZuPtr<ZuObject> ArchiveContext::getObject(wchar_t const* name)
{
    std::lock_guard const lock(mutex_);
    // The map compares with std::less<>, so name is looked up without a temporary std::wstring. It
    // must not be null.
    auto const found = objects_.find(name);
    return found == objects_.end() ? ZuPtr<ZuObject>() : found->second;
}

ZuPtr<ZuObject> ArchiveContext::setObject(wchar_t const* name, ZuObject* object)
{
    std::lock_guard const lock(mutex_);
    return exchange(objects_, std::wstring(name), object);
}

ZuPtr<ZuObject> ArchiveContext::getArchiveObject(ZuArchiveRootFolder* root, wchar_t const* name)
{
    std::lock_guard const lock(mutex_);
    auto const archive = archiveObjects_.find(root);
    if (archive == archiveObjects_.end())
        return {};
    auto const found = archive->second.find(name);
    return found == archive->second.end() ? ZuPtr<ZuObject>() : found->second;
}

ZuPtr<ZuObject> ArchiveContext::setArchiveObject(ZuArchiveRootFolder* root, wchar_t const* name, ZuObject* object)
{
    // What this holds is closed when the lock is gone, so that nobody waits for it.
    decltype(archiveObjects_)::node_type unused;
    std::lock_guard const lock(mutex_);
    // Only an object to store may create the entry. Taking something from an archive that isn't
    // known here must not add one, as its key would hold the archive.
    auto const archive = object ? archiveObjects_.try_emplace(root).first : archiveObjects_.find(root);
    if (archive == archiveObjects_.end())
        return {};
    ZuPtr<ZuObject> const old = exchange(archive->second, std::wstring(name), object);
    // The entry keeps the archive, and with it its file, open.
    if (archive->second.empty())
        unused = archiveObjects_.extract(archive);
    return old;
}

void ArchiveContext::forgetAbandoned()
{
    decltype(archiveObjects_) abandoned; // closed when the lock is gone
    std::lock_guard const lock(mutex_);
    for (auto next = archiveObjects_.begin(); next != archiveObjects_.end();) {
        // Steps on before the entry may be extracted, because the loop can't advance from an entry
        // that has left the map.
        auto const archive = next++;
        auto const& [root, objects] = *archive;
        root->addRef();
        // The count is read from what release returns. 1 is the reference of this map's own key;
        // an archive that also has an entry in archiveStreams_ comes to at least 2 and stays.
        bool const isHeldElsewhere = root->release() > 1;
        if (!isHeldElsewhere && objects.size() == 1 && objects.contains(ContextObject::writtenFiles))
            abandoned.insert(archiveObjects_.extract(archive));
    }
}

ZuPtr<ZuStream> ArchiveContext::getArchiveStream(ZuArchiveRootFolder* root)
{
    std::lock_guard const lock(mutex_);
    auto const found = archiveStreams_.find(root);
    return found == archiveStreams_.end() ? ZuPtr<ZuStream>() : found->second;
}

ZuPtr<ZuStream> ArchiveContext::setArchiveStream(ZuArchiveRootFolder* root, ZuStream* stream)
{
    std::lock_guard const lock(mutex_);
    // The key is a counted pointer, so the archive lives at least until its stream is taken out
    // again with null.
    return exchange(archiveStreams_, ZuPtr<ZuArchiveRootFolder>(root), stream);
}

ZuPtr<ZuExtractArchiveFile> ArchiveContext::openArchiveFile(wchar_t const* name, ZU_ARCHIVE_TYPE type)
{
    // Held during the opening as well: two threads that ask for the same name get one archive, the
    // second from openArchives_.
    std::lock_guard const lock(mutex_);
    if (locator_) {
        ZuPtr<ZuObject> const located = locator_->locateArchive(this, name, type);
        // The locator is asked on each call, and its archive isn't kept here. An answer without
        // this interface counts as none, and the search goes on below.
        if (auto* const archive = interfaceOf<ZuDelayArchive>(static_cast<ZuObject*>(located)))
            return archive;
    }
    if (auto const found = openArchives_.find(name); found != openArchives_.end())
        return found->second;
    ZuPtr<ZuExtractArchiveFile> const archive = zuOpenArchiveFile(session_, this, name, type, nullptr);
    // A null result isn't noted, so the next call for the name tries again.
    if (archive)
        openArchives_.emplace(name, archive);
    return archive;
}

template <class Tell>
unsigned int ArchiveContext::tellListeners(Tell tell)
{
    // Read without the lock. A listener that is being added at this moment may miss this one
    // report.
    if (!hasProgressListeners_)
        return 0;
    std::lock_guard const lock(mutex_);
    unsigned int last = 0;
    for (auto const& listener : progressListeners_) {
        // A later 0 doesn't wipe out an earlier answer: 4 followed by 0 gives 4.
        if (unsigned int const answer = tell(*listener))
            last = answer;
    }
    return last;
}

unsigned int ArchiveContext::notifyProgressBegin(ZuArchiveRootFolder* root, ZuArchiveItem* item, ZU_PROGRESS kind,
                                                 wchar_t const* name, unsigned long long total)
{
    if (coversManyItems(kind)) {
        std::lock_guard const lock(mutex_);
        // Starts with an empty set, even if one was left from before. This comes ahead of
        // tellListeners, which returns early without listeners, since keys are remembered either
        // way.
        refusedKeys_.emplace();
    }
    return tellListeners(
        [&](ZuProgressListener& listener) { return listener.progressBegin(root, item, kind, name, total); });
}

unsigned int ArchiveContext::notifyProgress(ZuArchiveRootFolder* root, ZuArchiveItem* item, ZU_PROGRESS kind,
                                            wchar_t const* name, unsigned long long done, unsigned long long total)
{
    return tellListeners(
        [&](ZuProgressListener& listener) { return listener.progress(root, item, kind, name, done, total); });
}

unsigned int ArchiveContext::notifyProgressEnd(ZuArchiveRootFolder* root, ZuArchiveItem* item, ZU_PROGRESS kind,
                                               wchar_t const* name, unsigned int result)
{
    if (coversManyItems(kind)) {
        std::lock_guard const lock(mutex_);
        // From here on isKeyRefused says false for all keys, and the user can be asked again.
        refusedKeys_.reset();
    }
    return tellListeners(
        [&](ZuProgressListener& listener) { return listener.progressEnd(root, item, kind, name, result); });
}

unsigned int ArchiveContext::notifyProgressResult(ZuArchiveRootFolder* root, ZuArchiveItem* item, ZU_PROGRESS kind,
                                                  wchar_t const* name, unsigned int result)
{
    if (kind == ZU_PROGRESS_CHECK_SUM || kind == ZU_PROGRESS_AUTHENTICATION) {
        std::lock_guard const lock(mutex_);
        // The first failure stays until takeCheckResult: of the results 0, 5 and 7, 5 is kept.
        if (checkResult_ == 0)
            checkResult_ = result;
    }
    return tellListeners([&](ZuProgressListener& listener) {
        // Each listener gets its begin and end as a pair before the next one is told. An answer to
        // the end outweighs that to the begin, which counts only if the end gives 0.
        unsigned int const begin = listener.progressBegin(root, item, kind, name, 0);
        unsigned int const end = listener.progressEnd(root, item, kind, name, result);
        return end ? end : begin;
    });
}

unsigned int ArchiveContext::takeCheckResult()
{
    std::lock_guard const lock(mutex_);
    // Read and cleared under one lock, so that a failure is charged to one item and not to the
    // next as well.
    return std::exchange(checkResult_, 0);
}

void ArchiveContext::refuseKey(std::string const& identity)
{
    std::lock_guard const lock(mutex_);
    // Outside a call over many items there is no set, and the refusal is dropped.
    if (refusedKeys_)
        refusedKeys_->insert(identity);
}

bool ArchiveContext::isKeyRefused(std::string const& identity)
{
    std::lock_guard const lock(mutex_);
    return refusedKeys_ && refusedKeys_->contains(identity);
}
