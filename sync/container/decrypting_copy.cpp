#include "container/crypto_copy_handler.h"
#include "container/handler_log.h"
#include "container/one_file_decryption.h"
#include "support/disk_refusals.h"
#include "support/file_copies.h"
#include "support/private_folder.h"

#include <boost/filesystem/operations.hpp>

namespace Daxel {

bool CryptoSyncCopyHandler::copyFile(boost::filesystem::path source, boost::filesystem::path destination)
{
    COPYHANDLER_DEBUG("copy\n\t %s \n\t -> %s", source.c_str(), destination.c_str());
    create_directories(destination.parent_path());
    return isInsideFolder(source.wstring()) ? copyEncrypt(source, destination) : copyDecrypt(source, destination);
}

bool CryptoSyncCopyHandler::copyDecrypt(boost::filesystem::path const& source,
                                        boost::filesystem::path const& destination)
{
    boost::filesystem::path const target = handleExtension(destination.wstring());
    COPYHANDLER_DEBUG("copyDecrypt() src = %s", source.c_str());
    COPYHANDLER_DEBUG("copyDecrypt() destActual = %s", target.c_str());
    ItemVersion const sourceBefore = ItemVersion::at(source.native()), targetBefore = ItemVersion::at(target.native());
    if (sourceBefore.kind != ItemKind::file)
        return false;
    if (!hasExtension(source.wstring())) {
        // Whoever copies elsewhere only wants to have a look.
        if (isInsideFolder(target.wstring()))
            moveInside(source);
        return false;
    }

    ArchiveAccess access = getPasswordFromMeta(source);
    if (access.password.empty()) {
        if (!cbRegistered)
            return false;
        COPYHANDLER_DEBUG("copyDecrypt() key not found, going to callback");
        SecretString key;
        if (!askForKey(access.assets.empty() ? std::string() : access.assets.front(), key)) {
            COPYHANDLER_DEBUG("copyDecrypt() no key found, can't encrypt for now");
            return false;
        }
        access = getPasswordFromMeta(source);
        if (access.password.empty())
            return false;
    }

    PrivateFolder const folder(genTempPath(destination.wstring()));
    boost::filesystem::path const file = folder.path() / "file";
    EncryptedFileFacts facts;
    readFacts(source.wstring(), facts);
    refusals.foresee(sourceBefore, facts.size, file, target);
    try {
        int const status = extractEncryptedFile(source.wstring(), file.wstring(), access.password);
        if (status != 0) {
            COPYHANDLER_DEBUG("copyDecrypt() Couldn't decrypt archive %s, status %d", source.c_str(), status);
            throwRefusal(status, source);
            return false;
        }
        return deliverCopy(file, sourceBefore, target, targetBefore);
    } catch (boost::system::system_error const& error) {
        refusals.note(error, sourceBefore, file, target);
        throw;
    }
}

std::optional<timespec> CryptoSyncCopyHandler::savedAt(std::wstring const& container)
{
    try {
        EncryptedFileFacts facts;
        if (isPasswordOf(container, findAccess(container).password) && readFacts(container, facts) == 0 &&
            facts.savedAt > 0)
            return timespec{facts.savedAt, 0};
    } catch (boost::system::system_error const& error) {
        COPYHANDLER_DEBUG("savedAt() %s", error.what());
    }
    return std::nullopt;
}

std::optional<std::uint32_t> CryptoSyncCopyHandler::checkSumOf(std::wstring const& container)
{
    EncryptedFileFacts facts;
    return readFacts(container, facts) == 0 ? std::optional(facts.checkSum) : std::nullopt;
}

} // namespace Daxel
