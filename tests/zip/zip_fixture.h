// A session with a password, and short ways to make archives and look into them.

#pragma once

#include "archive/archive_context.h"
#include "helpers/command.h"
#include "helpers/temporary_folder.h"

#include <Brimcore/archive/archive_context.h>
#include <Brimcore/archive/archive_factories.h>
#include <Brimcore/archive/options/archive_options.h>
#include <Brimcore/archive/options/item_options.h>
#include <Brimcore/archive/session.h>
#include <Brimcore/archive/split_archive_listener.h>
#include <Brimcore/crypto/certificate_store.h>
#include <Brimcore/foundation/file_system.h>
#include <Brimcore/foundation/text_conversion.h>

#include <gtest/gtest.h>

#include <algorithm>

#include <map>
#include <mutex>
#include <random>

// Answers each request with the next password, and refuses when there is none left. Any thread may ask.
class PasswordAnswers : public ZuCounted<ZuPasswordListener> {
public:
    explicit PasswordAnswers(std::vector<std::string> passwords) : passwords_(std::move(passwords)) {}

    // The comparison lets a test hold the recorded requests against an expected list.
    struct Request {
        unsigned int reason, wanted, attempt;
        bool operator==(Request const&) const = default;
    };
    // In order of arrival, refused requests included. Other threads may append during an
    // operation, so read it only once that has ended.
    std::vector<Request> requests;
    // For whom to encrypt, besides.
    ZuPtr<ZuCertificateStore> recipients;

    void* getInterface(unsigned int id) override { return partOf<ZuPasswordListener>(this, id); }
    // The attempt is the index into the passwords, and nothing is used up. With two passwords,
    // attempts 0 and 1 are answered and attempt 2 is refused, and a later item that starts at 0
    // again gets the first one again.
    unsigned int onNeedPassword(ZuArchiveRootFolder*, ZuStat const&, unsigned int reason, unsigned int wanted,
                                unsigned int attempt, ZuBuffer& password, ZuPtr<ZuCertificateStore>* store) override
    {
        // The recipients are handed over even if no password is left. This happens outside the
        // lock, so they have to be set before the work starts.
        if (store)
            *store = recipients;
        std::lock_guard const lock(mutex_);
        requests.push_back({reason, wanted, attempt});
        if (attempt >= passwords_.size())
            return none;
        password.assign(passwords_[attempt].data(), passwords_[attempt].size());
        return given;
    }

private:
    std::vector<std::string> passwords_;
    std::mutex mutex_;
};

// Notes which items could not be extracted, and why.
class ExtractionLog : public ZuCounted<ZuProgressListener> {
public:
    // Keyed by full name in the native encoding, so that readAll can look up the relative paths it
    // finds on disk. A second failure under the same name replaces the first.
    std::map<std::string, unsigned int> failures;

    void* getInterface(unsigned int) override { return nullptr; }
    unsigned int progressBegin(ZuArchiveRootFolder*, ZuArchiveItem*, ZU_PROGRESS, wchar_t const*,
                               unsigned long long) override
    {
        return 0;
    }
    unsigned int progress(ZuArchiveRootFolder*, ZuArchiveItem*, ZU_PROGRESS, wchar_t const*, unsigned long long,
                          unsigned long long) override
    {
        return 0;
    }
    unsigned int progressEnd(ZuArchiveRootFolder*, ZuArchiveItem* item, ZU_PROGRESS kind, wchar_t const*,
                             unsigned int result) override
    {
        // Other kinds of progress end here too, and may come without an item; only a failed
        // extraction of a single item is noted.
        if (kind == ZU_PROGRESS_EXTRACT_ITEM && result != 0 && item) {
            ZuString name;
            item->getFullName(name, nullptr, true);
            failures[nativeFromWide(name.view())] = result;
        }
        return 0;
    }
};

// Names the folder where the segments lie, once.
class SegmentFinder : public ZuCounted<ZuSplitArchiveListener> {
public:
    // Without a folder the first request is refused already.
    explicit SegmentFinder(std::filesystem::path folder = {}) : folder_(std::move(folder)) {}

