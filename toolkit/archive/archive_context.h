// The context of one piece of work, with the operations that only the toolkit calls.

#pragma once

#include <Brimcore/archive/archive_context.h>
#include <Brimcore/archive/extract_archive_file.h>
#include <Brimcore/archive/filter_listener.h>
#include <Brimcore/archive/session.h>
#include <Brimcore/archive/split_archive_listener.h>

#include <atomic>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <vector>

// Names under which the toolkit shares objects in a context.
namespace ContextObject {

inline constexpr wchar_t const* centralMethod = L"zu_CentralMethod";
inline constexpr wchar_t const* encryptMethods = L"zu_EncryptMethods";
inline constexpr wchar_t const* decryptMethods = L"zu_DecryptMethods";
inline constexpr wchar_t const* ownCertificates = L"zu_MyStore";
inline constexpr wchar_t const* addressBook = L"ZuAddressBook";
inline constexpr wchar_t const* passwordCache = L"zu_PwdCache";
// Of an archive: where its files were written, for the hard links among them.
inline constexpr wchar_t const* writtenFiles = L"LinkExtractMap";

} // namespace ContextObject

class ArchiveContext : public ZuCounted<ZuArchiveContext2> {
public:
    static ZuPtr<ArchiveContext> create(ZuSession* session);
    explicit ArchiveContext(ZuSession* session) : session_(session) {}

    void* getInterface(unsigned int id) override;

    ZuPtr<ZuSession> getSession() override { return session_; }
    void addProgressListener(ZuProgressListener* listener) override;
    void removeProgressListener(ZuProgressListener* listener) override;
    void removeProgressListeners() override;
    unsigned int getProgressListenerCount() override;
    ZuPtr<ZuProgressListener> getProgressListener(unsigned int index) override;
    ZuPtr<ZuItemFilterListener> getFilterListener() override { return locked(filterListener_); }
    void setFilterListener(ZuItemFilterListener* listener) override { setLocked(filterListener_, listener); }
    ZuPtr<ZuPasswordListener> getPasswordListener() override { return locked(passwordListener_); }
    void setPasswordListener(ZuPasswordListener* listener) override { setLocked(passwordListener_, listener); }
    ZuPtr<ZuSplitArchiveListener> getSplitListener() override { return locked(splitListener_); }
    void setSplitListener(ZuSplitArchiveListener* listener) override { setLocked(splitListener_, listener); }
    ZuPtr<ZuObject> getObject(wchar_t const* name) override;
    ZuPtr<ZuObject> setObject(wchar_t const* name, ZuObject* object) override;
    ZuPtr<ZuObject> getArchiveObject(ZuArchiveRootFolder* root, wchar_t const* name) override;
    ZuPtr<ZuObject> setArchiveObject(ZuArchiveRootFolder* root, wchar_t const* name, ZuObject* object) override;
    ZuPtr<ZuArchiveLocator> getArchiveLocator() override { return locked(locator_); }
    void setArchiveLocator(ZuArchiveLocator* locator) override { setLocked(locator_, locator); }
    unsigned int getFlags() override { return flags_; }
    void setFlags(unsigned int flags) override { flags_ = flags; }

    // Lets the archives go that nobody else holds, if only their written files are noted here. Those notes would keep
    // each archive's file open for as long as there is a context.
    void forgetAbandoned();

    // The stream through which this context reads an archive, when it isn't the archive's own.
    ZuPtr<ZuStream> getArchiveStream(ZuArchiveRootFolder* root);
    ZuPtr<ZuStream> setArchiveStream(ZuArchiveRootFolder* root, ZuStream* stream);

    // An archive by name: from the locator, or opened once and kept.
    ZuPtr<ZuExtractArchiveFile> openArchiveFile(wchar_t const* name, ZU_ARCHIVE_TYPE type);

    // All listeners are told; the last answer other than 0 counts, and 4 cancels.
    unsigned int notifyProgressBegin(ZuArchiveRootFolder* root, ZuArchiveItem* item, ZU_PROGRESS kind,
                                     wchar_t const* name, unsigned long long total);
    unsigned int notifyProgress(ZuArchiveRootFolder* root, ZuArchiveItem* item, ZU_PROGRESS kind, wchar_t const* name,
                                unsigned long long done, unsigned long long total);
    unsigned int notifyProgressEnd(ZuArchiveRootFolder* root, ZuArchiveItem* item, ZU_PROGRESS kind,
                                   wchar_t const* name, unsigned int result);
    // A step that is over already.
    unsigned int notifyProgressResult(ZuArchiveRootFolder* root, ZuArchiveItem* item, ZU_PROGRESS kind,
                                      wchar_t const* name, unsigned int result);

    // Readers only report that data don't match their check values. Whoever writes the data somewhere asks here, after
    // each item, for the first such result since the last call; 0 when all was well.
    unsigned int takeCheckResult();

    // A key that the user didn't unlock. While one call goes through many items, nobody asks for it again.
    void refuseKey(std::string const& identity);
    bool isKeyRefused(std::string const& identity);

private:
    template <class T>
    ZuPtr<T> locked(ZuPtr<T> const& member)
    {
        std::lock_guard const lock(mutex_);
        return member;
    }
    template <class T>
    void setLocked(ZuPtr<T>& member, T* value)
    {
        ZuPtr<T> held = value;
        std::lock_guard const lock(mutex_);
        std::swap(member, held);
    }

    // The last answer other than 0.
    template <class Tell>
    unsigned int tellListeners(Tell tell);

    using Objects = std::map<std::wstring, ZuPtr<ZuObject>, std::less<>>;

    ZuPtr<ZuSession> const session_;
    std::map<ZuPtr<ZuArchiveRootFolder>, ZuPtr<ZuStream>> archiveStreams_;
    std::map<std::wstring, ZuPtr<ZuExtractArchiveFile>> openArchives_;
    Objects objects_;
    std::map<ZuPtr<ZuArchiveRootFolder>, Objects> archiveObjects_;
    std::vector<ZuPtr<ZuProgressListener>> progressListeners_;
    // Threads that save small items together would wait for each other to find that nobody listens.
    std::atomic<bool> hasProgressListeners_ = false;
    ZuPtr<ZuItemFilterListener> filterListener_;
    ZuPtr<ZuSplitArchiveListener> splitListener_;
    ZuPtr<ZuPasswordListener> passwordListener_;
    ZuPtr<ZuArchiveLocator> locator_;
    // Opening an archive reports progress through the same context.
    std::recursive_mutex mutex_;
    unsigned int checkResult_ = 0;
    // Only there during such a call.
    std::optional<std::set<std::string>> refusedKeys_;
    unsigned int flags_ = 0;
};

// For the answers of listeners and callbacks.
inline void throwIfCancelled(unsigned int answer)
{
    if (answer == ZuStatus::cancelled)
        throw ZuException(ZuStatus::cancelled);
}

// The toolkit's own context behind a caller's; null when there is none.
inline ArchiveContext* ownContext(ZuArchiveContext* context)
{
    return interfaceOf<ArchiveContext>(context);
}
