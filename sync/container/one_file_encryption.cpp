#include "container/one_file_encryption.h"

#include "container/asset_entry.h"
#include "container/console_password_listener.h"
#include "container/one_file_job.h"
#include "container/one_file_zip.h"
#include "support/path_relations.h"

#include <Brimcore/archive/archive_factories.h>
#include <Brimcore/archive/options/archive_options.h>
#include <Brimcore/archive/options/item_options.h>
#include <Brimcore/codecs/compress_method.h>
#include <Brimcore/crypto/crypto_method.h>
#include <Brimcore/foundation/file_system.h>
#include <Brimcore/foundation/replace_file.h>
#include <Brimcore/foundation/text_conversion.h>

#include <algorithm>
#include <filesystem>
#include <functional>
#include <string>
#include <string_view>
#include <sys/stat.h>
#include <unistd.h>

namespace Daxel {

namespace {

constexpr int deflated = 1;

// Turns "there is none" into an end: the writer would store the file in the clear.
class RequiredPassword : public ZuCounted<ZuPasswordListener> {
public:
    explicit RequiredPassword(char const* password) : source_(ConsolePwdListener::create())
    {
        source_->setPassword(password);
    }

    bool isMissing() const { return isMissing_; }

    void* getInterface(unsigned int id) override { return partOf<ZuPasswordListener>(this, id); }
    unsigned int onNeedPassword(ZuArchiveRootFolder* archive, ZuStat const& item, unsigned int reason,
                                unsigned int wanted, unsigned int attempt, ZuBuffer& password,
                                ZuPtr<ZuCertificateStore>* store) override
    {
        unsigned int const answer = source_->onNeedPassword(archive, item, reason, wanted, attempt, password, store);
        isMissing_ = answer == none;
        return isMissing_ ? unsigned{cancelled} : answer;
    }

private:
    ZuPtr<ConsolePwdListener> const source_;
    bool isMissing_ = false;
};

// A new archive on its way to its place.
class ArchiveInTheMaking {
public:
    explicit ArchiveInTheMaking(std::wstring_view target) : target_(nativeFromWide(target))
    {
        std::error_code error;
        // Nothing can take the place of a device or a pipe.
        if (std::filesystem::is_other(target_, error))
            return;
        // A link stays, and leads to the new archive, also when that is the first one there.
        constexpr int mostLinks = 40;
        for (int links = 0; links < mostLinks && std::filesystem::is_symlink(target_, error); ++links)
            target_ = target_.parent_path() / std::filesystem::read_symlink(target_, error);
        beside_ = createBeside(target_, error);
        require(error);
    }
    ~ArchiveInTheMaking()
    {
        std::error_code gone;
        std::filesystem::remove(beside_, gone);
    }
    ArchiveInTheMaking(ArchiveInTheMaking const&) = delete;
    ArchiveInTheMaking& operator=(ArchiveInTheMaking const&) = delete;

    std::wstring path() const { return wideFromNative((beside_.empty() ? target_ : beside_).native()); }
    void putInPlace() const
    {
        if (!beside_.empty())
            require(replaceFile(beside_, target_, {.keepMode = true}));
    }

private:
    void require(std::error_code const& error) const
    {
        if (error)
            throw ZuFileException(statusOfSystemError(error.value()), wideFromNative(target_.native()).c_str(),
                                  static_cast<unsigned int>(error.value()));
    }

