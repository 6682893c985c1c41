#pragma once

#include <json/value.h>

#include <string>

namespace DaxelMeta {

// Says on the log what is wrong with a text that it can't read.
bool parse(std::string const& text, Json::Value& out);

// Signatures cover this form, so there is one for everything: compact, members sorted, UTF-8 as it is, a line feed at
// the end.
std::string compactText(Json::Value const& value);

// Null where nothing is: in an object without that member, and in anything that is no object.
Json::Value const& member(Json::Value const& value, char const* name);

// Absent members are empty. Text is never made from numbers: a record with such a member is not one of ours.
std::string textMember(Json::Value const& value, char const* name);

} // namespace DaxelMeta
