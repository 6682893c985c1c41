#include "python/exception_class.h"

#include "daxel_exception.h"
#include "python/text_conversion.h"

#include <boost/python.hpp>

namespace DaxelMeta {

namespace {

namespace python = boost::python;

// Python raises only what derives from its own exceptions, so this is no Boost.Python class. The module keeps it; a
// Boost.Python object here would let go of it after the interpreter has ended.
PyObject* exceptionClass = nullptr;

constexpr char const* exceptionText =
    R"(What the module raises.

category  "Password Error", "Not Found Error", "Communication Error" (no answer), "HTTP Error" (a refusal), "Server
          Protocol Violation" (an answer that makes no sense), "Upgrade Error" and "Forced Upgrade" (this client is too
          old), "Client Error" or "Internal Error"
message   the reason in words
httpCode  status of the answer, or 0
curlCode  libcurl's number for what went wrong on the way, or 0
request   method, address and body of the request
response  body of the answer
url       where to get a new version, if one is demanded)";

void translate(DaxelException const& error)
{
    auto const text = [](std::string const& bytes) { return python::object(python::handle<>(toLenientText(bytes))); };
    // Tracebacks print an exception's arguments, and the request may hold the access token.
    python::object raised = python::object(python::borrowed(exceptionClass))(text(error.message));
    raised.attr("category") = text(error.category);
    raised.attr("curlCode") = error.curlCode;
    raised.attr("httpCode") = error.httpCode;
    raised.attr("message") = text(error.message);
    raised.attr("request") = text(error.request);
    raised.attr("response") = text(error.response);
    raised.attr("url") = text(error.url);
    PyErr_SetObject(exceptionClass, raised.ptr());
}

} // namespace

void registerExceptionClass()
{
    python::dict defaults;
    for (char const* text : {"category", "message", "request", "response", "url"})
        defaults[text] = "";
    for (char const* code : {"curlCode", "httpCode"})
        defaults[code] = 0;
    exceptionClass =
        PyErr_NewExceptionWithDoc("daxelmeta.DaxelException", exceptionText, PyExc_Exception, defaults.ptr());
    if (!exceptionClass)
        python::throw_error_already_set();
    python::scope().attr("DaxelException") = python::object(python::borrowed(exceptionClass));
    python::register_exception_translator<DaxelException>(translate);
}

} // namespace DaxelMeta
