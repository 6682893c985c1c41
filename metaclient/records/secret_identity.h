// The private key under the password. It lies outside the prefix, where the account's Sproxy says, under a key that
// only the password gives.

#pragma once

#include "records/record_fields.h"

namespace DaxelMeta {

class SID : public RecordOf<SID> {
public:
    char const* stem() const override { return "sid"; }
    std::string idstr() const override { return id; }
    std::string geturn() const override { return shash; }

    bool post() override;
    bool put() override;
    bool del() override;

    // Files it under its key, in the place of the one whose key the id still holds, or without an id as the account's
    // first. An account has one SID, so that from then on only this one's password opens it. What lies where, only the
    // answers to uploads say, as reads may lag behind. False when the place is gone, mostly because another SID has
    // taken it: then nothing has changed.
    bool fileIn(std::string const& folder);

    // For services that leave the one before under its key: takes its place there, where that password doesn't open it.
    void sealOther(std::string const& key, std::string const& folder) const;

    // As the user has made it. What the service makes of one opens nothing. Not every service gives the signature back.
    bool belongsUnder(std::string const& key) const { return shash == key && (signature.empty() || !isForeign()); }

    // On success the private key becomes the session's.
    bool decryptOK(std::string const& password);

    std::string id;    // the key under which the service has it
    std::string shash; // the key under which it belongs
    std::string prikey, version, record, signature;
    std::string otherKey; // under which another password's SID may lie, too: nobody has seen the end of a change

    static constexpr std::tuple fields{
        Field("id", &SID::id, FieldKind::sent),
        Field("prikey", &SID::prikey, FieldKind::signedByUser),
        Field("version", &SID::version, FieldKind::signedByUser),
        Field("shash", &SID::shash, FieldKind::signedByUser),
        Field("revision", &SID::revision, FieldKind::signedByUser),
        Field("record", &SID::record, FieldKind::note),
        Field("signature", &SID::signature, FieldKind::sent),
        Field("otherKey", &SID::otherKey, FieldKind::ownUnseen),
    };

private:
    bool takePlaceIn(std::string const& folder);
    bool replace(std::string const& folder);
    boost::shared_ptr<SID> upload(std::string const& folder, bool mayRepeat = true); // as it is answered
    bool isDamagedIn(std::string const& folder) const;
    bool isSameRecord(SID const& other) const;
};

// A whole URL, not a path under the prefix.
std::string makeSIDURL(std::string const& base, std::string const& key);

boost::shared_ptr<SID> fetchSID(std::string const& url, std::string const& key);

// Null when nothing lies under the key. It may be damaged, or belong under another one.
boost::shared_ptr<SID> findSID(std::string const& url, std::string const& key);

bool isFiled(std::string const& key, std::string const& url);

// Whether one lies there that opens nothing.
bool isDamaged(std::string const& key, std::string const& url);

} // namespace DaxelMeta
