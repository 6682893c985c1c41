#pragma once

#include <string>

namespace DaxelMeta {

// What help() says of a record's property. There is a text for each.
char const* textOfField(std::string const& recordClass, std::string const& field);

} // namespace DaxelMeta
