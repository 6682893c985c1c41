// Stream codecs, those of the toolkit and of most libraries, work on a record of pointers and counts. Their callers
// keep the data in spans.

#pragma once

#include <span>

// Lets the codec work on the record; input and output are shortened by what it used of them. Answers its answer.
template <class Record, class Codec>
auto stepOnRecord(Record& record, std::span<unsigned char const>& input, std::span<unsigned char>& output, Codec codec)
{
    record.next_in = reinterpret_cast<decltype(record.next_in)>(const_cast<unsigned char*>(input.data()));
    record.avail_in = input.size();
    record.next_out = reinterpret_cast<decltype(record.next_out)>(output.data());
    record.avail_out = output.size();
    auto const result = codec();
    input = input.last(record.avail_in);
    output = output.last(record.avail_out);
    return result;
}
