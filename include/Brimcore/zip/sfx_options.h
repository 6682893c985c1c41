// What a self-extracting ZIP archive tells the program in front of it. The settings stand in a block between the two.

#pragma once

#include <Brimcore/archive/sfx_engine.h>

// What a program can do; settings for anything else are left out of its block.
namespace ZuSfxCapability {

inline constexpr unsigned int userInterface = 0x0040;
inline constexpr unsigned int title = 0x0080;
inline constexpr unsigned int destination = 0x0100;
inline constexpr unsigned int runAfter = 0x0200;
inline constexpr unsigned int programGroups = 0x4000;
inline constexpr unsigned int registerExtensions = 0x8000;
inline constexpr unsigned int utf8 = 0x10000;

} // namespace ZuSfxCapability

class BRIMCORE_API ZuZipSfxEngine : public ZuSfxEngine {
public:
    // Bits of ZuSfxCapability; those from 0x400 to 0x2000 belong to the flags.
    virtual unsigned int getCapabilities() = 0;

protected:
    ~ZuZipSfxEngine() = default;
};

// The further flags are the program's own.
namespace ZuSfxFlag {

inline constexpr unsigned short runAfter = 0x0040;
inline constexpr unsigned short programGroups = 0x0100;
inline constexpr unsigned short utf8 = 0x0200;
inline constexpr unsigned short registerExtensions = 0x0400;

} // namespace ZuSfxFlag

// Texts may be null when they are empty.
class BRIMCORE_API ZuZipSfxOptions : public ZuSfxOptions {
public:
    virtual unsigned short getFlags() = 0;
    virtual void setFlags(unsigned short flags) = 0;
    virtual wchar_t const* getDestination() = 0;
    virtual void setDestination(wchar_t const* folder) = 0;
    // The group's name, a field for the program, and items as name(first,second), each followed by "|".
    virtual wchar_t const* getProgramGroups() = 0;
    virtual wchar_t const* getProgramGroupName() = 0;
    virtual wchar_t const* getProgramGroupItems() = 0;
    virtual void setProgramGroups(wchar_t const* groups) = 0;
    // Each begins with "^" or "$" and ends before a "|".
    virtual wchar_t const* getRegisterExtensions() = 0;
    virtual wchar_t const* getRegisterExtensionsDisplay() = 0;
    virtual void setRegisterExtensions(wchar_t const* extensions) = 0;
    virtual wchar_t const* getTitle() = 0;
    virtual void setTitle(wchar_t const* title) = 0;
    virtual wchar_t const* getRunAfter() = 0;
    virtual void setRunAfter(wchar_t const* command) = 0;
    virtual wchar_t const* getUIType() = 0;
    virtual void setUIType(wchar_t const* type) = 0;
    // Bytes that save writes, without those in front that align the block.
    virtual unsigned int getSize() = 0;

protected:
    virtual ~ZuZipSfxOptions() = default;
};

BRIMCORE_FUNCTION ZuPtr<ZuZipSfxOptions> zuCreateZipSfxOptions();
