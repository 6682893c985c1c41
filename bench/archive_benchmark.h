// Tasks on archives, each beside the tool that one would take for it otherwise. Every run is a process of its own, as
// the tool's is: "user+sys" counts all its threads in seconds, "peak" is the most memory that it held.

#pragma once

#include "sample_data.h"

#include <Brimcore/archive/archive_context.h>
#include <Brimcore/archive/archive_factories.h>
#include <Brimcore/archive/options/archive_options.h>
#include <Brimcore/archive/options/item_options.h>
#include <Brimcore/archive/session.h>

#include <benchmark/benchmark.h>

#include <algorithm>
#include <cstdlib>
#include <functional>
#include <stdexcept>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

// Each benchmark fills the folder in which all its tasks run.
void makeSamples();

// The braces make the redirection cover a whole list such as "a && b", not just its last command,
// while a command's own "> out" still reaches its file. A non-zero status becomes an exception
// that carries the command.
inline void run(std::string const& command)
{
    if (std::system(("{ " + command + "; } >/dev/null 2>&1").c_str()) != 0)
        throw std::runtime_error(command);
}

// 100,000 small files below the folder "many".
inline void makeManyFiles()
{
    // A folder takes 1,000 files: number 2345 lands in many/2 and holds 1,000 bytes of the sample
    // from offset 23,450. The last file reads up to byte 1,000,990, so the sample must be at least
    // that long.
    for (unsigned int i = 0; i < 100'000; ++i) {
        std::string const folder = "many/" + std::to_string(i / 1000);
        if (i % 1000 == 0)
            std::filesystem::create_directories(folder);
        std::ofstream(folder + '/' + std::to_string(i)).write(sampleText().data() + i * 10, 1000);
    }
}

// An exception ends the process with its message.
inline bool succeedsApart(std::function<void()> const& task, rusage& used)
{
    ::pid_t const process = ::fork();
    // The child leaves by _exit because a normal exit would run the destructors of statics, among
    // them measure's SampleFolder, and delete the samples under the parent.
    if (process == 0) {
        task();
        ::_exit(0);
    }
    int status = 0;
    // wait4 fills "used" with the usage of the child and of the descendants that it has waited
    // for, so a tool started through the shell counts too. A failed fork, a non-zero exit and a
    // signal all give false.
    return process > 0 && ::wait4(process, &status, 0, &used) == process && status == 0;
}

class SampleFolder {
public:
    // The process itself moves into the folder, and forked children inherit that, so samples,
    // commands and tasks can all use relative paths.
    SampleFolder()
    {
        std::filesystem::create_directory(path_);
        std::filesystem::current_path(path_);
        // Apart too, because each task's process begins with the memory of this one.
        rusage ignored;
        isComplete = succeedsApart(makeSamples, ignored);
    }
    ~SampleFolder()
    {
        // Services that a tool has started there clear up at the same time.
        std::error_code failure;
        // remove_all reports a missing entry when something else deletes it during the walk, so
        // the walk starts again. Any other outcome, success or failure, ends the loop.
        do
            std::filesystem::remove_all(path_, failure);
        while (failure == std::errc::no_such_file_or_directory);
    }

    // False when makeSamples failed. measure then skips the benchmark rather than time it on
    // half-made samples.
    bool isComplete;

private:
    std::filesystem::path const path_ =
        std::filesystem::temp_directory_path() / ("archive_bench_" + std::to_string(::getpid()));
};

// A task writes into "out", "out.zip" or "out.tar", which are gone before the next run.
inline void measure(benchmark::State& state, std::function<void()> const& task)
{
    // Built when the first benchmark runs, shared by the later ones and removed when the program
    // ends.
    static SampleFolder const samples;
    double seconds = 0;
    long peak = 0;
    for (auto _ : state) {
        // Clearing up stays out of the measured time. "out" may be a file or a folder: remove_all
        // takes both, and a missing name is no error.
        state.PauseTiming();
        std::filesystem::remove_all("out");
        std::filesystem::remove("out.zip");
        std::filesystem::remove("out.tar");
        state.ResumeTiming();
        rusage used;
        if (!samples.isComplete || !succeedsApart(task, used)) {
            state.SkipWithError("failed");
            break;
        }
        // User and system time are added up over all runs: 1 s and 500,000 µs add 1.5.
        for (timeval const& time : {used.ru_utime, used.ru_stime})
            seconds += time.tv_sec + time.tv_usec / 1e6;
        // Linux gives ru_maxrss in units of 1024 bytes, hence the factor below. The largest run
        // counts here, not the sum.
        peak = std::max(peak, used.ru_maxrss);
    }
    using benchmark::Counter;
    state.counters["user+sys"] = Counter(seconds, Counter::kAvgIterations);
    state.counters["peak"] = Counter(peak * 1024.0, Counter::kDefaults, Counter::kIs1024);
}

