// Turns the plain files of the inside folder into encrypted containers in the outside folder, and back.
//
// A container is a ZIP archive that holds the file, encrypted under a password of its own, and in the clear the asset
// entry: that password once more, wrapped under the key of each asset whose participants may open the container.

#pragma once

#include "container/key_not_found_callback.h"
#include "container/secret_string.h"
#include "engine/copy_handler_interface.h"
#include "support/disk_refusals.h"

#include <boost/filesystem/path.hpp>
#include <boost/property_tree/ptree_fwd.hpp>

#include <map>
#include <string>
#include <vector>

namespace Daxel {

class OpenContainer;

class CryptoSyncCopyHandler : public ISyncCopyHandler {
public:
    ~CryptoSyncCopyHandler() override = default;

    // crypto_copy_handler.cpp: folders and names.
    void setInsideFolder(std::wstring const& folder);
    void setOutsideFolder(std::wstring const& folder);
    void setTempFolder(std::wstring const& folder);
    bool isInsideFolder(std::wstring const& path) const;
    bool isOutsideFolder(std::wstring const& path) const;
    bool isTempFolder(std::wstring const& path) const;
    std::wstring handleExtension(std::wstring path) override;
    std::wstring addExtension(std::wstring path) override;
    std::wstring removeExtension(std::wstring path) override;
    static bool hasExtension(std::wstring const& path);
    std::wstring genTempPath(std::wstring const& path) const;
    std::wstring genTempPathMetadata(std::wstring const& path) const;

    void setCompressionFlag(int flag) { compressFlag = flag; }
    int compressionFlag() const { return compressFlag; }

    // decrypting_copy.cpp
    bool copyFile(boost::filesystem::path source, boost::filesystem::path destination) override;
    Copied lastCopy() const override { return copied; }
    bool copyDecrypt(boost::filesystem::path const& source, boost::filesystem::path const& destination);
    std::optional<timespec> savedAt(std::wstring const& container) override;
    std::optional<std::uint32_t> checkSumOf(std::wstring const& container) override;

    // encrypting_copy.cpp
    bool copyEncrypt(boost::filesystem::path const& source, boost::filesystem::path const& destination);
    // Empty when there are no random bytes to be had.
    static void genArchivePassword(std::string& password);
    // Empty on failure, and without a key: anybody could open the container.
    static std::string encryptArchivePassword(std::string& password, std::string& assetKey);

    // plain_moves.cpp
    bool copyDir(boost::filesystem::path source, boost::filesystem::path destination) override;
    std::vector<std::wstring> conflictCopy(std::wstring& a, std::wstring& b) override;
    // Takes a plain file that strayed into the outside folder to its place in the inside folder. A container that only
    // looks like one gets its extension back.
    void moveInside(boost::filesystem::path const& source);

    // shares.cpp: the folders directly in the outside folder that hold a marker. Their files never fall back to the
    // default asset, whose key the other participants lack.
    bool isDaxelShare(std::wstring const& path) const;
    bool mayRename(std::wstring from, std::wstring to) override;
    void test_isDaxelShare() const;

    // asset_keys.cpp. A reference is the asset's id, ":" and the key's number. Without a folder the asset becomes the
    // default. False for a folder that lies in neither of the two.
    bool setAssetKey(std::string const& assetId, int sequence, std::string const& key, std::wstring const& folder);
    void removeAssetKey(std::string const& assetId, int sequence, std::wstring const& folder);
    void clearAssets();
    void dumpAssets() const;
    void cb_registerKeyNotFound(KeyNotFoundCallback callback);
    bool getPasswordForAsset(std::string const& reference, std::string& key) const;
    // Empty when the path has no asset.
    std::string getAssetForPath(boost::filesystem::path const& path) const;
    static std::string removeSequence(std::string const& reference);
    static int getSequence(std::string const& reference);
    static std::wstring charToWstring(char const* text);

    // What an asset entry gives away to the keys that are known.
    struct ArchiveAccess {
        std::vector<std::string> assets; // references, up to the first whose key is known
        SecretString password;           // empty when none is
    };

