// Keeps a plain folder and its encrypted counterpart in step until it's interrupted: sync_folders [INSIDE OUTSIDE]
//
// The first interrupt lets the running cycle end, the second ends the program at once.

#include <daxsync.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <clocale>
#include <csignal>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <memory>
#include <set>
#include <stdexcept>
#include <string>
#include <string_view>
#include <thread>
#include <utility>

#include <fcntl.h>
#include <sys/file.h>
#include <sys/random.h>
#include <unistd.h>

namespace fs = std::filesystem;

namespace {

std::sig_atomic_t volatile isInterrupted = 0;

void interrupt(int)
{
    constexpr std::string_view hint = "\nEnding this cycle; interrupt again to stop at once.\n";
    isInterrupted = 1;
    [[maybe_unused]] ssize_t const written = write(STDERR_FILENO, hint.data(), hint.size());
}

void waitSeconds(int seconds)
{
    for (; seconds > 0 && !isInterrupted; --seconds)
        std::this_thread::sleep_for(std::chrono::seconds(1));
}

// What this program keeps for itself: one key for all pairs of the user, and a folder for each pair. It mustn't lie in
// a folder that is synchronised.
struct Home {
    fs::path const folder = [] {
        char const* const state = std::getenv("XDG_STATE_HOME");
        char const* const home = std::getenv("HOME");
        if (!(state && *state) && !home)
            throw std::runtime_error("Neither XDG_STATE_HOME nor HOME is set");
        return (state && *state ? fs::path(state) : fs::path(home) / ".local/state") / "daxsync";
    }();
    fs::path const keyFile = folder / "asset_key";
    fs::path const pairs = folder / "pairs";

    std::string whereToBringTheKey() const
    {
        return "Copy ~/.local/state/daxsync/asset_key from the device that made them to\n" + keyFile.native() +
               "\nand start me again.";
    }
};

bool liesIn(fs::path const& folder, fs::path const& path)
{
    return std::ranges::mismatch(folder, path).in1 == folder.end();
}

// The name tells the user which pair it is, the number keeps pairs of equal names apart.
std::string pairName(fs::path const& inside, fs::path const& outside)
{
    std::uint64_t number = 0xcbf29ce484222325;
    for (unsigned char const byte : inside.native() + '\n' + outside.native())
        number = (number ^ byte) * 0x100000001b3;
    char digits[17];
    std::snprintf(digits, sizeof digits, "%016llx", static_cast<unsigned long long>(number));
    return inside.filename().native() + '-' + digits;
}

[[noreturn]] void failAt(char const* action, fs::path const& path)
{
    throw std::runtime_error(std::string("Could not ") + action + ' ' + path.native() + ": " + std::strerror(errno));
}

void sync(int descriptor, fs::path const& path)
{
    if (descriptor < 0 || fsync(descriptor) != 0 || close(descriptor) != 0)
        failAt("write", path);
}

// Whole and on the disk before the first container is made, for without its key none opens again.
void keepKey(fs::path const& keyFile, std::string const& key)
{
    std::string unfinished = keyFile.native() + ".XXXXXX";
    int const descriptor = mkstemp(unfinished.data()); // mode 0600
    if (descriptor < 0)
        failAt("write", keyFile);
    std::unique_ptr<char const, int (*)(char const*)> const removal(unfinished.c_str(), unlink);
    if (write(descriptor, key.data(), key.size()) != static_cast<ssize_t>(key.size()))
        failAt("write", keyFile);
    sync(descriptor, keyFile);
    // Another instance may have made one meanwhile; then that one counts.
    if (link(unfinished.c_str(), keyFile.c_str()) != 0 && errno != EEXIST)
        failAt("write", keyFile);
    sync(open(keyFile.parent_path().c_str(), O_RDONLY | O_DIRECTORY), keyFile);
}

std::string randomKey()
{
    unsigned char bytes[32];
    if (getentropy(bytes, sizeof bytes) != 0)
        throw std::runtime_error("No random bytes");
    std::string key;
    for (unsigned char const byte : bytes) {
        key += "0123456789abcdef"[byte >> 4];
        key += "0123456789abcdef"[byte & 15];
    }
    return key;
}

std::string readKey(fs::path const& keyFile)
{
    if (access(keyFile.c_str(), R_OK) != 0)
        failAt("read", keyFile);
    std::string key;
    std::ifstream(keyFile) >> key;
    if (key.size() != 64)
        throw std::runtime_error("The key " + keyFile.native() + " is damaged.");
    return key;
}

bool holdsContainers(fs::path const& folder)
{
    std::error_code error;
    fs::recursive_directory_iterator const items(folder, fs::directory_options::skip_permission_denied, error);
    return std::ranges::any_of(items,
                               [](fs::directory_entry const& item) { return item.path().extension() == ".daxel"; });
}

std::size_t countItems(fs::path const& folder)
{
    std::size_t count = 0;
    std::error_code error;
    for (fs::recursive_directory_iterator item(folder, fs::directory_options::skip_permission_denied, error), end;
         item != end; item.increment(error))
        ++count;
    return count;
}

// All devices of a person share one key. A new one would open none of the containers that are there.
std::string keyFor(Home const& home, fs::path const& outside, fs::path const& usedKey)
{
    if (fs::exists(home.keyFile))
        return readKey(home.keyFile);
    bool const isNeeded = holdsContainers(outside) || (fs::exists(home.pairs) && !fs::is_empty(home.pairs));
    if (isNeeded && !fs::exists(usedKey))
        throw std::runtime_error("The containers need the key with which they were made, and it isn't here.\n" +
                                 home.whereToBringTheKey());
    keepKey(home.keyFile, isNeeded ? readKey(usedKey) : randomKey());
    return readKey(home.keyFile);
}

// The next text with this name; empty after the last. A host of your own has a JSON library for that.
std::string takeText(std::wstring_view& json, std::wstring const& name)
{
    std::wstring const start = L'"' + name + L"\":\"";
    std::string text;
    std::size_t const at = json.find(start);
    if (at == json.npos)
        return text;
    for (json.remove_prefix(at + start.size()); json.front() != L'"'; json.remove_prefix(1)) {
        if (json.front() == L'\\')
            json.remove_prefix(1);
        char bytes[MB_LEN_MAX];
        int const length = std::wctomb(bytes, json.front());
        text += length > 0 ? std::string(bytes, length) : "?";
    }
    return text;
}

// What can't be copied fails in every cycle, but is news only in the first. Answers whether anything has failed.
bool printNotifications(daxsync_pair* pair)
{
    static std::set<std::string> failures;
    static bool isKeyExplained = false;

    std::set<std::string> const knownFailures = std::exchange(failures, {});
    wchar_t* text = nullptr;
    int const length = daxsync_get_notifications_JSON(pair, &text);
    std::wstring_view json(text, length);
    for (std::string type = takeText(json, L"type"); !type.empty(); type = takeText(json, L"type")) {
        std::string const message = takeText(json, L"message");
        bool const isFailure = type == "ERROR";
        if (isFailure)
            failures.insert(message);
        if (!knownFailures.contains(message))
            std::cout << message << std::endl;
        if (isFailure && message.ends_with(".daxel") && !std::exchange(isKeyExplained, true))
            std::cout << "The log tells why. If it's the key, the container comes from a device with another one,\n"
                         "and one of the two needs the other's.\n"
                      << Home().whereToBringTheKey() << std::endl;
    }
    freeme(text);
    daxsync_clear_notifications(pair);
    return !failures.empty();
}

struct Pair {
    fs::path inside, outside, state;
    // A copy of the key that the containers of this device have. The user's is another one once he has brought it here.
    fs::path usedKey;
    std::string key;

