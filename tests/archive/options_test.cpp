#include "archive/options/archive_options.h"
#include "archive/options/item_options.h"

#include "helpers/stream_helpers.h"

#include <Brimcore/archive/options/item_filter.h>
#include <Brimcore/archive/session.h>
#include <Brimcore/foundation/file_system.h>

#include <gtest/gtest.h>

#include <functional>

namespace {

using Record = std::vector<unsigned char>;

Record saved(ZuPersistMemory const& object)
{
    Record record(object.sizeMax(0));
    record.resize(object.save(record.data(), record.size(), 0));
    return record;
}

ZuPtr<ZuCompressProfile> sampleProfile()
{
    ZuPtr<ZuCompressProfile> const profile = zuCreateCompressProfile();
    profile->setName(L"photos \U0001F4F7");
    for (auto const& [pattern, method] : {std::pair(L"*.jpg", ZU_METHOD_STORE), {L"*", ZU_METHOD_BZIP2}}) {
        ZuPtr<ZuItemFilter> const filter = zuCreateItemFilter();
        filter->addIncludePattern(pattern);
        filter->setMinSize(100);
        ZuPtr<ZuCompressFilter> const choice = zuCreateCompressFilter(filter);
        choice->setCompressMethod(method, 0, 0);
        profile->addFilter(choice);
    }
    return profile;
}

ZuPtr<ZuItemFilter> sampleFilter()
{
    ZuPtr<ZuItemFilter> const filter = zuCreateItemFilter();
    filter->setFilterFlags(0);
    filter->addIncludePattern(L"*.TXT");
    filter->addIncludePattern(L"docs/");
    filter->addExcludePattern(L"caf\xDCE9*"); // a name that isn't UTF-8
    filter->setMaxSize(5000);
    filter->setMinDate(ZuDate(2020, 1, 2, 3, 4, 5), ZU_DATE_CREATE);
    filter->setNewerDate(ZuDateSpan(86400), ZU_DATE_ACCESS);
    filter->setExcludeFileTypes(ZuFileType::fifo);
    return filter;
}

ZuPtr<ItemOptions> sampleItemOptions()
{
    ZuPtr<ItemOptions> const options = ItemOptions::create(ZU_ARCHIVE_ZIP);
    options->setEncryptMethod(ZU_ENCRYPT_AES_256, 0, 0);
    options->setOverwrite(ZU_OVERWRITE_ASK_6);
    options->setPathStorage(ZU_PATH_FULL);
    options->setAttributeAdd(0x20);
    options->setCompressProfile(sampleProfile());
    options->setRelativePath(L"/\x4E2D/\U0001F600");
    return options;
}

ZuPtr<ArchiveOptions> sampleArchiveOptions()
{
    ZuPtr<ArchiveOptions> const options = ArchiveOptions::create(ZU_ARCHIVE_ZIP);
    options->setSegmentSize(1 << 20);
    options->setFileWipe(ZU_WIPE_SEVEN_PASSES);
    options->setEncryptMethod(ZU_ENCRYPT_AES_256, 0, 0);
    options->setTimestampURL(L"http://stamps.example/\xE9");
    options->setThreadLimit(3);
    return options;
}

} // namespace

// Whatever is saved comes back; a record that was cut is refused, wherever it ends.
TEST(SavedOptions, ComeBackWholeOrNotAtAll)
{
    std::pair const items(sampleItemOptions(), ItemOptions::create(ZU_ARCHIVE_TAR));
    std::pair const archives(sampleArchiveOptions(), ArchiveOptions::create(ZU_ARCHIVE_TAR));
    std::pair const filters(sampleFilter(), zuCreateItemFilter());
    std::pair const profiles(sampleProfile(), zuCreateCompressProfile());
    struct {
        char const* what;
        ZuPersistMemory& object;
        ZuPersistMemory& fresh;
    } const cases[] = {
        {"item options", *items.first, *items.second},
        {"archive options", *archives.first, *archives.second},
        {"filter", *filters.first, *filters.second},
        {"profile", *profiles.first, *profiles.second},
    };
    for (auto const& [what, object, fresh] : cases) {
        SCOPED_TRACE(what);
        Record const record = saved(object);
        EXPECT_NE(saved(fresh), record);
        EXPECT_EQ(fresh.load(record.data(), record.size(), 0), record.size());
        EXPECT_EQ(saved(fresh), record);
        for (std::size_t size = 1; size < record.size(); ++size) {
            Record const cut(record.begin(), record.begin() + size);
            EXPECT_EQ(statusOf([&] { fresh.load(cut.data(), size, 0); }), ZuStatus::invalidArgument) << size;
        }
        EXPECT_EQ(statusOf([&] { fresh.load(nullptr, 5, 0); }), ZuStatus::missingObject);
        Record small(object.sizeMax(0) - 1);
        EXPECT_EQ(statusOf([&] { object.save(small.data(), small.size(), 0); }), ZuStatus::invalidArgument);
    }
}

