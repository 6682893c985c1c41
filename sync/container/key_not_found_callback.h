/* The host's answer to a key that the engine lacks. */

#pragma once

/* assetId points to the asset's id, ":" and the number of the key, assetIdLength characters and a 0. The host sets key,
 * and insidePath when the asset covers a single folder, to texts from malloc, or leaves them null.
 * Answer 0 to have the engine free both. It wipes the key in any case. */
typedef int (*KeyNotFoundCallback)(char const** assetId, int assetIdLength, char** key, char** insidePath);
