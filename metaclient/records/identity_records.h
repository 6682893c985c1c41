// Who is who: the account with its devices and its public identity, and the public identities of others.

#pragma once

#include "records/record_fields.h"

#include <set>

namespace DaxelMeta {

// One installation of the host.
class Device : public RecordOf<Device> {
public:
    char const* stem() const override { return "device"; }
    std::string idstr() const override { return idText(id); }
    std::string geturn() const override { return urn; }

    // While another account was open here, this one's secret was kept from it.
    void inherit(Device const& former)
    {
        if (id == 0 && recovery_code.empty())
            recovery_code = former.recovery_code;
    }

    std::string owner, platform_type, urn, name;
    bool owner_disabled = false;
    std::string record, signature, daxel_version, recovery_code;
    bool allow_access = false;
    int id = 0, ownerid = 0;

    static constexpr std::tuple fields{
        Field("owner", &Device::owner, FieldKind::signedByUser),
        Field("platform_type", &Device::platform_type, FieldKind::signedByUser),
        Field("urn", &Device::urn, FieldKind::signedByUser),
        Field("name", &Device::name, FieldKind::signedByUser),
        Field("owner_disabled", &Device::owner_disabled, FieldKind::signedByUser),
        Field("revision", &Device::revision, FieldKind::signedByUser),
        Field("record", &Device::record, FieldKind::note),
        Field("signature", &Device::signature, FieldKind::sent),
        Field("daxel_version", &Device::daxel_version, FieldKind::sent),
        Field("recovery_code", &Device::recovery_code, FieldKind::sent),
        Field("allow_access", &Device::allow_access, FieldKind::received),
        Field("id", &Device::id, FieldKind::sent),
        Field("ownerid", &Device::ownerid, FieldKind::received),
    };
};

// Counts the changes to an account's data.
class Etag : public RecordOf<Etag> {
public:
    char const* stem() const override { return "etag"; }
    std::string idstr() const override { return idText(id); }

    // Not every service repeats the id that it was asked for.
    bool isIn(Json::Value const& answer, std::string const& askedFor) const override
    {
        return answer.isMember("id") ? RecordOf::isIn(answer, askedFor) : member(answer, "etag").isInt();
    }
    void decode(Json::Value const& in) override
    {
        int const account = id;
        RecordOf::decode(in);
        if (!in.isMember("id"))
            id = account;
    }

    int etag = 0, id = 0;

    static constexpr std::tuple fields{
        Field("etag", &Etag::etag, FieldKind::sent),
        Field("id", &Etag::id, FieldKind::sent),
    };
};

// What an e-mail address leads to before log-in: the sproxy, which the password turns into the key of the SID, and
// where SIDs of that account lie.
class Sproxy : public RecordOf<Sproxy> {
public:
    char const* stem() const override { return "sproxy"; }
    std::string idstr() const override { return email; }

    std::string email, sproxy, url;

    static constexpr std::tuple fields{
        Field("email", &Sproxy::email, FieldKind::sent),
        Field("sproxy", &Sproxy::sproxy, FieldKind::sent),
        Field("url", &Sproxy::url, FieldKind::sent),
    };
};

class User : public RecordOf<User> {
public:
    char const* stem() const override { return "user"; }
    std::string idstr() const override { return idText(id); }
    std::string geturn() const override { return owner; }

    // The service makes it. Nothing in it is signed before the first upload.
    bool isIn(Json::Value const& answer, std::string const& id) const override
    {
        return RecordOf::isIn(answer, id) ||
               (member(answer, "record").empty() && answer.isMember("authenticated") && member(answer, "id").isInt() &&
                (id.empty() || answer["id"].asString() == id));
    }

    // Another device's new password counts, however often this one has changed the record.
    bool mayReplace(User const&) const { return false; }

    std::string owner;
    int etag = 0;         // the change counter that the session was last brought up to
    int expectedEtag = 0; // what the counter has to be if nobody else has changed anything
    bool authenticated = false, allow_access = false, email_pending = false;
    std::string sidurl, sproxy, record, signature;
    std::string newSproxy; // of a new password, until the service has it in "sproxy"
    // By their urns. Requests may be deleted once they are answered, and the service may lose an asset for a while.
    std::set<std::string> requestedAssets;
    int id = 0, ownerid = 0;

    static constexpr std::tuple fields{
        Field("owner", &User::owner, FieldKind::received),
        Field("etag", &User::etag, FieldKind::received),
        Field("expectedEtag", &User::expectedEtag, FieldKind::own),
        Field("authenticated", &User::authenticated, FieldKind::received),
        Field("allow_access", &User::allow_access, FieldKind::received),
        Field("email_pending", &User::email_pending, FieldKind::sent),
        Field("sidurl", &User::sidurl, FieldKind::received),
        Field("sproxy", &User::sproxy, FieldKind::signedByUser),
        Field("revision", &User::revision, FieldKind::signedByUser),
        Field("record", &User::record, FieldKind::note),
        Field("signature", &User::signature, FieldKind::sent),
        Field("newSproxy", &User::newSproxy, FieldKind::own),
        Field("requestedAssets", &User::requestedAssets, FieldKind::ownUnseen),
        Field("id", &User::id, FieldKind::sent),
        Field("ownerid", &User::ownerid, FieldKind::received),
    };
};

std::string urnOfKey(std::string const& publicKey);

// A public identity: the session's own (PID) or somebody's (XPID).
template <class T>
class PublicIdentity : public RecordOf<T> {
public:
    std::string idstr() const override { return idText(id); }
    std::string geturn() const override { return urn; }

    // The service could put another key under an urn, and read what is wrapped for its owner.
    bool hasItsOwnKey() const { return urn == urnOfKey(pubkey); }

    // An identity never gets another key. With one under the user's own number, the service could sign as the user.
    bool isIn(Json::Value const& answer, std::string const& id) const override
    {
        return RecordOf<T>::isIn(answer, id) &&
               (pubkey.empty() || member(member(answer, "record"), "pubkey") == Json::Value(pubkey));
    }

    std::string urn, name, email, pubkey, record, signature;
    int id = 0;

    static constexpr std::tuple fields{
        Field("urn", &PublicIdentity::urn, FieldKind::signedByUser),
        Field("name", &PublicIdentity::name, FieldKind::signedByUser),
        Field("email", &PublicIdentity::email, FieldKind::signedByUser),
        Field("pubkey", &PublicIdentity::pubkey, FieldKind::signedByUser),
        Field("revision", &PublicIdentity::revision, FieldKind::signedByUser),
        Field("record", &PublicIdentity::record, FieldKind::note),
        Field("signature", &PublicIdentity::signature, FieldKind::sent),
        Field("id", &PublicIdentity::id, FieldKind::sent),
    };
};

class PID : public PublicIdentity<PID> {
public:
    char const* stem() const override { return "pid"; }
};

class XPID : public PublicIdentity<XPID> {
public:
    char const* stem() const override { return "xpid"; }
};

boost::shared_ptr<Sproxy> fetchSproxy(std::string const& email);

} // namespace DaxelMeta
