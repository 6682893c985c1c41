// Two folders and the handler between them. Its one asset covers everything.

#pragma once

#include "container/crypto_copy_handler.h"
#include "helpers/temporary_folder.h"
#include "support/clock.h"

#include <boost/filesystem/exception.hpp>
#include <gtest/gtest.h>

#include <fcntl.h>
#include <sys/stat.h>

namespace Daxel {

class ContainerTest : public testing::Test {
protected:
    ContainerTest()
    {
        for (std::filesystem::path const& path : {inside, outside, temp})
            std::filesystem::create_directory(path);
        Clock::now = [] { return 1'700'000'000; };
        setFolders(handler);
        handler.setAssetKey("me", 1, key, L"");
    }

    void setFolders(CryptoSyncCopyHandler& of) const
    {
        of.setInsideFolder(inside.wstring());
        of.setOutsideFolder(outside.wstring());
        of.setTempFolder(temp.wstring());
    }

    static void save(std::filesystem::path const& file, std::string_view content, std::time_t time = 1'600'000'000)
    {
        std::filesystem::create_directories(file.parent_path());
        writeFile(file, content);
        timespec const times[] = {{time, 0}, {time, 500}};
        ::utimensat(AT_FDCWD, file.c_str(), times, 0);
    }

    static std::time_t timeOf(std::filesystem::path const& file)
    {
        struct stat status;
        return ::stat(file.c_str(), &status) == 0 ? status.st_mtime : 0;
    }

    // Boost's paths and those of the standard library don't know each other.
    static boost::filesystem::path boostPath(std::filesystem::path const& path) { return path.native(); }

    bool copy(std::filesystem::path const& from, std::filesystem::path const& to)
    {
        return handler.copyFile(boostPath(from), boostPath(to));
    }

    bool isTempFolderEmpty() const { return std::filesystem::is_empty(temp); }

    TemporaryFolder const folder;
    std::filesystem::path const inside = folder / "in", outside = folder / "out", temp = folder / "temp";
    std::string const key = "000102030405060708090a0b0c0d0e0f101112131415161718191a1b1c1d1e1f";
    CryptoSyncCopyHandler handler;
};

} // namespace Daxel
