// Somebody works with an archive, step by step at random, while others write to the files that it takes in. Whatever
// the order, it holds in the end what a plain list of names and contents says, and no file is gone that it hasn't got.
// A folder that was added stands in the list, too, with a slash and its mode.

#include "zip/zip_fixture.h"

#include <Brimcore/archive/items/data_link.h>

#include <fcntl.h>
#include <sys/stat.h>

#include <cstdlib>

namespace {

namespace fs = std::filesystem;

using Files = std::map<std::string, std::string>;

// An entry whose data still lie on the disk.
struct Source {
    // Several entries may name the same path here, since copy hands on the file of the entry that
    // it copies.
    fs::path file;
    // The same for all names of a file.
    ino_t serialNumber;
    // Whether the file goes once it is in the archive.
    bool moves;
    // Where the file takes the place of something else, the save may fail without it.
    bool mustStay;
    // Set by expectSaved just before a save. checkSources needs it, for once the save is over a
    // file that was moved in looks the same as one that had vanished earlier.
    bool isThere = true;
};

// Goes on writing to files while they are saved.
class BusyNeighbour : public ExtractionLog {
public:
    // The seed comes from the session's own generator, so a replay makes the same choices here.
    // Without sources the neighbour stays idle.
    BusyNeighbour(unsigned int seed, std::vector<Source> sources) : random_(seed), sources_(std::move(sources)) {}

    // What the files that it has written to held last.
    std::map<ino_t, std::string> written;

    // Writes at about one call in eight. The answer is 0 each time, so the neighbour disturbs the
    // save but doesn't ask it to stop.
    unsigned int progressBegin(ZuArchiveRootFolder*, ZuArchiveItem*, ZU_PROGRESS, wchar_t const*,
                               unsigned long long) override
    {
        if (sources_.empty() || random_() % 8 != 0)
            return 0;
        Source const& source = sources_[random_() % sources_.size()];
        // Opening for appending would make a missing file anew. One that the save has already
        // taken away would then be back and look as if it had been left.
        if (fs::exists(source.file)) {
            std::ofstream(source.file, std::ios::app) << "and more";
            // The whole file is read back, and the record goes by serial number. So two names of
            // one file share a record, and a second write replaces the first.
            written[source.serialNumber] = readFile(source.file);
        }
        return 0;
    }

private:
    std::mt19937 random_;
    std::vector<Source> const sources_;
};

// Keeps three maps beside the archive, by path: files is what it should hold, sources are the
// entries whose data still lie on the disk, and stored is what the old archive can still give.
// Each edit changes the archive and the maps together. Extractions are then compared with files,
// before and after each save.
class EditingSession : public ZipTest {
protected:
    // Few names, so that edits meet often. The name d can be a file or the folder of d/a, which
    // makes files and folders take each other's place.
    static constexpr char const* places[] = {"a", "b", "c", "d", "d/a", "d/b", "d/e/a", "d/e/b", "f/a", "f/b"};
    static constexpr unsigned int wholeTree = ZuExtractFileFlag::wholeTree;
    static constexpr std::time_t folderDate = 1'000'000'000;

    // Gives 0 to count - 1, so count must not be 0. The session's choices come from this one
    // generator, which is why a seed is enough to play them again.
    unsigned int pick(unsigned int count) { return random() % count; }
    std::string somewhere() { return places[pick(std::size(places))]; }
    bool isZip() const { return type == ZU_ARCHIVE_ZIP; }

    ZuPtr<ZuItemOptions> adding()
    {
        // Ciphers are drawn for zip alone; the tar kinds get none.
        constexpr ZU_ENCRYPT_METHOD ciphers[] = {ZU_ENCRYPT_NONE, ZU_ENCRYPT_AES_256, ZU_ENCRYPT_TRADITIONAL};
        ZuPtr<ZuItemOptions> const options = itemOptions(pick(2) ? ZU_METHOD_DEFLATE : ZU_METHOD_STORE,
                                                         isZip() ? ciphers[pick(std::size(ciphers))] : ZU_ENCRYPT_NONE);
        options->setOverwrite(ZU_OVERWRITE_ALWAYS);
        // Added to the flags that are there, so that the defaults stay in force.
        options->setOptionFlags(options->getOptionFlags() | ZuItemOption::hardLinks);
        return options;
    }

