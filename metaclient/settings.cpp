/*
 * Holds the settings and session values of the process, with setters that store what the host
 * passes and an init that starts libcurl once.
 */
#include "settings.h"

#include "log.h"
#include "request.h"
#include "text_coding.h"

#include <curl/curl.h>

#include <utility>

namespace DaxelMeta {

std::string DCSR::defaultPrefix = SERVICE_PREFIX;
std::string DCSR::globalAuthHeader;

std::string certFile;
std::string appVersion;
std::string platform;
int dmLogLevel = 4;
std::vector<std::string> scopes;
bool ignore_email_auth = false;

std::string accessToken;
std::string prikey_der;
std::string pubkey_b64;

// isSurelyTheUsers looks for this and a dash at the start of a signature, so under another tag the
// signatures made until then no longer pass.
std::string const formatTag = "V2";

void init()
{
    static bool didInit = false;
    // exchange sets the flag and returns its old value, so only the first call gets past here.
    if (std::exchange(didInit, true))
        return;
    logLine(4, "DaxelMeta Initializing");
    curl_global_init(CURL_GLOBAL_ALL);
    logLine(4, "DaxelMeta initialized");
}

void setPrefix(std::string const& url)
{
    DCSR::defaultPrefix = url;
}

void setCertFile(std::string const& path)
{
    certFile = path;
}

void setAppVersion(std::string const& version)
{
    appVersion = version;
}

void setPlatform(std::string const& name)
{
    platform = name;
}

void setLogLevel(int level)
{
    dmLogLevel = level;
}

void ignoreEmailAuth(bool ignore)
{
    ignore_email_auth = ignore;
}

void setScopes(std::string const& list)
{
    splitScopes(list, scopes);
}

std::vector<std::string> getScopes()
{
    return scopes;
}

std::string getVersion()
{
    return "daxelmeta " CLIENT_VERSION;
}

} // namespace DaxelMeta
