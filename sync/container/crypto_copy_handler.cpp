#include "container/crypto_copy_handler.h"

#include "container/handler_log.h"
#include "support/md5_helper.h"
#include "support/path_relations.h"

#include <boost/filesystem/operations.hpp>

#include <utility>

namespace Daxel {

log4cplus::Logger const& copyHandlerLogger()
{
    static log4cplus::Logger const& logger = *new log4cplus::Logger(Log::logger("COPYHANDLER"));
    return logger;
}

void CryptoSyncCopyHandler::setInsideFolder(std::wstring const& folder)
{
    std::wstring const former = std::exchange(insideFolder, absoluteFolder(folder));
    // The folders that have keys of their own have moved along. Set before any folder, they wait without a root.
    for (auto const& [path, references] : std::exchange(assetPathToId, {}))
        assetPathToId[former.empty() ? folderKey(path) : insideFolder + path.substr(former.size())] = references;
}

void CryptoSyncCopyHandler::setOutsideFolder(std::wstring const& folder)
{
    outsideFolder = absoluteFolder(folder);
}

void CryptoSyncCopyHandler::setTempFolder(std::wstring const& folder)
{
    tempFolder = absoluteFolder(folder);
}

bool CryptoSyncCopyHandler::isInsideFolder(std::wstring const& path) const
{
    return liesIn(insideFolder, absolutePath(path));
}

bool CryptoSyncCopyHandler::isOutsideFolder(std::wstring const& path) const
{
    return liesIn(outsideFolder, absolutePath(path));
}

bool CryptoSyncCopyHandler::isTempFolder(std::wstring const& path) const
{
    return liesIn(tempFolder.wstring(), absolutePath(path));
}

bool CryptoSyncCopyHandler::hasExtension(std::wstring const& path)
{
    return path.ends_with(containerExtension);
}

std::wstring CryptoSyncCopyHandler::addExtension(std::wstring path)
{
    return path.append(containerExtension);
}

std::wstring CryptoSyncCopyHandler::removeExtension(std::wstring path)
{
    std::size_t const at = path.rfind(containerExtension);
    return at == path.npos ? path : path.erase(at, containerExtension.size());
}

std::wstring CryptoSyncCopyHandler::handleExtension(std::wstring path)
{
    // The inside folder may lie in the outside folder, and counts first.
    bool const isForContainers = !isInsideFolder(path) && !isTempFolder(path) && isOutsideFolder(path);
    if (isForContainers == hasExtension(path) || boost::filesystem::is_directory(path))
        return path;
    return isForContainers ? addExtension(path) : removeExtension(path);
}

std::wstring CryptoSyncCopyHandler::genTempPath(std::wstring const& path) const
{
    return (tempFolder / Md5Helper::GetHashFromString(path)).wstring();
}

std::wstring CryptoSyncCopyHandler::genTempPathMetadata(std::wstring const& path) const
{
    return genTempPath(path) + L"_meta";
}

} // namespace Daxel
