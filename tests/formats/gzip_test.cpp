/*
 * Checks GZIP files in both directions: what gzip and pigz write is opened here, and what is
 * written here is tested with them. The fixture's run() makes files in a temporary folder,
 * extract() reads them back as a map of names to contents, and difference() compares that map with
 * the expected one. Damaged input is built by cutting or flipping bytes at known offsets of a
 * member. The remaining tests cover single items, links, failures, pipes, editing and cancelling.
 */
#include "formats/gzip/gzip_archive_item.h"
#include "formats/gzip/gzip_content_stream.h"
#include "formats/packed_files.h"
#include "helpers/cancelling_listener.h"
#include "helpers/test_stream.h"

#include <thread>

namespace {

using namespace std::string_literals;

class GZipFiles : public PackedFiles {};

// A header of its own for each optional field, and the member of an empty file behind it.
std::string member(char flags, std::string const& fields)
{
    // Three bytes of mark and method, the flags, and six bytes with time 1, no extra flags and
    // system 3 make the fixed header of 10 bytes. Behind the fields come two bytes of empty
    // deflate data and eight zero bytes, the checksum and size of nothing. The suffix s is needed
    // because a plain literal would end at its first zero byte.
    return "\x1F\x8B\x08"s + flags + "\1\0\0\0\0\3"s + fields + "\3\0\0\0\0\0\0\0\0\0"s;
}

} // namespace

TEST_F(GZipFiles, OfOtherToolsOpen)
{
    // With several members the first one gives the name and the contents are joined. Input from a
    // pipe or redirection has no name in its header, so the name comes from packed.gz. Zeros or
    // other text behind the last member are passed over without a failure.
    struct {
        char const* command;
        std::string name, content;
    } const cases[] = {
        {"gzip -c text", "text", text},
        {"gzip -9c noise", "noise", noise},
        {"gzip -c empty", "empty", ""},
        {"gzip -c < text", "packed", text},
        {"pigz -p4 -i -b32 -C 'a comment' -c text", "text", text},
        {"{ gzip -c text; gzip -c empty; pigz -c noise; }", "text", text + noise},
        // A small first member: the size at the end of the file could be that of all.
        {"{ gzip -c empty; gzip -c text; gzip -1c text; }", "empty", text + text},
        {"{ gzip -c text; head -c 1000 /dev/zero; }", "text", text},
        {"{ gzip -c text; echo behind the end; }", "text", text},
    };
    for (auto const& [command, name, content] : cases) {
        SCOPED_TRACE(command);
        run(command + " > packed.gz"s);
        // Once with the type detected, and below with the type given and the file read front to
        // back, where the end can't be looked at first.
        EXPECT_EQ(difference(extract("packed.gz"), {{name, content}}), "");
        constexpr unsigned int frontToBack = ZuArchiveOption::sequential;
        EXPECT_EQ(difference(extract("packed.gz", ZU_ARCHIVE_GZIP, frontToBack), {{name, content}}), "");
    }
}

TEST_F(GZipFiles, AreNamedByTheirHeadersOrAfterThemselves)
{
    // The header bits of the GZIP format. Their fields follow in the order extra, name, comment,
    // check, whatever the order of the bits, so the second case has two bytes of length with "ab",
    // then "a", then the comment and two bytes for the check.
    constexpr char check = 0x02, extra = 0x04, name = 0x08, comment = 0x10;
    // A stored name loses its folders, and an empty one or ".." counts as none. Then the name of
    // the file is used without its ending: .TGZ becomes .tar, .gzip goes away, an unknown ending
    // gets .out behind it, and a bare .gz leaves "data". A null expectation stands for the name of
    // 3000 letters, which is cut to 1024.
    struct {
        char const* file;
        std::string header;
        wchar_t const* expected;
    } const cases[] = {
        {"x.gz", member(name, "report.txt\0"s), L"report.txt"},
        {"x.gz", member(check | extra | name | comment, "\2\0ab"s + "a\0"s + "a comment\0"s + "cc"s), L"a"},
        {"x.gz", member(name, std::string(3000, 'n') + '\0'), nullptr},
        {"x.gz", member(name, "../../etc/\0"s), L"etc"},
        {"x.gz", member(name, "\0"s), L"x"},
        {"x.gz", member(name, ".."s + '\0'), L"x"},
        {"backup.TGZ", member(0, ""), L"backup.tar"},
        {"a.gzip", member(0, ""), L"a"},
        {"a.z", member(0, ""), L"a.z.out"},
        {"README", member(0, ""), L"README.out"},
        {".gz", member(0, ""), L"data"},
    };
    for (auto const& [file, header, expected] : cases) {
        writeFile(folder / file, header);
        ZuPtr<ZuExtractArchiveFile> const reader = open(file, ZU_ARCHIVE_GZIP);
        ASSERT_EQ(reader->itemCount(ZuItemFlag::file, true), 1U) << file;
        ZuPtr<ZuIterator> const items = reader->itemIterator(ZuItemFlag::file, true, ZU_SORT_NONE, 0);
        ZuArchiveItem* const item = items->next();
        EXPECT_EQ(std::wstring(item->getName()), expected ? expected : std::wstring(1024, L'n'));
        // The time that member() puts into the header, one second after the start of Unix time.
        EXPECT_EQ(item->getDate(ZU_DATE_MODIFY), ZuDate(1));
        EXPECT_TRUE(item->getUsageMask() & ZuStatField::size);
        // No disk takes so long a name.
        EXPECT_EQ(extract(file, ZU_ARCHIVE_GZIP).size(), expected ? 1U : 0U) << file;
    }
}

