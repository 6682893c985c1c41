#include "container/crypto_copy_handler.h"
#include "container/handler_log.h"
#include "support/disk_items.h"
#include "support/file_copies.h"
#include "support/path_relations.h"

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
        deliverCopy(source, stray, target, plain, true);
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
    std::wstring const besideA = conflictPath(a, now), besideB = conflictPath(b, now);
    boost::filesystem::path copyOfA;
    try {
        boost::filesystem::path const target = handleExtension(besideB);
        if (!copyFile(a, besideB))
            return {};
        copyOfA = target;
        if (copyFile(b, besideA))
            return {besideA, besideB};
    } catch (boost::system::system_error const& error) {
        COPYHANDLER_DEBUG("conflictCopy() %s", error.what());
    }
    boost::system::error_code ignored;
    remove(copyOfA, ignored);
    return {};
}

} // namespace Daxel
