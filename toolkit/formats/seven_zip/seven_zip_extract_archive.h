// Reads 7z archives and HFS, ISO and UDF images through the format plug-in of 7-Zip.

#pragma once

#include "archive/extract_archive.h"
#include "formats/seven_zip/seven_zip_archive_item.h"

#include <mutex>
#include <vector>

class SevenZipExtractArchive : public ExtractArchive {
public:
    static ZuPtr<SevenZipExtractArchive> create(ZU_ARCHIVE_TYPE type);
    // Throws 103 without the plug-in.
    explicit SevenZipExtractArchive(ZU_ARCHIVE_TYPE type);
    ~SevenZipExtractArchive() override;

    void* getInterface(unsigned int id) override;
    unsigned int getArchiveFlags() override;
    ZU_ARCHIVE_TYPE getArchiveType() override { return type_; }
    unsigned int getSegmentCount() override;

    bool initializeStream(ZuStream* stream) override { return initializeWayBack(stream); }
    bool loadDirectory(ZuArchiveContext* context) override;
    ZuPtr<ZuStream> extractStream(ZuArchiveContext* context, ZuArchiveItem* item, unsigned int flags) override;
    unsigned int extractArchive(ZuArchiveContext* context, ZuExtractCallback* callback, void* userData,
                                unsigned int flags) override;

    // By its place in the plug-in's listing; null for what isn't in the tree.
    SevenZipArchiveItem* getItemByIndex(unsigned int index);

private:
    // Answers a status, and the number of the plug-in's items.
    unsigned int openArchive(ZuArchiveContext* context, unsigned int& count);
    void listItems(ArchiveContext* context, unsigned int count);

    ZU_ARCHIVE_TYPE const type_;
    void* handle_ = nullptr;
    // The plug-in goes on reading from it, also when the archive has been closed.
    ZuPtr<ZuStream> openStream_;
    std::vector<ZuPtr<SevenZipArchiveItem>> items_;
    // The plug-in has one position in the archive, also for several threads that take single items.
    std::mutex singleItemMutex_;
};
