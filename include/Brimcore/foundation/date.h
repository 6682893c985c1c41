// A point in time, in seconds since 1970 UTC, and the forms in which archives store it.

#pragma once

#include <Brimcore/export.h>

#include <compare>
#include <cstdint>
#include <ctime>

struct asn1_string_st;

// 100-nanosecond steps since 1601 UTC.
struct _FILETIME {
    std::uint32_t low;
    std::uint32_t high;
};

class BRIMCORE_API ZuDateSpan {
public:
    ZuDateSpan() = default;
    ZuDateSpan(long long seconds) : seconds_(seconds) {}
    ZuDateSpan(short days, short hours, short minutes, short seconds) { setSpan(days, hours, minutes, seconds); }

    void setSpan(long long seconds) { seconds_ = seconds; }
    void setSpan(short days, short hours, short minutes, short seconds)
    {
        seconds_ = ((days * 24LL + hours) * 60 + minutes) * 60 + seconds;
    }

    // The parts carry the sign of the span.
    long long getDays() const { return seconds_ / 86400; }
    short getHours() const { return seconds_ / 3600 % 24; }
    short getMinutes() const { return seconds_ / 60 % 60; }
    short getSeconds() const { return seconds_ % 60; }
    long long getTotalHours() const { return seconds_ / 3600; }
    long long getTotalMinutes() const { return seconds_ / 60; }
    long long getTotalSeconds() const { return seconds_; }

    auto operator<=>(ZuDateSpan const&) const = default;

private:
    long long seconds_ = 0;
};

class BRIMCORE_API ZuDate {
public:
    ZuDate() = default;
    ZuDate(unsigned long long secondsSince1970) : seconds_(secondsSince1970) {}
    // UTC fields.
    ZuDate(short year, short month, short day, short hour, short minute, short second);
    // Local time, as DOS keeps it. Fields out of range carry over into the next ones.
    ZuDate(unsigned short dosDate, unsigned short dosTime);
    // What lies before 1970 gives 1970.
    ZuDate(_FILETIME const& fileTime) : seconds_(fileTimeToStdTime64(fileTime)) {}

    int getStdTime() const { return static_cast<int>(seconds_); }
    long long getStdTime64() const { return seconds_; }
    unsigned long long getFileTime() const;
    // The date in the high half, the time in the low one; both local. DOS knows no year before 1980.
    unsigned int getDosDateTime() const;
    unsigned short getDosDate() const { return getDosDateTime() >> 16; }
    unsigned short getDosTime() const { return getDosDateTime() & 0xFFFF; }
    bool getGmtTm(std::tm* fields) const;
    bool getLocalTm(std::tm* fields) const;

    // Moves the date by the local zone's offset from UTC, and back.
    void shiftToLocal();
    void shiftToGMT();

    ZuDateSpan operator-(ZuDate other) const;
    ZuDate operator+(ZuDateSpan span) const { return ZuDate(*this) += span; }
    ZuDate operator-(ZuDateSpan span) const { return ZuDate(*this) -= span; }
    ZuDate& operator+=(ZuDateSpan span);
    ZuDate& operator-=(ZuDateSpan span);
    auto operator<=>(ZuDate const&) const = default;

    static ZuDate currentTime();
    static unsigned long currentTickCount();
    static int fileTimeToStdTime(_FILETIME const& fileTime);
    static long long fileTimeToStdTime64(_FILETIME const& fileTime);
    static unsigned long long stdTimeToFileTime(int const& seconds);
    static unsigned long long stdTimeToFileTime(long long const& seconds);
    // An ASN.1 UTCTime or GeneralizedTime; whatever is malformed or before 1970 gives the date 0.
    static ZuDate convertASN1ToZuDate(asn1_string_st* time);

private:
    long long seconds_ = 0;
};