    // A file on the disk, with further names if others ask for the same one.
    fs::path newSource(std::string const& content)
    {
        // The counter gives each source a name of its own, so a later one can't overwrite a file
        // that an earlier entry still waits for.
        fs::path const path = folder / ("source" + std::to_string(++sourceCount));
        writeFile(path, content);
        return path;
    }

    static bool isIn(std::string const& path, std::string const& folder)
    {
        // The slash keeps neighbours apart: d/a is in d, but a name like dx would not be. The
        // list's folder entry d/ counts as in d, too.
        return path == folder || path.starts_with(folder + '/');
    }

    void erase(std::string const& path)
    {
        // Takes the path and whatever lies below it out of the three maps, so that none of them
        // keeps an entry that the others have lost.
        auto const isThere = [&](auto const& entry) { return isIn(entry.first, path); };
        std::erase_if(files, isThere);
        std::erase_if(sources, isThere);
        std::erase_if(stored, isThere);
    }

    // A file can't lie in another one.
    bool isFree(std::string const& path) const
    {
        // Looks up each leading part: for d/e/a first d, then d/e. Folder entries end in a slash
        // and so don't stand in the way, and the path itself isn't looked at.
        for (std::size_t slash = 0; (slash = path.find('/', slash)) != path.npos; ++slash) {
            if (files.contains(path.substr(0, slash)))
                return false;
        }
        return true;
    }

    void replaceEntry(std::string const& path, std::string const& content)
    {
        // Taken out before erase would drop it, and put back afterwards. If the new source can't
        // be read at the save, the entry falls back to this old content.
        auto const old = stored.extract(path);
        erase(path);
        files[path] = content;
        if (old)
            stored[path] = old.mapped();
    }

    void expectSource(std::string const& path, fs::path const& file, bool moves, bool replacesOther)
    {
        struct stat status;
        ::stat(file.c_str(), &status);
        // Must be read before replaceEntry, which erases this entry. The duty to stay passes from
        // one source to the next: if the first took the place of a folder, its successor must stay
        // as well.
        auto const before = sources.find(path);
        replacesOther |= before != sources.end() && before->second.mustStay;
        replaceEntry(path, readFile(file));
        sources[path] = {file, status.st_ino, moves, replacesOther};
    }

    bool isOther(std::string const& path)
    {
        // True where the archive finds something that the list doesn't have as a file, such as the
        // folder d while only d/b is listed.
        return !files.contains(path) && edited->findItem(wideFromNative(path).c_str(), ZuItemFlag::any);
    }

    void addFile(std::string const& path, fs::path const& source)
    {
        if (!isFree(path))
            return;
        ZuPtr<ZuItemOptions> const options = adding();
        // Asked before the file is added. Afterwards the new item itself would be found, while the
        // list doesn't have it yet, and the answer would be true each time.
        bool const moves = pick(3) == 0, replacesOther = isOther(path);
        if (moves)
            options->setSaveActions(ZuSaveAction::removeSource);
        steps += (moves ? "move in " : "add ") + path + " from " + source.filename().native() + '\n';
        edited->addFile(context, wide(source).c_str(), nullptr, wideFromNative(path).c_str(), options, nullptr,
                        ZuAddFlag::recurse | ZuAddFlag::storePaths);
        // Reads the content from the disk as it is now. changeSources may alter it later, and
        // expectSaved then reads it again.
        expectSource(path, source, moves, replacesOther);
    }

