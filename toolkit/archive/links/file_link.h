// The data of a file of the disk.

#pragma once

#include "archive/create_archive.h"
#include "archive/editable/file_version.h"

#include <Brimcore/archive/items/data_link.h>

// Tells the writer in which state the item was.
class DataLinkEx : public ZuDataLink {
public:
    virtual unsigned int processLinkEx(ZuArchiveContext* context, CreateArchive* writer, ZuStat& stat,
                                       ZuArchiveFolder* folder, ZuItemOptions* options, unsigned int flags,
                                       ZuArchiveItem** item) = 0;

protected:
    ~DataLinkEx() = default;
};

class DataLinkFile : public ZuCounted<DataLinkEx, ZuPersistMemory> {
public:
    // addFlags are ZuAddFlag bits.
    static ZuPtr<DataLinkFile> create(wchar_t const* path, unsigned int addFlags);
    DataLinkFile(wchar_t const* path, unsigned char addFlags) : path_(path), addFlags_(addFlags) {}

    void* getInterface(unsigned int id) override;

    ZuString const& getPath() const { return path_; }

    // Before a file is read that is to go afterwards: what is written to it meanwhile is in no archive.
    void rememberVersion() { version_ = FileVersion::ofEntry(path_); }
    bool isUnchanged() const { return FileVersion::ofEntry(path_) == version_; }

    void getName(ZuString& out) const override { out = path_; }
    unsigned int getType() const override { return file; }
    ZuPtr<ZuStream> getStream(ZuArchiveContext* context, unsigned int flags) override;
    unsigned int processLink(ZuArchiveContext* context, ZuCreateArchive* writer, ZuStat& stat, ZuArchiveFolder* folder,
                             ZuItemOptions* options, ZuArchiveItem** item) override;
    unsigned int processLinkEx(ZuArchiveContext* context, CreateArchive* writer, ZuStat& stat, ZuArchiveFolder* folder,
                               ZuItemOptions* options, unsigned int flags, ZuArchiveItem** item) override;

    unsigned int sizeMax(unsigned int flags) const override;
    unsigned int load(void const* data, unsigned int size, unsigned int flags) override;
    unsigned int save(void* data, unsigned int size, unsigned int flags) const override;

private:
    bool isPipeOrDevice() const;

    ZuString path_;
    unsigned char addFlags_;
    std::optional<FileVersion> version_;
};