// As written down for other programs that read the records.
TEST(SavedOptions, KeepTheirLayout)
{
    ZuPtr<ZuCompressProfile> const profile = zuCreateCompressProfile();
    profile->setName(L"abc");
    EXPECT_EQ(saved(*profile), (Record{1, 0, 6, 0, 'a', 0, 'b', 0, 'c', 0, 0, 0, 8, 0, 5, 0, 0, 0, 0, 0}));
    EXPECT_EQ(saved(*zuCreateItemFilter()).size(), 134U);
    ZuPtr<ItemOptions> const options = ItemOptions::create(ZU_ARCHIVE_ZIP);
    options->setRelativePath(nullptr);
    EXPECT_EQ(saved(*options).size(), 38U);

    // Older records lack the fields that came later.
    Record const first = {1, 0, 0xF0, 0xFF, 0xFF, 0xFF, 2, 0, 0, 0, 0, 0, 0, 3, 0, 0, 0,
                          2, 0, 0,    7,    1,    8,    0, 5, 0, 0, 0, 0, 0, 0, 0, 0, 0};
    options->setAttributeAdd(0x20);
    EXPECT_EQ(options->load(first.data(), first.size(), 0), first.size());
    EXPECT_EQ(options->getAttributeMask(), 0xFFFFFFF0U);
    EXPECT_EQ(options->getAttributeAdd(), 0x20U);
    EXPECT_EQ(options->getOverwrite(), ZU_OVERWRITE_ALWAYS);
    unsigned char const newer[] = {3, 1, 1};
    EXPECT_EQ(options->load(newer, sizeof newer, 0), 1U);
    EXPECT_EQ(options->getOverwrite(), ZU_OVERWRITE_ALWAYS);
}