    void addLinkedFiles()
    {
        // The source itself isn't added. It stays as one more name on the disk, so the data
        // outlive the other names even if those are moved in.
        fs::path const source = newSource("shared " + std::to_string(sourceCount) + compressible(pick(300)));
        // Two or three names. The places are drawn anew and may coincide, and then the later one
        // replaces the earlier.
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
        fs::path const source = folder / ("folder" + std::to_string(++sourceCount));
        // Two unusual modes, by which filesIn tells an added folder from one that merely came
        // along with its files. The common umask 022 takes nothing from either.
        mode_t const mode = pick(2) ? 0710 : 0701;
        ::mkdir(source.c_str(), mode);
        bool const isEmpty = pick(2);
        if (!isEmpty)
            writeFile(source / "a", "in a folder");
        // Set after the file is written, because a new file changes the date of its folder.
        timespec const dates[2] = {{folderDate, 0}, {folderDate, 0}};
        ::utimensat(AT_FDCWD, source.c_str(), dates, 0);
        bool const replacesOther = isOther(path + "/a");
        edited->addFile(context, wide(source).c_str(), nullptr, wideFromNative(path).c_str(), adding(), nullptr,
                        ZuAddFlag::recurse | ZuAddFlag::reuseFolder);
        // One that was there keeps its mode, and what else is in it.
        files.erase(path);
        sources.erase(path);
        stored.erase(path);
        // The mode is kept as a decimal number: 0710 becomes "456" and 0701 becomes "449", as
        // filesIn writes them. An entry that is there already isn't touched.
        files.try_emplace(path + '/', std::to_string(mode));
        if (!isEmpty)
            expectSource(path + "/a", source / "a", false, replacesOther);
    }

    void remove()
    {
        std::string const path = somewhere();
        // May also be a folder that exists just through its files. The list then loses whatever is
        // below it, so deleting d has to take d/a and d/e/b along.
        ZuArchiveItem* const item = edited->findItem(wideFromNative(path).c_str(), ZuItemFlag::any);
        if (!item)
            return;
        steps += "delete " + path + '\n';
        edited->modifyItemFlags(context, item, ZuItemFlag::deleted, 0, true);
        erase(path);
    }

    template <class Map>
    static void renameIn(Map& map, std::string const& from, std::string const& to)
    {
        Map renamed;
        // Builds a new map, as keys can't be changed in place. From d to c, d/e/a becomes c/e/a
        // and the folder entry d/ becomes c/.
        for (auto const& [path, value] : map)
            renamed.insert_or_assign(isIn(path, from) ? to + path.substr(from.size()) : path, value);
        map = renamed;
    }

    void rename()
    {
        std::string const from = somewhere(), to = somewhere();
        ZuArchiveItem* const item = edited->findItem(wideFromNative(from).c_str(), ZuItemFlag::any);
        // Also true where both names are the same, as the item is then found under its own name.
        bool const taken = edited->findItem(wideFromNative(to).c_str(), ZuItemFlag::any) || !isFree(to);
        // An item marked as deleted may still be found, and a folder can't go into itself: d to
        // d/a is left out.
        if (!item || (item->getFlags() & ZuItemFlag::deleted) || taken || to.starts_with(from + '/'))
            return;
        steps += "rename " + from + ' ' + to + '\n';
        ASSERT_TRUE(edited->renameItem(context, item, nullptr, wideFromNative(to).c_str()));
        renameIn(files, from, to);
        renameIn(sources, from, to);
        renameIn(stored, from, to);
    }