    // asset_entry.cpp: what a container tells without a key.
    static std::string assetEntryOf(std::string const& reference, std::string const& wrappedPassword);
    // Throws a boost::filesystem::filesystem_error.
    static void writeFile(boost::filesystem::path const& file, std::string const& text);
    // Leaves the entry as it is when the container has none that can be read. Throws a
    // boost::filesystem::filesystem_error when the rights are lacking.
    static void getZipMetaJSON(OpenContainer& container, boost::property_tree::ptree& entry);
    ArchiveAccess getPasswordFromMeta(boost::filesystem::path const& container) const;
    ArchiveAccess getPasswordFromMeta(boost::property_tree::ptree const& entry) const;
    // Empties the password when there is none to be had.
    void getArchivePassword(boost::filesystem::path const& container, std::string& password) const;

    // rekeying.cpp. Answers how many containers below the folder now open with this key alone; -1 when that isn't a
    // folder, or lies in the inside folder. Where the reference still stands for another key, only the containers of
    // that one are changed. What should have changed and couldn't is logged, and its paths are added to the failures.
    int changeAssetKey(std::wstring const& folder, std::string const& assetId, int sequence, std::string const& key,
                       std::vector<std::wstring>* failures = nullptr);
    // Takes references and their keys. Adds them to the assets of the container, or replaces those. False when there is
    // nothing to add, or no key opens the container. One that opens and can't be changed throws a std::exception.
    bool insertAssetsIntoDaxel(boost::filesystem::path const& container, std::map<std::string, std::string> assets,
                               bool replace);

    std::map<std::wstring, std::vector<std::string>> assetPathToId; // the last reference is the one in use
    std::map<std::string, std::string> assetIdToKey;                // masked
    std::vector<int> defaultSequences;                              // ascending
    std::string assetDefault;
    bool cbRegistered = false;
    KeyNotFoundCallback keyNotFoundCallback = nullptr;
    std::wstring insideFolder, outsideFolder;
    boost::filesystem::path tempFolder;
    int compressFlag = 0;

private:
    // asset_keys.cpp
    // The folder as the assets know it, by whatever path the host names it.
    std::wstring folderKey(std::wstring const& folder) const;
    bool isElsewhere(std::wstring const& folder) const;
    // The plain folder's name for what a path leads to; empty when that lies in neither folder.
    std::wstring behindLinks(std::wstring const& path) const;
    // The plain counterpart of a path in either tree, or of one that starts there. The disk isn't asked.
    std::wstring insidePath(std::wstring const& path) const;
    std::string assetOfFile(std::wstring const& path) const;
    // The asset of the deepest folder above the path that has one, or empty.
    std::string assetOfFolders(std::wstring const& path) const;
    bool askForKey(std::string const& reference, SecretString& key);

    // shares.cpp. Whether all that two plain paths hold, or would hold, gets the same keys.
    bool haveSameAssets(std::wstring const& a, std::wstring const& b) const;

    // asset_entry.cpp. Asks the host, too, when there is an asset to ask for.
    ArchiveAccess findAccess(OpenContainer& container);

    // encrypting_copy.cpp
    bool findKey(std::string const& asset, SecretString& key);
    // Makes a password for the source's container, and the entry that keeps it for everybody who has the key. Empty
    // when there is no key; that is reported.
    std::string newAssetEntry(boost::filesystem::path const& source, SecretString& password);
    // Whether another participant has saved the container under a key that the host doesn't know either. Then nobody
    // here can have read it.
    bool isLocked(boost::filesystem::path const& container);

    // decrypting_copy.cpp. Logs why a file isn't copied, and only once while it stays like that: the engine tries again
    // in every cycle.
    void reportFailure(boost::filesystem::path const& source, std::string const& reason);

    Copied copied;
    DiskRefusals refusals;
    std::map<std::string, std::string> failures; // the reasons, by source
};

} // namespace Daxel
