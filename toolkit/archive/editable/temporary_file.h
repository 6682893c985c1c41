// A file that is gone with this object, unless it was moved into place before.

#pragma once

#include <Brimcore/foundation/wide_string.h>

class TemporaryFile {
public:
    // A name for one in a folder that nobody else can enter: the rights that it gets may be meant for another place
    // than everybody's temporary folder.
    static TemporaryFile inFolder(wchar_t const* folder);
    // Where it can take the target's place in one step. 1013 when the folder takes no file.
    static TemporaryFile beside(wchar_t const* target);
    ~TemporaryFile();
    TemporaryFile(TemporaryFile const&) = delete;
    TemporaryFile& operator=(TemporaryFile const&) = delete;

    wchar_t const* name() const { return name_; }

private:
    explicit TemporaryFile(ZuString name, ZuString folder = {}) : name_(std::move(name)), folder_(std::move(folder)) {}

    ZuString name_;
    ZuString folder_; // its own, if it has one
};
