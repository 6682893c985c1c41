/*
 * Keeps the settings of a self-extracting archive within what its program can do, tells from a
 * program's first bytes which platform it is for, and turns stored texts into lists for display.
 * The program groups and extensions are one string each, with fields parted by a bar. The display
 * getters cut fields off a view of that string, so the stored text stays as it is. What they make
 * is held in members, because the callers get bare pointers.
 */
#include "zip/sfx/zip_sfx_options.h"

#include "foundation/values/byte_order.h"

#include <algorithm>
#include <cstdint>

namespace {

using namespace std::string_view_literals;

// The answers of getPlatform.
namespace Platform {

constexpr unsigned int other = 0x7FF0;
constexpr unsigned int windows = 1;
constexpr unsigned int oldWindows = 4;
constexpr unsigned int dos = 8;

} // namespace Platform

// Byte 5 tells the byte order, 1 for little endian and 2 for big endian, and the machine number at
// bytes 18 and 19 is read accordingly: 00 14 in a big-endian head is 20, which gives 512. The head
// must have at least 20 bytes.
unsigned int platformOfElf(std::span<unsigned char const> head)
{
    constexpr struct {
        unsigned int machine, platform;
    } platforms[] = {{2, 4096}, {18, 4096}, {43, 4096}, {20, 512}, {22, 8192}, {41, 256}, {50, 16384}};

    bool const isLittleEndian = head[5] == 1;
    if (!isLittleEndian && head[5] != 2)
        return Platform::other;
    unsigned int const machine =
        isLittleEndian ? loadLittleEndian<std::uint16_t>(&head[18]) : loadBigEndian<std::uint16_t>(&head[18]);
    // Programs for Intel's processors run on many systems; those that differ say so.
    if (machine == 3 || machine == 6)
        return head[7] == 9 ? 32 : head[7] == 6 ? 2048 : 128;
    auto const found = std::ranges::find(platforms, machine, [](auto const& row) { return row.machine; });
    return found == std::end(platforms) ? Platform::other : found->platform;
}

bool isHpUx(std::uint32_t word)
{
    constexpr std::uint32_t words[] = {0x02100107, 0x02100108, 0x020B0107, 0x020B0108,
                                       0x02110107, 0x02110108, 0x02140107, 0x02140108};
    return std::ranges::find(words, word) != std::end(words);
}

// Cuts the field before end off the front of text and drops end with it: "a|b" gives "a" and
// leaves "b". Without end the whole rest is the field, so an empty field and an exhausted text
// look the same.
std::wstring_view takeField(std::wstring_view& text, wchar_t end)
{
    std::wstring_view const field = text.substr(0, text.find(end));
    // The last field may have no end behind it, and removing more than there is would be
    // undefined.
    text.remove_prefix(std::min(text.size(), field.size() + 1));
    return field;
}

// What ends an argument may stand between its quotation marks, too.
std::wstring_view takeArgument(std::wstring_view& text, wchar_t end)
{
    if (!text.starts_with(L'"'))
        return takeField(text, end);
    text.remove_prefix(1);
    std::wstring_view const argument = takeField(text, L'"');
    // Drops what stands between the closing quotation mark and end, and end too: "a,b",c taken up
    // to a comma gives a,b and leaves c.
    takeField(text, end);
    return argument;
}

} // namespace

ZuPtr<ZuZipSfxOptions> zuCreateZipSfxOptions()
{
    return ZipSfxOptions::create();
}

void* ZipSfxOptions::getInterface(unsigned int id)
{
    return partOf<ZuSfxOptions, ZuZipSfxOptions, ZipSfxOptions>(this, id);
}

void ZipSfxOptions::clear()
{
    flags_ = ZuSfxFlag::utf8;
    texts_ = {};
    recordedLengths_ = {};
    trailer_ = 0;
}

