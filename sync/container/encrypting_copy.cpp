#include "container/crypto_copy_handler.h"
#include "container/crypto_helper.h"
#include "container/handler_log.h"
#include "container/one_file_encryption.h"
#include "container/open_container.h"
#include "support/clock.h"
#include "support/disk_refusals.h"
#include "support/file_copies.h"
#include "support/path_relations.h"
#include "support/private_folder.h"

#include <boost/filesystem/operations.hpp>

#include <fcntl.h>
#include <functional>
#include <unistd.h>

namespace Daxel {

namespace {

// A program that writes to memory mapped from the file changes the file's time only once for all that it writes until
// the system has saved it. From here on the next byte counts anew.
void saveMappedMemory(boost::filesystem::path const& file)
{
    int const descriptor = open(file.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC);
    if (descriptor < 0)
        return;
    sync_file_range(descriptor, 0, 0, SYNC_FILE_RANGE_WAIT_BEFORE | SYNC_FILE_RANGE_WRITE | SYNC_FILE_RANGE_WAIT_AFTER);
    close(descriptor);
}

constexpr int oneSecond = 21, longestWait = 60; // in looks at a file

// Other devices tell the versions of a container by whole seconds, and would keep the first of two that share one. So
// what was just saved waits until its second is over. A file that never rests is copied all the same.
ItemVersion lastVersionOfItsSecond(boost::filesystem::path const& file, int looks = longestWait)
{
    for (;; --looks) {
        saveMappedMemory(file);
        ItemVersion const version = ItemVersion::at(file.native());
        if (looks == 0 || version.time.tv_sec != Clock::now())
            return version;
        Clock::sleep(std::chrono::milliseconds(50));
    }
}

// The container gets the date of what was packed. Something later of the same second, such as the end of a download,
// would look no newer, and both would be kept.
bool looksAsOldAs(ItemVersion const& packed, ItemVersion const& latest)
{
    return latest != packed && latest.time.tv_sec == packed.time.tv_sec;
}

// Puts the source into the container: 0, or the toolkit's status. That is fileNotFound for a source that is gone by
// then: it would come back.
int packAtRest(boost::filesystem::path const& source, ItemVersion& sourceBefore,
               boost::filesystem::path const& container, std::string const& password, std::string const& assetEntry,
               int compressFlag)
{
    constexpr int mostAttempts = 5;
    for (int attempt = 1;; ++attempt) {
        // Made here, the container gets the mode of an ordinary new file.
        CryptoSyncCopyHandler::writeFile(container, {});
        int const status = makeContainer(source.wstring(), container.wstring(), password, assetEntry, compressFlag);
        if (status != 0)
            return status;
        ItemVersion const sourceNow = ItemVersion::at(source.native());
        // Saved meanwhile, the container may hold half of one text and half of the other, and would take the place of a
        // whole one. Only a file that never rests is better kept like that than not at all.
        bool const isWorthKeeping = sourceNow == sourceBefore || attempt > 1;
        ItemVersion const latest = lastVersionOfItsSecond(source, isWorthKeeping ? oneSecond : longestWait);
        if (sourceNow.kind != ItemKind::file || latest.kind != ItemKind::file)
            return ZuStatus::fileNotFound;
        if ((isWorthKeeping && !looksAsOldAs(sourceBefore, latest)) || attempt == mostAttempts)
            return 0;
        sourceBefore = latest;
    }
}

// Puts a container in the place of one that nobody here can have read. What that one holds stays beside it. The copy is
// made first: missed for a moment, the old one would count as deleted.
bool replaceLocked(boost::filesystem::path const& container, ItemVersion const& sourceBefore,
                   boost::filesystem::path const& target, ItemVersion const& targetBefore,
                   boost::filesystem::path const& copy, std::function<bool()> const& mayReplace)
{
    boost::filesystem::copy_file(target, copy);
    auto const isStillThere = [&] { return ItemVersion::at(target.native()) == targetBefore; };
    std::wstring const name = target.wstring();
    boost::filesystem::path const kept =
        conflictPath(name.substr(0, name.size() - containerExtension.size())).append(containerExtension);
    if (!isStillThere() || !deliverCopy(copy, targetBefore, kept, {}))
        return false;
    // Each further attempt would add one.
    auto const takeBack = [&] {
        if (isStillThere())
            remove(kept);
    };
    try {
        if (deliverCopy(container, sourceBefore, target, targetBefore, mayReplace))
            return true;
    } catch (...) {
        takeBack();
        throw;
    }
    takeBack();
    return false;
}

} // namespace

bool CryptoSyncCopyHandler::isLocked(boost::filesystem::path const& container)
{
    OpenContainer opened(container);
    ArchiveAccess const access = findAccess(opened);
    return !access.assets.empty() && !opened.opensWith(access.password);
}

bool CryptoSyncCopyHandler::findKey(std::string const& asset, SecretString& key)
{
    if (getPasswordForAsset(asset, key))
        return true;
    if (!cbRegistered)
        return false;
    COPYHANDLER_DEBUG("copyEncrypt() key not found, going to callback");
    bool const isFound = askForKey(asset, key);
    if (!isFound)
        COPYHANDLER_DEBUG("copyEncrypt() no key found, can't encrypt for now");
    return isFound;
}

std::string CryptoSyncCopyHandler::newAssetEntry(boost::filesystem::path const& source, SecretString& password)
{
    std::string const asset = assetOfFile(absolutePath(source.wstring()));
    COPYHANDLER_DEBUG("copyEncrypt() assetid = %s", asset.c_str());
    SecretString key;
    if (asset.empty() || !findKey(asset, key)) {
        reportFailure(source, asset.empty() ? "There is no key for its folder" : "There is no key " + asset);
        return {};
    }
    genArchivePassword(password);
    std::string const wrapped = encryptArchivePassword(password, key);
    if (wrapped.empty()) {
        reportFailure(source, key.empty() ? "The key " + asset + " is empty" : "Its password can't be encrypted");
        return {};
    }
    return assetEntryOf(asset, wrapped);
}

bool CryptoSyncCopyHandler::copyEncrypt(boost::filesystem::path const& source,
                                        boost::filesystem::path const& destination)
{
    boost::filesystem::path const target = handleExtension(destination.wstring());
    COPYHANDLER_DEBUG("copyEncrypt() destActual = %s", target.c_str());
    ItemVersion sourceBefore = lastVersionOfItsSecond(source);
    ItemVersion const targetBefore = ItemVersion::at(target.native());
    if (!targetBefore)
        create_directories(target.parent_path());
    if (sourceBefore.kind != ItemKind::file)
        return false;
    if (hasExtension(source.wstring())) {
        COPYHANDLER_DEBUG("copyEncrypt() won't sync Daxel file from Inside");
        return false;
    }

    SecretString password;
    std::string const assetEntry = newAssetEntry(source, password);
    if (assetEntry.empty())
        return false;

    PrivateFolder folder(genTempPathMetadata(destination.wstring()));
    boost::filesystem::path const container = folder.file("container");
    constexpr int bestDeflation = 1032; // to one
    std::uintmax_t const size = sourceBefore.size;
    // What can't be compressed grows by a few bytes in each block, and the names and the keys come beside it.
    DiskRefusals::Copy const job{
        source, sourceBefore, container, target, size / (compressFlag ? bestDeflation : 1), size + size / 1000 + 16384};
    refusals.foresee(job);
    try {
        int status = packAtRest(source, sourceBefore, container, password, assetEntry, compressFlag);
        // Some programs give a file its old date back, and a file that is moved over another may share its second.
        if (status == 0 && targetBefore.kind == ItemKind::file && targetBefore.time.tv_sec == sourceBefore.time.tv_sec)
            status = outgrow(container.wstring(), targetBefore.size);
        OpenContainer::FileFacts facts;
        if (status == 0)
            status = OpenContainer(container).readFacts(facts);
        if (status != 0) {
            COPYHANDLER_DEBUG("copyEncrypt() Couldn't encrypt %s, status %d", source.c_str(), status);
            throwRefusal(status, source);
            if (status != ZuStatus::fileNotFound)
                reportFailure(source, "It can't be packed, status " + std::to_string(status));
            return false;
        }
        copied = {sourceBefore, facts.checkSum};
        auto const mayReplaceTarget = std::bind_front(mayReplace, target.wstring());
        if (targetBefore.kind == ItemKind::file && isLocked(target))
            return replaceLocked(container, sourceBefore, target, targetBefore, folder.file("locked"),
                                 mayReplaceTarget);
        return deliverCopy(container, sourceBefore, target, targetBefore, mayReplaceTarget);
    } catch (boost::system::system_error const& error) {
        refusals.note(job, error);
        throw;
    }
}

void CryptoSyncCopyHandler::genArchivePassword(std::string& password)
{
    constexpr int size = 32;
    unsigned char* random = nullptr;
    CryptoHelper::genRandomBuffer(&random, size);
    AllocatedBytes const bytes(random);
    password.clear();
    if (bytes) {
        password = base64_encode(bytes.get(), size);
        explicit_bzero(bytes.get(), size);
    }
}

std::string CryptoSyncCopyHandler::encryptArchivePassword(std::string& password, std::string& assetKey)
{
    COPYHANDLER_DEBUG("encryptArchivePassword() archPass.size() %zu", password.size());
    if (password.empty() || assetKey.empty())
        return {};
    int size = static_cast<int>(password.size());
    AllocatedBytes const wrapped(
        CryptoHelper::encryptBufferAES(reinterpret_cast<unsigned char*>(password.data()), &size, assetKey));
    if (!wrapped) {
        COPYHANDLER_DEBUG("encryptArchivePassword() couldn't encrypt password");
        return {};
    }
    std::string hex;
    CryptoHelper::charToHex(wrapped.get(), size, hex);
    return hex;
}

} // namespace Daxel
