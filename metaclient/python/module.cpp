// The module as scripts import it: all functions, and the classes that are no records.
//
// Every call holds the interpreter's lock but for the time that the service takes to answer. So functions that ask it,
// or change the session as a whole, are exclusive.

#include "account/account_creation.h"
#include "account/login.h"
#include "account/password.h"
#include "crypto/password_cipher.h"
#include "crypto/rsa_keys.h"
#include "python/exception_class.h"
#include "python/interpreter.h"
#include "python/list_class.h"
#include "python/record_classes.h"
#include "python/text_conversion.h"
#include "request.h"
#include "session/dataset.h"
#include "session/session.h"
#include "session/session_persistence.h"
#include "session/session_sync.h"
#include "settings.h"
#include "sharing/access_requests.h"
#include "sharing/asset_keys.h"

#include <boost/python.hpp>

using namespace DaxelMeta;
using boost::python::args;
using boost::python::class_;
using boost::python::def;

namespace {

// What help() shows for the whole module, set as __doc__ in fillModule. In a raw string the line
// breaks go to the reader as they stand here. It refers to functions and fields by the names that
// scripts use, so whoever renames one of those has to change it here, too.
constexpr char const* moduleText =
    R"(Client of the metadata service, which holds accounts, shared folders and the keys to them.

The module has one session for the whole process. createAccount or login opens it, and sync brings it into step with the
service. What functions and scripts change in the session is uploaded by the next sync. Dataset lets several accounts
take turns.

A folder is an Asset with keys (AssetKey), each encrypted for one person. Whoever wants access asks for it with the text
of Asset.asAKF (askForAsset, sync), once on each device. The owner's next sync brings an AssetRequest with the
disposition "notify", to be answered by respondToRequest and sync. Of the keys in getMyKeys() for an asset, those that
are allowed may be used, and the one with the highest keysequence is for new data: decryptSessionKey opens it.

The host stores what serializeAll gives it, and opens the next session with restoreAll and login.

Every function that asks the service, or needs an open session, may raise DaxelException. Texts are str or UTF-8 bytes.)";

// Serial and Dataset are held by boost::shared_ptr, so a script object and the C++ side share one
// object. DCSR is held by value: each script makes its own, with its own prefix and status.
void registerClasses()
{
    // Names the first argument in help(), for the constructors and for the methods that take
    // nothing else.
    auto const self = args("self");
    registerList<std::string>("StringVector", "texts");
    registerExceptionClass();
    // The four requests take the SessionLock, one for each call. The attributes take none. When
    // two threads share one DCSR, httpCode may therefore already belong to the other thread's call
    // when it is read, so a DCSR for each thread is easier to handle. The C++ method is called del
    // because delete is a keyword there.
    class_<DCSR>("DCSR", "Requests to the service with the session's access token, for what no function offers.",
                 boost::python::init<>(self))
        .def("get", exclusiveOn<DCSR, &DCSR::get>, args("self", "path"),
             "Sends a GET of prefix + path. Answers a JSON text, and raises DaxelException when it is no\n"
             "success.")
        .def("post", exclusiveOn<DCSR, &DCSR::post>, args("self", "path", "body"),
             "Sends a POST of a JSON text, like get.")
        .def("put", exclusiveOn<DCSR, &DCSR::put>, args("self", "path", "body"),
             "Sends a PUT of a JSON text, like get.")
        .def("delete", exclusiveOn<DCSR, &DCSR::del>, args("self", "path"), "Sends a DELETE, like get.")
        .def_readwrite("prefix", &DCSR::prefix, "What stands before each path: see setPrefix.")
        .def_readwrite("httpCode", &DCSR::httpCode, "The status of the last answer.")
        .def_readwrite("authHeader", &DCSR::authHeader, "The header line with the access token.")
        .def_readwrite("handleChallenges", &DCSR::handleChallenges,
                       "Whether to get a new access token when the service refuses the old one.");
    // The shared pointer makes the element of a SerialList and the object in the script the same
    // Serial: an edit through either is seen through the other. As noncopyable it needs no copy
    // constructor, and Boost.Python registers no conversion that would copy it.
    class_<Serial, boost::shared_ptr<Serial>, boost::noncopyable>(
        "Serial", "A record as the host stores it: see serializeAll.", boost::python::init<>(self))
        .def_readwrite("name", &Serial::name, "Under which the host stores it, in place of an earlier one.")
        .def_readwrite("value", &Serial::value, "The record's text. Empty when the host is to delete the name.");
    // The elements are pointers, so "in" compares which object it is, not what it holds: a second
    // Serial with the same name and value is not found.
    registerList<boost::shared_ptr<Serial>>("SerialList", "Serial objects");
    // With two accounts, each has a Dataset of its own: a.freeze() parks the first, the second
    // logs in and works, then b.freeze() and a.use() change back. Both methods replace the session
    // as a whole, so they wait until no other thread's function is working on it.
    class_<Dataset, boost::shared_ptr<Dataset>, boost::noncopyable>(
        "Dataset", "A place to park the session while another account is at work.", boost::python::init<>(self))
        .def("freeze", exclusiveOn<Dataset, &Dataset::freeze>, self,
             "Takes the session in and leaves an empty one. What was parked here before is gone.")
        .def("use", exclusiveOn<Dataset, &Dataset::use>, self,
             "Makes the parked session the module's. Freeze the one before first, if it is to be kept.");
    // The record classes go into the same module, since the scope that PyInit_daxelmeta has set
    // still holds during this call.
    registerDMClasses();
}

