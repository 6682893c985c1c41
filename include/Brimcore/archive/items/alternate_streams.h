// A file's further streams (a resource fork, NTFS streams and access lists): items of their own, named after their
// file.

#pragma once

#include <Brimcore/archive/create_archive.h>

// Carries a file's further streams into an archive as items tied to a parent item. The two
// functions that add streams start from an item of the writer's and take its streams from a path
// on disk or from an item of another archive; the name functions join and split base, kind and
// stream name.
enum ZU_ALT_STREAM : unsigned int {
    ZU_ALT_NTFS_STREAM = 1,
    ZU_ALT_NTFS_ACL = 2,
    ZU_ALT_RESOURCE_FORK = 3,
};

// Not derived from ZuCreateArchive, so a pointer to a writer doesn't convert to this interface by
// itself.
class BRIMCORE_API ZuCreateArchiveAltStream : public ZuObject {
public:
    // The parent has to exist before its streams, since they are added by reference to it. kind
    // takes a ZU_ALT_STREAM value.
    virtual ZuArchiveItem* addItemAltStream(ZuArchiveContext* context, ZuArchiveItem* parent, wchar_t const* name,
                                            unsigned int kind, ZuStream* data, ZuItemOptions* options,
                                            unsigned int flags) = 0;
    // sourceStream is the stream's own item in source, while parent belongs to the archive being
    // written.
    virtual ZuArchiveItem* addExistingItemAltStream(ZuArchiveContext* context, ZuExtractArchive* source,
                                                    ZuArchiveItem* sourceStream, ZuArchiveItem* parent,
                                                    wchar_t const* name, unsigned int kind, ZuItemOptions* options,
                                                    unsigned int flags) = 0;

protected:
    ~ZuCreateArchiveAltStream() = default;
};

BRIMCORE_FUNCTION wchar_t const* zuAltStreamMakeName(ZuString& out, wchar_t const* base, unsigned int kind,
                                                     wchar_t const* stream);
// kind needs an unsigned int variable: a ZU_ALT_STREAM one doesn't bind to the reference.
BRIMCORE_FUNCTION bool zuAltStreamParseName(wchar_t const* name, ZuString& base, unsigned int& kind, ZuString& stream);
// Both answer the number of streams that were added.
BRIMCORE_FUNCTION unsigned int zuAltStreamAddFile(ZuArchiveContext* context, ZuCreateArchive* writer,
                                                  ZuArchiveItem* item, wchar_t const* path, ZuItemOptions* options,
                                                  ZuArchiveRootFolder* root, ZuArchiveItem* rootItem);
BRIMCORE_FUNCTION unsigned int zuAltStreamAddExisting(ZuArchiveContext* context, ZuCreateArchive* writer,
                                                      ZuArchiveItem* item, ZuExtractArchive* source,
                                                      ZuArchiveItem* sourceItem, ZuItemOptions* options);
