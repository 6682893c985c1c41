/*
 * Overwrites the content of files and deletes them, singly or with a whole folder. zuFileWipe
 * tells folders from all else and hands over to Wipe, which renames, overwrites and deletes a
 * single file, or lists a folder and works through it from the bottom up. zuFileWipeStream shares
 * only the overwriting and neither closes nor deletes anything. wipeContent tells its callers
 * through isTouched whether the content is still whole, and Wipe uses that to decide if a file
 * gets its name back after a failure.
 */
#include "archive/progress_report.h"
#include "foundation/files/file_find.h"
#include "foundation/files/file_stream.h"
#include "foundation/files/file_system.h"

#include <Brimcore/archive/secure_wipe.h>
#include <Brimcore/foundation/replace_file.h>
#include <Brimcore/foundation/text_conversion.h>

#include <sys/random.h>
#include <sys/stat.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <optional>

namespace {

constexpr unsigned int bufferSize = 32768;
constexpr unsigned int folderNotRemoved = 5;

// What a pass writes everywhere; without a value a random byte.
using Passes = std::vector<std::optional<unsigned char>>;

// One element for each pass, in order. The empty list makes wipeContent return before it touches
// the stream; a mode without a case of its own gets a single random pass.
Passes passesOf(ZU_FILE_WIPE mode)
{
    switch (mode) {
    case ZU_WIPE_NONE:
        return {};
    case ZU_WIPE_SEVEN_PASSES:
        return {0x00, 0x00, 0x00, 0xFF, 0xFF, 0xFF, 0xF6};
    case ZU_WIPE_THREE_PASSES:
        return {0x00, 0xFF, std::nullopt};
    default:
        return {std::nullopt};
    }
}

unsigned char randomByte()
{
    unsigned char byte = 0;
    if (::getrandom(&byte, 1, 0) != 1)
        throw ZuException(ZuStatus::cipherFailed);
    return byte;
}

void overwrite(ProgressReport const& report, ZuStream* stream, Passes const& passes, unsigned long long size)
{
    std::array<unsigned char, bufferSize> buffer;
    unsigned long long const total = passes.size() * size;
    unsigned long long done = 0, reported = 0;
    for (auto const& value : passes) {
        // A random pass draws one byte and fills the buffer with it, so it writes the same value
        // from start to end.
        buffer.fill(value ? *value : randomByte());
        stream->seek(0, ZU_SEEK_BEGIN);
        for (unsigned long long left = size; left > 0;) {
            unsigned int const piece = std::min<unsigned long long>(left, bufferSize);
            if (stream->write(buffer.data(), piece) != piece)
                throw ZuException(ZuStatus::shortWrite);
            left -= piece;
            done += piece;
            // The rest is rounded down, so even the first piece gives at least 1 and is reported.
            // With one pass over 65536 bytes the two pieces give 500 and 1000; a piece that leaves
            // the value as it was causes no call. The total can't be 0 here, since the loop runs
            // only for a size above 0.
            unsigned long long const permille = 1000 - (total - done) * 1000 / total;
            if (std::exchange(reported, permille) != permille && !report.progress(done, total))
                throw ZuException(ZuStatus::cancelled);
        }
        // Passes that only follow each other in memory would leave a single one on the medium.
        stream->flush();
    }
}

// isTouched tells, also when it fails, whether the content may have changed.
void wipeContent(ProgressReport const& report, ZuStream* stream, ZU_FILE_WIPE mode, bool& isTouched)
{
    isTouched = false;
    Passes const passes = passesOf(mode);
    if (passes.empty())
        return;
    unsigned long long const size = stream->seek(0, ZU_SEEK_END);
    report.during([&] {
        report.begin(passes.size() * size);
        // Set before the first write, because a write that fails may already have changed
        // something. If begin throws, it is still false.
        isTouched = true;
        overwrite(report, stream, passes, size);
        return 0U;
    });
}

// All zero when nothing is there.
struct stat statusOf(std::wstring_view path)
{
    // lstat describes a symbolic link itself, not its target. When it fails the zeros stay, and
    // typeOf then gives 0, which no real type has.
    struct stat status = {};
    ::lstat(nativeFromWide(path).c_str(), &status);
    return status;
}

mode_t typeOf(std::wstring_view path)
{
    return statusOf(path).st_mode & S_IFMT;
}

// The name tells something too.
bool renameToTemp(ZuString& hidden, wchar_t const* path)
{
    wchar_t const* const name = zuFileNameFindName(path);
    if (!name || !*name)
        throw ZuException(ZuStatus::invalidArgument);
    ZuString const folder(std::wstring_view(path, name - path));
    g_pFileSystem->getTempName(hidden, folder);
    return g_pFileSystem->moveFile(path, hidden);
}

class Wipe {
public:
    Wipe(ZuArchiveContext* context, ZuArchiveRootFolder* root, ZuArchiveItem* item, ZU_FILE_WIPE mode)
        : context_(context), root_(root), item_(item), mode_(mode)
    {
    }

    // A file that can't be overwritten, or that somebody wants to keep after all, keeps its name: under another nobody
    // would look for what it still holds.
    bool wipeRenamed(wchar_t const* path)
    {
        // Opened before the rename, so a failure here leaves the file under its own name. The open
        // stream stays with the file when the name changes.
        ZuPtr<FileStream> const content = open(path);
        ZuString hidden;
        if (!renameToTemp(hidden, path))
            return false;
        try {
            return wipeFile(hidden, content);
        } catch (...) {
            // Without replacing, so that a file that has taken the old name meanwhile stays.
            if (!isTouched_)
                replaceFile(nativeFromWide(hidden.view()), nativeFromWide(path), {.replace = false});
            throw;
        }
    }

