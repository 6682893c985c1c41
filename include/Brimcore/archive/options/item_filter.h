// Selects files and items by name, type, size and date.

#pragma once

#include <Brimcore/foundation/item_stat.h>
#include <Brimcore/foundation/object_interfaces.h>

// The criteria in force. Dates have a bit for each ZU_DATE_TYPE, shifted.
namespace ZuFilterUse {

inline constexpr unsigned int includePatterns = 0x1;
inline constexpr unsigned int excludePatterns = 0x2;
inline constexpr unsigned int includeTypes = 0x4;
inline constexpr unsigned int excludeTypes = 0x8;
inline constexpr unsigned int minSize = 0x10;
inline constexpr unsigned int maxSize = 0x20;
inline constexpr unsigned int minDateShift = 8;
inline constexpr unsigned int maxDateShift = 12;
inline constexpr unsigned int olderShift = 16;
inline constexpr unsigned int newerShift = 20;

} // namespace ZuFilterUse

namespace ZuFileType {

inline constexpr unsigned int hidden = 0x0002;
inline constexpr unsigned int folder = 0x0010;
inline constexpr unsigned int file = 0x0080;
inline constexpr unsigned int blockDevice = 0x0100;
inline constexpr unsigned int characterDevice = 0x0200;
inline constexpr unsigned int symbolicLink = 0x0400;
inline constexpr unsigned int fifo = 0x1000;
inline constexpr unsigned int socket = 0x2000;

} // namespace ZuFileType

// Lists of patterns are handed over as texts that each end in 0, with one more 0 behind the last.
class BRIMCORE_API ZuItemFilter : public ZuPersistMemory, public ZuObject {
public:
    enum Flag : unsigned int { caseSensitive = 1, newerFromDayStart = 2, olderFromDayEnd = 4 };

    virtual unsigned int getUsageMask() = 0;
    virtual void setUsageMask(unsigned int mask) = 0;
    virtual unsigned int setUsageMask(unsigned int value, unsigned int mask) = 0;
    virtual unsigned int getFilterFlags() = 0;
    virtual void setFilterFlags(unsigned int flags) = 0;
    virtual unsigned int setFilterFlags(unsigned int value, unsigned int mask) = 0;
    virtual wchar_t const* getName() = 0;
    virtual void setName(wchar_t const* name) = 0;
    virtual wchar_t const* getDescription() = 0;
    virtual void setDescription(wchar_t const* description) = 0;
    virtual wchar_t const* getIncludePattern() = 0;
    virtual unsigned int addIncludePattern(wchar_t const* pattern) = 0;
    virtual unsigned int removeIncludePattern(wchar_t const* pattern) = 0;
    virtual unsigned int setIncludePattern(wchar_t const* list) = 0;
    virtual wchar_t const* getExcludePattern() = 0;
    virtual unsigned int addExcludePattern(wchar_t const* pattern) = 0;
    virtual unsigned int removeExcludePattern(wchar_t const* pattern) = 0;
    virtual unsigned int setExcludePattern(wchar_t const* list) = 0;
    virtual unsigned int getIncludeFileTypes() = 0;
    virtual void setIncludeFileTypes(unsigned int types) = 0;
    virtual unsigned int getExcludeFileTypes() = 0;
    virtual void setExcludeFileTypes(unsigned int types) = 0;
    virtual unsigned long long getMinSize() = 0;
    virtual void setMinSize(unsigned long long size) = 0;
    virtual unsigned long long getMaxSize() = 0;
    virtual void setMaxSize(unsigned long long size) = 0;
    virtual ZuDate const& getMinDate(ZU_DATE_TYPE type) = 0;
    virtual void setMinDate(ZuDate const& date, ZU_DATE_TYPE type) = 0;
    virtual ZuDate const& getMaxDate(ZU_DATE_TYPE type) = 0;
    virtual void setMaxDate(ZuDate const& date, ZU_DATE_TYPE type) = 0;
    virtual ZuDateSpan const& getNewerDate(ZU_DATE_TYPE type) = 0;
    virtual void setNewerDate(ZuDateSpan const& span, ZU_DATE_TYPE type) = 0;
    virtual ZuDateSpan const& getOlderDate(ZU_DATE_TYPE type) = 0;
    virtual void setOlderDate(ZuDateSpan const& span, ZU_DATE_TYPE type) = 0;
    // The point from which the spans count.
    virtual ZuDate const& getRelativeDate() = 0;
    virtual void setRelativeDate(ZuDate const& date) = 0;
    virtual bool isMatch(ZuStat const& stat) = 0;
    virtual bool isNameMatch(wchar_t const* name) = 0;
    virtual void reset() = 0;
    // Adds the criteria of other that mask names.
    virtual void merge(ZuItemFilter* other, unsigned int mask) = 0;

protected:
    virtual ~ZuItemFilter() = default;
};

BRIMCORE_FUNCTION ZuPtr<ZuItemFilter> zuCreateItemFilter();
