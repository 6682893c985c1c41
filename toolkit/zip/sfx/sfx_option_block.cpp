#include "foundation/values/byte_order.h"
#include "zip/sfx/zip_sfx_options.h"

#include <Brimcore/foundation/text_conversion.h>

#include <algorithm>
#include <string>

namespace {

constexpr unsigned int signature = 0x0A094B50;
// Blocks begin at multiples of it, so that a program finds its own without reading every byte.
constexpr unsigned int groupSize = 12;
constexpr unsigned int scrambledFrom = 8;
constexpr unsigned int headSize = 16;
constexpr unsigned int endSize = 4;
constexpr unsigned int recordHead = 6;
constexpr unsigned int tagSize = 2;
constexpr unsigned short blockFormat = 2;
constexpr unsigned int currentVersion = 0x00150015;

// Keeps the texts from being found, and changed, by those who look at the file as text.
void scramble(std::span<unsigned char> bytes, unsigned long long position)
{
    constexpr unsigned int key = 0x5D;
    for (unsigned char& byte : bytes)
        byte ^= static_cast<unsigned char>(position++ + key);
}

std::string bytesOf(ZuString const& text, unsigned int codePage)
{
    ZuBuffer bytes;
    unsigned int length = 0;
    char const* const converted = text.convertToMultiByte(bytes, &length, codePage);
    return converted ? std::string(converted, length) : std::string();
}

} // namespace

unsigned int ZipSfxOptions::codePage() const
{
    return (flags_ & ZuSfxFlag::utf8) ? zuCodePageUtf8 : zuCodePageNative;
}

std::optional<unsigned int> ZipSfxOptions::findSignVer(ZuStream* stream, unsigned int wanted, int* format)
{
    constexpr unsigned int mostGroups = 100'000;
    constexpr unsigned int format1 = 0x150000, unknownFormat = 0x160000;

    if (!stream)
        throw ZuException(ZuStatus::invalidArgument);
    std::array<unsigned char, groupSize> group;
    for (unsigned int i = 0; i < mostGroups && readFully(stream, group.data(), groupSize) == groupSize; ++i) {
        auto const version = loadLittleEndian<std::uint32_t>(group.data() + 4);
        if (loadLittleEndian<std::uint32_t>(group.data()) != wanted || version >= unknownFormat)
            continue;
        scramble(std::span(group).subspan(scrambledFrom), stream->tell() - groupSize + scrambledFrom);
        *format = version < format1 ? 0 : 1;
        auto const size = loadLittleEndian<std::uint32_t>(group.data() + scrambledFrom);
        // The size in old blocks leaves out what was read here.
        if (*format == 0)
            return size;
        if (size >= headSize + endSize)
            return size - groupSize;
    }
    return {};
}

bool ZipSfxOptions::load(ZuStream* program)
{
    clear();
    int format = 0;
    std::optional<unsigned int> const size = findSignVer(program, signature, &format);
    if (!size || *size == 0)
        return false;
    unsigned long long const position = program->tell();
    bool valid = false;
    try {
        ZuBuffer block = readExactly(program, *size, ZuStatus::truncatedData);
        scramble({block.bytes(), block.size()}, position);
        valid = readBlock(block.span(), format) && test(format);
    } catch (ZuException const& failure) {
        // Bytes that aren't text are damage, too.
        if (failure.getStatus() != ZuStatus::truncatedData && failure.getStatus() != ZuStatus::textConversion)
            throw;
    }
    if (!valid)
        clear();
    return valid;
}

bool ZipSfxOptions::readBlock(std::span<unsigned char const> block, int format)
{
    constexpr unsigned int settings = 4;
    if (block.size() < settings || loadLittleEndian<std::uint16_t>(block.data()) != blockFormat)
        return false;
    flags_ = loadLittleEndian<std::uint16_t>(block.data() + 2);
    block = block.subspan(settings);
    trailer_ = settings;
    while (block.size() >= endSize) {
        auto const length = loadLittleEndian<std::uint32_t>(block.data());
        trailer_ = 0;
        if (length == 0)
            return true;
        if (length < tagSize || length > block.size() - endSize)
            return false;
        auto const tag = loadLittleEndian<std::uint16_t>(block.data() + endSize);
        trailer_ = length - tagSize;
        if (tag == 0)
            return true;
        if (tag < textEnd) {
            texts_[tag] = ZuString(reinterpret_cast<char const*>(block.data()) + recordHead, trailer_, codePage());
            recordedLengths_[tag] = length;
        }
        block = block.subspan(endSize + length);
        // Texts of old blocks end in a zero that their length doesn't count.
        if (format == 0 && tag != userInterface)
            block = block.subspan(std::min<std::size_t>(block.size(), 1));
    }
    if (block.size() == tagSize)
        trailer_ = 0;
    return true;
}

bool ZipSfxOptions::test(int format) const
{
    constexpr unsigned int oldGroups = 4099, oldText = 1027;

    if (trailer_ != 0)
        return false;
    if (format == 0)
        return recordedLengths_[programGroups] == oldGroups &&
               std::ranges::all_of(std::array{registerExtensions, title, runAfter},
                                   [&](Text text) { return recordedLengths_[text] == oldText; });
    // A text that changes when it is read wasn't stored in this code page.
    return std::ranges::all_of(std::array{programGroups, registerExtensions, title, runAfter}, [&](Text text) {
        std::size_t const size = bytesOf(texts_[text], codePage()).size();
        return recordedLengths_[text] == (size ? size + tagSize : 0);
    });
}

bool ZipSfxOptions::isSaved(Text text) const
{
    unsigned short const needed = text == programGroups        ? ZuSfxFlag::programGroups
                                  : text == registerExtensions ? ZuSfxFlag::registerExtensions
                                  : text == runAfter           ? ZuSfxFlag::runAfter
                                                               : 0;
    return !texts_[text].empty() && (flags_ & needed) == needed;
}

unsigned int ZipSfxOptions::getSize()
{
    unsigned int size = headSize + endSize;
    for (unsigned short text = destination; text < textEnd; ++text) {
        if (isSaved(static_cast<Text>(text)))
            size += recordHead + bytesOf(texts_[text], codePage()).size();
    }
    return size;
}

void ZipSfxOptions::save(ZuStream* out)
{
    if (!out)
        throw ZuException(ZuStatus::invalidArgument);
    unsigned long long const position = out->tell();
    unsigned int const padding = (groupSize - position % groupSize) % groupSize;
    ZuBuffer block;
    block.allocate(padding + getSize(), true);
    unsigned char* to = block.bytes() + padding;
    to = storeLittleEndian<std::uint32_t>(to, signature);
    to = storeLittleEndian<std::uint32_t>(to, currentVersion);
    to = storeLittleEndian<std::uint32_t>(to, block.size() - padding);
    to = storeLittleEndian<std::uint16_t>(to, blockFormat);
    to = storeLittleEndian<std::uint16_t>(to, flags_);
    for (Text const text : {destination, programGroups, registerExtensions, title, runAfter, userInterface}) {
        if (!isSaved(text))
            continue;
        std::string const bytes = bytesOf(texts_[text], codePage());
        to = storeLittleEndian<std::uint32_t>(to, bytes.size() + tagSize);
        to = storeLittleEndian<std::uint16_t>(to, text);
        to = std::ranges::copy(bytes, to).out;
    }
    unsigned int const start = padding + scrambledFrom;
    scramble({block.bytes() + start, block.size() - start}, position + start);
    if (out->write(block, block.size()) < block.size())
        throw ZuException(ZuStatus::shortWrite);
}
