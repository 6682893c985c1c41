// What the plug-in and the bridge call of each other: tables of functions in a fixed order. There is no virtual
// destructor among them, so that whoever implements one has to be final to delete itself.

#pragma once

#include <array>
#include <cstdint>

// Crosses the boundary to the plug-in as raw memory, so the order and widths of the fields matter:
// 4 + 2 + 2 + 8 bytes make 16 without padding.
struct InterfaceId {
    std::uint32_t first;
    std::uint16_t second, third;
    std::array<std::uint8_t, 8> rest;

    bool operator==(InterfaceId const&) const = default;
};

// Only two bytes of rest vary: the group goes to rest[3] and the number to rest[5], so group 6
// with number 0x60 gives {0, 0, 0, 6, 0, 0x60, 0, 0}.
constexpr InterfaceId pluginInterfaceId(std::uint8_t group, std::uint8_t number)
{
    return {0x23170F69, 0x40C1, 0x278A, {0, 0, 0, group, 0, number, 0, 0}};
}

// The format goes to rest[5], as the number does above; the 0x10 in rest[0] keeps these ids apart
// from those of pluginInterfaceId, which have 0 there.
constexpr InterfaceId archiveFormatId(std::uint8_t format)
{
    return {0x23170F69, 0x40C1, 0x278A, {0x10, 0, 0, 1, 0x10, format, 0, 0}};
}

// A value of one of several types. Texts belong to the plug-in's allocator.
struct PluginValue {
    static constexpr std::uint16_t text = 8;
    static constexpr std::uint16_t boolean = 11;
    static constexpr std::uint16_t number32 = 19;
    static constexpr std::uint16_t number64 = 21;
    static constexpr std::uint16_t fileTime = 64;

    // Tells which member of the union holds the value, by the constants above; check it before
    // reading the union.
    std::uint16_t type;
    // Together with type these fill 2 + 6 bytes and put the union at offset 8.
    std::uint16_t reserved[3];
    union {
        wchar_t* characters;
        std::int16_t truth;
        std::uint32_t small;
        std::uint64_t large;
    };
};
static_assert(sizeof(PluginValue) == 16);

// Its three functions take the first places in the table of each interface below. Functions are
// called by place, so adding, removing or reordering virtual ones sends calls to the wrong
// function. Failures go back as int, because an exception that leaves a noexcept function ends the
// program.
class IUnknown {
public:
    static constexpr InterfaceId id = {0, 0, 0, {0xC0, 0, 0, 0, 0, 0, 0, 0x46}};

    // By the rules of COM, a successful answer carries a reference that the caller has to give
    // back with Release.
    virtual int QueryInterface(InterfaceId const& wanted, void** object) noexcept = 0;
    virtual std::uint32_t AddRef() noexcept = 0;
    virtual std::uint32_t Release() noexcept = 0;

protected:
    ~IUnknown() = default;
};

class ISequentialInStream : public IUnknown {
public:
    static constexpr InterfaceId id = pluginInterfaceId(3, 1);

    virtual int Read(void* data, std::uint32_t size, std::uint32_t* processed) noexcept = 0;

protected:
    ~ISequentialInStream() = default;
};

// Inherits from the sequential stream, so Seek comes right behind Read: places 0 to 2 are those of
// IUnknown, Read is 3 and Seek is 4.
class IInStream : public ISequentialInStream {
public:
    static constexpr InterfaceId id = pluginInterfaceId(3, 3);

    virtual int Seek(std::int64_t offset, std::uint32_t origin, std::uint64_t* newPosition) noexcept = 0;

protected:
    ~IInStream() = default;
};

class ISequentialOutStream : public IUnknown {
public:
    static constexpr InterfaceId id = pluginInterfaceId(3, 2);

    virtual int Write(void const* data, std::uint32_t size, std::uint32_t* processed) noexcept = 0;

protected:
    ~ISequentialOutStream() = default;
};

class IProgress : public IUnknown {
public:
    static constexpr InterfaceId id = pluginInterfaceId(0, 5);

    virtual int SetTotal(std::uint64_t total) noexcept = 0;
    virtual int SetCompleted(std::uint64_t const* completed) noexcept = 0;

protected:
    ~IProgress() = default;
};

class IArchiveExtractCallback : public IProgress {
public:
    static constexpr InterfaceId id = pluginInterfaceId(6, 0x20);

    virtual int GetStream(std::uint32_t index, ISequentialOutStream** stream, std::int32_t askExtractMode) noexcept = 0;
    virtual int PrepareOperation(std::int32_t askExtractMode) noexcept = 0;
    virtual int SetOperationResult(std::int32_t result) noexcept = 0;

protected:
    ~IArchiveExtractCallback() = default;
};

// Has only IUnknown in common with IProgress, and its SetTotal and SetCompleted take other
// parameters. A class that implements both this and IArchiveExtractCallback has two IUnknown parts
// and must choose one when it converts itself.
class IArchiveOpenCallback : public IUnknown {
public:
    static constexpr InterfaceId id = pluginInterfaceId(6, 0x10);

    virtual int SetTotal(std::uint64_t const* files, std::uint64_t const* bytes) noexcept = 0;
    virtual int SetCompleted(std::uint64_t const* files, std::uint64_t const* bytes) noexcept = 0;

protected:
    ~IArchiveOpenCallback() = default;
};

class ICryptoGetTextPassword : public IUnknown {
public:
    static constexpr InterfaceId id = pluginInterfaceId(5, 0x10);

    virtual int CryptoGetTextPassword(wchar_t** password) noexcept = 0;

protected:
    ~ICryptoGetTextPassword() = default;
};

// The plug-in's own object for an archive, as far as it is needed here.
class IInArchive : public IUnknown {
public:
    static constexpr InterfaceId id = pluginInterfaceId(6, 0x60);

    virtual int Open(IInStream* stream, std::uint64_t const* maxStart, IArchiveOpenCallback* callback) noexcept = 0;
    virtual int Close() noexcept = 0;
    virtual int GetNumberOfItems(std::uint32_t* count) noexcept = 0;
    virtual int GetProperty(std::uint32_t index, std::uint32_t property, PluginValue* value) noexcept = 0;
    // Without indices, all items; their count is all ones then.
    virtual int Extract(std::uint32_t const* indices, std::uint32_t count, std::int32_t testMode,
                        IArchiveExtractCallback* callback) noexcept = 0;
    virtual int GetArchiveProperty(std::uint32_t property, PluginValue* value) noexcept = 0;

protected:
    ~IInArchive() = default;
};

// The plug-in's exported functions.
using CreateObjectFunction = int(InterfaceId const* formatId, InterfaceId const* interfaceId, void** object);
using GetModulePropFunction = int(std::uint32_t property, PluginValue* value);
using SysAllocStringFunction = wchar_t*(wchar_t const* text);
using VariantClearFunction = int(PluginValue* value);
