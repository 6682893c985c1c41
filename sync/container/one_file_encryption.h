#pragma once

#include <string>

namespace Daxel {

// As zipenc_meta_w, but straight into a file that nobody looks at yet: the caller puts it in its place.
int makeContainer(std::wstring const& file, std::wstring const& container, std::string const& password,
                  std::wstring const& assetEntry, int compressFlag);

} // namespace Daxel
