#include "container/crypto_copy_handler.h"
#include "support/path_relations.h"

#include <boost/filesystem/operations.hpp>

#include <algorithm>
#include <cstdio>

namespace Daxel {

bool CryptoSyncCopyHandler::isDaxelShare(std::wstring const& path) const
{
    std::wstring encrypted = absolutePath(path);
    if (liesIn(insideFolder, encrypted))
        encrypted.replace(0, insideFolder.size(), outsideFolder);
    std::size_t const end =
        liesIn(outsideFolder, encrypted) ? encrypted.find(L'/', outsideFolder.size() + 1) : encrypted.npos;
    if (end == encrypted.npos)
        return false;
    if (exists(boost::filesystem::path(encrypted.substr(0, end) + L"/.daxel.akf")))
        return true;
    // While the outside folder is away, a share looks like any other folder.
    if (!is_directory(boost::filesystem::path(outsideFolder)))
        throw boost::filesystem::filesystem_error("The encrypted folder is missing", outsideFolder,
                                                  make_error_code(boost::system::errc::no_such_file_or_directory));
    return false;
}

bool CryptoSyncCopyHandler::mayRename(std::wstring from, std::wstring to)
{
    if (from.substr(0, from.rfind(L'/')) == to.substr(0, to.rfind(L'/')))
        return true;
    if (isDaxelShare(from) || isDaxelShare(to))
        return false;
    // A container would take its key along into a folder whose users may have another one.
    return !isOutsideFolder(to) || haveSameAssets(insidePath(from), insidePath(to));
}

bool CryptoSyncCopyHandler::haveSameAssets(std::wstring const& a, std::wstring const& b) const
{
    auto const assetOf = [this](std::wstring const& folder) { return assetOfFolders(folder + L'/'); };
    // Folders below may have keys of their own.
    return assetOf(a) == assetOf(b) && std::ranges::all_of(assetPathToId, [&](auto const& entry) {
               std::wstring const& folder = entry.first;
               return (!liesIn(a, folder) || assetOf(folder) == assetOf(b + folder.substr(a.size()))) &&
                      (!liesIn(b, folder) || assetOf(folder) == assetOf(a + folder.substr(b.size())));
           });
}

void CryptoSyncCopyHandler::test_isDaxelShare() const
{
    std::printf("%d\n", isDaxelShare(L"dest\\sharepath"));
}

} // namespace Daxel
