// A web server answers whatever it likes.

#include "zip/fetch/http.h"
#include "zip/fetch/scripted_server.h"

extern "C" int LLVMFuzzerTestOneInput(std::uint8_t const* data, std::size_t size)
{
    std::string const reply(data, data + size);
    // The test server's words for keeping the peer waiting.
    if (reply == "silence" || reply == "chatter")
        return 0;
    ScriptedServer const server({reply});
    FetchUrl const url(fetchParseURL(("http://127.0.0.1:" + server.port + "/").c_str()));
    fetch_url_stat stat;
    // A single attempt: redirects lead anywhere.
    FILE* const stream = fetchGetHTTP(url.get(), &stat, "dA", nullptr, 0, nullptr);
    char piece[1000];
    while (stream && std::fread(piece, 1, sizeof piece, stream) > 0) {
    }
    if (stream)
        std::fclose(stream);
    return 0;
}
