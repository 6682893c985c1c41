/*
 * Holds the session's asset keys and decides which of them a file is encrypted with. A key is
 * stored masked under its reference, asset id and sequence. The reference is also listed for a
 * folder, or becomes a candidate for the default when no folder is named. Reading a container
 * looks a key up by reference; writing a file looks for the nearest folder above it and then falls
 * back to the default. Keys that the host supplies on request pass through the same setAssetKey().
 * Folders are listed by their place below the inside folder, even if they were named through the
 * outside one.
 */
#include "container/crypto_copy_handler.h"
#include "container/crypto_helper.h"
#include "container/handler_log.h"
#include "support/path_relations.h"
#include "support/process_exit.h"

#include <boost/filesystem/operations.hpp>

#include <algorithm>
#include <array>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <exception>
#include <filesystem>
#include <stdexcept>
#include <thread>

namespace Daxel {

namespace {

// Keeps keys from lying in memory as they are. Works in both directions.
void mask(unsigned char* bytes, std::size_t size)
{
    // Drawn once, at first use, and kept while the process runs: keys masked with it can't be read
    // with another. If drawing fails, nothing is kept and the next call tries again.
    static std::array<unsigned char, 33> const pattern = [] {
        std::array<unsigned char, 33> drawn;
        unsigned char* random = nullptr;
        if (!CryptoHelper::genRandomBuffer(&random, drawn.size()))
            throw std::runtime_error("No random bytes");
        std::copy_n(AllocatedBytes(random).get(), drawn.size(), drawn.begin());
        return drawn;
    }();
    for (std::size_t i = 0; i < size; ++i)
        bytes[i] ^= pattern[i % pattern.size()];
}

// "A" and 3 give "A:3". The last colon is where removeSequence() and getSequence() part it again,
// so an id may contain colons itself.
std::string referenceTo(std::string const& assetId, int sequence)
{
    return assetId + ':' + std::to_string(sequence);
}

// What opens an old container isn't for new files: somebody may have been shut out of the folder since.
void preferNewerKey(std::vector<std::string>& references)
{
    // The list must not be empty; askForKey() sees to that by storing the key first. If A:5 is
    // listed and an old container brings A:3, the swap leaves A:5 at the end, where
    // assetOfFolders() takes it. A key of another asset stays last.
    auto const last = references.rbegin(), before = std::next(last);
    if (before != references.rend() &&
        CryptoSyncCopyHandler::removeSequence(*before) == CryptoSyncCopyHandler::removeSequence(*last) &&
        CryptoSyncCopyHandler::getSequence(*before) > CryptoSyncCopyHandler::getSequence(*last))
        std::iter_swap(before, last);
}

// Hosts put paths together from parts that may end in a slash already.
std::filesystem::path tidy(std::wstring const& path)
{
    // Works on the text alone, without the disk: "/Team//Plans" becomes "/Team/Plans", and links
    // aren't followed.
    return std::filesystem::path(nativeFromWide(path)).lexically_normal();
}

// What the host hands over. The result starts as 1, so if the callback throws, the pointers aren't
// freed.
struct HostAnswer {
    int result = 1;
    char* key = nullptr;
    char* folder = nullptr;

