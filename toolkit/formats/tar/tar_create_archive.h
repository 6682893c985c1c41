// Writes TAR archives. An entry's header with its size stands in front of the data: where the output can be gone back
// in, it is corrected afterwards, else the size must be known before, or the data wait in a buffer.

#pragma once

#include "archive/create_archive.h"
#include "archive/writer/item_input.h"
#include "formats/tar/tar_archive_item.h"

#include <optional>

class TarCreateArchive : public CreateArchive {
public:
    static ZuPtr<TarCreateArchive> create(ZU_ARCHIVE_TYPE type) { return makeObject<TarCreateArchive>(type); }
    // The plain type writes the newest form.
    explicit TarCreateArchive(ZU_ARCHIVE_TYPE type) : type_(type == ZU_ARCHIVE_TAR ? ZU_ARCHIVE_TAR_7 : type) {}

    void* getInterface(unsigned int id) override;
    ZU_ARCHIVE_TYPE getArchiveType() override { return type_; }
    void initialize(ZuSession* session, ZuArchiveContext* context, ZuStream* stream, ZuArchiveOptions* options,
                    unsigned int flags) override;
    unsigned int abort(ZuArchiveContext* context) override;
    ZuPtr<ZuExtractArchive> save(ZuArchiveContext* context) override;

    // tar_adding.cpp
    ZuArchiveItem* addItemBegin(ZuArchiveContext* context, ZuStat& stat, ZuArchiveFolder* folder, ZuPtr<ZuStream>& out,
                                ZuItemOptions* options) override;
    ZuArchiveItem* addItemBeginEx(ZuArchiveContext* context, ZuStat& stat, ZuArchiveFolder* folder,
                                  ZuPtr<ZuStream>& out, ZuItemOptions* options, unsigned int addFlags) override;
    ZuArchiveItem* copyItemBegin(ZuArchiveContext* context, ZuArchiveItem* item, ZuStat& stat, ZuArchiveFolder* folder,
                                 ZuPtr<ZuStream>& out, ZuItemOptions* options) override;
    ZuArchiveItem* addItemEnd(ZuArchiveContext* context, bool keep) override;
    ZuArchiveItem* addItem(ZuArchiveContext* context, ZuStat& stat, ZuArchiveFolder* folder, ZuStream* data,
                           ZuItemOptions* options) override;
    ZuArchiveItem* addItemEx(ZuArchiveContext* context, ZuStat& stat, ZuArchiveFolder* folder, wchar_t const* path,
                             ZuStream* data, ZuItemOptions* options, unsigned int addFlags) override;
    ZuArchiveItem* addFolder(ZuArchiveContext* context, ZuStat& stat, ZuArchiveFolder* folder,
                             ZuItemOptions* options) override;
    ZuArchiveItem* copyItem(ZuArchiveContext* context, ZuExtractArchive* source, ZuArchiveItem* item,
                            ZuArchiveFolder* folder, ZuStat* stat, ZuItemOptions* options) override;

private:
    // The entry between its begin and its end.
    struct Entry {
        ZuPtr<TarArchiveItem> item;
        ZuPtr<ArchiveContext> context;
        // Where its headers begin, and their size once they are written.
        std::optional<unsigned long long> start;
        unsigned int headerSize = 0;
        // Holds the data of an entry whose header needs to know them first.
        ZuPtr<ZuStream> buffer;
    };

    bool isSequential() const { return archiveFlags_ & ZuArchiveFlag::sequential; }
    void requireOutput() const;
    void writeZeros(unsigned long long size);
    // Headers that the tree has of an older archive. They stood in front of what lay from this offset on.
    void writeArchiveHeaders(unsigned long long before);

    ZuArchiveItem* openEntry(TarArchiveItem* source, ZuStat& stat, ZuArchiveFolder* folder, ZuPtr<ZuStream>& out,
                             ZuItemOptions* options, unsigned int addFlags, ZuArchiveContext* context, bool buffered);
    // Leaves the entry empty for a folder that is only in the tree.
    ZuArchiveItem* beginEntry(TarArchiveItem* source, ZuStat const* stat, ZuArchiveFolder* folder,
                              ZuItemOptions* options, unsigned int addFlags, ZuArchiveContext* context);
    void writeHeader();
    ZuPtr<ZuStream> emptyBuffer();
    // Where the entry's data go. With buffered, nothing reaches the output before all of them are there.
    ZuPtr<ZuStream> openData(ZuItemOptions* options, ZU_PROGRESS kind, bool buffered);
    void copyData(ZuExtractArchive& source, ZuArchiveItem& item, ZuItemOptions* options);
    void copyStored(ZuExtractArchive& source, TarArchiveItem& item, ZuItemOptions* options);
    void finishEntry();
    void writeBuffer();
    void correctSize(unsigned long long size);
    // False when the archive can't go on without the entry.
    bool takeBack(Entry& entry);
    void dropEntry(unsigned int status);

    // Gives up the entry, or where that can't help the archive.
    template <class Action>
    void guardEntry(Action const& action)
    {
        try {
            action();
        } catch (ZuException const& failure) {
            dropEntry(failure.getStatus());
            throw;
        } catch (...) {
            dropEntry(ZuStatus::foreignException);
            throw;
        }
    }

    ZU_ARCHIVE_TYPE const type_;
    // The output, which always tells how far it has come.
    ZuPtr<ZuStream> target_;
    unsigned int entryCount_ = 0;
    std::size_t archiveHeaderCount_ = 0;
    Entry entry_;
    ZuPtr<ZuStream> buffer_;
    ItemInput input_;
};
