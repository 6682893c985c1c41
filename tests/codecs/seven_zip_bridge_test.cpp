/*
 * Tests the zuSevenZip functions on archives that command line tools pack from a small tree of
 * files. The fixture builds the tree and opens a handle; made() runs a tool and returns the
 * archive's bytes, which a Reading then serves through its callbacks while it collects the
 * extracted items by index. A Reading can also throw at a chosen callback. open() has to come
 * before paths() and the extractions, because they work on the list that it loads into the handle
 * and on count_.
 */
#include "helpers/command.h"
#include "helpers/stream_helpers.h"
#include "helpers/temporary_folder.h"

#include <Brimcore/codecs/seven_zip_bridge.h>

#include <gtest/gtest.h>

#include <algorithm>
#include <dlfcn.h>
#include <filesystem>
#include <map>
#include <zlib.h>

namespace {

namespace fs = std::filesystem;
using namespace std::string_literals;

constexpr unsigned int sevenZipType = 21, isoType = 23, udfType = 24;

// An archive's bytes, and what comes out of it. One of the steps may fail.
class Reading : public zuSevenZipCallbacks {
public:
    // Names the callback that is to throw. No callback passes none to failAt, so with it nothing
    // fails.
    enum class Step { none, read, password, begin, write, end };

    explicit Reading(std::string bytes) : bytes_(std::move(bytes)) {}

    std::wstring password;
    Step failing = Step::none;
    // By index in the archive. An item gets its entry as soon as setStream is called, so an empty
    // file shows up with an empty string.
    std::map<unsigned int, std::string> items;
    // In the order of the calls, not by index, and gathered over all extractions with this object.
    std::vector<int> results;

    void rewind() { position_ = 0; }

    // An empty password is answered with notThisFormat, and the test of wrong passwords expects
    // this status back from open().
    int getPassword(wchar_t* buffer, unsigned long capacity) override
    {
        failAt(Step::password);
        password.copy(buffer, capacity - 1);
        return password.empty() ? ZuSevenZipStatus::notThisFormat : ZuSevenZipStatus::ok;
    }
    int setOperationResult(int result) override
    {
        failAt(Step::end);
        results.push_back(result);
        return ZuSevenZipStatus::ok;
    }
    int setStream(unsigned int index, int) override
    {
        failAt(Step::begin);
        // A map doesn't move its elements, so the pointer survives later insertions. It doesn't
        // survive items.clear(): after that, setStream has to come before the next write.
        target_ = &items[index];
        return ZuSevenZipStatus::ok;
    }
    unsigned int getCount() override { return 0; }
    zu_read_func* getReadBuf(void** parameter) override
    {
        *parameter = this;
        // Only a lambda without captures converts to a plain function pointer, so the object
        // travels as the parameter. What was stored is a Reading*, and the cast has to name
        // exactly that type.
        return [](void* buffer, std::uint32_t size, void* self) {
            return static_cast<Reading*>(self)->read(static_cast<char*>(buffer), size);
        };
    }
    zu_seek_func* getSeekBuf(void** parameter) override
    {
        *parameter = this;
        return [](std::int64_t offset, std::uint32_t origin, std::uint64_t* position, void* self) {
            auto& reading = *static_cast<Reading*>(self);
            // Origin 0 counts from the start, 1 from the current position, and any other value
            // from the end.
            std::uint64_t const from = origin == 0 ? 0 : origin == 1 ? reading.position_ : reading.bytes_.size();
            // A negative offset wraps around in the unsigned sum and still lands right: 100 bytes,
            // origin 2 and offset -10 give 90. A place behind the end is accepted; read() then
            // returns 0.
            reading.position_ = from + offset;
            if (position)
                *position = reading.position_;
        };
    }
    zu_write_func* getWriteBuf(void** parameter) override
    {
        *parameter = this;
        return [](void const* data, std::uint32_t size, void* self) {
            auto& reading = *static_cast<Reading*>(self);
            // Fails before anything is appended, so the refused piece doesn't show up in items.
            reading.failAt(Step::write);
            reading.target_->append(static_cast<char const*>(data), size);
            return size;
        };
    }

private:
    // The exception is meant to come out of the zuSevenZip function that led to the callback,
    // where statusOf picks up its status.
    void failAt(Step step) const
    {
        if (failing == step)
            throw ZuException(ZuStatus::diskFull);
    }

