// The extended headers of POSIX archives: lines of the form "length keyword=value", for what has no room in a header.

#pragma once

#include <optional>
#include <string>
#include <string_view>

struct PaxRecord {
    std::string_view keyword;
    std::string_view value;
};

// Takes the next record off the front of data; nothing when only padding is left. The length says where it ends: a
// newline inside a file name must not start a record of its own.
std::optional<PaxRecord> takePaxRecord(std::string_view& data);

void appendPaxRecord(std::string& out, PaxRecord const& record);
