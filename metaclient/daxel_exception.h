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

    std::string category;
    int curlCode = 0;
    int httpCode = 0;
    std::string message;
    std::string request;
    std::string response;
    std::string url; // where to get the new version, when the service demands one
};

} // namespace DaxelMeta
