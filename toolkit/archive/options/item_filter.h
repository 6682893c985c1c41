/*
 * Holds the criteria by which files are picked and offers them through the ZuItemFilter interface.
 * The getters return a stored value whether or not its usage bit is set, so getUsageMask tells
 * which values count. The pattern lists are kept by a small class of their own, which also owns
 * the buffer that the pattern getters hand out; those getters write to it, so they aren't mere
 * reads.
 */
#pragma once

#include <Brimcore/archive/options/item_filter.h>

#include <vector>

// Made through create(), which calls reset; the member defaults alone leave the reference date
// unset.
class ItemFilter : public ZuCounted<ZuItemFilter> {
public:
    static ZuPtr<ItemFilter> create();

    void* getInterface(unsigned int id) override;

    unsigned int getUsageMask() override { return usage_; }
    // Replaces the bits and leaves the values alone, so a criterion can be switched off and on
    // again without losing its limit.
    void setUsageMask(unsigned int mask) override { usage_ = mask; }
    unsigned int setUsageMask(unsigned int value, unsigned int mask) override;
    unsigned int getFilterFlags() override { return flags_; }
    // Patterns that are already stored aren't converted to suit the new flags.
    void setFilterFlags(unsigned int flags) override { flags_ = flags; }
    unsigned int setFilterFlags(unsigned int value, unsigned int mask) override;
    wchar_t const* getName() override { return name_; }
    void setName(wchar_t const* name) override { name_ = name; }
    wchar_t const* getDescription() override { return description_; }
    void setDescription(wchar_t const* description) override { description_ = description; }
    // The pointer belongs to the filter and holds until the next call or until the list is cleared
    // or set anew. It is null when there are no patterns.
    wchar_t const* getIncludePattern() override { return include_.list(); }
    unsigned int addIncludePattern(wchar_t const* pattern) override;
    unsigned int removeIncludePattern(wchar_t const* pattern) override;
    unsigned int setIncludePattern(wchar_t const* list) override;
    wchar_t const* getExcludePattern() override { return exclude_.list(); }
    unsigned int addExcludePattern(wchar_t const* pattern) override;
    unsigned int removeExcludePattern(wchar_t const* pattern) override;
    unsigned int setExcludePattern(wchar_t const* list) override;
    unsigned int getIncludeFileTypes() override { return includeTypes_; }
    void setIncludeFileTypes(unsigned int types) override;
    unsigned int getExcludeFileTypes() override { return excludeTypes_; }
    void setExcludeFileTypes(unsigned int types) override;
    unsigned long long getMinSize() override { return minSize_; }
    void setMinSize(unsigned long long size) override;
    unsigned long long getMaxSize() override { return maxSize_; }
    void setMaxSize(unsigned long long size) override;
    ZuDate const& getMinDate(ZU_DATE_TYPE type) override { return range(type).min; }
    void setMinDate(ZuDate const& date, ZU_DATE_TYPE type) override;
    ZuDate const& getMaxDate(ZU_DATE_TYPE type) override { return range(type).max; }
    void setMaxDate(ZuDate const& date, ZU_DATE_TYPE type) override;
    ZuDateSpan const& getNewerDate(ZU_DATE_TYPE type) override { return range(type).newer; }
    void setNewerDate(ZuDateSpan const& span, ZU_DATE_TYPE type) override;
    ZuDateSpan const& getOlderDate(ZU_DATE_TYPE type) override { return range(type).older; }
    void setOlderDate(ZuDateSpan const& span, ZU_DATE_TYPE type) override;
    ZuDate const& getRelativeDate() override { return reference_; }
    void setRelativeDate(ZuDate const& date) override;
    bool isMatch(ZuStat const& stat) override;
    bool isNameMatch(wchar_t const* name) override;
    void reset() override;
    void merge(ZuItemFilter* other, unsigned int mask) override;

    // Makes a pattern what add would keep of it, and answers its length.
    BRIMCORE_API unsigned int trimPattern(ZuString& text) const;
    // 1 when the list has the pattern.
    BRIMCORE_API static unsigned int findPattern(wchar_t const* pattern, std::vector<ZuString> const& list);

    unsigned int sizeMax(unsigned int flags) const override;
    unsigned int load(void const* data, unsigned int size, unsigned int flags) override;
    unsigned int save(void* data, unsigned int size, unsigned int flags) const override;

private:
    // Patterns in the order in which they came, and the list that is handed out.
    class Patterns {
    public:
        unsigned int add(ZuString pattern);
        unsigned int remove(ZuString const& pattern);
        void clear();
        bool empty() const { return patterns_.empty(); }
        bool matches(wchar_t const* name) const;
        wchar_t const* list();
        // The patterns one after the other, each with its 0.
        std::vector<wchar_t> joined() const;

    private:
        // Already trimmed, never empty and without duplicates, since add is the one way in.
        std::vector<ZuString> patterns_;
        // A buffer for list() alone; it isn't updated when a pattern is added or removed, so
        // matching doesn't use it.
        std::vector<wchar_t> list_;
    };

    // An entry passes with a date from min up to but not including max. The two spans are
    // subtracted from the reference date at the time of matching, so a new reference moves their
    // limits.
    struct DateRange {
        ZuDate min, max;
        ZuDateSpan newer, older;
    };

    // The modification's stand in for a type that doesn't exist.
    DateRange& range(ZU_DATE_TYPE type);
    // Switches the given bits and keeps the rest: 0x5 with bits 0x4 becomes 0x1 when off and stays
    // 0x5 when on.
    void use(unsigned int bits, bool on) { usage_ = (usage_ & ~bits) | (on ? bits : 0); }
    ZuString normalised(wchar_t const* pattern) const;
    // Shared by the include and exclude lists; the bit is the usage bit that belongs to the list
    // passed in. Answers how many patterns were really added, so a, a/ and b count as 2.
    unsigned int setPatterns(Patterns& patterns, unsigned int bit, wchar_t const* list);
    bool matchesType(unsigned int attributes) const;
    // Not const because range() hands out a reference that can be changed.
    bool matchesDate(ZuStat const& stat, ZU_DATE_TYPE type);

    ZuString name_;
    ZuString description_;
    unsigned int usage_ = 0;
    unsigned int flags_ = caseSensitive;
    Patterns include_;
    Patterns exclude_;
    // One bit for each ZuFileType, where hidden counts as a type of its own beside file or folder.
    unsigned int includeTypes_ = 0;
    unsigned int excludeTypes_ = 0;
    unsigned long long minSize_ = 0;
    // No limit, and the value for which setMaxSize clears the usage bit.
    unsigned long long maxSize_ = ~0ULL;
    DateRange modified_;
    DateRange created_;
    DateRange accessed_;
    ZuDate reference_;
    // This and the next are derived from reference_ by setRelativeDate and aren't set anywhere
    // else.
    ZuDate dayStart_;
    ZuDate dayEnd_;
};
