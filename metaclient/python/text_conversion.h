// Texts of the client are bytes. Scripts get most of them as str, which has to be UTF-8; these two return policies are
// for the others.

#pragma once

#include <boost/python/return_value_policy.hpp>

#include <string>

namespace DaxelMeta {

inline PyObject* toBytes(std::string const& text)
{
    return PyBytes_FromStringAndSize(text.data(), text.size());
}

// For what a foreign service or a wrong password may have filled with anything: no byte is lost, and none raises.
inline PyObject* toLenientText(std::string const& text)
{
    return PyUnicode_DecodeUTF8(text.data(), text.size(), "surrogateescape");
}

template <PyObject* (*convert)(std::string const&), PyTypeObject& pythonType>
struct TextConverter {
    template <class>
    struct apply {
        struct type {
            static bool convertible() { return true; }
            PyObject* operator()(std::string const& text) const { return convert(text); }
            static PyTypeObject const* get_pytype() { return &pythonType; }
        };
    };
};

using ReturnBytes = boost::python::return_value_policy<TextConverter<toBytes, PyBytes_Type>>;
using ReturnLenientText = boost::python::return_value_policy<TextConverter<toLenientText, PyUnicode_Type>>;

} // namespace DaxelMeta
