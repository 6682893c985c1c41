// Single keys from the user's terminal, which doesn't show them.

#pragma once

#include <termios.h>

class TerminalKeys {
public:
    static constexpr char backspace = 8, enter = 10, escape = 27;

    // A library may run where nobody would ever type: only a process that has the terminal's attention may ask.
    static bool isUserThere();

    // The terminal's mode comes back when this goes.
    TerminalKeys();
    ~TerminalKeys();
    TerminalKeys(TerminalKeys const&) = delete;
    TerminalKeys& operator=(TerminalKeys const&) = delete;

    // Answers the next key; for the three above, terminals send several codes. It is Escape, too, when the terminal is
    // gone, at Ctrl+C and after a minute without a key.
    char next();

private:
    termios mode_;
    bool isSet_;
};
