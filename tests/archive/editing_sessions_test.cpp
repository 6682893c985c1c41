// Somebody works with an archive, step by step at random. Whatever the order, it holds in the end what a plain list of
// names and contents says. A folder that was added stands there too, with a slash and its mode.

#include "zip/zip_fixture.h"

#include <Brimcore/archive/items/data_link.h>

#include <sys/stat.h>

#include <cstdlib>

namespace {

namespace fs = std::filesystem;

using Files = std::map<std::string, std::string>;

class EditingSession : public ZipTest {
protected:
    static constexpr char const* places[] = {"a", "b", "c", "d", "d/a", "d/b", "d/e/a", "d/e/b", "f/a", "f/b"};
    static constexpr unsigned int wholeTree = ZuExtractFileFlag::wholeTree;

    unsigned int pick(unsigned int count) { return random() % count; }
    std::string somewhere() { return places[pick(std::size(places))]; }

    ZuPtr<ZuItemOptions> adding()
    {
        ZuPtr<ZuItemOptions> const options = itemOptions(pick(2) ? ZU_METHOD_DEFLATE : ZU_METHOD_STORE);
        options->setOverwrite(ZU_OVERWRITE_ALWAYS);
        options->setOptionFlags(options->getOptionFlags() | ZuItemOption::hardLinks);
        return options;
    }

    // A file on the disk, with further names if others ask for the same one.
    fs::path newSource(std::string const& content)
    {
        fs::path const path = folder / ("source" + std::to_string(++sources));
        writeFile(path, content);
        return path;
    }

    static void erase(Files& files, std::string const& path)
    {
        std::erase_if(files,
                      [&](auto const& file) { return file.first == path || file.first.starts_with(path + '/'); });
    }

    // A file can't lie in another one.
    bool isFree(std::string const& path) const
    {
        for (std::size_t slash = 0; (slash = path.find('/', slash)) != path.npos; ++slash) {
            if (files.contains(path.substr(0, slash)))
                return false;
        }
        return true;
    }

    void addFile(std::string const& path, fs::path const& source)
    {
        if (!isFree(path))
            return;
        steps += "add " + path + '\n';
        edited->addFile(context, wide(source).c_str(), nullptr, wideFromNative(path).c_str(), adding(), nullptr,
                        ZuAddFlag::recurse | ZuAddFlag::storePaths);
        erase(files, path);
        files[path] = readFile(source);
    }

    void addLinkedFiles()
    {
        fs::path const source = newSource("shared " + std::to_string(sources) + compressible(pick(300)));
        for (unsigned int names = 2 + pick(2); names > 0; --names) {
            fs::path const name = source.native() + "-" + std::to_string(names);
            fs::create_hard_link(source, name);
            addFile(somewhere(), name);
        }
    }

    void addFolder()
    {
        std::string const path = somewhere();
        if (!isFree(path))
            return;
        steps += "add folder " + path + '\n';
        fs::path const source = folder / ("folder" + std::to_string(++sources));
        mode_t const mode = pick(2) ? 0710 : 0701;
        ::mkdir(source.c_str(), mode);
        bool const isEmpty = pick(2);
        if (!isEmpty)
            writeFile(source / "a", "in a folder");
        edited->addFile(context, wide(source).c_str(), nullptr, wideFromNative(path).c_str(), adding(), nullptr,
                        ZuAddFlag::recurse | ZuAddFlag::reuseFolder);
        // One that was there keeps its mode, and what else is in it.
        files.erase(path);
        files.try_emplace(path + '/', std::to_string(mode));
        if (!isEmpty) {
            erase(files, path + "/a");
            files[path + "/a"] = "in a folder";
        }
    }

    void remove()
    {
        std::string const path = somewhere();
        ZuArchiveItem* const item = edited->findItem(wideFromNative(path).c_str(), ZuItemFlag::any);
        if (!item)
            return;
        steps += "delete " + path + '\n';
        edited->modifyItemFlags(context, item, ZuItemFlag::deleted, 0, true);
        erase(files, path);
    }

    void rename()
    {
        std::string const from = somewhere(), to = somewhere();
        ZuArchiveItem* const item = edited->findItem(wideFromNative(from).c_str(), ZuItemFlag::any);
        bool const taken = edited->findItem(wideFromNative(to).c_str(), ZuItemFlag::any) || !isFree(to);
        if (!item || (item->getFlags() & ZuItemFlag::deleted) || taken || to.starts_with(from + '/'))
            return;
        steps += "rename " + from + ' ' + to + '\n';
        ASSERT_TRUE(edited->renameItem(context, item, nullptr, wideFromNative(to).c_str()));
        Files renamed;
        for (auto const& [path, content] : files) {
            bool const moves = path == from || path.starts_with(from + '/');
            renamed[moves ? to + path.substr(from.size()) : path] = content;
        }
        files = renamed;
    }

