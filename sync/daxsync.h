/* Keeps a folder of plain files and a folder of their encrypted containers in step, in both directions.
 *
 * A host makes a pair with daxsync_init, sets its folders and keys, calls daxsync_init_state once, and then runs cycles
 * until it ends the pair with daxsync_delete. examples/sync_folders.cpp shows all of it.
 *
 * Paths are in the file system's own encoding. A pair belongs to one thread at a time. When another thread calls
 * exit(), that ends a running cycle first, and no other begins. No function but daxsync_change_assetkey reports
 * failures by its result: they stand in the notifications and in the log. */

#pragma once

#include <Brimcore/export.h>

#include "container/key_not_found_callback.h"

#include <stddef.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef struct daxsync_pair daxsync_pair;

/* Leaves the pointer alone when there isn't enough memory. */
BRIMCORE_API void daxsync_init(daxsync_pair** out);
/* A null pointer is fine here, and only here. */
BRIMCORE_API void daxsync_delete(daxsync_pair* pair);

/* Where the pair remembers both folders between two runs: one folder for each pair, outside of the two. The host has to
 * make it. While nothing can be written there the pair says so, and remembers them only until it ends. While another
 * process works with the same folder the pair says so, too, and does nothing.
 *
 * A file there stays open until the pair ends: end it before you unmount that disk. A process that the host forks can
 * go on with the host's pair, but a pair of its own does nothing there until the host's has ended. */
BRIMCORE_API void daxsync_set_state_path(daxsync_pair* pair, char const* folder);
/* The plain files. Each folder gets a hidden file ".rid", by which the pair knows it again under another name. Tell the
 * pair between two cycles when the user has moved one of the two folders: it compares them anew then. */
BRIMCORE_API void daxsync_set_source_folder(daxsync_pair* pair, char const* folder);
/* Their containers. Neither of the two folders may lie in the other. A plain file that gets here is moved to the other
 * one; but hidden ones at the top are the cloud client's, and stay. So a user who mixes the two up would send his plain
 * files away: before the first start, see that the plain folder holds no containers. */
BRIMCORE_API void daxsync_set_dest_folder(daxsync_pair* pair, char const* folder);
/* Plain copies lie here for a moment, so it must be outside of both, too. What a killed process has left of them goes
 * in daxsync_init_state. */
BRIMCORE_API void daxsync_set_temp_folder(daxsync_pair* pair, char const* folder);
/* The log goes to "syncpair.log" in this folder if it is there, else to the console. It's one log for all pairs. With
 * the line "log4cplus.rootLogger=DEBUG" in a file "log.properties" there it tells each step, and why a renamed item was
 * copied anew. */
BRIMCORE_API void daxsync_set_log_folder(daxsync_pair* pair, char const* folder);
/* 0 stores the files in their containers, anything else deflates them. */
BRIMCORE_API void daxsync_set_compression_flag(daxsync_pair* pair, int flag);

/* A key protects the files below insidePath, or all others when that is null. The folder may be named by its path in
 * either tree. A relative path starts from the plain folder, or else from the current one, as those of the pair do.
 *
 * Of several keys for one folder new files get the one that was set last, whatever its sequence: set the newest last,
 * or a withdrawn key stays in use. Without a folder it's the one with the highest sequence. Set the older ones too, or
 * give them when asked: a container that opens with none of them is kept as a conflict copy when its file is saved. Key
 * texts are 64 hexadecimal digits, 43 or 44 characters of Base64, or a passphrase.
 *
 * A key that was set wrongly has encrypted files already. To correct it, call daxsync_change_assetkey for the encrypted
 * folder with the same id and sequence and the right key, while the wrong one is still set, and then set the right one
 * here. When that call has told of failures, begin again later by setting the wrong key once more. */
BRIMCORE_API void daxsync_set_assetkey(daxsync_pair* pair, char const* assetId, int sequence, char const* key,
                                       char const* insidePath);
/* With insidePath the folder loses all of its keys: set those again that it's to keep, or new files there get the key
 * of all others. */
BRIMCORE_API void daxsync_remove_assetkey(daxsync_pair* pair, char const* assetId, int sequence,
                                          char const* insidePath);
BRIMCORE_API void daxsync_clear_assets(daxsync_pair* pair);
/* Asked during a cycle for a key that is missing. */
BRIMCORE_API void daxsync_cb_register_keynotfound(daxsync_pair* pair, KeyNotFoundCallback callback);
/* Makes this the only key of all containers below an encrypted folder that open with a known one. While another key is
 * set under the same id and sequence, only those change that open with it. Answers how many have changed: 0 also when
 * it's given a file, and -1 for a folder that is missing or holds plain files. Each that should have changed and
 * couldn't is named in an "ERROR" notification, and still needs its old key. The new key isn't known to the pair by
 * that. Call it after daxsync_init_state, or the next renaming of these containers takes the plain files away until the
 * new key is set. */
BRIMCORE_API int daxsync_change_assetkey(daxsync_pair* pair, char const* assetId, int sequence, char const* key,
                                         char const* folder);

/* Reads the state of the last run; without one, compares the two folders. */
BRIMCORE_API void daxsync_init_state(daxsync_pair* pair);

/* One cycle; or its steps, in this order. */
BRIMCORE_API void daxsync_sync_cycle(daxsync_pair* pair);
BRIMCORE_API void daxsync_scan_src_changes(daxsync_pair* pair);
BRIMCORE_API void daxsync_scan_dest_changes(daxsync_pair* pair);
BRIMCORE_API void daxsync_sync_changes(daxsync_pair* pair);
BRIMCORE_API void daxsync_write_state(daxsync_pair* pair);
BRIMCORE_API void daxsync_sync_end(daxsync_pair* pair);

/* The pause between two cycles: the first makes it, the second only tells its seconds. A thread that is cancelled in
 * the first, with pthread_cancel, takes the whole process down; to stop at any moment, wait in the host. */
BRIMCORE_API void daxsync_default_sleep(daxsync_pair* pair);
BRIMCORE_API int daxsync_default_sleep_tell(daxsync_pair* pair);

/* 0 once a folder or the state couldn't be read, or another folder that lacks files has taken its place. From then on
 * nothing is carried over: end the pair, and begin a new one when the folder is back. */
BRIMCORE_API int daxsync_ok(daxsync_pair* pair);

/* {"notifications":[{"type":"SYNC","message":"…"},…]}, with "ERROR" for failures. "STL exception, check logs" stands
 * for whatever only the log explains, such as a folder that is missing. Answers the text's length; release it with
 * freeme. The notifications stay until they are cleared, and come again with each cycle for what keeps failing: clear
 * them after each, or the memory fills up. */
BRIMCORE_API int daxsync_get_notifications_JSON(daxsync_pair* pair, wchar_t** out);
BRIMCORE_API void daxsync_clear_notifications(daxsync_pair* pair);

/* Releases what this library has allocated for the host. */
BRIMCORE_API void freeme(void* memory);

#ifdef __cplusplus
}
#endif
