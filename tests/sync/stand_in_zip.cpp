// Archives that need no toolkit: the password, the size of the asset entry, the entry and the file.

#include "container/one_file_decryption.h"
#include "container/one_file_zip.h"
#include "helpers/temporary_folder.h"

#include <Brimcore/foundation/text_conversion.h>

#include <cstring>
#include <sstream>

namespace {

struct Archive {
    std::string password, entry, file;
};

std::string pack(Archive const& archive)
{
    return archive.password + '\n' + std::to_string(archive.entry.size()) + '\n' + archive.entry + archive.file;
}

bool unpack(std::wstring const& path, Archive& archive)
{
    std::istringstream stream(readFile(nativeFromWide(path)));
    std::size_t size = 0;
    std::getline(stream, archive.password);
    if (!(stream >> size) || stream.get() != '\n')
        return false;
    std::string const rest{std::istreambuf_iterator<char>(stream), {}};
    archive.entry = rest.substr(0, size);
    archive.file = rest.substr(size);
    return true;
}

} // namespace

int zipenc_meta_w(wchar_t const* file, wchar_t const* archive, char const* password, wchar_t const* metaFile, int)
{
    writeFile(nativeFromWide(archive),
              pack({password, readFile(nativeFromWide(metaFile)), readFile(nativeFromWide(file))}));
    return 0;
}

int zip_update_meta_w(wchar_t const* archive, wchar_t const* metaFile)
{
    Archive content;
    if (!unpack(archive, content))
        return 2;
    content.entry = readFile(nativeFromWide(metaFile));
    writeFile(nativeFromWide(archive), pack(content));
    return 0;
}

int get_zip_meta_w(wchar_t const* archive, wchar_t const*, wchar_t const*, char** out)
{
    Archive content;
    if (!unpack(archive, content))
        return 2;
    *out = strdup(content.entry.c_str());
    return 0;
}

int Daxel::extractEncryptedFile(std::wstring const& container, std::wstring const& file, std::string const& password)
{
    Archive content;
    if (!unpack(container, content) || content.password != password)
        return 2;
    writeFile(nativeFromWide(file), content.file);
    return 0;
}
