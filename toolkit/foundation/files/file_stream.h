// A file of the disk.

#pragma once

#include <Brimcore/foundation/file_system.h>

#include <memory>

class FileStream : public ZuCounted<ZuStream, ZuExtraStat> {
public:
    // Without status a failure throws; with it the result is empty and status tells why.
    static ZuPtr<FileStream> create(wchar_t const* path, unsigned int access, unsigned int share,
                                    unsigned int disposition, unsigned int* status, ZuStat const* stat,
                                    unsigned short flags);
    // A new file with a name of its own; flag temporary removes it with the stream.
    static ZuPtr<FileStream> createTemp(wchar_t const* folder, unsigned int* status, unsigned short flags);
    static ZuPtr<FileStream> create(std::FILE* file, unsigned short flags, wchar_t const* name);

    FileStream(unsigned int access, unsigned int share, unsigned int disposition, unsigned short flags);
    ~FileStream() override;

    void* getInterface(unsigned int id) override;

    // Opens the stream's file anew; answers the status.
    unsigned int open(ZuStat const* stat);
    // Empty for a stream over an open file.
    ZuString const& getPath() const { return name_; }
    // For whoever copies between files without taking the bytes through memory; -1 while closed.
    int getDescriptor() const;

    unsigned int read(void* buffer, unsigned int size) override;
    unsigned int write(void const* buffer, unsigned int size) override;
    void flush() override;
    unsigned long long seek(long long offset, ZU_SEEK_DIR origin, unsigned int segment) override;
    unsigned long long tell() override { return position_; }
    bool isOpen() override { return file_ != nullptr; }
    ZuPtr<ZuStream> clone() override;
    void close() override;
    bool setSize(unsigned long long size) override;
    unsigned int getStat(ZuStat* stat) override { return getExtraStat(stat, nullptr); }
    bool reserve(unsigned int size, unsigned int flags) override;

    unsigned int getExtraStat(ZuStat* stat, Info* info) override;

private:
    // stdio wants to be repositioned when reading turns into writing or back.
    enum class Direction { none, reading, writing };

    // Throws 201 while there is none.
    std::FILE* openedFile() const;
    void ownFile();
    void turnTo(Direction direction);
    void moveTo(long long offset, int origin);
    bool cutHere();
    [[noreturn]] void failWriting(int error);
    [[noreturn]] void throwLoss() const;

    ZuString name_;
    std::FILE* file_ = nullptr;
    std::unique_ptr<char[]> buffer_;
    unsigned int access_;
    unsigned int share_;
    unsigned int disposition_;
    unsigned short flags_;
    unsigned long long position_ = 0;
    Direction direction_ = Direction::none;

    // stdio drops what it holds when writing fails, also bytes of calls that had succeeded. From then on the file is
    // only usable again when it is cut where they begin.
    unsigned int lossStatus_ = 0;
    unsigned long long lossStart_ = ~0ULL;
};
