// What the engine leaves alone in both trees. Every rule looks at the last component of a path only.

#pragma once

#include <boost/filesystem/path.hpp>

#include <string>

namespace Daxel {

class IgnoredFiles {
public:
    // Links, marker files of the desktop, and all that isMetadata and isDropboxMetadata know.
    static bool ignore(boost::filesystem::path path);

    // What an office suite keeps beside an open document.
    static bool ignoreOfficeTempFile(boost::filesystem::path path);
    static bool actualIgnoreOfficeTempFile(boost::filesystem::path const& path);
    static bool isMsOfficeFile(std::wstring name);

    static bool weirdDBIconFile(std::wstring name);
    static bool eqNotFolder(boost::filesystem::path path, std::wstring name);

    // This system's own files; links too.
    static bool isMetadata(boost::filesystem::path path);
    // The cloud client's files; links too.
    static bool isDropboxMetadata(boost::filesystem::path path);
};

} // namespace Daxel
