/*
 * Keeps a compression method with its level and options in one byte each, and converts between
 * these packed values, the arguments of callers and a saved form of six bytes. What a level means
 * depends on the method, so the method has to be set first, then the level, then the options,
 * which for PPMd borrow a bit of the level. Names, versions and capabilities come from the codec
 * table.
 */
#include "codecs/codec_table.h"
#include "foundation/values/byte_order.h"

#include <algorithm>

namespace {

constexpr unsigned char ppmdOption = 0x80;
constexpr unsigned int savedSize = 6;

// The dictionary in KiB; 4 is the default.
unsigned char dictionary(unsigned short bytes)
{
    return bytes == 1024 ? 1 : bytes == 2048 ? 2 : 4;
}

} // namespace

unsigned short ZuCompressMethod::getLevel() const
{
    switch (method_) {
    case ZU_METHOD_IMPLODE:
    case ZU_METHOD_KVD_IMPLODE:
        // Turns the packed KiB back into bytes: 4 becomes 4096.
        return (level_ & 0x3F) * 1024;
    case ZU_METHOD_PPMD:
        return level_ & ~ppmdOption;
    default:
        return level_;
    }
}

void ZuCompressMethod::setLevel(unsigned short level)
{
    switch (method_) {
    case ZU_METHOD_STORE:
        level_ = 0;
        break;
    case ZU_METHOD_IMPLODE:
    case ZU_METHOD_KVD_IMPLODE:
        level_ = dictionary(level);
        break;
    case ZU_METHOD_DEFLATE:
    case ZU_METHOD_DEFLATE64:
        level_ = level == 0 ? 5 : std::min<int>(level, 9);
        break;
    case ZU_METHOD_BZIP2:
        level_ = level == 0 ? 9 : std::min<int>(level, 9);
        break;
    case ZU_METHOD_PPMD:
        // 0 asks for the default of 16; 1 is raised to 2, and 20 lowered to 16. The assignment
        // also clears ppmdOption, so options have to be set after the level.
        level_ = level == 0 ? 16 : std::clamp<int>(level, 2, 16);
        break;
    default:
        level_ = level;
    }
}

unsigned short ZuCompressMethod::getOptions() const
{
    return method_ == ZU_METHOD_PPMD && (level_ & ppmdOption) ? options_ + 0x100 : options_;
}

void ZuCompressMethod::setOptions(unsigned short options)
{
    options_ = options;
    if (method_ != ZU_METHOD_PPMD)
        return;
    level_ &= ~ppmdOption;
    // Values from 0x100 on don't fit into the byte. They are all kept as the one flag in the
    // level, and getOptions answers 0x100 for them.
    if (options >= 0x100) {
        level_ |= ppmdOption;
        options_ = 0;
    }
}

void ZuCompressMethod::setMethod(ZU_COMPRESS_METHOD method, unsigned short level, unsigned short options)
{
    setMethodID(method);
    setLevel(level);
    setOptions(options);
}

wchar_t const* ZuCompressMethod::getName(ZU_COMPRESS_METHOD method)
{
    return codecOf(method).name;
}

unsigned short ZuCompressMethod::getVersion(ZU_COMPRESS_METHOD method)
{
    return codecOf(method).version;
}

unsigned int ZuCompressMethod::getCapabilities(ZU_COMPRESS_METHOD method)
{
    return codecOf(method).capabilities;
}

unsigned int ZuCompressMethod::sizeMax(unsigned int) const
{
    return savedSize;
}

unsigned int ZuCompressMethod::load(void const* data, unsigned int size, unsigned int)
{
    if (!data || size == 0)
        throw ZuException(ZuStatus::missingObject);
    if (size < savedSize)
        throw ZuException(ZuStatus::invalidArgument);
    auto const* const bytes = static_cast<unsigned char const*>(data);
    auto level = loadLittleEndian<unsigned short>(bytes + 2);
    auto options = loadLittleEndian<unsigned short>(bytes + 4);

    setMethodID(static_cast<ZU_COMPRESS_METHOD>(bytes[0]));
    // save writes the packed level, other writers the arguments of setMethod.
    if ((method_ == ZU_METHOD_IMPLODE || method_ == ZU_METHOD_KVD_IMPLODE) && level <= 4)
        level *= 1024;
    // A saved level of 0x90 is split into level 16 and option 0x100. Left whole, it would be
    // clamped to 16 by setLevel and the flag would be lost.
    if (method_ == ZU_METHOD_PPMD && (level & ppmdOption)) {
        level &= ~ppmdOption;
        options |= 0x100;
    }
    setLevel(level);
    setOptions(options);
    return savedSize;
}

unsigned int ZuCompressMethod::save(void* data, unsigned int size, unsigned int flags) const
{
    if (!data || size == 0)
        throw ZuException(ZuStatus::missingObject);
    if (size < sizeMax(flags))
        throw ZuException(ZuStatus::invalidArgument);
    // A zero high byte follows each value, so that load can read level and options as 16-bit
    // little-endian numbers.
    unsigned char const saved[savedSize] = {method_, 0, level_, 0, options_, 0};
    std::ranges::copy(saved, static_cast<unsigned char*>(data));
    return savedSize;
}