    // The same data under a further name.
    void copy()
    {
        std::string const from = somewhere(), to = somewhere();
        if (!files.contains(from) || !isFree(to) || to.starts_with(from + '/'))
            return;
        steps += "copy " + from + ' ' + to + '\n';
        ZuArchiveItem* const item = edited->findItem(wideFromNative(from).c_str(), ZuItemFlag::file);
        ZuPtr<ZuDataLink> const link = edited->createLocalLink(item);
        ZuStat stat(wideFromNative(to).c_str(), ZuStatField::name);
        if (pick(2)) {
            item->getStat(stat = ZuStat(), 0, nullptr);
            stat.setName(wideFromNative(to).c_str());
        }
        edited->addLink(context, stat, link, nullptr, adding(), 0);
        std::string const content = files[from];
        erase(files, to);
        files[to] = content;
    }

    void edit()
    {
        switch (pick(12)) {
        case 0:
        case 1:
            return addLinkedFiles();
        case 2:
            return addFolder();
        case 3:
        case 4:
            return remove();
        case 5:
        case 6:
            return rename();
        case 7:
            return copy();
        default:
            return addFile(somewhere(), newSource("content " + std::to_string(sources) + compressible(pick(300))));
        }
    }

    void open() { edited = zuOpenDelayFile(session, context, wide(archive).c_str(), ZU_ARCHIVE_DETECT, nullptr); }

    void save()
    {
        constexpr ZU_ITEM_SORT orders[] = {ZU_SORT_NONE, ZU_SORT_FULL_NAME, ZU_SORT_SIZE};
        bool const threaded = pick(3) == 0;
        ZU_ITEM_SORT const order = threaded ? ZU_SORT_NONE : orders[pick(std::size(orders))];
        steps += "save " + std::to_string(threaded) + ' ' + std::to_string(order) + '\n';
        if (threaded)
            edited->setArchiveFlags(edited->getArchiveFlags() | ZuArchiveFlag::threaded);
        edited->save(context, nullptr, nullptr, nullptr, nullptr, order);
        if (pick(2))
            open();
    }

    // Entry by entry, as a program does that takes only some of them.
    void copyIntoAnother()
    {
        steps += "copy all\n";
        fs::path const own = std::exchange(archive, folder / "other.zip");
        ZuPtr<ZuExtractArchiveFile> const source =
            zuOpenArchiveFile(session, context, wide(own).c_str(), ZU_ARCHIVE_ZIP, nullptr);
        ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context);
        Files copied;
        for (auto const& [path, content] : files) {
            if (path.ends_with('/') || pick(3) == 0)
                continue;
            ZuArchiveItem* const item = source->findItem(wideFromNative(path).c_str(), ZuItemFlag::file);
            ZuStat name(wideFromNative(path).c_str(), ZuStatField::name);
            ASSERT_TRUE(writer->addExistingItem(context, source, item, nullptr, &name, nullptr)) << path;
            copied[path] = content;
        }
        writer->saveFile(context, 0);
        EXPECT_EQ(difference(readAll(newContext()), copied), "") << steps;
        archive = own;
    }

    Files extract(ZuExtractArchiveFile* from)
    {
        TemporaryFolder const target;
        ZuPtr<ZuArchiveContext> const reading = newContext();
        log = makeObject<ExtractionLog>();
        reading->addProgressListener(log);
        from->extractFilePattern(reading, L"*", wide(target.path()).c_str(), nullptr, nullptr, nullptr, wholeTree);
        Files found;
        for (auto const& entry : fs::recursive_directory_iterator(target.path())) {
            std::string const path = entry.path().lexically_relative(target.path());
            auto const mode = static_cast<unsigned int>(entry.status().permissions());
            if (entry.is_regular_file())
                found[path] = readFile(entry.path());
            else if (mode == 0710 || mode == 0701)
                found[path + '/'] = std::to_string(mode);
        }
        return found;
    }

    Files extractSaved()
    {
        return extract(zuOpenArchiveFile(session, newContext(), wide(archive).c_str(), ZU_ARCHIVE_ZIP, nullptr));
    }

    void play(unsigned int seed)
    {
        random.seed(seed);
        files = {{"a", "first"}, {"d/b", "second"}};
        steps.clear();
        context = newContext();
        ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context);
        for (auto const& [name, content] : files)
            add(context, writer, wideFromNative(name), content, itemOptions());
        writer->saveFile(context, 0);
        open();
        for (int round = 0; round < 6 && !HasFailure(); ++round) {
            for (unsigned int count = 1 + pick(6); count > 0; --count)
                edit();
            ASSERT_EQ(difference(extract(edited), files), "") << "seed " << seed << '\n' << steps;
            save();
            ASSERT_EQ(difference(extractSaved(), files), "") << "seed " << seed << '\n' << steps;
            if (pick(3) == 0)
                copyIntoAnother();
        }
        edited = nullptr;
    }

    std::mt19937 random;
    Files files;
    std::string steps;
    unsigned int sources = 0;
    ZuPtr<ZuArchiveContext> context;
    ZuPtr<ZuDelayArchive> edited;
};

} // namespace

// EDITING_SEEDS=1000,5000 plays others than the usual ones.
TEST_F(EditingSession, EndsWhereAPlainListDoesThreaded)
{
    unsigned int first = 0, last = 40;
    if (char const* const seeds = std::getenv("EDITING_SEEDS"))
        std::sscanf(seeds, "%u,%u", &first, &last);
    for (unsigned int seed = first; seed < last && !HasFailure(); ++seed)
        play(seed);
}
