// Reads a ZIP archive whose end is missing, by the headers that stand in front of the items' data.

#pragma once

#include "foundation/streams/buffered_stream.h"
#include "zip/reader/zip_extract_archive.h"

class ZipLocalExtractArchive : public ZipExtractArchive {
public:
    // Flag 1 passes over each item's data by the size that its header tells, instead of searching them for headers.
    static ZuPtr<ZipLocalExtractArchive> create(unsigned int flags)
    {
        return makeObject<ZipLocalExtractArchive>(flags);
    }
    explicit ZipLocalExtractArchive(unsigned int flags) : creationFlags_(flags) {}

    void* getInterface(unsigned int id) override;
    bool loadDirectory(ZuArchiveContext* context) override;
    ZuPtr<ZuStream> extractStream(ZuArchiveContext* context, ZuArchiveItem* item, unsigned int flags) override;

protected:
    bool endsAtDescriptor(ZipArchiveItem& item) const override;

private:
    static constexpr unsigned int skipsData = 1;

    void loadVolumes(ArchiveContext* context);
    void loadRecords(ArchiveContext* context, BufferedStream& stream);
    void countHeader(std::size_t size, BufferedStream& stream);
    // The stream stands behind the header's signature.
    void loadLocal(ArchiveContext* context, ZuStream* header, BufferedStream& stream);
    void loadCentral(ZuStream* header, BufferedStream& stream);
    void readDescriptor(BufferedStream& stream);

    unsigned int creationFlags_;
    // The bytes of the volumes that have been read.
    unsigned long long earlierVolumes_ = 0;
    unsigned long long itemCounter_ = 0;
    // What the headers of all items take, with their texts.
    unsigned long long headerBytes_ = 0;
    // The items whose descriptor hasn't been met, by where their data begin.
    std::unordered_map<unsigned long long, ZuPtr<ZipArchiveItem>> openItems_;
    // How many items a central header describes, too.
    unsigned long long confirmed_ = 0;
    // A central header describes an item that wasn't found.
    bool hasLostItems_ = false;
};
