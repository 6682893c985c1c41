/*
 * Boils files and folders down to short texts, by which later looks can tell that something has
 * changed. A file's hash comes from its leading bytes, and a checksum over its whole length is
 * computed block by block. An encrypted folder is described by its time and listing, a plain one
 * by an id kept in a hidden file inside it. That id is read first and written only when none is
 * found, then read back, so asking for a plain folder's hash can write to the disk.
 */
#include "engine/content_hashes.h"

#include "engine/tree.h"
#include "support/disk_items.h"
#include "support/md5_helper.h"

#include <Brimcore/codecs/zip_cipher.h>
#include <Brimcore/foundation/text_conversion.h>

#include <algorithm>
#include <fcntl.h>
#include <memory>
#include <string_view>
#include <sys/stat.h>
#include <unistd.h>

namespace Daxel {

namespace {

constexpr std::size_t renameIdLength = 32;

// A regular file. What only looks like one, a pipe or a link that somebody put there, opens as nothing.
class PlainFile {
public:
    PlainFile(std::string const& path, int flags)
        : descriptor_(open(path.c_str(), flags | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC, 0666))
    {
        // Asks the descriptor, not the path, so the answer holds for the very file that is read
        // later, even if another takes its name meanwhile.
        isOpen_ = descriptor_ >= 0 && fstat(descriptor_, &status_) == 0 && S_ISREG(status_.st_mode);
    }
    ~PlainFile()
    {
        // Goes by the descriptor and not by isOpen_: a folder can be opened for reading too, and
        // must be closed although it was turned down.
        if (descriptor_ >= 0)
            ::close(descriptor_);
    }
    PlainFile(PlainFile const&) = delete;
    PlainFile& operator=(PlainFile const&) = delete;

    bool isOpen() const { return isOpen_; }
    std::size_t size() const { return static_cast<std::size_t>(status_.st_size); }
    int descriptor() const { return descriptor_; }

    // How much there was; nothing when the disk fails.
    std::optional<std::size_t> read(char* buffer, std::size_t size) const
    {
        std::size_t done = 0;
        // One call may deliver less than was asked for. So a result below size means that the file
        // ended there.
        while (done < size) {
            ssize_t const count = ::read(descriptor_, buffer + done, size - done);
            if (count < 0)
                return std::nullopt;
            if (count == 0)
                break;
            done += static_cast<std::size_t>(count);
        }
        return done;
    }

private:
    int const descriptor_;
    struct stat status_ {};
    bool isOpen_ = false;
};

// Covers the names and sizes in the folder: whatever is added, removed or renamed changes the hash.
std::wstring hashOfListing(std::string const& folder, std::time_t time)
{
    // With time 100, a folder "b" and then a file "a" of 5 bytes, the text is "100/b/a5".
    // Subfolders add just their names.
    std::wstring text = std::to_wstring(time);
    FolderListing listing(folder);
    while (auto const entry = listing.next()) {
        if (entry->version.kind == ItemKind::link)
            continue;
        text += L'/' + wideFromNative(entry->name);
        if (entry->version.kind != ItemKind::folder)
            text += std::to_wstring(static_cast<std::int32_t>(entry->version.size));
    }
    return Md5Helper::GetHashFromString(text);
}

} // namespace

std::wstring hashOfFile(std::string const& path, std::optional<std::uint32_t>* checkSum)
{
    PlainFile const file(path, O_RDONLY);
    if (!file.isOpen())
        return {};
    std::size_t const limit = std::min<std::size_t>(file.size(), Md5Helper::MaxHashReadSize());
    auto const buffer = std::make_unique_for_overwrite<char[]>(limit);
    auto const read = limit == 0 ? std::optional<std::size_t>(0) : file.read(buffer.get(), limit);
    if (!read)
        return {};
    // A file above the limit leaves the caller's value as it was, since a checksum of its
    // beginning would pass for one of the whole.
    if (checkSum && limit == file.size())
        *checkSum =
            ~zucrc32(reinterpret_cast<std::uint8_t const*>(buffer.get()), static_cast<std::uint32_t>(*read), ~0U);
    return limit == 0 ? L"0" : Md5Helper::GetHashFromData(buffer.get(), *read);
}

std::optional<std::uint32_t> checkSumOfFile(std::string const& path)
{
    constexpr std::size_t blockSize = 1 << 20;
    PlainFile const file(path, O_RDONLY);
    auto const block = std::make_unique_for_overwrite<char[]>(blockSize);
    std::uint32_t running = ~std::uint32_t{0};
    // A full block may have more behind it, a short one ends the loop. A file of exactly 1 MiB
    // takes a second round that reads nothing. The running value stays uninverted between blocks
    // so that they chain, and is inverted once at the end.
    for (std::size_t size = blockSize; size == blockSize;) {
        std::optional<std::size_t> const read = file.isOpen() ? file.read(block.get(), blockSize) : std::nullopt;
        if (!read)
            return std::nullopt;
        size = *read;
        running =
            zucrc32(reinterpret_cast<std::uint8_t const*>(block.get()), static_cast<std::uint32_t>(size), running);
    }
    return ~running;
}

std::wstring Tree::generateFileHash(std::wstring const& path) const
{
    return generateFileHash(path, ItemVersion::at(path));
}

std::wstring Tree::generateFileHash(std::wstring const& path, ItemVersion const& item) const
{
    std::string const native = nativeFromWide(path);
    if (item.kind == ItemKind::file)
        return hashOfFile(native);
    if (item.kind != ItemKind::folder)
        return {};
    // Encrypted folders never get an id file, so the listing stands in for it.
    if (isEncrypted)
        return L'+' + hashOfListing(native, item.time.tv_sec);
    std::wstring const id = getFolderRenameId(path);
    // The "+" keeps a folder's hash from being empty even when no id could be stored; empty is
    // left for links and missing items.
    return L'+' + (id.empty() && setFolderRenameId(path) ? getFolderRenameId(path) : id);
}

bool Tree::setFolderRenameId(std::wstring const& folder) const
{
    ItemVersion const item = ItemVersion::at(folder);
    if (item.kind != ItemKind::folder || isEncrypted)
        return false;
    std::wstring const id = Md5Helper::GetHashFromString(std::to_wstring(item.time.tv_sec) + folder);
    if (getFolderRenameId(folder) == id)
        return true;
    // In place: a new file would change the folder's time, and with it the next id.
    PlainFile const file(nativeFromWide(folder) + "/.rid", O_RDWR | O_CREAT);
    std::string const text = nativeFromWide(id);
    // Cuts off what a longer former content leaves behind the id, because the reader accepts
    // exactly 32 characters.
    return file.isOpen() && pwrite(file.descriptor(), text.data(), text.size(), 0) == ssize_t(text.size()) &&
           ftruncate(file.descriptor(), off_t(text.size())) == 0;
}

std::wstring Tree::getFolderRenameId(std::wstring const& folder) const
{
    if (isEncrypted)
        return {};
    PlainFile const file(nativeFromWide(folder) + "/.rid", O_RDONLY);
    // Room for one character more than an id: a file with a trailing newline yields 33 and is
    // rejected, not mistaken for a valid one.
    char text[renameIdLength + 1];
    if (!file.isOpen() || file.read(text, sizeof text) != renameIdLength)
        return {};
    std::string_view const id(text, renameIdLength);
    bool const isId = id.find_first_not_of("0123456789abcdefABCDEF") == id.npos;
    return isId ? wideFromNative(id) : std::wstring();
}

} // namespace Daxel
