#pragma once

#include <exception>
#include <string>

namespace DaxelMeta {

// The one error type. Scripts tell failures apart by category and look at the exchange that went wrong.
class DaxelException : public std::exception {
public:
    DaxelException() = default;
    DaxelException(std::string category, std::string message)
        : category(std::move(category)), message(std::move(message))
    {
    }

    void set(std::string const& newCategory, std::string const& detail)
    {
        category = newCategory;
        message = newCategory + ": " + detail;
    }

    char const* what() const noexcept override { return message.c_str(); }

    // The service has judged what it was sent: the same will fail again, while something else may pass.
    bool isRefusal() const
    {
        return category == "HTTP Error" && httpCode >= 400 && httpCode < 500 && httpCode != 401 && httpCode != 429;
    }

    std::string category;
    int curlCode = 0;
    int httpCode = 0;
    std::string message;
    std::string request;
    std::string response;
    std::string url; // where to get the new version, when the service demands one
};

} // namespace DaxelMeta
