/*
 * Plays a cloud client that keeps the container folders of two laptops alike, one small step per
 * call of work(). Each step reads both folders into trees_, compares them with known_, the state
 * both are taken to have agreed on, and then settles one difference or moves one download on,
 * chosen at random. A download takes several steps, so that other things can happen in between,
 * and it is checked again before it is delivered. The helpers rely on the trees that look() has
 * just read. Only changeDate() stands apart and reads a folder for itself.
 */
#include "cloud_carrier.h"

#include "helpers/temporary_folder.h"
#include "support/disk_items.h"

#include <algorithm>
#include <set>
#include <utility>

namespace Daxel {

namespace fs = std::filesystem;

namespace {

// One item and all that lies below it, by what their names add to its own.
ItemTree cutOut(ItemTree const& tree, std::string const& name)
{
    // The item itself comes under the empty name. So two folders with the same things in them give
    // equal trees whatever they are called, which is how renameAt() knows them again.
    ItemTree part;
    forEachIn(tree, name, [&](auto const& item) { part[item.first.substr(name.size())] = item.second; });
    return part;
}

// A missing item is nullopt and an empty one is empty text, so a deletion can be told from a file
// without content.
std::optional<std::string> contentOf(ItemTree const& tree, std::string const& name)
{
    auto const item = tree.find(name);
    return item == tree.end() ? std::nullopt : std::optional(item->second);
}

constexpr char partExtension[] = ".part";

} // namespace

// The index is the laptop, 0 or 1, and !laptop is the other one throughout.
CloudCarrier::CloudCarrier(fs::path const& folder0, fs::path const& folder1, Surroundings surroundings)
    : folders_{folder0, folder1}, surroundings_(std::move(surroundings))
{
}

// False means that both hold the same and nothing is on its way. True doesn't promise a change on
// the disk: a removal may be called off.
bool CloudCarrier::work()
{
    look();
    if (differences_.empty() && downloads_.empty())
        return false;
    // The differences are numbered first, then the downloads: with two differences and one
    // download, 2 is the download.
    std::size_t const choice = surroundings_.random(static_cast<int>(differences_.size() + downloads_.size()));
    if (choice < differences_.size())
        bring(differences_[choice]);
    else
        goOn(downloads_[choice - differences_.size()]);
    return true;
}

void CloudCarrier::look()
{
    clearAbandoned();
    std::set<std::string> names;
    for (int const laptop : {0, 1}) {
        trees_[laptop] = readContainers(folders_[laptop]);
        for (auto const& item : trees_[laptop])
            names.insert(item.first);
    }
    // What is gone from both is forgotten. Otherwise a file made anew on laptop 0 with its old
    // text would look unchanged there and deleted on laptop 1, and would be removed.
    std::erase_if(known_, [&](auto const& item) { return !names.contains(item.first); });
    differences_.clear();
    // Each name is on at least one side, so equal contents mean that both have it, and that
    // becomes the agreed state. A name that is being downloaded isn't listed, or it would be
    // fetched twice.
    for (std::string const& name : names)
        if (std::optional const content = contentOf(trees_[0], name); content == contentOf(trees_[1], name))
            known_[name] = *content;
        else if (!isBringing(name))
            differences_.push_back(name);
}

// Somebody has renamed the folder in which a download was waiting.
void CloudCarrier::clearAbandoned() const
{
    std::set<fs::path> abandoned;
    for (fs::path const& folder : folders_)
        for (fs::directory_entry const& entry : fs::recursive_directory_iterator(folder))
            if (entry.path().extension() == partExtension)
                abandoned.insert(entry.path());
    // What a download still expects under its path stays. After a renaming the part lies elsewhere
    // and is left in the set. Nothing is deleted before the walk through the folders is over.
    for (Download const& download : downloads_)
        abandoned.erase(partOf(download));
    for (fs::path const& part : abandoned)
        fs::remove(part);
}

void CloudCarrier::bring(std::string const& name)
{
    bool const isThere[] = {trees_[0].contains(name), trees_[1].contains(name)};
    bool const isNew[] = {hasChanged(0, name), hasChanged(1, name)};
    if (isThere[0] && isThere[1] && isNew[0] && isNew[1]) {
        keepBoth(name);
        return;
    }
    // A save is worth more than a deletion.
    int const from = isNew[0] && isNew[1] ? isThere[1] : isNew[1];
    // If both sides have news here, one of them has deleted the item, and from is the one that
    // still has it. Otherwise from is the only side with news. Saved on laptop 1 and deleted on
    // laptop 0 gives 1, so the file returns to laptop 0.
    if (!isThere[from])
        removeAt(!from, name);
    else if (!renameAt(!from, name))
        fetch(!from, name);
}

void CloudCarrier::removeAt(int laptop, std::string const& name)
{
    bool holdsNews = false;
    forEachIn(trees_[laptop], name, [&](auto const& item) { holdsNews |= hasChanged(laptop, item.first); });
    if (holdsNews) {
        // Something new lies in the folder, so it must stay. Without its entry the folder itself
        // counts as new on this laptop, and a later step makes it again on the other one.
        known_.erase(name);
        return;
    }
    surroundings_.note("client removes " + pathOf(laptop, name).native());
    fs::remove_all(pathOf(laptop, name));
    forEachIn(trees_[laptop], name, [&](auto const& item) { known_.erase(item.first); });
}

// What has only got another name since.
bool CloudCarrier::renameAt(int laptop, std::string const& name)
{
    ItemTree const renamed = cutOut(trees_[!laptop], name);
    for (auto const& [oldName, content] : known_) {
        // The old name must be gone there and the new one missing here, and this laptop must still
        // hold exactly what was agreed, or its own news would be moved along. A folder can't go
        // into itself, and an empty one isn't matched, as it looks like any other empty one.
        bool const isOld = isFolder(oldName) == isFolder(name) && !trees_[!laptop].contains(oldName) &&
                           !trees_[laptop].contains(name) && !name.starts_with(oldName) &&
                           (renamed.size() > 1 || !isFolder(name)) && cutOut(trees_[laptop], oldName) == renamed &&
                           cutOut(known_, oldName) == renamed;
        // A match may also be passed over by chance. If none is taken, the new name is fetched and
        // the old one removed, each as a difference of its own.
        if (!isOld || surroundings_.random(2) == 0)
            continue;
        std::string const before = oldName; // that goes with its entry
        surroundings_.note("client renames " + pathOf(laptop, before).native() + " to " + name);
        makeFolder(laptop, parentOf(name));
        fs::rename(pathOf(laptop, before), pathOf(laptop, name));
        for (auto const& [end, bytes] : renamed) {
            known_[name + end] = bytes;
            known_.erase(before + end);
        }
        // The entry on which the loop stands has just been erased, so it can't go on.
        return true;
    }
    return false;
}

void CloudCarrier::keepBoth(std::string const& name)
{
    int const laptop = surroundings_.random(2);
    std::string copy = name + " (conflicted copy)";
    // The name has to be free on both laptops, or the copy would run into another file when it is
    // brought over.
    while (trees_[0].contains(copy) || trees_[1].contains(copy))
        copy += '+';
    surroundings_.note("client keeps " + pathOf(laptop, name).native() + " as " + copy);
    fs::rename(pathOf(laptop, name), pathOf(laptop, copy));
    // The name is now missing here and unknown, so the other laptop's version counts as new and
    // comes over. The copy is unknown too and goes the other way.
    known_.erase(name);
    hasKeptBoth_ = true;
}

void CloudCarrier::fetch(int to, std::string const& name)
{
    if (isFolder(name)) {
        surroundings_.note("client makes " + pathOf(to, name).native());
        makeFolder(to, name);
        return;
    }
    std::time_t const time = ItemVersion::at(pathOf(!to, name).native()).time.tv_sec;
    // The last value is what the receiver has at this moment. goOn() delivers only if that is
    // still there.
    downloads_.push_back({to, name, trees_[!to].at(name), time, contentOf(trees_[to], name)});
}

// With those above it. None is news for the other laptop.
void CloudCarrier::makeFolder(int laptop, std::string const& name)
{
    fs::create_directories(folders_[laptop] / name);
    // Naming an entry is enough: a missing one is made with empty text, and one that is there
    // stays as it is.
    for (std::string folder = name; !folder.empty(); folder = parentOf(folder))
        known_[folder];
}

// The download must be an element of downloads_, as its address gives the place from which it is
// erased. The names bound below refer into it and are of no use after that.
void CloudCarrier::goOn(Download& download)
{
    auto const& [to, name, content, time, replaced, isComplete] = download;
    fs::path const part = partOf(download);
    // A folder that was deleted where the file comes from mustn't come back for it.
    bool const isWanted = parentOf(name).empty() || trees_[!to].contains(parentOf(name));
    if (isWanted && !isComplete) {
        // Cut off at first, and whole when it is waiting for its name.
        download.isComplete = surroundings_.random(2) == 0;
        makeFolder(to, parentOf(name));
        // Of five bytes the first two are written. Each further step writes the part anew, until
        // chance makes it whole.
        writeFile(part, download.isComplete ? content : content.substr(0, content.size() / 2));
        return;
    }
    // If the receiver's file has changed or the part has gone, the download is dropped. The next
    // look() finds the difference again and decides afresh, perhaps for keeping both.
    if (isWanted && fs::exists(part) && contentOf(trees_[to], name) == replaced) {
        surroundings_.note("client delivers " + pathOf(to, name).native());
        // Dated before it gets its name, so the container never shows up there with the time of
        // its writing.
        setTime(part, {datesByArrival ? surroundings_.now(to) : time, 0});
        fs::rename(part, pathOf(to, name));
        // What was fetched, not what the source may hold by now. If that was saved again, it
        // differs from this entry and is brought next.
        known_[name] = content;
    }
    fs::remove(part);
    downloads_.erase(downloads_.begin() + (&download - downloads_.data()));
}

void CloudCarrier::changeDate()
{
    int const laptop = surroundings_.random(2);
    ItemTree const tree = readContainers(folders_[laptop]);
    // There is nothing to choose from, and the random choice needs at least one item.
    if (tree.empty())
        return;
    std::string const& name = std::next(tree.begin(), surroundings_.random(static_cast<int>(tree.size())))->first;
    surroundings_.note("client dates " + pathOf(laptop, name).native());
    // Only the date changes. Differences are found by content, so this is no news for the other
    // laptop.
    setTime(pathOf(laptop, name), {surroundings_.now(laptop), 0});
}

bool CloudCarrier::isBringing(std::string const& name) const
{
    return std::ranges::any_of(downloads_, [&](Download const& download) { return download.name == name; });
}

bool CloudCarrier::isBringingInto(std::string const& folder) const
{
    return std::ranges::any_of(downloads_, [&](Download const& download) { return download.name.starts_with(folder); });
}

bool CloudCarrier::hasChanged(int laptop, std::string const& name) const
{
    // Both may be missing, which is no change. A deleted item differs from its entry and so counts
    // as changed.
    return contentOf(trees_[laptop], name) != contentOf(known_, name);
}

fs::path CloudCarrier::pathOf(int laptop, std::string const& name) const
{
    return containerPath(folders_[laptop], name);
}

fs::path CloudCarrier::partOf(Download const& download) const
{
    // Added to the full file name, so the part lies in the folder of its container and a mere
    // renaming puts it in place.
    return pathOf(download.to, download.name) += partExtension;
}

} // namespace Daxel
