/*
 * Turns an ASN.1 time string into a ZuDate by taking its fields off the front of one string_view,
 * so the order of the calls is the order of the fields. A field that can't be read yields nullopt
 * and leaves the text where it was; the fields behind it are still tried, and one test at the end
 * turns any failure into a default ZuDate.
 */
#include <Brimcore/foundation/date.h>

#include <openssl/asn1.h>

#include <chrono>
#include <optional>
#include <string_view>

namespace {

// Takes a number of so many digits off the front.
std::optional<int> takeNumber(std::string_view& text, std::size_t digits)
{
    if (text.size() < digits)
        return std::nullopt;
    int number = 0;
    for (char const digit : text.substr(0, digits)) {
        if (digit < '0' || digit > '9')
            return std::nullopt;
        number = number * 10 + (digit - '0');
    }
    text.remove_prefix(digits);
    return number;
}

std::optional<int> takeYear(std::string_view& text, int type)
{
    if (type != V_ASN1_UTCTIME)
        return takeNumber(text, 4);
    std::optional<int> const year = takeNumber(text, 2);
    // Two digits cover 1950 to 2049: 49 becomes 2049, and 50 becomes 1950.
    return year ? std::optional(*year + (*year < 50 ? 2000 : 1900)) : std::nullopt;
}

// What follows the seconds, as minutes ahead of UTC: "Z", nothing, or a signed hhmm.
std::optional<int> minutesAhead(std::string_view zone)
{
    if (zone.empty() || zone == "Z")
        return 0;
    char const sign = zone.front();
    zone.remove_prefix(1);
    std::optional<int> const hours = takeNumber(zone, 2), minutes = takeNumber(zone, 2);
    if ((sign != '+' && sign != '-') || !hours || *hours > 23 || !minutes || *minutes > 59 || !zone.empty())
        return std::nullopt;
    // "+0130" gives 90 and "-0500" gives -300. The caller subtracts this, so 12:00 at "+0130" is
    // 10:30 UTC.
    return (sign == '-' ? -1 : 1) * (*hours * 60 + *minutes);
}

std::string_view withoutFraction(std::string_view text)
{
    if (!text.starts_with('.'))
        return text;
    // ".25Z" leaves "Z" for minutesAhead, and ".25" leaves nothing, which counts as UTC.
    std::size_t const end = text.find_first_not_of("0123456789", 1);
    return end == text.npos ? "" : text.substr(end);
}

} // namespace

ZuDate ZuDate::convertASN1ToZuDate(asn1_string_st* time)
{
    unsigned char const* const bytes = time ? ASN1_STRING_get0_data(time) : nullptr;
    if (!bytes)
        return {};
    std::string_view text(reinterpret_cast<char const*>(bytes), ASN1_STRING_length(time));
    std::optional<int> const year = takeYear(text, ASN1_STRING_type(time));
    std::optional<int> const month = takeNumber(text, 2), day = takeNumber(text, 2);
    std::optional<int> const hour = takeNumber(text, 2), minute = takeNumber(text, 2), second = takeNumber(text, 2);
    std::optional<int> const ahead = second ? minutesAhead(withoutFraction(text)) : std::nullopt;
    // A missing second needs no test of its own, as ahead is empty then, too.
    if (!ahead || !year || !month || !day || !hour || *hour > 23 || !minute || *minute > 59 || *second > 59)
        return {};

    using namespace std::chrono;
    year_month_day const date{std::chrono::year(*year), std::chrono::month(*month), std::chrono::day(*day)};
    if (*year < 1970 || !date.ok())
        return {};
    sys_seconds const utc = sys_days(date) + hours(*hour) + minutes(*minute - *ahead) + seconds(*second);
    // A zone ahead of UTC can push the first hours of 1970 below zero: 00:30 at "+0100" would be
    // -1800 and becomes 0.
    return std::max(0LL, static_cast<long long>(utc.time_since_epoch().count()));
}
