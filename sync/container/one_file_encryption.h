#pragma once

#include <string>

namespace Daxel {

// As zipenc_meta_w, but straight into a file that nobody looks at yet: the caller puts it in its place. The text is
// that of the asset entry.
int makeContainer(std::wstring const& file, std::wstring const& container, std::string const& password,
                  std::string const& assetEntry, int compressFlag);

// Puts an asset entry into a container, in place of the old one. The container gets another size by that, whatever its
// entries hold: cloud clients that know a file by its time and size would miss the change.
int replaceAssetEntry(std::wstring const& container, std::wstring const& assetEntry);

} // namespace Daxel
