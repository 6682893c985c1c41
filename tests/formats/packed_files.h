// Files that hold a single other one, made and read by this toolkit and by the usual tools.

#pragma once

#include "helpers/stream_helpers.h"
#include "zip/zip_fixture.h"

// Fixture for the tests of these formats. It puts a compressible, an incompressible and an empty
// file into the folder, where commands and the toolkit both find them. Names given to its methods
// are relative to that folder.
class PackedFiles : public ZipTest {
protected:
    std::string const text = compressible(300'000);
    std::string const noise = incompressible(200'000);

    PackedFiles()
    {
        writeFile(folder / "text", text);
        writeFile(folder / "noise", noise);
        writeFile(folder / "empty", "");
    }

    // The folder in which all commands run.
    std::string run(std::string const& command)
    {
        CommandResult const result = runCommand("cd '" + folder.path().native() + "' && " + command);
        // Doesn't stop the test, as the caller still gets the output. A message with the command
        // tells which one failed.
        EXPECT_EQ(result.status, 0) << command << '\n' << result.output;
        return result.output;
    }

    ZuPtr<ZuExtractArchiveFile> open(std::string const& name, ZU_ARCHIVE_TYPE type = ZU_ARCHIVE_DETECT,
                                     ZuArchiveOptions* options = nullptr)
    {
        return zuOpenArchiveFile(session, newContext(), wide(folder / name).c_str(), type, options);
    }

    // What comes out without a complaint; log has the rest.
    Files extract(std::string const& name, ZU_ARCHIVE_TYPE type = ZU_ARCHIVE_DETECT, unsigned int openFlags = 0)
    {
        ZuPtr<ZuArchiveContext> const context = newContext();
        // A new log for each call, so log->failures tells of the last extraction only. It stays as
        // it was before if a test never extracts.
        log = makeObject<ExtractionLog>();
        context->addProgressListener(log);
        ZuPtr<ZuArchiveOptions> const options = zuCreateArchiveOptions(ZU_ARCHIVE_GZIP);
        options->setFlags(openFlags);
        // A new folder each time, so no file of an earlier call can be taken for a result. It goes
        // when the method returns, which is why the contents are read into memory first.
        TemporaryFolder const target;
        // Failures to open are thrown to the caller. Those of single items go to the log through
        // the context.
        open(name, type, options)
            ->extractFilePattern(context, L"*", wide(target.path()).c_str(), nullptr, nullptr, nullptr,
                                 ZuExtractFileFlag::keepPaths | ZuExtractFileFlag::recurse);
        Files found;
        for (auto const& entry : std::filesystem::recursive_directory_iterator(target.path())) {
            std::string const path = entry.path().lexically_relative(target.path());
            // A failed item may leave a file behind, which must not count as extracted.
            if (entry.is_regular_file() && !log->failures.contains(path))
                found[path] = readFile(entry.path());
        }
        return found;
    }

    ZuPtr<ZuCreateArchiveFile> create(std::string const& name, ZU_ARCHIVE_TYPE type)
    {
        return zuCreateArchiveFile(session, newContext(), wide(folder / name).c_str(), type, nullptr, nullptr);
    }

    // Level and flags for deflate, as the tests of GZIP vary them.
    static ZuPtr<ZuItemOptions> optionsWith(unsigned short level, unsigned short flags = 1)
    {
        ZuPtr<ZuItemOptions> const options = zuCreateItemOptions(ZU_ARCHIVE_GZIP);
        options->setCompressMethod(ZU_METHOD_DEFLATE, level, 0);
        options->setOptionFlags(flags);
        return options;
    }
};
