/*
 * Plays a random game that its seed decides, with two encrypting hosts, a cloud client and two
 * users. The game alternates between changes from outside and single engine cycles, and the hosts
 * call back into disturb and note through their surroundings, so changes also fall into the middle
 * of a cycle. Each user action starts from a fresh look at the disk, asks whether the names are
 * free of foreign news, and then records its hand and its texts. In the end all work is finished,
 * and the trees are held against those records.
 */
#include "random_laptops.h"

#include "killed_process.h"
#include "support/clock.h"
#include "support/disk_items.h"

#include <log4cplus/loggingmacros.h>

#include <algorithm>
#include <utility>

namespace Daxel {

namespace fs = std::filesystem;

namespace {

std::unique_ptr<RandomContainers> newContainers(bool isReal, unsigned seed, fs::path const& folder)
{
    return isReal ? realContainers(folder) : standInContainers(seed);
}

} // namespace

// The members are made in the order of the header: the folder, the containers, the hosts, the
// client. The functions handed over here capture only this object, and mustn't be called before
// the clocks and the later members exist.
RandomLaptops::RandomLaptops(unsigned seed, bool isReal, bool isWatched)
    : random_(seed), containers_{newContainers(isReal, seed, folder_ / "device0"),
                                 newContainers(isReal, seed + 1, folder_ / "device1")},
      hosts_{{folder_ / "0", *containers_[0], surroundings()}, {folder_ / "1", *containers_[1], surroundings()}},
      client_(hosts_[0].outside(), hosts_[1].outside(),
              {[this](int below) { return random(below); }, [this](int laptop) { return clock(laptop); },
               [this](std::string const& event) { note(event); }}),
      clocksAhead_{random(600), random(600)}
{
    // The remainder by four pairs this freely with the killing below: of the seeds 0 to 3, 0 and 1
    // date by arrival, while 0 and 2 are killed.
    client_.datesByArrival = seed % 4 < 2;
    // The engines share one clock function, so active_ has to name the right laptop before an
    // engine runs.
    Clock::now = [this] { return clock(active_); };
    Clock::sleep = [this](std::chrono::milliseconds time) {
        // Whole seconds move the common time and the rest is kept: four sleeps of 300 ms make
        // 1200, which adds one second and leaves 200 ms.
        slept_ += time;
        now_ += slept_ / std::chrono::seconds(1);
        slept_ %= std::chrono::seconds(1);
        hosts_[active_].interrupt();
    };
    for (int const laptop : {0, 1}) {
        active_ = laptop;
        hosts_[laptop].isKilled = seed % 2 == 0;
        // The engine's notes may be what the disk refuses, and then only an end at the wrong moment does harm.
        hosts_[laptop].isDiskBad = seed % 3 == 0 && !hosts_[laptop].isKilled;
        hosts_[laptop].isWatched = isWatched;
        hosts_[laptop].start();
    }
}

RandomHost::Surroundings RandomLaptops::surroundings()
{
    // A host can thus let the others work while it is inside its own cycle. The laptop's number is
    // read when the event happens, not here.
    return {[this](int below) { return random(below); }, [this](int most) { disturb(most); },
            [this](std::string const& event) { note("laptop " + std::to_string(active_) + ": " + event); }};
}

std::string RandomLaptops::play()
try {
    // Between 4 and 15 cycles. Only one laptop has its turn in each, so the other falls behind and
    // has more to catch up with.
    for (int cycle = 4 + random(12); cycle > 0; --cycle) {
        disturb(6);
        run(random(2));
        if (connection_ == Connection::wanted)
            connect();
    }
    note("everybody rests");
    // From here on disturb lets no user change anything, but the client goes on carrying.
    isQuiet_ = true;
    for (RandomHost& host : hosts_)
        host.isQuiet = true;
    if (connection_ != Connection::up)
        connect();
    // If connect gave up because the engines never rested, the connection is still not up, and
    // this second attempt is the one that gets reported.
    std::string const unrest = finishWork() ? "" : "nobody comes to rest\n";
    return unrest + complaint();
} catch (std::exception const& error) {
    return error.what();
}

// False when there is always more to do.
bool RandomLaptops::finishWork()
{
    // One calm round isn't enough, since what a laptop did late in a round may give the other one
    // work in the next. Any work sets the count back to 0, and after 40 rounds it gives up.
    int calmRounds = 0;
    for (int round = 0; calmRounds < 2; ++round) {
        if (round == 40)
            return false;
        bool isBusy = false;
        isClientBusy_ = false;
        for (int const laptop : {0, 1}) {
            int const cycles = hosts_[laptop].cycles();
            run(laptop);
            // A laptop is also busy when its count of cycles hasn't moved, for then it can't be
            // taken as having looked at everything.
            isBusy |= hosts_[laptop].copies() > 0 || hosts_[laptop].cycles() == cycles;
        }
        // Carries until nothing is left. What the client carried during the two cycles is known
        // only from isClientBusy_.
        while (connection_ == Connection::up && client_.work())
            isBusy = true;
        calmRounds = isBusy || isClientBusy_ ? 0 : calmRounds + 1;
    }
    return true;
}

void RandomLaptops::connect()
{
    // The client carries nothing yet, so both engines encrypt what was changed offline first. On
    // failure the connection stays as it was, and play may try again after a later cycle.
    if (!finishWork())
        return;
    note("connected");
    connection_ = Connection::up;
    lastHand_.clear();
    contested_.clear();
}

void RandomLaptops::note(std::string event)
{
    // The temporary folder's path is cut out, at its first place only, to keep the story short.
    std::string const& top = folder_.path().native();
    if (std::size_t const place = event.find(top); place != event.npos)
        event.erase(place, top.size());
    story_ += std::to_string(now_ % 10'000) + ' ' + event + '\n';
    LOG4CPLUS_INFO(log4cplus::Logger::getRoot(), event);
}

void RandomLaptops::run(int laptop)
{
    now_ += 2;
    active_ = laptop;
    hosts_[laptop].cycle();
}

void RandomLaptops::disturb(int most)
{
    KilledProcess::Bystander const others;
    for (int i = random(most + 1); i > 0; --i) {
        now_ += random(2);
        // While connected, two of three turns go to the client, and one in eight of those only
        // changes a date. The cast gives both arms of the conditional the type void. Without a
        // connection every turn is left to the users.
        if (connection_ == Connection::up && random(3) != 0)
            random(8) == 0 ? client_.changeDate() : void(isClientBusy_ |= client_.work());
        else if (isQuiet_ || connection_ == Connection::wanted)
            continue;
        else if (random(12) == 0)
            changeConnection();
        else
            work(random(2));
    }
}

void RandomLaptops::changeConnection()
{
    // Never taken back: one time offline is enough for both users to have changed the same file.
    wasOffline_ = true;
    if (connection_ == Connection::down) {
        note("users wait for their engines");
        // Users now pause, and play calls connect after the current cycle. Only there does the
        // connection come up.
        connection_ = Connection::wanted;
        return;
    }
    note("no connection");
    connection_ = Connection::down;
    lastHand_.clear();
    contested_.clear();
}

RandomLaptops::World RandomLaptops::look()
{
    World const world{{readPlainTree(hosts_[0].inside()), readPlainTree(hosts_[1].inside())},
                      {readContainers(hosts_[0].outside()), readContainers(hosts_[1].outside())}};
    // Reading the disk also updates what is remembered: a conflict seen once counts until the end,
    // even if its file goes away later.
    for (ItemTree const* const tree : {&world.plain[0], &world.plain[1], &world.containers[0], &world.containers[1]})
        for (auto const& item : *tree)
            hasSeenConflict_ |= item.first.find(".daxel_conflict") != item.first.npos;
    // The names of all four trees are put together, so a file "a" on one laptop and a folder "a/"
    // on the other contest "a" as well.
    std::set<std::string> names;
    for (ItemTree const* const tree : {&world.plain[0], &world.plain[1], &world.containers[0], &world.containers[1]})
        for (auto const& item : *tree)
            names.insert(item.first);
    for (std::string const& name : names)
        if (isFolder(name) && names.contains(withoutSlash(name)))
            contested_.insert(withoutSlash(name));
    return world;
}

void RandomLaptops::work(int laptop)
{
    World const world = look();
    switch (random(9)) {
    case 0:
    case 1:
        save(world, laptop, pick(world.plain[laptop], false));
        break;
    case 2:
    case 3:
        save(world, laptop, newName(world, laptop));
        break;
    case 4:
        save(world, laptop, newName(world, laptop) + '/');
        break;
    case 5:
        remove(world, laptop);
        break;
    case 6:
        copy(world, laptop);
        break;
    default:
        move(world, laptop);
    }
}

// Also over what has the name.
void RandomLaptops::save(World const& world, int laptop, std::string const& name)
{
    // An empty name means that there was nothing to pick. A folder that exists is left alone,
    // because clear would delete everything in it.
    if (name.empty() || !mayUse(world, laptop, name) || (isFolder(name) && world.plain[laptop].contains(name)))
        return;
    clear(world, laptop, name);
    fs::path const path = plainPath(hosts_[laptop].inside(), name);
    // The number makes each saved text unique, so that complaint can follow it wherever the file
    // goes.
    std::string const text = isFolder(name) ? std::string() : "text " + std::to_string(++saves_);
    note("user " + std::to_string(laptop) + " saves " + name + ": " + text);
    if (isFolder(name)) {
        fs::create_directory(path);
    } else {
        writeFile(path, text);
        // The number of the save serves as nanoseconds, so two saves within one second still
        // differ in time.
        setTime(path, {clock(laptop), saves_});
        ++texts_[text];
    }
    lastHand_[name] = laptop;
}

void RandomLaptops::copy(World const& world, int laptop)
{
    std::string const from = pick(world.plain[laptop], false), to = newName(world, laptop);
    // Copying "a/b" to "a" would clear the folder "a" and the source with it.
    if (from.empty() || from == to || from.starts_with(to + '/') || !mayUse(world, laptop, to) ||
        wouldBringBack(world, laptop, from, to))
        return;
    // Has to come first, as copy_file fails when the target exists.
    clear(world, laptop, to);
    note("user " + std::to_string(laptop) + " copies " + from + " to " + to);
    fs::path const source = plainPath(hosts_[laptop].inside(), from), target = plainPath(hosts_[laptop].inside(), to);
    fs::copy_file(source, target);
    setTime(target, random(2) == 0 ? ItemVersion::at(source.native()).time : timespec{clock(laptop), ++saves_});
    ++texts_[world.plain[laptop].at(from)];
    lastHand_[to] = laptop;
}

void RandomLaptops::remove(World const& world, int laptop)
{
    std::string const name = pick(world.plain[laptop], random(3) == 0);
    if (name.empty() || !mayChange(world, laptop, name))
        return;
    note("user " + std::to_string(laptop) + " removes " + name);
    clear(world, laptop, name);
}

void RandomLaptops::move(World const& world, int laptop)
{
    std::string const from = pick(world.plain[laptop], random(2) == 0);
    std::string const to = newName(world, laptop) + (isFolder(from) ? "/" : "");
    // A folder can't go into itself, as "a/" to "a/b/", nor take the place of one that it is in,
    // as "a/b" to "a".
    if (from.empty() || from == to || to.starts_with(from) || from.starts_with(withoutSlash(to) + '/') ||
        !mayChange(world, laptop, from) || !mayUse(world, laptop, to) || wouldBringBack(world, laptop, from, to))
        return;
    clear(world, laptop, to);
    note("user " + std::to_string(laptop) + " moves " + from + " to " + to);
    fs::rename(plainPath(hosts_[laptop].inside(), from), plainPath(hosts_[laptop].inside(), to));
    // Both the old and the new name of each item bear this user's hand: with "a/" moved to "b/",
    // "a/x" and "b/x". The counts in texts_ stay, since no file is added or lost.
    forEachIn(world.plain[laptop], from, [&](auto const& item) {
        lastHand_[item.first] = lastHand_[to + item.first.substr(from.size())] = laptop;
    });
}

// What goes with the name.
void RandomLaptops::clear(World const& world, int laptop, std::string const& name)
{
    for (std::string const& old : {withoutSlash(name), withoutSlash(name) + '/'}) {
        forEachIn(world.plain[laptop], old, [&](auto const& item) {
            lastHand_[item.first] = laptop;
            // When the last file with a text goes, the text is forgotten: complaint no longer
            // demands it, and may object if it returns.
            if (auto const text = texts_.find(item.second); text != texts_.end() && --text->second == 0)
                texts_.erase(text);
        });
        if (world.plain[laptop].contains(old))
            fs::remove_all(plainPath(hosts_[laptop].inside(), old));
    }
}

std::string RandomLaptops::pick(ItemTree const& tree, bool wantsFolder)
{
    return pickOne(tree, wantsFolder, [this](int below) { return random(below); });
}

// Few names, so that they meet again.
std::string RandomLaptops::newName(World const& world, int laptop)
{
    std::string const folder = random(2) == 0 ? std::string() : pick(world.plain[laptop], true);
    return folder + static_cast<char>('a' + random(6));
}

// Whether a laptop's engine has done its work there.
bool RandomLaptops::isCarried(World const& world, int laptop, std::string const& name) const
{
    // Missing on both sides counts as done too: a deletion has then been carried over.
    auto const plain = world.plain[laptop].find(name), container = world.containers[laptop].find(name);
    if (plain == world.plain[laptop].end() || container == world.containers[laptop].end())
        return plain == world.plain[laptop].end() && container == world.containers[laptop].end();
    return isFolder(name) || containers_[laptop]->unpack(container->second) == plain->second;
}

bool RandomLaptops::isSettled(World const& world, int laptop, std::string const& name) const
{
    if (!isCarried(world, laptop, name))
        return false;
    if (connection_ != Connection::up)
        return true;
    auto const here = world.containers[laptop].find(name), there = world.containers[!laptop].find(name);
    bool const isHere = here != world.containers[laptop].end(), isThere = there != world.containers[!laptop].end();
    // The containers themselves have to be equal, not only their texts, and a name that is gone
    // from both laptops is settled as well.
    return isCarried(world, !laptop, name) && isHere == isThere && (!isHere || here->second == there->second) &&
           !client_.isBringingInto(name);
}

// Whether nobody else's change of it is on its way. Where a file has taken a folder's name, or the reverse, the other
// laptop's engine may give the file another one, and for this laptop that is a deletion.
bool RandomLaptops::isOurs(World const& world, int laptop, std::string const& name) const
{
    auto const hand = lastHand_.find(name);
    std::string const file = withoutSlash(name);
    return isSettled(world, laptop, name) ||
           (hand != lastHand_.end() && hand->second == laptop && !contested_.contains(file) &&
            !client_.isBringingInto(file + '/') && !mayComeBack(world, !laptop, name));
}

// An engine that was ended before it could note what it had encrypted does so once more when the container has been
// deleted since. By a clock that is ahead, that is newer than what another user has just saved under the name.
bool RandomLaptops::mayComeBack(World const& world, int laptop, std::string const& name) const
{
    return connection_ == Connection::up && hosts_[laptop].isKilled && world.plain[laptop].contains(name) &&
           !world.containers[laptop].contains(name);
}

bool RandomLaptops::mayChange(World const& world, int laptop, std::string const& name) const
{
    bool isAllOurs = isOurs(world, laptop, name);
    // The other laptop's trees count only while connected. They may hold items in the folder that
    // haven't arrived here yet.
    for (int const other : {0, 1})
        for (ItemTree const* const tree : {&world.plain[other], &world.containers[other]})
            if (other == laptop || connection_ == Connection::up)
                forEachIn(*tree, name,
                          [&](auto const& item) { isAllOurs = isAllOurs && isOurs(world, laptop, item.first); });
    return isAllOurs;
}

// Whether something of this name may be made, in place of what has it now.
bool RandomLaptops::mayUse(World const& world, int laptop, std::string const& name) const
{
    std::string const file = withoutSlash(name);
    // For "a/b/c" it asks about "a/b/" and then "a/", since news about a folder concerns what is
    // made in it.
    for (std::string folder = parentOf(file); !folder.empty(); folder = parentOf(folder))
        if (!isOurs(world, laptop, folder))
            return false;
    return mayChange(world, laptop, file) && mayChange(world, laptop, file + '/');
}

// Whether a file would get the text that it has, or had when the engine or the client last carried it over. Nobody
// could tell it from one that was left as it is.
bool RandomLaptops::wouldBringBack(World const& world, int laptop, std::string const& from, std::string const& to) const
{
    bool isAnyKnown = false;
    forEachIn(world.plain[laptop], from, [&](auto const& item) {
        // The place that each item would get: with "a/" going to "b/", "a/x" is compared with what
        // is known of "b/x".
        std::string const name = to + item.first.substr(from.size());
        if (isFolder(name))
            return;
        auto const plain = world.plain[laptop].find(name);
        isAnyKnown |= plain != world.plain[laptop].end() && plain->second == item.second;
        for (ItemTree const* const containers : {&world.containers[laptop], &client_.known()})
            if (auto const container = containers->find(name); container != containers->end())
                isAnyKnown |= containers_[laptop]->unpack(container->second) == item.second;
    });
    return isAnyKnown;
}

std::string RandomLaptops::complaint()
{
    World const world = look();
    std::string text, contents;
    for (int const laptop : {0, 1}) {
        std::string const where = " on laptop " + std::to_string(laptop) + '\n';
        ItemTree const& plain = world.plain[laptop];
        ItemTree encrypted = world.containers[laptop];
        for (auto& [name, content] : encrypted)
            if (!isFolder(name))
                content = containers_[laptop]->unpack(content);
        // One file with the text is enough here. The counts only tell when a text may be
        // forgotten.
        for (auto const& [saved, files] : texts_)
            if (std::ranges::none_of(plain, [&](auto const& item) { return item.second == saved; }))
                text += saved + " is lost" + where;
        for (auto const& [name, content] : plain)
            if (!isFolder(name) && !texts_.contains(content) && mustStayAway())
                text += content + " has come back" + where;
        if (!hosts_[laptop].pair()->isOk())
            text += "the pair has given up" + where;
        if (!areAlike(plain, encrypted, hasSeenConflict_))
            text += "the trees differ" + where;
        for (auto const& [kind, tree] : {std::pair("plain ", &plain), {"encrypted ", &encrypted}})
            for (auto const& [name, content] : *tree)
                contents += kind + name + ": " + content + where;
    }
    if (!areAlike(world.plain[0], world.plain[1], hasSeenConflict_))
        text += "the laptops differ\n";
    // The full listing is added only when something is wrong.
    return text.empty() ? text : text + contents;
}

// What was replaced or deleted. But where the engine has lost its notes, or both have changed a file, it may come back.
bool RandomLaptops::mustStayAway() const
{
    // The first host stands for both, because the constructor gives them the same flags.
    return !wasOffline_ && !hosts_[0].isKilled && !hosts_[0].isDiskBad && !hasSeenConflict_ && !client_.hasKeptBoth() &&
           std::ranges::none_of(hosts_, &RandomHost::hasCopiedOneOfTwo);
}

} // namespace Daxel
