/*
 * Decides whether what a ZuStat describes meets a set of criteria: type, size, dates and name
 * patterns. Each criterion has a stored value and a bit in usage_; the setters keep both in step,
 * and the match methods heed a value only while its bit is set. isMatch skips fields that the
 * ZuStat doesn't know and stops at the first criterion that fails. Patterns are brought to their
 * final form when they are added, according to the case flag, so that flag has to be set before
 * them.
 */
#include "archive/options/item_filter.h"

#include <Brimcore/foundation/file_names.h>

#include <algorithm>

namespace {

// Both the loops over dates and isDateType go by this list, so a type that is missing here is
// neither accepted nor tested.
constexpr ZU_DATE_TYPE dateTypes[] = {ZU_DATE_ACCESS, ZU_DATE_CREATE, ZU_DATE_MODIFY};

// The upper 16 bits hold a Unix mode, whose top four bits are the file type. For 0x41ED0000, a
// folder with mode 0755, the shift leaves 0x4. A regular file has 0x8 and falls to the default, as
// does a value without a mode.
unsigned int typeOf(unsigned int attributes)
{
    switch (attributes >> 28) {
    case 0x4:
        return ZuFileType::folder;
    case 0xA:
        return ZuFileType::symbolicLink;
    case 0x6:
        return ZuFileType::blockDevice;
    case 0x2:
        return ZuFileType::characterDevice;
    case 0x1:
        return ZuFileType::fifo;
    case 0xC:
        return ZuFileType::socket;
    default:
        return ZuFileType::file;
    }
}

} // namespace

ZuPtr<ZuItemFilter> zuCreateItemFilter()
{
    return ItemFilter::create();
}

ZuPtr<ItemFilter> ItemFilter::create()
{
    auto filter = makeObject<ItemFilter>();
    // This also sets the reference date to now; without it the newer and older spans would count
    // from an empty date.
    filter->reset();
    return filter;
}

void* ItemFilter::getInterface(unsigned int id)
{
    return partOf<ZuPersistMemory, ZuItemFilter>(this, id);
}

unsigned int ItemFilter::setUsageMask(unsigned int value, unsigned int mask)
{
    // Clears the bits of the mask and then sets those of the value: 0x5 with value 0x2 and mask
    // 0x3 becomes 0x4 and then 0x6.
    return usage_ = (usage_ & ~mask) | value;
}

unsigned int ItemFilter::setFilterFlags(unsigned int value, unsigned int mask)
{
    return flags_ = (flags_ & ~mask) | value;
}

unsigned int ItemFilter::Patterns::add(ZuString pattern)
try {
    // An empty pattern is sorted out first, so it doesn't reach findPattern, which throws on a
    // null pointer. The result 0 tells the callers that the list hasn't grown.
    if (pattern.empty() || findPattern(pattern, patterns_))
        return 0;
    patterns_.push_back(std::move(pattern));
    return 1;
} catch (std::bad_alloc const&) {
    throw ZuException(ZuStatus::outOfMemory);
}

unsigned int ItemFilter::Patterns::remove(ZuString const& pattern)
{
    auto const found = std::ranges::find(patterns_, pattern);
    if (found == patterns_.end())
        return 0;
    // Erasing one is enough, since add refuses duplicates.
    patterns_.erase(found);
    return 1;
}

void ItemFilter::Patterns::clear()
{
    patterns_.clear();
    list_.clear();
}

bool ItemFilter::Patterns::matches(wchar_t const* name) const
{
    // False for an empty list. An include criterion without patterns would therefore turn every
    // name away, and so the callers clear its usage bit when the list runs empty.
    return std::ranges::any_of(patterns_, [&](ZuString const& pattern) { return zuFileMatch(name, pattern, 0); });
}

std::vector<wchar_t> ItemFilter::Patterns::joined() const
{
    std::vector<wchar_t> all;
    for (ZuString const& pattern : patterns_) {
        std::wstring_view const text = pattern.view();
        all.insert(all.end(), text.begin(), text.end());
        all.push_back(0);
    }
    return all;
}

wchar_t const* ItemFilter::Patterns::list()
{
    if (patterns_.empty())
        return nullptr;
    // Built anew on each call, so the pointer from an earlier call can't be used after this one.
    // The patterns *.txt and *.doc give *.txt, 0, *.doc, 0, 0, which is 13 characters; the last 0
    // ends the list.
    list_ = joined();
    list_.push_back(0);
    return list_.data();
}

