// Extracts many items in one call: a selection, the matches of a pattern, or all.

#pragma once

#include "archive/extract/extract_file.h"

#include <Brimcore/archive/items/item_set.h>

#include <unordered_map>

class ExtractFileSet : public ExtractFile {
public:
    using ExtractFile::ExtractFile;

    unsigned int extractPattern(wchar_t const* pattern, wchar_t const* destination, ZuArchiveFolder* base,
                                ZuItemFilter* filter, unsigned int flags);
    // Without a set every item. An item belongs to it when it has a flag of includeFlags and none of excludeFlags.
    unsigned int extractItemSet(ZuArchiveItemSet* set, wchar_t const* destination, ZuArchiveFolder* base,
                                ZuItemFilter* filter, unsigned int flags, unsigned int includeFlags,
                                unsigned int excludeFlags, unsigned int recurse);

protected:
    unsigned int reportItem(ZuArchiveItem* item, wchar_t const* path, unsigned int flags) override;

private:
    // The items of the call, as the two ways of extracting them see it.
    struct Selection {
        ZuItemCollection* items;
        unsigned int includeFlags;
        bool recurse;
    };

    // Adds all that is to come to wanted_, and answers its size.
    unsigned long long listItems(Selection const& selection);
    ZU_PROGRESS setKind(unsigned int flags) const;
    void beginSet(unsigned long long size);
    unsigned int extractNormalSet(Selection const& selection);
    unsigned int extractSolidSet(Selection const& selection);

    static unsigned int extractSolidHelper(ZuArchiveContext* context, ZuArchiveItem* item, unsigned int phase,
                                           ZuPtr<ZuStream>& stream, unsigned int result, void* self);
    void findDataTakers();
    // What the offered item is to be extracted as. Null when nobody wants it, or has it already.
    ZuArchiveItem* takeWanted(ZuArchiveItem* offered);
    unsigned int processExtractBegin(ZuArchiveItem* offered);
    unsigned int processExtract(ZuArchiveItem* item, ZuPtr<ZuStream>& stream);
    unsigned int processExtractEnd(ZuArchiveItem* item, ZuPtr<ZuStream>& stream, unsigned int result);
    bool isWantedAs(ZuStat stat, ZuArchiveItem* item) const;
    // False when the item is a hard link to a file that isn't there.
    bool resolveHardLink(ZuArchiveItem* item);
    unsigned int finishItem(ZuArchiveItem* item, ZuStream* stream);

    wchar_t const* destination_ = nullptr;
    ZuArchiveFolder* base_ = nullptr;
    ZuPtr<ZuItemFilter> filter_;
    unsigned int flags_ = 0;
    unsigned int done_ = 0;
    unsigned int total_ = 0;
    bool setBegun_ = false;

    // Nobody has chosen among them.
    bool allItems_ = false;
    std::vector<ZuArchiveItem*> wanted_;
    // The single pass meets the items in the archive's order, and finds them in wanted_ by their addresses.
    std::size_t wantedLeft_ = 0;
    unsigned int extracted_ = 0;
    std::vector<bool> met_;
    // For files that nobody wants: a wanted hard link to each. Where the data go by only once, it gets them.
    std::unordered_map<ZuArchiveItem*, ZuArchiveItem*> dataTakers_;
    // Whose data the item has: its own, or those of the file that a hard link names.
    ZuArchiveItem* itemFile_ = nullptr;
    ZuString itemPath_;
    ZuStat itemStat_;
    std::optional<Target> itemTarget_;
    // The data of a symbolic link, which tell where it points.
    ZuPtr<ZuStream> itemLink_;
    bool begun_ = false;
    bool ended_ = false;
};
