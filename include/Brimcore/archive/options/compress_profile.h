// Chooses a file's compression by its name, type, size and date.

#pragma once

#include <Brimcore/archive/options/item_filter.h>
#include <Brimcore/codecs/compress_method.h>

class BRIMCORE_API ZuCompressFilter : public ZuPersistMemory, public ZuObject {
public:
    virtual ZuCompressMethod const& getCompressMethod() = 0;
    virtual void setCompressMethod(ZuCompressMethod const& method) = 0;
    virtual void setCompressMethod(ZU_COMPRESS_METHOD method, unsigned short level, unsigned short options) = 0;
    virtual ZuItemFilter* getItemFilter() = 0;
    virtual void setItemFilter(ZuItemFilter* filter) = 0;

protected:
    virtual ~ZuCompressFilter() = default;
};

// The first filter that matches decides, else the profile's own method.
class BRIMCORE_API ZuCompressProfile : public ZuPersistMemory, public ZuObject {
public:
    virtual wchar_t const* getName() = 0;
    virtual void setName(wchar_t const* name) = 0;
    virtual wchar_t const* getDescription() = 0;
    virtual void setDescription(wchar_t const* description) = 0;
    virtual ZuCompressMethod const& getCompressMethod() = 0;
    virtual void setCompressMethod(ZuCompressMethod const& method) = 0;
    virtual void addFilter(ZuCompressFilter* filter) = 0;
    virtual ZuPtr<ZuObjectIterator<ZuPtr<ZuCompressFilter>>> getFilterIterator() = 0;
    virtual void clearFilterList() = 0;
    virtual ZuCompressMethod const& getCompressMethod(ZuStat const& stat) = 0;

protected:
    virtual ~ZuCompressProfile() = default;
};

BRIMCORE_FUNCTION ZuPtr<ZuCompressFilter> zuCreateCompressFilter(ZuItemFilter* filter);
BRIMCORE_FUNCTION ZuPtr<ZuCompressProfile> zuCreateCompressProfile();