// The functions that work on the session go through exclusive. The two that only tell its state,
// loggedIn and postSyncDidPasswordChange, don't: they answer at once while another thread's sync
// waits for the service, and may be called from a signal handler during a request, where an
// exclusive one raises.
void registerAccountFunctions()
{
    def("createAccount", exclusive<createAccount>, args("email", "name", "password", "unused"),
        "Makes an account and opens it. True when the service has it; a sync completes what may be\n"
        "missing.\n\n"
        "Raises DaxelException with the httpCode 409 when the address has an account. After any other\n"
        "failure try again in the same session: it may hold the only key to the account. The last\n"
        "text is ignored.");
    // The names in args belong to the interface, as scripts may write login(email=...,
    // password=...). Renaming one breaks such calls. The wrapper has the parameters of the C++
    // function, so their number and order have to agree with args.
    def("login", exclusive<login>, args("email", "password"),
        "Opens an account and answers True. A restored session opens without network, too.\n\n"
        "Raises DaxelException of the category \"Password Error\" for a wrong password, and of \"Not\n"
        "Found Error\" for an unknown address.");
    def("loggedIn", loggedIn, "Whether an account is open.");
    def("changePassword", exclusive<changePassword>, args("oldPassword", "newPassword"),
        "Gives the account another password, for all devices.\n\n"
        "Raises DaxelException when the old one still holds; of the category \"Password Error\" when it\n"
        "is wrong, or was changed on another device. If the connection was lost, the next sync may\n"
        "ask for the password that holds.");
    def("findMyPID", exclusive<findMyPID>, args("email", "password"),
        "The second step of login: logs in with the session's SID and answers the user's PID.");
    def("findMySID", exclusive<findMySID>, args("url", "key"),
        "The first step of login: answers the SID that is filed under the key at the url of the\n"
        "account's Sproxy.");
    // Qualified because the system's headers may declare a sync of their own in the global
    // namespace. The plain name would then stand for both, and the template could not deduce which
    // function is meant.
    def("sync", exclusive<DaxelMeta::sync>, args("force"),
        "Uploads what has changed in the session, then reads what has changed elsewhere, or\n"
        "everything if forced to.\n\n"
        "When the password was changed on another device, this logs the session out: ask\n"
        "postSyncDidPasswordChange. Raises DaxelException when the service can't be reached, or\n"
        "refuses a record; then all others are through.");
    def("postSyncDidPasswordChange", postSyncDidPasswordChange,
        "Whether the last sync has found another password. The user has to log in with it.");
    // Without the lock this could run while another thread's sync waits for an answer, and the
    // host would store a session that is only half brought into step.
    def("serializeAll", exclusive<serializeAll>, args("incremental"),
        "The session for the host to store: a SerialList. If incremental, only what has changed since\n"
        "the last such call, with an empty value for each name to delete.\n\n"
        "Store the entries in their order. Then a host that is killed meanwhile loses nothing.");
    // The lock covers one call, not the time between two. A host that stores from several threads
    // has to keep serializeAll, the storing and this call together itself, or it reports the
    // failure of another thread's entries.
    def("changesWereNotSaved", exclusive<changesWereNotSaved>,
        "Tells that the entries of the last serializeAll(True) could not be stored. The next call\n"
        "gives them again.");
    def("restoreAll", exclusive<restoreAll>, args("serials"),
        "Brings a stored session back from a SerialList with all that the host has. Call login to\n"
        "open it.");
}