    // The same data under a further name.
    void copy()
    {
        std::string const from = somewhere(), to = somewhere();
        // What a file has replaced wouldn't be known any more when the next one comes there.
        auto const replaced = sources.find(to);
        // Such a source must not vanish before the save. A copy put in its place would be entered
        // without that duty.
        bool const isNeeded = replaced != sources.end() && replaced->second.mustStay;
        if (!files.contains(from) || !isFree(to) || isOther(to) || isNeeded || to.starts_with(from + '/'))
            return;
        steps += "copy " + from + ' ' + to + '\n';
        ZuArchiveItem* const item = edited->findItem(wideFromNative(from).c_str(), ZuItemFlag::file);
        ZuPtr<ZuDataLink> const link = edited->createLocalLink(item);
        ZuStat stat(wideFromNative(to).c_str(), ZuStatField::name);
        // One half of the copies take over all that is known of the item, the other half give no
        // more than a name.
        if (pick(2)) {
            item->getStat(stat = ZuStat(), 0, nullptr);
            stat.setName(wideFromNative(to).c_str());
        }
        edited->addLink(context, stat, link, nullptr, adding(), 0);
        // File name and content are passed as copies of their own. Where from and to are the same,
        // replaceEntry erases the very entry that a reference would point into.
        if (auto const source = sources.find(from); source != sources.end())
            expectSource(to, fs::path(source->second.file), false, false);
        else
            replaceEntry(to, std::string(files[from]));
    }

    void edit()
    {
        // Of twelve numbers, four add a single file, two add linked ones, two delete, two rename,
        // and one each adds a folder or copies.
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
            return addFile(somewhere(), newSource("content " + std::to_string(sourceCount) + compressible(pick(300))));
        }
    }

    // Gives all entries another password, or none.
    void changePassword()
    {
        bool const encrypts = pick(3) != 0;
        steps += encrypts ? "change the password\n" : "remove the password\n";
        // The newest goes to the front and the older ones stay, so entries still locked with them
        // can be read. The number is the count before: the first new one is "password 1".
        if (encrypts)
            passwords.insert(passwords.begin(), "password " + std::to_string(passwords.size()));
        context = newContext(passwords);
        ZuPtr<ZuItemOptions> const options =
            itemOptions(ZU_METHOD_DEFLATE, encrypts ? ZU_ENCRYPT_AES_256 : ZU_ENCRYPT_NONE);
        options->setOptionFlags(options->getOptionFlags() | ZuItemOption::encryptCopies);
        // Collected first, so that the walk is over before items are modified.
        std::vector<ZuArchiveItem*> items;
        ZuPtr<ZuIterator> const all = edited->itemIterator(ZuItemFlag::file, true, ZU_SORT_NONE, ZuItemFlag::deleted);
        while (ZuArchiveItem* const item = all->next())
            items.push_back(item);
        for (ZuArchiveItem* const item : items)
            edited->modifyItem(context, item, nullptr, nullptr, nullptr, options);
    }

    // What others do to the files that are to be taken in.
    void changeSources()
    {
        for (auto& [path, source] : sources) {
            // An entry and its copy share one file, which may have vanished a moment ago in this
            // same loop.
            if (!fs::exists(source.file))
                continue;
            std::string const name = source.file.filename();
            switch (pick(8)) {
            case 0:
                steps += name + " grows\n";
                std::ofstream(source.file, std::ios::app) << std::string(pick(4) == 0 ? 2'000'000 : 1000, 'x');
                break;
            case 1:
                steps += name + " shrinks\n";
                fs::resize_file(source.file, fs::file_size(source.file) / 2);
                break;
            case 2:
                // Looks at all entries with this file, since a copy of the entry may carry no duty
                // itself. Where one does, the file stays and no step is noted.
                if (std::ranges::any_of(sources, [&](auto const& other) {
                        return other.second.file == source.file && other.second.mustStay;
                    }))
                    break;
                steps += name + " vanishes\n";
                fs::remove(source.file);
                break;
            default:
                break;
            }
        }
    }

    // Once the archive is written.
    void expectSaved()
    {
        isInTreeOrder = true;
        for (auto& [path, source] : sources) {
            // Noted before the save, which may itself take the file away.
            source.isThere = fs::exists(source.file);
            if (source.isThere) {
                files[path] = readFile(source.file);
            } else if (stored.contains(path)) {
                // A packed archive is read in one pass, and only behind it gives what it turns out to need once more.
                files[path] = stored[path];
                isInTreeOrder = false;
            } else {
                // Neither a source nor an old entry is left to give the data, so the entry is
                // expected to be missing.
                files.erase(path);
            }
        }
    }

