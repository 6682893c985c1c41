// What the readers of archives without a directory have in common: the entries stand one behind the other, each after
// its header.

#pragma once

#include "archive/extract_archive.h"
#include "archive/tree/base_archive_item.h"

namespace EntryChainStatus {

inline constexpr unsigned int damagedHeader = 1251;

} // namespace EntryChainStatus

class EntryChainReader : public ExtractArchive {
public:
    bool initializeStream(ZuStream* stream) override { return initializeWayBack(stream); }
    // Lists the entries in front of a damage.
    bool loadDirectory(ZuArchiveContext* context) override;

protected:
    // Goes to the first entry. False when there is no archive.
    virtual bool findFirstEntry() = 0;
    // Reads the header where the stream stands, and goes behind the entry's data. Null at the end of the archive.
    virtual ZuPtr<BaseArchiveItem> readEntry() = 0;

    // Goes behind data of the size that a header claims.
    static void skipData(ZuStream* stream, unsigned long long size);

private:
    void listEntries(ArchiveContext* context);
};
