#pragma once

#include <string>

namespace DaxelMeta {

// For keys and salts: throws when the random source fails.
std::string randomBytes(int count);

} // namespace DaxelMeta