unsigned int ItemFilter::findPattern(wchar_t const* pattern, std::vector<ZuString> const& list)
{
    if (!pattern)
        throw ZuException(ZuStatus::invalidArgument);
    return std::ranges::find(list, std::wstring_view(pattern), &ZuString::view) != list.end();
}

unsigned int ItemFilter::trimPattern(ZuString& text) const
{
    // Without the case flag, patterns are stored in lower case, and isNameMatch lowers the name as
    // well. A pattern that was stored while the flag was on keeps its capitals if the flag is
    // cleared later, and then can't equal a lowered name.
    if (!(flags_ & caseSensitive))
        text.toLower();
    // A loop, because several may follow each other: docs// becomes docs. A lone slash becomes
    // empty, and add then refuses it.
    while (text.endsWith(L'/'))
        text.truncate(text.length() - 1);
    return text.length();
}

ZuString ItemFilter::normalised(wchar_t const* pattern) const
{
    if (!pattern)
        throw ZuException(ZuStatus::invalidArgument);
    // Works on a copy, so the caller's text stays as it is. Adding and removing both pass through
    // here, so Docs/ removes what Docs/ added as long as the case flag hasn't changed in between.
    ZuString text = pattern;
    trimPattern(text);
    return text;
}

unsigned int ItemFilter::addIncludePattern(wchar_t const* pattern)
{
    unsigned int const added = include_.add(normalised(pattern));
    if (added)
        use(ZuFilterUse::includePatterns, true);
    return added;
}

unsigned int ItemFilter::removeIncludePattern(wchar_t const* pattern)
{
    unsigned int const removed = include_.remove(normalised(pattern));
    // Looks at the list and not at the result, so the bit also goes off when the pattern wasn't
    // found and the list was empty anyway.
    if (include_.empty())
        use(ZuFilterUse::includePatterns, false);
    return removed;
}

unsigned int ItemFilter::addExcludePattern(wchar_t const* pattern)
{
    unsigned int const added = exclude_.add(normalised(pattern));
    if (added)
        use(ZuFilterUse::excludePatterns, true);
    return added;
}

unsigned int ItemFilter::removeExcludePattern(wchar_t const* pattern)
{
    unsigned int const removed = exclude_.remove(normalised(pattern));
    if (exclude_.empty())
        use(ZuFilterUse::excludePatterns, false);
    return removed;
}

unsigned int ItemFilter::setPatterns(Patterns& patterns, unsigned int bit, wchar_t const* list)
{
    // The old patterns go in any case, so a null or empty list simply switches the criterion off.
    patterns.clear();
    unsigned int added = 0;
    // Each step passes one pattern and its 0, and the empty text after the last pattern ends the
    // loop. The list therefore needs two zeros at its end.
    for (; list && *list; list += std::wcslen(list) + 1)
        added += patterns.add(normalised(list));
    use(bit, added != 0);
    return added;
}

unsigned int ItemFilter::setIncludePattern(wchar_t const* list)
{
    return setPatterns(include_, ZuFilterUse::includePatterns, list);
}

unsigned int ItemFilter::setExcludePattern(wchar_t const* list)
{
    return setPatterns(exclude_, ZuFilterUse::excludePatterns, list);
}

void ItemFilter::setIncludeFileTypes(unsigned int types)
{
    includeTypes_ = types;
    // No type at all means no criterion, rather than one that nothing can meet.
    use(ZuFilterUse::includeTypes, types != 0);
}

void ItemFilter::setExcludeFileTypes(unsigned int types)
{
    excludeTypes_ = types;
    use(ZuFilterUse::excludeTypes, types != 0);
}

void ItemFilter::setMinSize(unsigned long long size)
{
    minSize_ = size;
    use(ZuFilterUse::minSize, size != 0);
}

void ItemFilter::setMaxSize(unsigned long long size)
{
    maxSize_ = size;
    // The largest value stands for no limit, just as 0 does for the smallest size.
    use(ZuFilterUse::maxSize, size != ~0ULL);
}

ItemFilter::DateRange& ItemFilter::range(ZU_DATE_TYPE type)
{
    return type == ZU_DATE_ACCESS ? accessed_ : type == ZU_DATE_CREATE ? created_ : modified_;
}

namespace {

bool isDateType(ZU_DATE_TYPE type)
{
    // The setters silently ignore a type that isn't exactly one of the three. Without this test
    // range() would take it for the modification date, and the shift would set foreign usage bits.
    return std::ranges::find(dateTypes, type) != std::end(dateTypes);
}

} // namespace

