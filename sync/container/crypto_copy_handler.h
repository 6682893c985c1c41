// Turns the plain files of the inside folder into encrypted containers in the outside folder, and back.

#pragma once

#include "container/key_not_found_callback.h"
#include "engine/copy_handler_interface.h"

#include <boost/filesystem/path.hpp>
#include <boost/property_tree/ptree_fwd.hpp>

#include <map>
#include <string>
#include <vector>

namespace Daxel {

class CryptoSyncCopyHandler : public ISyncCopyHandler {
public:
    bool copyFile(boost::filesystem::path source, boost::filesystem::path destination) override;
    bool copyDir(boost::filesystem::path source, boost::filesystem::path destination) override;
    std::vector<std::wstring> conflictCopy(std::wstring& a, std::wstring& b) override;
    std::wstring handleExtension(std::wstring path) override;
    std::wstring addExtension(std::wstring path) override;
    std::wstring removeExtension(std::wstring path) override;
    ~CryptoSyncCopyHandler() override = default;
    bool mayRename(std::wstring from, std::wstring to) override;

    // Folders and names.
    void setInsideFolder(std::wstring folder);
    void setOutsideFolder(std::wstring folder);
    void setTempFolder(std::wstring folder);
    bool isInsideFolder(std::wstring path);
    bool isOutsideFolder(std::wstring path);
    bool isTempFolder(std::wstring path);
    bool hasExtension(boost::filesystem::path path);
    std::wstring genTempPath(std::wstring path);
    std::wstring genTempPathMetadata(std::wstring path);

    void setCompressionFlag(int flag) { compressFlag = flag; }
    int compressionFlag() const { return compressFlag; }

    // Copies.
    bool copyEncrypt(boost::filesystem::path source, boost::filesystem::path destination);
    bool copyDecrypt(boost::filesystem::path source, boost::filesystem::path destination);
    void moveInside(boost::filesystem::path source);
    void genArchivePassword(std::string& password);
    std::string encryptArchivePassword(std::string& password, std::string& assetKey);

    // Shares.
    bool isDaxelShare(boost::filesystem::path path);
    void test_isDaxelShare();

    // Asset keys. A reference is the asset's id, ":" and the key's number.
    void setAssetKey(std::string assetId, int sequence, std::string& key, std::wstring insidePath);
    void removeAssetKey(std::string assetId, int sequence, std::wstring insidePath);
    void clearAssets();
    void dumpAssets();
    void cb_registerKeyNotFound(KeyNotFoundCallback callback);
    bool getPasswordForAsset(std::string reference, std::string& key);
    std::string getAssetForPath(boost::filesystem::path path);
    std::string removeSequence(std::string reference);
    int getSequence(std::string reference);
    std::wstring charToWstring(char const* text);

    // The asset entry of a container.
    bool writeAssetFile(boost::filesystem::path file, std::string reference, std::string wrappedPassword);
    bool writeFile(std::wstring file, char* text);
    void getZipMetaJSON(boost::filesystem::path container, boost::property_tree::ptree& entry);
    std::vector<std::string> getPasswordFromMeta(boost::filesystem::path container);
    std::vector<std::string> getPasswordFromMeta(boost::property_tree::ptree& entry);
    void getArchivePassword(std::wstring container, std::string& password);

    // Re-keying.
    int changeAssetKey(std::wstring folder, std::string assetId, int sequence, std::string key);
    bool insertAssetsIntoDaxel(boost::filesystem::path container, std::map<std::string, std::string> assets,
                               bool replace);
    bool insertAssetsIntoDaxel(std::wstring container, std::map<std::string, std::string>& assets, bool replace);

    std::map<std::wstring, std::vector<std::string>> assetPathToId;
    std::map<std::string, std::string> assetIdToKey; // masked
    std::vector<int> defaultSequences;
    std::string assetDefault;
    bool cbRegistered = false;
    KeyNotFoundCallback keyNotFoundCallback = nullptr;
    std::wstring insideFolder, outsideFolder;
    boost::filesystem::path tempFolder;
    int compressFlag = 0;
};

} // namespace Daxel
