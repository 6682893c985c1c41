/*
 * Chooses a compression method by the properties of an item. A profile holds a default method and
 * a list of filters, each of which pairs an item filter with a method; the first filter that
 * matches decides. Both types save themselves as versioned records, with the filters nested inside
 * the profile's record in the order of the list.
 */
#include "archive/options/compress_profile.h"

#include "archive/options/record.h"

#include <algorithm>

namespace {

// Both records begin with it. Its type makes it two bytes, which the sizes below count on.
constexpr std::uint16_t recordVersion = 1;

} // namespace

ZuPtr<ZuCompressFilter> zuCreateCompressFilter(ZuItemFilter* filter)
{
    return makeObject<CompressFilter>(filter);
}

ZuPtr<ZuCompressProfile> zuCreateCompressProfile()
{
    return makeObject<CompressProfile>();
}

void* CompressFilter::getInterface(unsigned int id)
{
    // The item filter is a separate object that this one holds, not a base, so it has to be handed
    // out before partOf looks at this object's own interfaces.
    if (id == zuInterfaceNumber<ZuItemFilter>)
        return static_cast<ZuItemFilter*>(filter_);
    return partOf<ZuPersistMemory, ZuCompressFilter>(this, id);
}

unsigned int CompressFilter::sizeMax(unsigned int flags) const
{
    // 2 for the version.
    return 2 + method_.sizeMax(flags) + filter_->sizeMax(flags);
}

unsigned int CompressFilter::save(void* data, unsigned int size, unsigned int flags) const
{
    RecordWriter record(data, size, sizeMax(flags));
    record.put(recordVersion);
    record.put(method_, flags);
    record.put(*filter_, flags);
    return record.used();
}

unsigned int CompressFilter::load(void const* data, unsigned int size, unsigned int flags)
{
    RecordReader record(data, size);
    // Set before the version is checked, so a record of another version leaves deflate and a
    // filter for everything.
    method_ = ZuCompressMethod(ZU_METHOD_DEFLATE);
    // Makes a new filter to load into. Otherwise the record would overwrite one that the caller
    // may still be using elsewhere.
    setItemFilter(nullptr);
    if (record.take<std::uint16_t>() == recordVersion) {
        record.take(method_, flags);
        record.take(*filter_, flags);
    }
    return record.used();
}

void* CompressProfile::getInterface(unsigned int id)
{
    return partOf<ZuPersistMemory, ZuCompressProfile>(this, id);
}

// The try spans the whole body and turns the vector's bad_alloc into the library's exception; the
// one for a null filter passes through unchanged.
void CompressProfile::addFilter(ZuCompressFilter* filter)
try {
    if (!filter)
        throw ZuException(ZuStatus::invalidArgument);
    filters_.emplace_back(filter);
} catch (std::bad_alloc const&) {
    throw ZuException(ZuStatus::outOfMemory);
}

ZuPtr<ZuObjectIterator<ZuPtr<ZuCompressFilter>>> CompressProfile::getFilterIterator()
{
    // A list of its own: filters added or cleared later don't disturb a running iteration. The
    // filters themselves are shared, not copied.
    auto iterator = makeObject<ObjectIterator<ZuPtr<ZuCompressFilter>>>();
    for (auto const& filter : filters_)
        iterator->push_back(filter);
    return iterator;
}

// If two filters match, the one added earlier wins, so special filters belong before general ones.
// The result refers into that filter or this profile and must not outlive it.
ZuCompressMethod const& CompressProfile::getCompressMethod(ZuStat const& stat)
{
    auto const found =
        std::ranges::find_if(filters_, [&](auto const& filter) { return filter->getItemFilter()->isMatch(stat); });
    return found == filters_.end() ? method_ : (*found)->getCompressMethod();
}

unsigned int CompressProfile::sizeMax(unsigned int flags) const
{
    // 4 is two bytes of version and two for the number of filters.
    unsigned int size = 4 + recordTextSize(name_) + recordTextSize(description_) + method_.sizeMax(flags);
    for (auto const& filter : filters_)
        size += filter->sizeMax(flags);
    return size;
}

unsigned int CompressProfile::save(void* data, unsigned int size, unsigned int flags) const
{
    RecordWriter record(data, size, sizeMax(flags));
    record.put(recordVersion);
    record.putText(name_);
    record.putText(description_);
    record.put(method_, flags);
    record.put(static_cast<std::uint16_t>(filters_.size()));
    for (auto const& filter : filters_)
        record.put(*filter, flags);
    return record.used();
}

unsigned int CompressProfile::load(void const* data, unsigned int size, unsigned int flags)
{
    RecordReader record(data, size);
    name_.truncate(0);
    description_.truncate(0);
    filters_.clear();
    // Another version ends here after two bytes, with empty texts and no filters.
    if (record.take<std::uint16_t>() != recordVersion)
        return record.used();
    name_ = record.takeText().c_str();
    description_ = record.takeText().c_str();
    record.take(method_, flags);
    for (unsigned int left = record.take<std::uint16_t>(); left > 0; --left) {
        // A fresh object for each entry, as the list keeps a reference to it. Null gives it an
        // item filter that the record can fill.
        ZuPtr<ZuCompressFilter> const filter = zuCreateCompressFilter(nullptr);
        record.take(*filter, flags);
        addFilter(filter);
    }
    return record.used();
}