    ~HostAnswer()
    {
        // The key is wiped whatever the result, so also in a buffer that stays with the host. Only
        // 0 passes both buffers on to be freed here.
        if (key)
            explicit_bzero(key, std::strlen(key));
        if (result == 0) {
            std::free(key);
            std::free(folder);
        }
    }
};

// A host's interpreter that ends stops each thread that comes back to it by unwinding its stack. The process would
// abort where that meets a function that catches everything, so the thread waits here until the process has ended.
int answerOf(KeyNotFoundCallback callback, std::string const& reference, HostAnswer& answer)
{
    char const* text = reference.c_str();
    ProcessExit::Pause const hostAtWork;
    try {
        return callback(&text, static_cast<int>(reference.size()), &answer.key, &answer.folder);
    } catch (...) {
        if (std::current_exception()) // the host's own
            throw;
        // Forced unwinding carries no C++ exception, which is why current_exception() is null.
        // Leaving this handler without rethrowing would end the process too, hence the endless
        // wait.
        while (true)
            std::this_thread::sleep_for(std::chrono::hours(1));
    }
}

} // namespace

// The key is stored in any case, so containers that name it can be opened. False says that its
// folder lies elsewhere and no file will be encrypted with it.
bool CryptoSyncCopyHandler::setAssetKey(std::string const& assetId, int sequence, std::string const& key,
                                        std::wstring const& folder)
{
    std::string const reference = referenceTo(assetId, sequence);
    COPYHANDLER_DEBUG("setAssetKey() assetId with sequence = %s", reference.c_str());
    bool const isFolderKnown = folder.empty() || !isElsewhere(folder);
    if (!isFolderKnown)
        COPYHANDLER_ERROR("No file gets the key %s, its folder lies in neither of the two: %s", reference.c_str(),
                          nativeFromWide(folder).c_str());
    // Without a folder the key is for the default asset. Its sequences stay sorted, and the
    // highest is used whatever the order of arrival: after 2, 5 and 3 the default is still A:5.
    // Another asset id starts the list anew.
    if (folder.empty()) {
        if (removeSequence(assetDefault) != assetId)
            defaultSequences.clear();
        defaultSequences.insert(std::ranges::upper_bound(defaultSequences, sequence), sequence);
        assetDefault = referenceTo(assetId, defaultSequences.back());
    } else {
        std::wstring const path = folderKey(folder);
        COPYHANDLER_DEBUG("setAssetKey() insidePath=%s", nativeFromWide(path).c_str());
        // The last reference in the list is the one for new files. One that is listed already
        // keeps its place, so repeating an older key doesn't put it in front of a newer one.
        std::vector<std::string>& references = assetPathToId[path];
        if (std::ranges::find(references, reference) == references.end())
            references.push_back(reference);
        else
            COPYHANDLER_DEBUG("setAssetKey() assetID:seq already known %s", reference.c_str());
    }
    // A copy is masked, the caller's key stays as it is. getPasswordForAsset() undoes the two
    // steps in reverse order.
    std::string masked = key;
    auto* const bytes = reinterpret_cast<unsigned char*>(masked.data());
    mask(bytes, masked.size());
    CryptoHelper::charToHex(bytes, static_cast<int>(masked.size()), assetIdToKey[reference]);
    return isFolderKnown;
}

// A named folder loses its whole list, not just this reference. Other keys from that list stay in
// assetIdToKey.
void CryptoSyncCopyHandler::removeAssetKey(std::string const& assetId, int sequence, std::wstring const& folder)
{
    std::string const reference = referenceTo(assetId, sequence);
    COPYHANDLER_DEBUG("removeAssetKey() %s", reference.c_str());
    if (!folder.empty())
        assetPathToId.erase(folderKey(folder));
    assetIdToKey.erase(reference);
    if (reference != assetDefault)
        return;
    auto const known = std::ranges::find(defaultSequences, sequence);
    if (known != defaultSequences.end())
        defaultSequences.erase(known);
    // The highest sequence left takes over: with 2 and 5 known, removing A:5 makes A:2 the
    // default. When none is left, or it is negative, the number is 0.
    assetDefault = referenceTo(assetId, defaultSequences.empty() ? 0 : std::max(defaultSequences.back(), 0));
    COPYHANDLER_DEBUG("removeAssetKey() new default %s", assetDefault.c_str());
}

void CryptoSyncCopyHandler::clearAssets()
{
    assetPathToId.clear();
    assetIdToKey.clear();
}

// Prints references and folders; the keys are left out, even in their masked form.
void CryptoSyncCopyHandler::dumpAssets() const
{
    for (auto const& [reference, key] : assetIdToKey)
        std::puts(reference.c_str());
    std::puts("path to asset:");
    for (auto const& [folder, references] : assetPathToId)
        std::puts(nativeFromWide(folder).c_str());
}

// Null takes the callback away. The flag is what findAccess() checks before askForKey(), which
// calls the pointer without a test of its own.
void CryptoSyncCopyHandler::cb_registerKeyNotFound(KeyNotFoundCallback callback)
{
    keyNotFoundCallback = callback;
    cbRegistered = callback != nullptr;
}

bool CryptoSyncCopyHandler::askForKey(std::string const& reference, SecretString& key)
{
    HostAnswer answer;
    ProcessExit::interruptionPoint();
    answer.result = answerOf(keyNotFoundCallback, reference, answer);
    ProcessExit::interruptionPoint();
    // The key decides, not the result: a host that returns another number but sets a key has still
    // answered.
    if (!answer.key || !*answer.key)
        return false;
    key.assign(answer.key);
    // A container without an asset must not decide what new files are encrypted with.
    if (reference.empty())
        return true;
    // A folder that the host left null becomes an empty text, and the key then goes to the default
    // asset.
    std::wstring const folder = charToWstring(answer.folder);
    setAssetKey(removeSequence(reference), getSequence(reference), key, folder);
    if (!folder.empty())
        preferNewerKey(assetPathToId[folderKey(folder)]);
    return true;
}

// Leaves the caller's text untouched when the reference is unknown. The unmasked bytes are wiped
// as soon as they are copied.
bool CryptoSyncCopyHandler::getPasswordForAsset(std::string const& reference, std::string& key) const
{
    auto const known = assetIdToKey.find(reference);
    if (known == assetIdToKey.end())
        return false;
    int size = 0;
    AllocatedBytes const bytes(CryptoHelper::hexToChar(known->second, &size));
    mask(bytes.get(), size);
    key.assign(reinterpret_cast<char const*>(bytes.get()), size);
    explicit_bzero(bytes.get(), size);
    return true;
}

// Empty when the path doesn't exist or no asset applies to it.
std::string CryptoSyncCopyHandler::getAssetForPath(boost::filesystem::path const& path) const
{
    return exists(path) ? assetOfFile(absolutePath(path.wstring())) : std::string();
}

std::string CryptoSyncCopyHandler::assetOfFile(std::wstring const& file) const
{
    COPYHANDLER_DEBUG("getAssetForPath() abs1=%s", nativeFromWide(file).c_str());
    if (std::string asset = assetOfFolders(file); !asset.empty()) {
        COPYHANDLER_DEBUG("getAssetForPath() assetId = %s", asset.c_str());
        return asset;
    }
    // A share without a key of its own gets none. The default would encrypt its files with a key
    // meant for the user alone.
    if (isDaxelShare(file))
        return {};
    COPYHANDLER_DEBUG("getAssetForPath() using me-to-me %s", assetDefault.c_str());
    return assetDefault;
}

// For "/in/Team/a.txt" it tries "/in/Team" and then "/in", so the nearest folder wins. The path
// itself and the root aren't looked up, and stopping at 0 keeps end - 1 from wrapping. Listed
// folders have at least one reference, because setAssetKey() adds it right after making the list;
// back() relies on that.
std::string CryptoSyncCopyHandler::assetOfFolders(std::wstring const& path) const
{
    for (std::size_t end = path.rfind(L'/'); end != path.npos && end != 0; end = path.rfind(L'/', end - 1))
        if (auto const asset = assetPathToId.find(path.substr(0, end)); asset != assetPathToId.end())
            return asset->second.back();
    return {};
}

// Whichever root matches, the result is put together below the inside folder. So a folder gets one
// key in the map, whether it was named there or through the outside folder. Empty means that it
// lies behind neither.
std::wstring CryptoSyncCopyHandler::behindLinks(std::wstring const& path) const
{
    for (std::wstring const& root : {insideFolder, outsideFolder})
        if (auto const key = keyBehindLinks(root, path))
            return absoluteFolder(insideFolder + *key);
    return {};
}

// Tries the readings of a folder's name in turn: as an absolute path, as a place below the inside
// folder if that exists, and else from the current folder, provided that this lies outside both
// roots. In the last case the leading slash has to go, since appending an absolute path would
// replace the current one: "/sync/Team" in "/home/u" is read as "/home/u/sync/Team".
std::wstring CryptoSyncCopyHandler::folderKey(std::wstring const& folder) const
{
    std::wstring const below = insidePath(folder);
    if (insideFolder.empty())
        return below;
    std::wstring found = folder.starts_with(L'/') ? behindLinks(folder) : L"";
    if (!found.empty())
        return found;
    std::error_code error;
    std::filesystem::path const current = std::filesystem::current_path(error);
    if (std::filesystem::exists(nativeFromWide(below), error))
        found = behindLinks(below);
    else if (!current.empty() && behindLinks(wideFromNative(current.native())).empty())
        // The host may name all folders from its own current one.
        found = behindLinks(wideFromNative((current / tidy(folder).relative_path()).native()));
    // A folder that can't be found keeps the key made from its text alone, so its asset can be set
    // before the folder is there.
    return found.empty() ? below : found;
}

bool CryptoSyncCopyHandler::isElsewhere(std::wstring const& folder) const
{
    if (insideFolder.empty() || !folder.starts_with(L'/') || !behindLinks(folder).empty())
        return false;
    // "/Team" may be meant from the plain folder, and still be to come.
    std::string const path = tidy(folder).native(), top = path.substr(0, path.find('/', 1));
    std::error_code error;
    // "/var/x" lies elsewhere if "/var" exists and nothing is found at its place below the inside
    // folder. "/Team" doesn't if the disk has no such top folder. A failed look at the disk counts
    // as not existing.
    return std::filesystem::exists(top, error) && !std::filesystem::exists(nativeFromWide(folderKey(folder)), error);
}

// Works on the text, without following links. With the roots "/x/in" and "/x/out", both
// "/x/out/Team" and "Team" are put together as "/x/in/Team".
std::wstring CryptoSyncCopyHandler::insidePath(std::wstring const& path) const
{
    std::wstring below = wideFromNative(tidy(path).native());
    for (std::filesystem::path const& folder : {tidy(insideFolder), tidy(outsideFolder)}) {
        std::wstring const root = wideFromNative(folder.native());
        if (liesIn(root, below)) {
            below.erase(0, root.size());
            // One root at most is cut off; what remains could otherwise happen to match the
            // second.
            break;
        }
    }
    return absoluteFolder(std::wstring(insideFolder).append(below.starts_with(L'/') ? L"" : L"/").append(below));
}

// A text without a colon comes back whole.
std::string CryptoSyncCopyHandler::removeSequence(std::string const& reference)
{
    return reference.substr(0, reference.rfind(':'));
}

int CryptoSyncCopyHandler::getSequence(std::string const& reference)
{
    // Without a colon rfind() gives npos, and adding 1 wraps to 0, so the whole text is read as a
    // number: "A:3" gives 3, "A" gives 0.
    return std::atoi(reference.c_str() + reference.rfind(':') + 1);
}

std::wstring CryptoSyncCopyHandler::charToWstring(char const* text)
{
    return text ? wideFromNative(text) : std::wstring();
}

} // namespace Daxel
