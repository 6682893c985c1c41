/* One file into an archive and back, each in a call of its own. Every function that answers an int gives 0 when all
 * went well, else the toolkit's status, or 2. Narrow paths are in the file system's own encoding, passwords are bytes.
 * A compress flag of 0 stores the data. */

#pragma once

#include <Brimcore/export.h>

#include <stddef.h>

#ifdef __cplusplus
extern "C" {
#endif

/* A new archive that holds the file encrypted and, when there is a meta file, that one in the clear. */
BRIMCORE_API int zipenc_meta_w(wchar_t const* file, wchar_t const* archive, char const* password,
                               wchar_t const* metaFile, int compressFlag);
BRIMCORE_API int zipenc_meta(char const* file, char const* archive, char const* password, char const* metaFile);
BRIMCORE_API int zipenc_w(wchar_t const* file, wchar_t const* archive, char const* password);
BRIMCORE_API int zipenc(char const* file, char const* archive, char const* password);

/* Puts the meta file into an archive, in place of the entry that has its name. */
BRIMCORE_API int zip_update_meta_w(wchar_t const* archive, wchar_t const* metaFile);

/* Unpacks an archive into a folder; the _meta forms leave out the entry metaName. When some of it can't be had, the
 * result tells that, and all else is there. Symbolic links and devices stay out, with the result 16. */
BRIMCORE_API int zipdec_meta_w(wchar_t const* archive, wchar_t const* folder, char const* password,
                               wchar_t const* metaName);
BRIMCORE_API int zipdec_meta(char const* archive, char const* folder, char const* password, char const* metaName);
BRIMCORE_API int zipdec_w(wchar_t const* archive, wchar_t const* folder, char const* password);
BRIMCORE_API int zipdec(char const* archive, char const* folder, char const* password);

/* Reads an entry of up to 1 MiB that isn't encrypted. The text ends in a 0 and is released with freeme. The temporary
 * folder isn't needed any more. */
BRIMCORE_API int get_zip_meta_w(wchar_t const* archive, wchar_t const* entry, wchar_t const* tempFolder, char** out);
BRIMCORE_API int get_zip_meta(char const* archive, char const* entry, char const* tempFolder, char** out);

/* The character between the folders of a path. */
BRIMCORE_API char const* fs_sep(void);
BRIMCORE_API wchar_t const* fs_sep_w(void);

#ifdef __cplusplus
}
#endif
