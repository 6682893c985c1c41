/*
 * Runs one pair through its cycles while users interfere, copies and disk calls fail, and the
 * process seems to die at random points. The constructor only prepares folders and callbacks;
 * start() makes the pair and has to come before cycle() or moveFolder(). A death shows as Killed
 * or through KilledProcess::isDead(), and restart() then sets up a new pair on the same folders
 * and state.
 */
#include "random_host.h"

#include "killed_process.h"
#include "support/clock.h"

#include <boost/system/system_error.hpp>
#include <log4cplus/logger.h>

#include <utility>

namespace Daxel {

namespace fs = std::filesystem;

RandomHost::RandomHost(fs::path const& folder, RandomContainers& containers, Surroundings surroundings)
    : folder_(folder), inside_(folder / "in"), outside_(folder / "out"), containers_(containers),
      surroundings_(std::move(surroundings))
{
    for (fs::path const& path : {inside_, outside_, folder_ / "state"})
        fs::create_directories(path);
    // Of twenty equally likely fates, one throws an I/O error and one returns false. The original
    // is looked at before and after the interruption; if it changed in between, hasCopiedOneOfTwo_
    // is set and stays set.
    containers_.duringCopy = [this](boost::filesystem::path const& source) {
        ++copies_;
        surroundings_.note("copying " + source.native().substr(folder_.native().size()));
        original_ = source.native();
        copied_ = ItemVersion::at(original_);
        interrupt();
        hasCopiedOneOfTwo_ |= ItemVersion::at(original_) != copied_;
        int const fate = isQuiet ? 0 : surroundings_.random(20);
        if (fate == 1)
            throw boost::system::system_error(boost::system::errc::make_error_code(boost::system::errc::io_error));
        return fate != 2;
    };
    // With the clock at 100, an original saved at 98 or later and gone by now counts, one saved at
    // 97 doesn't.
    containers_.afterCopy = [this] {
        interrupt();
        // The engine has looked at it before it was saved, and can't look again.
        hasCopiedOneOfTwo_ |= copied_.time.tv_sec >= Clock::now() - 2 && !ItemVersion::at(original_);
    };
}

// These settings are static and would otherwise outlive the host.
RandomHost::~RandomHost()
{
    KilledProcess::dieAt(0);
    KilledProcess::failAt(0);
}

// The state path is the same each time, so a new pair finds what the last one wrote. initState()
// comes after the handler and all the paths are set.
void RandomHost::start()
{
    pair_ = std::make_unique<OpenPair>();
    log4cplus::Logger::getRoot().setLogLevel(isWatched ? log4cplus::DEBUG_LOG_LEVEL : log4cplus::OFF_LOG_LEVEL);
    pair_->setSyncCopyHandler(containers_.newHandler(inside_, outside_));
    pair_->setStatePath((folder_ / "state").wstring());
    pair_->setSourceFolder(inside_.wstring());
    pair_->setDestFolder(outside_.wstring());
    pair_->setTempFolder((folder_ / "temp").wstring());
    pair_->initState();
}

// Once dead, each further call throws again. Otherwise there is a chance of one in forty, if kills
// are allowed.
void RandomHost::interrupt()
{
    if (KilledProcess::isDead() || (mayBeKilled() && surroundings_.random(40) == 0))
        throw Killed();
    surroundings_.disturb(1);
}

// Few cycles have more calls than that.
void RandomHost::chooseItsEnd()
{
    KilledProcess::dieAt(mayBeKilled() && surroundings_.random(2) == 0 ? 1 + surroundings_.random(80) : 0);
}

void RandomHost::cycle()
{
    copies_ = 0;
    chooseItsEnd();
    KilledProcess::failAt(!isQuiet && isDiskBad ? 1 + surroundings_.random(80) : 0);
    try {
        runCycle();
        // A cycle may return normally although the process has died in it, so this is checked
        // before it counts as completed.
        if (KilledProcess::isDead())
            throw Killed();
        ++cycles_;
    } catch (Killed const&) {
        restart();
    } catch (std::exception const&) {
        // An error after a death is part of the death. On a bad disk the same pair simply goes on;
        // on a good one the error ends the run.
        if (KilledProcess::isDead())
            restart();
        else if (!isDiskBad)
            throw;
    }
    KilledProcess::dieAt(0);
    KilledProcess::failAt(0);
}

void RandomHost::restart()
{
    // The new pair may be killed while it starts, so this repeats until a start survives. On a bad
    // disk, a start that throws is tried again too.
    for (bool isDead = true; isDead;) {
        surroundings_.note("killed");
        pair_.reset();
        KilledProcess::dieAt(0);
        surroundings_.disturb(4);
        chooseItsEnd();
        try {
            start();
            isDead = KilledProcess::isDead();
        } catch (Killed const&) {
        } catch (std::exception const&) {
            isDead = KilledProcess::isDead() || isDiskBad;
            if (!isDead)
                throw;
        }
    }
}

void RandomHost::runCycle()
{
    surroundings_.note("cycle");
    // Half of the cycles run in one call, the others step by step, with users at work in between.
    if (surroundings_.random(2) == 0) {
        pair_->syncCycle();
        return;
    }
    pair_->scanSrcChanges();
    surroundings_.disturb(2);
    pair_->scanDestChanges();
    surroundings_.disturb(2);
    pair_->syncChanges();
    surroundings_.disturb(2);
    pair_->writeState();
    pair_->syncEnd();
}

void RandomHost::moveFolder(bool isPlain, fs::path const& place)
{
    fs::path& folder = isPlain ? inside_ : outside_;
    fs::rename(folder, place);
    folder = place;
    containers_.setFolders(inside_, outside_);
    isPlain ? pair_->setSourceFolder(place.wstring()) : pair_->setDestFolder(place.wstring());
}

} // namespace Daxel
