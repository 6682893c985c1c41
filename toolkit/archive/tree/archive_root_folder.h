// The top of an archive's tree, with what belongs to the archive as a whole.

#pragma once

#include "archive/tree/archive_folder.h"

#include <string>

// What an archive says of itself between its entries, in the form of its format.
struct ArchiveHeader {
    // 0 in front of all entries.
    unsigned long long offset;
    std::string bytes;
};

class ArchiveRootFolder : public ArchiveFolder, private ZuObjBaseMT {
public:
    static ZuPtr<ArchiveRootFolder> create() { return makeObject<ArchiveRootFolder>(); }

    unsigned int addRef() override { return doAddRef(); }
    unsigned int release() override { return doRelease(); }
    void* getInterface(unsigned int id) override;

    // Binds the tree to the archive that shows it to the outside.
    void assign(ZuArchiveRootFolder* archive);

    ZuString const& getComment() const { return comment_; }
    void setComment(wchar_t const* comment) { comment_ = comment; }
    // The volumes of a split archive.
    unsigned int getSegmentCount() const { return segmentCount_; }
    void setSegmentCount(unsigned int count) { segmentCount_ = count; }
    // The program in front of the archive.
    unsigned int getSfxSize() const { return sfxSize_; }
    void setSfxSize(unsigned int size) { sfxSize_ = size; }
    std::vector<ArchiveHeader>& getHeaders() { return headers_; }

private:
    ZuString comment_;
    unsigned int segmentCount_ = 1;
    unsigned int sfxSize_ = 0;
    std::vector<ArchiveHeader> headers_;
};
