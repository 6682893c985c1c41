#include "container/one_file_decryption.h"

#include "container/asset_entry.h"
#include "container/console_password_listener.h"
#include "container/one_file_job.h"
#include "container/one_file_zip.h"

#include <Brimcore/archive/archive_detection.h>
#include <Brimcore/archive/archive_factories.h>
#include <Brimcore/archive/options/item_filter.h>
#include <Brimcore/archive/options/item_options.h>
#include <Brimcore/foundation/file_system.h>
#include <Brimcore/foundation/text_conversion.h>

#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <new>
#include <stdexcept>
#include <sys/stat.h>

namespace Daxel {

namespace {

// Far more than any list of assets needs.
constexpr unsigned int maxEntrySize = 1 << 20;

// An archive that is open for reading. What only gets reported while it's read throws here.
class OpenArchive {
public:
    explicit OpenArchive(wchar_t const* path, ZU_ARCHIVE_TYPE type = ZU_ARCHIVE_DETECT)
        : job_{ZU_PROGRESS_LOAD_DIRECTORY, ZU_PROGRESS_EXTRACT_ITEM, ZU_PROGRESS_VERSION_NEEDED, ZU_PROGRESS_CHECK_SUM,
               ZU_PROGRESS_AUTHENTICATION}
    {
        if (type == ZU_ARCHIVE_DETECT)
            type = zuDetectArchiveFile(job_.session, path, nullptr);
        type_ = type;
        archive_ = zuOpenArchiveFile(job_.session, job_.context, path, type, nullptr);
        job_.requireSuccess();
    }

    void setPasswordListener(ZuPasswordListener* listener) { job_.context->setPasswordListener(listener); }

    void extractAll(wchar_t const* folder)
    {
        ZuPtr<ZuItemOptions> const options = zuCreateItemOptions(type_);
        options->setOverwrite(ZU_OVERWRITE_ALWAYS_3);
        options->setOptionFlags(ZuItemOption::followLinks | ZuItemOption::hardLinks);
        ZuPtr<ZuItemFilter> const regular = zuCreateItemFilter();
        regular->setIncludeFileTypes(ZuFileType::file | ZuFileType::folder);
        regular->setUsageMask(ZuFilterUse::includeTypes);
        archive_->extractFilePattern(job_.context, L"*", folder, nullptr, options, regular,
                                     ZuExtractFileFlag::keepPaths | ZuExtractFileFlag::recurse);
        job_.requireSuccess();
    }

    // Answers the number of bytes. A target that has no room ends it.
    unsigned long long extract(ZuArchiveItem* item, ZuStream* target)
    {
        constexpr unsigned int decode = 0x2;
        try {
            unsigned long long const size =
                archive_->extractToStream(job_.context, item, target, ZuExtractFlag::verify | decode);
            job_.requireSuccess();
            return size;
        } catch (ZuException const&) {
            // What the reader reported first is the reason.
            job_.requireSuccess();
            throw;
        }
    }

    std::string readEntry(wchar_t const* name)
    {
        ZuArchiveItem* const item = archive_->findItem(name, ZuItemFlag::file);
        if (!item || !isRegularFile(item))
            throw std::runtime_error("No such entry");
        if (item->getSize() > maxEntrySize)
            throw std::runtime_error("The entry is too large");
        // One byte more: the stream takes no empty block.
        std::string text(item->getSize() + 1, '\0');
        ZuPtr<ZuStream> const target =
            zuCreateMemoryStream(reinterpret_cast<unsigned char*>(text.data()), static_cast<unsigned int>(text.size()));
        text.resize(extract(item, target));
        return text;
    }

    // The one item besides the asset entry. Throws when there are others.
    ZuArchiveItem* encryptedFile()
    {
        ZuArchiveItem* file = nullptr;
        std::wstring const assetEntry = wideFromNative(assetEntryName);
        ZuPtr<ZuIterator> const items = archive_->itemIterator(ZuItemFlag::any, true, ZU_SORT_NONE, 0);
        while (ZuArchiveItem* const item = items->next()) {
            if (item->getName() == assetEntry)
                continue;
            if (file || !isRegularFile(item))
                throw std::runtime_error("Not the contents of a container");
            file = item;
        }
        if (!file)
            throw std::runtime_error("An empty container");
        return file;
    }

private:
    static bool isRegularFile(ZuArchiveItem* item)
    {
        unsigned int const type = item->getAttributes() >> 16 & S_IFMT;
        return (item->getFlags() & (ZuItemFlag::file | ZuItemFlag::link)) == ZuItemFlag::file &&
               (type == 0 || type == S_IFREG);
    }

