/*
 * Declares a compression profile and the filters it consists of. Each filter ties a ZuItemFilter
 * to a method, and the profile asks its filters in turn before it falls back on its own method.
 * Objects are held by reference count, methods by value.
 */
#pragma once

#include <Brimcore/archive/options/compress_profile.h>

#include <vector>

class CompressFilter : public ZuCounted<ZuCompressFilter> {
public:
    // Uses the setter so that a null filter is replaced from the start.
    explicit CompressFilter(ZuItemFilter* filter) { setItemFilter(filter); }

    void* getInterface(unsigned int id) override;

    ZuCompressMethod const& getCompressMethod() override { return method_; }
    void setCompressMethod(ZuCompressMethod const& method) override { method_ = method; }
    void setCompressMethod(ZU_COMPRESS_METHOD method, unsigned short level, unsigned short options) override
    {
        method_.setMethod(method, level, options);
    }
    // Gives no reference of its own: setItemFilter or load may release the object behind the
    // pointer.
    ZuItemFilter* getItemFilter() override { return filter_; }
    // Null stands for a filter that takes everything.
    void setItemFilter(ZuItemFilter* filter) override { filter_ = filter ? ZuPtr(filter) : zuCreateItemFilter(); }

    unsigned int sizeMax(unsigned int flags) const override;
    unsigned int load(void const* data, unsigned int size, unsigned int flags) override;
    unsigned int save(void* data, unsigned int size, unsigned int flags) const override;

private:
    ZuCompressMethod method_;
    // Must not be null: sizeMax, save and load use it unchecked, and so does the profile when it
    // looks for a match.
    ZuPtr<ZuItemFilter> filter_;
};

class CompressProfile : public ZuCounted<ZuCompressProfile> {
public:
    void* getInterface(unsigned int id) override;

    wchar_t const* getName() override { return name_; }
    void setName(wchar_t const* name) override { name_ = name; }
    wchar_t const* getDescription() override { return description_; }
    void setDescription(wchar_t const* description) override { description_ = description; }
    ZuCompressMethod const& getCompressMethod() override { return method_; }
    void setCompressMethod(ZuCompressMethod const& method) override { method_ = method; }
    void addFilter(ZuCompressFilter* filter) override;
    ZuPtr<ZuObjectIterator<ZuPtr<ZuCompressFilter>>> getFilterIterator() override;
    void clearFilterList() override { filters_.clear(); }
    // Unlike the overload without arguments, this one asks the filters first.
    ZuCompressMethod const& getCompressMethod(ZuStat const& stat) override;

    unsigned int sizeMax(unsigned int flags) const override;
    unsigned int load(void const* data, unsigned int size, unsigned int flags) override;
    unsigned int save(void* data, unsigned int size, unsigned int flags) const override;

private:
    ZuString name_;
    ZuString description_;
    // Used when no filter matches.
    ZuCompressMethod method_;
    // The order is the priority. Filters are shared with the caller, so a change made to one after
    // addFilter takes effect here too.
    std::vector<ZuPtr<ZuCompressFilter>> filters_;
};
