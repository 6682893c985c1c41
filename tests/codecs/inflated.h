/*
 * Runs one complete raw deflate stream through zlib, 64 KiB of output at a time, and returns the
 * data or a text that says why the stream won't do, so that a test compares a single string either
 * way.
 */
#pragma once

#include <zlib.h>

#include <string>

// What zlib makes of deflate data, or its complaint.
inline std::string inflated(std::string const& compressed)
{
    std::string data;
    char piece[65'536];
    z_stream stream = {};
    // Negative window bits make zlib expect bare deflate data, without a zlib or gzip header and
    // without a checksum.
    inflateInit2(&stream, -MAX_WBITS);
    stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(compressed.data()));
    stream.avail_in = compressed.size();
    int result;
    do {
        stream.next_out = reinterpret_cast<Bytef*>(piece);
        stream.avail_out = sizeof(piece);
        result = inflate(&stream, Z_NO_FLUSH);
        data.append(piece, sizeof(piece) - stream.avail_out);
    } while (result == Z_OK);
    // Input that stops early ends the loop with Z_BUF_ERROR, and whatever had been unpacked is
    // then replaced by the complaint.
    if (result != Z_STREAM_END)
        data = stream.msg ? stream.msg : "cut short";
    else if (stream.avail_in > 0)
        data = "followed by more bytes";
    inflateEnd(&stream);
    return data;
}
