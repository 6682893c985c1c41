// Counts the bytes of an item as they pass and tells the listeners. One stream serves many items: reset goes on to the
// next.

#pragma once

#include "archive/archive_context.h"
#include "foundation/streams/filtered_stream.h"

class ProgressStream : public FilteredStream {
public:
    static ZuPtr<ProgressStream> create(ZuArchiveContext* context, ZuArchiveRootFolder* root);
    ProgressStream(ArchiveContext* context, ZuArchiveRootFolder* root);
    ~ProgressStream() override;

    void* getInterface(unsigned int id) override;

    // Ends the item before with result 0. Without a target the stream only counts.
    void reset(ZuStream* target, ZuArchiveItem* item, ZU_PROGRESS kind, unsigned long long total, wchar_t const* name);
    void setName(wchar_t const* name) { name_ = name; }

    // A ZuException on the way ends the item with its status before it goes on.
    unsigned int read(void* buffer, unsigned int size) override;
    unsigned int write(void const* buffer, unsigned int size) override;
    // For bytes that went to the target by another way.
    void passed(unsigned int bytes);
    unsigned long long seek(long long offset, ZU_SEEK_DIR origin, unsigned int segment) override;
    void close() override { cleanup(0); }
    ZuPtr<ZuStream> clone() override { return {}; }

private:
    void setup();
    void count(unsigned int bytes);
    void cleanup(unsigned int result);

    ZuPtr<ZuArchiveRootFolder> root_;
    ZuPtr<ZuArchiveItem> item_;
    ZU_PROGRESS kind_ = ZU_PROGRESS_COMPRESS;
    ZuString name_;
    unsigned long long done_ = 0;
    unsigned long long total_ = 0;
    unsigned long long lastReported_ = 0;
    bool beginPending_ = true;
    bool ended_ = true;
    ZuPtr<ArchiveContext> context_;
};