// The lambda captures nothing, so a task can name only globals and constants. Real time is
// reported because the work happens in a child, whose processor time is not that of the
// benchmark's own process.
#define MEASURE(name, ...)                                                                                             \
    void name(benchmark::State& state)                                                                                 \
    {                                                                                                                  \
        measure(state, [] { __VA_ARGS__; });                                                                           \
    }                                                                                                                  \
    BENCHMARK(name)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(2)
#define COMPARE(name, command) MEASURE(name, run(command))

// Answers the first request with the password of the samples and refuses every later attempt, so a
// wrong password ends in a failure and not in endless asking.
class SecretPassword : public ZuCounted<ZuPasswordListener> {
public:
    void* getInterface(unsigned int id) override { return partOf<ZuPasswordListener>(this, id); }
    unsigned int onNeedPassword(ZuArchiveRootFolder*, ZuStat const&, unsigned int, unsigned int, unsigned int attempt,
                                ZuBuffer& password, ZuPtr<ZuCertificateStore>*) override
    {
        password.assign("secret", 6);
        return attempt == 0 ? given : none;
    }
};

// The session stands before the context because members are initialized in this order and the
// context is made from it. Tasks build their own Toolkit, so its setup is part of what is
// measured.
struct Toolkit {
    ZuPtr<ZuSession> session = zuCreateSession(nullptr);
    ZuPtr<ZuArchiveContext> context = zuCreateArchiveContext(session);
    Toolkit() { context->setPasswordListener(makeObject<SecretPassword>()); }

    ZuPtr<ZuExtractArchiveFile> open(wchar_t const* archive, unsigned int flags = 0,
                                     ZU_ARCHIVE_TYPE type = ZU_ARCHIVE_ZIP) const
    {
        ZuPtr<ZuArchiveOptions> const options = zuCreateArchiveOptions(ZU_ARCHIVE_ZIP);
        options->setFlags(flags);
        return zuOpenArchiveFile(session, context, archive, type, options);
    }
    ZuPtr<ZuCreateArchiveFile> create(wchar_t const* archive, ZU_ARCHIVE_TYPE type = ZU_ARCHIVE_ZIP) const
    {
        return zuCreateArchiveFile(session, context, archive, type, nullptr, nullptr);
    }
};

// A file or a whole folder into out.zip.
inline void pack(wchar_t const* source, ZU_COMPRESS_METHOD method, unsigned short level = 0,
                 ZU_ENCRYPT_METHOD encryption = ZU_ENCRYPT_NONE)
{
    Toolkit const toolkit;
    ZuPtr<ZuItemOptions> const options = zuCreateItemOptions(ZU_ARCHIVE_ZIP);
    options->setCompressMethod(method, level, 0);
    options->setEncryptMethod(encryption, encryption == ZU_ENCRYPT_NONE ? 0 : 256, 0x4101);
    // Adds to the flags that the new options already have instead of replacing them.
    options->setOptionFlags(options->getOptionFlags() | ZuItemOption::storeFolders);
    ZuPtr<ZuCreateArchiveFile> const writer = toolkit.create(L"out.zip");
    writer->addFile(toolkit.context, source, nullptr, nullptr, options, nullptr, ZuAddFlag::recurse);
    writer->saveFile(toolkit.context, 0);
}

inline void unpack(wchar_t const* archive, unsigned int openFlags = 0, ZU_ARCHIVE_TYPE type = ZU_ARCHIVE_ZIP)
{
    Toolkit const toolkit;
    // Everything in the archive goes below "out" with its paths kept, where measure removes it
    // before the next run.
    toolkit.open(archive, openFlags, type)
        ->extractFilePattern(toolkit.context, L"*", L"out", nullptr, nullptr, nullptr,
                             ZuExtractFileFlag::keepPaths | ZuExtractFileFlag::recurse);
}
