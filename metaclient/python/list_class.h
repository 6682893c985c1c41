// Lists as scripts see them: those of the session, changed in place, with the manners of Python's own.
//
// Wherever Python code may run, as it can while a value is read or a result is made, that code may change the list. So
// values are read before the list is looked at, and results are made from a copy.

#pragma once

#include <boost/make_shared.hpp>
#include <boost/python.hpp>

#include <algorithm>
#include <string>
#include <vector>

namespace DaxelMeta {

template <class Element>
class ListMethods {
public:
    using List = std::vector<Element>;

    template <class ScriptClass>
    static void addTo(ScriptClass& scriptClass)
    {
        using boost::python::args;
        scriptClass.def("__len__", &List::size, args("self"))
            .def("__getitem__", item, args("self", "index"))
            .def("__setitem__", setItem, args("self", "index", "value"))
            .def("__delitem__", deleteItem, args("self", "index"))
            .def("__contains__", contains, args("self", "value"))
            .def("__iter__", iterate, args("self"), "Goes through the list as it is now.")
            .def("append", append, args("self", "value"))
            .def("extend", extend, args("self", "values"));
    }

private:
    using Object = boost::python::object;

    struct Slice {
        Py_ssize_t start, step, count;

        bool contains(Py_ssize_t index) const
        {
            Py_ssize_t const distance = (index - start) / step;
            return (index - start) % step == 0 && distance >= 0 && distance < count;
        }
    };

    [[noreturn]] static void raise(PyObject* type, char const* message)
    {
        PyErr_SetString(type, message);
        throw boost::python::error_already_set();
    }

    // The number is read first: the list may be shorter afterwards.
    static Py_ssize_t placeOf(Object const& index, List const& list)
    {
        Py_ssize_t place = PyNumber_AsSsize_t(index.ptr(), PyExc_IndexError);
        if (place == -1 && PyErr_Occurred())
            throw boost::python::error_already_set();
        if (place < 0)
            place += list.size();
        if (place < 0 || place >= std::ssize(list))
            raise(PyExc_IndexError, "list index out of range");
        return place;
    }

    static Slice sliceOf(Object const& index, List const& list)
    {
        Py_ssize_t start, stop, step;
        if (PySlice_Unpack(index.ptr(), &start, &stop, &step) != 0)
            throw boost::python::error_already_set();
        Py_ssize_t const count = PySlice_AdjustIndices(list.size(), &start, &stop, step);
        return {start, step, count};
    }

    // A record that a script has made is shared with it. Converted in the usual way, it would keep the script's object
    // alive, beyond the end of the interpreter.
    static Element elementOf(Object const& value)
    {
        boost::python::extract<Element&> const shared(value);
        return shared.check() ? shared() : boost::python::extract<Element>(value)();
    }

    static List elementsOf(Object const& values)
    {
        boost::python::list const sequence(values);
        List elements;
        for (boost::python::ssize_t i = 0; i < boost::python::len(sequence); ++i)
            elements.push_back(elementOf(sequence[i]));
        return elements;
    }

    static Object item(List const& list, Object const& index)
    {
        if (!PySlice_Check(index.ptr())) {
            Element const element = list[placeOf(index, list)];
            return Object(element);
        }
        Slice const slice = sliceOf(index, list);
        auto const part = boost::make_shared<List>();
        for (Py_ssize_t i = 0; i < slice.count; ++i)
            part->push_back(list[slice.start + i * slice.step]);
        return Object(part);
    }

    static void setItem(List& list, Object const& index, Object const& value)
    {
        if (!PySlice_Check(index.ptr())) {
            Element element = elementOf(value);
            list[placeOf(index, list)] = std::move(element);
            return;
        }
        List elements = elementsOf(value);
        Slice const slice = sliceOf(index, list);
        if (slice.step == 1) {
            auto const begin = list.begin() + slice.start;
            list.insert(list.erase(begin, begin + slice.count), elements.begin(), elements.end());
            return;
        }
        if (std::ssize(elements) != slice.count)
            raise(PyExc_ValueError, "attempt to assign a sequence of another size to an extended slice");
        for (Py_ssize_t i = 0; i < slice.count; ++i)
            list[slice.start + i * slice.step] = std::move(elements[i]);
    }

    static void deleteItem(List& list, Object const& index)
    {
        if (!PySlice_Check(index.ptr())) {
            Py_ssize_t const place = placeOf(index, list);
            list.erase(list.begin() + place);
            return;
        }
        Slice const slice = sliceOf(index, list);
        Py_ssize_t place = 0;
        std::erase_if(list, [&](Element const&) { return slice.contains(place++); });
    }

    static bool contains(List const& list, Object const& value)
    {
        boost::python::extract<Element> const element(value);
        return element.check() && std::ranges::find(list, element()) != list.end();
    }

    // As the list is now: scripts answer requests and add assets while they go through the session's lists.
    static Object iterate(List const& list)
    {
        List const elements = list;
        boost::python::list copy;
        for (Element const& element : elements)
            copy.append(element);
        return copy.attr("__iter__")();
    }

    static void append(List& list, Object const& value) { list.push_back(elementOf(value)); }

    static void extend(List& list, Object const& values)
    {
        List const elements = elementsOf(values);
        list.insert(list.end(), elements.begin(), elements.end());
    }
};

template <class Element>
void registerList(std::string const& name, std::string const& elements)
{
    using List = std::vector<Element>;
    boost::python::class_<List, boost::shared_ptr<List>> scriptClass(
        name.c_str(), ("A list of " + elements + ", used like Python's own.").c_str(),
        boost::python::init<>(boost::python::args("self")));
    ListMethods<Element>::addTo(scriptClass);
}

} // namespace DaxelMeta
