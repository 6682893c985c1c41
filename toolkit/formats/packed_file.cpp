/*
 * Describes the file in a single-file archive from the archive stream alone. packedFileName turns
 * the archive's path into the inner name, describePackedFile puts that name and a regular file's
 * mode into the stream's stat, and setPackedFileData hands the stat to an item, with the archive's
 * size as the compressed one.
 */
#include "formats/packed_file.h"

#include <sys/stat.h>

#include <algorithm>

ZuStat describePackedFile(ZuStream* archive, PackedExtensions const& extensions)
{
    constexpr unsigned int permissions = 0777;

    ZuStat stat(nullptr, 0);
    archive->getStat(&stat);
    stat.setName(packedFileName(stat.getName().view(), extensions));
    // An archive may come down a pipe, but it doesn't hold one.
    if (unsigned int const mode = stat.getMode())
        stat.setAttributes((stat.getAttributes() & 0xFFFF) | (S_IFREG | (mode & permissions)) << 16);
    return stat;
}

ZuString packedFileName(std::wstring_view archivePath, PackedExtensions const& extensions)
{
    std::wstring name(archivePath.substr(archivePath.find_last_of(L'/') + 1));
    std::size_t const dot = name.rfind(L'.');
    ZuString extension(dot == name.npos ? std::wstring_view() : std::wstring_view(name).substr(dot + 1));
    extension.toLower();
    auto const isOneOf = [&](std::span<std::wstring_view const> known) {
        return std::ranges::find(known, extension.view()) != known.end();
    };
    // Cutting and replacing need a dot; without one the extension is empty and must match neither
    // list. With "tgz" in the tar list, a.tgz becomes a.tar.
    if (isOneOf(extensions.plain))
        name.resize(dot);
    else if (isOneOf(extensions.tar))
        name.replace(dot, name.npos, L".tar");
    else if (!name.empty())
        name += L".out";
    return name.empty() ? ZuString(L"data") : ZuString(name.c_str());
}

void setPackedFileData(ZuStream* archive, ZuArchiveItemUpdate* item, PackedExtensions const& extensions)
{
    ZuStat stat = describePackedFile(archive, extensions);
    if (stat.knows(ZuStatField::size))
        item->setCompressSize(stat.getSize());
    // Withdrawn, or the archive's size would pass for that of the extracted file.
    stat.setUsageMask(0, ZuStatField::size);
    item->setStat(stat, 0);
}

void UnsizedItem::setSize(unsigned long long size)
{
    size_ = size;
    usageMask_ |= ZuStatField::size;
}
