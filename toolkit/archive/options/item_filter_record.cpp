/*
 * Writes a filter to a flat record and reads it back. save and load must go through the fields in
 * the same order, and fixedSize has to follow each change of that order or of a width. Name,
 * description and reference date aren't part of the record, so spans in a loaded filter count from
 * the time of loading.
 */
#include "archive/options/item_filter.h"

#include "archive/options/record.h"

namespace {

constexpr std::uint16_t recordVersion = 1;
// Version 2, usage and flags 8, two block sizes 4, two type masks 8, two sizes 16, six dates 48
// and six spans 48 bytes make 134.
constexpr unsigned int fixedSize = 134;

// A list of patterns takes 4 bytes a character, with one more 0 than is handed out.
unsigned int blockSize(std::vector<wchar_t> const& joined)
{
    // The pattern *.txt is joined to 6 characters, so its block takes (6 + 2) * 4 = 32 bytes. An
    // empty list takes none.
    std::size_t const size = joined.empty() ? 0 : (joined.size() + 2) * sizeof(wchar_t);
    // The size is stored in 16 bits, so a joined list may have at most 16381 characters: (16381 +
    // 2) * 4 is 65532.
    if (size > UINT16_MAX)
        throw ZuException(ZuStatus::invalidArgument);
    return size;
}

void putPatterns(RecordWriter& record, std::vector<wchar_t> joined)
{
    unsigned int const size = blockSize(joined);
    record.put(static_cast<std::uint16_t>(size));
    // Fills up with the closing zeros, which is why the list is taken by value and its size is
    // worked out first.
    joined.resize(size / sizeof(wchar_t));
    for (wchar_t const character : joined)
        record.put(static_cast<std::uint32_t>(character));
}

// Ends in two zeros, whatever the block holds.
std::vector<wchar_t> takePatterns(RecordReader& record)
{
    unsigned int const size = record.take<std::uint16_t>();
    // The copy stays at the start of the block while record moves past all of it. A size that
    // isn't a multiple of 4 thus doesn't shift the fields behind it: of 6 bytes one character is
    // read and 6 are passed.
    RecordReader block = record;
    record.take(size);
    std::vector<wchar_t> list;
    for (unsigned int i = 0; i < size / sizeof(wchar_t); ++i)
        list.push_back(static_cast<wchar_t>(block.take<std::uint32_t>()));
    list.resize(list.size() + 2);
    return list;
}

} // namespace

unsigned int ItemFilter::sizeMax(unsigned int) const
{
    return fixedSize + blockSize(include_.joined()) + blockSize(exclude_.joined());
}

unsigned int ItemFilter::save(void* data, unsigned int size, unsigned int flags) const
{
    // sizeMax throws for a list that is too long, so this happens before anything is written.
    RecordWriter record(data, size, sizeMax(flags));
    record.put(recordVersion);
    record.put(usage_);
    record.put(flags_);
    putPatterns(record, include_.joined());
    putPatterns(record, exclude_.joined());
    record.put(includeTypes_);
    record.put(excludeTypes_);
    record.put(minSize_);
    record.put(maxSize_);
    for (DateRange const* const range : {&modified_, &created_, &accessed_}) {
        record.put(range->min.getFileTime());
        record.put(range->max.getFileTime());
    }
    // Spans are kept in whole seconds and come after all the dates, not next to the dates of their
    // type.
    for (DateRange const* const range : {&modified_, &created_, &accessed_}) {
        record.put(static_cast<unsigned long long>(range->newer.getTotalSeconds()));
        record.put(static_cast<unsigned long long>(range->older.getTotalSeconds()));
    }
    return record.used();
}

unsigned int ItemFilter::load(void const* data, unsigned int size, unsigned int)
{
    RecordReader record(data, size);
    // An unknown version leaves the filter in this state, with its former criteria gone.
    reset();
    if (record.take<std::uint16_t>() != recordVersion)
        return record.used();
    unsigned int const usage = record.take<std::uint32_t>();
    // Has to come before the patterns, which are trimmed by the case flag as they are added.
    flags_ = record.take<std::uint32_t>();
    setIncludePattern(takePatterns(record).data());
    setExcludePattern(takePatterns(record).data());
    includeTypes_ = record.take<std::uint32_t>();
    excludeTypes_ = record.take<std::uint32_t>();
    minSize_ = record.take<std::uint64_t>();
    maxSize_ = record.take<std::uint64_t>();
    auto const takeDate = [&] {
        // Taken in a statement of its own, so that the low half is surely read first.
        auto const low = record.take<std::uint32_t>();
        return ZuDate(_FILETIME{low, record.take<std::uint32_t>()});
    };
    for (DateRange* const range : {&modified_, &created_, &accessed_}) {
        range->min = takeDate();
        range->max = takeDate();
    }
    for (DateRange* const range : {&modified_, &created_, &accessed_}) {
        // Back to a signed number, so that a negative span survives the round trip.
        range->newer = static_cast<long long>(record.take<std::uint64_t>());
        range->older = static_cast<long long>(record.take<std::uint64_t>());
    }
    // Set last, because setIncludePattern and setExcludePattern switch their own bits, while the
    // saved mask may have a criterion off although its value is there.
    usage_ = usage;
    return record.used();
}
