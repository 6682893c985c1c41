#pragma once

#include <array>
#include <string>

namespace DaxelMeta {

using DerivedKey = std::array<unsigned char, 32>;

// PBKDF2 with HMAC-SHA-256. This is what log-in and password changes spend their time on.
DerivedKey deriveKey(std::string const& password, std::string const& salt, int iterations);

} // namespace DaxelMeta
