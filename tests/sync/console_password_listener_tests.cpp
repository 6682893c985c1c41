/*
 * Calls a password listener directly with a password set beforehand, and also runs it in a forked
 * child on a pseudo terminal, where keys are typed for it. The direct tests compare the answer and
 * the buffer that the callback fills. The child has no password set, so its listener has to ask,
 * and it prints answer, password and echo state behind the prompt. That puts all that is to be
 * checked into one text, the screen.
 */
#include "container/console_password_listener.h"

#include <Brimcore/foundation/item_stat.h>

#include <gmock/gmock.h>

#include <pty.h>
#include <sys/wait.h>
#include <termios.h>
#include <unistd.h>

namespace {

constexpr unsigned int aes256 = 0x66100000, wantsPassword = aes256 | 1, wantsStore = aes256 | 2;
constexpr unsigned int toDecrypt = 1, toEncrypt = 2;

std::string textOf(ZuBuffer const& buffer)
{
    return {reinterpret_cast<char const*>(buffer.bytes()), buffer.size()};
}

TEST(ConsolePasswordListener, GivesThePasswordThatWasSet)
{
    ZuPtr<ConsolePwdListener> const listener = ConsolePwdListener::create();
    listener->setPassword("abc");
    ZuStat const item(L"a.txt", ZuStatField::name);
    struct {
        char const* what;
        unsigned int reason, wanted, attempt, answer;
    } const cases[] = {
        {"first attempt to read", toDecrypt, wantsPassword, 0, ZuPasswordListener::given},
        {"fifth attempt", toDecrypt, wantsPassword, 4, ZuPasswordListener::none},
        {"an encrypted directory", 0x11, wantsPassword, 0, ZuPasswordListener::given},
        {"writing", toEncrypt, wantsPassword, 0, ZuPasswordListener::given},
        {"only certificates will do", toEncrypt, wantsStore, 0, ZuPasswordListener::none},
    };
    for (auto const& row : cases) {
        ZuBuffer password;
        EXPECT_EQ(listener->onNeedPassword(nullptr, item, row.reason, row.wanted, row.attempt, password, nullptr),
                  row.answer)
            << row.what;
        EXPECT_EQ(textOf(password), row.answer == ZuPasswordListener::given ? "abc" : "") << row.what;
    }
}

TEST(ConsolePasswordListener, ForgetsThePassword)
{
    ZuPtr<ConsolePwdListener> const listener = ConsolePwdListener::create();
    // The password is set anew in each round, so both kinds of nothing meet a listener that has
    // something to forget. The cast is needed because a literal and a bare nullptr give the list
    // no common type.
    for (char const* const nothing : {"", static_cast<char const*>(nullptr)}) {
        listener->setPassword("abc");
        listener->setPassword(nothing);
        ZuBuffer password;
        EXPECT_EQ(listener->onNeedPassword(nullptr, ZuStat(L"a.txt", ZuStatField::name), toEncrypt, wantsStore, 0,
                                           password, nullptr),
                  ZuPasswordListener::none);
        EXPECT_EQ(password.size(), 0u);
    }
}

// Runs the listener on a terminal of its own, where a user types keys once they are asked for. Answers what stood on
// the screen, with the password in brackets.
std::string onTerminal(unsigned int attempt, std::string const& keys)
{
    int terminal = -1;
    // The child gets the new terminal as its standard input and output, the parent the other end
    // of it in terminal.
    pid_t const child = ::forkpty(&terminal, nullptr, nullptr, nullptr);
    if (child == 0) {
        ZuBuffer password;
        unsigned int const answer = ConsolePwdListener::create()->onNeedPassword(
            nullptr, ZuStat(L"a.txt", ZuStatField::name), toDecrypt, wantsPassword, attempt, password, nullptr);
        termios mode;
        ::tcgetattr(STDIN_FILENO, &mode);
        // The mode is read back after the listener has returned. If echo was left off, the extra
        // words make every comparison of the screen fail.
        std::printf("%u[%s]%s", answer, textOf(password).c_str(), (mode.c_lflag & ECHO) ? "" : " still silent");
        // _exit doesn't flush what printf has buffered, so without this line the result would
        // never reach the parent.
        std::fflush(stdout);
        ::_exit(0);
    }
    std::string screen;
    char piece[256];
    // On Linux the read fails once the child has closed its side, so a negative size is the usual
    // end here.
    for (bool isTyped = false; ssize_t const size = ::read(terminal, piece, sizeof piece);) {
        if (size < 0)
            break;
        screen.append(piece, size);
        // The prompt can arrive in pieces, so the whole screen is tested and not the last piece.
        // Keys go out once, and not before the prompt is there.
        if (!isTyped && screen.ends_with(": "))
            isTyped = ::write(terminal, keys.data(), keys.size()) > 0;
    }
    ::close(terminal);
    ::waitpid(child, nullptr, 0);
    return screen;
}

TEST(ConsolePasswordListener, AsksTheUser)
{
    // Delete on an empty line does nothing, x and a show two stars, delete takes one back and b
    // adds one, which leaves xb. The literal is split because \x7fb would be read as a single
    // escape.
    EXPECT_EQ(onTerminal(0, "\x7fxa\x7f"
                            "b\r"),
              "Need password for a.txt\r\nPassword: **\b \b*\r\n0[xb]");
    EXPECT_EQ(onTerminal(1, "x\n"), "Retry[1]: *\r\n0[x]");
    // Escape and Ctrl+C drop what was typed: the star stays on the screen, but the brackets are
    // empty. Ctrl+C arrives as a character and doesn't end the child, or no answer would be
    // printed.
    EXPECT_EQ(onTerminal(1, "x\x1b"), "Retry[1]: *\r\n3[]");
    EXPECT_EQ(onTerminal(1, "x\x03"), "Retry[1]: *\r\n3[]");
    EXPECT_EQ(onTerminal(1, "\r"), "Retry[1]: \r\n3[]");
    std::string const longest(1024, 'x');
    // No Enter is typed, so the listener has to finish by itself at its limit of 1024 characters,
    // without the y.
    EXPECT_THAT(onTerminal(1, longest + "y"), testing::EndsWith("0[" + longest + "]"));
}

} // namespace
