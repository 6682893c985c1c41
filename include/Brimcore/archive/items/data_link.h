// Says where the data of an item lie until the archive that it was put into is saved.

#pragma once

#include <Brimcore/foundation/stream.h>

class BRIMCORE_API ZuDataLink : public ZuObject {
public:
    enum Type : unsigned int { archiveItem = 0, file = 1, namedItem = 2 };

    virtual void getName(ZuString& out) const = 0;
    virtual unsigned int getType() const = 0;
    virtual ZuPtr<ZuStream> getStream(ZuArchiveContext* context, unsigned int flags) = 0;
    // Writes the item into a new archive; answers 0 or the status that kept it out.
    virtual unsigned int processLink(ZuArchiveContext* context, ZuCreateArchive* writer, ZuStat& stat,
                                     ZuArchiveFolder* folder, ZuItemOptions* options, ZuArchiveItem** item) = 0;

protected:
    ~ZuDataLink() = default;
};

class BRIMCORE_API ZuDataLink2 : public ZuDataLink {
public:
    virtual unsigned int getArchiveName(ZuString& out) const = 0;

protected:
    ~ZuDataLink2() = default;
};

BRIMCORE_FUNCTION ZuPtr<ZuDataLink> zuCreateDataLinkFile(wchar_t const* path);
// Without an item name the archive's first item is meant.
BRIMCORE_FUNCTION ZuPtr<ZuDataLink> zuCreateDataLinkMoniker(wchar_t const* archiveName, wchar_t const* itemName);
// With a null buffer the size that is needed; 0 for links that can't be saved.
BRIMCORE_FUNCTION unsigned int zuSaveDataLink(ZuDataLink* link, void* buffer, unsigned int size);
BRIMCORE_FUNCTION unsigned int zuLoadDataLink(ZuPtr<ZuDataLink>& out, void const* data, unsigned int size);
