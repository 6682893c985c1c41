// The directory of an archive while it is written.

#pragma once

#include "zip/writer/zip_create_archive.h"

struct ZipCreateArchive::Directory {
    bool isCoded() const { return compressStream || encryptStream; }

    // Where the headers go.
    ZuPtr<ZuStream> stream;
    ZuPtr<ZuCompressStream> compressStream;
    ZuPtr<ZuStream> encryptStream;
    // Over the decoded directory.
    ZuPtr<HashStream> hashStream;
    ZuPtr<ZipCreateItemData> encryption;
    // In bytes, as the headers are.
    unsigned long long size = 0;
    ZipCentralDirEnd end;
};
