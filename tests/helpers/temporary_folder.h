// A folder of its own for a test, and short ways to the files in it.

#pragma once

#include <filesystem>
#include <fstream>
#include <iterator>
#include <stdexcept>
#include <string>
#include <string_view>

// Also folders that let nobody in.
inline void removeTree(std::filesystem::path const& folder)
{
    std::error_code ignored;
    std::filesystem::permissions(folder, std::filesystem::perms::owner_all, ignored);
    for (std::filesystem::recursive_directory_iterator item(folder, ignored), end; item != end; item.increment(ignored))
        if (item->is_directory(ignored) && !item->is_symlink(ignored))
            std::filesystem::permissions(item->path(), std::filesystem::perms::owner_all, ignored);
    std::filesystem::remove_all(folder);
}

class TemporaryFolder {
public:
    explicit TemporaryFolder(std::filesystem::path const& parent = std::filesystem::temp_directory_path())
    {
        std::string name = (parent / "daxel_test_XXXXXX").native();
        if (!mkdtemp(name.data()))
            throw std::runtime_error("No folder in " + parent.native());
        path_ = name;
    }
    ~TemporaryFolder()
    {
        try {
            removeTree(path_);
        } catch (std::filesystem::filesystem_error const&) {
            // Left for whoever clears the temporary files.
        }
    }
    TemporaryFolder(TemporaryFolder const&) = delete;
    TemporaryFolder& operator=(TemporaryFolder const&) = delete;

    std::filesystem::path const& path() const { return path_; }
    std::filesystem::path operator/(std::filesystem::path const& name) const { return path_ / name; }

private:
    std::filesystem::path path_;
};

inline void writeFile(std::filesystem::path const& file, std::string_view content)
{
    std::ofstream stream(file, std::ios::binary);
    if (!stream.write(content.data(), static_cast<std::streamsize>(content.size())).flush())
        throw std::runtime_error("Can't write " + file.native());
}

inline std::string readFile(std::filesystem::path const& file)
{
    std::ifstream stream(file, std::ios::binary);
    if (!stream)
        throw std::runtime_error("Can't read " + file.native());
    return {std::istreambuf_iterator<char>(stream), {}};
}
