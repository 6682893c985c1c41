#include "container/crypto_copy_handler.h"
#include "container/handler_log.h"
#include "container/open_container.h"
#include "support/disk_refusals.h"
#include "support/file_copies.h"
#include "support/private_folder.h"

#include <boost/filesystem/operations.hpp>

#include <functional>
#include <utility>

namespace Daxel {

bool CryptoSyncCopyHandler::copyFile(boost::filesystem::path source, boost::filesystem::path destination)
{
    COPYHANDLER_DEBUG("copy\n\t %s \n\t -> %s", source.c_str(), destination.c_str());
    try {
        bool const isCopied =
            isInsideFolder(source.wstring()) ? copyEncrypt(source, destination) : copyDecrypt(source, destination);
        if (isCopied)
            failures.erase(source.native());
        return isCopied;
    } catch (boost::system::system_error const& error) {
        reportFailure(source, error.code().message());
        throw;
    }
}

bool CryptoSyncCopyHandler::copyDecrypt(boost::filesystem::path const& source,
                                        boost::filesystem::path const& destination)
{
    boost::filesystem::path const target = handleExtension(destination.wstring());
    COPYHANDLER_DEBUG("copyDecrypt() src = %s", source.c_str());
    COPYHANDLER_DEBUG("copyDecrypt() destActual = %s", target.c_str());
    ItemVersion const sourceBefore = ItemVersion::at(source.native()), targetBefore = ItemVersion::at(target.native());
    if (!targetBefore)
        create_directories(target.parent_path());
    if (sourceBefore.kind != ItemKind::file)
        return false;
    if (!hasExtension(source.wstring())) {
        // Whoever copies elsewhere only wants to have a look.
        if (isInsideFolder(target.wstring()))
            moveInside(source);
        return false;
    }

    OpenContainer container(source);
    ArchiveAccess const access = findAccess(container);
    if (access.password.empty()) {
        SecretString none;
        if (access.assets.empty() && cbRegistered)
            askForKey({}, none);
        reportFailure(source,
                      access.assets.empty() ? "It has no list of keys" : "There is no key " + access.assets.front());
        return false;
    }

    PrivateFolder folder(genTempPath(destination.wstring()));
    boost::filesystem::path const file = folder.file("file");
    OpenContainer::FileFacts facts;
    container.readFacts(facts);
    DiskRefusals::Copy const job{source, sourceBefore, file, target, facts.size, facts.size};
    refusals.foresee(job);
    try {
        if (int const status = container.extract(file, access.password)) {
            throwRefusal(status, source);
            reportFailure(source, "It is damaged, or " + access.assets.back() + " has another key here, status " +
                                      std::to_string(status));
            return false;
        }
        copied = {sourceBefore, facts.checkSum};
        return deliverCopy(file, sourceBefore, target, targetBefore, std::bind_front(mayReplace, target.wstring()));
    } catch (boost::system::system_error const& error) {
        refusals.note(job, error);
        throw;
    }
}

void CryptoSyncCopyHandler::reportFailure(boost::filesystem::path const& source, std::string const& reason)
{
    if (std::exchange(failures[source.native()], reason) != reason)
        COPYHANDLER_ERROR("Could not copy %s: %s", source.c_str(), reason.c_str());
}

std::optional<timespec> CryptoSyncCopyHandler::savedAt(std::wstring const& container)
{
    try {
        OpenContainer opened(container);
        OpenContainer::FileFacts facts;
        ArchiveAccess const access = findAccess(opened);
        if (!access.password.empty() && opened.opensWith(access.password) && opened.readFacts(facts) == 0 &&
            facts.savedAt > 0)
            return timespec{facts.savedAt, 0};
    } catch (boost::system::system_error const& error) {
        COPYHANDLER_DEBUG("savedAt() %s", error.what());
    }
    return std::nullopt;
}

std::optional<std::uint32_t> CryptoSyncCopyHandler::checkSumOf(std::wstring const& container)
{
    OpenContainer::FileFacts facts;
    return OpenContainer(container).readFacts(facts) == 0 ? std::optional(facts.checkSum) : std::nullopt;
}

} // namespace Daxel
