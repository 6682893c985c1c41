/*
 * Finds the help text for a record's field in one constant table. An entry's name is either a bare
 * field, which serves all classes that have such a field, or class, dot and field, which serves
 * that class alone. textOfField tries the longer form first, so a class replaces a shared text
 * simply by having an entry of its own. A field found under neither name ends in an exception, not
 * in an empty text.
 */
#include "python/field_texts.h"

#include <algorithm>
#include <iterator>
#include <stdexcept>
#include <string_view>

namespace DaxelMeta {

namespace {

// Of one class, or else of all classes that have a field of the name.
constexpr struct {
    // Compared whole and with case. The order of entries matters only between equal names, where
    // the first would win. "User.id" and "id" are different names, so they can stand side by side.
    std::string_view name;
    // Points to a literal, so it stays valid for the whole run and nobody frees it. Neighbouring
    // literals are joined with nothing between them: a text that goes on in the next one needs its
    // line feed or blank inside the quotes.
    char const* text;
} texts[] = {
    {"allow_access", "Whether the service lets it in. Set by the service."},
    {"asset", "The urn of the Asset."},
    {"assetid", "The id of the Asset. Set by the service."},
    {"email", "The e-mail address."},
    {"id", "The service's number for the record, 0 before its first upload."},
    {"name", "What people call it."},
    {"owner", "The urn of the owner's PID."},
    {"ownerid", "The id of the owner's PID. Set by the service."},
    {"participant", "The urn of the participant's PID."},
    {"participantid", "The id of the participant's PID. Set by the service."},
    {"pubkey", "The public key. Keys are wrapped for it, and signatures checked with it."},
    {"record", "Free for scripts: neither uploaded nor stored."},
    {"revision", "Counts the changes to the record. Of two versions the newer one wins."},
    {"signature", "Signature of the record's maker. Empty after changed() until it is signed again."},
    {"sproxy", "Leads from the password to the key of the SID."},

    {"Device.urn", "The host's own name for this installation. The service is told it at log-in."},
    {"Device.platform_type", "The operating system."},
    {"Device.owner_disabled", "Whether the owner has shut the device out."},
    {"Device.daxel_version", "The version of the host."},
    {"Device.recovery_code", "A secret of the host."},
    {"Etag.etag", "How often the account's data have changed."},
    {"Etag.id", "The id of the account's PID."},
    {"Sproxy.url", "Where the account's SID is filed."},
    {"User.id", "The id of the account's PID."},
    {"User.etag", "The count of changes that the session was last brought up to."},
    {"User.expectedEtag", "What that count is if nobody else has changed anything. Otherwise the next sync\n"
                          "reads all."},
    {"User.authenticated", "Whether the e-mail address is confirmed. Assets and their keys are uploaded only\n"
                           "then."},
    {"User.email_pending", "Whether an e-mail address waits to be confirmed."},
    {"User.sidurl", "Where the account's SID is filed. Set by the service."},
    {"User.newSproxy", "The sproxy of a new account that is still to be uploaded."},
    {"PID.urn", "Names the person in other records. It is made from the public key."},
    {"XPID.urn", "Names the person in other records. It is made from the public key."},
    {"SID.id", "The key under which the service has it, empty before its first upload."},
    {"SID.shash", "The key under which it belongs, as the password gives it."},
    {"SID.prikey", "The private key, encrypted with the password."},
    {"SID.version", "The format of the private key: \"V2\"."},
    {"Asset.urn", "Names the asset in other records."},
    {"Asset.object_kind", "\"dropbox\" for what can be shared, \"priv\" for the user's private asset. The session\n"
                          "keeps no other kinds."},
    {"Asset.object_cookie", "The host's own name for the object, such as the path of a folder."},
    {"Asset.compatibility", "The upgradeState in words."},
    {"Asset.upgradeState", "Whether the asset asks for a newer client: 0 no, 1 optionally, 2 preferably, 3 to\n"
                           "write, 4 always. From 3 on its keys are not allowed."},
    {"AssetRight.access", "\"allow\" or \"deny\". To change it call changeAccess, which sees to the keys."},
    {"AssetKey.keysequence", "Counts up with each new key of the asset. The highest one is for new data."},
    {"AssetKey.keymaterial", "The key, encrypted for the participant: see decryptSessionKey."},
    {"AssetKey.allowed", "Whether the user may use the key. Worked out by sync."},
    {"AssetRequest.pAsset", "The Asset, or None when the session doesn't have it."},
    {"AssetRequest.disposition",
     "What the request means to the user, as sync works it out. Others' requests: \"notify\"\n"
     "(the user has to answer), \"answered\" or \"pending\" (somebody else has to). Own ones:\n"
     "\"waiting\" or \"delete\" (it is answered and can go)."},
    {"AssetFeature.scope", "Which clients it concerns, separated by commas: see setScopes. Empty for all."},
    {"AssetFeature.compatibility",
     "How much it matters to a client that doesn't know it: \"Optional\", \"Suggested\",\n"
     "\"ReadOnly\" or \"Mandatory\"."},
    {"AppData.app", "The application."},
    {"AppData.value", "Any text."},
};

} // namespace

// Both names must be spelled as in the table. The result is never null and stays the table's own.
char const* textOfField(std::string const& recordClass, std::string const& field)
{
    // The order lets the special text win. "User" and "id" find "User.id" in the first round;
    // "Asset" and "id" find no "Asset.id" and get the shared "id" in the second.
    for (std::string const& name : {(recordClass + ".").append(field), field}) {
        auto const* const found = std::ranges::find(texts, name, [](auto const& entry) { return entry.name; });
        if (found != std::end(texts))
            return found->text;
    }
    // Reached when both rounds found nothing, as for "Asset" and "etag", since the table has only
    // "Etag.etag" and "User.etag". The message shows the pair in the form that an entry for this
    // class would have as its name.
    throw std::logic_error("There is no help text for " + recordClass + '.' + field);
}

} // namespace DaxelMeta
