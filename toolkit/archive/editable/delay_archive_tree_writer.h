// One save of an editable archive's tree into a new archive. It points into the tree and into the old archive, so it
// has to be gone before the tree is loaded anew.

#pragma once

#include "archive/create_archive.h"
#include "archive/editable/delay_archive.h"
#include "archive/event_queue.h"

#include <exception>
#include <functional>
#include <mutex>
#include <unordered_set>
#include <vector>

class DelayArchive::TreeWriter {
public:
    TreeWriter(DelayArchive& archive, ArchiveContext* context, CreateArchive* writer, bool replacing);

    void run(ZU_ITEM_SORT sort, unsigned int threads);

private:
    // delay_archive_write_tree.cpp
    void saveTree(ZuArchiveFolder* sourceFolder, ZuArchiveFolder* targetFolder);
    void saveTreeSort(ZU_ITEM_SORT sort);
    // By their paths, into whatever folders are written already.
    void saveFiles(std::vector<ZuArchiveItem*> const& files);
    // A hard link may lead to it from now on.
    void rememberFile(ZuArchiveItem* item);
    // Keeps a hard link back until all files are written. False for what can be written now.
    bool postponeLink(ZuArchiveItem* item);
    void saveDelayItem(DelayArchiveItem* item, ZuArchiveFolder* folder, ZuStat* stat);
    // Whether the link's data are an entry of the old archive.
    bool isInSource(ZuDataLink& link);
    bool mayHoldLastData(DelayArchiveItem& item);
    void saveOriginal(DelayArchiveItem* item, ZuArchiveFolder* folder, wchar_t const* name, unsigned int failure);
    unsigned int reportSource(DelayArchiveItem* item, ZuDataLink* link, unsigned int result);
    // Writes one entry between its reports. False when it was left out, which only new entries can be.
    bool saveEntry(ZuArchiveItem* item, unsigned long long size, std::function<void()> const& write);
    ZuArchiveItem* saveFolder(ZuArchiveItem* entry, ZuArchiveFolder* targetFolder);
    void saveFolderByPath(ZuArchiveItem* entry);
    ZuArchiveItem* addChangedFolder(ZuArchiveItem* entry, ZuStat& stat, ZuArchiveFolder* targetFolder);
    void saveFile(ZuArchiveItem* item, ZuArchiveFolder* folder, ZuStat* stat);
    // Does what writes the item. Answers the status of a failure that costs no more than the item.
    unsigned int orLeaveOut(ZuArchiveItem* item, std::function<void()> const& save);
    bool endsTheSave(ZuArchiveItem* item, ZuException const& failure);

    // delay_archive_save_solid.cpp
    class SolidPass;
    void saveSolid();

    // delay_archive_save_threads.cpp
    void saveFolders();
    void saveFolderOrLeaveOut(ZuArchiveItem* folder);
    void saveTreeMT(unsigned int threads);
    void saveTreeThread();
    void saveOrLeaveOut(ZuArchiveItem* item);

    DelayArchive& archive_;
    ArchiveContext* context_;
    CreateArchive* writer_;
    // The old archive goes: what it held must be in the new one.
    bool const replacing_;
    HardLinks::Changes const changedLinks_;
    std::vector<ZuArchiveItem*> postponedLinks_;
    // Known only when there are hard links.
    std::unordered_set<ZuArchiveItem*> writtenFiles_;
    // While the source is read in one pass, no other entry can be had from it: these wait.
    bool isSourceBusy_ = false;
    std::vector<ZuArchiveItem*> waitingFiles_;

    CZuEventQueue<ZuArchiveItem*, true> saveQueue_;
    // What stopped a worker first
    std::exception_ptr workerFailure_;
    std::mutex workerMutex_;
};
