// Boost converts between wide paths and bytes with a locale of its own, which throws at a name that isn't text in the
// user's encoding. Here every name goes both ways unharmed.

#include <Brimcore/foundation/text_conversion.h>

#include <boost/filesystem/path.hpp>

#include <algorithm>
#include <cstdlib>
#include <cwchar>
#include <locale>
#include <string>

namespace {

class NativePathEncoding : public std::codecvt<wchar_t, char, std::mbstate_t> {
protected:
    result do_in(std::mbstate_t&, char const* from, char const* fromEnd, char const*& fromNext, wchar_t* to,
                 wchar_t* toEnd, wchar_t*& toNext) const override
    {
        return deliver(wideFromNative({from, fromEnd}), fromEnd, fromNext, to, toEnd, toNext);
    }

    result do_out(std::mbstate_t&, wchar_t const* from, wchar_t const* fromEnd, wchar_t const*& fromNext, char* to,
                  char* toEnd, char*& toNext) const override
    {
        return deliver(nativeFromWide({from, fromEnd}), fromEnd, fromNext, to, toEnd, toNext);
    }

    int do_encoding() const noexcept override { return 0; }
    bool do_always_noconv() const noexcept override { return false; }
    int do_max_length() const noexcept override { return 4; }

private:
    // Boost hands over whole paths, with room for the longest result.
    template <class Text, class From, class To>
    static result deliver(Text const& converted, From fromEnd, From& fromNext, To to, To toEnd, To& toNext)
    {
        if (converted.size() > static_cast<std::size_t>(toEnd - to))
            return partial;
        fromNext = fromEnd;
        toNext = std::copy(converted.begin(), converted.end(), to);
        return ok;
    }
};

bool installNativePathEncoding()
{
    std::locale const locale(std::locale::classic(), new NativePathEncoding);
    try {
        boost::filesystem::path::imbue(locale);
    } catch (std::runtime_error const&) {
        // Boost asks for the user's locale before it lets go of it, and that one may not be installed here: common
        // after a login over SSH, which takes along the other machine's settings.
        char const* const set = std::getenv("LC_ALL");
        std::string const before = set ? set : "";
        setenv("LC_ALL", "C", 1);
        boost::filesystem::path::imbue(locale);
        set ? setenv("LC_ALL", before.c_str(), 1) : unsetenv("LC_ALL");
    }
    return true;
}

[[maybe_unused]] bool const installed = installNativePathEncoding();

} // namespace
