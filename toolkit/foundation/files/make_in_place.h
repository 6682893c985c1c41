// Makes what can only be made under a free name, a link or a special file, in the place of what is there.

#pragma once

#include <Brimcore/foundation/replace_file.h>

#include <cerrno>
#include <string>
#include <unistd.h>

// What stands there stays until the new one exists. Make gets another name for it and answers as a call to the system;
// replace gives what has this name the old one. False with errno set.
template <class Make, class Replace>
bool makeInPlaceOf(std::string const& old, Make const& make, Replace const& replace)
{
    std::error_code error;
    std::string const beside = createBeside(old, error, 0600).native();
    if (error) {
        errno = error.value();
        return false;
    }
    // The new file only served to find a free name.
    ::unlink(beside.c_str());
    if (make(beside.c_str()) != 0)
        return false;
    if (replace(beside.c_str()))
        return true;
    int const failure = errno;
    ::unlink(beside.c_str());
    errno = failure;
    return false;
}