    void open() { edited = zuOpenDelayFile(session, context, wide(archive).c_str(), type, nullptr); }

    void save()
    {
        constexpr ZU_ITEM_SORT orders[] = {ZU_SORT_NONE, ZU_SORT_FULL_NAME, ZU_SORT_SIZE};
        bool const threaded = pick(3) == 0, elsewhere = pick(4) == 0, isBusy = pick(3) == 0;
        // A threaded save goes without sorting; the other orders are tried with one thread.
        ZU_ITEM_SORT const order = threaded ? ZU_SORT_NONE : orders[pick(std::size(orders))];
        steps += "save " + std::to_string(threaded) + ' ' + std::to_string(order) + (elsewhere ? " elsewhere\n" : "\n");
        if (threaded)
            edited->setArchiveFlags(edited->getArchiveFlags() | ZuArchiveFlag::threaded);
        // From here on the new place is the archive, for the reopening and the checks alike. The
        // extension stays, as the type does.
        if (elsewhere)
            archive = folder / ("saved" + std::to_string(++sourceCount) + archive.extension().native());
        // Must come before the save, since files that are moved in can't be read afterwards.
        expectSaved();
        std::vector<Source> busy;
        for (auto const& [path, source] : sources) {
            if (isBusy)
                busy.push_back(source);
        }
        ZuPtr<BusyNeighbour> const neighbour = makeObject<BusyNeighbour>(random(), busy);
        context->addProgressListener(neighbour);
        edited->save(context, elsewhere ? wide(archive).c_str() : nullptr, nullptr, nullptr, nullptr, order);
        context->removeProgressListeners();
        // Still needs the sources, and corrects the list to what was really saved. So it comes
        // before the sources are cleared and the list becomes the new stored state.
        checkSources(neighbour->written);
        sources.clear();
        stored = files;
        isInTreeOrder = isInTreeOrder && order == ZU_SORT_NONE;
        // Otherwise the next round goes on with the object that has just saved.
        if (pick(2))
            open();
    }

    // A file that others wrote to meanwhile is still there, unless the archive has all of it.
    void checkSources(std::map<ino_t, std::string> const& written)
    {
        Files const saved = written.empty() ? Files() : extractSaved();
        // Begins with all files that were written to. Those whose last words are in the archive or
        // still on the disk are crossed out, and the rest are lost.
        std::map<ino_t, std::string> lost = written;
        for (auto const& [path, source] : sources) {
            if (!source.isThere)
                continue;
            auto const last = written.find(source.serialNumber);
            if (last == written.end()) {
                // Nobody wrote to this one, so if it was to be moved, it must be gone.
                EXPECT_FALSE(source.moves && fs::exists(source.file)) << "left: " << source.file << '\n' << steps;
                continue;
            }
            auto const entry = saved.find(path);
            std::string const content = entry == saved.end() ? "" : entry->second;
            // Writing only appends, so the saved content lies between two bounds: it begins with
            // what was there before the save and is a beginning of what the file held last. With
            // two additions it may have none, one or both.
            EXPECT_TRUE(content.starts_with(files[path]) && last->second.starts_with(content)) << path << '\n' << steps;
            files[path] = content;
            // Goes by serial number, so one name that accounts for the data is enough for all
            // names of the file.
            if (content == last->second || fs::exists(source.file))
                lost.erase(source.serialNumber);
        }
        EXPECT_TRUE(lost.empty()) << lost.begin()->second.substr(0, 40) << '\n' << steps;
    }

    void saveCopy()
    {
        constexpr ZU_ARCHIVE_TYPE types[] = {ZU_ARCHIVE_ZIP, ZU_ARCHIVE_TAR, ZU_ARCHIVE_TAR_GZIP};
        ZU_ARCHIVE_TYPE const copyType = types[pick(std::size(types))];
        steps += "save a copy of type " + std::to_string(copyType) + '\n';
        // The copy leaves the edits pending, so the list goes back afterwards and save works out
        // its expectation anew.
        Files const before = files;
        expectSaved();
        edited->saveCopy(context, wide(folder / "copy").c_str(), nullptr, copyType, nullptr, nullptr, ZU_SORT_NONE);
        EXPECT_EQ(difference(extract(openReader(folder / "copy", copyType)), files), "") << steps;
        files = before;
        fs::remove(folder / "copy");
    }