// Most of these only change the session's lists and leave the sending to the next sync. They are
// exclusive all the same, because a sync of another thread may be in the middle of those lists.
void registerSharingFunctions()
{
    def("findOrAddAsset", exclusive<findOrAddAsset>, args("name", "kind", "cookie"),
        "The Asset of that kind and cookie: the user's own, or one that the user has asked others for.\n"
        "Of several, the one to which the user has had a key longest. If there is none, a new one with\n"
        "its first key, which the next sync uploads.\n\n"
        "The kind is \"dropbox\" for what can be shared. The cookie is the host's own name for the\n"
        "object, such as the path of a folder.");
    // This and AKFToAssetURN are registered without the lock, so they can be used while a request
    // is under way.
    def("generateAssetUrn", generateAssetUrn, args("kind", "cookie", "owner"),
        "The urn of an asset. The owner is the urn of a PID.");
    def("AKFToAssetURN", AKFToAssetURN, args("akf"),
        "The urn of the asset that a text of Asset.asAKF names. Raises DaxelException when it is no\n"
        "such text.");
    def("askForAsset", exclusive<askForAsset>, args("akf"),
        "Asks for access to the asset that a text of Asset.asAKF names. The next sync sends the\n"
        "request.\n\n"
        "Call it on each new device of the user, too, before findOrAddAsset. Where access is granted\n"
        "already it asks nobody, but tells the device that the user wants this asset: others may share\n"
        "one of the same cookie unasked.");
    def("respondToRequest", exclusive<respondToRequest>, args("request", "answer"),
        "Answers an AssetRequest with \"allow\" or \"deny\". The next sync sends the answer and the keys.");
    def("changeAccess", exclusive<changeAccess>, args("right", "access"),
        "Changes an AssetRight to \"allow\" or \"deny\" with the next sync. Withdrawn access makes a new\n"
        "key for the asset; the old ones stay known to the participant.");
}

// The very records and lists of the session: what a script changes in them is changed there.
void registerSessionAccessors()
{
    // The plus turns the lambda into a function pointer, from which Boost.Python can read the
    // signature. The body reads the variable at each call and so gives what the session holds at
    // that time. An attribute set during the import would stay with the first value.
    def(
        "getMyPID", +[] { return myPID; }, "The user's public identity.");
    def(
        "getMySID", +[] { return mySID; }, "The user's secret identity.");
    def(
        "getMyDevice", +[] { return myDevice; }, "This installation. createAccount starts with an empty one.");
    def(
        "getMyUser", +[] { return myUser; }, "The state of the account.");
    // No lock here or for the other accessors: scripts may read and edit records and lists while
    // another thread waits for the service. A for loop goes through a copy of the list, so an
    // asset appended inside the loop comes up only in the next one.
    def(
        "getMyAssets", +[] { return myAssets; }, "The assets that the user owns or has access to, or has asked for.");
    def(
        "getMyKeys", +[] { return myKeys; }, "The keys to those assets, also the copies that the user gave to others.");
    def(
        "getMyRequests", +[] { return myRequests; },
        "Requests for access: the user's own, and others' to be answered.");
    def(
        "getMyRights", +[] { return myRights; }, "Who has access to the assets.");
    def(
        "getMyFeatures", +[] { return myFeatures; }, "What clients have to know to use the assets.");
    def(
        "getMyXPIDs", +[] { return myXPIDs; }, "The public identities of the people involved.");
    // Unlike the records above, this is a plain str made at the call. It doesn't follow the
    // session: ask again after another log-in.
    def(
        "getPubkey", +[] { return pubkey_b64; }, "The user's public key, empty before log-in.");
}

// None of these takes the SessionLock, so they work during another thread's request. They keep the
// interpreter's lock from start to end, however: a key derivation with many iterations holds up
// all other Python threads until it is done.
void registerCryptoFunctions()
{
    def("signText", signText, args("text"), "The user's signature of a text. Raises DaxelException when logged out.");
    def("verifyText", verifyText, args("text", "signature", "publicKey"),
        "Whether the signature of the text was made with the private half of the key.");
    def("verifyMyText", verifyMyText, args("text", "signature"), "Whether the user has signed the text.");
    def("generateSessionKey", generateSessionKey, "A new random key for data, as text.");
    def("encryptSessionKey", encryptSessionKey, args("key", "publicKey"),
        "Encrypts a short text, such as a key, for the owner of the public key.");
    def("decryptSessionKey", decryptSessionKey, args("keyMaterial"), ReturnLenientText(),
        "The key inside AssetKey.keymaterial. Raises DaxelException when logged out, or when it is\n"
        "for somebody else.");
    def("passwordEncrypt", passwordEncrypt, args("text", "password"), "Encrypts a text with a password.");
    // What a wrong password yields is seldom valid UTF-8, and the usual conversion of a
    // std::string to str would raise UnicodeDecodeError for it. Hence a return policy of its own,
    // here and for decryptSessionKey.
    def("passwordDecrypt", passwordDecrypt, args("ciphertext", "password"), ReturnLenientText(),
        "The text that passwordEncrypt has encrypted. A wrong password gives another text, not an\n"
        "error.");
    def("sinfoEncrypt", sinfoEncrypt, args("sinfo", "password"),
        "The sproxy of an account, made from its 32 secret bytes.");
    // The secret may hold any byte values. A byte 0xFF, for instance, occurs nowhere in UTF-8, so
    // the result can't be a str.
    def("sinfoDecrypt", sinfoDecrypt, args("sproxy", "password"), ReturnBytes(), "The secret bytes inside a sproxy.");
    def("sinfoHash", sinfoHash, args("sinfo", "password"), "The key under which the account's SID is filed.");
    // Shared by both derivations, so a script can change from one to the other without touching
    // its arguments.
    auto const derivation = args("password", "salt", "iterations", "length");
    def("PBKDF2_HMAC_SHA1", PBKDF2_HMAC_SHA1, derivation, ReturnBytes(), "Bytes derived from a password.");
    def("PBKDF2_HMAC_SHA256", PBKDF2_HMAC_SHA256, derivation, ReturnBytes(), "Bytes derived from a password.");
}