void ItemFilter::setMinDate(ZuDate const& date, ZU_DATE_TYPE type)
{
    if (!isDateType(type))
        return;
    range(type).min = date;
    // The date types serve as bits, and each kind of limit has its own shift, so every pair of
    // type and limit gets its own bit. An empty date switches the limit off.
    use(type << ZuFilterUse::minDateShift, date != ZuDate());
}

void ItemFilter::setMaxDate(ZuDate const& date, ZU_DATE_TYPE type)
{
    if (!isDateType(type))
        return;
    range(type).max = date;
    use(type << ZuFilterUse::maxDateShift, date != ZuDate());
}

void ItemFilter::setNewerDate(ZuDateSpan const& span, ZU_DATE_TYPE type)
{
    if (!isDateType(type))
        return;
    range(type).newer = span;
    // A span of zero is a valid limit and keeps the bit on. To switch it off, the caller changes
    // the usage mask or calls reset.
    use(type << ZuFilterUse::newerShift, true);
}

void ItemFilter::setOlderDate(ZuDateSpan const& span, ZU_DATE_TYPE type)
{
    if (!isDateType(type))
        return;
    range(type).older = span;
    use(type << ZuFilterUse::olderShift, true);
}

void ItemFilter::setRelativeDate(ZuDate const& date)
{
    reference_ = date;
    // The day's limits are worked out here once, so reference_ must not be changed without them.
    dayStart_ = ZuDate(date.getDosDate(), static_cast<unsigned short>(0));
    // DOS time packs hours, minutes and steps of two seconds: 23 << 11 is 0xB800, 59 << 5 is 0x760
    // and 58 / 2 is 0x1D, which add up to 0xBF7D. A second 59 can't be expressed.
    constexpr unsigned short lastSecond = 0xBF7D; // 23:59:58
    dayEnd_ = ZuDate(date.getDosDate(), lastSecond);
}

bool ItemFilter::matchesType(unsigned int attributes) const
{
    unsigned int const type = typeOf(attributes);
    bool const isHidden = (attributes & ZuAttribute::hidden) != 0;
    bool const include = (usage_ & ZuFilterUse::includeTypes) != 0;
    bool const exclude = (usage_ & ZuFilterUse::excludeTypes) != 0;

    bool match = (!include || (includeTypes_ & type)) && !(exclude && (excludeTypes_ & type));
    // A hidden entry whose own type isn't included still passes when hidden is included and plain
    // files aren't. With hidden alone, a hidden folder passes and a visible file doesn't; with
    // file and hidden together, a hidden folder fails.
    if (include && !match)
        match = isHidden && (includeTypes_ & (ZuFileType::file | ZuFileType::hidden)) == ZuFileType::hidden;
    else if (include)
        match = !isHidden || (includeTypes_ & ZuFileType::hidden);
    return match && !(exclude && (excludeTypes_ & (isHidden ? ZuFileType::hidden : type)));
}

bool ItemFilter::matchesDate(ZuStat const& stat, ZU_DATE_TYPE type)
{
    // The usage bits of a ZuStat's dates are the date types, shifted.
    if (!stat.knows(static_cast<unsigned short>(type << 2)))
        return true;
    ZuDate date;
    stat.getDate(date, type);
    // For a date that isn't known the method has already answered true, so a limit never rejects
    // an entry for lack of information.
    DateRange const& limits = range(type);
    auto const uses = [&](unsigned int shift) { return (usage_ & (type << shift)) != 0; };
    if (uses(ZuFilterUse::minDateShift) && date < limits.min)
        return false;
    // The upper limit is exclusive while the lower one is inclusive: with 1 May and 2 May,
    // midnight of 1 May passes and midnight of 2 May doesn't.
    if (uses(ZuFilterUse::maxDateShift) && date >= limits.max)
        return false;
    // With a reference of 10 May 15:00 and a span of one day, the date must be 9 May 15:00 or
    // later; counted from the start of the day, 9 May 0:00 is enough.
    if (uses(ZuFilterUse::newerShift) && date < ((flags_ & newerFromDayStart) ? dayStart_ : reference_) - limits.newer)
        return false;
    // The same reference and span let through what is before 9 May 15:00, or before 9 May 23:59:58
    // when counted from the end of the day.
    return !uses(ZuFilterUse::olderShift) || date < ((flags_ & olderFromDayEnd) ? dayEnd_ : reference_) - limits.older;
}