    std::uint32_t read(char* buffer, std::uint32_t size)
    {
        failAt(Step::read);
        // std::string::copy throws when it starts behind the end, which a seek can bring about.
        // Here that counts as the end of the data.
        if (position_ >= bytes_.size())
            return 0;
        std::uint32_t const count = bytes_.copy(buffer, size, position_);
        position_ += count;
        return count;
    }

    std::string const bytes_;
    std::uint64_t position_ = 0;
    // Null until the first setStream; the write callback uses it unchecked.
    std::string* target_ = nullptr;
};

class SevenZipBridge : public testing::Test {
protected:
    // The tree has an empty folder, an empty file, a tiny file and two long ones. The unusual
    // modes 0750 and 0604 show whether an archive's modes are passed on or replaced by defaults.
    SevenZipBridge()
    {
        fs::create_directories(folder_ / "tree/docs/empty");
        writeFile(folder_ / "tree/docs/a.txt", numberedText(100'000));
        writeFile(folder_ / "tree/docs/b", "short");
        writeFile(folder_ / "tree/docs/none", "");
        writeFile(folder_ / "tree/run.sh", numberedText(500'000));
        fs::permissions(folder_ / "tree/run.sh", fs::perms(0750));
        fs::permissions(folder_ / "tree/docs/b", fs::perms(0604));
        EXPECT_EQ(zuSevenZipOpen(&handle_), ZuSevenZipStatus::ok);
    }
    ~SevenZipBridge() override { zuSevenZipClose(&handle_); }

    // The command writes a file of this name.
    std::string made(std::string const& name, std::string const& command)
    {
        // The command runs inside the tree and writes to "../", so the archive lands beside the
        // tree and doesn't become part of itself. A failing command is reported here, but the test
        // goes on.
        CommandResult const result = runCommand("cd " + folder_.path().native() + "/tree && " + command);
        EXPECT_EQ(result.status, 0) << result.output;
        return readFile(folder_ / name);
    }

    int open(Reading& reading, unsigned int type)
    {
        // Cleared first, so that paths() doesn't go through the items of an earlier archive when
        // loading fails without setting a count.
        count_ = 0;
        // A Reading may be opened several times, and the last attempt left its position anywhere.
        reading.rewind();
        return zuSevenZipLoadDirectory(handle_, &count_, type, &reading);
    }

    // Asks the handle for the properties of each index below count_. If two items had the same
    // path, the later index would win.
    std::map<std::string, unsigned int> paths()
    {
        std::map<std::string, unsigned int> found;
        auto const properties = std::make_unique<_zuSevenZipFileProperties>();
        for (unsigned int i = 0; i < count_; ++i) {
            EXPECT_EQ(zuSevenZipGetFileProperties(handle_, i, properties.get()), ZuSevenZipStatus::ok);
            found[fs::path(properties->path).native()] = i;
        }
        return found;
    }

    TemporaryFolder const folder_;
    void* handle_ = nullptr;
    unsigned int count_ = 0;
};

// The same archive is extracted twice, through the bridge into memory and by 7z into a folder, and
// the two results are compared item by item.
TEST_F(SevenZipBridge, ListsAndExtractsAs7zDoes)
{
    struct {
        char const* name;
        unsigned int type;
        std::string command;
        bool hasModes;
    } const cases[] = {
        {"solid.7z", sevenZipType, "7z a -mx1 -ms=on ../solid.7z .", true},
        {"image.iso", isoType, "genisoimage -quiet -R -o ../image.iso .", true},
        {"image.udf", udfType, "genisoimage -quiet -udf -o ../image.udf .", false},
    };
    // One handle loads all three archives in turn, without being closed in between.
    for (auto const& c : cases) {
        SCOPED_TRACE(c.name);
        Reading reading(made(c.name, c.command));
        ASSERT_EQ(open(reading, c.type), ZuSevenZipStatus::ok);
        EXPECT_EQ(zuSevenZipExtract(handle_, &reading), ZuSevenZipStatus::ok);
        // Folders count too: there has to be one good result for each item in the list.
        EXPECT_EQ(std::ranges::count(reading.results, ZuSevenZipItemResult::ok), count_);

        fs::path const expected = folder_ / (c.name + ".expected"s);
        // The image made with -udf also holds an ISO 9660 file system, so 7z is told which of the
        // two to read. For the others, "*" leaves the choice to 7z. Only the extraction matters
        // here; the returned bytes are dropped.
        made(c.name,
             "7z x -t" + std::string(c.type == udfType ? "udf" : "*") + " -o" + expected.native() + " ../" + c.name);
        auto const properties = std::make_unique<_zuSevenZipFileProperties>();
        unsigned int matched = 0;
        for (auto const& [path, index] : paths()) {
            SCOPED_TRACE(path);
            EXPECT_EQ(zuSevenZipGetFileProperties(handle_, index, properties.get()), ZuSevenZipStatus::ok);
            fs::path const file = expected / path;
            bool const isFolder = fs::is_directory(file);
            // Compares the whole field, so any additional flag, such as the one for encryption,
            // fails the test.
            EXPECT_EQ(properties->flags, isFolder ? properties->folder : 0);
            EXPECT_TRUE(properties->valid & ZuSevenZipField::modificationTime);
            if (!isFolder) {
                EXPECT_TRUE(reading.items[index] == readFile(file));
                EXPECT_EQ(properties->size, fs::file_size(file));
            }
            // The Unix mode is in the upper 16 bits, together with the file type. For run.sh,
            // 0x81E80000 becomes 0100750, and the mask leaves 0750.
            unsigned int const mode = properties->attributes >> 16 & 0777;
            // Where the archive yields no modes, folders are expected to have 0777 and files 0666.
            EXPECT_EQ(mode, c.hasModes ? static_cast<unsigned int>(fs::status(file).permissions())
                            : isFolder ? 0777
                                       : 0666);
            ++matched;
        }
        // The loop only proves that what is listed exists on disk. This count finds what 7z
        // extracted but the list lacks.
        EXPECT_EQ(matched, std::distance(fs::recursive_directory_iterator(expected), {}));
    }
}

TEST_F(SevenZipBridge, TakesOneItemOutOfASolidArchive)
{
    Reading reading(made("solid.7z", "7z a -mx1 -ms=on ../solid.7z ."));
    ASSERT_EQ(open(reading, sevenZipType), ZuSevenZipStatus::ok);
    for (char const* const path : {"run.sh", "docs/b"}) {
        unsigned int const index = paths().at(path);
        reading.items.clear();
        EXPECT_EQ(zuSevenZipExtractStream(handle_, index, &reading), ZuSevenZipStatus::ok);
        // In a solid archive the items share one compressed stream, so others may be announced on
        // the way to the wanted one. None of their data may be delivered.
        for (auto const& [item, data] : reading.items)
            EXPECT_TRUE(data == (item == index ? readFile(folder_ / "tree" / path) : "")) << path << ' ' << item;
    }
    // The plug-in would look behind its list.
    _zuSevenZipFileProperties properties;
    // count_ is the first index behind the list.
    for (unsigned int const index : {count_, 1'000'000u}) {
        EXPECT_EQ(zuSevenZipGetFileProperties(handle_, index, &properties), ZuSevenZipStatus::invalidArgument);
        EXPECT_EQ(zuSevenZipExtractStream(handle_, index, &reading), ZuSevenZipStatus::invalidArgument);
    }
}

// Nothing in the plug-in could catch an exception.
TEST_F(SevenZipBridge, ReportsAFailureOfTheCallerAsItsOwn)
{
    // With -mhe=on the list of files is encrypted too, so the password is already needed for
    // opening.
    Reading reading(made("locked.7z", "7z a -mx1 -mhe=on -psecret ../locked.7z ."));
    reading.password = L"secret";
    using Step = Reading::Step;
    // Opening reads and asks for the password, but extracts nothing, so the other steps can't fail
    // here.
    for (Step const step : {Step::read, Step::password}) {
        reading.failing = step;
        EXPECT_EQ(statusOf([&] { open(reading, sevenZipType); }), ZuStatus::diskFull);
        // A failed open leaves no list behind. The call is refused before it reaches a callback,
        // which would throw.
        EXPECT_EQ(zuSevenZipExtract(handle_, &reading), ZuSevenZipStatus::invalidArgument) << "nothing is open";
    }
    reading.failing = Step::none;
    ASSERT_EQ(open(reading, sevenZipType), ZuSevenZipStatus::ok);
    // The archive is loaded once for all five rounds, so each of them also shows that the handle
    // survived the failure before it.
    for (Step const step : {Step::read, Step::password, Step::begin, Step::write, Step::end}) {
        reading.failing = step;
        EXPECT_EQ(statusOf([&] { zuSevenZipExtract(handle_, &reading); }), ZuStatus::diskFull) << int(step);
    }
    reading.failing = Step::none;
    // The interrupted extractions left partial data, and the write callback would append to it.
    reading.items.clear();
    EXPECT_EQ(zuSevenZipExtract(handle_, &reading), ZuSevenZipStatus::ok);
    EXPECT_TRUE(reading.items[paths().at("run.sh")] == readFile(folder_ / "tree/run.sh"));
}

TEST_F(SevenZipBridge, TellsWrongPasswordsAndDamage)
{
    std::string archive = made("locked.7z", "7z a -mx1 -mhe=on -psecret ../locked.7z .");
    for (wchar_t const* const password : {L"", L"wrong"}) {
        Reading reading(archive);
        reading.password = password;
        EXPECT_EQ(open(reading, sevenZipType), ZuSevenZipStatus::notThisFormat);
    }
    // With open headers, a wrong password shows in the data.
    Reading reading(made("data.7z", "7z a -mx1 -psecret ../data.7z ."));
    reading.password = L"wrong";
    ASSERT_EQ(open(reading, sevenZipType), ZuSevenZipStatus::ok);
    _zuSevenZipFileProperties properties;
    zuSevenZipGetFileProperties(handle_, paths().at("run.sh"), &properties);
    // Names are readable without the password here, and the item is marked as encrypted and
    // nothing else.
    EXPECT_EQ(properties.flags, properties.encrypted);
    // The status isn't checked; the damage is looked for in the results of the items.
    zuSevenZipExtract(handle_, &reading);
    EXPECT_TRUE(std::ranges::count(reading.results, ZuSevenZipItemResult::dataError));

    // Real 7z data offered as another format is notThisFormat, while a type without a handler is
    // failed.
    EXPECT_EQ(open(reading, isoType), ZuSevenZipStatus::notThisFormat);
    EXPECT_EQ(open(reading, 3), ZuSevenZipStatus::failed) << "not one of its formats";
}

TEST_F(SevenZipBridge, NeedsThePlugIn)
{
    Dl_info anyLibrary;
    // Finds the file of the shared library that zlibVersion was loaded from. Any library would do,
    // as long as it loads and isn't the plug-in.
    ASSERT_TRUE(::dladdr(reinterpret_cast<void*>(zlibVersion), &anyLibrary));
    fs::copy_file(anyLibrary.dli_fname, folder_ / "7z.so");
    std::string const program = folder_ / "program";
    // Pretends that the program lies in the folder, next to the copied 7z.so. The string has to
    // live as long as _pgmptr points into it, and the old value is put back before an ASSERT can
    // leave the test.
    char const* const before = std::exchange(_pgmptr, program.c_str());
    void* other = nullptr;
    EXPECT_EQ(zuSevenZipOpen(&other), ZuSevenZipStatus::failed) << "a library, but without its functions";
    _pgmptr = before;
    // Even a failed open hands out a handle, on which loading reports failed and which has to be
    // closed.
    ASSERT_TRUE(other);
    Reading reading("");
    EXPECT_EQ(zuSevenZipLoadDirectory(other, &count_, sevenZipType, &reading), ZuSevenZipStatus::failed);
    zuSevenZipClose(&other);
    EXPECT_FALSE(other);
    // Closing has set the handle to null, and closing it once more has to be harmless.
    zuSevenZipClose(&other);
}

} // namespace
