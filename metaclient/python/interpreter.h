// Other threads of the interpreter run while the service is asked. What of the module's data they may use meanwhile is
// settled here: records and lists, yes, but no function that works on the session as a whole.

#pragma once

#include <utility>

namespace DaxelMeta {

// Lets requests run without the interpreter's lock, and end when a signal handler raises.
void shareInterpreterDuringRequests();

// Held while a function works on the session. Waits for another thread's; a signal handler that calls one during a
// request of its own thread would wait for ever, and gets an exception.
class SessionLock {
public:
    SessionLock();
    ~SessionLock();
    SessionLock(SessionLock const&) = delete;
    SessionLock& operator=(SessionLock const&) = delete;
};

template <auto function>
struct Exclusive;

template <class Result, class... Arguments, Result (*function)(Arguments...)>
struct Exclusive<function> {
    static Result call(Arguments... arguments)
    {
        SessionLock const lock;
        return function(std::forward<Arguments>(arguments)...);
    }
};

template <class Class, class Result, class... Arguments, Result (Class::*method)(Arguments...)>
struct Exclusive<method> {
    template <class Object>
    static Result callOn(Object& object, Arguments... arguments)
    {
        SessionLock const lock;
        return (object.*method)(std::forward<Arguments>(arguments)...);
    }
};

// The function as scripts are to call it, and the method of an object of the given class.
template <auto function>
constexpr auto exclusive = Exclusive<function>::call;

template <class Object, auto method>
constexpr auto exclusiveOn = Exclusive<method>::template callOn<Object>;

} // namespace DaxelMeta
