// Fetches documents over HTTP and FTP, without TLS. Streams are those of stdio and end with fclose.
// Settings and the last error belong to the process, so only one thread at a time may use these functions.
// Lengths and offsets have 32 bits, and all of them set means unknown.

#pragma once

#include <Brimcore/export.h>

#include <cstdint>
#include <cstdio>

struct fetch_url {
    char scheme[17];
    char user[257];
    char password[257];
    char host[257];
    // 0: the scheme's own.
    int port;
    // The path and all that follows it; never null.
    char* document;
    // Where to resume. After a transfer, where the server really began.
    std::uint32_t offset;
    std::uint32_t length;
};

struct fetch_url_stat {
    std::uint32_t size;
    // Seconds since 1970, 0 when unknown.
    std::uint32_t atime;
    std::uint32_t mtime;
};

inline constexpr std::uint32_t fetchUnknownSize = 0xFFFFFFFF;

// What fetchLastErrCode holds after a failure.
enum FetchError : int {
    fetchErrorNone = 0,
    fetchErrorAborted = 1,
    fetchErrorAuthentication = 2,
    fetchErrorServerDown = 3,
    fetchErrorExists = 4,
    fetchErrorFull = 5,
    fetchErrorInformation = 6,
    fetchErrorMemory = 7,
    fetchErrorMoved = 8,
    fetchErrorNetwork = 9,
    fetchErrorOK = 10,
    fetchErrorProtocol = 11,
    fetchErrorResolver = 12,
    fetchErrorServer = 13,
    fetchErrorTemporary = 14,
    fetchErrorTimeout = 15,
    fetchErrorUnavailable = 16,
    fetchErrorUnknown = 17,
    fetchErrorURL = 18,
};

extern "C" {

extern BRIMCORE_API int fetchLastErrCode;
extern BRIMCORE_API char fetchLastErrString[256];
// Seconds that a whole read or write may take; 0: no limit.
extern BRIMCORE_API int fetchTimeout;
// Whether calls that a signal interrupted go on.
extern BRIMCORE_API int fetchRestartCalls;
// Whether standard error gets a trace. It never shows passwords.
extern BRIMCORE_API int fetchDebug;

// Asked for a user and password when a server wants them; answers 0 once it has put them into the record. Archives that
// are saved on several threads may ask at the same time, for their time-stamps.
extern BRIMCORE_API int (*fetchAuthMethod)(fetch_url*);
// Get every FTP command, without the password, and every final reply.
extern BRIMCORE_API void (*_ftp_print_cmd)(char const*);
extern BRIMCORE_API void (*_ftp_print_resp)(char const*);
}

// Both answer null for what is no URL.
BRIMCORE_FUNCTION fetch_url* fetchParseURL(char const* text);
BRIMCORE_FUNCTION fetch_url* fetchMakeURL(char const* scheme, char const* host, int port, char const* document,
                                          char const* user, char const* password);
BRIMCORE_FUNCTION void fetchFreeURL(fetch_url* url);

// Flags are letters: d goes past the proxy, A tries only once, v tells on standard error what happens, p asks FTP
// servers for passive transfers, a appends to the file that is there.

// With a body it is posted, with header as a line of its own above it.
BRIMCORE_FUNCTION FILE* fetchGetHTTP(fetch_url* url, fetch_url_stat* stat, char const* flags, char const* header,
                                     std::uint32_t bodySize, void const* body);
BRIMCORE_FUNCTION FILE* fetchXGetHTTP(fetch_url* url, fetch_url_stat* stat, char const* flags, char const* header,
                                      std::uint32_t bodySize, void const* body);
BRIMCORE_FUNCTION int fetchStatHTTP(fetch_url* url, fetch_url_stat* stat, char const* flags);
BRIMCORE_FUNCTION FILE* fetchPutHTTP(fetch_url* url, char const* flags);
BRIMCORE_FUNCTION void* fetchListHTTP(fetch_url* url, char const* flags);

BRIMCORE_FUNCTION FILE* fetchXGetFTP(fetch_url* url, fetch_url_stat* stat, char const* flags);
BRIMCORE_FUNCTION FILE* fetchGetFTP(fetch_url* url, char const* flags);
BRIMCORE_FUNCTION FILE* fetchPutFTP(fetch_url* url, char const* flags);
BRIMCORE_FUNCTION int fetchStatFTP(fetch_url* url, fetch_url_stat* stat, char const* flags);
BRIMCORE_FUNCTION void* fetchListFTP(fetch_url* url, char const* flags);
