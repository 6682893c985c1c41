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
    // How much of the data is right although the codec has failed with this status.
    unsigned long long soundSize(Loading const& loading, unsigned int damage);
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
    // Only when a codec has failed while the archive was loaded: up to here it had the data right.
    std::optional<unsigned long long> soundEnd_;
    bool mayCopy_ = true;
    // Used without a context, which else keeps it.
    ZuPtr<ZuStream> temporaryCopy_;
};
