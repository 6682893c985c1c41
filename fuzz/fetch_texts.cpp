// What servers and users' files say to the fetch client: URLs in redirects, replies over FTP, and .netrc.

#include "zip/fetch/ftp.h"

#include <cstdlib>
#include <string>
#include <sys/mman.h>

namespace {

void parseUrl(std::string const& text)
{
    FetchUrl const url(fetchParseURL(text.c_str()));
}

void readReplies(std::string const& text)
{
    int ends[2];
    if (::socketpair(AF_UNIX, SOCK_STREAM, 0, ends) != 0)
        return;
    // Everything is sent before the first reply is read, in one thread. MSG_DONTWAIT keeps a text
    // larger than the socket's buffer from blocking for ever, and closing the other end lets the
    // reader meet the end of input.
    FetchConnection const connection(_fetch_reopen(ends[0]));
    ::send(ends[1], text.data(), text.size(), MSG_DONTWAIT);
    ::close(ends[1]);
    while (_ftp_chkerr(connection.get()) >= 0) {
    }
}

void readNetrc(std::string const& text)
{
    // The file exists in memory only. Opening it through /proc gives a new offset at 0, so the
    // text is read from its start although writing left this descriptor at the end.
    int const file = ::memfd_create("netrc", MFD_CLOEXEC);
    ::write(file, text.data(), text.size());
    ::setenv("NETRC", ("/proc/self/fd/" + std::to_string(file)).c_str(), 1);
    FetchUrl const url(fetchMakeURL("ftp", "a", 0, "/", nullptr, nullptr));
    _fetch_netrc_auth(url.get());
    ::close(file);
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(std::uint8_t const* data, std::size_t size)
{
    // The first byte chooses the reader by its remainder: 4 % 3 is 1, which is readReplies.
    constexpr void (*readers[])(std::string const&) = {parseUrl, readReplies, readNetrc};
    if (size > 0)
        readers[data[0] % std::size(readers)]({data + 1, data + size});
    return 0;
}