// What is cut or changed anywhere must never pass for the whole.
TEST_F(GZipFiles, ThatAreDamagedAreNotExtracted)
{
    // Option -n leaves out name and time, so both headers have exactly 10 bytes and the offsets
    // below hit what they are meant to.
    run("gzip -nc text > first && gzip -nc noise > second");
    std::string const first = readFile(folder / "first"), second = readFile(folder / "second");
    // Flips the lowest bit of one byte in a fresh copy of both members.
    auto const changed = [&](std::size_t position) {
        std::string data = first + second;
        data[position] ^= 1;
        return data;
    };
    std::size_t const end = first.size();
    // The trailer of a member is its last 8 bytes, four of checksum and four of size. So end - 6
    // leaves half a checksum, and end - 4 a whole one without the size. A lone first byte of the
    // next mark is a cut member, not foreign text to pass over. Noise doesn't compress, so a bit
    // changed 1000 bytes into the second member still unpacks, and the checksum has to tell.
    struct {
        char const* what;
        std::string data;
    } const cases[] = {
        {"cut in the data", first.substr(0, end / 2)},
        {"without a trailer", first.substr(0, end - 8)},
        {"cut in the trailer", first.substr(0, end - 6)},
        {"cut behind the checksum", first.substr(0, end - 4)},
        {"cut in the next mark", first + second.substr(0, 1)},
        {"cut in the next header", first + second.substr(0, 7)},
        {"cut in the next data", first + second.substr(0, 5000)},
        {"another method", first + "\x1F\x8B\x09" + second.substr(3)},
        {"checksum", changed(end - 8)},
        {"last checksum", changed(end + second.size() - 8)},
        {"stored data", changed(end + 1000)},
    };
    for (auto const& [what, data] : cases) {
        writeFile(folder / "packed.gz", data);
        for (unsigned int const flags : {0U, ZuArchiveOption::sequential}) {
            EXPECT_TRUE(extract("packed.gz", ZU_ARCHIVE_GZIP, flags).empty()) << what;
            // One item, one failure: the archive still opens, and the damage shows when the item
            // is extracted.
            EXPECT_EQ(log->failures.size(), 1U) << what;
        }
        // As the wrapper of another archive, the data themselves have to tell it at their end.
        std::string copy = data;
        ZuPtr<ZuStream> const file = streamOver(copy);
        // The header has to be read off before the content stream is laid over the rest. It is
        // whole in all these cases, so this step may not fail.
        ASSERT_EQ(GZipArchiveItem::create()->readHeader(file, 0, false), 0U);
        ZuPtr<ZuStream> const content = GZipContentStream::create(file, GZipContentStream::Damage::thrown);
        // Copying without a target still reads to the end, where checksum and size are compared.
        EXPECT_NE(statusOf([&] { zuStreamCopyTo(content, nullptr, zuCopyAll); }), 0U) << what;
    }
    // Here the first header itself is wrong: its mark, its method, or its length of 9 instead of
    // 10 bytes. No item can be made of it, so opening already fails.
    for (std::string const& data :
         {"\x1F\x8C"s + first.substr(2), "\x1F\x8B\x09"s + first.substr(3), first.substr(0, 9)}) {
        writeFile(folder / "packed.gz", data);
        EXPECT_EQ(statusOf([&] { open("packed.gz", ZU_ARCHIVE_GZIP); }), GZipStatus::damagedHeader);
    }
}

