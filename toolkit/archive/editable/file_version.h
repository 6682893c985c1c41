// A file as it was at some moment, to see later whether it has been changed or replaced.

#pragma once

#include <Brimcore/foundation/stream.h>

#include <optional>
#include <sys/stat.h>

struct FileVersion {
    dev_t device;
    ino_t serialNumber;
    off_t size;
    long long modifiedSeconds;
    long long modifiedNanoseconds;

    static FileVersion of(struct stat const& status);
    static std::optional<FileVersion> ofPath(wchar_t const* path);
    // Takes a symbolic link for itself, whatever becomes of the file that it leads to.
    static std::optional<FileVersion> ofEntry(wchar_t const* path);
    static std::optional<FileVersion> ofDescriptor(int descriptor);
    // The file that the stream has open, whatever has taken its name since. Codecs may lie in between.
    static std::optional<FileVersion> ofStream(ZuStream* stream);

    // Whether both are one file, also under two names: by a hard link, or a second mount.
    bool isSameFile(FileVersion const& other) const
    {
        return device == other.device && serialNumber == other.serialNumber;
    }
    // A file that was moved to another file system is a new one with the old date. And a network disk may correct the
    // date once the file is closed.
    bool isMovedFrom(FileVersion const& other) const
    {
        bool const hasSameDate =
            modifiedSeconds == other.modifiedSeconds && modifiedNanoseconds == other.modifiedNanoseconds;
        return size == other.size && (hasSameDate || isSameFile(other));
    }
    bool operator==(FileVersion const&) const = default;
};