TEST(SavedOptions, TextsThatDontFitAreRefused)
{
    ZuPtr<ZuCompressProfile> const profile = zuCreateCompressProfile();
    profile->setName(std::wstring(32'767, L'x').c_str());
    EXPECT_EQ(saved(*profile).size(), 14U + 65'534U);
    profile->setName(std::wstring(32'768, L'x').c_str());
    EXPECT_EQ(statusOf([&] { profile->sizeMax(0); }), ZuStatus::invalidArgument);
    ZuPtr<ZuItemFilter> const filter = zuCreateItemFilter();
    for (int i = 0; i < 2000; ++i)
        filter->addIncludePattern((L"pattern number " + std::to_wstring(i)).c_str());
    EXPECT_EQ(statusOf([&] { filter->sizeMax(0); }), ZuStatus::invalidArgument);
}

TEST(Options, RefuseWhatDoesntExist)
{
    ZuPtr<ItemOptions> const item = ItemOptions::create(ZU_ARCHIVE_ZIP);
    ZuPtr<ArchiveOptions> const archive = ArchiveOptions::create(ZU_ARCHIVE_ZIP);
    std::function<void()> const refused[] = {
        [&] { item->setOverwrite(static_cast<ZU_OVERWRITE>(5)); },
        [&] { item->setOverwrite(static_cast<ZU_OVERWRITE>(7)); },
        [&] { item->setPathStorage(static_cast<ZU_PATH_STORE>(4)); },
        [&] { item->setEncryptMethod(ZU_ENCRYPT_RC4, 56, 0); },
        [&] { item->setEncryptMethod(static_cast<ZU_ENCRYPT_METHOD>(0x6611), 256, 0); },
        [&] { archive->setFileWipe(static_cast<ZU_FILE_WIPE>(4)); },
        [&] { archive->setHashAlg(static_cast<ZU_HASH_ALG>(2)); },
    };
    Record const before = saved(*item);
    for (auto const& change : refused)
        EXPECT_EQ(statusOf(change), ZuStatus::invalidArgument);
    EXPECT_EQ(saved(*item), before);

    struct {
        ZU_ENCRYPT_METHOD method;
        unsigned int bits, flags, storedBits, storedFlags;
    } const encryption[] = {
        {ZU_ENCRYPT_AES_256, 0, 0, 256, 0x4101},
        {ZU_ENCRYPT_AES_256, 128, 0x4000, 256, 0x4000},
        {ZU_ENCRYPT_RC4, 40, 1, 40, 1},
        {ZU_ENCRYPT_NONE, 7, 0, 0, 0},
    };
    for (auto const& [method, bits, flags, storedBits, storedFlags] : encryption) {
        item->setEncryptMethod(method, bits, flags);
        unsigned int foundBits = 1, foundFlags = 1;
        EXPECT_EQ(item->getEncryptMethod(&foundBits, &foundFlags), method);
        EXPECT_EQ(foundBits, storedBits);
        EXPECT_EQ(foundFlags, storedFlags);
    }
    archive->setThreadLimit(17);
    EXPECT_EQ(archive->getThreadLimit(), 16U);
    ZuString usual;
    zuCreateFileSystem()->getTempPath(usual);
    archive->setTempPath(L"/missing folder");
    EXPECT_EQ(archive->getTempPath(), usual.view());
}

TEST(ItemFilter, EveryCriterionDecides)
{
    constexpr unsigned int file = 0100644U << 16, directory = 0040755U << 16, hidden = ZuAttribute::hidden;
    auto const stat = [](wchar_t const* name, unsigned int attributes, unsigned int size) {
        ZuStat item(name, ZuStatField::name);
        item.setAttributes(attributes);
        item.setSize(size);
        item.setModifyDate(ZuDate(2024, 5, 5, 12, 0, 0));
        return item;
    };
    using Set = std::function<void(ZuItemFilter&)>;
    struct {
        char const* what;
        Set set;
        ZuStat item;
        bool matches;
    } const cases[] = {
        {"new filter", [](auto&) {}, stat(L"x", file, 0), true},
        {"case counts", [](auto& f) { f.addIncludePattern(L"*.txt"); }, stat(L"A.TXT", file, 0), false},
        {"case doesn't count", [](auto& f) { f.setFilterFlags(0), f.addIncludePattern(L"*.txt"); },
         stat(L"A.TXT", file, 0), true},
        {"exclusion wins", [](auto& f) { f.addIncludePattern(L"a*"), f.addExcludePattern(L"*b"); },
         stat(L"ab", file, 0), false},
        {"size at its limits", [](auto& f) { f.setMinSize(10), f.setMaxSize(10); }, stat(L"x", file, 10), true},
        {"too large", [](auto& f) { f.setMaxSize(10); }, stat(L"x", file, 11), false},
        {"files only", [](auto& f) { f.setIncludeFileTypes(ZuFileType::file); }, stat(L"x", directory, 0), false},
        {"hidden only, hidden", [](auto& f) { f.setIncludeFileTypes(ZuFileType::hidden); },
         stat(L".x", directory | hidden, 0), true},
        {"hidden only, plain", [](auto& f) { f.setIncludeFileTypes(ZuFileType::hidden); }, stat(L"x", directory, 0),
         false},
        {"hidden among the rest", [](auto& f) { f.setIncludeFileTypes(0x90); }, stat(L".x", directory | hidden, 0),
         false},
        {"newest date itself", [](auto& f) { f.setMaxDate(ZuDate(2024, 5, 5, 12, 0, 0), ZU_DATE_MODIFY); },
         stat(L"x", file, 0), false},
        {"oldest date itself", [](auto& f) { f.setMinDate(ZuDate(2024, 5, 5, 12, 0, 0), ZU_DATE_MODIFY); },
         stat(L"x", file, 0), true},
        {"of the last two days",
         [](auto& f) {
             f.setRelativeDate(ZuDate(2024, 5, 7, 18, 0, 0));
             f.setNewerDate(ZuDateSpan(2 * 86400), ZU_DATE_MODIFY);
         },
         stat(L"x", file, 0), false},
        {"of the last two days, from midnight on",
         [](auto& f) {
             f.setRelativeDate(ZuDate(2024, 5, 7, 18, 0, 0));
             f.setNewerDate(ZuDateSpan(2 * 86400), ZU_DATE_MODIFY);
             f.setFilterFlags(ZuItemFilter::newerFromDayStart, 0);
         },
         stat(L"x", file, 0), true},
    };
    for (auto const& [what, set, item, matches] : cases) {
        ZuPtr<ZuItemFilter> const filter = zuCreateItemFilter();
        set(*filter);
        EXPECT_EQ(filter->isMatch(item), matches) << what;
    }
    ZuPtr<ZuItemFilter> const filter = zuCreateItemFilter();
    EXPECT_EQ(filter->addIncludePattern(L"docs/"), 1U);
    EXPECT_EQ(filter->addIncludePattern(L"docs"), 0U);
    EXPECT_EQ(filter->addIncludePattern(L"//"), 0U);
    EXPECT_STREQ(filter->getIncludePattern(), L"docs");
    filter->merge(sampleFilter(), ZuFilterUse::maxSize | ZuFilterUse::includePatterns);
    EXPECT_EQ(filter->getUsageMask(), ZuFilterUse::maxSize | ZuFilterUse::includePatterns);
}

TEST(CompressProfile, FirstMatchDecides)
{
    ZuPtr<ZuCompressProfile> const profile = sampleProfile();
    auto const methodFor = [&](wchar_t const* name, unsigned int size) {
        ZuStat item(name, ZuStatField::name);
        item.setSize(size);
        return profile->getCompressMethod(item).getMethodID();
    };
    EXPECT_EQ(methodFor(L"a.jpg", 1000), ZU_METHOD_STORE);
    EXPECT_EQ(methodFor(L"a.txt", 1000), ZU_METHOD_BZIP2);
    EXPECT_EQ(methodFor(L"a.jpg", 10), ZU_METHOD_DEFLATE);
}
