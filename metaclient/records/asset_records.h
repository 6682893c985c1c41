// What a user protects and shares, with whom, and the keys to it.
//
// Assets, owners and participants are named by their urns inside the records. The numbers beside them are the
// service's.

#pragma once

#include "records/record_fields.h"

#include <map>

namespace DaxelMeta {

// One protected object. The host knows it by kind and cookie.
class Asset : public RecordOf<Asset> {
public:
    char const* stem() const override { return "asset"; }
    std::string idstr() const override { return idText(id); }
    std::string geturn() const override { return urn; }

    // Or the service could make somebody else the owner, who would choose the keys.
    static constexpr bool mayHaveOlderSignature = false;

    bool outlives(Asset const& listed) const { return isReplacedByOthers(listed); }

    // The text that names the asset to another user, who asks for access with it.
    std::string asAKF() const;

    std::string owner, name, urn, object_kind, object_cookie, record, signature, compatibility;
    int upgradeState = 0; // 0 (none needed) to 4 (useless without)
    int id = 0, ownerid = 0;

    // How often this process has let each guest in or shut him out. A list that lags behind may hide the right. The
    // next one still counts as newer.
    std::map<std::string, int> decisions;

    static constexpr std::tuple fields{
        Field("owner", &Asset::owner, FieldKind::signedByUser),
        Field("name", &Asset::name, FieldKind::signedByUser),
        Field("urn", &Asset::urn, FieldKind::signedByUser),
        Field("object_kind", &Asset::object_kind, FieldKind::signedByUser),
        Field("object_cookie", &Asset::object_cookie, FieldKind::signedByUser),
        Field("revision", &Asset::revision, FieldKind::signedByUser),
        Field("record", &Asset::record, FieldKind::note),
        Field("signature", &Asset::signature, FieldKind::sent),
        Field("compatibility", &Asset::compatibility, FieldKind::own),
        Field("upgradeState", &Asset::upgradeState, FieldKind::ownInMemory),
        Field("id", &Asset::id, FieldKind::sent),
        Field("ownerid", &Asset::ownerid, FieldKind::received),
    };
};

class AssetRight : public RecordOf<AssetRight> {
public:
    char const* stem() const override { return "assetright"; }
    std::string idstr() const override { return idText(id); }
    std::string geturn() const override { return asset + "-" + participant; }

    // What the user has decided lately isn't undone by an earlier answer of the service. One that was made anew counts
    // its revisions from the start; but no signature covers the id, so that doesn't do to let somebody in again.
    bool outlives(AssetRight const& listed) const
    {
        bool const isWithdrawn = access == "deny" && listed.access != "deny";
        return (id == listed.id || isWithdrawn) && isNewerThan(listed) && !isForeign();
    }
    bool mayReplace(AssetRight const& theirs) const { return isNewerThan(theirs) || theirs.isForeign(); }

    // A process that is killed forgets which revisions it has given, and one that knows nothing of the other right
    // begins anew. In doubt the one counts that can be undone.
    bool isNewerThan(AssetRight const& other) const
    {
        bool const isDoubtful = revision == other.revision || id == 0;
        return revision > other.revision || (isDoubtful && access == "deny" && other.access != "deny");
    }

    std::string asset, owner, participant;
    std::string access; // "allow" or "deny"
    std::string record, signature;
    int id = 0, assetid = 0, ownerid = 0, participantid = 0;

    static constexpr std::tuple fields{
        Field("asset", &AssetRight::asset, FieldKind::signedByUser),
        Field("owner", &AssetRight::owner, FieldKind::signedByUser),
        Field("participant", &AssetRight::participant, FieldKind::signedByUser),
        Field("access", &AssetRight::access, FieldKind::signedByUser),
        Field("revision", &AssetRight::revision, FieldKind::signedByUser),
        Field("record", &AssetRight::record, FieldKind::note),
        Field("signature", &AssetRight::signature, FieldKind::sent),
        Field("id", &AssetRight::id, FieldKind::sent),
        Field("assetid", &AssetRight::assetid, FieldKind::received),
        Field("ownerid", &AssetRight::ownerid, FieldKind::received),
        Field("participantid", &AssetRight::participantid, FieldKind::received),
    };
};

// One of an asset's session keys, wrapped for one participant.
class AssetKey : public RecordOf<AssetKey> {
public:
    char const* stem() const override { return "assetkey"; }
    std::string idstr() const override { return idText(id); }
    std::string geturn() const override { return asset + "-" + participant + "-" + std::to_string(keysequence); }

    // What older clients have wrapped can't be opened here either. So a key with their signature is of no use but to
    // somebody who has made it up.
    static constexpr bool mayHaveOlderSignature = false;

    // Copies for others are made anew, if they are still to have them.
    bool outlives(AssetKey const& listed) const { return participant == owner && isReplacedByOthers(listed); }

    // Files may be encrypted with a key that the user was allowed to use. Whoever has uploaded another one of the same
    // number still has that.
    bool mayReplace(AssetKey const& theirs) const
    {
        bool const isInUse = allowed && participant == owner && keymaterial != theirs.keymaterial;
        return isInUse || RecordOf::mayReplace(theirs);
    }

