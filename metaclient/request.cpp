#include "request.h"

#include "json.h"
#include "log.h"
#include "session/session.h"
#include "settings.h"

#include <curl/curl.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <strings.h>
#include <sys/socket.h>
#include <unistd.h>

#include <array>
#include <map>
#include <memory>
#include <new>

namespace DaxelMeta {

TransferObserver* transferObserver = nullptr;

namespace {

std::string _lastRequest;
std::string _lastResponse;
int _lastHTTPCode = 0;
std::string _lastAuthHeader;

// A list of a hundred thousand keys. Parsed, it takes several times as much.
constexpr std::size_t largestAnswer = 128 << 20;

std::size_t appendToAnswer(char const* data, std::size_t size, std::size_t count, std::string* answer) noexcept
{
    if (answer->size() > largestAnswer)
        return 0; // libcurl reports it as a failed write
    try {
        answer->append(data, size * count);
        return size * count;
    } catch (std::bad_alloc const&) {
        return 0;
    }
}

// Keepalive asks only while nothing is under way. A request that was sent to a peer that is gone, as after a change of
// networks, would be repeated for a quarter of an hour.
int limitWaitForReceipt(void*, curl_socket_t socket, curlsocktype)
{
    unsigned int const milliseconds = 120'000;
    ::setsockopt(socket, IPPROTO_TCP, TCP_USER_TIMEOUT, &milliseconds, sizeof milliseconds);
    return CURL_SOCKOPT_OK;
}

// Keeps the connection open between requests, and lasts as long as the process: at its end the libraries behind it may
// be gone before static objects are.
//
// A forked child gets one of its own and never touches its parent's again. Even to clean that up would end the parent's
// TLS session.
CURL* sharedHandle()
{
    static auto& handles = *new std::map<pid_t, CURL*>;
    CURL*& handle = handles[getpid()];
    if (!handle)
        handle = curl_easy_init();
    static std::string const caFile = certFile;
    // libcurl quietly repeats a request whose connection the service had closed. It counts that over the whole life of
    // the handle, though, and fails each sixth time.
    curl_easy_reset(handle);
    curl_easy_setopt(handle, CURLOPT_WRITEFUNCTION, appendToAnswer);
    // A peer that is gone without a word is noticed after some two minutes.
    curl_easy_setopt(handle, CURLOPT_TCP_KEEPALIVE, 1L);
    curl_easy_setopt(handle, CURLOPT_TCP_KEEPINTVL, 10L);
    curl_easy_setopt(handle, CURLOPT_SOCKOPTFUNCTION, limitWaitForReceipt);
    // An interrupted request doesn't wait for a name server that is gone.
    curl_easy_setopt(handle, CURLOPT_QUICK_EXIT, 1L);
    if (!caFile.empty()) {
        curl_easy_setopt(handle, CURLOPT_CAINFO, caFile.c_str());
        curl_easy_setopt(handle, CURLOPT_CAPATH, nullptr); // else the system's certificates count as well
    }
    return handle;
}

CURLcode performObserved(CURL* handle)
{
    if (!transferObserver)
        return curl_easy_perform(handle);
    curl_easy_setopt(handle, CURLOPT_NOPROGRESS, 0L);
    curl_easy_setopt(
        handle, CURLOPT_XFERINFOFUNCTION,
        +[](void*, curl_off_t, curl_off_t, curl_off_t, curl_off_t) { return int(transferObserver->isInterrupted()); });
    transferObserver->begin();
    CURLcode const result = curl_easy_perform(handle);
    transferObserver->end();
    return result;
}

// SIDs lie wherever the service says, but never where the token and the SID could be read on the way.
char const* allowedProtocols()
{
    return strncasecmp(DCSR::defaultPrefix.c_str(), "http:", 5) == 0 ? "http,https" : "https";
}

// Errors are reported with whatever text they come with.
std::string textIfAny(Json::Value const& answer, char const* name)
{
    Json::Value const& text = member(answer, name);
    return text.isString() ? text.asString() : std::string();
}

std::string beginningOf(std::string const& text)
{
    constexpr std::size_t limit = 50;
    return text.size() > limit ? text.substr(0, limit) + "(...)" : text;
}

// What a request may do once only is withheld from its repetition.
class Withheld {
public:
    explicit Withheld(bool& permission) : permission_(permission) { permission_ = false; }
    ~Withheld() { permission_ = true; }
    Withheld(Withheld const&) = delete;
    Withheld& operator=(Withheld const&) = delete;

private:
    bool& permission_;
};

} // namespace

DCSR::DCSR()
{
    doInit();
    prefix = defaultPrefix;
    authHeader = globalAuthHeader;
}

void DCSR::doInit()
{
    init();
}

std::string DCSR::get(std::string const& path)
{
    return transact("GET", path, nullptr);
}

std::string DCSR::post(std::string const& path, std::string const& body)
{
    return transact("POST", path, &body);
}

std::string DCSR::put(std::string const& path, std::string const& body)
{
    return transact("PUT", path, &body);
}

std::string DCSR::del(std::string const& path)
{
    return transact("DELETE", path, nullptr);
}

std::string DCSR::transact(std::string const& method, std::string const& path, std::string const* body)
{
    conflict.reset();
    return performOp(method, prefix + path, body);
}

std::string DCSR::performOp(std::string const& method, std::string const& url, std::string const* body)
{
    DaxelException error("Communication Error", "");
    std::string const response = transfer(method, url, body, error);
    auto const failure = [&error](char const* category, std::string const& detail) {
        error.set(category, detail);
        return error;
    };

    if (httpCode == 401 && handleChallenges)
        return reissue(method, url, body);
    _lastResponse = response;
    if (response.empty()) {
        logLine(1, "HTTP Response is completely blank!");
        throw failure("Server Protocol Violation", "HTTP Response is completely blank");
    }
    if ((response[0] != '{' && response[0] != '[') || !parse(response, answer_)) {
        logLine(1, "BAD HTTP Response text: %s", beginningOf(maskSecrets(response)).c_str());
        error.response = response;
        throw failure("Server Protocol Violation", "HTTP Response is malformed");
    }
    if (httpCode >= 200 && httpCode <= 299)
        return response;

    std::string const reason = textIfAny(answer_, "reason");
    error.response = response;
    if (httpCode == 409 && reason == "Revision" && mayReread_) {
        // The record as the service has it by now is the answer.
        conflict = failure("HTTP Error", textIfAny(answer_, "Message"));
        Withheld const permission(mayReread_);
        return performOp("GET", url, nullptr);
    }
    if (httpCode == 403 && reason == "Upgrade") {
        error.url = textIfAny(answer_, "url");
        throw failure("Forced Upgrade", textIfAny(answer_, "Message"));
    }
    throw failure("HTTP Error", textIfAny(answer_, "Message"));
}

// One exchange. The error gets what is known of it, to be thrown for the answer as well.
std::string DCSR::transfer(std::string const& method, std::string const& url, std::string const* body,
                           DaxelException& error)
{
    logLine(4, "HTTP %s %s", method.c_str(), url.c_str());
    CURL* const handle = sharedHandle();
    std::string response;
    std::array<char, CURL_ERROR_SIZE> errorText = {};
    std::unique_ptr<curl_slist, decltype(&curl_slist_free_all)> headers(nullptr, curl_slist_free_all);
    auto const addHeader = [&headers](char const* line) { headers.reset(curl_slist_append(headers.release(), line)); };

    _lastAuthHeader = authHeader;
    if (!authHeader.empty()) {
        addHeader(authHeader.c_str());
        logLine(5, "sending auth header: %s", authHeader.c_str());
    }
    _lastRequest = method + " " + url + "\n";
    if (body) {
        addHeader("Content-Type: application/json");
        logLine(5, "sending data: %s", body->c_str());
        _lastRequest += *body + "\n";
        // In memory, so that it can be sent again when the service has closed the connection meanwhile.
        curl_easy_setopt(handle, CURLOPT_POSTFIELDS, body->data());
        curl_easy_setopt(handle, CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(body->size()));
    } else {
        curl_easy_setopt(handle, CURLOPT_HTTPGET, 1L);
    }
    error.request = _lastRequest;
    curl_easy_setopt(handle, CURLOPT_CUSTOMREQUEST, method.c_str());
    curl_easy_setopt(handle, CURLOPT_URL, url.c_str());
    curl_easy_setopt(handle, CURLOPT_PROTOCOLS_STR, allowedProtocols());
    curl_easy_setopt(handle, CURLOPT_HTTPHEADER, headers.get());
    curl_easy_setopt(handle, CURLOPT_WRITEDATA, &response);
    curl_easy_setopt(handle, CURLOPT_ERRORBUFFER, errorText.data());
    CURLcode const result = performObserved(handle);
    if (result == CURLE_ABORTED_BY_CALLBACK)
        throw Interruption();

    double seconds = 0;
    curl_easy_getinfo(handle, CURLINFO_TOTAL_TIME, &seconds);
    logLine(4, "%s: %.3f seconds", "HTTP Response Time", seconds);
    long status = 0;
    curl_easy_getinfo(handle, CURLINFO_RESPONSE_CODE, &status);
    httpCode = error.httpCode = static_cast<int>(status);
    error.curlCode = result;
    if (result != CURLE_OK) {
        error.set("Communication Error", result == CURLE_WRITE_ERROR ? "The answer is too large"
                                         : errorText[0]              ? errorText.data()
                                                                     : curl_easy_strerror(result));
        logNetworkProblem(error.category + ": " + error.message);
        throw error;
    }

    _lastHTTPCode = httpCode;
    netErrorCounter = 0;
    logLine(4, "HTTP Response code: %d", httpCode);
    logLine(5, "HTTP Response: %s", response.c_str());
    return response;
}

// The token has run out, as it does every now and then.
std::string DCSR::reissue(std::string const& method, std::string const& url, std::string const* body)
{
    logLine(4, "Getting a new access token");
    DCSR logIn;
    if (!prefix.empty()) // as it is for a SID
        logIn.prefix = prefix;
    logIn.getAccessToken(myPID->id, myPID->email);
    authHeader = globalAuthHeader;
    logLine(4, "Got token - reissuing %s %s", method.c_str(), url.c_str());
    Withheld const permission(handleChallenges);
    return performOp(method, url, body);
}

DaxelException oddAnswer(std::string const& message)
{
    DaxelException error("Server Protocol Violation", message);
    error.httpCode = _lastHTTPCode;
    error.request = _lastRequest;
    error.response = _lastResponse;
    return error;
}

std::string lastRequest()
{
    return _lastRequest;
}

std::string lastResponse()
{
    return _lastResponse;
}

int lastHTTPCode()
{
    return _lastHTTPCode;
}

std::string lastAuthHeader()
{
    return _lastAuthHeader;
}

} // namespace DaxelMeta
