/*
 * Answers the toolkit when it needs a password or certificates for an entry. What was set
 * beforehand is offered first, and the terminal is the last resort, used only if a user is there.
 * Typed text passes from getPassword() through askUser() to the toolkit. A password typed for
 * encryption is also kept for later questions; one typed for decryption isn't.
 */
#include "container/console_password_listener.h"

#include "container/terminal_keys.h"

#include <Brimcore/foundation/item_stat.h>
#include <Brimcore/foundation/text_conversion.h>

#include <cstdio>
#include <cstring>
#include <string.h>

namespace {

// Attempts count from 0, so 0 to 3 can be answered and 4 is declined.
constexpr unsigned int maxAttempts = 4;

} // namespace

unsigned int ConsolePwdListener::onNeedPassword(ZuArchiveRootFolder*, ZuStat const& item, unsigned int reason,
                                                unsigned int wanted, unsigned int attempt, ZuBuffer& password,
                                                ZuPtr<ZuCertificateStore>* store)
{
    if (attempt >= maxAttempts)
        return none;
    if (reason & forDecryption) {
        // The stored password is offered once. Later attempts mean that it didn't open the entry,
        // and offering it again would just use them up.
        if (attempt == 0 && password_.size() != 0) {
            password = password_;
            return given;
        }
    } else if (reason & forEncryption) {
        // Both may be given in one answer, and either is enough to skip the question.
        bool const givesPassword = (wanted & wantsPassword) && password_.size() != 0;
        bool const givesStore = (wanted & wantsStore) && store && recipients_;
        if (givesPassword)
            password = password_;
        if (givesStore)
            *store = recipients_;
        if (givesPassword || givesStore)
            return given;
    }
    // Certificates can't be typed, so a request for those alone ends here.
    if (!(wanted & wantsPassword) || !TerminalKeys::isUserThere())
        return none;
    unsigned int const answer = askUser(item, attempt, password);
    if (answer == given && (reason & forEncryption))
        password_ = password;
    return answer;
}

unsigned int ConsolePwdListener::askUser(ZuStat const& item, unsigned int attempt, ZuBuffer& password)
{
    constexpr unsigned int maxLength = 1024;
    if (attempt == 0)
        std::printf("Need password for %s\nPassword: ", nativeFromWide(item.getName().view()).c_str());
    else
        std::printf("Retry[%u]: ", attempt);
    char text[maxLength + 1] = {};
    unsigned int answer = none;
    // An empty line counts as no answer, just like cancelling.
    if (getPassword(text, sizeof text) && *text) {
        password.assign(text, static_cast<unsigned int>(std::strlen(text)));
        answer = given;
    }
    // Also needed after cancelling, because getPassword() leaves what was typed so far in the
    // buffer.
    explicit_bzero(text, sizeof text);
    std::putchar('\n');
    std::fflush(stdout);
    return answer;
}

void ConsolePwdListener::setPassword(char const* password)
{
    // Null and empty text both end as length 0, which onNeedPassword() takes for no password.
    bool const isGiven = password && *password;
    password_.assign(isGiven ? password : nullptr, isGiven ? static_cast<unsigned int>(std::strlen(password)) : 0);
}

// The size must be at least 1, for the closing zero.
bool ConsolePwdListener::getPassword(char* buffer, unsigned int size)
{
    TerminalKeys keys;
    unsigned int length = 0;
    for (;;) {
        // The prompt and the stars end without a line break, so a buffered stdout could hold them
        // back while the user types.
        std::fflush(stdout);
        char const key = keys.next();
        switch (key) {
        case TerminalKeys::escape:
            return false;
        case TerminalKeys::backspace:
            if (length > 0) {
                buffer[--length] = 0;
                // Steps back, covers the star with a blank and steps back again.
                std::fputs("\b \b", stdout);
            }
            break;
        case TerminalKeys::enter:
        // A zero instead of a key ends the input as Enter does, keeping what was typed.
        case 0:
            buffer[length] = 0;
            return true;
        default:
            // The buffer is full, and this key ends the input without being stored: with a size of
            // 4, the fourth character does so.
            if (length + 1 == size) {
                buffer[length] = 0;
                return true;
            }
            buffer[length++] = key;
            std::putchar('*');
        }
    }
}
