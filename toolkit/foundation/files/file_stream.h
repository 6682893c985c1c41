// A file of the disk.

#pragma once

#include <Brimcore/foundation/file_system.h>

#include <optional>
#include <vector>

struct OpenedFile;

class FileStream : public ZuCounted<ZuStream, ZuExtraStat> {
public:
    // Without status a failure throws; with it the result is empty and status tells why.
    static ZuPtr<FileStream> create(wchar_t const* path, unsigned int access, unsigned int share,
                                    unsigned int disposition, unsigned int* status, ZuStat const* stat,
                                    unsigned short flags);
    // A new file with a name of its own; flag temporary removes it with the stream.
    static ZuPtr<FileStream> createTemp(wchar_t const* folder, unsigned int* status, unsigned short flags);
    static ZuPtr<FileStream> create(std::FILE* file, unsigned short flags, wchar_t const* name);
    // Takes over a regular file that is open for reading and writing, and stands at its start.
    static ZuPtr<FileStream> create(int descriptor);
    // For reading, a regular file of an open folder; nothing when it is none or can't be opened.
    static OpenedFile openEntry(int folder, char const* name, wchar_t const* path, ZuStat& stat);

    FileStream(unsigned int access, unsigned int share, unsigned int disposition, unsigned short flags);
    ~FileStream() override;

    void* getInterface(unsigned int id) override;

    // Opens the stream's file anew; answers the status.
    unsigned int open(ZuStat const* stat);
    // Empty for a stream over an open file.
    ZuString const& getPath() const { return name_; }
    // For whoever copies between files without taking the bytes through memory; -1 while closed.
    int getDescriptor() const { return descriptor_; }
    // Without finding out its full path, as getStat does.
    bool isRegularFile();

    // For whoever reads the whole file: when it has come exactly as far as getStat last said, nobody asks for more. A
    // file that somebody cuts before throws 1112: its start and what comes later may not belong together.
    void endAtKnownSize() { endsAtKnownSize_ = true; }

    unsigned int read(void* buffer, unsigned int size) override;
    unsigned int write(void const* buffer, unsigned int size) override;
    void flush() override;
    unsigned long long seek(long long offset, ZU_SEEK_DIR origin, unsigned int segment) override;
    unsigned long long tell() override { return position_; }
    bool isOpen() override { return descriptor_ >= 0; }
    ZuPtr<ZuStream> clone() override;
    void close() override;
    bool setSize(unsigned long long size) override;
    unsigned int getStat(ZuStat* stat) override { return getExtraStat(stat, nullptr); }
    bool reserve(unsigned int size, unsigned int flags) override;

    unsigned int getExtraStat(ZuStat* stat, Info* info) override;

private:
    bool readStatus(struct stat& status);

    void checkOpen() const;
    // Throws for a failed write that nobody has made good.
    void checkLoss() const;
    [[noreturn]] void failWriting(int error);

    // Pipes and terminals, which have no places to go to, are read through stdio. They aren't written so: it drops what
    // it holds when a signal comes in between.
    bool isSpecial() const { return (flags_ & ZuFileFlag::notRegular) != 0; }
    std::optional<off_t> placeOf(unsigned long long position) const
    {
        return isSpecial() ? std::nullopt : std::optional<off_t>(position);
    }
    // A path doesn't tell what it leads to: the first write or move finds out.
    void checkKind();
    void handToStdio();
    unsigned int readSpecial(void* buffer, unsigned int size);

    // Both move on by what they do: less than asked at the end of the file, and at an error, which errno tells.
    unsigned int readBlocks(char* to, unsigned int size);
    bool hasShrunk() const;
    bool writeBlocks(char const* from, unsigned int size);
    // False leaves the error in errno, and in the block what isn't in the file yet.
    bool writeOut();
    unsigned long long findEnd();
    bool cutHere();

    ZuString name_;
    int descriptor_ = -1;
    // The file as stdio has it: for pipes and terminals, and for files that came that way. Then it owns the descriptor.
    std::FILE* file_ = nullptr;
    unsigned int access_;
    unsigned int share_;
    unsigned int disposition_;
    unsigned short flags_;
    bool isReadOnly_;
    bool isKindKnown_ = false;
    bool atEnd_ = false;
    bool endsAtKnownSize_ = false;
    unsigned long long knownSize_ = 0;
    unsigned long long position_ = 0;

    // A part of the file, read ahead or still to be written: moving about in it asks the system nothing.
    std::vector<char> block_;
    unsigned long long blockStart_ = 0;
    std::size_t blockSize_ = 0;
    bool isChanged_ = false;
    std::size_t readAhead_ = 0;

    // A write that failed, and from where on its bytes are missing. The file is only usable again when it is cut there:
    // whoever was told may be a filter that could not pass it on.
    unsigned int lossStatus_ = 0;
    unsigned long long lossStart_ = ~0ULL;
};

struct OpenedFile {
    ZuPtr<FileStream> stream;
    ZuExtraStat::Info info{};
};

// Some disks number every file 0. There none is known to be the same.
inline bool isSameFile(ZuExtraStat::Info const& one, ZuExtraStat::Info const& other)
{
    return one.serialNumber != 0 && one.serialNumber == other.serialNumber && one.device == other.device;
}
