// Stands in for the library that reads RAR archives, and behaves as it does towards its caller. Its archives are lines
// of text behind the signature:
//
//   comment=text           of the archive
//   solid                  each entry needs those in front of it
//   headers=password       they are encrypted
//   damaged                so that no header can be read
//   next=file              the volume behind this one
//   name|kind|password|data
//
// A kind is a folder, lost (its extraction leaves nothing), undated, windows and winfolder (made there), from and to
// (the entry began in the volume before, or goes on in the next), or the number with which its extraction fails. Links
// have a path for their data: link is a symbolic one, hard means the same file, reference an equal one, and outdated a
// reference to a file that has been replaced since.

#include "formats/rar/unrar_library.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>
#include <vector>

namespace {

constexpr int goOn = 0;

struct Entry {
    std::string name, kind, password, data;

    unsigned int redirection() const
    {
        return kind == "link"                              ? +Rar::symbolicLink
               : kind == "hard"                            ? +Rar::hardLink
               : kind == "reference" || kind == "outdated" ? +Rar::reference
                                                           : 0;
    }
};

std::string utf8(wchar_t const* text)
{
    std::string bytes;
    for (; *text; ++text) {
        if (*text >= 0x80)
            bytes += static_cast<char>(0xC0 | *text >> 6);
        bytes += static_cast<char>(*text < 0x80 ? *text : 0x80 | (*text & 0x3F));
    }
    return bytes;
}

void put(auto& field, std::string const& text)
{
    std::copy_n(text.begin(), std::min(text.size(), field.size() - 1), field.begin());
}

struct Archive {
    std::string path, comment, headerPassword, nextVolume;
    // That of the last entry: it is tried for the next one, too.
    std::string password;
    bool isSolid = false;
    std::vector<Entry> entries;
    std::size_t next = 0;
    bool lists = false;
    Rar::Callback* callback = nullptr;
    long context = 0;
    // What every further header gives.
    int closedBy = 0;

    int load(std::string const& file)
    {
        std::ifstream in(file);
        std::string line;
        if (!in)
            return Rar::openFailed;
        // Behind the whole signature, blocks may lie between the lines.
        if (!std::getline(in, line) || (line != "Rar!\x1A" && !line.starts_with("Rar!\x1A\x07\x01")))
            return Rar::badArchive;
        path = file;
        nextVolume.clear();
        entries.clear();
        next = 0;
        while (std::getline(in, line)) {
            std::istringstream fields(line);
            Entry entry;
            if (line.starts_with("comment="))
                comment = line.substr(8);
            else if (line.starts_with("headers="))
                headerPassword = line.substr(8);
            else if (line == "solid")
                isSolid = true;
            else if (line == "damaged")
                closedBy = Rar::badData;
            else if (line.starts_with("next="))
                nextVolume = line.substr(5);
            else if (std::getline(fields, entry.name, '|') && std::getline(fields, entry.kind, '|') &&
                     std::getline(fields, entry.password, '|') && (std::getline(fields, entry.data), true))
                entries.push_back(entry);
        }
        return Rar::success;
    }

    int ask(unsigned int message, void* buffer, long argument) const
    {
        return callback ? callback(message, context, reinterpret_cast<long>(buffer), argument) : -1;
    }

    int unlock(std::string const& wanted)
    {
        if (password.empty()) {
            std::array<wchar_t, 512> wide{};
            std::array<char, 512> narrow{};
            int answer = ask(Rar::needWidePassword, wide.data(), wide.size());
            if (answer == goOn && wide.front() == 0)
                answer = ask(Rar::needPassword, narrow.data(), narrow.size());
            password = wide.front() ? utf8(wide.data()) : narrow.data();
            if (answer != goOn || password.empty()) {
                // It then stands amid the entry, and what it finds there is mostly no header.
                closedBy = headerPassword.empty() ? Rar::endOfArchive : Rar::badData;
                return Rar::missingPassword;
            }
        }
        if (password == wanted)
            return Rar::success;
        password.clear();
        return Rar::wrongPassword;
    }

    int openNext()
    {
        constexpr unsigned int wideVolume = 3;
        enum : long { missing = 0, opened = 1 };

        std::array<char, 2048> volume{};
        std::array<wchar_t, 2048> wide{};
        put(volume, path.substr(0, path.rfind('/') + 1) + nextVolume);
        while (::access(volume.data(), R_OK) != 0) {
            if (ask(wideVolume, wide.data(), missing) != goOn ||
                ask(Rar::changeVolume, volume.data(), missing) != goOn) {
                closedBy = Rar::endOfArchive;
                return Rar::openFailed;
            }
        }
        ask(wideVolume, wide.data(), opened);
        ask(Rar::changeVolume, volume.data(), opened);
        return load(volume.data());
    }

