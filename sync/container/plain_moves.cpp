#include "container/crypto_copy_handler.h"
#include "container/handler_log.h"
#include "engine/content_hashes.h"
#include "support/disk_items.h"
#include "support/file_copies.h"
#include "support/path_relations.h"
#include "support/private_folder.h"

#include <Brimcore/foundation/text_conversion.h>

#include <boost/filesystem/operations.hpp>

#include <cerrno>
#include <csignal>
#include <fcntl.h>
#include <tuple>
#include <unistd.h>

namespace Daxel {

namespace {

bool isNewer(ItemVersion const& a, ItemVersion const& b)
{
    return std::tie(a.time.tv_sec, a.time.tv_nsec) > std::tie(b.time.tv_sec, b.time.tv_nsec);
}

bool isBeingWritten(boost::filesystem::path const& file)
{
    int const descriptor = open(file.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC);
    if (descriptor < 0)
        return false;
    // There is no lease on a file that is open for writing. Who opens it just now waits until ours is given back, and
    // the signal that asks for it must be one that ends no process.
    bool const isWritten =
        fcntl(descriptor, F_SETSIG, SIGURG) == 0 && fcntl(descriptor, F_SETLEASE, F_RDLCK) != 0 && errno == EAGAIN;
    close(descriptor);
    return isWritten;
}

bool holdsText(CryptoSyncCopyHandler& handler, std::wstring const& container, std::wstring const& plain)
{
    // That of a damaged container may be right as well.
    if (handler.checkSumOf(container) != checkSumOfFile(nativeFromWide(plain)))
        return false;
    PrivateFolder folder(handler.genTempPath(container) + L"_text");
    boost::filesystem::path const text = folder.file("text");
    return handler.copyFile(container, text) && haveEqualContents(text, plain);
}

std::wstring folderOf(std::wstring const& file)
{
    return file.substr(0, file.rfind(L'/') + 1);
}

// Where an earlier conflict has left the other version beside the file, if it has. Maybe nobody could write that down.
// A copy that both trees have doesn't count: deleted in one, it would go from the other, too.
std::optional<std::wstring> findBeside(CryptoSyncCopyHandler& handler, std::wstring const& path,
                                       std::wstring const& other)
{
    std::wstring const folder = folderOf(path), stem = conflictStem(path);
    for (std::string const& name : quickListing(nativeFromWide(folder))) {
        std::wstring copy = folder + wideFromNative(name);
        if (isSecondVersion(stem, copy) &&
            !ItemVersion::at(handler.handleExtension(folderOf(other) + wideFromNative(name))) &&
            (handler.hasExtension(copy) ? holdsText(handler, copy, other) : holdsText(handler, other, copy)))
            return copy;
    }
    return std::nullopt;
}

} // namespace

void CryptoSyncCopyHandler::moveInside(boost::filesystem::path const& source)
{
    COPYHANDLER_DEBUG("moveInside() %s", source.c_str());
    std::wstring target = source.wstring();
    if (!liesIn(outsideFolder, target) || liesIn(insideFolder, target))
        return;
    // What is being written may be a download, whatever its name. A finished one waits until the client has checked it.
    if (isDownload(target) || isBeingWritten(source))
        return;
    // Somebody has taken a container's extension away. As a plain file it would replace what it holds.
    if (!getPasswordFromMeta(source).assets.empty()) {
        bool const isNameTaken(ItemVersion::at(addExtension(target)));
        moveWithoutReplacing(source, addExtension(isNameTaken ? conflictPath(target) : target));
        return;
    }
    if (isCloudClients(outsideFolder, target))
        return;
    target.replace(0, outsideFolder.size(), insideFolder);
    ItemVersion const stray = ItemVersion::at(source.native()), plain = ItemVersion::at(target);
    if (isNewer(plain, stray))
        moveWithoutReplacing(source, conflictPath(target));
    else
        // It may still grow, and has to stay then.
        deliverCopy(source, stray, target, plain, [&] { return ItemVersion::at(source.native()) == stray; });
}

bool CryptoSyncCopyHandler::copyDir(boost::filesystem::path, boost::filesystem::path destination)
{
    COPYHANDLER_DEBUG("copyDir() %s", destination.c_str());
    create_directories(destination);
    return true;
}

std::vector<std::wstring> CryptoSyncCopyHandler::conflictCopy(std::wstring& a, std::wstring& b)
{
    COPYHANDLER_DEBUG("conflictCopy() %s, %s", nativeFromWide(a).c_str(), nativeFromWide(b).c_str());
    std::time_t const now = Clock::now();
    boost::filesystem::path copyOfA;
    try {
        std::optional<std::wstring> const oldA = findBeside(*this, a, b), oldB = findBeside(*this, b, a);
        std::wstring const besideA = oldA.value_or(conflictPath(a, now)), besideB = oldB.value_or(conflictPath(b, now));
        boost::filesystem::path const target = handleExtension(besideB);
        if (!oldB) {
            if (!copyFile(a, besideB))
                return {};
            copyOfA = target;
        }
        if (oldA || copyFile(b, besideA))
            return {besideA, besideB};
    } catch (boost::system::system_error const& error) {
        COPYHANDLER_DEBUG("conflictCopy() %s", error.what());
    }
    boost::system::error_code ignored;
    remove(copyOfA, ignored);
    return {};
}

} // namespace Daxel
