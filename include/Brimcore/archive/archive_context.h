// One piece of work on archives: the caller's listeners, and what the parts of the toolkit share while it lasts.
// A context keeps every archive alive for which something was stored in it, and their passwords: the one that encrypted
// an archive encrypts the next one without a question, and those that opened archives are tried before the listener is
// asked. So use one for each job.

#pragma once

#include <Brimcore/archive/archive_type.h>
#include <Brimcore/foundation/object_interfaces.h>

// What a progress report is about. Results of checks are reported, never thrown.
enum ZU_PROGRESS : unsigned int {
    ZU_PROGRESS_HASH = 1,
    ZU_PROGRESS_COMPRESS = 2,
    ZU_PROGRESS_COPY = 3,
    ZU_PROGRESS_ENCRYPT = 4,
    ZU_PROGRESS_EXTRACT_DATA = 5,
    ZU_PROGRESS_STORE = 6,
    ZU_PROGRESS_WIPE_FILE = 7,
    ZU_PROGRESS_ADD_FILE = 8,
    ZU_PROGRESS_ADD_ITEM = 9,
    ZU_PROGRESS_LOAD_DIRECTORY = 10,
    ZU_PROGRESS_SAVE_DIRECTORY = 11,
    ZU_PROGRESS_EXTRACT_SET = 12,
    ZU_PROGRESS_EXTRACT_ITEM = 13, // ends with a ZuItemResult or a ZuStatus
    ZU_PROGRESS_SAVE = 14,
    ZU_PROGRESS_SAVE_ITEM = 15,
    ZU_PROGRESS_REMOVE_SOURCES = 16,
    ZU_PROGRESS_CLEAR_ATTRIBUTES = 17,
    ZU_PROGRESS_CHECK_SUM = 18,        // a result: the data against their checksum or WinZip's authentication code
    ZU_PROGRESS_SIGNATURE = 20,        // around the next two, with the signer's name
    ZU_PROGRESS_SIGNATURE_STATUS = 21, // a result of ZuSignatureResult
    ZU_PROGRESS_SIGNER_STATUS = 22,    // a result: the ZuCertificateFault of the signer's certificate
    ZU_PROGRESS_VERSION_NEEDED = 23,   // a result: the version that an archive or item asks for
    ZU_PROGRESS_WIPE_FOLDER = 24,
    ZU_PROGRESS_SOURCE_FAILED = 26, // a result: where the data of an item should have come from
    ZU_PROGRESS_COPY_STORED = 27,
    ZU_PROGRESS_NAME_CHANGED = 28,
    ZU_PROGRESS_SIGN_DIRECTORY = 29, // ends with the ZuStatus for which the archive's own signature is missing, or 0
    ZU_PROGRESS_NOT_SIGNED = 30,     // a result: the ZuStatus for which an item's signature is missing
    ZU_PROGRESS_NOT_REMOVED = 31,
    ZU_PROGRESS_LINK_MISSING = 39,
    ZU_PROGRESS_SEARCH = 40,
    ZU_PROGRESS_TOTAL_SIZE = 42,
    ZU_PROGRESS_REQUEST_TIMESTAMP = 44,
    ZU_PROGRESS_EVIDENCE_RECORD = 45,
    ZU_PROGRESS_TIMESTAMP = 46,
    ZU_PROGRESS_TIMESTAMP_STATUS = 47,
    ZU_PROGRESS_AUTHORITY_STATUS = 48,
    ZU_PROGRESS_AUTHENTICATION = 50, // a result: strongly encrypted data against their authentication code
    ZU_PROGRESS_TEST_ONLY = 0x10000, // added to a kind
};

// 0 goes on, 4 cancels. Called by one thread at a time, with the context locked: a listener can't call the context.
class BRIMCORE_API ZuProgressListener : public ZuObject {
public:
    void* getInterface(unsigned int) override { return nullptr; }

    virtual unsigned int progressBegin(ZuArchiveRootFolder* /*root*/, ZuArchiveItem* /*item*/, ZU_PROGRESS /*kind*/,
                                       wchar_t const* /*name*/, unsigned long long /*total*/)
    {
        return 0;
    }
    virtual unsigned int progress(ZuArchiveRootFolder* /*root*/, ZuArchiveItem* /*item*/, ZU_PROGRESS /*kind*/,
                                  wchar_t const* /*name*/, unsigned long long /*done*/, unsigned long long /*total*/)
    {
        return 0;
    }
    virtual unsigned int progressEnd(ZuArchiveRootFolder* root, ZuArchiveItem* item, ZU_PROGRESS kind,
                                     wchar_t const* name, unsigned int result) = 0;

protected:
    ~ZuProgressListener() = default;
};

// Offers archives that the application holds open already.
class BRIMCORE_API ZuArchiveLocator : public ZuObject {
public:
    virtual ZuPtr<ZuObject> locateArchive(ZuArchiveContext* context, wchar_t const* name, ZU_ARCHIVE_TYPE type) = 0;

protected:
    ~ZuArchiveLocator() = default;
};

class BRIMCORE_API ZuArchiveContext : public ZuObject {
public:
    virtual ZuPtr<ZuSession> getSession() = 0;
    virtual void addProgressListener(ZuProgressListener* listener) = 0;
    virtual void removeProgressListener(ZuProgressListener* listener) = 0;
    virtual void removeProgressListeners() = 0;
    virtual unsigned int getProgressListenerCount() = 0;
    virtual ZuPtr<ZuProgressListener> getProgressListener(unsigned int index) = 0;
    virtual ZuPtr<ZuItemFilterListener> getFilterListener() = 0;
    virtual void setFilterListener(ZuItemFilterListener* listener) = 0;
    virtual ZuPtr<ZuPasswordListener> getPasswordListener() = 0;
    virtual void setPasswordListener(ZuPasswordListener* listener) = 0;
    virtual ZuPtr<ZuSplitArchiveListener> getSplitListener() = 0;
    virtual void setSplitListener(ZuSplitArchiveListener* listener) = 0;
    virtual ZuPtr<ZuObject> getObject(wchar_t const* name) = 0;
    // Both setters answer what stood there before; null removes it.
    virtual ZuPtr<ZuObject> setObject(wchar_t const* name, ZuObject* object) = 0;
    virtual ZuPtr<ZuObject> getArchiveObject(ZuArchiveRootFolder* root, wchar_t const* name) = 0;
    virtual ZuPtr<ZuObject> setArchiveObject(ZuArchiveRootFolder* root, wchar_t const* name, ZuObject* object) = 0;

protected:
    ~ZuArchiveContext() = default;
};

class BRIMCORE_API ZuArchiveContext2 : public ZuArchiveContext {
public:
    virtual ZuPtr<ZuArchiveLocator> getArchiveLocator() = 0;
    virtual void setArchiveLocator(ZuArchiveLocator* locator) = 0;
    virtual unsigned int getFlags() = 0;
    virtual void setFlags(unsigned int flags) = 0;

protected:
    ~ZuArchiveContext2() = default;
};

BRIMCORE_FUNCTION ZuPtr<ZuArchiveContext> zuCreateArchiveContext(ZuSession* session);
