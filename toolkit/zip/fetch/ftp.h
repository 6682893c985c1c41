// FTP. The connection to the last server stays open for the next request.

#pragma once

#include "zip/fetch/connection.h"

// operation is RETR, STOR, APPE or STAT, which answers only ftpStatusMarker. Frees the proxy's record.
BRIMCORE_FUNCTION FILE* _ftp_request(fetch_url* url, char const* operation, fetch_url_stat* stat, fetch_url* proxy,
                                     char const* flags);
BRIMCORE_FUNCTION fetch_url* _ftp_get_proxy(char const* flags);
// Both answer the code of the reply, or -1.
BRIMCORE_FUNCTION int _ftp_cmd(fetch_conn* connection, char const* format, ...) __attribute__((format(printf, 2, 3)));
BRIMCORE_FUNCTION int _ftp_chkerr(fetch_conn* connection);

// Fills in who logs in, unless the URL tells. The environment's settings are for servers that the caller has named, and
// not for those to which another server leads.
void completeFtpLogin(fetch_url& url, bool mayUseSettings);

// Isn't a stream.
FILE* ftpStatusMarker();

// Takes a file from the folder that the control connection stands in, or puts it there.
FILE* openFtpTransfer(FetchConnection control, char const* operation, char const* file, std::uint32_t offset,
                      char const* flags);

// The last reply was not the one that a request needs.
inline void setFtpError(int reply)
{
    if (reply > 0)
        _fetch_seterr(_ftp_errlist, reply);
}
