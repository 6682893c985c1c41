/*
 * Builds and reads the JSON text that carries a container's wrapped password, and recovers the
 * password from it. To open a container, the entry is read and parsed, its assets are tried in
 * order until the session knows a key for one, and that key unwraps the password. If none is
 * known, findAccess() can ask the host, which stores the key, and then goes through the same entry
 * again. An empty password in the result means that none was recovered.
 */
#include "container/asset_entry.h"

#include "container/crypto_copy_handler.h"
#include "container/crypto_helper.h"
#include "container/handler_log.h"
#include "container/open_container.h"
#include "support/disk_refusals.h"

#include <boost/filesystem/exception.hpp>
#include <boost/property_tree/json_parser.hpp>

#include <cerrno>
#include <fcntl.h>
#include <sstream>
#include <sys/stat.h>
#include <unistd.h>

namespace Daxel {

namespace {

constexpr int maxNesting = 16;

// A plain count of open brackets, made before the recursive parser sees the text. 16 levels pass,
// the 17th ends the count. Brackets within strings don't count, and the character after a
// backslash is skipped there, so that an escaped quote doesn't seem to end the string.
bool isNestedTooDeeply(std::string_view text)
{
    int depth = 0;
    bool isInString = false;
    for (std::size_t i = 0; i < text.size(); ++i) {
        char const c = text[i];
        if (c == '"')
            isInString = !isInString;
        else if (isInString)
            i += c == '\\';
        else if (c == '[' || c == '{')
            ++depth;
        else if (c == ']' || c == '}')
            --depth;
        if (depth > maxNesting)
            return true;
    }
    return false;
}

std::string jsonText(std::string_view text)
{
    std::string escaped;
    for (char const c : text) {
        // Without the cast, bytes from 0x80 up would be negative where char is signed, and UTF-8
        // text would be escaped as if it were control characters.
        if (static_cast<unsigned char>(c) < ' ') {
            std::string code;
            CryptoHelper::charToHex(reinterpret_cast<unsigned char const*>(&c), 1, code);
            escaped += "\\u00" + code;
            continue;
        }
        if (c == '"' || c == '\\')
            escaped += '\\';
        escaped += c;
    }
    return escaped;
}

// Leaves the password empty when the text can't have been wrapped by anybody.
void unwrapPassword(std::string const& wrapped, std::string& key, std::string& password)
{
    // The initial vector and one cipher block have 16 bytes each, and AES in blocks yields whole
    // blocks only. So 32 and 48 bytes go on to be decrypted, 16 and 40 don't.
    constexpr int vectorAndOneBlock = 32;
    int size = 0;
    AllocatedBytes const bytes(CryptoHelper::hexToChar(wrapped, &size));
    if (size < vectorAndOneBlock || size % 16 != 0)
        return;
    AllocatedBytes const plain(CryptoHelper::decryptBufferAES(bytes.get(), key, &size));
    password.assign(reinterpret_cast<char const*>(plain.get()), size);
    // An ordinary memset before the buffer is released could be optimised away.
    explicit_bzero(plain.get(), size);
}

} // namespace

// Text that is nested too deeply leaves the entry as it was. Errors of the parser end here as
// false, so callers need no handler for them.
bool parseAssetEntry(std::string const& text, boost::property_tree::ptree& entry)
{
    if (isNestedTooDeeply(text))
        return false;
    try {
        std::istringstream stream(text);
        read_json(stream, entry);
        return true;
    } catch (boost::property_tree::json_parser_error const& error) {
        COPYHANDLER_DEBUG("parseAssetEntry() %s", error.what());
        return false;
    }
}

// For the reference "A:3" the text is {"assets":[{"A:3":"..."}]}. The wrapped password goes in
// unescaped, so it has to be plain hex digits, which is also what unwrapPassword() reads.
std::string CryptoSyncCopyHandler::assetEntryOf(std::string const& reference, std::string const& wrappedPassword)
{
    return R"({"assets":[{")" + jsonText(reference) + R"(":")" + wrappedPassword + R"("}]})";
}

// Replaces what the file held; an empty text leaves an empty file. Any failure is thrown as a
// filesystem_error that names the file.
void CryptoSyncCopyHandler::writeFile(boost::filesystem::path const& file, std::string const& text)
{
    COPYHANDLER_DEBUG("writeFile() %s", file.c_str());
    int const descriptor = open(file.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, DEFFILEMODE);
    ssize_t const written = descriptor < 0 || text.empty() ? 0 : write(descriptor, text.data(), text.size());
    // There is one write and no second try for a rest, so a short one is reported as a full disk.
    int error = descriptor < 0 || written < 0 ? errno : written < std::ssize(text) ? ENOSPC : 0;
    // Closing can be the first to report that data didn't reach the disk. An earlier error is
    // kept, as it is nearer to the cause.
    if (descriptor >= 0 && close(descriptor) != 0 && error == 0)
        error = errno;
    if (error != 0)
        throw boost::filesystem::filesystem_error("Could not write", file, {error, boost::system::system_category()});
}

// Text that can't be parsed isn't an error here: the caller just finds no assets in the entry. A
// failed read is different, its status goes to throwRefusal().
void CryptoSyncCopyHandler::getZipMetaJSON(OpenContainer& container, boost::property_tree::ptree& entry)
{
    std::string text;
    int const status = container.readAssetEntry(text);
    if (status == 0)
        parseAssetEntry(text, entry);
    else
        COPYHANDLER_DEBUG("getZipMetaJSON() status %d", status);
    throwRefusal(status, container.path());
}

CryptoSyncCopyHandler::ArchiveAccess
CryptoSyncCopyHandler::getPasswordFromMeta(boost::filesystem::path const& container) const
{
    OpenContainer opened(container);
    boost::property_tree::ptree entry;
    getZipMetaJSON(opened, entry);
    return getPasswordFromMeta(entry);
}

CryptoSyncCopyHandler::ArchiveAccess
CryptoSyncCopyHandler::getPasswordFromMeta(boost::property_tree::ptree const& entry) const
{
    ArchiveAccess access;
    auto const assets = entry.get_child_optional("assets");
    if (!assets)
        return access;
    // Stops at the first asset with a known key, even if unwrapping then yields nothing. With A:1,
    // B:2 and C:3 listed and a key for B:2 alone, the result names A:1 and B:2.
    for (auto const& [name, asset] : *assets) {
        // An element without members has no front() to look at. One whose first child has no name
        // is an array, not an object with a reference.
        if (asset.empty() || asset.front().first.empty())
            continue;
        auto const& [reference, wrapped] = asset.front();
        access.assets.push_back(reference);
        SecretString key;
        if (getPasswordForAsset(reference, key)) {
            unwrapPassword(wrapped.data(), key, access.password);
            break;
        }
    }
    return access;
}

// The host is asked about the first asset alone, and not at all if none is listed, the password is
// there already or no callback is set.
CryptoSyncCopyHandler::ArchiveAccess CryptoSyncCopyHandler::findAccess(OpenContainer& container)
{
    boost::property_tree::ptree entry;
    getZipMetaJSON(container, entry);
    ArchiveAccess access = getPasswordFromMeta(entry);
    if (access.assets.empty() || !access.password.empty() || !cbRegistered)
        return access;
    COPYHANDLER_DEBUG("findAccess() key not found, going to callback");
    SecretString key;
    // References in the list aren't empty, so askForKey() stores the key before it returns true,
    // and the second pass finds it. Otherwise the result still tells which assets were tried.
    return askForKey(access.assets.front(), key) ? getPasswordFromMeta(entry) : access;
}

// Uses known keys only and never asks the host. The password comes back empty when none of them
// fits.
void CryptoSyncCopyHandler::getArchivePassword(boost::filesystem::path const& container, std::string& password) const
{
    password = getPasswordFromMeta(container).password;
}

} // namespace Daxel
