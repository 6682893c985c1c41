#include "container/console_password_listener.h"
#include "container/one_file_job.h"
#include "container/one_file_zip.h"

#include <Brimcore/archive/archive_detection.h>
#include <Brimcore/archive/archive_factories.h>
#include <Brimcore/archive/options/item_filter.h>
#include <Brimcore/archive/options/item_options.h>
#include <Brimcore/foundation/text_conversion.h>

#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <new>
#include <stdexcept>

namespace Daxel {

namespace {

// An archive that is open for reading. Much only gets reported while it's read, and counts in the end.
class OpenArchive {
public:
    explicit OpenArchive(wchar_t const* path, ZuPasswordListener* passwords = nullptr)
        : job_(readingFailures, passwords), type_(zuDetectArchiveFile(job_.session, path, nullptr)),
          archive_(zuOpenArchiveFile(job_.session, job_.context, path, type_, nullptr))
    {
    }

    void requireSuccess() const { job_.requireSuccess(); }

    // Whatever can be read: a damaged archive may be all that is left. Links and devices stay out, and each of them is
    // told as a failure.
    void extractAll(wchar_t const* folder)
    {
        ZuPtr<ZuItemOptions> const options = zuCreateItemOptions(type_);
        options->setOverwrite(ZU_OVERWRITE_ALWAYS_3);
        options->setOptionFlags(ZuItemOption::hardLinks);
        ZuPtr<ZuItemFilter> const regular = zuCreateItemFilter();
        regular->setIncludeFileTypes(ZuFileType::file | ZuFileType::folder | ZuFileType::hidden);
        archive_->extractFileSet(job_.context, nullptr, folder, nullptr, options, regular,
                                 ZuExtractFileFlag::keepPaths | ZuExtractFileFlag::recurse, ZuItemFlag::any,
                                 ZuItemFlag::deleted, wholeTree);
    }

    std::string readEntry(wchar_t const* name) const
    {
        requireSuccess();
        return job_.readEntry(*archive_, name);
    }

private:
    static constexpr unsigned int wholeTree = ~0U;

    OneFileJob const job_;
    ZU_ARCHIVE_TYPE const type_;
    ZuPtr<ZuExtractArchiveFile> const archive_;
};

void extractAll(wchar_t const* archive, wchar_t const* folder, char const* password,
                std::filesystem::path const& unwanted = {})
{
    ZuPtr<ConsolePwdListener> const listener = ConsolePwdListener::create();
    listener->setPassword(password);
    OpenArchive source(archive, listener);
    source.extractAll(folder);
    if (!unwanted.empty())
        std::filesystem::remove(unwanted);
    source.requireSuccess();
}

// Where an entry comes to lie. No entry leads out of the folder, not through a link either that lies there.
std::filesystem::path placeIn(std::filesystem::path const& folder, std::filesystem::path const& entry)
{
    std::filesystem::path const base = weakly_canonical(absolute(folder.empty() ? "." : folder));
    std::filesystem::path const place = base / entry.relative_path();
    std::filesystem::path const way = weakly_canonical(place.parent_path()).lexically_relative(base);
    if (!place.has_filename() || *way.begin() == "..")
        throw std::invalid_argument("No entry has such a name");
    return place;
}

void extractAllBut(wchar_t const* archive, wchar_t const* folder, char const* password, wchar_t const* leftOut)
{
    if (!folder || !leftOut)
        throw std::invalid_argument("A name is missing");
    extractAll(archive, folder, password, placeIn(nativeFromWide(folder), nativeFromWide(leftOut)));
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

// An argument of the narrow functions for the wide ones, which know a missing text by its null pointer.
struct WideText {
    explicit WideText(char const* text) : text_(text ? wideFromNative(text) : std::wstring()), isNull_(!text) {}
    operator wchar_t const*() const { return isNull_ ? nullptr : text_.c_str(); }

private:
    std::wstring const text_;
    bool const isNull_;
};

} // namespace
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