    std::filesystem::path target_;
    std::filesystem::path beside_; // empty when the target itself is written to
};

ZuPtr<ZuItemOptions> itemOptions(ZU_PATH_STORE storage, int compressFlag, ZU_ENCRYPT_METHOD encryption)
{
    ZuPtr<ZuItemOptions> const options = zuCreateItemOptions(ZU_ARCHIVE_ZIP);
    options->setPathStorage(storage);
    if (compressFlag)
        options->setCompressMethod(ZU_METHOD_DEFLATE, 9, 0);
    else
        options->setCompressMethod(ZU_METHOD_STORE, 0, 0);
    options->setEncryptMethod(encryption, encryption == ZU_ENCRYPT_NONE ? 0 : 256,
                              ZuEncryptFlag::password | ZuEncryptFlag::simplePadding | ZuEncryptFlag::tripleDes);
    return options;
}

void add(OneFileJob const& job, ZuArchiveAddFile& archive, std::wstring_view path, ZuItemOptions& options)
{
    // A backslash would take the next character literally.
    std::wstring escaped;
    for (wchar_t const c : path)
        escaped.append(c == L'\\' ? 2 : 1, c);
    std::wstring const name(lastComponent(path));
    bool const isNameOnly = options.getPathStorage() == ZU_PATH_NAME_ONLY;
    // Whoever packs something by a link to it wants what is there. Links in a folder stay links.
    std::filesystem::path const native = nativeFromWide(path);
    std::error_code missing;
    if (!std::filesystem::is_directory(native, missing)) {
        options.setOptionFlags(options.getOptionFlags() | ZuItemOption::followLinks);
    } else if (std::filesystem::is_symlink(native, missing)) {
        escaped += L"/.";
        // The dot would hide the folder from some systems.
        options.setAttributeMask(options.getAttributeMask() & ~ZuAttribute::hidden);
    }
    ZuArchiveItem const* const item =
        archive.addFile(job.context, escaped.c_str(), nullptr, isNameOnly ? name.c_str() : nullptr, &options, nullptr,
                        ZuAddFlag::recurse | ZuAddFlag::reuseFolder | ZuAddFlag::storePaths);
    job.requireSuccess();
    if (!item)
        throw ZuException(ZuStatus::fileNotFound);
}

// Adds what is to lie in the clear beside the encrypted file.
using AddMeta = std::function<void(OneFileJob const&, ZuCreateArchiveFile&, ZuItemOptions&)>;

void encrypt(std::wstring_view file, std::wstring_view archive, char const* password, std::wstring_view metaName,
             AddMeta const& addMeta, int compressFlag, ZU_PATH_STORE storage)
{
    if (file.empty())
        throw ZuException(ZuStatus::missingName);
    // Readers would take the one for the other.
    if (lastComponent(file) == metaName)
        throw ZuException(ZuStatus::invalidArgument);
    OneFileJob const job{ZU_PROGRESS_ADD_FILE};
    ZuPtr<RequiredPassword> const answers = makeObject<RequiredPassword>(password);
    job.context->setPasswordListener(answers);
    ZuPtr<ZuCreateArchiveFile> const writer =
        zuCreateArchiveFileEx(job.session, job.context, std::wstring(archive).c_str(), ZU_ARCHIVE_ZIP, nullptr, nullptr,
                              ZuArchiveFlag::caseSensitive | ZuArchiveFlag::noReopen);
    try {
        add(job, *writer, file, *itemOptions(storage, compressFlag, ZU_ENCRYPT_AES_256));
    } catch (ZuException const&) {
        if (answers->isMissing())
            throw ZuException(ZuStatus::noPasswordGiven);
        throw;
    }
    if (addMeta)
        addMeta(job, *writer, *itemOptions(storage, compressFlag, ZU_ENCRYPT_NONE));
    writer->save(job.context);
}

void addText(OneFileJob const& job, ZuCreateArchive& archive, std::wstring const& name, std::string text,
             ZuItemOptions& options)
{
    ZuStat stat(name.c_str(), ZuStatField::name | ZuStatField::modifyDate | ZuStatField::accessDate);
    stat.setAttributes((S_IFREG | 0644U) << 16);
    stat.setUserID(geteuid());
    stat.setGroupID(getegid());
    stat.setSize(text.size());
    ZuPtr<ZuStream> const data =
        zuCreateMemoryStream(reinterpret_cast<unsigned char*>(text.data()), static_cast<unsigned int>(text.size()));
    ZuArchiveItem const* const item = archive.addItem(job.context, stat, nullptr, data, &options);
    job.requireSuccess();
    if (!item)
        throw ZuException(ZuStatus::itemNotFound);
}

void update(wchar_t const* archive, std::wstring_view metaFile, bool keepsComment)
{
    OneFileJob const job{ZU_PROGRESS_ADD_FILE, ZU_PROGRESS_LOAD_DIRECTORY};
    ZuPtr<ZuItemOptions> const options = itemOptions(ZU_PATH_NAME_ONLY, deflated, ZU_ENCRYPT_NONE);
    options->setOverwrite(ZU_OVERWRITE_ALWAYS);
    ZuPtr<ZuDelayArchive> const editable =
        zuOpenDelayFile(job.session, job.context, archive, ZU_ARCHIVE_DETECT, zuCreateArchiveOptions(ZU_ARCHIVE_ZIP));
    add(job, *editable, metaFile, *options);
    if (!keepsComment)
        editable->setComment(L"");
    editable->save(job.context, archive, nullptr, nullptr, nullptr, ZU_SORT_NONE);
}

// Gives a ZIP archive a comment. Without one, it ends in the two bytes for the comment's length.
void appendComment(std::wstring const& archive, std::size_t length)
{
    std::string end{static_cast<char>(length), static_cast<char>(length >> 8)};
    end.append(length, ' ');
    ZuPtr<ZuStream> const stream =
        zuCreateFileStream(archive.c_str(), ZuFileAccess::write, 0, ZuFileDisposition::openExisting);
    stream->seek(-2, ZU_SEEK_END);
    stream->write(end.data(), static_cast<unsigned int>(end.size()));
    stream->close();
}

void encryptInPlace(std::wstring_view file, std::wstring_view archive, char const* password, std::wstring_view metaFile,
                    int compressFlag, ZU_PATH_STORE storage)
{
    if (archive.empty())
        throw ZuException(ZuStatus::missingName);
    ArchiveInTheMaking const target(archive);
    auto const addMeta = [&](OneFileJob const& job, ZuCreateArchiveFile& writer, ZuItemOptions& options) {
        add(job, writer, metaFile, options);
    };
    encrypt(file, target.path(), password, lastComponent(metaFile), metaFile.empty() ? AddMeta() : addMeta,
            compressFlag, storage);
    target.putInPlace();
}

std::wstring_view textOr(wchar_t const* text)
{
    return text ? text : std::wstring_view();
}

std::wstring wideOr(char const* text)
{
    return text ? wideFromNative(text) : std::wstring();
}

} // namespace

int makeContainer(std::wstring const& file, std::wstring const& container, std::string const& password,
                  std::string const& assetEntry, int compressFlag)
{
    return resultOf([&] {
        std::wstring const name = wideFromNative(assetEntryName);
        auto const addMeta = [&](OneFileJob const& job, ZuCreateArchiveFile& writer, ZuItemOptions& options) {
            addText(job, writer, name, assetEntry, options);
        };
        encrypt(file, container, password.c_str(), name, addMeta, compressFlag, ZU_PATH_NAME_ONLY);
    });
}

int outgrow(std::wstring const& container, std::uintmax_t formerSize)
{
    return resultOf([&] {
        constexpr std::uintmax_t longestComment = 0xffff;
        std::uintmax_t const size = std::filesystem::file_size(nativeFromWide(container));
        std::uintmax_t const missing = formerSize + 1 - std::min(formerSize + 1, size);
        if (missing != 0 && missing <= longestComment)
            appendComment(container, missing);
    });
}

int replaceAssetEntry(std::wstring const& container, std::wstring const& assetEntry)
{
    std::uintmax_t formerSize = 0;
    int const status = resultOf([&] {
        formerSize = std::filesystem::file_size(nativeFromWide(container));
        update(container.c_str(), assetEntry, false);
    });
    return status != 0 ? status : outgrow(container, formerSize);
}

} // namespace Daxel

