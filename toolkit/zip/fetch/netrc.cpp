// The user's passwords for FTP servers, in a file of words: "machine", a host, and pairs behind it.

#include "zip/fetch/connection.h"

#include <algorithm>
#include <cstring>
#include <fstream>
#include <optional>
#include <pwd.h>
#include <unistd.h>

namespace {

constexpr std::size_t longestPath = 1023;
constexpr std::size_t longestValue = 256;

std::optional<std::string> netrcPath()
{
    if (std::string const path = fetchSetting("NETRC"); !path.empty()) {
        if (path.size() <= longestPath)
            return path;
        _fetch_info("$NETRC specifies a file name longer than PATH_MAX");
        return {};
    }
    std::string home = fetchSetting("HOME");
    if (home.empty()) {
        passwd entry, *found = nullptr;
        char buffer[4096];
        if (::getpwuid_r(::getuid(), &entry, buffer, sizeof buffer, &found) != 0 || !found)
            return {};
        home = found->pw_dir;
    }
    std::string const path = home + "/.netrc";
    return path.size() <= longestPath ? std::optional(path) : std::nullopt;
}

bool isSetting(std::string_view word)
{
    return word == "login" || word == "password" || word == "account";
}

bool findEntry(std::istream& file, char const* host)
{
    for (std::string word; file >> word;) {
        if (word == "default") {
            if (fetchDebug)
                _fetch_info("Using default .netrc settings");
            return true;
        }
        // A value may read like a keyword. What follows it would go to a server that it isn't for.
        if (isSetting(word)) {
            file >> word;
        } else if (word == "machine" && file >> word && isSameText(word.c_str(), host)) {
            if (fetchDebug)
                _fetch_info("Using .netrc settings for %s", host);
            return true;
        }
    }
    return false;
}

void takeValue(std::string const& value, char* field, char const* what)
{
    if (value.size() > longestValue) {
        _fetch_info("%s in .netrc is too long", what);
        *field = 0;
    } else {
        *std::ranges::copy(value, field).out = 0;
    }
}

int takeLogin(std::istream& file, fetch_url& url)
{
    for (std::string word, value; file >> word;) {
        if (!isSetting(word))
            return 0;
        if (!(file >> value))
            return -1;
        if (word == "login")
            takeValue(value, url.user, "login name");
        else if (word == "password")
            takeValue(value, url.password, "password");
        ::explicit_bzero(value.data(), value.size());
    }
    return 0;
}

} // namespace

int _fetch_netrc_auth(fetch_url* url)
{
    return fetchGuarded(
        [&] {
            std::optional<std::string> const path = netrcPath();
            if (!path)
                return -1;
            std::ifstream file(*path);
            return file && findEntry(file, url->host) ? takeLogin(file, *url) : -1;
        },
        -1);
}
