// The settings of a self-extracting archive, and the block that holds them between the program and the archive.

#pragma once

#include <Brimcore/foundation/wide_string.h>
#include <Brimcore/zip/sfx_options.h>

#include <array>
#include <optional>

class ZipSfxOptions : public ZuCounted<ZuZipSfxOptions> {
public:
    static ZuPtr<ZipSfxOptions> create() { return makeObject<ZipSfxOptions>(); }

    void* getInterface(unsigned int id) override;

    // sfx_option_block.cpp
    bool load(ZuStream* program) override;
    void save(ZuStream* out) override;
    unsigned int getSize() override;

    unsigned int getPlatform(ZuStream* program, unsigned int hint) override;

    unsigned short getFlags() override { return flags_; }
    void setFlags(unsigned short flags) override { flags_ = flags; }
    wchar_t const* getDestination() override { return texts_[destination]; }
    void setDestination(wchar_t const* folder) override { texts_[destination] = folder; }
    wchar_t const* getProgramGroups() override { return texts_[programGroups]; }
    wchar_t const* getProgramGroupName() override;
    wchar_t const* getProgramGroupItems() override;
    void setProgramGroups(wchar_t const* groups) override { texts_[programGroups] = groups; }
    wchar_t const* getRegisterExtensions() override { return texts_[registerExtensions]; }
    wchar_t const* getRegisterExtensionsDisplay() override;
    void setRegisterExtensions(wchar_t const* extensions) override { texts_[registerExtensions] = extensions; }
    wchar_t const* getTitle() override { return texts_[title]; }
    void setTitle(wchar_t const* text) override { texts_[title] = text; }
    wchar_t const* getRunAfter() override { return texts_[runAfter]; }
    void setRunAfter(wchar_t const* command) override { texts_[runAfter] = command; }
    wchar_t const* getUIType() override { return texts_[userInterface]; }
    void setUIType(wchar_t const* type) override { texts_[userInterface] = type; }

    // Leaves out what the program can't do.
    void validate(ZuZipSfxEngine* engine);
    void clear();

private:
    // The texts by the tags of their records.
    enum Text : unsigned short {
        destination = 1,
        runAfter = 2,
        programGroups = 3,
        registerExtensions = 4,
        title = 5,
        userInterface = 6,
        textEnd
    };

    // The next block from the stream's position on; its size without what was read, or nothing. Format 0 is an old one.
    static std::optional<unsigned int> findSignVer(ZuStream* stream, unsigned int signature, int* format);
    bool readBlock(std::span<unsigned char const> block, int format);
    // Whether the lengths that the block told are possible.
    bool test(int format) const;
    bool isSaved(Text text) const;
    unsigned int codePage() const;

    unsigned short flags_ = ZuSfxFlag::utf8;
    std::array<ZuString, textEnd> texts_;
    // With the tag, as the records tell them; 0 for a text that came another way.
    std::array<unsigned int, textEnd> recordedLengths_{};
    // What stood where the block should end.
    unsigned int trailer_ = 0;

    // Made when they are asked for.
    ZuString groupName_, groupItems_, extensionList_;
};