// Only expireToken takes the SessionLock here. The others can be called at any time, also during a
// request.
void registerClientFunctions()
{
    def("getVersion", getVersion, "Name and version of the module.");
    def("setLogLevel", setLogLevel, args("level"),
        "What the module prints: 0 nothing, 1 odd answers, 2 network trouble, 4 requests (at first),\n"
        "5 their contents. Secrets are masked.");
    def("setPrefix", setPrefix, args("url"), "Sets the address of the service, with a slash at its end.");
    def("setCertFile", setCertFile, args("path"),
        "Sets the file with the authorities that may certify the service, before the first request of\n"
        "the process. The system's count if it is empty.");
    def("setAppVersion", setAppVersion, args("version"),
        "Sets the host's version, which the service is told at log-in.");
    def("setPlatform", setPlatform, args("name"), "Sets the platform, which the service is told at log-in.");
    def("setScopes", setScopes, args("scopes"),
        "Sets what this client is, separated by commas. An AssetFeature for none of that is ignored.");
    def("getScopes", getScopes, "A copy of the scopes.");
    def("ignoreEmailAuth", ignoreEmailAuth, args("ignore"),
        "Whether sync uploads assets and keys also before the user's e-mail address is confirmed.");
    def("expireToken", exclusive<expireToken>,
        "Ends the access token. 0: there was none, 1: it is ended, 2: the service can't be reached.");
    // The four functions from here on tell of the last request of the process, not of the calling
    // thread. With several threads at work, another one's request may have come in between.
    def("lastRequest", lastRequest, ReturnLenientText(), "Method, address and body of the last request.");
    def("lastResponse", lastResponse, ReturnLenientText(), "Body of the last answer.");
    def("lastAuthHeader", lastAuthHeader, "The header line with the access token of the last request.");
    def("lastHTTPCode", lastHTTPCode, "Status of the last answer.");
}

// Runs with the module as the current scope. An exception from any step goes up to
// PyInit_daxelmeta, which makes the import fail with it.
void fillModule()
{
    // Has its effect on what is registered while the object lives, and its destructor puts the
    // former settings back. So it comes first and stays until the end of the function.
    boost::python::docstring_options const texts(true, true, false); // without the C++ signatures
    boost::python::scope().attr("__doc__") = moduleText;
    // Without this a request would keep the interpreter's lock until the service answers, and
    // Ctrl+C would have to wait as well.
    shareInterpreterDuringRequests();
    registerClasses();
    registerAccountFunctions();
    registerSharingFunctions();
    registerSessionAccessors();
    registerCryptoFunctions();
    registerClientFunctions();
}

} // namespace

// Boost.Python's own macro hands the module over after a failure, too, and then the import hides the reason.
PyMODINIT_FUNC PyInit_daxelmeta()
{
    // Static because the module object goes on pointing to it. The size of -1 says that the
    // module's state is in global variables, here the one session, so that it is not made for
    // sub-interpreters.
    static PyModuleDef definition{
        PyModuleDef_HEAD_INIT, "daxelmeta", nullptr, -1, nullptr, nullptr, nullptr, nullptr, nullptr};
    PyObject* const module = PyModule_Create(&definition);
    // True when something went wrong, and then a Python error is set in either case:
    // PyModule_Create sets one when it returns null, and handle_exception turns a C++ exception
    // from the lambda into one.
    bool const hasFailed = !module || boost::python::handle_exception([module] {
        // A handle gives back its reference when it goes. Borrowed adds one first, so the count
        // goes from 1 to 2 and back, and the module is still there to be returned.
        boost::python::handle<> const handle(boost::python::borrowed(module));
        // def and class_ put their names into the current scope. The destructor brings back the
        // former one, also after an exception.
        boost::python::scope const inModule{boost::python::object(handle)};
        fillModule();
    });
    if (!hasFailed)
        return module;
    // Null when the module could not be made at all, hence the X. The null result tells Python to
    // raise the error that is set.
    Py_XDECREF(module);
    return nullptr;
}
