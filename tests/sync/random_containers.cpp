#include "random_containers.h"

#include "container/crypto_copy_handler.h"
#include "helpers/temporary_folder.h"
#include "stand_in_handler.h"
#include "support/clock.h"

#include <boost/system/system_error.hpp>

#include <cstring>
#include <exception>
#include <fcntl.h>
#include <map>
#include <sys/stat.h>
#include <utility>

namespace Daxel {

namespace fs = std::filesystem;

namespace {

// Packing and new handlers draw from the same generator, so a seed repeats a run only if the calls
// come in the same order.
class StandInContainers : public RandomContainers {
public:
    // Seeds 0 and 1 read late, 2 and 3 don't, 4 and 5 do again. Dividing by two first keeps this
    // independent of whether the seed is even.
    explicit StandInContainers(unsigned seed) : random_(seed), readsLate_(seed / 2 % 2 == 0) {}

    std::string pack(std::string const& text, std::time_t savedAt) override
    {
        return StandInHandler::containerOf(text, random_, savedAt);
    }
    std::string unpack(std::string const& container) override { return StandInHandler::textIn(container); }

    ISyncCopyHandler* newHandler(fs::path const& inside, fs::path const& outside) override
    {
        handler_ = new StandInHandler(inside.wstring(), outside.wstring(), random_());
        handler_->readsLate = readsLate_;
        // The callbacks are handed over at this point, so they must be set before newHandler() is
        // called.
        handler_->duringCopy = duringCopy;
        handler_->afterCopy = afterCopy;
        return handler_;
    }

    void setFolders(fs::path const& inside, fs::path const& outside) override
    {
        handler_->setFolders(inside.wstring(), outside.wstring());
    }

private:
    std::mt19937 random_;
    bool const readsLate_;
    StandInHandler* handler_ = nullptr;
};

// The handler forgets its key before each copy: that makes it ask for it in the middle.
class InterruptedHandler : public CryptoSyncCopyHandler {
public:
    explicit InterruptedHandler(RandomContainers& containers) : containers_(containers)
    {
        setAssetKey("me", 1, key, L"");
        cb_registerKeyNotFound(&InterruptedHandler::answer);
    }

    // Without its key the handler has to call answer() during the copy, which finds this object
    // through copying_. An exception from duringCopy waits in failure_ until the library's
    // copyFile() has returned. afterCopy is called even if the copy returned false, but not after
    // an exception.
    bool copyFile(boost::filesystem::path source, boost::filesystem::path destination) override
    {
        clearAssets();
        copying_ = this;
        source_ = source;
        bool const isCopied = CryptoSyncCopyHandler::copyFile(source, destination);
        // Taking the exception out leaves failure_ empty, so the next copy doesn't fail with it
        // again.
        if (std::exception_ptr const failure = std::exchange(failure_, nullptr))
            std::rethrow_exception(failure);
        containers_.afterCopy();
        return isCopied;
    }

    std::optional<timespec> savedAt(std::wstring const& container) override
    {
        setAssetKey("me", 1, key, L""); // nobody is to be interrupted here
        return CryptoSyncCopyHandler::savedAt(container);
    }

    static constexpr char key[] = "000102030405060708090a0b0c0d0e0f101112131415161718191a1b1c1d1e1f";

private:
    // Leaves the key unset if duringCopy returns false. Exceptions are caught here so that they
    // don't pass through the code that called back.
    static int answer(char const**, int, char** key, char**)
    {
        try {
            if (copying_->containers_.duringCopy(copying_->source_))
                *key = strdup(InterruptedHandler::key);
        } catch (...) {
            copying_->failure_ = std::current_exception();
        }
        return 0;
    }

    // The callback gets no pointer to its handler, hence a static one. It allows for one copy at a
    // time in the process.
    static inline InterruptedHandler* copying_;

    RandomContainers& containers_;
    boost::filesystem::path source_;
    std::exception_ptr failure_;
};

// device_ is the other device, with folders of its own below temp_, while handler_ works in the
// folders of the pair.
class RealContainers : public RandomContainers {
public:
    explicit RealContainers(fs::path const& temp) : temp_(temp)
    {
        fs::create_directories(temp / "in");
        fs::create_directories(temp / "out");
        setFolders(device_, temp / "in", temp / "out");
        device_.setAssetKey("me", 1, InterruptedHandler::key, L"");
    }

    std::string pack(std::string const& text, std::time_t savedAt) override
    {
        writeFile(temp_ / "in/a", text);
        timespec const times[] = {{savedAt, 0}, {savedAt, 0}};
        ::utimensat(AT_FDCWD, (temp_ / "in/a").c_str(), times, 0);
        // For a text saved at 100 the clock says 101 during the copy. The clock of the run is put
        // back right after it.
        auto const clock = std::exchange(Clock::now, [savedAt] { return savedAt + 1; }); // it needn't wait for that
        // The destination has no extension: the handler adds ".daxel", as the next read shows.
        device_.copyFile((temp_ / "in/a").native(), (temp_ / "out/a").native());
        Clock::now = clock;
        std::string const container = readFile(temp_ / "out/a.daxel");
        texts_[container] = text;
        return container;
    }

    std::string unpack(std::string const& container) override
    {
        // A container from pack() is known already. For a new one this adds an empty entry, which
        // is filled below; a failure is remembered as a text too, so it shows up in the tree
        // instead of ending the run.
        auto const [known, isNew] = texts_.try_emplace(container);
        if (isNew) {
            writeFile(temp_ / "out/a.daxel", container);
            bool const isUnpacked = device_.copyFile((temp_ / "out/a.daxel").native(), (temp_ / "in/a").native());
            known->second = isUnpacked ? readFile(temp_ / "in/a") : "can't be decrypted";
        }
        return known->second;
    }

    ISyncCopyHandler* newHandler(fs::path const& inside, fs::path const& outside) override
    {
        handler_ = new InterruptedHandler(*this);
        setFolders(inside, outside);
        return handler_;
    }

    void setFolders(fs::path const& inside, fs::path const& outside) override
    {
        setFolders(*handler_, inside, outside);
    }

private:
    void setFolders(CryptoSyncCopyHandler& handler, fs::path const& inside, fs::path const& outside) const
    {
        handler.setInsideFolder(inside.wstring());
        handler.setOutsideFolder(outside.wstring());
        handler.setTempFolder((temp_ / "temp").wstring());
    }

    fs::path const temp_;
    CryptoSyncCopyHandler device_;
    InterruptedHandler* handler_ = nullptr;
    std::map<std::string, std::string> texts_; // decrypting each container once is enough
};

} // namespace

std::unique_ptr<RandomContainers> standInContainers(unsigned seed)
{
    return std::make_unique<StandInContainers>(seed);
}

std::unique_ptr<RandomContainers> realContainers(fs::path const& temp)
{
    return std::make_unique<RealContainers>(temp);
}

} // namespace Daxel