    int readHeader(RARHeaderDataEx& header)
    {
        if (closedBy != 0)
            return closedBy;
        if (!headerPassword.empty()) {
            if (int const code = unlock(headerPassword))
                return code;
            headerPassword.clear();
        }
        // Further parts of an entry that was passed over.
        while (next == entries.size() || (lists && entries[next].kind == "from")) {
            if (next < entries.size()) {
                ++next;
                continue;
            }
            if (nextVolume.empty())
                return Rar::endOfArchive;
            if (int const code = openNext())
                return code;
        }
        Entry const& entry = entries[next++];
        bool const isAscii = std::ranges::all_of(entry.name, [](char c) { return c > 0; });
        if (isAscii)
            put(header.FileNameW, entry.name);
        put(header.FileName, entry.name);
        header.Flags = (entry.kind == "from" ? Rar::continuation : 0U) | (entry.kind == "to" ? Rar::continued : 0U) |
                       (entry.password.empty() ? 0U : Rar::encrypted);
        header.PackSize = header.UnpSize = entry.data.size();
        if ((header.RedirType = entry.redirection())) {
            header.PackSize = 0;
            header.UnpSize = sizeOf(entry.data) + (entry.kind == "outdated");
            std::copy_n(entry.data.c_str(), std::min<std::size_t>(entry.data.size() + 1, header.RedirNameSize),
                        header.RedirName);
        }
        bool const isFolder = entry.kind.ends_with("folder");
        header.HostOS = entry.kind.starts_with("win") ? 2 : 3;
        header.FileAttr = header.HostOS == 2 ? (isFolder ? 0x10 : 0x20) : isFolder ? S_IFDIR | 0755 : S_IFREG | 0640;
        putDate(header, entry.kind != "undated");
        header.FileCRC = 0x12345678;
        header.Method = '3';
        return Rar::success;
    }

    std::size_t sizeOf(std::string const& name) const
    {
        auto const file = std::ranges::find(entries, name, &Entry::name);
        return file == entries.end() ? 0 : file->data.size();
    }

    static void putDate(RARHeaderDataEx& header, bool isKnown)
    {
        constexpr std::uint32_t dosDate = (44 << 9 | 2 << 5 | 29) << 16 | 12 << 11;
        constexpr std::uint64_t fileTime = (1'709'208'000 + 11'644'473'600) * 10'000'000;

        header.FileTime = isKnown ? dosDate : 0x9AF5'BC50;
        header.MtimeLow = isKnown ? static_cast<std::uint32_t>(fileTime) : 0;
        header.MtimeHigh = isKnown ? fileTime >> 32 : 0;
    }

    // All of the entry that was read last.
    int gather(std::string& data)
    {
        data = entries[next - 1].data;
        while (entries[next - 1].kind == "to") {
            if (int const code = openNext())
                return code;
            data += entries[next++].data;
        }
        return Rar::success;
    }

    int extract(char const* file)
    {
        Entry const entry = entries[next - 1];
        if (!entry.password.empty()) {
            if (int const code = unlock(entry.password))
                return code;
        }
        if (int const code = std::atoi(entry.kind.c_str()))
            return code;
        if (entry.kind == "link")
            return ::symlink(entry.data.c_str(), file) == 0 ? Rar::success : Rar::createFailed;
        // Whatever has that path, seen from the folder in which the process happens to work.
        if (entry.redirection() != 0)
            return std::filesystem::copy_file(entry.data, file) ? Rar::success : Rar::createFailed;
        std::string data;
        if (int const code = gather(data))
            return code;
        return entry.kind == "lost" || std::ofstream(file) << data ? Rar::success : Rar::createFailed;
    }
};

} // namespace

extern "C" {

__attribute__((visibility("default"))) void* RAROpenArchiveEx(RAROpenArchiveDataEx* request)
{
    auto* const archive = new Archive;
    request->OpenResult = archive->load(request->ArcName);
    bool const isLaterVolume = !archive->entries.empty() && archive->entries.front().kind == "from";
    request->Flags = (archive->headerPassword.empty() ? 0U : Rar::encryptedHeaders) |
                     (archive->isSolid ? Rar::solid : 0U) | (isLaterVolume ? +Rar::volume : 0U);
    archive->lists = request->OpenMode == Rar::list;
    if (request->OpenResult != Rar::success) {
        delete archive;
        return nullptr;
    }
    if (request->CmtBufSize > archive->comment.size())
        std::strcpy(request->CmtBuf, archive->comment.c_str());
    return archive;
}

__attribute__((visibility("default"))) int RARReadHeaderEx(void* handle, RARHeaderDataEx* header)
{
    return static_cast<Archive*>(handle)->readHeader(*header);
}

__attribute__((visibility("default"))) int RARProcessFile(void* handle, int operation, char*, char* file)
{
    auto& archive = *static_cast<Archive*>(handle);
    if (operation != Rar::skipFile)
        return archive.extract(file);
    Entry const& entry = archive.entries[archive.next - 1];
    if (archive.isSolid && !archive.lists && !entry.password.empty()) {
        if (int const code = archive.unlock(entry.password))
            return code;
    }
    return entry.kind == "to" ? archive.openNext() : +Rar::success;
}

__attribute__((visibility("default"))) void RARSetCallback(void* handle, Rar::Callback* callback, long context)
{
    static_cast<Archive*>(handle)->callback = callback;
    static_cast<Archive*>(handle)->context = context;
}

__attribute__((visibility("default"))) int RARCloseArchive(void* handle)
{
    delete static_cast<Archive*>(handle);
    return Rar::success;
}

} // extern "C"