    using Handle = std::unique_ptr<daxsync_pair, decltype(&daxsync_delete)>;

    Handle start() const
    {
        daxsync_pair* handle = nullptr;
        daxsync_init(&handle);
        if (!handle)
            throw std::runtime_error("Out of memory");
        Handle pair(handle, daxsync_delete);
        daxsync_set_log_folder(handle, state.c_str());
        daxsync_set_state_path(handle, state.c_str());
        daxsync_set_temp_folder(handle, (state / "temp").c_str());
        daxsync_set_source_folder(handle, inside.c_str());
        daxsync_set_dest_folder(handle, outside.c_str());
        if (!fs::exists(usedKey))
            keepKey(usedKey, key);
        std::string const oldKey = readKey(usedKey);
        daxsync_set_assetkey(handle, "me", 1, oldKey.c_str(), nullptr);
        daxsync_init_state(handle);
        if (oldKey != key)
            changeKey(handle);
        return pair;
    }

    // Else the other devices could open nothing that was saved here until now.
    void changeKey(daxsync_pair* handle) const
    {
        // An unmounted disk leaves an empty folder, in which nothing fails.
        daxsync_scan_src_changes(handle);
        daxsync_scan_dest_changes(handle);
        if (!daxsync_ok(handle))
            return;
        printNotifications(handle); // they tell of other things
        int const changed = daxsync_change_assetkey(handle, "me", 1, key.c_str(), outside.c_str());
        daxsync_set_assetkey(handle, "me", 1, key.c_str(), nullptr);
        bool const hasFailed = printNotifications(handle);
        if (changed < 0 || hasFailed) {
            std::cout << "Some containers still need the old key. I give them yours when you start me again."
                      << std::endl;
            return;
        }
        fs::path const formerKey = state / ("former_key." + std::to_string(std::time(nullptr)));
        fs::rename(usedKey, formerKey);
        keepKey(usedKey, key);
        std::cout << "You have brought another key. Containers of this device that have got it, too: " << changed
                  << "\nThe old key is kept in " << formerKey.native() << std::endl;
    }
};

void keepInStep(Pair const& folders)
{
    while (!isInterrupted) {
        Pair::Handle const pair = folders.start();
        while (!isInterrupted && daxsync_ok(pair.get())) {
            daxsync_sync_cycle(pair.get());
            printNotifications(pair.get());
            if (daxsync_ok(pair.get()))
                waitSeconds(daxsync_default_sleep_tell(pair.get()));
        }
        if (isInterrupted)
            break;
        // It never answers 1 again, so a new pair has to look whether things are better.
        std::cout
            << "One of the folders or the state can't be read, or another, empty folder is in the place of one: is a "
               "disk missing?\n"
               "This log tells which: "
            << (folders.state / "syncpair.log").native()
            << "\nNothing is copied or deleted meanwhile; I look again every minute. If the folder is meant to be\n"
               "empty, stop me, forget what was there, and start me again:\nmkdir -p "
            << folders.inside << ' ' << folders.outside << "; rm " << folders.state << "/Daxel_sync_state_*"
            << std::endl; // the keys beside them may still be needed
        waitSeconds(60);
    }
}

Pair prepare(fs::path inside, fs::path outside)
{
    Home const home;
    for (fs::path* const folder : {&inside, &outside}) {
        *folder = fs::weakly_canonical(fs::absolute(*folder));
        if (!folder->has_filename()) // it was given with a slash at the end
            *folder = folder->parent_path();
    }
    if (liesIn(inside, outside) || liesIn(outside, inside))
        throw std::runtime_error("One folder holds the other, and they have to lie side by side:\n" + inside.native() +
                                 '\n' + outside.native());
    for (fs::path const& folder : {inside, outside})
        if (liesIn(folder, fs::weakly_canonical(home.folder)))
            throw std::runtime_error("The key is kept in " + home.folder.native() + ", which lies in " +
                                     folder.native() + ". Set XDG_STATE_HOME to a folder outside of it.");
    fs::create_directories(home.folder);
    fs::permissions(home.folder, fs::perms::owner_all); // the state and the log tell the names of all files
    fs::path const state = home.pairs / pairName(inside, outside), usedKey = state / "asset_key";
    // Plain files are moved out of the folder for the containers. Mixed up, the two would send them to the cloud.
    if (!fs::exists(state) && holdsContainers(inside) && !holdsContainers(outside))
        throw std::runtime_error("The folder for the plain files comes first, and this one holds containers:\n" +
                                 inside.native() + "\nIf it's the right one, move them out of it.");
    std::string const key = keyFor(home, outside, usedKey);

    // Later on, a missing folder may be an unmounted disk.
    if (!fs::exists(state)) {
        fs::create_directories(inside);
        fs::create_directories(outside);
        fs::create_directories(state);
    }
    // Two engines over the same folders would take each other's work for the user's. Held until the program ends.
    int const lock = open((state / "lock").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
    if (lock < 0 || flock(lock, LOCK_EX | LOCK_NB) != 0) {
        if (errno == EWOULDBLOCK)
            throw std::runtime_error("Another program keeps these folders in step already.");
        failAt("lock", state);
    }
    std::cout << "Plain files:     " << inside.native() << "\nContainers:      " << outside.native()
              << "\nKey, keep it:    " << home.keyFile.native() << "\nState and log:   " << state.native() << std::endl;
    // Each look spares the disk for two seconds in every 500 items.
    std::size_t const items = countItems(inside) + countItems(outside);
    std::cout << "To look through: " << items << " items, which takes about " << 2 + items / 250
              << " s; what has changed is copied after that" << std::endl;
    return {inside, outside, state, usedKey, key};
}

} // namespace

int main(int argc, char** argv)
{
    if (argc != 1 && argc != 3) {
        std::cerr << "Usage: sync_folders [INSIDE OUTSIDE]\n";
        return 2;
    }
    std::setlocale(LC_CTYPE, "C.UTF-8");
    struct sigaction once {};
    once.sa_handler = interrupt;
    once.sa_flags = SA_RESETHAND;
    sigaction(SIGINT, &once, nullptr);
    sigaction(SIGTERM, &once, nullptr);
    try {
        Pair const folders = argc == 3 ? prepare(argv[1], argv[2]) : prepare("plain", "encrypted");
        if (argc == 1 && fs::exists(folders.inside))
            std::cout << "\nPut a file into " << folders.inside.native() << " and look at the other folder.\n"
                      << std::endl;
        keepInStep(folders);
    } catch (std::exception const& error) {
        std::cerr << error.what() << '\n';
        return 1;
    }
}