using namespace Daxel;

int zipenc_meta_w(wchar_t const* file, wchar_t const* archive, char const* password, wchar_t const* metaFile,
                  int compressFlag)
{
    return resultOf([&] {
        zuInitLocale(true);
        encryptInPlace(textOr(file), textOr(archive), password, textOr(metaFile), compressFlag, ZU_PATH_NAME_ONLY);
    });
}

int zipenc_meta(char const* file, char const* archive, char const* password, char const* metaFile)
{
    return resultOf([&] {
        zuInitLocale(true);
        encryptInPlace(wideOr(file), wideOr(archive), password, wideOr(metaFile), deflated, ZU_PATH_NAME_ONLY);
    });
}

int zipenc_w(wchar_t const* file, wchar_t const* archive, char const* password)
{
    return resultOf([&] { encryptInPlace(textOr(file), textOr(archive), password, {}, deflated, ZU_PATH_RELATIVE); });
}

int zipenc(char const* file, char const* archive, char const* password)
{
    return resultOf([&] {
        zuInitLocale(true);
        encryptInPlace(wideOr(file), wideOr(archive), password, {}, deflated, ZU_PATH_RELATIVE);
    });
}

int zip_update_meta_w(wchar_t const* archive, wchar_t const* metaFile)
{
    return resultOf([&] {
        zuInitLocale(true);
        update(archive, textOr(metaFile), true);
    });
}

char const* fs_sep()
{
    return "/";
}

wchar_t const* fs_sep_w()
{
    return L"/";
}
