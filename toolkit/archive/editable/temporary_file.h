// A file that is gone with this object, unless it was moved into place before.

#pragma once

#include <Brimcore/foundation/wide_string.h>

class TemporaryFile {
public:
    static TemporaryFile inFolder(wchar_t const* folder);
    // Where it can take the target's place in one step. 1013 when the folder takes no file.
    static TemporaryFile beside(wchar_t const* target);
    ~TemporaryFile();
    TemporaryFile(TemporaryFile const&) = delete;
    TemporaryFile& operator=(TemporaryFile const&) = delete;

    wchar_t const* name() const { return name_; }

private:
    explicit TemporaryFile(ZuString name) : name_(std::move(name)) {}

    ZuString name_;
};
