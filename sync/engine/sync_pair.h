// Two folders that are kept in step: the source holds plain files, the destination their containers. One thread at a
// time may use a pair.
//
// A cycle scans both trees, each until it is quiet, carries over the renames and then all other changes, and writes
// down what both trees look like now. The next cycle compares with that.

#pragma once

#include <functional>
#include <memory>
#include <string>

namespace Daxel {

class ISyncCopyHandler;
struct PairParts;

class SyncPair {
public:
    SyncPair();
    ~SyncPair();
    SyncPair(SyncPair const&) = delete;
    SyncPair& operator=(SyncPair const&) = delete;

    // Folders are made absolute.
    void setStatePath(std::wstring const& folder);
    // When one of these changes, what the pair knows about both is forgotten.
    void setSourceFolder(std::wstring const& folder);
    void setDestFolder(std::wstring const& folder);
    void setTempFolder(std::wstring const& folder);
    void setLogFolder(std::wstring const& folder);
    // Takes the handler over.
    void setSyncCopyHandler(ISyncCopyHandler* handler);
    ISyncCopyHandler& copyHandler() const;

    // Reads what the last run wrote down, or compares the trees when there is nothing.
    void initState();

    // A whole cycle, or its steps in this order.
    void syncCycle();
    void scanSrcChanges();
    void scanDestChanges();
    void syncChanges();
    void writeState();
    void syncEnd();

    // False for good once a scan has failed, the comparison of the two folders, or the reading of the state: from then
    // on nothing is carried over.
    bool isOk() const;

    // The pause to make now, in seconds: 0 until a cycle has ended. The second form makes it.
    void defaultSleep(int& seconds) const;
    void defaultSleep() const;

    // What the host gets to know.
    void putNotification(std::wstring const& type, std::wstring const& message);
    std::wstring getNotificationsJSON() const;
    void clearNotifications();

    // Runs a change of containers below a folder that leaves their texts and times as they are. Else their next
    // renaming would look like a deletion, and a file that can't be decrypted for now.
    void renewContainers(std::wstring const& folder, std::function<void()> const& renew);

protected:
    std::unique_ptr<PairParts> const parts_;
};

} // namespace Daxel
