#include "sharing/asset_keys.h"

#include "crypto/rsa_keys.h"
#include "crypto/tagged_text.h"
#include "log.h"
#include "sharing/requested_assets.h"

#include <algorithm>
#include <limits>
#include <set>

namespace DaxelMeta {

namespace {

// One more than the newest key has. Keys that somebody has planted don't count, but take up their place.
int nextSequence(Asset const& asset)
{
    int newest = 0;
    std::set<int> planted;
    for (boost::shared_ptr<AssetKey> const& key : recordsOf(myKeys))
        if (key->asset == asset.urn) {
            if (isPlanted(*key, asset) || key->keysequence == std::numeric_limits<int>::max())
                planted.insert(key->keysequence);
            else
                newest = std::max(newest, key->keysequence);
        }
    do {
        if (newest == std::numeric_limits<int>::max())
            throw DaxelException("Internal Error", "No key can be newer than those of the asset");
        ++newest;
    } while (planted.contains(newest));
    return newest;
}

// Others choose the kind and the cookie of what they share with the user, and can read what is encrypted for it. So
// nobody else's asset is private to the user, and what the user never asked for doesn't count.
bool countsForUser(Asset const& asset)
{
    return asset.owner == myPID->urn || (asset.object_kind != "priv" && isRequested(asset));
}

RecordList<AssetKey> usersKeys(Asset const& asset)
{
    RecordList<AssetKey> keys = recordsOf(myKeys);
    std::erase_if(keys, [&](boost::shared_ptr<AssetKey> const& key) {
        return key->asset != asset.urn || key->participant != myPID->urn || isPlanted(*key, asset);
    });
    return keys;
}

// The one to which the user has had a key longest: that is the same on all devices, and nothing that the user asks for,
// gets or loses later changes it. While there is no key to any, one that the user has made comes first.
boost::shared_ptr<Asset> knownAsset(std::string const& kind, std::string const& cookie)
{
    auto const rank = [](Asset const& asset) {
        int firstKey = std::numeric_limits<int>::max(); // the service counts up
        for (boost::shared_ptr<AssetKey> const& key : usersKeys(asset))
            firstKey = std::min(firstKey, key->id);
        return std::tuple(firstKey, asset.isForeign(), asset.id);
    };
    boost::shared_ptr<Asset> first;
    for (boost::shared_ptr<Asset> const& asset : recordsOf(myAssets))
        if (asset->object_kind == kind && asset->object_cookie == cookie && countsForUser(*asset) &&
            (!first || rank(*asset) < rank(*first)))
            first = asset;
    return first;
}

} // namespace

std::string generateAssetUrn(std::string const& kind, std::string const& cookie, std::string const& owner)
{
    return urnsafe(kind + "-" + cookie + "-" + owner);
}

boost::shared_ptr<Asset> findOrAddAsset(std::string const& name, std::string const& kind, std::string const& cookie)
{
    if (boost::shared_ptr<Asset> const known = knownAsset(kind, cookie)) {
        // The process that made it may have been killed before it could upload the key.
        if (known->owner == myPID->urn && usersKeys(*known).empty())
            issueAssetKey(known);
        return known;
    }
    auto const asset = boost::make_shared<Asset>();
    asset->name = name;
    asset->object_kind = kind;
    asset->object_cookie = cookie;
    asset->urn = generateAssetUrn(kind, cookie, myPID->urn);
    asset->owner = myPID->urn;
    // An asset that got another cookie since, as a renamed folder does, still has the urn made from this one.
    URNMap<Asset> const known(myAssets, false);
    for (int i = 2; known.contains(asset->urn); ++i)
        asset->urn = generateAssetUrn(kind, cookie + "-" + std::to_string(i), myPID->urn);
    issueAssetKey(asset); // first: if that fails, there is to be no asset either
    myAssets->push_back(asset);
    // Those that have waited since the service lost the asset.
    for (boost::shared_ptr<AssetKey> const& key : recordsOf(myKeys))
        if (key->asset == asset->urn && key->id == 0)
            key->localDirty = key->remoteDirty = true;
    return asset;
}

boost::shared_ptr<AssetKey> issueAssetKey(boost::shared_ptr<Asset> const& asset)
{
    auto const key = boost::make_shared<AssetKey>();
    key->asset = asset->urn;
    key->owner = key->participant = myPID->urn;
    key->keysequence = nextSequence(*asset);

    MemPS sessionKey, unwrapped;
    sessionKey.storage = generateSessionKey();
    key->keymaterial = RSAencrypt(sessionKey.storage, myPID->pubkey);
    unwrapped.storage = decryptSessionKey(key->keymaterial);
    if (unwrapped.storage != sessionKey.storage)
        throw DaxelException("Internal Error", "Session key verification failed - did not match after decryption");
    myKeys->push_back(key);
    return key;
}

void giveKeys(boost::shared_ptr<Asset> const& asset, std::string const& participantUrn, int participantId)
{
    if (auto const known = findRecord(myXPIDs, [&](XPID const& xpid) { return xpid.urn == participantUrn; }))
        return giveKeys(asset, known);
    try {
        auto const participant = boost::make_shared<XPID>();
        participant->id = participantId;
        if (participant->get() && participant->urn == participantUrn && participant->hasItsOwnKey()) {
            logLine(2, "giveKeys WARNING: participant XPID was not in my list - I had to get it manually");
            myXPIDs->push_back(participant);
            return giveKeys(asset, participant);
        }
    } catch (std::exception const&) {
    }
    throw DaxelException("Internal Error", "Cannot give key(s) to recipient - XPID not found.");
}

void giveKeys(boost::shared_ptr<Asset> const& asset, boost::shared_ptr<XPID> const& participant)
{
    KeyDistribution().giveKeys(*asset, *participant);
}

void dropUnsentCopies(Asset const& asset, std::string const& participantUrn)
{
    if (participantUrn == myPID->urn)
        return; // that would be the keys themselves
    std::erase_if(*myKeys, [&](boost::shared_ptr<AssetKey> const& key) {
        return key && key->id == 0 && key->asset == asset.urn && key->participant == participantUrn;
    });
}

std::vector<AssetKey> keysInUse()
{
    std::vector<AssetKey> keys;
    for (boost::shared_ptr<AssetKey> const& key : recordsOf(myKeys))
        if ((key->id != 0 || key->allowed) && key->owner == myPID->urn && key->participant == myPID->urn &&
            !key->isForeign())
            keys.push_back(*key);
    return keys;
}

void keepReplacedKeys(std::vector<AssetKey> const& before)
{
    URNMap<AssetKey> const keys(myKeys, false);
    std::vector<boost::shared_ptr<Asset>> assets;
    for (AssetKey const& key : before) {
        boost::shared_ptr<AssetKey> const successor = keys.record(key.geturn());
        if (!successor || successor->keymaterial == key.keymaterial)
            continue;
        auto const other = boost::make_shared<AssetKey>(key);
        if (successor->assetid == key.assetid && successor->revision <= key.revision) {
            std::swap(successor->keymaterial, other->keymaterial);
            successor->revision = key.revision;
            successor->changed();
        }
        if (findRecord(myKeys, [&](AssetKey const& known) {
                return known.asset == key.asset && known.keymaterial == other->keymaterial && !known.isForeign();
            }))
            continue;
        auto const asset = boost::make_shared<Asset>(); // the service may have lost it, too
        asset->urn = key.asset;
        asset->owner = key.owner;
        other->id = 0;
        other->keysequence = nextSequence(*asset);
        other->changed();
        myKeys->push_back(other);
        assets.push_back(asset);
    }
    // Whoever was shut out since may know the other one. It isn't to be the newest.
    std::ranges::for_each(assets, issueAssetKey);
}

KeyDistribution::KeyDistribution() : known_(myKeys, true)
{
    for (boost::shared_ptr<AssetKey> const& key : recordsOf(myKeys))
        if (key->participant == myPID->urn && key->allowed)
            ownKeys_[key->asset].push_back(key);
}

RecordList<AssetKey> KeyDistribution::keysLackedBy(std::string const& participantUrn, Asset const& asset) const
{
    RecordList<AssetKey> lacked;
    AssetKey wanted;
    wanted.asset = asset.urn;
    wanted.participant = participantUrn;
    if (auto const own = ownKeys_.find(asset.urn); own != ownKeys_.end())
        for (boost::shared_ptr<AssetKey> const& key : own->second) {
            wanted.keysequence = key->keysequence;
            boost::shared_ptr<AssetKey> const known = known_.record(wanted.geturn());
            if (!known || isPlanted(*known, asset))
                lacked.push_back(key);
        }
    return lacked;
}

void KeyDistribution::giveKeys(Asset const& asset, XPID const& participant)
{
    if (!participant.hasItsOwnKey())
        throw DaxelException("Internal Error", "Cannot give key(s) to recipient - XPID not found.");
    for (boost::shared_ptr<AssetKey> const& key : keysLackedBy(participant.urn, asset)) {
        MemPS sessionKey;
        sessionKey.storage = decryptSessionKey(key->keymaterial);
        auto const copy = boost::make_shared<AssetKey>();
        copy->asset = asset.urn;
        copy->owner = myPID->urn;
        copy->participant = participant.urn;
        copy->keysequence = key->keysequence;
        copy->keymaterial = RSAencrypt(sessionKey.storage, participant.pubkey);
        myKeys->push_back(copy);
        known_.insert_or_assign(copy->geturn(), copy);
    }
}

} // namespace DaxelMeta