    std::vector<unsigned int> requests;

    void* getInterface(unsigned int) override { return nullptr; }
    unsigned int onNeedSegment(unsigned int segment, unsigned int, wchar_t const*, ZuString& folder) override
    {
        // Noted before the decision, so refused requests are counted as well.
        requests.push_back(segment);
        if (folder_.empty())
            return 1;
        // The exchange leaves folder_ empty, so a second request ends in the refusal above.
        folder = ZuString(std::wstring_view(wideFromNative(std::exchange(folder_, {}).native())));
        return 0;
    }
    unsigned int onMediaProblem(unsigned int) override { return 1; }
    unsigned int onMediaInUse(wchar_t const*, bool&) override { return 1; }

private:
    std::filesystem::path folder_;
};

// Holds what the tests share: one session, one temporary folder and one archive path in it. The
// helpers replace answers and log as they go, so both describe the latest context and the latest
// readAll, not earlier ones.
class ZipTest : public testing::Test {
protected:
    static constexpr char const* password = "correct horse";

    // The listener is kept in answers, where a test can look up the requests afterwards. A finder
    // has to be set before this call, as the context receives whatever is there at that moment.
    ZuPtr<ZuArchiveContext> newContext(std::vector<std::string> passwords = {password})
    {
        ZuPtr<ZuArchiveContext> const context = zuCreateArchiveContext(session);
        answers = makeObject<PasswordAnswers>(std::move(passwords));
        context->setPasswordListener(answers);
        context->setSplitListener(finder);
        return context;
    }

    static ZuPtr<ZuItemOptions> itemOptions(ZU_COMPRESS_METHOD method = ZU_METHOD_DEFLATE,
                                            ZU_ENCRYPT_METHOD encryption = ZU_ENCRYPT_NONE, unsigned int flags = 1)
    {
        ZuPtr<ZuItemOptions> const options = zuCreateItemOptions(ZU_ARCHIVE_ZIP);
        options->setCompressMethod(method, 0, 0);
        // Only AES-256 gets an explicit key length; the other methods are given 0.
        options->setEncryptMethod(encryption, encryption == ZU_ENCRYPT_AES_256 ? 256 : 0, flags);
        return options;
    }

    static ZuStat fileStat(std::wstring const& name, std::size_t size)
    {
        ZuStat stat(name.c_str(), ZuStatField::name);
        // 0100644 is the Unix mode of a regular file, again in the upper 16 bits.
        stat.setAttributes(0100644u << 16);
        // A fixed date keeps the archives comparable. Its seconds are even because the classic ZIP
        // time counts in steps of two.
        stat.setModifyDate(ZuDate(2024, 2, 29, 12, 30, 58));
        stat.setSize(size);
        return stat;
    }

    std::wstring wide(std::filesystem::path const& path) const { return wideFromNative(path.native()); }

    // Always writes to the one archive path; nothing is complete before saveFile, and abort gives
    // the archive up.
    ZuPtr<ZuCreateArchiveFile> newArchive(ZuArchiveContext* context, ZuArchiveOptions* options = nullptr)
    {
        return zuCreateArchiveFile(session, context, wide(archive).c_str(), ZU_ARCHIVE_ZIP, nullptr, options);
    }

    // The content is taken by value because the memory stream wants a pointer to bytes that may be
    // changed.
    static void add(ZuArchiveContext* context, ZuCreateArchive* writer, std::wstring const& name, std::string content,
                    ZuItemOptions* options)
    {
        ZuStat stat = fileStat(name, content.size());
        char nothing = 0;
        auto* const data = reinterpret_cast<unsigned char*>(content.empty() ? &nothing : content.data());
        ZuPtr<ZuStream> const source = zuCreateMemoryStream(data, std::max<std::size_t>(content.size(), 1));
        if (content.empty())
            source->seek(1, ZU_SEEK_BEGIN);
        // Empty content is added without a stream; its size of 0 is already in the stat.
        writer->addItem(context, stat, nullptr, content.empty() ? nullptr : &*source, options);
    }

