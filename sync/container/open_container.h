// How the copy handler reads a container. Whoever can write to the cloud folder can put anything into one, without a
// key, so this takes what a container is made of and nothing else.

#pragma once

#include "container/one_file_job.h"

#include <Brimcore/archive/extract_archive.h>

#include <boost/filesystem/path.hpp>

#include <cstdint>
#include <ctime>
#include <string>

namespace Daxel {

// Opened once for all questions: the cloud client may put another container in its place at any moment. What answers an
// int answers like the functions of one_file_zip.h.
class OpenContainer {
public:
    explicit OpenContainer(boost::filesystem::path path);

    boost::filesystem::path const& path() const { return path_; }

    int readAssetEntry(std::string& text);

    // What the archive's directory says of the container's file.
    struct FileFacts {
        std::time_t savedAt = 0; // 0 when it doesn't tell
        std::uintmax_t size = 0;
        std::uint32_t checkSum = 0;
    };
    int readFacts(FileFacts& facts);

    // Whether the file can be decrypted with the password. Reads only its beginning.
    bool opensWith(std::string const& password);

    // Unpacks the file. Its name, dates and special rights stay behind.
    int extract(boost::filesystem::path const& target, std::string const& password);

private:
    template <class Work>
    int resultOf(Work const& work);
    // Everything besides the asset entry, which has to be one file. Throws when it isn't.
    ZuArchiveItem* encryptedFile();
    void decrypt(ZuArchiveItem* item, ZuStream* target, std::string const& password);

    boost::filesystem::path const path_;
    OneFileJob const job_;
    ZuPtr<ZuExtractArchive> archive_;
    int status_;
};

} // namespace Daxel
