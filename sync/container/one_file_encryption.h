#pragma once

#include <cstdint>
#include <string>

namespace Daxel {

// As zipenc_meta_w, but straight into a file that nobody looks at yet: the caller puts it in its place. The text is
// that of the asset entry.
int makeContainer(std::wstring const& file, std::wstring const& container, std::string const& password,
                  std::string const& assetEntry, int compressFlag);

// Makes a new container larger than the one that it replaces, whatever it holds: cloud clients that know a file by its
// time and size would miss the change. Another size wouldn't do, as they may only come to look after the second change.
int outgrow(std::wstring const& container, std::uintmax_t formerSize);

// Puts an asset entry into a container, in place of the old one. The container outgrows itself by that.
int replaceAssetEntry(std::wstring const& container, std::wstring const& assetEntry);

} // namespace Daxel
