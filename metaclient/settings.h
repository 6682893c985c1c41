// The client's settings and the session's token and keys: one of each in the process.
//
// Nothing here is locked: the host's interpreter runs one script at a time, and other scripts run only during requests.

#pragma once

#include <string>
#include <vector>

namespace DaxelMeta {

extern std::string certFile; // read when the first request of the process creates its transfer handle
extern std::string appVersion;
extern std::string platform;
extern int dmLogLevel;
extern std::vector<std::string> scopes;
extern bool ignore_email_auth;

extern std::string accessToken; // whoever changes it calls setAuthHeader
extern std::string prikey_der;  // the session is logged in while this is not empty
extern std::string pubkey_b64;

// In front of every key, signature and ciphertext that this client writes.
extern std::string const formatTag;

// Starts the client once in the process. Whatever needs it calls it, so hosts don't have to.
void init();

void setPrefix(std::string const& url);
void setCertFile(std::string const& path);
void setAppVersion(std::string const& version);
void setPlatform(std::string const& name);
void setLogLevel(int level);
void ignoreEmailAuth(bool ignore);
void setScopes(std::string const& list);
std::vector<std::string> getScopes();
std::string getVersion();

} // namespace DaxelMeta
