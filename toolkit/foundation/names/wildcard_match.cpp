#include <Brimcore/foundation/file_names.h>

#include <Brimcore/foundation/exception.h>

namespace {

// What follows the last "*" is tried at one place of the name after the other. The first place that fits what stands
// between two "*" is as good as any later one, so an earlier "*" never has to be tried again.
class StarRetry {
public:
    void start(wchar_t const* name, wchar_t const* pattern)
    {
        name_ = name;
        pattern_ = pattern;
    }

    // False when there was no "*", or the name has no further place.
    bool next(wchar_t const*& name, wchar_t const*& pattern)
    {
        if (!name_ || !*name_)
            return false;
        name = ++name_;
        pattern = pattern_;
        return true;
    }

private:
    wchar_t const* name_ = nullptr;
    wchar_t const* pattern_ = nullptr;
};

void requireBoth(wchar_t const* name, wchar_t const* pattern)
{
    if (!name || !pattern)
        throw ZuException(ZuStatus::invalidArgument);
}

} // namespace

bool zuFileMatch(wchar_t const* name, wchar_t const* pattern, unsigned int dialect)
{
    constexpr unsigned int dos = 1;
    return dialect == dos ? zuFileMatchDos(name, pattern) : zuFileMatchUnix(name, pattern);
}

bool zuFileMatchUnix(wchar_t const* name, wchar_t const* pattern)
{
    requireBoth(name, pattern);
    StarRetry retry;
    for (;;) {
        if (*pattern == L'*') {
            if (*++pattern == 0)
                return true;
            retry.start(name, pattern);
            continue;
        }
        if (*name == 0 && *pattern == 0)
            return true;
        // The name is too short, wherever the rest of the pattern begins.
        if (*name == 0)
            return false;
        bool const escaped = *pattern == L'\\';
        pattern += escaped;
        if (*pattern != 0 && (*pattern == *name || (*pattern == L'?' && !escaped))) {
            ++name;
            ++pattern;
        } else if (!retry.next(name, pattern)) {
            return false;
        }
    }
}

namespace {

// A name without a dot has an empty extension behind an unwritten one.
bool matchesNothing(wchar_t const* pattern, bool dotSeen)
{
    while (!dotSeen && *pattern == L'.')
        ++pattern;
    while (*pattern == L'*' || *pattern == L'?')
        ++pattern;
    return *pattern == 0;
}

} // namespace

bool zuFileMatchDos(wchar_t const* name, wchar_t const* pattern)
{
    requireBoth(name, pattern);
    StarRetry retry;
    bool dotSeen = false;
    for (;;) {
        if (*name == 0 && matchesNothing(pattern, dotSeen))
            return true;
        if (*name == 0 || *pattern == 0) {
            if (!retry.next(name, pattern))
                return false;
        } else if (*pattern == L'*') {
            if (*++pattern == 0)
                return true;
            retry.start(name, pattern);
        } else if (*pattern == L'?') {
            // Stands for a character of the name or the extension, never for the dot between them.
            name += *name != L'.';
            ++pattern;
        } else {
            dotSeen |= *name == L'.';
            if (*pattern == *name) {
                ++name;
                ++pattern;
            } else if (!retry.next(name, pattern)) {
                return false;
            }
        }
    }
}
