#include "zip/fetch/connection.h"

#include <cstdarg>
#include <cstring>
#include <mutex>
#include <netdb.h>

int fetchLastErrCode = 0;
char fetchLastErrString[256] = "";

fetch_error const _url_errlist[] = {
    {1, fetchErrorURL, "Malformed URL"},
    {2, fetchErrorURL, "Invalid URL scheme"},
    {3, fetchErrorURL, "Invalid server port"},
    {fetchAnyCode, fetchErrorUnknown, "Unknown parser error"},
};

fetch_error const _netdb_errlist[] = {
    {EAI_NODATA, fetchErrorResolver, "Host not found"},
    {EAI_AGAIN, fetchErrorTemporary, "Transient resolver failure"},
    {EAI_FAIL, fetchErrorResolver, "Non-recoverable resolver failure"},
    {EAI_NONAME, fetchErrorResolver, "No address record"},
    {fetchAnyCode, fetchErrorUnknown, "Unknown resolver error"},
};

fetch_error const _http_errlist[] = {
    {100, fetchErrorOK, "Continue"},
    {101, fetchErrorOK, "Switching Protocols"},
    {200, fetchErrorOK, "OK"},
    {201, fetchErrorOK, "Created"},
    {202, fetchErrorOK, "Accepted"},
    {203, fetchErrorInformation, "Non-Authoritative Information"},
    {204, fetchErrorOK, "No Content"},
    {205, fetchErrorOK, "Reset Content"},
    {206, fetchErrorOK, "Partial Content"},
    {300, fetchErrorMoved, "Multiple Choices"},
    {301, fetchErrorMoved, "Moved Permanently"},
    {302, fetchErrorMoved, "Moved Temporarily"},
    {303, fetchErrorMoved, "See Other"},
    {304, fetchErrorOK, "Not Modified"},
    {305, fetchErrorInformation, "Use Proxy"},
    {307, fetchErrorMoved, "Temporary Redirect"},
    {400, fetchErrorProtocol, "Bad Request"},
    {401, fetchErrorAuthentication, "Unauthorized"},
    {402, fetchErrorAuthentication, "Payment Required"},
    {403, fetchErrorAuthentication, "Forbidden"},
    {404, fetchErrorUnavailable, "Not Found"},
    {405, fetchErrorProtocol, "Method Not Allowed"},
    {406, fetchErrorProtocol, "Not Acceptable"},
    {407, fetchErrorAuthentication, "Proxy Authentication Required"},
    {408, fetchErrorTimeout, "Request Time-out"},
    {409, fetchErrorExists, "Conflict"},
    {410, fetchErrorUnavailable, "Gone"},
    {411, fetchErrorProtocol, "Length Required"},
    {412, fetchErrorServer, "Precondition Failed"},
    {413, fetchErrorProtocol, "Request Entity Too Large"},
    {414, fetchErrorProtocol, "Request-URI Too Large"},
    {415, fetchErrorProtocol, "Unsupported Media Type"},
    {416, fetchErrorUnavailable, "Requested Range Not Satisfiable"},
    {417, fetchErrorServer, "Expectation Failed"},
    {500, fetchErrorServer, "Internal Server Error"},
    {501, fetchErrorProtocol, "Not Implemented"},
    {502, fetchErrorServer, "Bad Gateway"},
    {503, fetchErrorTemporary, "Service Unavailable"},
    {504, fetchErrorTimeout, "Gateway Time-out"},
    {505, fetchErrorProtocol, "HTTP Version not supported"},
    {fetchProtocolError, fetchErrorProtocol, "Protocol error"},
    {fetchAnyCode, fetchErrorUnknown, "Unknown HTTP error"},
};

