/*
 * Checks two changes made to a path in place: shortening its parts to what DOS or OS/2 allowed,
 * and turning a name into the next numbered one. Each test walks a table whose rows give an input
 * and the exact result for a mode. Shortening works on a ZuString, so a row needs a fresh copy per
 * mode. Numbering works on a plain character buffer whose capacity is passed along and limits the
 * result.
 */
#include <Brimcore/foundation/file_names.h>

#include <gtest/gtest.h>

namespace {

// In DOS form a shortened base keeps up to six characters before ~1, so longfilename becomes
// LONGFI~1, while OS/2 form cuts at eight: LONGFILE. An inner dot is dropped for DOS but ends the
// base for OS/2, so a.b.c gives AB~1.C and A.C. Trailing dots go without a number.
constexpr struct {
    wchar_t const *path, *dos, *os2;
} shortCases[] = {
    {L"readme.txt", L"README.TXT", L"README.TXT"},
    {L"longfilename.txt", L"LONGFI~1.TXT", L"LONGFILE.TXT"},
    {L"ABCDEFGHI", L"ABCDEF~1", L"ABCDEFGH"},
    {L"my file.txt", L"MYFILE~1.TXT", L"MY_FILE.TXT"},
    {L"a[1].txt", L"A_1_~1.TXT", L"A!1!.TXT"},
    {L"a.b.c", L"AB~1.C", L"A.C"},
    {L"file.html", L"FILE~1.HTM", L"FILE.HTM"},
    {L"a.html", L"AHTML~1.HTM", L"A.HTM"},
    {L"ab.cdef", L"ABCDEF~1.CDE", L"AB.CDE"},
    {L".profile", L"PROFIL~1.PRO", L".PRO"},
    {L".ab", L"AB~1.AB", L".AB"},
    {L"name...", L"NAME", L"NAME"},
    {L"ab ", L"AB~1", L"AB_"},
    {L"   ", L"~1", L"___"},
    {L"ABCDEFGH/FILE", L"ABCDEFGH/FILE", L"ABCDEFGH/FILE"},
    {L"longdirname/sub dir/file.name.txt", L"LONGDI~1/SUBDIR~1/FILENA~1.TXT", L"LONGDIRN/SUB_DIR/FILE.TXT"},
    {L"/abs/path/", L"/ABS/PATH/", L"/ABS/PATH/"},
};

TEST(ShortNames, FitTheOldSystems)
{
    for (auto const& c : shortCases) {
        ZuString dos = c.path, os2 = c.path;
        zuFileNameConvertPath(dos, ZU_NAME_DOS);
        zuFileNameConvertPath(os2, ZU_NAME_OS2);
        EXPECT_EQ(dos.view(), c.dos);
        EXPECT_EQ(os2.view(), c.os2);
    }
    // The OS/2 form drops the drive together with the backslash behind it, while the long form
    // leaves a backslash alone as part of the name.
    ZuString drive = L"D:\\DIR", backslash = L"a\\b";
    zuFileNameConvertPath(drive, ZU_NAME_OS2);
    EXPECT_EQ(drive, L"DIR");
    zuFileNameConvertPath(backslash, ZU_NAME_LONG);
    EXPECT_EQ(backslash, L"a\\b");
}

// When a DOS or OS/2 number gains a digit, the letter before it gives way: NAME~9 becomes NAM~10
// and NAME9 becomes NAM10, unless no letter is left, as in ~9. Long names simply grow, and a
// number of twenty digits is not counted on but gets a new (1) behind it.
constexpr struct {
    ZU_NAME_CONVERT mode;
    wchar_t const *name, *next;
} numberedCases[] = {
    {ZU_NAME_DOS, L"NAME", L"NAME~1"},
    {ZU_NAME_DOS, L"NAME.TXT", L"NAME~1.TXT"},
    {ZU_NAME_DOS, L"LONGNAME.TXT", L"LONGNA~1.TXT"},
    {ZU_NAME_DOS, L"SEVENCH.TXT", L"SEVENC~1.TXT"},
    {ZU_NAME_DOS, L"FILE2.TXT", L"FILE2~1.TXT"},
    {ZU_NAME_DOS, L"NAME~9.TXT", L"NAM~10.TXT"},
    {ZU_NAME_DOS, L"NAMEX~99", L"NAME~100"},
    {ZU_NAME_DOS, L"NAME.TEXTS", L"NAME.TEX~1"},
    {ZU_NAME_DOS, L"DIR/NAME~3/", L"DIR/NAME~4/"},
    {ZU_NAME_DOS, L"D.X/AB", L"D.X/AB~1"},
    {ZU_NAME_DOS, L"DIR/~9", L"DIR/~10"},
    {ZU_NAME_OS2, L"NAME", L"NAME1"},
    {ZU_NAME_OS2, L"LONGNAME.TXT", L"LONGNAM1.TXT"},
    {ZU_NAME_OS2, L"NAME1", L"NAME2"},
    {ZU_NAME_OS2, L"NAME9", L"NAM10"},
    {ZU_NAME_OS2, L"NAME99", L"NAM100"},
    {ZU_NAME_LONG, L"report.txt", L"report(1).txt"},
    {ZU_NAME_LONG, L"report(9).txt", L"report(10).txt"},
    {ZU_NAME_LONG, L"report (3)", L"report (4)"},
    {ZU_NAME_LONG, L"name()", L"name(1)"},
    {ZU_NAME_LONG, L"name(0042).txt", L"name(43).txt"},
    {ZU_NAME_LONG, L"a.b.c", L"a.b(1).c"},
    {ZU_NAME_LONG, L"dir.x/file", L"dir.x/file(1)"},
    {ZU_NAME_LONG, L".profile", L".profile(1)"},
    {ZU_NAME_LONG, L"dir/.profile", L"dir/(1).profile"},
    {ZU_NAME_LONG, L"a(1)b.txt", L"a(1)b(1).txt"},
    {ZU_NAME_LONG, L"a.", L"a(1)."},
    {ZU_NAME_LONG, L"a(99999999999999999999)", L"a(99999999999999999999)(1)"},
};

TEST(NumberedNames, CountOn)
{
    for (auto const& c : numberedCases) {
        std::wstring name = c.name;
        // The added zeros are spare capacity for the number and the terminator; the result is read
        // back only up to its first zero.
        name.resize(name.size() + 11);
        zuFileNameIncrementName(name.data(), name.size(), c.mode);
        EXPECT_EQ(std::wstring_view(name.c_str()), c.next);
    }
    // The buffer is already full with five characters and the terminator, so the number pushes out
    // the end of the extension: a(1). and not a(1).txt.
    wchar_t full[6] = L"a.txt";
    zuFileNameIncrementLongName(full, 6);
    EXPECT_EQ(std::wstring_view(full), L"a(1).");
}

} // namespace
