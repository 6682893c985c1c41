/*
 * Records the device, inode number, size and modification time of a file, so that two such records
 * can be compared later. The lookups by path, entry, descriptor and stream differ in how they
 * reach the file, but all end in the same conversion. A failed system call gives an empty optional
 * instead of an exception.
 */
#include "archive/editable/file_version.h"

#include "codecs/compress_stream.h"
#include "foundation/files/file_stream.h"

#include <Brimcore/foundation/text_conversion.h>

FileVersion FileVersion::of(struct stat const& status)
{
    return {status.st_dev, status.st_ino, status.st_size, status.st_mtim.tv_sec, status.st_mtim.tv_nsec};
}

std::optional<FileVersion> FileVersion::ofPath(wchar_t const* path)
{
    struct stat status;
    if (!path || ::stat(nativeFromWide(path).c_str(), &status) != 0)
        return std::nullopt;
    return of(status);
}

std::optional<FileVersion> FileVersion::ofEntry(wchar_t const* path)
{
    struct stat status;
    if (::lstat(nativeFromWide(path).c_str(), &status) != 0)
        return std::nullopt;
    return of(status);
}

std::optional<FileVersion> FileVersion::ofDescriptor(int descriptor)
{
    struct stat status;
    if (::fstat(descriptor, &status) != 0)
        return std::nullopt;
    return of(status);
}

std::optional<FileVersion> FileVersion::ofStream(ZuStream* stream)
{
    // Codecs can be nested, so this goes inward until the stream is no codec any more.
    while (auto* const codec = interfaceOf<CompressStream>(stream))
        stream = codec->getInnerStream();
    auto* const file = interfaceOf<FileStream>(stream);
    if (!file || !file->isOpen())
        return std::nullopt;
    // What still waits to be written would look like a change by somebody else later.
    file->flush();
    return ofDescriptor(file->getDescriptor());
}
