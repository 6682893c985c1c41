// Reads TAR archives, also through a codec or from a pipe: then there is no way back to an entry but to begin anew.

#pragma once

#include "archive/extract_archive.h"
#include "archive/format_extras.h"
#include "formats/tar/tar_archive_item.h"

class TarExtractArchive : public ExtractArchive, public KeepsCopies {
public:
    static ZuPtr<TarExtractArchive> create() { return makeObject<TarExtractArchive>(); }

    void* getInterface(unsigned int id) override;
    // Names the codec around the archive, but not the form of its headers: that may change from entry to entry.
    ZU_ARCHIVE_TYPE getArchiveType() override;

    void initialize(ZuSession* session, ZuArchiveOptions* archiveOptions, ZuItemOptions* itemOptions, ZuStream* stream,
                    ArchiveRootFolder* rootFolder) override;
    bool loadDirectory(ZuArchiveContext* context) override;

    ZuPtr<ZuStream> extractStream(ZuArchiveContext* context, ZuArchiveItem* item, unsigned int flags) override;
    unsigned long long extractVerify(ZuArchiveContext* context, ZuArchiveItem* item, ZuStream* source,
                                     ZuStream* target) override;
    void forbidCopies() override { mayCopy_ = false; }

    // tar_one_pass.cpp
    unsigned int extractArchive(ZuArchiveContext* context, ZuExtractCallback* callback, void* userData,
                                unsigned int flags) override;

private:
    struct Loading;

    void loadItems(Loading& loading);
    void skipData(TarArchiveItem& item);
    void lookBehindEnd(Loading& loading);
    // Null when the tree doesn't take the item.
    ZuArchiveItem* addToTree(TarArchiveItem* item);
    void leadToNewestFile(TarArchiveItem& link);
    // Throws when the archive would take far more memory than any of real files.
    void countMemory(TarArchiveItem const& item);
    // The status of a codec that failed while the archive was loaded, if the item's data may be wrong.
    unsigned int codecDamageOf(TarArchiveItem& item) const;
    ZuPtr<ZuStream> temporaryCopy(ZuArchiveContext* context, ZuStream* archive);

    // tar_one_pass.cpp
    struct Pass;
    bool passItem(Pass& pass, TarArchiveItem& header, ZuArchiveItem* item);

    // By the file that has the name in the tree, the last one that came under the same: hard links behind it mean it.
    std::unordered_map<ZuArchiveItem*, ZuArchiveItem*> newestFiles_;
    unsigned long long headerCount_ = 0;
    unsigned long long textSize_ = 0;
    unsigned long long fileCount_ = 0;
    // Up to here a codec that failed while the archive was loaded had the data right. Where the archive is cut, that is
    // all that came. Where data are damaged, it is what stands in front of the last good header: their damage would
    // have spoilt that. But mostly a codec tells only at its end that something was wrong, and any file may be. BZip2
    // tells it block by block: all is right in front of the damaged one, and any byte of that may be wrong.
    unsigned long long soundEnd_ = 0;
    bool mayCopy_ = true;
    // Used without a context, which else keeps it.
    ZuPtr<ZuStream> temporaryCopy_;
};
