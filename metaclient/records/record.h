// What all objects of the metadata service share: they are read and written under an address of their own, and carry a
// signature of the user who made them.

#pragma once

#include "request.h"

#include <json/value.h>

#include <string>

namespace DaxelMeta {

class DaxelMetadata {
public:
    virtual ~DaxelMetadata() = default;

    // The class's word in addresses: "asset".
    virtual char const* stem() const { return nullptr; }
    // Empty until the service has created the record.
    virtual std::string idstr() const { return {}; }
    // Names the record where ids are not known yet. Lists are merged by it.
    virtual std::string geturn() const { return {}; }

    // Reads the record again, creates, updates and deletes it at the service. A failure leaves it as it was, and so
    // does an answer that isn't the record asked for, which throws as well.
    virtual bool get();
    virtual bool post();
    virtual bool put();
    virtual bool del();

    // The wire form is what the service gets; the local form is what the host stores.
    virtual void encode(Json::Value&, bool /*wire*/) {}
    virtual void decode(Json::Value const&) {}

    // Uploads a record that has changed. True when nothing is left to upload.
    bool sync();

    std::string getSuffix() const;
    std::string toJSON(bool wire);

    // False, with nothing loaded, for anything but a JSON object. Throws for an object with an error "Message".
    bool fromJSON(std::string const& text);
    bool fromJSONValue(Json::Value const& value);

    // From the service, and from the host's store.
    bool update(std::string const& text);
    bool update(Json::Value const& value);
    bool restore(std::string const& text);

    // Scripts pass a flag that changes nothing: all requests are made, and encrypted, alike.
    bool fetch(std::string const& path, bool);
    bool getNoSSL();

    // The first record of a list query.
    bool findOne(std::string const& query);

    bool mark = false;       // the service still lists the record
    bool localDirty = true;  // the host has not stored it as it is
    bool remoteDirty = true; // the service has not accepted it as it is
    std::string signedText;
    bool originator = false; // created by this client
    int revision = 1;

    // What a sync has uploaded isn't gone because its own lists lack it: reads may lag behind.
    int uploadedBySync = 0;
    static inline int currentSync = 1;

protected:
    DaxelMetadata() = default;
    DaxelMetadata(DaxelMetadata const&) = default;
    DaxelMetadata& operator=(DaxelMetadata const&) = default;

    std::string sign(Json::Value const& record);

    static bool isSignedWith(std::string const& publicKey, Json::Value const& record, std::string const& signature);
    static std::string const& keyOfUser();

    // What the signature covers when another version of the client has made it, which knows other members. Else null.
    Json::Value otherForm_;

    mutable std::string checkedKey_; // the last one, since checking takes its time
    mutable bool isByItsHolder_ = false;

    // Whether an answer is a record of this class, and the one with the given id unless that is empty.
    virtual bool isIn(Json::Value const& answer, std::string const& id) const = 0;

    // An upload: what was sent, and the check that the answer is that, which then is loaded.
    Json::Value send(DCSR& request, char const* method, std::string const& path);
    void takeSaved(std::string const& name, Json::Value const& sent, Json::Value const& answer,
                   std::string const& id = {});

    // Loads the answer to an upload. The record may have changed again meanwhile, and then still has to be uploaded.
    virtual void takeAccepted(Json::Value const& answer) = 0;

    // Looks in the answer for what was in the way of an upload. Either takes it over or is made its successor.
    enum class Conflict { unexplained, lost, won };
    virtual Conflict settle(Json::Value const& answer) = 0;

private:
    bool upload(bool isNew, bool mayOverrule = true);
    void expectIn(Json::Value const& answer, std::string const& id) const;

    // What the service has needs no upload. It would be signed for that, and pass for the user's own.
    bool loadAnswer(Json::Value const& answer, std::string const& id = {});
};

// Ids begin at 1.
inline std::string idText(int id)
{
    return id == 0 ? std::string() : std::to_string(id);
}

// What is answered to a list query, which is a list: an odd answer must not pass for an empty one.
Json::Value fetchList(std::string const& path);

// "?$filter=" and the condition that a member has a value, or two members have theirs.
std::string querySuffix(std::string const& key, std::string const& value);
std::string querySuffix(std::string const& key1, std::string const& value1, std::string const& key2,
                        std::string const& value2);

} // namespace DaxelMeta
