// Folders that go into archives and come out of them, to be compared with what other tools make of the same.

#pragma once

#include "helpers/command.h"
#include "helpers/stream_helpers.h"
#include "zip/zip_fixture.h"

// Builds sample folders with shell commands, writes and opens archives at one fixed path, and
// turns a folder into text so that two folders can be compared as strings. A test makes a sample,
// packs or unpacks it with the library or another tool, and compares what describe says of both
// sides. The samples lie below the folder that the fixture inherits, and the full one starts as a
// copy of the simple one.
class TarTest : public ZipTest {
protected:
    std::string const tar = (folder / "test.tar").native();

    // Everything that an archive can keep of the files in a folder. What only an odd byte tells apart shows in hex.
    static std::string describe(std::filesystem::path const& top)
    {
        // Folders go without size and link count and symbolic links without mode and date, as
        // these depend on the disk or the unpacking tool. The top itself is left out, so its own
        // date may differ. md5sum gets regular files only, for it would wait on a pipe without a
        // writer.
        std::string const list = runCommand("cd '" + top.native() +
                                            "' && find . -mindepth 1 -type d -printf '%P %y %m %Ts\\n' -o "
                                            "-type l -printf '%P %y %l\\n' -o "
                                            "-printf '%P %y %m %Ts %s %n\\n' | LC_ALL=C sort | cat -v")
                                     .output;
        return list +
               runCommand("cd '" + top.native() + "' && find . -type f -exec md5sum {} + | LC_ALL=C sort").output;
    }

    ZuPtr<ZuExtractArchiveFile> open(ZuArchiveContext* context, std::string const& path, unsigned int flags = 0)
    {
        // With flags the type is named outright; without them it is left to detection, so a test
        // that sets flags doesn't exercise the detection.
        ZuPtr<ZuArchiveOptions> const options = zuCreateArchiveOptions(ZU_ARCHIVE_TAR);
        options->setFlags(flags);
        return zuOpenArchiveFile(session, context, wideFromNative(path).c_str(),
                                 flags == 0 ? ZU_ARCHIVE_DETECT : ZU_ARCHIVE_TAR, options);
    }

    // The failures are in log.
    unsigned int extractAll(ZuArchiveContext* context, ZuExtractArchiveFile* reader, std::filesystem::path const& to)
    {
        // A fresh log for this call, so that failures of an earlier one don't count again.
        log = makeObject<ExtractionLog>();
        context->addProgressListener(log);
        unsigned int const count =
            reader->extractFilePattern(context, L"*", wide(to).c_str(), nullptr, nullptr, nullptr,
                                       ZuExtractFileFlag::keepPaths | ZuExtractFileFlag::recurse);
        context->removeProgressListener(log);
        return count;
    }

    ZuPtr<ZuCreateArchiveFile> newTar(ZuArchiveContext* context, ZU_ARCHIVE_TYPE type = ZU_ARCHIVE_TAR,
                                      ZuArchiveOptions* options = nullptr)
    {
        return zuCreateArchiveFile(session, context, wideFromNative(tar).c_str(), type, nullptr, options);
    }

    static ZuPtr<ZuItemOptions> tarOptions()
    {
        ZuPtr<ZuItemOptions> const options = zuCreateItemOptions(ZU_ARCHIVE_TAR);
        options->setOptionFlags(options->getOptionFlags() | ZuItemOption::storeFolders | ZuItemOption::hardLinks);
        return options;
    }

    // Files of all kinds, as every form of the headers can keep them.
    std::filesystem::path makeSimpleSample()
    {
        // The date of closed is set after its file is written, since a new file changes the date
        // of its folder.
        return makeSample("simple", R"sh(
            printf 'some text' > plain; chmod 640 plain; touch -d '1999-12-31 23:59:59 UTC' plain
            : > empty; head -c 512 /dev/zero > block; seq 200000 > numbers
            ln plain 'hard link'; ln -s plain symbolic; ln -s ../nowhere/at/all dangling
            mkdir -m 700 closed; echo inner > closed/file; touch -d '2001-02-03 UTC' closed; mkdir emptyfolder
            printf path > "$(printf 'new\nline')"; echo latin > "$(printf 'caf\351')"; echo slash > 'back\slash'
            echo utf > 'Größe 日本'; echo x > "$(name 98 x)"; echo x > "$(name 99 x)")sh");
    }

    // The same, and names and link targets for which a single header has no room.
    std::filesystem::path makeFullSample()
    {
        // Making the simple sample twice would fail at its mkdir and ln, which don't accept what
        // already exists.
        if (!std::filesystem::exists(folder / "simple"))
            makeSimpleSample();
        return makeSample("full", R"sh(cp -a ../simple/. .

            mkfifo pipe; for i in 100 101 155 254; do echo $i > "$(name $i x)"; done
            d="$(name 80 a)/$(name 80 b)/$(name 80 c)"; mkdir -p "$d"; echo deep > "$d/$(name 120 d)"
            ln "$d/$(name 120 d)" 'link to a long name'; ln -s "$d/$(name 120 d)" 'symbolic link to a long name'
            mkdir "$(name 150 f)"; echo f > "$(name 150 f)/f")sh");
    }

private:
    std::filesystem::path makeSample(char const* name, std::string const& commands)
    {
        std::filesystem::path const top = folder / name;
        std::string const start = "mkdir -p '" + top.native() + "' && cd '" + top.native() + "' && umask 022\n";
        // For example, name 98 x prints 0 padded to 98 digits and turns them all into x.
        std::string const longName = "name() { printf \"%0$1d\" 0 | tr 0 \"$2\"; }\n";
        EXPECT_EQ(runCommand(start + longName + commands).output, "");
        return top;
    }
};
