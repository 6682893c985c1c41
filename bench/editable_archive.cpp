// Changes to archives that exist, and saves on several threads.

#include "archive_benchmark.h"

// Measures changes to existing zip archives and the saving of new ones. makeSamples prepares a
// large archive with one small entry, two with 200,000 entries, and two folders of texts.
// replaceSmall opens an archive, replaces one entry and saves it; save builds a new archive from a
// folder, on one or several threads. edit repeats a step such as add or rename many times and does
// not save, so that the cost of the steps themselves shows.
void makeSamples()
{
    writeNoise("noise", 1 << 30);
    std::ofstream("small") << "a small file";
    // Level 0 stores the data, so the archive stays at about 1 GiB. The noise is not needed
    // afterwards.
    run("zip -q0 large.zip noise small && rm noise");
    run("python3 -c 'import zipfile\nz = zipfile.ZipFile(\"many.zip\", \"w\")\n"
        "for i in range(200000): z.writestr(\"f/%d\" % i, b\"x\" * 100)'");
    // One of them is a hard link to another.
    run("python3 -c 'import struct, zipfile\nz = zipfile.ZipFile(\"linked.zip\", \"w\")\n"
        "for i in range(200000): z.writestr(\"f/%d\" % i, b\"x\" * 100)\n"
        "i = zipfile.ZipInfo(\"link\")\ni.create_system = 3\ni.external_attr = 0o100644 << 16 | 0x800\n"
        "i.extra = struct.pack(\"<HHIIHH\", 13, 15, 0, 0, 0, 0) + b\"f/7\"\nz.writestr(i, b\"\")'");
    for (char const* const folder : {"texts", "documents"})
        std::filesystem::create_directory(folder);
    // 200 files of 2,000,000 bytes: few and large, 400 MB in all. The last one reads up to byte
    // 3,990,000 of the sample.
    for (unsigned int i = 0; i < 200; ++i)
        std::ofstream("texts/" + std::to_string(i)).write(sampleText().data() + i * 10'000, 2'000'000);
    // 4,000 files of 80,000 bytes: many and small, 320 MB in all. The last one reads up to byte
    // 4,079,000 of the sample.
    for (unsigned int i = 0; i < 4'000; ++i)
        std::ofstream("documents/" + std::to_string(i)).write(sampleText().data() + i * 1'000, 80'000);
}

namespace {

void replaceSmall(wchar_t const* archive, wchar_t const* temporaryFolder = L".")
{
    Toolkit const toolkit;
    ZuPtr<ZuItemOptions> const replacing = zuCreateItemOptions(ZU_ARCHIVE_ZIP);
    // The archive already has an entry "small", which the new one must replace. That also keeps
    // the number of entries the same from run to run.
    replacing->setOverwrite(ZU_OVERWRITE_ALWAYS);
    ZuPtr<ZuArchiveOptions> const options = zuCreateArchiveOptions(ZU_ARCHIVE_ZIP);
    options->setTempPath(temporaryFolder);
    ZuPtr<ZuDelayArchive> const edited =
        zuOpenDelayFile(toolkit.session, toolkit.context, archive, ZU_ARCHIVE_ZIP, nullptr);
    edited->addFile(toolkit.context, L"small", nullptr, nullptr, replacing, nullptr, 0);
    edited->save(toolkit.context, nullptr, nullptr, options, nullptr, ZU_SORT_NONE);
}

void save(wchar_t const* folder, unsigned int flags = 0)
{
    Toolkit const toolkit;
    // No archive name here, as nothing exists yet; the name follows in the call to save.
    ZuPtr<ZuDelayArchive> const archive =
        zuOpenDelayFile(toolkit.session, toolkit.context, nullptr, ZU_ARCHIVE_ZIP, nullptr);
    archive->setArchiveFlags(archive->getArchiveFlags() | flags);
    archive->addFile(toolkit.context, folder, nullptr, nullptr, nullptr, nullptr, ZuAddFlag::recurse);
    archive->save(toolkit.context, L"out.zip", nullptr, nullptr, nullptr, ZU_SORT_NONE);
}

// What is done before a save, which must not grow with the square of the files.
template <class Edit>
void edit(wchar_t const* archive, unsigned int count, ZU_OVERWRITE rule, Edit const& step)
{
    Toolkit const toolkit;
    ZuPtr<ZuItemOptions> const options = zuCreateItemOptions(ZU_ARCHIVE_ZIP);
    options->setOverwrite(rule);
    ZuPtr<ZuDelayArchive> const edited =
        zuOpenDelayFile(toolkit.session, toolkit.context, archive, ZU_ARCHIVE_ZIP, nullptr);
    // The steps get the names f/0, f/1 and so on, which are those of the entries in many.zip and
    // linked.zip.
    for (unsigned int i = 0; i < count; ++i)
        step(*edited, options, L"f/" + std::to_wstring(i));
}

void add(ZuDelayArchive& archive, ZuItemOptions* options, std::wstring const& name)
{
    archive.addFile(nullptr, L"small", nullptr, name.c_str(), options, nullptr, 0);
}

// Ignores the name it is given, so that every addition after the first meets a name that is
// already taken.
void addUnderOneName(ZuDelayArchive& archive, ZuItemOptions* options, std::wstring const&)
{
    archive.addFile(nullptr, L"small", nullptr, L"small", options, nullptr, 0);
}

void rename(ZuDelayArchive& archive, ZuItemOptions*, std::wstring const& name)
{
    // Looks the entry up by its old name each time, so the search counts as well. f/7 becomes
    // f/7new; in linked.zip that is the entry to which the hard link points.
    archive.renameItem(nullptr, archive.findItem(name.c_str(), ZuItemFlag::file), nullptr, (name + L"new").c_str());
}

// If each addition went through all earlier ones, 8,000 of them would take about 32 million
// comparisons.
MEASURE(add8000OfOneName, edit(nullptr, 8'000, ZU_OVERWRITE_ASK_6, addUnderOneName));
MEASURE(replaceAllOf200000, edit(L"many.zip", 200'000, ZU_OVERWRITE_ALWAYS, add));
MEASURE(renameAllOf200000, edit(L"linked.zip", 200'000, ZU_OVERWRITE_ALWAYS, rename));

MEASURE(replaceIn1GB, replaceSmall(L"large.zip"));
// /dev/shm is a file system in memory on Linux, so the temporary file causes no disk traffic of
// its own.
MEASURE(replaceIn1GB_byWayOfMemory, replaceSmall(L"large.zip", L"/dev/shm"));
COMPARE(replaceIn1GB_zip, "zip -q0 large.zip small");
// A plain copy that waits for the disk shows what moving the bytes costs without any work on the
// archive.
COMPARE(replaceIn1GB_cp, "cp large.zip out.zip && sync out.zip");
MEASURE(replaceAmong200000, replaceSmall(L"many.zip"));
COMPARE(replaceAmong200000_zip, "zip -q many.zip small");

MEASURE(saveTexts, save(L"texts"));
COMPARE(saveTexts_7z, "7z a -tzip -mmt1 out.zip texts");
// Differs from saveTexts only in the added flag, so the two together show what threads gain.
MEASURE(saveTexts_threaded, save(L"texts", ZuArchiveFlag::threaded));
COMPARE(saveTexts_threaded_7z, "7z a -tzip -mmt8 out.zip texts");
MEASURE(saveDocuments, save(L"documents"));
COMPARE(saveDocuments_7z, "7z a -tzip -mmt1 out.zip documents");
MEASURE(saveDocuments_threaded, save(L"documents", ZuArchiveFlag::threaded));
COMPARE(saveDocuments_threaded_7z, "7z a -tzip -mmt8 out.zip documents");

} // namespace