    OneFileJob const job_;
    ZU_ARCHIVE_TYPE type_;
    ZuPtr<ZuExtractArchiveFile> archive_;
};

// Nobody is asked while the sync engine copies a file.
class OnlyThisPassword : public ZuCounted<ZuPasswordListener> {
public:
    explicit OnlyThisPassword(std::string const& password) : password_(password) {}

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
    std::string const& password_;
};

void extractAll(wchar_t const* archive, wchar_t const* folder, char const* password)
{
    ZuPtr<ConsolePwdListener> const listener = ConsolePwdListener::create();
    listener->setPassword(password);
    OpenArchive source(archive);
    source.setPasswordListener(listener);
    source.extractAll(folder);
}

void extractAllBut(wchar_t const* archive, wchar_t const* folder, char const* password, wchar_t const* leftOut)
{
    if (!folder || !leftOut)
        throw std::invalid_argument("A name is missing");
    extractAll(archive, folder, password);
    std::filesystem::remove(std::filesystem::path(nativeFromWide(folder)) / nativeFromWide(leftOut));
}

void readEntry(wchar_t const* archive, wchar_t const* name, char** out)
{
    if (!name)
        throw std::invalid_argument("A name is missing");
    std::string const text = OpenArchive(archive).readEntry(name);
    void* const copy = std::calloc(text.size() + 1, 1);
    if (!copy)
        throw std::bad_alloc();
    *out = static_cast<char*>(std::memcpy(copy, text.data(), text.size()));
}

// Null stays null.
struct WideText {
    explicit WideText(char const* text) : text_(text ? wideFromNative(text) : std::wstring()), isNull_(!text) {}
    operator wchar_t const*() const { return isNull_ ? nullptr : text_.c_str(); }

private:
    std::wstring const text_;
    bool const isNull_;
};

} // namespace

int readAssetEntry(std::wstring const& container, std::string& text)
{
    return resultOf([&] {
        text = OpenArchive(container.c_str(), ZU_ARCHIVE_ZIP).readEntry(wideFromNative(assetEntryName).c_str());
    });
}

int extractEncryptedFile(std::wstring const& container, std::wstring const& file, std::string const& password)
{
    return resultOf([&] {
        OpenArchive source(container.c_str(), ZU_ARCHIVE_ZIP);
        source.setPasswordListener(makeObject<OnlyThisPassword>(password));
        ZuArchiveItem* const item = source.encryptedFile();
        // Writers don't encrypt an empty file. Everything else needs the key to be made, and isn't even unpacked
        // without: it could fill the disk.
        bool const isEncrypted = item->getFlags() & ZuItemFlag::encrypted;
        if (!isEncrypted && item->getSize() != 0)
            throw ZuException(ZuStatus::notAuthentic);
        ZuPtr<ZuStream> const target =
            zuCreateFileStream(file.c_str(), ZuFileAccess::write, 0, ZuFileDisposition::createNew);
        if (isEncrypted)
            source.extract(item, target);
        target->close();
        unsigned int const rights = item->getAttributes() >> 16 & ACCESSPERMS;
        zuCreateFileSystem()->setFileAttributes(file.c_str(), rights ? rights : DEFFILEMODE, 0);
    });
}

bool isPasswordOf(std::wstring const& container, std::string const& password)
{
    unsigned char firstByte;
    ZuPtr<ZuStream> const beginning = zuCreateMemoryStream(&firstByte, 1);
    int const status = resultOf([&] {
        OpenArchive source(container.c_str(), ZU_ARCHIVE_ZIP);
        source.setPasswordListener(makeObject<OnlyThisPassword>(password));
        source.extract(source.encryptedFile(), beginning);
    });
    // A longer file finds no room for the rest.
    return status == 0 || beginning->tell() != 0;
}

int readFacts(std::wstring const& container, EncryptedFileFacts& facts)
{
    return resultOf([&] {
        OpenArchive source(container.c_str(), ZU_ARCHIVE_ZIP);
        ZuArchiveItem* const item = source.encryptedFile();
        facts = {item->getDate(ZU_DATE_MODIFY).getStdTime64(), item->getSize(), item->getCheckSum()};
    });
}

} // namespace Daxel

using namespace Daxel;

int zipdec_meta_w(wchar_t const* archive, wchar_t const* folder, char const* password, wchar_t const* metaName)
{
    return resultOf([&] {
        zuInitLocale(true);
        extractAllBut(archive, folder, password, metaName);
    });
}

int zipdec_meta(char const* archive, char const* folder, char const* password, char const* metaName)
{
    return resultOf([&] {
        zuInitLocale(true);
        extractAllBut(WideText(archive), WideText(folder), password, WideText(metaName));
    });
}

int zipdec_w(wchar_t const* archive, wchar_t const* folder, char const* password)
{
    return resultOf([&] { extractAll(archive, folder, password); });
}

int zipdec(char const* archive, char const* folder, char const* password)
{
    return resultOf([&] {
        zuInitLocale(true);
        extractAll(WideText(archive), WideText(folder), password);
    });
}

int get_zip_meta_w(wchar_t const* archive, wchar_t const* entry, wchar_t const*, char** out)
{
    return resultOf([&] {
        zuInitLocale(true);
        readEntry(archive, entry, out);
    });
}

int get_zip_meta(char const* archive, char const* entry, char const*, char** out)
{
    return resultOf([&] {
        zuInitLocale(true);
        readEntry(WideText(archive), WideText(entry), out);
    });
}
