// Reads RAR archives through the library that the user installed. It opens the archive and its volumes by name, and
// writes each entry into a file, which is then read from here.

#pragma once

#include "formats/entry_chain_reader.h"
#include "formats/rar/rar_archive_item.h"
#include "formats/rar/rar_context_map.h"

#include <array>
#include <atomic>
#include <cstddef>
#include <map>
#include <memory>
#include <span>
#include <string>
#include <vector>

class RarExtractArchive : public EntryChainReader {
public:
    // 103 where the library isn't installed.
    static ZuPtr<RarExtractArchive> create() { return makeObject<RarExtractArchive>(UnrarLibrary::get()); }
    explicit RarExtractArchive(UnrarLibrary const& library);
    ~RarExtractArchive() override;

    void* getInterface(unsigned int id) override;
    ZU_ARCHIVE_TYPE getArchiveType() override { return ZU_ARCHIVE_RAR; }

    // 1228 for a stream without a file's name.
    bool initializeStream(ZuStream* stream) override;
    // False when not even the first header could be read.
    bool loadDirectory(ZuArchiveContext* context) override;

    // rar_extraction.cpp

    ZuPtr<ZuStream> extractStream(ZuArchiveContext* context, ZuArchiveItem* item, unsigned int flags) override;
    unsigned int extractArchive(ZuArchiveContext* context, ZuExtractCallback* callback, void* userData,
                                unsigned int flags) override;

    // The library serves one at a time.
    bool lock(ZuArchiveContext* context, ZU_EXTRACT_LT type) override;
    bool unlock(ZuArchiveContext* context, ZU_EXTRACT_LT type) override;

    // Forgets the password, and removes what was extracted.
    void cleanup() noexcept;

    // What listeners answered, for the next time that the library asks.
    struct Answers {
        SimpleSecureBuffer password;
        // Where volumes were found, by the names of their files.
        std::map<std::string, std::string, std::less<>> volumes;
    };
    Answers answers;

private:
    class Operation;
    struct Pass;

    bool findFirstEntry() override;
    ZuPtr<BaseArchiveItem> readEntry() override;

    // Begins anew at the first header.
    void openArchive(Rar::OpenMode mode, std::span<char> comment = {});
    void makeTemporaryFolder();
    // False at the archive's end.
    bool readHeader(std::span<char> comment = {});
    // Where an entry is skipped, or fails, its parts in further volumes come with headers of their own.
    bool readPartHeader(std::span<char> comment);
    void requireWholeVolume();
    // Answers the library's code.
    int processEntry(Rar::Operation operation, char* target);
    void skipEntry();
    // Throws what the callback kept, or else what the library's answer means.
    [[noreturn]] void fail(int code, ZuString const& path);
    // The entry whose header was read last. A link gets the position of the entry that has its data.
    ZuPtr<RarArchiveItem> newItem();

    // Hard links, and references to equal files, stand beside the entry that has their data.
    std::vector<ZuArchiveItem*> itemsInOrder();
    // Serves the items whose data the entry has. False when the callback has seen enough.
    bool passEntry(Pass& pass, std::span<ZuArchiveItem* const> items);
    // Answers the item's result.
    unsigned int passItem(Pass& pass, ZuArchiveItem* item, ZuPtr<ZuStream>& target);
    void readData(Pass& pass, ZuArchiveItem* item);
    // Writes the entry whose header was read last into a file of its own; answers what the library did.
    int writeFile(ZuArchiveItem* item, ZuString& path);
    // Begins anew, and reads the header that was read last once more.
    void returnToEntry();
    void removeFiles() noexcept;

    UnrarLibrary const& library_;
    ZuString archivePath_;
    std::unique_ptr<void, int (*)(void*)> handle_;
    ZuPtr<RarContext> operation_;
    // Packed as it is, its texts need a place where they are aligned.
    alignas(std::max_align_t) RARHeaderDataEx header_;
    std::array<wchar_t, 1024> linkName_;
    unsigned long long headersRead_ = 0;
    bool areHeadersEncrypted_ = false;
    bool isSolid_ = false;
    bool isLaterVolume_ = false;
    // The library goes on with the password that it got for an earlier entry.
    bool hasPassword_ = false;
    // Why the library gave up the archive's rest, which from then on it takes for damaged, or for the end.
    int lastFailure_ = 0;
    ZuString temporaryFolder_;
    unsigned int filesWritten_ = 0;
    std::atomic<bool> isTaken_ = false;
};

// What the library asks meanwhile goes to this context's listeners. Afterwards the archive is closed, and the extracted
// files are gone, unless somebody may want the entries behind.
class RarExtractArchive::Operation {
public:
    Operation(RarExtractArchive& reader, ZuArchiveContext* context);
    ~Operation();
    Operation(Operation const&) = delete;
    Operation& operator=(Operation const&) = delete;

    void leaveOpen() { leavesOpen_ = true; }

private:
    RarExtractArchive& reader_;
    bool leavesOpen_ = false;
};