    // All files of the archive that came out without a complaint; log has the others.
    std::map<std::string, std::string> readAll(ZuArchiveContext* context, ZU_ARCHIVE_TYPE type = ZU_ARCHIVE_ZIP)
    {
        std::map<std::string, std::string> found;
        ZuPtr<ZuExtractArchiveFile> const reader =
            zuOpenArchiveFile(session, context, wide(archive).c_str(), type, nullptr);
        // Each run gets a new log, registered before the extraction starts. Failures of an earlier
        // run thus can't hide files of this one.
        log = makeObject<ExtractionLog>();
        context->addProgressListener(log);
        // The folder vanishes on return, so the contents are read into memory first.
        TemporaryFolder const target;
        std::wstring const folder = wide(target.path());
        reader->extractFilePattern(context, L"*", folder.c_str(), nullptr, nullptr, nullptr,
                                   ZuExtractFileFlag::keepPaths | ZuExtractFileFlag::recurse);
        // An archive may hold folders whose permissions shut out even their owner; these are
        // passed over instead of ending the walk with an exception.
        for (auto const& entry : std::filesystem::recursive_directory_iterator(
                 target.path(), std::filesystem::directory_options::skip_permission_denied)) {
            std::string const name = entry.path().lexically_relative(target.path()).native();
            // A failed entry may have left part of its content on disk, so its name is checked
            // against the log before the file counts as found.
            if (entry.is_regular_file() && !log->failures.contains(name))
                found[name] = readFile(entry.path());
        }
        return found;
    }

    using Files = std::map<std::string, std::string>;

    // Items are added in the order of their names, since the map is sorted. The context is a new
    // one, which also replaces answers.
    void write(ZuArchiveOptions* options, Files const& content, ZuItemOptions* itemOptions)
    {
        ZuPtr<ZuArchiveContext> const context = newContext();
        ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context, options);
        for (auto const& [name, data] : content)
            add(context, writer, wideFromNative(name), data, itemOptions);
        ASSERT_TRUE(writer->saveFile(context, 0));
    }

    // What is missing, changed or too much, by name; the contents are too long to be shown.
    std::string difference(Files const& found, Files const& expected) const
    {
        // An empty text means that both sides agree. The log must come from the readAll that gave
        // found, so that has to run first; passing its result directly as the argument ensures
        // this. An expected file that failed appears twice, as failed and as missing.
        std::string text;
        for (auto const& [name, status] : log->failures)
            text += "failed: " + name + ", " + std::to_string(status) + '\n';
        for (auto const& [name, content] : expected) {
            auto const file = found.find(name);
            if (file == found.end())
                text += "missing: " + name + '\n';
            else if (file->second != content)
                text += "changed: " + name + ", " + std::to_string(file->second.size()) + " bytes\n";
        }
        for (auto const& [name, content] : found) {
            if (!expected.contains(name))
                text += "unexpected: " + name + '\n';
        }
        return text;
    }

    static std::string compressible(std::size_t size)
    {
        std::string text;
        for (unsigned int i = 0; text.size() < size; ++i)
            text += "line " + std::to_string(i) + '\n';
        text.resize(size);
        return text;
    }
    static std::string incompressible(std::size_t size)
    {
        // The size is the seed, so equal sizes give equal bytes in each run. Two entries of one
        // size would therefore have the same content.
        std::mt19937 random(size);
        std::string bytes(size, 0);
        std::ranges::generate(bytes, [&] { return static_cast<char>(random()); });
        return bytes;
    }

    // Declared first and so destroyed last, after the listeners below.
    ZuPtr<ZuSession> session = zuCreateSession(nullptr);
    ZuPtr<PasswordAnswers> answers;
    // Asked for volumes that aren't in their place.
    ZuPtr<SegmentFinder> finder;
    ZuPtr<ExtractionLog> log;
    TemporaryFolder folder;
    // Built from folder, which therefore has to be declared before it. No file exists here until a
    // writer or a script makes one.
    std::filesystem::path archive = folder / "test.zip";
};
