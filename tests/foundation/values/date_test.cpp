/*
 * Converts dates between seconds since 1970 and the forms other systems use: packed DOS fields in
 * local time, file times in steps of 100 nanoseconds, single UTC fields and ASN.1 times. A helper
 * sets the time zone of the process for one scope, because the DOS forms and the shifts to local
 * time depend on it. The expected seconds are fixed, many of them close to a limit or a clock
 * change.
 */
#include <Brimcore/foundation/date.h>

#include <gtest/gtest.h>
#include <openssl/asn1.h>

#include <cstdlib>
#include <memory>
#include <string_view>

namespace {

// The zone belongs to the whole process, so an object must live as long as the dates converted
// under it. The destructor sets UTC, not the zone from before, so two of them shouldn't be nested.
class TimeZone {
public:
    explicit TimeZone(char const* name) { set(name); }
    ~TimeZone() { set("UTC"); }

private:
    static void set(char const* name)
    {
        ::setenv("TZ", name, 1);
        ::tzset();
    }
};

// The sign is that of POSIX, so -1 lies one hour east of UTC. Summer time runs from the last
// Sunday in March to the last in October.
constexpr char berlin[] = "CET-1CEST,M3.5.0,M10.5.0/3";

// The upper half is the date, (year - 1980) << 9 | month << 5 | day, the lower one hour << 11 |
// minute << 5 | second / 2. For 23:59:59 that is 0xB800 + 0x760 + 29 = 0xBF7D. Dates before 1980
// become the first day DOS knows.
constexpr struct {
    char const* zone;
    long long seconds;
    unsigned int dos;
    char const* what;
} dosCases[] = {
    {"EST5EDT", 315594000, 0x00216000, "1980-01-01 12:00:00"},
    {berlin, 1735685999, 0x599FBF7D, "2024-12-31 23:59:59, an odd second"},
    {berlin, 2540282458, 0x8CE1601D, "2050-07-01 12:00:58, summer time beyond 32 bits"},
    {"IST-5:30", 4354799398, 0xFF9FBF7D, "2107-12-31 23:59:58, the last one"},
    {"UTC", 315529200, 0x00210000, "1979-12-31 23:00:00, which DOS can't say"},
    {"UTC", 0, 0x00210000, "1970"},
};

TEST(Date, IsPackedAsLocalDosTimeAndBack)
{
    for (auto const& c : dosCases) {
        TimeZone const zone(c.zone);
        ZuDate const date = c.seconds;
        EXPECT_EQ(date.getDosDateTime(), c.dos) << c.what;
        ZuDate const unpacked(date.getDosDate(), date.getDosTime());
        // A date moved up to 1980 can't come back, so its way back isn't checked.
        if (c.dos != 0x00210000) {
            // DOS counts in steps of two seconds, so an odd second loses one: 1735685999 comes
            // back as 1735685998.
            EXPECT_EQ(unpacked.getStdTime64(), c.seconds & ~1) << c.what;
        }
    }
}

// What was converted before makes no difference.
TEST(Date, ReadsDosTimesAroundAClockChangeOneWay)
{
    // When 02:30 comes twice, the first one is meant, still in summer time: 00:30 UTC. At 03:02
    // winter time is in force, which makes it 02:02 UTC.
    constexpr struct {
        char const* what;
        char const* zone;
        unsigned short time;
        long long seconds;
    } cases[] = {
        {"02:30, which comes twice", berlin, 0x13C0, 1729989000},
        {"01:58", berlin, 0x0F40, 1729987080},
        {"03:02", berlin, 0x1840, 1729994520},
        {"01:02, a minute behind a change", "XXX0YYY,M3.5.0,M10.5.0/1:01", 0x0840, 1729990920},
    };
    for (auto const& c : cases) {
        TimeZone const zone(c.zone);
        // 2024-10-27, after a date in winter, one in summer, and 01:00 of that day.
        for (auto const& [date, time] : {std::pair(0x5821, 0), {0x58E1, 0}, {0x595B, 0x0800}}) {
            // The date itself isn't used. It is converted so that a remembered offset from winter
            // or summer could influence the next line.
            ZuDate const other(date, time);
            EXPECT_EQ(ZuDate(0x595B, c.time).getStdTime64(), c.seconds) << c.what;
        }
    }
}

TEST(Date, TakesUtcFieldsWhateverTheLocalClockDoes)
{
    // In that night 02:30 doesn't exist in Berlin.
    TimeZone const zone(berlin);
    ZuDate const date(2024, 3, 31, 2, 30, 0);
    EXPECT_EQ(date.getStdTime64(), 1711852200);

    ZuDate shifted = date;
    shifted.shiftToLocal();
    // Summer time began at 01:00 UTC, so at 02:30 UTC the local clock is two hours ahead.
    EXPECT_EQ((shifted - date).getHours(), 2);
    shifted.shiftToGMT();
    EXPECT_EQ(shifted, date);
}

TEST(Date, ConvertsFileTimes)
{
    constexpr unsigned long long start = 116444736000000000;
    // Ten million steps make a second, and the rest is dropped: 9'999'999 steps are still second
    // 0. Times before 1970 give 0, not a negative number.
    struct {
        unsigned long long steps;
        long long seconds;
    } const cases[] = {{start + 9'999'999, 0},
                       {start + 10'000'000, 1},
                       {start - 1, 0},
                       {0, 0},
                       {start + 4'354'799'398ULL * 10'000'000, 4'354'799'398}};
    for (auto const& c : cases) {
        _FILETIME const fileTime{static_cast<std::uint32_t>(c.steps), static_cast<std::uint32_t>(c.steps >> 32)};
        EXPECT_EQ(ZuDate(fileTime).getStdTime64(), c.seconds) << c.steps;
    }
    EXPECT_EQ(ZuDate(1ULL).getFileTime(), start + 10'000'000);
}

TEST(DateSpan, HasPartsOfItsSign)
{
    // The parts add up to 86400 + 7200 + 180 + 4 = 93784 seconds. The hours leave out whole days,
    // so they are 2 and not 26.
    ZuDateSpan const span(1, 2, 3, 4);
    EXPECT_EQ(span.getTotalSeconds(), 93784);
    EXPECT_EQ(span.getHours(), 2);
    EXPECT_EQ(ZuDateSpan(-90).getMinutes(), -1);
    EXPECT_EQ(ZuDateSpan(-90).getSeconds(), -30);
}

// In the short form the year 37 is 2037, but 50 is 1950. That lies before 1970 and gives 0, the
// same as a malformed text, so a caller can't tell the two apart. An offset is subtracted: 13:30
// at +0130 is 12:00 UTC.
constexpr struct {
    int type;
    std::string_view text;
    long long seconds;
} asn1Cases[] = {
    {V_ASN1_UTCTIME, "370615103000Z", 2128674600},
    {V_ASN1_UTCTIME, "991231235959Z", 946684799},
    {V_ASN1_UTCTIME, "500101000000Z", 0},
    {V_ASN1_GENERALIZEDTIME, "20500101000000Z", 2524608000},
    {V_ASN1_GENERALIZEDTIME, "20240229120000.123Z", 1709208000},
    {V_ASN1_GENERALIZEDTIME, "20240229133000+0130", 1709208000},
    {V_ASN1_GENERALIZEDTIME, "20240229120000", 1709208000},
    // Malformed ones
    {V_ASN1_GENERALIZEDTIME, "20230229120000Z", 0},
    {V_ASN1_GENERALIZEDTIME, "20241329120000Z", 0},
    {V_ASN1_GENERALIZEDTIME, "20240229240000Z", 0},
    {V_ASN1_GENERALIZEDTIME, "20240229 20000Z", 0},
    {V_ASN1_GENERALIZEDTIME, "202402291200Z", 0},
    {V_ASN1_GENERALIZEDTIME, "20240229120000Z!", 0},
    {V_ASN1_UTCTIME, "2", 0},
    {V_ASN1_UTCTIME, "", 0},
};

TEST(Date, ReadsAsn1TimesAndRefusesMalformedOnes)
{
    for (auto const& c : asn1Cases) {
        std::unique_ptr<ASN1_STRING, void (*)(ASN1_STRING*)> const time(ASN1_STRING_type_new(c.type), ASN1_STRING_free);
        // The length is passed along, and the string keeps a copy of its own, which the deleter
        // frees with it.
        ASN1_STRING_set(time.get(), c.text.data(), static_cast<int>(c.text.size()));
        EXPECT_EQ(ZuDate::convertASN1ToZuDate(time.get()).getStdTime64(), c.seconds) << c.text;
    }
    EXPECT_EQ(ZuDate::convertASN1ToZuDate(nullptr), ZuDate());
}

} // namespace
