// Each format registers here from its own folder when the library is loaded, so the factories name none of them.

#pragma once

#include "archive/create_archive.h"
#include "archive/extract_archive.h"

#include <initializer_list>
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

struct ArchiveFormat {
    std::vector<ZU_ARCHIVE_TYPE> types;

    // Null for what the format can't do.
    ZuPtr<CreateArchive> (*createWriter)(ZU_ARCHIVE_TYPE type, unsigned int archiveFlags) = nullptr;
    ZuPtr<ExtractArchive> (*createReader)(ZU_ARCHIVE_TYPE type) = nullptr;
    // A stream over several files; empty when the archive is a single one.
    ZuPtr<ZuStream> (*openSegments)(SegmentRequest const& request) = nullptr;
    // For formats that wrap another archive: the stream of that archive; empty when the wrapper can't be read.
    ZuPtr<ZuStream> (*unwrap)(ZuSession* session, ZuStream* stream) = nullptr;
};

// Answers true, so that a format can call it to initialise a variable.
bool registerArchiveFormat(ArchiveFormat format);

// Null when no format has the type.
ArchiveFormat const* findArchiveFormat(ZU_ARCHIVE_TYPE type);