    std::string asset, owner, participant;
    int keysequence = 0; // counts up with each new key of the asset
    std::string keymaterial, record, signature;
    bool allowed = false; // the user may use the key, and pass it on
    int id = 0, assetid = 0, ownerid = 0, participantid = 0;

    static constexpr std::tuple fields{
        Field("asset", &AssetKey::asset, FieldKind::signedByUser),
        Field("owner", &AssetKey::owner, FieldKind::signedByUser),
        Field("participant", &AssetKey::participant, FieldKind::signedByUser),
        Field("keysequence", &AssetKey::keysequence, FieldKind::signedByUser),
        Field("keymaterial", &AssetKey::keymaterial, FieldKind::signedByUser),
        Field("revision", &AssetKey::revision, FieldKind::signedByUser),
        Field("record", &AssetKey::record, FieldKind::note),
        Field("signature", &AssetKey::signature, FieldKind::sent),
        Field("allowed", &AssetKey::allowed, FieldKind::own),
        Field("id", &AssetKey::id, FieldKind::sent),
        Field("assetid", &AssetKey::assetid, FieldKind::received),
        Field("ownerid", &AssetKey::ownerid, FieldKind::received),
        Field("participantid", &AssetKey::participantid, FieldKind::received),
    };
};

// Has the urn of the right that answers it.
class AssetRequest : public RecordOf<AssetRequest> {
public:
    char const* stem() const override { return "assetrequest"; }
    std::string idstr() const override { return idText(id); }
    std::string geturn() const override { return asset + "-" + participant; }

    // Or anybody could ask in the user's name for a folder that they want the user to trust.
    static constexpr bool mayHaveOlderSignature = false;

    std::string asset, participant, record, signature;
    boost::shared_ptr<Asset> pAsset; // the session's, when it holds it
    std::string disposition;         // "waiting", "delete", "answered", "notify" or "pending"
    int id = 0, assetid = 0, participantid = 0;

    static constexpr std::tuple fields{
        Field("asset", &AssetRequest::asset, FieldKind::signedByUser),
        Field("participant", &AssetRequest::participant, FieldKind::signedByUser),
        Field("revision", &AssetRequest::revision, FieldKind::signedByUser),
        Field("record", &AssetRequest::record, FieldKind::note),
        Field("signature", &AssetRequest::signature, FieldKind::sent),
        Field("pAsset", &AssetRequest::pAsset, FieldKind::ownInMemory),
        Field("disposition", &AssetRequest::disposition, FieldKind::ownDerived),
        Field("id", &AssetRequest::id, FieldKind::sent),
        Field("assetid", &AssetRequest::assetid, FieldKind::received),
        Field("participantid", &AssetRequest::participantid, FieldKind::received),
    };
};

// Something about an asset that older clients don't know.
class AssetFeature : public RecordOf<AssetFeature> {
public:
    char const* stem() const override { return "assetfeature"; }
    std::string idstr() const override { return idText(id); }
    std::string geturn() const override { return asset + "-" + name + "-" + scope; }

    // Whether its scope is empty or names one of the configured scopes.
    bool appliesToMe() const;

    std::string asset, owner, name, scope, compatibility, record, signature;
    int id = 0, assetid = 0, ownerid = 0;

    static constexpr std::tuple fields{
        Field("asset", &AssetFeature::asset, FieldKind::signedByUser),
        Field("owner", &AssetFeature::owner, FieldKind::signedByUser),
        Field("name", &AssetFeature::name, FieldKind::signedByUser),
        Field("scope", &AssetFeature::scope, FieldKind::signedByUser),
        Field("compatibility", &AssetFeature::compatibility, FieldKind::signedByUser),
        Field("revision", &AssetFeature::revision, FieldKind::signedByUser),
        Field("record", &AssetFeature::record, FieldKind::note),
        Field("signature", &AssetFeature::signature, FieldKind::sent),
        Field("id", &AssetFeature::id, FieldKind::sent),
        Field("assetid", &AssetFeature::assetid, FieldKind::received),
        Field("ownerid", &AssetFeature::ownerid, FieldKind::received),
    };
};

// A value that an application keeps on an asset.
class AppData : public RecordOf<AppData> {
public:
    char const* stem() const override { return "appdata"; }
    std::string idstr() const override { return idText(id); }
    std::string geturn() const override { return app + "-" + owner + "-" + asset + "-" + name; }

    std::string app, owner, asset, name, value, record, signature;
    int id = 0, ownerid = 0, assetid = 0;

    static constexpr std::tuple fields{
        Field("app", &AppData::app, FieldKind::signedByUser),
        Field("owner", &AppData::owner, FieldKind::signedByUser),
        Field("asset", &AppData::asset, FieldKind::signedByUser),
        Field("name", &AppData::name, FieldKind::signedByUser),
        Field("value", &AppData::value, FieldKind::signedByUser),
        Field("revision", &AppData::revision, FieldKind::signedByUser),
        Field("record", &AppData::record, FieldKind::note),
        Field("signature", &AppData::signature, FieldKind::sent),
        Field("id", &AppData::id, FieldKind::sent),
        Field("ownerid", &AppData::ownerid, FieldKind::received),
        Field("assetid", &AppData::assetid, FieldKind::received),
    };
};

} // namespace DaxelMeta