TEST_F(GZipFiles, WrittenHereOpenElsewhere)
{
    for (unsigned short const level : {1, 5, 9}) {
        for (std::string const* const content : {&text, &noise}) {
            ZuPtr<ZuCreateArchiveFile> const writer = create("out.gz", ZU_ARCHIVE_GZIP);
            add(newContext(), writer, L"folder/näme", *content, optionsWith(level));
            ZuPtr<ZuExtractArchiveFile> const reader = writer->saveFile(nullptr, 0);
            ASSERT_TRUE(reader);
            ZuArchiveItem* const item = reader->getItem(0, ZuItemFlag::file);
            EXPECT_EQ(item->getSize(), content->size());
            EXPECT_EQ(reader->extractToStream(newContext(), item, nullptr, ZuExtractFlag::verify), 0U);
            // The data and their 8 bytes of trailer have to end the file. A wrong offset or packed
            // size would show here.
            EXPECT_EQ(std::filesystem::file_size(folder / "out.gz"),
                      item->getStreamOffset(0) + item->getCompressSize() + 8);
            run("gzip -t out.gz && gzip -dc out.gz > out && pigz -t out.gz");
            EXPECT_TRUE(readFile(folder / "out") == *content);
            // The time is printed in the local zone, so the zone is fixed for the comparison.
            EXPECT_NE(run("TZ=UTC gzip -Nlv out.gz").find("Feb 29 12:30"), std::string::npos);
            EXPECT_NE(run("gzip -Nl out.gz").find("näme"), std::string::npos);
            EXPECT_EQ(difference(extract("out.gz"), {{"näme", *content}}), "");
        }
    }
    // The file itself gets the date of its item: 1709209858 is 29 February 2024, 12:30:58 UTC, the
    // same date that gzip lists above.
    EXPECT_EQ(std::filesystem::last_write_time(folder / "out.gz"),
              std::chrono::file_clock::from_sys(std::chrono::sys_seconds(std::chrono::seconds(1709209858))));
}

TEST_F(GZipFiles, TakeOneItem)
{
    ZuPtr<ZuCreateArchiveFile> const writer = create("out.gz", ZU_ARCHIVE_GZIP);
    // Saving without an item fails, but leaves the writer ready for the items below.
    EXPECT_EQ(statusOf([&] { writer->save(nullptr); }), ZuStatus::emptyArchive);
    ZuStat stat = fileStat(L"taken back", 5);
    ZuPtr<ZuStream> out;
    writer->addItemBegin(nullptr, stat, nullptr, out, nullptr);
    out->write(noise.data(), noise.size());
    // Ending with false takes the item back, and its place is free again, although far more than
    // the 5 announced bytes were written.
    writer->addItemEnd(nullptr, false);
    EXPECT_FALSE(writer->addFolder(nullptr, stat, nullptr, nullptr));

    stat = fileStat(L"kept", text.size());
    writer->addItemBegin(nullptr, stat, nullptr, out, nullptr);
    out->write(text.data(), text.size());
    // While "kept" is still open the only place is taken. The refusal must not harm the data
    // already written.
    EXPECT_EQ(statusOf([&] { add(nullptr, writer, L"second", "x", nullptr); }), ZuStatus::invalidTarget);
    // A forgotten end is made up for.
    writer->save(nullptr);
    run("gzip -t out.gz");
    EXPECT_EQ(difference(extract("out.gz"), {{"kept", text}}), "");
}

// As all formats of one item do, which have no place for the link itself.
TEST_F(GZipFiles, HoldWhatALinkLeadsTo)
{
    run("ln -s text link && ln -s nowhere broken");
    for (ZU_ARCHIVE_TYPE const type : {ZU_ARCHIVE_GZIP, ZU_ARCHIVE_BZIP2}) {
        ZuPtr<ZuArchiveContext> const context = newContext();
        ZuPtr<ZuCreateArchiveFile> const writer = create("packed", type);
        auto const add = [&](char const* name) {
            return writer->addFile(context, wide(folder / name).c_str(), nullptr, nullptr, nullptr, nullptr, 0);
        };
        // The broken link comes first, so its failure must leave the place free for the next one.
        EXPECT_FALSE(add("broken"));
        EXPECT_TRUE(add("link"));
        writer->saveFile(context, 0);
        EXPECT_EQ(extract("packed", type).begin()->second, text) << type;
    }
}

