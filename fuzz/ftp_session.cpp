// An FTP server answers whatever it likes. Only the status of a file is asked for: data would come from any port that
// the server names.

#include "zip/fetch/ftp.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <thread>
#include <unistd.h>

namespace {

int listenOnLoopback(std::string& port)
{
    sockaddr_in address{};
    socklen_t size = sizeof address;
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    int const socket = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    ::bind(socket, reinterpret_cast<sockaddr*>(&address), size);
    ::listen(socket, 8);
    ::getsockname(socket, reinterpret_cast<sockaddr*>(&address), &size);
    port = std::to_string(ntohs(address.sin_port));
    return socket;
}

// All replies at once: the client reads one after each command.
void answer(int socket, std::string const& replies)
{
    int const peer = ::accept(socket, nullptr, nullptr);
    ::send(peer, replies.data(), replies.size(), MSG_NOSIGNAL);
    ::shutdown(peer, SHUT_WR);
    char commands[4096];
    while (::recv(peer, commands, sizeof commands, 0) > 0) {
    }
    ::close(peer);
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(std::uint8_t const* data, std::size_t size)
{
    static std::string port;
    static int const socket = listenOnLoopback(port);
    // Another user each time, so that no earlier connection is taken.
    static unsigned int user = 0;
    std::thread server(answer, socket, std::string(data, data + size));
    FetchUrl const url(
        fetchParseURL(("ftp://" + std::to_string(++user) + ":a@127.0.0.1:" + port + "/folder/file").c_str()));
    fetch_url_stat stat;
    fetchStatFTP(url.get(), &stat, "d");
    // A session that went well stays open until the next one takes its place.
    server.detach();
    return 0;
}
