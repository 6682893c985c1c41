#include "container/open_container.h"

#include "container/asset_entry.h"
#include "container/secret_string.h"

#include <Brimcore/archive/archive_factories.h>
#include <Brimcore/foundation/file_system.h>
#include <Brimcore/foundation/text_conversion.h>

#include <boost/filesystem/operations.hpp>

#include <cerrno>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>
#include <utility>

namespace Daxel {

namespace {

// Nobody is asked while the sync engine copies a file.
class OnlyThisPassword : public ZuCounted<ZuPasswordListener> {
public:
    explicit OnlyThisPassword(std::string const& password) { password_.assign(password); }

    void* getInterface(unsigned int id) override { return partOf<ZuPasswordListener>(this, id); }
    unsigned int onNeedPassword(ZuArchiveRootFolder*, ZuStat const&, unsigned int, unsigned int, unsigned int attempt,
                                ZuBuffer& password, ZuPtr<ZuCertificateStore>*) override
    {
        if (attempt > 0)
            return none;
        password.assign(password_.data(), static_cast<unsigned int>(password_.size()));
        return given;
    }

private:
    SecretString password_;
};

// Made like this, it gets its rights as far as the umask grants them.
void createFile(boost::filesystem::path const& path, mode_t rights)
{
    int const descriptor = open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, rights);
    if (descriptor < 0)
        throw ZuFileException(statusOfSystemError(errno), path.wstring().c_str(), errno);
    close(descriptor);
}

} // namespace

OpenContainer::OpenContainer(boost::filesystem::path path) : path_(std::move(path)), job_(readingFailures)
{
    status_ = Daxel::resultOf([&] {
        // Not opened as an archive file: those may go on in other files.
        ZuPtr<ZuStream> const stream =
            zuCreateFileStream(path_.wstring().c_str(), ZuFileAccess::read, 0, ZuFileDisposition::openExisting);
        archive_ = zuOpenArchiveStream(job_.session, job_.context, stream, ZU_ARCHIVE_ZIP, nullptr);
        job_.requireSuccess();
    });
}

template <class Work>
int OpenContainer::resultOf(Work const& work)
{
    return status_ != 0 ? status_ : Daxel::resultOf(work);
}

int OpenContainer::readAssetEntry(std::string& text)
{
    return resultOf([&] { text = job_.readEntry(*archive_, wideFromNative(assetEntryName).c_str()); });
}

int OpenContainer::readFacts(FileFacts& facts)
{
    return resultOf([&] {
        ZuArchiveItem* const item = encryptedFile();
        facts = {item->getDate(ZU_DATE_MODIFY).getStdTime64(), item->getSize(), item->getCheckSum()};
    });
}

bool OpenContainer::opensWith(std::string const& password)
{
    unsigned char firstByte;
    ZuPtr<ZuStream> const beginning = zuCreateMemoryStream(&firstByte, 1);
    int const status = resultOf([&] { decrypt(encryptedFile(), beginning, password); });
    // A longer file finds no room for the rest. That is no failure for what comes next.
    job_.failure->forget();
    return status == 0 || beginning->tell() != 0;
}

int OpenContainer::extract(boost::filesystem::path const& target, std::string const& password)
{
    return resultOf([&] {
        ZuArchiveItem* const item = encryptedFile();
        // Writers don't encrypt an empty file. Everything else needs the key to be made, and isn't even unpacked
        // without: it could fill the disk.
        bool const isEncrypted = item->getFlags() & ZuItemFlag::encrypted;
        if (!isEncrypted && item->getSize() != 0)
            throw ZuException(ZuStatus::notAuthentic);
        mode_t const rights = item->getAttributes() >> 16 & ACCESSPERMS;
        createFile(target, rights ? rights | S_IWUSR : DEFFILEMODE);
        if (isEncrypted) {
            ZuPtr<ZuStream> const file =
                zuCreateFileStream(target.wstring().c_str(), ZuFileAccess::write, 0, ZuFileDisposition::openExisting);
            decrypt(item, file, password);
            file->close();
        }
        if (rights && !(rights & S_IWUSR))
            permissions(target, boost::filesystem::remove_perms | boost::filesystem::owner_write);
    });
}

ZuArchiveItem* OpenContainer::encryptedFile()
{
    ZuArchiveItem* file = nullptr;
    std::wstring const assetEntry = wideFromNative(assetEntryName);
    ZuPtr<ZuIterator> const items = archive_->itemIterator(ZuItemFlag::any, true, ZU_SORT_NONE, 0);
    while (ZuArchiveItem* const item = items->next()) {
        if (item->getName() == assetEntry)
            continue;
        if (file || !isRegularFile(item))
            throw ZuException(ZuStatus::damagedArchive);
        file = item;
    }
    if (!file)
        throw ZuException(ZuStatus::emptyArchive);
    return file;
}

void OpenContainer::decrypt(ZuArchiveItem* item, ZuStream* target, std::string const& password)
{
    job_.context->setPasswordListener(makeObject<OnlyThisPassword>(password));
    job_.extract(*archive_, item, target);
}

} // namespace Daxel
