/*
 * Saves an archive's tree with several threads that share one writer and one queue. The calling
 * thread writes the folders, then splits the files: those whose link is a disk file go into the
 * queue for the workers, and it saves the others itself. A failure that costs no more than its
 * item is absorbed on the way; what still gets through aborts the queue, which stops both sides,
 * and is thrown to the caller after the join.
 */
#include "archive/editable/delay_archive_tree_writer.h"
#include "archive/worker_threads.h"

namespace {

bool comesFromDisk(ZuArchiveItem* item)
{
    auto* const changed = interfaceOf<DelayArchiveItem>(item);
    return changed && changed->getLinkType() == ZuDataLink::file;
}

} // namespace

// The workers compress what comes from the disk, while this thread copies the entries that stay as they are.
void DelayArchive::TreeWriter::saveTreeMT(unsigned int threads)
{
    writer_->setInsertFlags(ZuAddItem::asIs);
    WorkerThreads workers;
    try {
        for (unsigned int i = 0; i < threads; ++i)
            workers.start([this] { saveTreeThread(); });

        // The workers run already, but the queue stays empty until pushAll, so the folders are
        // written before any queued file.
        saveFolders();

        // All are looked at first: then each item belongs to one thread alone.
        std::vector<ZuArchiveItem*> fromDisk, others;
        ZuPtr<ZuIterator> const files =
            archive_.rootFolder_.itemIterator(ZuItemFlag::file, true, ZU_SORT_NONE, ZuItemFlag::deleted);
        while (ZuArchiveItem* const item = files->next())
            (comesFromDisk(item) ? fromDisk : others).push_back(item);
        saveQueue_.pushAll(fromDisk);
        saveQueue_.finish();
        for (ZuArchiveItem* const item : others) {
            if (saveQueue_.isAborted())
                break;
            saveOrLeaveOut(item);
        }
    } catch (...) {
        // Abort comes before join, which would otherwise wait for workers still busy with the
        // queue.
        saveQueue_.abort();
        workers.join();
        throw;
    }
    workers.join();
    // Read without the mutex, since no worker is left after the join.
    if (workerFailure_)
        std::rethrow_exception(workerFailure_);
}

void DelayArchive::TreeWriter::saveFolders()
{
    ZuPtr<ZuIterator> const folders =
        archive_.rootFolder_.itemIterator(ZuItemFlag::folder, true, ZU_SORT_NONE, ZuItemFlag::deleted);
    while (ZuArchiveItem* const folder = folders->next())
        saveFolderOrLeaveOut(folder);
}

void DelayArchive::TreeWriter::saveFolderOrLeaveOut(ZuArchiveItem* folder)
{
    orLeaveOut(folder, [&] { saveFolderByPath(folder); });
}

void DelayArchive::TreeWriter::saveTreeThread()
{
    ZuArchiveItem* item = nullptr;
    while (saveQueue_.pop(item)) {
        try {
            saveOrLeaveOut(item);
            throwIfCancelled(archive_.saveIncrement(context_, item));
        } catch (...) {
            // With two failing workers, only the first to get the lock has its exception kept.
            saveQueue_.abort();
            std::lock_guard const lock(workerMutex_);
            if (!workerFailure_)
                workerFailure_ = std::current_exception();
            return;
        }
    }
}

void DelayArchive::TreeWriter::saveOrLeaveOut(ZuArchiveItem* item)
{
    ZuStat stat;
    item->getStat(stat, ZuStatMode::fullName, nullptr);
    orLeaveOut(item, [&] { saveFile(item, nullptr, &stat); });
}