fetch_error const _ftp_errlist[] = {
    {110, fetchErrorOK, "Restart marker reply"},
    {120, fetchErrorTemporary, "Service ready in a few minutes"},
    {125, fetchErrorOK, "Data connection already open; transfer starting"},
    {150, fetchErrorOK, "File status okay; about to open data connection"},
    {200, fetchErrorOK, "Command okay"},
    {202, fetchErrorProtocol, "Command not implemented, superfluous at this site"},
    {211, fetchErrorInformation, "System status, or system help reply"},
    {212, fetchErrorInformation, "Directory status"},
    {213, fetchErrorInformation, "File status"},
    {214, fetchErrorInformation, "Help message"},
    {215, fetchErrorInformation, "Set system type"},
    {220, fetchErrorOK, "Service ready for new user"},
    {221, fetchErrorOK, "Service closing control connection"},
    {225, fetchErrorOK, "Data connection open; no transfer in progress"},
    {226, fetchErrorOK, "Requested file action successful"},
    {227, fetchErrorOK, "Entering Passive Mode"},
    {229, fetchErrorOK, "Entering Extended Passive Mode"},
    {230, fetchErrorOK, "User logged in, proceed"},
    {250, fetchErrorOK, "Requested file action okay, completed"},
    {257, fetchErrorOK, "File/directory created"},
    {331, fetchErrorAuthentication, "User name okay, need password"},
    {332, fetchErrorAuthentication, "Need account for login"},
    {350, fetchErrorOK, "Requested file action pending further information"},
    {421, fetchErrorServerDown, "Service not available, closing control connection"},
    {425, fetchErrorNetwork, "Can't open data connection"},
    {426, fetchErrorAborted, "Connection closed; transfer aborted"},
    {450, fetchErrorUnavailable, "File unavailable (e.g., file busy)"},
    {451, fetchErrorServer, "Requested action aborted: local error in processing"},
    {452, fetchErrorFull, "Insufficient storage space in system"},
    {500, fetchErrorProtocol, "Syntax error, command unrecognized"},
    {501, fetchErrorProtocol, "Syntax error in parameters or arguments"},
    {502, fetchErrorProtocol, "Command not implemented"},
    {503, fetchErrorProtocol, "Bad sequence of commands"},
    {504, fetchErrorProtocol, "Command not implemented for that parameter"},
    {530, fetchErrorAuthentication, "Not logged in"},
    {532, fetchErrorAuthentication, "Need account for storing files"},
    {535, fetchErrorProtocol, "Bug in MediaHawk Video Kernel FTP server"},
    {550, fetchErrorUnavailable, "File unavailable (e.g., file not found, no access)"},
    {551, fetchErrorProtocol, "Requested action aborted. Page type unknown"},
    {552, fetchErrorFull, "Exceeded storage allocation"},
    {553, fetchErrorExists, "File name not allowed"},
    {fetchProtocolError, fetchErrorProtocol, "Protocol error"},
    {fetchAnyCode, fetchErrorUnknown, "Unknown FTP error"},
};

namespace {

// Time-stamps are requested on several threads at once.
void setError(FetchError category, char const* text)
{
    static std::mutex mutex;
    std::lock_guard const lock(mutex);
    fetchLastErrCode = category;
    std::snprintf(fetchLastErrString, sizeof fetchLastErrString, "%s", text);
}

FetchError categoryOf(int systemError)
{
    switch (systemError) {
    case 0:
        return fetchErrorOK;
    case EPERM:
    case ENOENT:
    case EACCES:
    case EISDIR:
    case EROFS:
        return fetchErrorUnavailable;
    case ENOMEM:
        return fetchErrorMemory;
    case EBUSY:
    case EAGAIN:
        return fetchErrorTemporary;
    case EEXIST:
        return fetchErrorExists;
    case ENOSPC:
        return fetchErrorFull;
    case EADDRINUSE:
    case EADDRNOTAVAIL:
    case ENETDOWN:
    case ENETUNREACH:
    case ENETRESET:
    case EHOSTUNREACH:
        return fetchErrorNetwork;
    case ECONNABORTED:
    case ECONNRESET:
        return fetchErrorAborted;
    case ETIMEDOUT:
        return fetchErrorTimeout;
    case ECONNREFUSED:
    case EHOSTDOWN:
        return fetchErrorServerDown;
    }
    return fetchErrorUnknown;
}

} // namespace

void _fetch_seterr(fetch_error const* table, int code)
{
    while (table->code != code && table->code != fetchAnyCode)
        ++table;
    setError(table->category, table->text);
}

void _fetch_syserr()
{
    int const error = errno;
    setError(categoryOf(error), std::strerror(error));
    // A stream's caller looks at it, too.
    errno = error;
}

void _fetch_info(char const* format, ...)
{
    std::va_list arguments;
    va_start(arguments, format);
    std::vfprintf(stderr, format, arguments);
    va_end(arguments);
    std::fputc('\n', stderr);
}
