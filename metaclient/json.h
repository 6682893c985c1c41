#pragma once

#include <json/value.h>

#include <string>

namespace DaxelMeta {

// Says on the log what is wrong with a text that it can't read.
bool parse(std::string const& text, Json::Value& out);

// The form of all that is written: one line with sorted members, UTF-8 as it is, and a line feed at the end.
std::string compactText(Json::Value const& value);

// The same without the line feed, as signatures cover it.
std::string signableText(Json::Value const& record);

// Null where nothing is: in an object without that member, and in anything that is no object.
Json::Value const& member(Json::Value const& value, char const* name);

// Absent members are empty. Text is never made from numbers: a record with such a member is not one of ours.
std::string textMember(Json::Value const& value, char const* name);

} // namespace DaxelMeta
