// Whole archives on the disk, each task beside the tool that one would take for it otherwise.

#include "sample_data.h"

#include <Brimcore/archive/archive_context.h>
#include <Brimcore/archive/archive_factories.h>
#include <Brimcore/archive/options/archive_options.h>
#include <Brimcore/archive/options/item_options.h>
#include <Brimcore/archive/session.h>
#include <Brimcore/foundation/text_conversion.h>

#include <benchmark/benchmark.h>

#include <random>

namespace {

namespace fs = std::filesystem;

constexpr std::size_t largeSize = 128 << 20;
constexpr unsigned int smallFiles = 20'000;

class Password : public ZuCounted<ZuPasswordListener> {
public:
    void* getInterface(unsigned int id) override { return partOf<ZuPasswordListener>(this, id); }
    unsigned int onNeedPassword(ZuArchiveRootFolder*, ZuStat const&, unsigned int, unsigned int, unsigned int attempt,
                                ZuBuffer& password, ZuPtr<ZuCertificateStore>*) override
    {
        password.assign("secret", 6);
        return attempt == 0 ? given : none;
    }
};

void run(std::string const& command)
{
    if (std::system((command + " >/dev/null 2>&1").c_str()) != 0)
        throw std::runtime_error(command);
}

// Made once, removed at the end.
struct Samples {
    Samples()
    {
        fs::remove_all(folder);
        fs::create_directories(folder / "many");
        std::mt19937_64 random;
        std::string noise(1 << 20, 0);
        std::ofstream large(folder / "noise", std::ios::binary);
        std::ofstream text(folder / "text", std::ios::binary);
        for (std::size_t size = 0; size < largeSize; size += noise.size()) {
            for (std::size_t i = 0; i < noise.size(); i += 8)
                reinterpret_cast<std::uint64_t&>(noise[i]) = random();
            large.write(noise.data(), noise.size());
            text.write(sampleText().data() + size % 4'000'000, noise.size());
        }
        for (unsigned int i = 0; i < smallFiles; ++i)
            std::ofstream(folder / "many" / std::to_string(i)).write(sampleText().data() + i * 100, 1024);
        run("cd " + folder.native() +
            " && zip -qr many.zip many && 7z a -tzip -mx1 -mem=AES256 -psecret winzip.zip text && zip -q0 stored.zip "
            "noise"
            " && (zip -qr - text many | cat > piped.zip)");
    }
    ~Samples() { fs::remove_all(folder); }

