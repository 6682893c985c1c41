// Collects data whose size isn't known yet: in memory up to a limit, then all of it in a temporary file.

#pragma once

#include "foundation/files/file_stream.h"

class TempBufferStream : public ZuCounted<ZuStream> {
public:
    // The temporary file is made in the folder, once the data have outgrown the limit.
    static ZuPtr<TempBufferStream> create(wchar_t const* folder, unsigned int limit);

    TempBufferStream(wchar_t const* folder, unsigned int limit) : limit_(limit), folder_(folder) {}

    // Also answers as the file stream, once there is one.
    void* getInterface(unsigned int id) override;

    unsigned int read(void* buffer, unsigned int size) override;
    unsigned int write(void const* buffer, unsigned int size) override;
    void flush() override;
    unsigned long long seek(long long offset, ZU_SEEK_DIR origin, unsigned int segment) override;
    bool isOpen() override { return memory_.size() || file_; }
    // Empties the stream, which can then be filled again.
    void close() override;
    bool setSize(unsigned long long) override { return false; }
    bool reserve(unsigned int, unsigned int) override { return false; }
    unsigned int getStat(ZuStat*) override { return 0; }

private:
    void moveToFile();

    ZuBuffer memory_;
    unsigned int const limit_;
    // Both count while the data are in memory. The file keeps its own position.
    unsigned int position_ = 0;
    unsigned int size_ = 0;
    ZuString folder_;
    ZuPtr<FileStream> file_;
    bool spilled_ = false;
};
