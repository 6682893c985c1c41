// A server that gives each connection the next of some prepared answers, or what a function says, and keeps what was
// asked.

#pragma once

#include <arpa/inet.h>
#include <chrono>
#include <functional>
#include <netinet/in.h>
#include <string>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>
#include <vector>

class ScriptedServer {
public:
    // PORT in an answer becomes the server's own. An answer "silence" keeps the peer waiting until it hangs up, and so
    // does "chatter", with a header now and then.
    explicit ScriptedServer(std::vector<std::string> answers)
        : ScriptedServer([answers = std::move(answers), next = 0U](std::string const&) mutable {
              return next < answers.size() ? answers[next++] : "";
          })
    {
    }

    // Called on the server's own thread.
    explicit ScriptedServer(std::function<std::string(std::string const& request)> answer)
        : socket_(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0))
    {
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t size = sizeof address;
        ::bind(socket_, reinterpret_cast<sockaddr*>(&address), size);
        ::listen(socket_, 8);
        ::getsockname(socket_, reinterpret_cast<sockaddr*>(&address), &size);
        port = std::to_string(ntohs(address.sin_port));
        thread_ = std::thread([this, answer = std::move(answer)] {
            while (serve(answer)) {
            }
        });
    }

    // Ends the server; answers that nobody asked for are left.
    std::vector<std::string> const& getRequests()
    {
        if (thread_.joinable()) {
            ::shutdown(socket_, SHUT_RDWR);
            thread_.join();
        }
        return requests_;
    }

    ~ScriptedServer()
    {
        getRequests();
        ::close(socket_);
    }

    std::string port;

private:
    // False once the server is to end.
    bool serve(std::function<std::string(std::string const&)> const& answerTo)
    {
        int const peer = ::accept4(socket_, nullptr, nullptr, SOCK_CLOEXEC);
        if (peer < 0)
            return false;
        requests_.push_back(readRequest(peer));
        std::string answer = answerTo(requests_.back());
        for (std::size_t at = 0; (at = answer.find("PORT", at)) != answer.npos;)
            answer.replace(at, 4, port);
        if (answer == "silence") {
            char byte;
            while (::recv(peer, &byte, 1, 0) > 0) {
            }
        } else if (answer == "chatter") {
            std::string line = "HTTP/1.1 200 OK\r\n";
            while (::send(peer, line.data(), line.size(), MSG_NOSIGNAL) > 0) {
                line = "X-Wait: longer\r\n";
                std::this_thread::sleep_for(std::chrono::milliseconds(100));
            }
        } else {
            ::send(peer, answer.data(), answer.size(), MSG_NOSIGNAL);
        }
        ::close(peer);
        return true;
    }

    static std::string readRequest(int peer)
    {
        std::string request;
        std::size_t wanted = std::string::npos;
        char piece[4096];
        while (request.size() < wanted) {
            ssize_t const count = ::recv(peer, piece, sizeof piece, 0);
            if (count <= 0)
                break;
            request.append(piece, count);
            std::size_t const end = request.find("\r\n\r\n");
            std::size_t const length = request.find("Content-Length: ");
            if (end != request.npos)
                wanted = end + 4 + (length < end ? std::stoul(request.substr(length + 16)) : 0);
        }
        return request;
    }

    int socket_;
    std::vector<std::string> requests_;
    std::thread thread_;
};