    fs::path const folder = fs::temp_directory_path() / ("zip_bench_" + std::to_string(::getpid()));
};

fs::path const& samples()
{
    static Samples const made;
    return made.folder;
}

std::wstring wide(fs::path const& path)
{
    return wideFromNative(path.native());
}

struct Toolkit {
    ZuPtr<ZuSession> session = zuCreateSession(nullptr);
    ZuPtr<ZuArchiveContext> context = zuCreateArchiveContext(session);
    Toolkit() { context->setPasswordListener(makeObject<Password>()); }
};

void pack(std::string const& what, ZU_COMPRESS_METHOD method, unsigned short level, ZU_ENCRYPT_METHOD encryption)
{
    Toolkit const toolkit;
    fs::path const archive = samples() / "out.zip";
    ZuPtr<ZuItemOptions> const options = zuCreateItemOptions(ZU_ARCHIVE_ZIP);
    options->setCompressMethod(method, level, 0);
    options->setEncryptMethod(encryption, encryption == ZU_ENCRYPT_NONE ? 0 : 256, 0x4101);
    options->setOptionFlags(options->getOptionFlags() | 1);
    ZuPtr<ZuCreateArchiveFile> const writer =
        zuCreateArchiveFile(toolkit.session, toolkit.context, wide(archive).c_str(), ZU_ARCHIVE_ZIP, nullptr, nullptr);
    writer->addFile(toolkit.context, wide(samples() / what).c_str(), nullptr, nullptr, options, nullptr,
                    ZuAddFlag::recurse);
    writer->saveFile(toolkit.context, 0);
}

void unpack(fs::path const& archive, unsigned int openFlags = 0)
{
    Toolkit const toolkit;
    ZuPtr<ZuArchiveOptions> const options = zuCreateArchiveOptions(ZU_ARCHIVE_ZIP);
    options->setFlags(openFlags);
    ZuPtr<ZuExtractArchiveFile> const reader =
        zuOpenArchiveFile(toolkit.session, toolkit.context, wide(archive).c_str(), ZU_ARCHIVE_ZIP, options);
    reader->extractFilePattern(toolkit.context, L"*", wide(samples() / "out").c_str(), nullptr, nullptr, nullptr,
                               ZuExtractFileFlag::keepPaths | ZuExtractFileFlag::recurse);
}

// All entries go on as they are.
void copy(fs::path const& archive)
{
    Toolkit const toolkit;
    ZuPtr<ZuExtractArchiveFile> const reader =
        zuOpenArchiveFile(toolkit.session, toolkit.context, wide(archive).c_str(), ZU_ARCHIVE_ZIP, nullptr);
    ZuPtr<ZuCreateArchiveFile> const writer = zuCreateArchiveFile(
        toolkit.session, toolkit.context, wide(samples() / "out.zip").c_str(), ZU_ARCHIVE_ZIP, nullptr, nullptr);
    ZuPtr<ZuIterator> const items = reader->itemIterator(ZuItemFlag::any, false, ZU_SORT_NONE, 0);
    while (ZuArchiveItem* const item = items->next())
        writer->addExistingItem(toolkit.context, reader, item, nullptr, nullptr, nullptr);
    writer->saveFile(toolkit.context, 0);
}

// Each run begins without the files of the one before.
template <class Task>
void measure(benchmark::State& state, std::size_t bytes, Task task)
{
    samples();
    for (auto _ : state) {
        state.PauseTiming();
        fs::remove_all(samples() / "out");
        fs::remove(samples() / "out.zip");
        state.ResumeTiming();
        task();
    }
    state.SetBytesProcessed(state.iterations() * bytes);
}

void command(benchmark::State& state, std::size_t bytes, std::string const& text)
{
    measure(state, bytes, [&] { run("cd " + samples().native() + " && " + text); });
}

#define MEASURE(name, size, ...)                                                                                       \
    void name(benchmark::State& state)                                                                                 \
    {                                                                                                                  \
        measure(state, size, [] { __VA_ARGS__; });                                                                     \
    }                                                                                                                  \
    BENCHMARK(name)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(2)
#define COMPARE(name, size, text)                                                                                      \
    void name(benchmark::State& state)                                                                                 \
    {                                                                                                                  \
        command(state, size, text);                                                                                    \
    }                                                                                                                  \
    BENCHMARK(name)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(2)

MEASURE(encryptStored, largeSize, pack("noise", ZU_METHOD_STORE, 0, ZU_ENCRYPT_AES_256));
COMPARE(encryptStored_openssl, largeSize, "openssl enc -aes-256-cbc -pbkdf2 -k secret -in noise -out out.zip");
COMPARE(encryptStored_cp, largeSize, "cp noise out.zip");
MEASURE(encryptDeflated, largeSize, pack("text", ZU_METHOD_DEFLATE, 9, ZU_ENCRYPT_AES_256));
COMPARE(encryptDeflated_zip, largeSize, "zip -q9 out.zip text");
MEASURE(incompressible, largeSize, pack("noise", ZU_METHOD_DEFLATE, 9, ZU_ENCRYPT_NONE));
COMPARE(incompressible_zip, largeSize, "zip -q9 out.zip noise");
MEASURE(manyFiles, smallFiles * 1024, pack("many", ZU_METHOD_DEFLATE, 0, ZU_ENCRYPT_NONE));
COMPARE(manyFiles_zip, smallFiles * 1024, "zip -qr out.zip many");
MEASURE(extractManyFiles, smallFiles * 1024, unpack(samples() / "many.zip"));
COMPARE(extractManyFiles_unzip, smallFiles * 1024, "unzip -q many.zip -d out");
MEASURE(openManyEntries, 0, {
    Toolkit const toolkit;
    zuOpenArchiveFile(toolkit.session, toolkit.context, wide(samples() / "many.zip").c_str(), ZU_ARCHIVE_ZIP, nullptr);
});
COMPARE(openManyEntries_unzip, 0, "unzip -l many.zip");
MEASURE(copyEntry, largeSize, copy(samples() / "stored.zip"));
COMPARE(copyEntry_cp, largeSize, "cp stored.zip out.zip");
MEASURE(frontToBack, largeSize + smallFiles * 1024, unpack(samples() / "piped.zip", ZuArchiveOption::sequential));
COMPARE(frontToBack_bsdtar, largeSize + smallFiles * 1024, "mkdir out && cat piped.zip | bsdtar -xf - -C out");
MEASURE(decryptWinZip, largeSize, unpack(samples() / "winzip.zip"));
COMPARE(decryptWinZip_7z, largeSize, "7z x -psecret -oout winzip.zip");

} // namespace