TEST_F(GZipFiles, LeaveNothingBehindWhenTheyFail)
{
    ZuPtr<ZuCreateArchiveFile> const writer = create("out.gz", ZU_ARCHIVE_GZIP);
    ZuStat stat = fileStat(L"x", 5);
    ZuPtr<TestStream> const source = makeObject<TestStream>(text);
    // From here on the source fails when it is read, in the middle of adding.
    source->failure = ZuStatus::fileError;
    EXPECT_EQ(statusOf([&] { writer->addItem(nullptr, stat, nullptr, source, nullptr); }), ZuStatus::fileError);
    EXPECT_FALSE(std::filesystem::exists(folder / "out.gz"));
    // The failure has closed the writer for good, so a later save can't bring back half a file.
    EXPECT_EQ(statusOf([&] { writer->save(nullptr); }), ZuStatus::notOpen);
}

TEST_F(GZipFiles, GoThroughPipes)
{
    run("mkfifo pipe.gz");
    std::string received;
    // Opening a pipe waits for the other side, so the reader has to run before the writer is
    // created.
    std::thread reader([&] { received = readFile(folder / "pipe.gz"); });
    ZuPtr<ZuCreateArchiveFile> const writer = create("pipe.gz", ZU_ARCHIVE_GZIP);
    add(newContext(), writer, L"text", text, nullptr);
    // A pipe can't be read again, so there is no reader to return for what was saved.
    EXPECT_FALSE(writer->saveFile(nullptr, 0));
    reader.join();

    // What is behind the members has to be taken, too, or the other side gets stuck.
    std::thread feeder([&] { std::ofstream(folder / "pipe.gz") << received << received << std::string(200'000, 0); });
    // The two copies count as two members. The 200,000 zeros behind them are more than a pipe
    // usually holds, so the feeder ends only if they are read.
    EXPECT_EQ(difference(extract("pipe.gz", ZU_ARCHIVE_GZIP), {{"text", text + text}}), "");
    feeder.join();
}

TEST_F(GZipFiles, AreEditedInPlace)
{
    run("gzip -c text > packed.gz && gzip -c noise >> packed.gz");
    std::string const old = readFile(folder / "packed.gz");
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuDelayArchive> const edited =
        zuOpenDelayFile(session, context, wide(folder / "packed.gz").c_str(), ZU_ARCHIVE_GZIP, nullptr);
    ASSERT_TRUE(edited->renameItem(context, edited->getItem(0, ZuItemFlag::file), nullptr, L"renamed"));
    edited->save(context, nullptr, nullptr, nullptr, nullptr, ZU_SORT_NONE);
    EXPECT_EQ(difference(extract("packed.gz"), {{"renamed", text + noise}}), "");
    // The old header has 10 bytes and "text" with its zero 5 more. All behind them, including the
    // second member, has to stay byte for byte.
    EXPECT_TRUE(readFile(folder / "packed.gz").ends_with(old.substr(10 + 5)));
}

TEST_F(GZipFiles, StopWheneverSomebodyAsks)
{
    run("gzip -k text");
    // The listener asks to stop one report later in each round. The loop ends with the first round
    // in which both reading and writing finish before it asks, so all points of stopping in
    // between were tried.
    for (unsigned int reports = 0, unasked = 0; unasked < 2; ++reports) {
        unasked = 0;
        for (bool const writes : {false, true}) {
            ZuPtr<ZuArchiveContext> const context = newContext();
            ZuPtr<CancellingListener> const listener =
                makeObject<CancellingListener>(reports, CancellingListener::insists);
            context->addProgressListener(listener);
            unsigned int const status = statusOf([&] {
                if (writes) {
                    ZuPtr<ZuCreateArchiveFile> const writer = create("out.gz", ZU_ARCHIVE_GZIP);
                    add(context, writer, L"text", text, nullptr);
                    writer->save(context);
                } else {
                    ZuPtr<ZuExtractArchiveFile> const reader =
                        zuOpenArchiveFile(session, context, wide(folder / "text.gz").c_str(), ZU_ARCHIVE_GZIP, nullptr);
                    reader->extractFilePattern(context, L"*", wide(folder / "target").c_str(), nullptr, nullptr,
                                               nullptr, 0);
                }
            });
            // A request may not be ignored, and nothing else may fail.
            EXPECT_EQ(status, listener->hasAsked() ? +ZuStatus::cancelled : 0U) << writes << ' ' << reports;
            // Whoever stops at the last report keeps what is complete.
            std::filesystem::path const made = folder / (writes ? "out.gz" : "target/text");
            bool const exists = std::filesystem::exists(made);
            // A stopped writer leaves no file. A stopped reader may leave one only if it has its
            // full size.
            EXPECT_TRUE(exists == (status == 0) || (!writes && std::filesystem::file_size(made) == text.size()))
                << writes << ' ' << reports;
            unasked += !listener->hasAsked();
        }
    }
}