void ZipSfxOptions::validate(ZuZipSfxEngine* engine)
{
    if (!engine)
        throw ZuException(ZuStatus::invalidArgument);
    unsigned int const capabilities = engine->getCapabilities();
    constexpr unsigned short none = textEnd;
    constexpr struct {
        unsigned int capability;
        unsigned short flags;
        unsigned short text;
    } rules[] = {
        {ZuSfxCapability::userInterface, 0, userInterface},
        {ZuSfxCapability::title, 0, title},
        {ZuSfxCapability::destination, 0, destination},
        {ZuSfxCapability::runAfter, ZuSfxFlag::runAfter, runAfter},
        {0x0400, 0x0002 | 0x0004 | 0x0008 | 0x1000 | 0x2000, none},
        {0x0800, 0x0010, none},
        {0x1000, 0x0020, none},
        {0x2000, 0x0001, none},
        {ZuSfxCapability::utf8, ZuSfxFlag::utf8 | 0x0080, none},
        {ZuSfxCapability::programGroups, ZuSfxFlag::programGroups, programGroups},
        {ZuSfxCapability::registerExtensions, ZuSfxFlag::registerExtensions, registerExtensions},
    };
    for (auto const& [capability, flags, text] : rules) {
        if (capabilities & capability)
            continue;
        // A missing capability takes its flags and its text along. The recorded length goes with
        // the text, or it would tell of one that is gone. Without 0x0400, for example, the flags
        // lose 0x300E.
        flags_ &= ~flags;
        if (text != none) {
            texts_[text] = ZuString();
            recordedLengths_[text] = 0;
        }
    }
    // The engine alone decides this flag: its rule above cleared it if the engine lacks the
    // capability, and here it is set whatever the caller chose.
    if (capabilities & ZuSfxCapability::utf8)
        flags_ |= ZuSfxFlag::utf8;
}

// A hint whose low 16 bits are known settles the answer without a look at the stream. Otherwise 0
// means that nothing was recognized, be it for a null, short or failing stream, while
// Platform::other means a known kind of head without a value of its own.
unsigned int ZipSfxOptions::getPlatform(ZuStream* program, unsigned int hint)
{
    switch (hint & 0xFFFF) {
    case 0x454E: // "NE"
        return Platform::oldWindows;
    case 0x5A4D: // "MZ"
        return Platform::dos;
    case 0x4550: // "PE"
        return Platform::windows;
    }
    std::array<unsigned char, 40> head;
    try {
        if (!program)
            return 0;
        program->seek(0, ZU_SEEK_BEGIN);
        if (readFully(program, head.data(), head.size()) < head.size())
            return 0;
    } catch (ZuException const&) {
        return 0;
    }
    std::string_view const text(reinterpret_cast<char const*>(head.data()), head.size());
    // Big endian, so that the constants read in the order of the bytes: FE ED FA CE is 0xFEEDFACE.
    auto const word = loadBigEndian<std::uint32_t>(head.data());
    if (text.starts_with("\x01\xDF"sv))
        return 16;
    if (text.starts_with("\x83\x01"sv))
        return Platform::other;
    if (isHpUx(word))
        return 64;
    if (word == 0xFEEDFACE)
        return 1024;
    // The literal is split because a hexadecimal escape swallows every hex digit after it, and E
    // is one.
    if (text.starts_with("\x7F"
                         "ELF"sv))
        return platformOfElf(head);
    return text.starts_with("MZ"sv) ? Platform::dos : 0;
}

wchar_t const* ZipSfxOptions::getProgramGroupName()
{
    std::wstring_view groups = texts_[programGroups].view();
    return groupName_ = ZuString(takeField(groups, L'|'));
}

// Each item reads name(first,second), and shows what stands in the brackets.
wchar_t const* ZipSfxOptions::getProgramGroupItems()
{
    std::wstring_view groups = texts_[programGroups].view();
    takeField(groups, L'|');
    takeField(groups, L'|');
    std::wstring lines;
    // The first two fields are no items. From run(a.exe,"A, B") comes the line a.exe, A, B. The
    // first empty item ends the list, even if more follow.
    for (std::wstring_view item = takeField(groups, L'|'); !item.empty(); item = takeField(groups, L'|')) {
        takeField(item, L'(');
        std::wstring_view const first = takeArgument(item, L',');
        lines.append(first).append(L", ").append(takeArgument(item, L')')).append(L"\r\n");
    }
    return groupItems_ = ZuString(std::wstring_view(lines));
}

wchar_t const* ZipSfxOptions::getRegisterExtensionsDisplay()
{
    std::wstring_view rest = texts_[registerExtensions].view();
    std::wstring list;
    // Text before a mark is skipped, and the mark itself isn't shown: ^zip|$zipx|x becomes zip,
    // zipx. Each round removes at least the mark, so the loop ends.
    for (std::size_t start; (start = rest.find_first_of(L"^$")) != rest.npos;) {
        rest.remove_prefix(start + 1);
        list.append(list.empty() ? L"" : L", ").append(takeField(rest, L'|'));
    }
    return extensionList_ = ZuString(std::wstring_view(list));
}
