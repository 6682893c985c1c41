/* The host's answer to a key that the engine lacks. */

#pragma once

/* assetId points to the asset's id, ":" and the number of the key, assetIdLength characters and a 0. The host sets key,
 * and insidePath when the asset covers a single folder, to texts from malloc, or leaves them null. A key without a
 * folder is used for all new files that have no other: a colleague's asset needs its folder here.
 * Answer 0 to have the engine free both. It wipes the key in any case. */
typedef int (*KeyNotFoundCallback)(char const** assetId, int assetIdLength, char** key, char** insidePath);
