#include "random_users.h"

#include "helpers/temporary_folder.h"

#include <log4cplus/loggingmacros.h>

#include <algorithm>

namespace Daxel {

namespace fs = std::filesystem;

RandomUsers::RandomUsers(unsigned seed, RandomHost const& host, RandomContainers& containers)
    : random_(seed), host_(host), containers_(containers)
{
}

void RandomUsers::work(int most)
{
    for (int i = random(most + 1); i > 0; --i) {
        now += random(2);
        View view{Side(random(2)), {}, {}};
        view.own = tree(view.side);
        view.other = tree(Side(!view.side));
        switch (random(9)) {
        case 0:
        case 1:
            save(view);
            break;
        case 2:
        case 3:
            create(view);
            break;
        case 4:
            createFolder(view);
            break;
        case 5:
            remove(view);
            break;
        case 6:
            copy(view);
            break;
        default:
            move(view);
        }
    }
}

ItemTree RandomUsers::tree(Side side)
{
    ItemTree tree = side == user ? readPlainTree(host_.inside()) : readContainers(host_.outside());
    for (auto& [name, content] : tree) {
        hasSeenConflict_ |= name.find(".daxel_conflict") != name.npos;
        if (side == device && !isFolder(name))
            content = containers_.unpack(content);
    }
    return tree;
}

// What is saved under the old name of a file that was renamed and then changed may be older than its deletion.
void RandomUsers::noteChange(std::string const& name)
{
    for (auto& renamings : renamings_)
        for (auto& [oldName, renaming] : renamings)
            if (renaming.newName.starts_with(name)) {
                renaming.isRecognisable = false;
                ledger_.erase(renaming.savedText);
            }
}

void RandomUsers::note(std::string const& event)
{
    story_ += std::to_string(now % 10'000) + ' ' + event + '\n';
    LOG4CPLUS_INFO(log4cplus::Logger::getRoot(), event);
}

void RandomUsers::save(View& view)
{
    std::string const name = pick(view.own, false);
    if (name.empty() || !(mayTouch(view, name) || isMovedAway(view, name)))
        return;
    touch(view, name);
    giveUp(view, name);
    noteChange(name);
    write(view.side, name);
}

void RandomUsers::create(View& view)
{
    std::string const name = newName(view);
    if (isFree(view, name, true))
        write(view.side, name);
}

// As a file manager does it, with the old time, or as another program does.
void RandomUsers::copy(View& view)
{
    std::string const from = pick(view.own, false);
    if (from.empty())
        return;
    std::string const to = newName(view);
    if (!isFree(view, to, true))
        return;
    note((view.side == user ? "user copies " : "device copies ") + from + " to " + to);
    fs::path const source = pathOf(view.side, from), copy = pathOf(view.side, to);
    fs::copy_file(source, copy);
    bool const keepsTime = random(2) == 0;
    if (view.side == device && !keepsTime)
        writeFile(copy, containers_.pack(view.own.at(from), now));
    setTime(copy, keepsTime ? ItemVersion::at(source.native()).time : timespec{now, ++saves_});
    sign(view.side, to);
}

// A text lives on in a copy of the file, unless that is being given up as well.
void RandomUsers::giveUp(View const& view, std::string const& name)
{
    std::set<std::string> copies;
    for (auto const& [other, text] : view.own)
        if (other != name && !(isFolder(name) && other.starts_with(name)) && view.other.contains(other) &&
            view.other.at(other) == text)
            copies.insert(text);
    forEachIn(view.own, name, [&](auto const& item) {
        if (!copies.contains(item.second))
            ledger_.erase(item.second);
    });
}

void RandomUsers::createFolder(View& view)
{
    std::string const name = newName(view) + '/';
    if (!isFree(view, name, false))
        return;
    note((view.side == user ? "user makes " : "device makes ") + name);
    fs::create_directory(pathOf(view.side, name));
    sign(view.side, name);
}

void RandomUsers::remove(View& view)
{
    std::string const name = pick(view.own, random(3) == 0);
    if (name.empty() || !mayTouch(view, name))
        return;
    touch(view, name);
    giveUp(view, name);
    // It had come back since.
    forEachIn(view.own, name, [&](auto const& item) { renamings_[view.side].erase(item.first); });
    noteChange(name);
    note((view.side == user ? "user removes " : "device removes ") + name);
    fs::remove_all(pathOf(view.side, name));
}

void RandomUsers::move(View& view)
{
    std::string const from = pick(view.own, random(2) == 0);
    if (from.empty())
        return;
    std::string const to = newName(view) + (isFolder(from) ? "/" : "");
    if (!mayTouch(view, from) || !isFree(view, to, false) || to.starts_with(from))
        return;
    touch(view, from);
    note((view.side == user ? "user moves " : "device moves ") + from + " to " + to);
    forEachIn(view.own, from, [&](auto const& item) {
        std::string const newName = to + item.first.substr(from.size());
        lastHand_[newName] = {view.side, host_.cycles()};
        for (auto& [oldName, renaming] : renamings_[view.side])
            if (renaming.newName == item.first)
                renaming.newName = newName;
        renamings_[view.side].erase(item.first); // it had come back since
        if (isKnownText(view.side, item.first))
            renamings_[view.side][item.first] = {newName, {}};
    });
    fs::rename(pathOf(view.side, from), pathOf(view.side, to));
    sign(view.side, to);
}

fs::path RandomUsers::pathOf(Side side, std::string const& name) const
{
    return side == user ? plainPath(host_.inside(), name) : containerPath(host_.outside(), name);
}

std::string RandomUsers::pick(ItemTree const& tree, bool wantsFolder)
{
    std::vector<std::string> names;
    for (auto const& [name, text] : tree)
        if (isFolder(name) == wantsFolder)
            names.push_back(name);
    return names.empty() ? std::string() : names[random(static_cast<int>(names.size()))];
}

// Few names, so that they meet again. But what is made in a folder that was just renamed may not even seem to collide.
std::string RandomUsers::newName(View const& view)
{
    std::string const folder = random(2) == 0 ? std::string() : pick(view.own, true);
    bool const mayMeet = isOnBothSides(view, folder) && random(4) != 0;
    return folder + (mayMeet ? std::string(1, static_cast<char>('a' + random(5))) : 'n' + std::to_string(++names_));
}

bool RandomUsers::isOnBothSides(View const& view, std::string const& folder) const
{
    return folder.empty() || view.other.contains(folder);
}

bool RandomUsers::mayTouch(View const& view, std::string const& name) const
{
    bool isOurs = true;
    forEachIn(view.own, name, [&](auto const& item) {
        auto const other = view.other.find(item.first);
        bool isSettled = other != view.other.end() && other->second == item.second;
        // Whether a folder is the old one or was made anew can't be seen.
        auto const hand = lastHand_.find(item.first);
        if (isFolder(item.first) && hand != lastHand_.end() && hand->second.cycle + 2 > host_.cycles())
            isSettled = false;
        // What the other one has renamed and then saved is still the same item when its whole folder has moved.
        auto const renaming = renamings_[!view.side].find(item.first);
        bool const isSavedElsewhere = renaming != renamings_[!view.side].end() && !renaming->second.isRecognisable;
        isOurs = isOurs && (isSettled || (isLeftBy(view.side, item.first) && !isSavedElsewhere));
    });
    return isOurs;
}

// What the other one still has there doesn't matter when it has gone here by this one's own hand.
bool RandomUsers::isFree(View const& view, std::string const& name, bool isNewText) const
{
    std::string const file = withoutSlash(name), folder = file + '/';
    // The other one's item may have moved away with its folder, and the two would meet under the new name.
    auto const hand = lastHand_.find(name);
    bool const isContested =
        hand != lastHand_.end() && hand->second.side != view.side && hand->second.cycle + 2 > host_.cycles();
    // A save that this one has never seen may have moved to the name with its folder, and would be replaced.
    auto const other = view.other.find(name);
    bool const isUnseen =
        isNewText && other != view.other.end() && ledger_.contains(other->second) &&
        std::ranges::none_of(view.own, [&](auto const& item) { return item.second == other->second; });
    bool isFree = !isContested && !isUnseen && !view.own.contains(file) && !view.own.contains(folder);
    auto const check = [&](auto const& item) {
        bool const isSavedOver = isNewText && item.first == name;
        isFree = isFree && isLeftBy(view.side, item.first) && (isSavedOver || mayMeetOldNames);
    };
    forEachIn(view.other, folder, check);
    for (std::string path = file; !path.empty(); path = withoutSlash(parentOf(path)))
        forEachIn(view.other, path, check);
    return isFree;
}

bool RandomUsers::isLeftBy(Side side, std::string const& name) const
{
    auto const hand = lastHand_.find(name);
    return hand != lastHand_.end() && hand->second.side == side;
}

// Nobody has deleted the file: saved here, it stays under this name too. But after a conflict the other one has another
// text in it, and would lose that.
bool RandomUsers::isMovedAway(View const& view, std::string const& name) const
{
    auto const renaming = renamings_[!view.side].find(name);
    if (renaming == renamings_[!view.side].end() || !renaming->second.isRecognisable || view.other.contains(name) ||
        view.other.contains(name + '/'))
        return false;
    auto const moved = view.other.find(renaming->second.newName);
    return moved != view.other.end() && moved->second == view.own.at(name);
}

// Saved and then moved, a file can't be told from one that was deleted beside a new one.
bool RandomUsers::isKnownText(Side side, std::string const& name) const
{
    if (!host_.pair() || isFolder(name))
        return false;
    std::wstring const path = pathOf(side, name).wstring();
    Tree const& tree = *host_.pair()->parts().trees()[side];
    auto const state = tree.states.find(path);
    return state != tree.states.end() && state->second.hash == tree.generateFileHash(path);
}

void RandomUsers::touch(View const& view, std::string const& name)
{
    forEachIn(view.own, name, [&](auto const& item) { lastHand_[item.first] = {view.side, host_.cycles()}; });
}

void RandomUsers::write(Side side, std::string const& name)
{
    fs::path const path = pathOf(side, name);
    std::string const text = "text " + std::to_string(++saves_);
    note((side == user ? "user saves " : "device saves ") + name + ": " + text);
    writeFile(path, side == user ? text : containers_.pack(text, now));
    setTime(path, {now, saves_});
    ledger_.insert(text);
    sign(side, name);
    noteSave(side, name, text);
}

void RandomUsers::noteSave(Side side, std::string const& name, std::string const& text)
{
    if (auto const renaming = renamings_[!side].find(name); renaming != renamings_[!side].end()) {
        renaming->second.savedText = text;
        if (!renaming->second.isRecognisable)
            ledger_.erase(text);
    }
}

void RandomUsers::sign(Side side, std::string name)
{
    for (; !name.empty(); name = parentOf(name)) {
        lastHand_[name] = {side, host_.cycles()};
        renamings_[side].erase(name);
    }
}

} // namespace Daxel
