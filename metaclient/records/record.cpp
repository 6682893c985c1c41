/*
 * Moves records between memory, their JSON texts and the service. The answer to a get, a fetch or
 * a finished upload passes expectIn before a field takes it, and one that doesn't fit throws. An
 * upload also wants its record and signature back as sent; a conflict goes to settle instead.
 * remoteDirty tells sync that an upload is due. localDirty is set by signing, updating and
 * syncing, and cleared by restore.
 */
#include "records/record.h"

#include "crypto/rsa_keys.h"
#include "daxel_exception.h"
#include "json.h"
#include "request.h"
#include "session/session.h"
#include "settings.h"
#include "text_coding.h"

#include <boost/algorithm/string/replace.hpp>

namespace DaxelMeta {

namespace {

// A quote in the value must not end it, or the rest would become part of the filter.
std::string condition(std::string const& key, std::string const& value)
{
    // The value O'Neil for name gives name eq 'O''Neil'.
    return key + " eq '" + boost::replace_all_copy(value, "'", "''") + "'";
}

// Some services answer an error as if it were a record.
void expectNoError(Json::Value const& answer)
{
    if (member(answer, "Message").isString())
        throw DaxelException("HTTP Error", textMember(answer, "Message"));
}

// What the user has asked for only this client can tell. The service might have others whose folder it is to trust.
bool decidesForUser(Json::Value const& answer)
{
    return answer.isMember("requestedAssets");
}

} // namespace

bool DaxelMetadata::get()
{
    DCSR request;
    request.get(getSuffix());
    return loadAnswer(request.takeAnswer(), idstr());
}

bool DaxelMetadata::post()
{
    return upload(true);
}

bool DaxelMetadata::put()
{
    return upload(false);
}

bool DaxelMetadata::upload(bool isNew, bool mayOverrule)
{
    DCSR request;
    Json::Value const sent =
        isNew ? send(request, "POST", std::string(stem()) + "/") : send(request, "PUT", getSuffix());
    Json::Value const answer = request.takeAnswer();
    if (request.conflict) {
        Conflict const conflict = readAnswer([&] { return settle(answer); });
        // Goes up again as a PUT, also after a POST. mayOverrule is false then, so a second win
        // throws instead of going round again.
        if (conflict == Conflict::won && mayOverrule)
            return upload(false, false);
        if (conflict != Conflict::lost)
            throw *request.conflict;
        if (!isNew)
            countOwnChange(); // in place of the one that was in the way, and is known now
        return true;
    }

    takeSaved(stem(), sent, answer, isNew ? std::string() : idstr());
    // A POST answered with 200, say, leaves originator false, and the change isn't counted.
    if (isNew)
        originator = request.httpCode == 201;
    if (AssetRequest const* const assetRequest = dynamic_cast<AssetRequest*>(this); assetRequest && isNew)
        fetchRequestedAsset(*assetRequest);
    else if (originator || !isNew)
        countOwnChange();
    return true;
}

bool DaxelMetadata::del()
{
    DCSR().del(getSuffix());
    if (Asset const* const asset = dynamic_cast<Asset*>(this))
        forgetGuests(*asset);
    else
        countOwnChange();
    return true;
}

Json::Value DaxelMetadata::send(DCSR& request, char const* method, std::string const& path)
{
    Json::Value record(Json::objectValue);
    encode(record, true);
    std::string const body = compactText(record);
    request.transact(method, path, &body);
    return record;
}

void DaxelMetadata::takeSaved(std::string const& name, Json::Value const& sent, Json::Value const& answer,
                              std::string const& id)
{
    // Both checks come before takeAccepted, so an answer that differs leaves the fields alone.
    expectIn(answer, id);
    if (member(answer, "record") != member(sent, "record") || member(answer, "signature") != member(sent, "signature"))
        throw oddAnswer("Server did not save " + name + " change");
    readAnswer([&] { takeAccepted(answer); });
}

// A record with nothing to upload gives true without a request. Otherwise the result is whether
// the upload has cleared remoteDirty.
bool DaxelMetadata::sync()
{
    if (remoteDirty && (idstr().empty() ? post() : put())) {
        localDirty = true;
        uploadedBySync = currentSync;
    }
    return !remoteDirty;
}

// An asset with the idstr 7 gives asset/7/, one with an empty idstr asset/. An id may be an e-mail
// address, hence the encoding.
std::string DaxelMetadata::getSuffix() const
{
    std::string const path = std::string(stem()) + "/";
    std::string const id = idstr();
    return id.empty() ? path : path + urlencode(id) + "/";
}

std::string DaxelMetadata::toJSON(bool wire)
{
    Json::Value value(Json::objectValue);
    if (!wire) {
        value["remoteDirty"] = remoteDirty;
        value["originator"] = originator;
    }
    encode(value, wire);
    return compactText(value);
}

bool DaxelMetadata::fromJSON(std::string const& text)
{
    Json::Value value;
    return parse(text, value) && fromJSONValue(value);
}

bool DaxelMetadata::fromJSONValue(Json::Value const& value)
{
    if (!value.isObject())
        return false;
    expectNoError(value);
    // Both flags are read before decode and set after it, so nothing that decode does to them
    // lasts. A missing one keeps its value.
    bool const isDirty = value.get("remoteDirty", remoteDirty).asBool();
    bool const isOriginator = value.get("originator", originator).asBool();
    decode(value);
    remoteDirty = isDirty;
    originator = isOriginator;
    return true;
}

bool DaxelMetadata::update(std::string const& text)
{
    Json::Value value;
    parse(text, value);
    return update(value);
}

// Unlike restore, drops a remoteDirty that the text brings, and marks the record as changed
// locally.
bool DaxelMetadata::update(Json::Value const& value)
{
    bool const loaded = fromJSONValue(value);
    remoteDirty = false;
    localDirty = true;
    return loaded;
}

// A remoteDirty in the text stays, so an upload that was due when it was written is still due.
bool DaxelMetadata::restore(std::string const& text)
{
    bool const loaded = fromJSON(text);
    localDirty = false;
    return loaded;
}

bool DaxelMetadata::fetch(std::string const& path, bool)
{
    DCSR request;
    request.get(path);
    return loadAnswer(request.takeAnswer());
}

bool DaxelMetadata::getNoSSL()
{
    return fetch(getSuffix(), true);
}

// Takes the first match and ignores others. False means that there was none; an odd first one
// throws.
bool DaxelMetadata::findOne(std::string const& query)
{
    Json::Value const list = fetchList(std::string(stem()) + "/" + query);
    return !list.empty() && loadAnswer(list[0]);
}

bool DaxelMetadata::loadAnswer(Json::Value const& answer, std::string const& id)
{
    expectIn(answer, id);
    readAnswer([&] { return fromJSONValue(answer); });
    // Has to follow fromJSONValue, which keeps a former remoteDirty if the answer has none.
    // Otherwise sync would upload what was just fetched.
    remoteDirty = false;
    return true;
}

void DaxelMetadata::expectIn(Json::Value const& answer, std::string const& id) const
{
    expectNoError(answer);
    // isObject has to come first, as JsonCpp's isMember fails on an array.
    if (!answer.isObject() || !isIn(answer, id) || decidesForUser(answer))
        throw oddAnswer("HTTP Response is malformed");
}

std::string DaxelMetadata::sign(Json::Value const& record)
{
    signedText = signableText(record);
    std::string const signature = signText(signedText);
    localDirty = true;
    return signature;
}

bool DaxelMetadata::isSignedWith(std::string const& publicKey, Json::Value const& record, std::string const& signature)
{
    try {
        return verifyText(signableText(record), signature, publicKey);
    } catch (DaxelException const&) {
        return false; // the key is none
    }
}

// Needs myPID to be set. The reference lasts no longer than that identity.
std::string const& DaxelMetadata::keyOfUser()
{
    return myPID->pubkey;
}

Json::Value fetchList(std::string const& path)
{
    DCSR request;
    request.get(path);
    Json::Value const answer = request.takeAnswer();
    expectNoError(answer);
    if (!answer.isArray())
        throw oddAnswer("HTTP Response is malformed");
    for (Json::Value const& element : answer) {
        if (!element.isObject())
            throw oddAnswer("HTTP Response is malformed");
        // With an id it counts as a record, whatever its Message says. One error among the
        // elements fails the whole list.
        if (!element.isMember("id"))
            expectNoError(element);
    }
    return answer;
}

std::string querySuffix(std::string const& key, std::string const& value)
{
    return "?$filter=" + urlencode(condition(key, value));
}

std::string querySuffix(std::string const& key1, std::string const& value1, std::string const& key2,
                        std::string const& value2)
{
    // Appending works because the encoding goes character by character: name eq 'a' and app eq 'b'
    // comes out as if encoded whole.
    return querySuffix(key1, value1) + urlencode(" and " + condition(key2, value2));
}

} // namespace DaxelMeta
