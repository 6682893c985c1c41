#pragma once

#include <string>

namespace Daxel {

// Unpacks what a container was made for: its one encrypted file. Whoever can write to the cloud folder can put anything
// else into a container, without a key. Answers like the functions of one_file_zip.h.
int extractEncryptedFile(std::wstring const& container, std::wstring const& file, std::string const& password);

} // namespace Daxel
