#include "python_server.h"
#include "scripted_server.h"
#include "setting.h"

#include "helpers/temporary_folder.h"
#include "zip/fetch/connection.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>
#include <cstring>
#include <fstream>

namespace {

using testing::HasSubstr;
using testing::Not;

constexpr struct {
    char const* text;
    char const* parts;
} urlCases[] = {
    {"http://anna:a:b@example.org:8080/a?b=c:/d", "http|anna|a:b|example.org|8080|/a?b=c:/d"},
    {"http://example.org", "http|||example.org|0|/"},
    {"file:/etc/fstab", "file||||0|/etc/fstab"},
    {"example.org/a:/b", "|||example.org|0|/a:/b"},
    {"word", "||||0|word"},
    {"http://example.org:80a/", "Invalid server port"},
    {"http://example.org:65536/", "Invalid server port"},
    {"http://example.org/a\r\nX: y", "Malformed URL"},
    {"ftp://a\nDELE b@example.org/", "Malformed URL"},
};

TEST(Url, HasTheseParts)
{
    for (auto const& [text, parts] : urlCases) {
        FetchUrl const url(fetchParseURL(text));
        std::string const found = url ? std::string(url->scheme) + '|' + url->user + '|' + url->password + '|' +
                                            url->host + '|' + std::to_string(url->port) + '|' + url->document
                                      : fetchLastErrString;
        EXPECT_EQ(found, parts) << text;
    }
    EXPECT_EQ(fetchMakeURL("http", "example.org", 65536, "/", nullptr, nullptr), nullptr);
    EXPECT_EQ(fetchMakeURL("http", "example.org", 80, "/", "a\r\nb", nullptr), nullptr);
}

constexpr struct {
    char const* what;
    char const* answer;
    char const* content;
    int error;
} replyCases[] = {
    {"plain", "HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\nhello", "hello", 0},
    {"longer than it says", "HTTP/1.0 200 OK\r\nContent-Length: 4\r\n\r\nhello", "hell", 0},
    {"announced", "HTTP/1.1 100 Continue\r\n\r\nHTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\nhello", "hello", 0},
    {"without a length", "HTTP 200 OK\r\n\r\nhello", "hello", 0},
    {"chunked", "HTTP/1.1 200 OK\r\nTransfer-Encoding: Chunked\r\n\r\n3;x=y\r\nhel\r\n2 \r\nlo\r\n0\r\n\r\n", "hello",
     0},
    {"chunk without an end", "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n3\r\nhelXX2\r\nlo\r\n0\r\n\r\n",
     "hel, then an error", 0},
    {"cut short", "HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\nhello", "hello, then an error", 0},
    {"not found", "HTTP/1.1 404 Not Found\r\n\r\n", "", fetchErrorUnavailable},
    {"length and range differ", "HTTP/1.1 206 x\r\nContent-Length: 12\r\nContent-Range: bytes 0-9/10\r\n\r\nhello", "",
     fetchErrorProtocol},
    {"other protocol", "HTTP/2.0 200 OK\r\n\r\nhello", "", fetchErrorUnknown},
    {"gone among the headers", "HTTP/1.1 200 OK\r\nContent-Len", "", fetchErrorProtocol},
    {"moved, but not where", "HTTP/1.1 302 x\r\n\r\n", "", fetchErrorMoved},
};

TEST(HttpFetch, ReadsRepliesAndNamesFailures)
{
    for (auto const& [what, answer, content, error] : replyCases) {
        ScriptedServer server({answer});
        FetchUrl const url(fetchParseURL(("http://127.0.0.1:" + server.port + "/").c_str()));
        fetch_url_stat stat;
        FILE* const stream = fetchGetHTTP(url.get(), &stat, "d", nullptr, 0, nullptr);
        ASSERT_EQ(stream != nullptr, error == 0) << what << ": " << fetchLastErrString;
        if (!stream) {
            EXPECT_EQ(fetchLastErrCode, error) << what;
            continue;
        }
        EXPECT_EQ(contentOf(stream), content) << what;
    }
}

TEST(HttpFetch, PostsARequestAsAuthoritiesExpectIt)
{
    ScriptedServer server({"HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\nok"});
    FetchUrl const url(fetchParseURL(("http://127.0.0.1:" + server.port + "/tsa").c_str()));
    fetch_url_stat stat;
    FILE* const stream = fetchGetHTTP(url.get(), &stat, "", "Content-Type: application/timestamp-query", 3, "abc");
    EXPECT_EQ(contentOf(stream), "ok");
    EXPECT_EQ(stat.size, 2u);
    EXPECT_EQ(server.getRequests().at(0),
              "POST /tsa HTTP/1.1\r\nHost: 127.0.0.1:" + server.port +
                  "\r\nUser-Agent: libZuFetch fetch/2.0\r\nConnection: close\r\n"
                  "Content-Type: application/timestamp-query\r\nContent-Length: 3\r\n\r\nabc");
}

TEST(HttpFetch, KeepsPasswordsForTheirServer)
{
    Setting const login("HTTP_AUTH", "basic:realm:setting:secret");
    ScriptedServer other({"HTTP/1.1 401 x\r\n\r\n", "HTTP/1.1 200 OK\r\n\r\nother"});
    ScriptedServer server({"HTTP/1.1 302 x\r\nLocation: /next\r\n\r\n",
                           "HTTP/1.1 302 x\r\nLocation: http://127.0.0.1:" + other.port + "/\r\n\r\n"});
    FetchUrl const url(fetchParseURL(("http://anna:word@127.0.0.1:" + server.port + "/").c_str()));
    EXPECT_EQ(fetchGetHTTP(url.get(), nullptr, "d", nullptr, 0, nullptr), nullptr);
    EXPECT_EQ(fetchLastErrCode, fetchErrorAuthentication);
    EXPECT_THAT(server.getRequests().at(1), HasSubstr("Authorization: Basic YW5uYTp3b3Jk"));
    for (std::string const& request : other.getRequests())
        EXPECT_THAT(request, Not(HasSubstr("Authorization")));
}

TEST(HttpFetch, LogsInOnceWhenAsked)
{
    Setting const login("HTTP_AUTH", "basic:realm:anna:word");
    ScriptedServer server({"HTTP/1.1 401 x\r\n\r\n", "HTTP/1.1 401 x\r\n\r\n", "HTTP/1.1 200 x\r\n\r\n"});
    FetchUrl const url(fetchParseURL(("http://127.0.0.1:" + server.port + "/").c_str()));
    EXPECT_EQ(fetchGetHTTP(url.get(), nullptr, "d", nullptr, 0, nullptr), nullptr);
    EXPECT_EQ(fetchLastErrCode, fetchErrorAuthentication);
    ASSERT_EQ(server.getRequests().size(), 2u);
    EXPECT_THAT(server.getRequests()[1], HasSubstr("Authorization: Basic YW5uYTp3b3Jk"));
}

TEST(HttpFetch, ResumesAndKnowsWhenNothingIsLeft)
{
    ScriptedServer server({"HTTP/1.1 206 x\r\nContent-Range: bytes 3-4/5\r\nContent-Length: 2\r\n\r\nlo",
                           "HTTP/1.1 416 x\r\nContent-Range: bytes */5\r\nContent-Length: 8\r\n\r\nSorry..."});
    FetchUrl const url(fetchParseURL(("http://127.0.0.1:" + server.port + "/").c_str()));
    url->offset = 3;
    fetch_url_stat stat;
    FILE* const rest = fetchGetHTTP(url.get(), &stat, "d", nullptr, 0, nullptr);
    EXPECT_EQ(contentOf(rest), "lo");
    EXPECT_EQ(stat.size, 5u);
    url->offset = 5;
    url->length = 0;
    FILE* const nothing = fetchGetHTTP(url.get(), &stat, "d", nullptr, 0, nullptr);
    ASSERT_NE(nothing, nullptr) << fetchLastErrString;
    EXPECT_EQ(contentOf(nothing), "");
    EXPECT_THAT(server.getRequests()[0], HasSubstr("Range: bytes=3-\r\n"));
}

TEST(HttpFetch, GoesThroughAProxy)
{
    ScriptedServer proxy({"HTTP/1.1 200 OK\r\n\r\nhello"});
    Setting const setting("HTTP_PROXY", "http://anna:word@127.0.0.1:" + proxy.port);
    FetchUrl const url(fetchParseURL("http://example.org/a"));
    FILE* const stream = fetchGetHTTP(url.get(), nullptr, nullptr, nullptr, 0, nullptr);
    EXPECT_EQ(contentOf(stream), "hello");
    EXPECT_THAT(proxy.getRequests()[0], HasSubstr("GET http://example.org/a HTTP/1.1\r\nHost: example.org\r\n"));
    EXPECT_THAT(proxy.getRequests()[0], HasSubstr("Proxy-Authorization: Basic YW5uYTp3b3Jk\r\n"));
}

TEST(HttpFetch, IsUnderstoodByARealServer)
{
    TemporaryFolder const folder;
    std::filesystem::create_directories(folder.path() / "folder");
    std::filesystem::create_directories(folder.path() / "private");
    for (char const* const name : {"file", "folder/index.html", "private/file"})
        std::ofstream(folder.path() / name) << "of " << name;
    PythonServer server("http_server.py", folder.path());
    constexpr struct {
        char const* document;
        char const* login;
        char const* content;
        int error;
    } cases[] = {
        {"/file", "", "of file", 0},
        // It says where a folder really is.
        {"/folder", "", "of folder/index.html", 0},
        {"/none", "", "", fetchErrorUnavailable},
        {"/private/file", "", "", fetchErrorAuthentication},
        {"/private/file", "anna:wrong", "", fetchErrorAuthentication},
        {"/private/file", "anna:word", "of private/file", 0},
    };
    for (auto const& [document, login, content, error] : cases) {
        FetchUrl const url = server.url("http", document, login);
        fetch_url_stat stat;
        FILE* const stream = fetchGetHTTP(url.get(), &stat, "d", nullptr, 0, nullptr);
        ASSERT_EQ(stream != nullptr, error == 0) << document << login << fetchLastErrString;
        if (!stream) {
            EXPECT_EQ(fetchLastErrCode, error) << document << login;
            continue;
        }
        EXPECT_EQ(contentOf(stream), content);
        EXPECT_EQ(fetchStatHTTP(url.get(), &stat, "d"), 0);
        EXPECT_EQ(stat.size, std::string_view(content).size());
        EXPECT_NE(stat.mtime, 0u);
    }
    // It can only begin at the beginning, and the URL tells that.
    FetchUrl const rest = server.url("http", "/file", "");
    rest->offset = 3;
    EXPECT_EQ(contentOf(fetchGetHTTP(rest.get(), nullptr, "d", nullptr, 0, nullptr)), "of file");
    EXPECT_EQ(rest->offset, 0u);
    EXPECT_EQ(contentOf(fetchGetHTTP(rest.get(), nullptr, "d", "Content-Type: text/plain", 6, "posted")), "posted");
}

TEST(HttpFetch, NamesWhatItDoesntSpeak)
{
    for (char const* const address : {"nonsense://127.0.0.1/", "ftp://127.0.0.1/"}) {
        FetchUrl const url(fetchParseURL(address));
        fetchLastErrCode = fetchErrorNone;
        EXPECT_EQ(fetchGetHTTP(url.get(), nullptr, "d", nullptr, 6, "posted"), nullptr);
        EXPECT_EQ(fetchLastErrCode, fetchErrorURL) << address;
    }
}

TEST(HttpFetch, EndsInTimeWithoutAnAnswer)
{
    ScriptedServer server({"silence"});
    FetchUrl const url(fetchParseURL(("http://127.0.0.1:" + server.port + "/").c_str()));
    fetchTimeout = 1;
    auto const start = std::chrono::steady_clock::now();
    EXPECT_EQ(fetchGetHTTP(url.get(), nullptr, "d", nullptr, 0, nullptr), nullptr);
    fetchTimeout = 0;
    EXPECT_EQ(fetchLastErrCode, fetchErrorTimeout);
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(10));
}

TEST(FetchConnection, SurvivesAPeerThatIsGone)
{
    int ends[2];
    ASSERT_EQ(::socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
    FetchConnection const connection(_fetch_reopen(ends[0]));
    ::close(ends[1]);
    EXPECT_EQ(_fetch_write(connection.get(), "a", 1), -1);
}

TEST(Netrc, GivesTheHostsPassword)
{
    TemporaryFolder const folder;
    std::ofstream(folder.path() / "netrc") << "machine other login default password y\n"
                                              "machine Example.ORG\n\tlogin anna account z password word\n"
                                              "default login anonymous password a@b\n";
    Setting const setting("NETRC", folder.path() / "netrc");
    for (auto const& [host, login] : {std::pair("example.org", "anna:word"), std::pair("else", "anonymous:a@b")}) {
        FetchUrl const url(fetchMakeURL("ftp", host, 0, "/", nullptr, nullptr));
        EXPECT_EQ(_fetch_netrc_auth(url.get()), 0);
        EXPECT_EQ(std::string(url->user) + ':' + url->password, login);
    }
}

} // namespace