    bool wipeFolder(wchar_t const* path)
    {
        std::vector<Entry> const entries = list(path);
        ProgressReport const report{ownContext(context_), root_, item_, ZU_PROGRESS_WIPE_FOLDER, path};
        bool gone = false;
        report.during([&] {
            report.begin(entries.size());
            unsigned long long done = 0;
            // Backwards, because a folder has to be empty before it goes: the list a, b.txt, a/c
            // is worked off as a/c, b.txt, a.
            for (auto entry = entries.rbegin(); entry != entries.rend(); ++entry) {
                if (entry->isFolder)
                    g_pFileSystem->deleteFolder(entry->path, false);
                else
                    wipeFile(entry->path, open(entry->path));
                report.progress(++done, entries.size());
            }
            // What wasn't listed isn't wiped either, and has to stay.
            gone = g_pFileSystem->deleteFolder(path, false);
            return gone ? 0 : folderNotRemoved;
        });
        return gone;
    }

private:
    struct Entry {
        ZuString path;
        bool isFolder;
    };

    // Null for what has no content of its own, or keeps it. What has further names goes with the last of them: the
    // others may be somebody's backup.
    ZuPtr<FileStream> open(wchar_t const* path)
    {
        struct stat const status = statusOf(path);
        // The link count is read anew just before each file's turn. Of two listed names for one
        // file, the first finds 2 and is only deleted, the second finds 1 and is overwritten.
        if (mode_ == ZU_WIPE_NONE || !S_ISREG(status.st_mode) || status.st_nlink > 1)
            return {};
        // overwrite flushes after each pass, and syncOnFlush is there to carry that to the disk.
        // noFollow covers a link that takes the path's place after statusOf has looked.
        constexpr unsigned short flags = ZuFileFlag::syncOnFlush | ZuFileFlag::noFollow;
        return FileStream::create(path, ZuFileAccess::write, 0, ZuFileDisposition::openExisting, nullptr, nullptr,
                                  flags);
    }

    bool wipeFile(wchar_t const* path, FileStream* content)
    {
        if (content) {
            wipeContent({ownContext(context_), root_, item_, ZU_PROGRESS_WIPE_FILE, path}, content, mode_, isTouched_);
            content->close();
        }
        return g_pFileSystem->deleteFile(path);
    }

    // What lies below the folder, each folder before what it holds. Names are taken as they are, whatever characters
    // they have.
    static std::vector<Entry> list(ZuString const& top)
    {
        std::vector<Entry> entries;
        listFolder(top, entries);
        // By index, because listFolder appends to the same vector and may move its elements. The
        // path is copied before the call for the same reason.
        for (std::size_t i = 0; i < entries.size(); ++i) {
            if (entries[i].isFolder)
                listFolder(ZuString(entries[i].path), entries);
        }
        return entries;
    }

    static void listFolder(ZuString const& path, std::vector<Entry>& entries)
    {
        ZuString pattern = path;
        pattern.append(L"/*");
        FileFind found;
        for (bool more = found.find(pattern); more; more = found.next()) {
            if (found.isDots())
                continue;
            ZuString name, entry = path;
            found.getName(name, ZU_NAME_LONG);
            entry.append(L"/").append(name);
            // typeOf doesn't follow links, so a link to a folder counts as a file: the link is
            // deleted and its target not entered.
            entries.push_back({entry, typeOf(entry.view()) == S_IFDIR});
        }
    }

    ZuArchiveContext* context_;
    ZuArchiveRootFolder* root_;
    ZuArchiveItem* item_;
    ZU_FILE_WIPE mode_;
    // Written by wipeContent and read by wipeRenamed after a failure. It stays false when there
    // was no content to overwrite.
    bool isTouched_ = false;
};

} // namespace

bool zuFileWipeStream(ZuArchiveContext* context, ZuArchiveRootFolder* root, ZuArchiveItem* item, wchar_t const* name,
                      ZuStream* stream, ZU_FILE_WIPE mode)
{
    if (!stream)
        throw ZuException(ZuStatus::invalidArgument);
    bool isTouched = false;
    wipeContent({ownContext(context), root, item, ZU_PROGRESS_WIPE_FILE, name}, stream, mode, isTouched);
    return true;
}

bool zuFileWipe(ZuArchiveContext* context, ZuArchiveRootFolder* root, ZuArchiveItem* item, wchar_t const* path,
                ZU_FILE_WIPE mode)
{
    // An empty path would stand for the current folder.
    if (!path || !*path)
        throw ZuException(ZuStatus::invalidArgument);
    ZuString full;
    g_pFileSystem->getFullPathNoResolveLinks(full, path);
    // With a slash at the end lstat would follow a link to a folder instead of describing the
    // link. The root keeps its only slash.
    while (full.length() > 1 && full.endsWith(L'/'))
        full.truncate(full.length() - 1);
    mode_t const type = typeOf(full.view());
    if (type == 0)
        return false;
    Wipe wipe(context, root, item, mode);
    return type == S_IFDIR ? wipe.wipeFolder(full) : wipe.wipeRenamed(full);
}
