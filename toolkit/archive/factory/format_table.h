// Each format registers here from its own folder when the library is loaded, so the factories name none of them.

#pragma once

#include "archive/create_archive.h"
#include "archive/extract_archive.h"

#include <optional>
#include <vector>

// What a stream over the files of an archive is opened for.
struct SegmentRequest {
    ZuArchiveContext* context;
    wchar_t const* path;
    ZU_ARCHIVE_TYPE type;
    bool create;
    ZuStat const* stat;
    ZuArchiveOptions* options;
};

// What the encryption in the archive options hides.
enum class ArchiveEncryption { nothing, directory, everything };

// The defaults suit a plain format that holds any number of files.
struct ArchiveFormat {
    std::vector<ZU_ARCHIVE_TYPE> types;

    // Null for what the format can't do.
    ZuPtr<CreateArchive> (*createWriter)(ZU_ARCHIVE_TYPE type) = nullptr;
    // One that takes items from several threads at once, for ZuArchiveFlag::threaded.
    ZuPtr<CreateArchive> (*createThreadedWriter)(ZU_ARCHIVE_TYPE type) = nullptr;
    ZuPtr<ExtractArchive> (*createReader)(ZU_ARCHIVE_TYPE type) = nullptr;
    // A stream over several files; empty when the archive is a single one.
    ZuPtr<ZuStream> (*openSegments)(SegmentRequest const& request) = nullptr;
    // For formats that wrap another archive: the stream of that archive; empty when the wrapper can't be read.
    ZuPtr<ZuStream> (*unwrap)(ZuSession* session, ZuStream* stream) = nullptr;

    // With how many items an archive can be saved in place. Where only one fits in, there are no folders either.
    unsigned int fewestItems = 1;
    unsigned int mostItems = ~0U;
    // Set where the format itself has room for one item: the compound type in which several are written.
    std::optional<ZU_ARCHIVE_TYPE> typeForSeveral = {};
    // Inside a wrapper, the archive's name ends so: "x.tgz" and "x.tar.gz" both hold "x.tar".
    wchar_t const* extensionInWrapper = L"";
    // Compresses items for which nobody has chosen a method.
    ZU_COMPRESS_METHOD usualMethod = ZU_METHOD_STORE;
    ArchiveEncryption encryption = ArchiveEncryption::nothing;
    // The writer copies an item with whatever metadata it has got since it was read. Otherwise only a new item in its
    // place can bring them into the archive.
    bool copiesChangedMetadata = false;
    // Only its end shows whether somebody has changed the archive: what was extracted by then has to go.
    bool checkedAtEnd = false;
    // Folders have check values or signatures, too.
    bool verifiesFolders = false;
    // Few programs know hard links in this format: those of other formats become copies, unless the options want links.
    bool hardLinksOnRequest = false;
    // The reader opens the archive's file once more, so nobody may lock it.
    bool readsFileByName = false;
};

// Answers true, so that a format can call it to initialise a variable.
bool registerArchiveFormat(ArchiveFormat format);

// For a type that nobody has registered, a format without types that can do nothing.
ArchiveFormat const& formatOf(ZU_ARCHIVE_TYPE type);
