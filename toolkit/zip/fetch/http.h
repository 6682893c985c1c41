// HTTP/1.1, one request a connection.

#pragma once

#include "zip/fetch/connection.h"

#include <optional>
#include <span>

// Frees the proxy's record, and gives the caller's URL the offset and length that the server granted.
BRIMCORE_FUNCTION FILE* _http_request(fetch_url* url, char const* method, fetch_url_stat* stat, fetch_url* proxy,
                                      char const* flags, char const* header, std::uint32_t bodySize, void const* body);
BRIMCORE_FUNCTION fetch_url* _http_get_proxy(char const* flags);
BRIMCORE_FUNCTION int _http_cmd(fetch_conn* connection, char const* format, ...) __attribute__((format(printf, 2, 3)));
BRIMCORE_FUNCTION int _http_basic_auth(fetch_conn* connection, char const* name, char const* user,
                                       char const* password);
// From a setting "basic:realm:user:password"; any other sends nothing.
BRIMCORE_FUNCTION int _http_authorize(fetch_conn* connection, char const* name, char const* setting);

// Several threads may do this at once, unlike everything else here. The limit must outlive the stream.
FILE* postWithin(FetchLimit const& limit, fetch_url& url, char const* header, std::span<unsigned char const> body);

// What a reply's body comes as.
struct HttpBody {
    bool chunked = false;
    // Without one, the body ends with the connection.
    std::optional<std::uint64_t> length = {};
};

// Takes the connection over.
FILE* openHttpBody(FetchConnection connection, HttpBody const& body);
