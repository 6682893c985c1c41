#pragma once

#include <string>
#include <vector>

namespace DaxelMeta {

std::string base64_encode(unsigned char const* bytes, unsigned int length);
std::string base64_encode(std::string const& bytes);

// Ends quietly at the first character outside the alphabet.
std::string base64_decode(std::string const& text);

// As forms do it: a blank becomes "+".
std::string urlencode(std::string const& text);

// "Mac, Win" gives "mac" and "win". An empty text gives one empty scope.
void splitScopes(std::string const& list, std::vector<std::string>& out);

} // namespace DaxelMeta