bool ItemFilter::isMatch(ZuStat const& stat)
{
    if (stat.knows(ZuStatField::attributes) && !matchesType(stat.getAttributes()))
        return false;
    // Both limits are inclusive, so equal limits of 100 let through a size of exactly 100.
    if (stat.knows(ZuStatField::size)) {
        if ((usage_ & ZuFilterUse::minSize) && stat.getSize() < minSize_)
            return false;
        if ((usage_ & ZuFilterUse::maxSize) && stat.getSize() > maxSize_)
            return false;
    }
    if (!std::ranges::all_of(dateTypes, [&](ZU_DATE_TYPE type) { return matchesDate(stat, type); }))
        return false;
    // With both lists empty the name isn't tested, even if a caller has set a pattern bit by hand
    // through the usage mask.
    if (!stat.knows(ZuStatField::name) || (include_.empty() && exclude_.empty()))
        return true;
    return isNameMatch(stat.getName().str() ? stat.getName().str() : L"");
}

bool ItemFilter::isNameMatch(wchar_t const* name)
{
    if (!name)
        throw ZuException(ZuStatus::invalidArgument);
    ZuString text = name;
    if (!(flags_ & caseSensitive))
        text.toLower();
    while (text.endsWith(L'\\'))
        text.truncate(text.length() - 1);
    wchar_t const* const wanted = text.str() ? text.str() : L"";
    // A name has to meet one include pattern and no exclude pattern, so exclusion wins where both
    // match.
    if ((usage_ & ZuFilterUse::includePatterns) && !include_.matches(wanted))
        return false;
    return !((usage_ & ZuFilterUse::excludePatterns) && exclude_.matches(wanted));
}

void ItemFilter::reset()
{
    usage_ = 0;
    flags_ = caseSensitive;
    include_.clear();
    exclude_.clear();
    includeTypes_ = excludeTypes_ = 0;
    minSize_ = 0;
    maxSize_ = ~0ULL;
    modified_ = created_ = accessed_ = {};
    setRelativeDate(ZuDate::currentTime());
}

void ItemFilter::merge(ZuItemFilter* other, unsigned int mask)
{
    if (!other)
        throw ZuException(ZuStatus::invalidArgument);
    // Flags are only added, and before the patterns, because addIncludePattern and
    // addExcludePattern trim by them.
    flags_ |= other->getFilterFlags();
    unsigned int const wanted = other->getUsageMask() & mask;
    auto const eachPattern = [](wchar_t const* list, auto const& add) {
        for (; list && *list; list += std::wcslen(list) + 1)
            add(list);
    };
    // Patterns join those already here and duplicates drop out; types, sizes and dates from the
    // other filter replace the present values.
    if (wanted & ZuFilterUse::includePatterns)
        eachPattern(other->getIncludePattern(), [&](wchar_t const* pattern) { addIncludePattern(pattern); });
    if (wanted & ZuFilterUse::excludePatterns)
        eachPattern(other->getExcludePattern(), [&](wchar_t const* pattern) { addExcludePattern(pattern); });
    if (wanted & ZuFilterUse::includeTypes)
        setIncludeFileTypes(other->getIncludeFileTypes());
    if (wanted & ZuFilterUse::excludeTypes)
        setExcludeFileTypes(other->getExcludeFileTypes());
    if (wanted & ZuFilterUse::minSize)
        setMinSize(other->getMinSize());
    if (wanted & ZuFilterUse::maxSize)
        setMaxSize(other->getMaxSize());
    for (ZU_DATE_TYPE const type : dateTypes) {
        if (wanted & (type << ZuFilterUse::minDateShift))
            setMinDate(other->getMinDate(type), type);
        if (wanted & (type << ZuFilterUse::maxDateShift))
            setMaxDate(other->getMaxDate(type), type);
        if (wanted & (type << ZuFilterUse::olderShift))
            setOlderDate(other->getOlderDate(type), type);
        if (wanted & (type << ZuFilterUse::newerShift))
            setNewerDate(other->getNewerDate(type), type);
        // A span means nothing without the date from which it counts.
        if (wanted & (type << ZuFilterUse::olderShift | type << ZuFilterUse::newerShift))
            setRelativeDate(other->getRelativeDate());
    }
    // Without a pattern to meet, the criterion would leave everything out.
    use(ZuFilterUse::includePatterns, (usage_ & ZuFilterUse::includePatterns) && !include_.empty());
    use(ZuFilterUse::excludePatterns, (usage_ & ZuFilterUse::excludePatterns) && !exclude_.empty());
}