    // Entry by entry, as a program does that takes only some of them.
    void copyIntoAnother()
    {
        steps += "copy all\n";
        ZuPtr<ZuExtractArchiveFile> const source = openReader(archive, type);
        // The new archive is written where this field points, so the session's own path is kept
        // aside and put back at the end.
        fs::path const own = std::exchange(archive, folder / "other.zip");
        ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context);
        Files copied;
        for (auto const& [path, content] : files) {
            // Folders are left out, and about a third of the files.
            if (path.ends_with('/') || pick(3) == 0)
                continue;
            ZuArchiveItem* const item = source->findItem(wideFromNative(path).c_str(), ZuItemFlag::file);
            ZuStat name(wideFromNative(path).c_str(), ZuStatField::name);
            ASSERT_TRUE(writer->addExistingItem(context, source, item, nullptr, &name, nullptr)) << path;
            copied[path] = content;
        }
        writer->saveFile(context, 0);
        EXPECT_EQ(difference(extract(openReader(archive, ZU_ARCHIVE_ZIP)), copied), "") << steps;
        archive = own;
    }

    static Files filesIn(fs::path const& top)
    {
        Files found;
        for (auto const& entry : fs::recursive_directory_iterator(top)) {
            std::string const path = entry.path().lexically_relative(top);
            // Folders with other modes aren't reported, as the list doesn't have them: they exist
            // just because of the files in them.
            auto const mode = static_cast<unsigned int>(entry.status().permissions());
            if (entry.is_regular_file())
                found[path] = readFile(entry.path());
            else if (mode == 0710 || mode == 0701)
                found[path + '/'] = std::to_string(mode);
        }
        return found;
    }

    ZuPtr<ZuExtractArchiveFile> openReader(fs::path const& path, ZU_ARCHIVE_TYPE readType)
    {
        return zuOpenArchiveFile(session, newContext(passwords), wide(path).c_str(), readType, nullptr);
    }

    Files extract(ZuExtractArchiveFile* from)
    {
        TemporaryFolder const target;
        ZuPtr<ZuArchiveContext> const reading = newContext(passwords);
        log = makeObject<ExtractionLog>();
        reading->addProgressListener(log);
        from->extractFilePattern(reading, L"*", wide(target.path()).c_str(), nullptr, nullptr, nullptr, wholeTree);
        return filesIn(target.path());
    }

    Files extractSaved() { return extract(openReader(archive, type)); }

    // What another program makes of the archive. It finds the dates of folders, too.
    void askAnotherProgram()
    {
        if (isZip()) {
            CommandResult const test = runCommand("7z t '-p" + passwords[0] + "' " + archive.native());
            // The program gets the latest password alone. Once there has been a second one, some
            // entries may need an older, and a failure proves nothing.
            EXPECT_TRUE(test.status == 0 || passwords.size() > 1) << test.output << steps;
            return;
        }
        TemporaryFolder const target;
        // The p keeps the modes as stored, without which filesIn couldn't recognise the added
        // folders.
        std::string const unpack = "tar -C " + target.path().native() + " -xpf " + archive.native();
        CommandResult const unpacked = runCommand(unpack);
        EXPECT_EQ(unpacked.output, "") << steps;
        EXPECT_EQ(difference(filesIn(target.path()), files), "") << steps;
        std::string const list = runCommand("tar -tvf " + archive.native()).output;
        // A link to a file that comes later has to come after that.
        if (!isInTreeOrder || list.starts_with('h') || list.find("\nh") != list.npos)
            return;
        for (auto const& [path, mode] : files) {
            if (!path.ends_with('/'))
                continue;
            struct stat status;
            ASSERT_EQ(::stat((target / path).c_str(), &status), 0) << path;
            EXPECT_EQ(status.st_mtime, folderDate) << path << '\n' << list << steps;
        }
    }

    void begin()
    {
        constexpr struct {
            ZU_ARCHIVE_TYPE type;
            char const* name;
        } kinds[] = {{ZU_ARCHIVE_ZIP, "test.zip"}, {ZU_ARCHIVE_TAR, "test.tar"}, {ZU_ARCHIVE_TAR_GZIP, "test.tgz"}};
        auto const& [itsType, name] = kinds[pick(std::size(kinds))];
        type = itsType;
        archive = folder / name;
        passwords = {password};
        files = {{"a", "first"}, {"d/b", "second"}};
        stored = files;
        sources.clear();
        steps = std::string(name) + '\n';
        context = newContext(passwords);
        ZuPtr<ZuCreateArchiveFile> const writer =
            zuCreateArchiveFile(session, context, wide(archive).c_str(), type, nullptr, nullptr);
        for (auto const& [path, content] : files)
            add(context, writer, wideFromNative(path), content, itemOptions());
        writer->saveFile(context, 0);
        open();
    }

    void play(unsigned int seed)
    {
        // Names the range that plays this seed alone, such as 7,8 for 7. The sum is done in long
        // long, so the largest seed doesn't wrap to 0.
        SCOPED_TRACE("EDITING_SEEDS=" + std::to_string(seed) + ',' + std::to_string(seed + 1LL));
        random.seed(seed);
        try {
            playRounds();
        } catch (ZuException const& failure) {
            ADD_FAILURE() << "status " << failure.getStatus() << '\n' << steps;
        }
        // Let go first, so that no archive is open while its folder is removed. The folder is then
        // made again, empty, for the next seed.
        edited = nullptr;
        removeTree(folder.path());
        fs::create_directory(folder.path());
    }

    void playRounds()
    {
        begin();
        for (int round = 0; round < 6 && !HasFailure(); ++round) {
            for (unsigned int count = 1 + pick(6); count > 0; --count)
                edit();
            // Nothing is saved yet, and still the pending edits must show. This has to come before
            // changeSources, as the list holds the sources the way they were when added.
            ASSERT_EQ(difference(extract(edited), files), "") << steps;
            if (isZip() && pick(4) == 0)
                changePassword();
            changeSources();
            if (pick(4) == 0)
                saveCopy();
            save();
            ASSERT_EQ(difference(extractSaved(), files), "") << steps;
            askAnotherProgram();
            if (isZip() && pick(3) == 0)
                copyIntoAnother();
        }
    }

    std::mt19937 random;
    ZU_ARCHIVE_TYPE type = ZU_ARCHIVE_ZIP;
    Files files;
    std::map<std::string, Source> sources;
    // What the archive held when it was opened, under the present names. An entry stays so when its file can't be read.
    Files stored;
    // The latest one first.
    std::vector<std::string> passwords;
    bool isInTreeOrder = true;
    std::string steps;
    // Isn't set back between seeds, so the number in a file's name also depends on how many were
    // played before.
    unsigned int sourceCount = 0;
    ZuPtr<ZuArchiveContext> context;
    ZuPtr<ZuDelayArchive> edited;
};

} // namespace

// EDITING_SEEDS=1000,5000 plays others than the usual ones, EDITING_SEEDS=new ever new ones until one fails.
TEST_F(EditingSession, EndsWhereAPlainListDoesThreaded)
{
    // The last one is excluded: without the variable, seeds 0 to 14 are played.
    unsigned int first = 0, last = 15;
    char const* const seeds = std::getenv("EDITING_SEEDS");
    if (seeds && std::string_view(seeds) == "new") {
        for (std::random_device fresh; !HasFailure();)
            play(fresh());
        return;
    }
    if (seeds)
        std::sscanf(seeds, "%u,%u", &first, &last);
    for (unsigned int seed = first; seed < last && !HasFailure(); ++seed)
        play(seed);
}
