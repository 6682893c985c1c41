// How the copy handler reads containers. Whoever can write to the cloud folder can put anything into one, without a
// key, so these take what a container is made of and nothing else. They answer like the functions of one_file_zip.h.

#pragma once

#include <cstdint>
#include <ctime>
#include <string>

namespace Daxel {

int readAssetEntry(std::wstring const& container, std::string& text);

// Unpacks the one encrypted file of the container. Its name, dates and special rights stay behind.
int extractEncryptedFile(std::wstring const& container, std::wstring const& file, std::string const& password);

// Whether the container's file can be decrypted with the password. Reads only its beginning.
bool isPasswordOf(std::wstring const& container, std::string const& password);

// What the archive's directory says of the container's file.
struct EncryptedFileFacts {
    std::time_t savedAt = 0; // 0 when it doesn't tell
    std::uintmax_t size = 0;
    std::uint32_t checkSum = 0;
};
int readFacts(std::wstring const& container, EncryptedFileFacts& facts);

} // namespace Daxel
