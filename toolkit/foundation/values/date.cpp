#include <Brimcore/foundation/date.h>

#include <cassert>
#include <chrono>
#include <cstdlib>
#include <string>

namespace {

// The time from 1601 to 1970 in steps of 100 ns.
constexpr unsigned long long fileTimeOf1970 = 0x019DB1DED53E8000;
constexpr unsigned long long fileTimePerSecond = 10'000'000;

constexpr unsigned int firstDosDateTime = 0x00210000; // 1980-01-01 00:00:00

// As timegm, months and days outside their range included, and several times as fast.
long long secondsOfUtc(std::tm const& fields)
{
    using namespace std::chrono;
    auto const month = year(fields.tm_year + 1900) / January + months(fields.tm_mon);
    sys_days const day = sys_days(month / 1) + days(fields.tm_mday - 1);
    return (day + hours(fields.tm_hour) + minutes(fields.tm_min) + seconds(fields.tm_sec)).time_since_epoch().count();
}

// How far the local clock is ahead of UTC at a time.
long long clockOffset(std::time_t seconds)
{
    std::tm fields;
    return ::localtime_r(&seconds, &fields) ? fields.tm_gmtoff : 0;
}

// The same for what the local clock shows between two times, all given as if they were UTC.
struct Stretch {
    long long start = 0;
    long long end = 0;
    long long offset = 0;
};

Stretch stretchAround(long long shown)
{
    constexpr long long minute = 60, day = 86'400;
    auto const startOf = [&](long long unit) { return shown - (shown % unit + unit) % unit; };
    long long const today = startOf(day);
    long long const before = clockOffset(today - day), after = clockOffset(today + 2 * day);
    if (before == after)
        return {today, today + day, before};
    // A clock that is put back shows an hour twice, and the first one is taken: mktime would go by what was converted
    // before. An hour that is left out is counted on from the time before it.
    long long const start = startOf(minute);
    bool const isChanged = clockOffset(start - before) != before && clockOffset(start - after) == after;
    return {start, start + minute, isChanged ? after : before};
}

// Asking for the zone takes longer than all else that is done to read an archive's entry, and neighbours mostly have
// dates of the same day.
long long secondsOfLocalTime(long long shown)
{
    thread_local Stretch last;
    thread_local std::string lastZone;
    char const* const variable = std::getenv("TZ");
    std::string_view const zone = variable ? variable : "";
    if (shown < last.start || shown >= last.end || zone != lastZone) {
        ::tzset();
        last = stretchAround(shown);
        lastZone = zone;
    }
    return shown - last.offset;
}

} // namespace

ZuDate::ZuDate(short year, short month, short day, short hour, short minute, short second)
{
    assert(year >= 1900 && month >= 1 && month <= 12 && day >= 1 && day <= 31);
    std::tm fields{};
    fields.tm_year = year - 1900;
    fields.tm_mon = month - 1;
    fields.tm_mday = day;
    fields.tm_hour = hour;
    fields.tm_min = minute;
    fields.tm_sec = second;
    seconds_ = secondsOfUtc(fields);
}

ZuDate::ZuDate(unsigned short dosDate, unsigned short dosTime)
{
    std::tm fields{};
    fields.tm_year = (dosDate >> 9) + 80;
    fields.tm_mon = (dosDate >> 5 & 15) - 1;
    fields.tm_mday = dosDate & 31;
    fields.tm_hour = dosTime >> 11;
    fields.tm_min = dosTime >> 5 & 63;
    fields.tm_sec = (dosTime & 31) * 2;
    seconds_ = secondsOfLocalTime(secondsOfUtc(fields));
}

unsigned long long ZuDate::getFileTime() const
{
    return stdTimeToFileTime(seconds_);
}

unsigned int ZuDate::getDosDateTime() const
{
    std::tm fields;
    if (!getLocalTm(&fields) || fields.tm_year < 80)
        return firstDosDateTime;
    unsigned int const date = (fields.tm_year - 80) << 9 | (fields.tm_mon + 1) << 5 | fields.tm_mday;
    unsigned int const time = fields.tm_hour << 11 | fields.tm_min << 5 | fields.tm_sec / 2;
    return date << 16 | time;
}

bool ZuDate::getGmtTm(std::tm* fields) const
{
    std::time_t const seconds = seconds_;
    return fields && ::gmtime_r(&seconds, fields);
}

bool ZuDate::getLocalTm(std::tm* fields) const
{
    std::time_t const seconds = seconds_;
    return fields && ::localtime_r(&seconds, fields);
}

void ZuDate::shiftToLocal()
{
    std::tm fields;
    if (getLocalTm(&fields))
        seconds_ += fields.tm_gmtoff;
}

void ZuDate::shiftToGMT()
{
    std::tm fields;
    if (getGmtTm(&fields))
        seconds_ = secondsOfLocalTime(seconds_);
}

// Archives may hold any 64 bits as a date, so the arithmetic wraps round instead of overflowing.

ZuDateSpan ZuDate::operator-(ZuDate other) const
{
    return static_cast<long long>(0ULL + seconds_ - other.seconds_);
}

ZuDate& ZuDate::operator+=(ZuDateSpan span)
{
    seconds_ = 0ULL + seconds_ + span.getTotalSeconds();
    return *this;
}

ZuDate& ZuDate::operator-=(ZuDateSpan span)
{
    seconds_ = 0ULL + seconds_ - span.getTotalSeconds();
    return *this;
}

ZuDate ZuDate::currentTime()
{
    return std::time(nullptr);
}

unsigned long ZuDate::currentTickCount()
{
    return std::clock();
}

int ZuDate::fileTimeToStdTime(_FILETIME const& fileTime)
{
    return static_cast<int>(fileTimeToStdTime64(fileTime));
}

long long ZuDate::fileTimeToStdTime64(_FILETIME const& fileTime)
{
    unsigned long long const steps = 1ULL * fileTime.high << 32 | fileTime.low;
    return steps < fileTimeOf1970 ? 0 : (steps - fileTimeOf1970) / fileTimePerSecond;
}

unsigned long long ZuDate::stdTimeToFileTime(int const& seconds)
{
    return stdTimeToFileTime(1LL * seconds);
}

unsigned long long ZuDate::stdTimeToFileTime(long long const& seconds)
{
    return seconds * fileTimePerSecond + fileTimeOf1970;
}
