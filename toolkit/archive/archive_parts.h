// Readers and writers also answer for what they hold: whoever has an archive reaches its options, session and stream.

#pragma once

#include "archive/tree/archive_root_folder.h"

#include <Brimcore/foundation/stream.h>

struct ArchiveParts {
    ZuObject* archiveOptions;
    ZuObject* itemOptions;
    ZuObject* session;
    ArchiveRootFolder* rootFolder;
    // The stream is asked for what nobody else knows. Only then is it looked at: a failure on another thread may be
    // closing it.
    ZuPtr<ZuStream> const& stream;

    template <class... Interfaces, class Archive>
    void* find(Archive* archive, unsigned int id) const
    {
        auto const ask = [&](auto* object) { return object ? object->getInterface(id) : nullptr; };
        switch (id) {
        case zuInterfaceNumber<ZuArchiveOptions>:
            return ask(archiveOptions);
        case zuInterfaceNumber<ZuItemOptions>:
            return ask(itemOptions);
        case zuInterfaceNumber<ZuSession>:
            return ask(session);
        case zuInterfaceNumber<ArchiveFolder>:
        case zuInterfaceNumber<ArchiveRootFolder>:
            return ask(rootFolder);
        // Whoever climbs up the tree asks whether there is one more folder. The stream isn't to answer that: it may be
        // the data of an item in another archive.
        case zuInterfaceNumber<ZuArchiveItem>:
        case zuInterfaceNumber<ZuArchiveFolderItem>:
            return nullptr;
        default:
            void* const part = partOf<ZuArchiveFolder, ZuArchiveRootFolder, Interfaces...>(archive, id);
            return part ? part : ask(+stream);
        }
    }
};
