#include "container/asset_entry.h"
#include "container/crypto_copy_handler.h"
#include "container/handler_log.h"
#include "container/one_file_encryption.h"
#include "container/open_container.h"
#include "support/file_copies.h"
#include "support/path_relations.h"
#include "support/private_folder.h"
#include "support/process_exit.h"

#include <boost/filesystem/operations.hpp>
#include <boost/property_tree/json_parser.hpp>

#include <filesystem>
#include <sstream>
#include <stdexcept>

namespace Daxel {

namespace {

template <class Report>
std::vector<std::string> containersBelow(std::string const& folder, Report const& reportUnchanged)
{
    std::vector<std::string> containers;
    std::vector<std::string> folders{folder};
    while (!folders.empty()) {
        std::string const next = std::move(folders.back());
        folders.pop_back();
        try {
            FolderListing listing(next);
            while (auto const entry = listing.next()) {
                std::string path = next + '/';
                path += entry->name;
                if (entry->version.kind == ItemKind::folder)
                    folders.push_back(std::move(path));
                else if (entry->version.kind == ItemKind::file && path.ends_with(".daxel"))
                    containers.push_back(std::move(path));
            }
        } catch (boost::filesystem::filesystem_error const& error) {
            reportUnchanged(next, error);
        }
    }
    return containers;
}

} // namespace

int CryptoSyncCopyHandler::changeAssetKey(std::wstring const& folder, std::string const& assetId, int sequence,
                                          std::string const& key, std::vector<std::wstring>* failures)
{
    COPYHANDLER_DEBUG("changeAssetKey() %s, %s", assetId.c_str(), nativeFromWide(folder).c_str());
    boost::system::error_code error;
    if (!exists(boost::filesystem::path(folder), error) || isInsideFolder(folder))
        return -1;
    std::string const reference = assetId + ':' + std::to_string(sequence);
    // A key that was set wrongly is corrected like this. Other folders may have keys of their own, and keep them.
    SecretString former;
    bool const isCorrection = getPasswordForAsset(reference, former) && former != key;
    auto const opensWithFormer = [&](boost::filesystem::path const& container) {
        std::vector<std::string> const assets = getPasswordFromMeta(container).assets;
        return !assets.empty() && assets.back() == reference;
    };
    // Once the former key has gone, nothing opens what still has it.
    auto const reportUnchanged = [&](std::string const& path, std::exception const& failure) {
        COPYHANDLER_ERROR("Could not change the key of %s: %s", path.c_str(), failure.what());
        if (failures)
            failures->push_back(wideFromNative(path));
    };
    int changed = 0;
    // The containers are listed before the first one changes: each changed one is a new entry of its folder.
    for (std::string const& container : containersBelow(nativeFromWide(absolutePath(folder)), reportUnchanged)) {
        ProcessExit::interruptionPoint();
        try {
            if (isCorrection && !opensWithFormer(container))
                continue;
            std::map<std::string, std::string> assets;
            assets[reference] = key;
            changed += insertAssetsIntoDaxel(container, std::move(assets), true);
        } catch (std::exception const& failure) {
            reportUnchanged(container, failure);
        }
    }
    return changed;
}

bool CryptoSyncCopyHandler::insertAssetsIntoDaxel(boost::filesystem::path const& container,
                                                  std::map<std::string, std::string> assets, bool replace)
{
    std::map<std::string, SecretString> keys; // wiped also when they aren't needed
    for (auto& [reference, key] : assets)
        keys.try_emplace(reference, key);
    ItemVersion const before = ItemVersion::at(container.native());
    boost::property_tree::ptree entry;
    SecretString password;
    // A wrong key gives a password too. Wrapped anew, that would take the place of the only right one.
    auto const isPasswordRight = [&] {
        OpenContainer opened(container); // and closed before it's replaced, which some disks refuse otherwise
        getZipMetaJSON(opened, entry);
        password.assign(getPasswordFromMeta(entry).password);
        return !password.empty() && opened.opensWith(password);
    };
    if (!isPasswordRight()) {
        COPYHANDLER_DEBUG("insertAssetsIntoDaxel() no key for %s", container.c_str());
        return false;
    }

    boost::property_tree::ptree list;
    if (!replace) {
        list = entry.get_child("assets");
        for (auto const& [name, asset] : list)
            if (!asset.empty())
                keys.erase(asset.front().first);
    }
    std::size_t const kept = list.size();
    for (auto& [reference, key] : keys) {
        std::string const wrapped = encryptArchivePassword(password, key);
        if (wrapped.empty())
            throw std::runtime_error("The new key is empty");
        // put() would take a full stop in the reference for the path of a nested member.
        boost::property_tree::ptree asset;
        asset.push_back({reference, boost::property_tree::ptree(wrapped)});
        list.push_back({"", asset});
    }
    if (list.size() == kept)
        return false;
    entry.put_child("assets", list);

    std::ostringstream text;
    write_json(text, entry, false);
    PrivateFolder folder(genTempPathMetadata(container.wstring()) + L"_ins");
    boost::filesystem::path const entryFile = folder.file(assetEntryName), changed = folder.file("container");
    writeFile(entryFile, text.str());
    // The cloud client may write to the container at any moment, and would lose to a change made in place.
    std::filesystem::copy_file(container.native(), changed.native());
    int const status = replaceAssetEntry(changed.wstring(), entryFile.wstring());
    if (status != 0)
        throw std::runtime_error("Its list of keys can't be replaced, status " + std::to_string(status));
    if (!deliverCopy(changed, before, container, before))
        throw std::runtime_error("Somebody has changed it meanwhile");
    return true;
}

} // namespace Daxel
