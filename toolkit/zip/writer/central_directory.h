// The directory of an archive while it is written.

#pragma once

#include "zip/writer/zip_create_archive.h"

struct ZipCreateArchive::Directory {
    bool isCoded() const { return compressStream || encryptStream; }
    bool isSigned() const { return announcement.size() != 0; }

    // Where the headers go.
    ZuPtr<ZuStream> stream;
    ZuPtr<ZuCompressStream> compressStream;
    ZuPtr<ZuStream> encryptStream;
    // Over the decoded directory, when it is coded or signed.
    ZuPtr<HashStream> hashStream;
    unsigned short hashAlgorithm = ZU_HASH_NONE;
    // Tells readers which hash the signature behind the directory is made of.
    ZuBuffer announcement;
    ZuPtr<ZipCreateItemData> encryption;
    // In bytes, as the headers are.
    unsigned long long size = 0;
    ZipCentralDirEnd end;
};
