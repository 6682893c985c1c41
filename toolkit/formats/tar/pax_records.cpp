/*
 * Reads and writes the records of extended headers, each of which begins with its own length in
 * decimal digits.
 */
#include "formats/tar/pax_records.h"

#include <charconv>

std::optional<PaxRecord> takePaxRecord(std::string_view& data)
{
    std::size_t length = 0;
    auto const [digitsEnd, error] = std::from_chars(data.data(), data.data() + data.size(), length);
    std::size_t const start = digitsEnd - data.data() + 1;
    // When this fails, data stays as it was. "12 path=abc" and its newline make 12 bytes, so they
    // pass.
    if (error != std::errc{} || length <= start || length > data.size() || data[length - 1] != '\n')
        return std::nullopt;
    std::string_view const text = data.substr(start, length - start - 1);
    std::size_t const equals = text.find('=');
    if (equals == text.npos)
        return std::nullopt;
    data.remove_prefix(length);
    return PaxRecord{text.substr(0, equals), text.substr(equals + 1)};
}

void appendPaxRecord(std::string& out, PaxRecord const& record)
{
    constexpr std::size_t separators = 3;
    std::size_t const rest = record.keyword.size() + record.value.size() + separators;
    // The length counts its own digits.
    std::size_t length = rest + std::to_string(rest).size();
    // The sum may have more digits than rest: 98 gives 100 at first, whose three digits make 101
    // here.
    length = rest + std::to_string(length).size();
    out.append(std::to_string(length)).append(" ").append(record.keyword).append("=").append(record.value).append("\n");
}
