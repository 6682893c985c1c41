#pragma once

#include <Brimcore/foundation/text_conversion.h>

#include <filesystem>

// For toolkit calls that want a path for as long as they last.
class WidePath {
public:
    WidePath(std::filesystem::path const& path) : text_(wideFromNative(path.native())) {}
    operator wchar_t const*() const { return text_.c_str(); }

private:
    std::wstring text_;
};
