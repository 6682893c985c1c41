#include "container/terminal_keys.h"

#include <cerrno>
#include <poll.h>
#include <unistd.h>

bool TerminalKeys::isUserThere()
{
    return isatty(STDIN_FILENO) && isatty(STDOUT_FILENO) && tcgetpgrp(STDIN_FILENO) == getpgrp();
}

TerminalKeys::TerminalKeys() : isSet_(tcgetattr(STDIN_FILENO, &mode_) == 0)
{
    if (!isSet_)
        return;
    termios keys = mode_;
    // Without signals, as one would leave the terminal in this mode.
    keys.c_lflag &= ~static_cast<tcflag_t>(ICANON | ECHO | ISIG);
    keys.c_cc[VMIN] = 1;
    keys.c_cc[VTIME] = 0;
    tcsetattr(STDIN_FILENO, TCSAFLUSH, &keys);
}

TerminalKeys::~TerminalKeys()
{
    if (isSet_)
        tcsetattr(STDIN_FILENO, TCSAFLUSH, &mode_);
}

char TerminalKeys::next()
{
    constexpr int minute = 60'000;
    constexpr char interrupt = 3, carriageReturn = 13, deleteKey = 127;
    pollfd input{STDIN_FILENO, POLLIN, 0};
    int ready;
    do
        ready = poll(&input, 1, minute);
    while (ready < 0 && errno == EINTR); // the window's size has changed, perhaps
    char key = 0;
    if (ready <= 0 || read(STDIN_FILENO, &key, 1) != 1 || key == interrupt)
        return escape;
    return key == carriageReturn ? enter : key == deleteKey ? backspace : key;
}
