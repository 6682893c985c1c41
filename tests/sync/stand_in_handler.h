// A copy handler that needs no toolkit. Its containers hold two numbers and then the plain file: the first is drawn at
// random, because no two real containers are alike either, and the second tells when the file was saved.

#pragma once

#include "engine/copy_handler_interface.h"

#include <functional>
#include <random>
#include <string>
#include <string_view>

namespace Daxel {

class StandInHandler : public ISyncCopyHandler {
public:
    StandInHandler(std::wstring inside, std::wstring outside, unsigned seed = 1);

    void setFolders(std::wstring inside, std::wstring outside);

    // Called when the source has been read and nothing is written yet. Throw or answer false, and the copy fails.
    std::function<bool(boost::filesystem::path const& source)> duringCopy;
    // Then it's called before the reading.
    bool readsLate = false;
    std::function<void()> afterCopy;
    std::function<bool(std::wstring const& from, std::wstring const& to)> allowRename;

    bool copyFile(boost::filesystem::path source, boost::filesystem::path destination) override;
    Copied lastCopy() const override { return lastCopy_; }
    bool copyDir(boost::filesystem::path source, boost::filesystem::path destination) override;
    std::vector<std::wstring> conflictCopy(std::wstring& a, std::wstring& b) override;
    std::wstring handleExtension(std::wstring path) override;
    std::wstring addExtension(std::wstring path) override;
    std::wstring removeExtension(std::wstring path) override;
    bool mayRename(std::wstring from, std::wstring to) override;
    std::optional<timespec> savedAt(std::wstring const& container) override;
    std::optional<std::uint32_t> checkSumOf(std::wstring const& container) override;

    // For a test that plays another device.
    static std::string containerOf(std::string_view text, std::mt19937& random, std::time_t savedAt = 0);
    static std::string textIn(std::string_view container);

private:
    std::wstring inside_, outside_;
    std::mt19937 random_;
    Copied lastCopy_;
};

} // namespace Daxel
