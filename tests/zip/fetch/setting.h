// A setting in the environment, for one test.

#pragma once

#include <cstdlib>
#include <string>

class Setting {
public:
    Setting(char const* name, std::string const& value) : name_(name) { ::setenv(name, value.c_str(), 1); }
    ~Setting() { ::unsetenv(name_); }

private:
    char const* name_;
};
