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

namespace python = boost::python;
using namespace DaxelMeta;

namespace {

void registerClasses()
{
    registerList<std::string>("StringVector");
    registerExceptionClass();
    python::class_<DCSR>("DCSR")
        .def("get", exclusiveOn<DCSR, &DCSR::get>)
        .def("post", exclusiveOn<DCSR, &DCSR::post>)
        .def("put", exclusiveOn<DCSR, &DCSR::put>)
        .def("delete", exclusiveOn<DCSR, &DCSR::del>)
        .def_readwrite("prefix", &DCSR::prefix)
        .def_readwrite("httpCode", &DCSR::httpCode)
        .def_readwrite("authHeader", &DCSR::authHeader)
        .def_readwrite("handleChallenges", &DCSR::handleChallenges);
    python::class_<Serial, boost::shared_ptr<Serial>, boost::noncopyable>("Serial")
        .def_readwrite("name", &Serial::name)
        .def_readwrite("value", &Serial::value);
    registerList<boost::shared_ptr<Serial>>("SerialList");
    python::class_<Dataset, boost::shared_ptr<Dataset>, boost::noncopyable>("Dataset")
        .def("freeze", exclusiveOn<Dataset, &Dataset::freeze>)
        .def("use", exclusiveOn<Dataset, &Dataset::use>);
    registerDMClasses();
}

void registerAccountFunctions()
{
    python::def("createAccount", exclusive<createAccount>);
    python::def("login", exclusive<login>);
    python::def("loggedIn", loggedIn);
    python::def("changePassword", exclusive<changePassword>);
    python::def("findMyPID", exclusive<findMyPID>);
    python::def("findMySID", exclusive<findMySID>);
    python::def("sync", exclusive<DaxelMeta::sync>);
    python::def("postSyncDidPasswordChange", postSyncDidPasswordChange);
    python::def("serializeAll", exclusive<serializeAll>);
    python::def("changesWereNotSaved", exclusive<changesWereNotSaved>);
    python::def("restoreAll", exclusive<restoreAll>);
}

void registerSharingFunctions()
{
    python::def("findOrAddAsset", exclusive<findOrAddAsset>);
    python::def("generateAssetUrn", generateAssetUrn);
    python::def("AKFToAssetURN", AKFToAssetURN);
    python::def("askForAsset", exclusive<askForAsset>);
    python::def("respondToRequest", exclusive<respondToRequest>);
    python::def("changeAccess", exclusive<changeAccess>);
}

// The very records and lists of the session: what a script changes in them is changed there.
void registerSessionAccessors()
{
    python::def(
        "getMyPID", +[] { return myPID; });
    python::def(
        "getMySID", +[] { return mySID; });
    python::def(
        "getMyDevice", +[] { return myDevice; });
    python::def(
        "getMyUser", +[] { return myUser; });
    python::def(
        "getMyAssets", +[] { return myAssets; });
    python::def(
        "getMyKeys", +[] { return myKeys; });
    python::def(
        "getMyRequests", +[] { return myRequests; });
    python::def(
        "getMyRights", +[] { return myRights; });
    python::def(
        "getMyFeatures", +[] { return myFeatures; });
    python::def(
        "getMyXPIDs", +[] { return myXPIDs; });
    python::def(
        "getPubkey", +[] { return pubkey_b64; });
}

void registerCryptoFunctions()
{
    python::def("signText", signText);
    python::def("verifyText", verifyText);
    python::def("verifyMyText", verifyMyText);
    python::def("generateSessionKey", generateSessionKey);
    python::def("encryptSessionKey", encryptSessionKey);
    python::def("decryptSessionKey", decryptSessionKey, ReturnLenientText());
    python::def("passwordEncrypt", passwordEncrypt);
    python::def("passwordDecrypt", passwordDecrypt, ReturnLenientText());
    python::def("sinfoEncrypt", sinfoEncrypt);
    python::def("sinfoDecrypt", sinfoDecrypt, ReturnBytes());
    python::def("sinfoHash", sinfoHash);
    python::def("PBKDF2_HMAC_SHA1", PBKDF2_HMAC_SHA1, ReturnBytes());
    python::def("PBKDF2_HMAC_SHA256", PBKDF2_HMAC_SHA256, ReturnBytes());
}

void registerClientFunctions()
{
    python::def("getVersion", getVersion);
    python::def("setLogLevel", setLogLevel);
    python::def("setPrefix", setPrefix);
    python::def("setCertFile", setCertFile);
    python::def("setAppVersion", setAppVersion);
    python::def("setPlatform", setPlatform);
    python::def("setScopes", setScopes);
    python::def("getScopes", getScopes);
    python::def("ignoreEmailAuth", ignoreEmailAuth);
    python::def("expireToken", exclusive<expireToken>);
    python::def("lastRequest", lastRequest, ReturnLenientText());
    python::def("lastResponse", lastResponse, ReturnLenientText());
    python::def("lastAuthHeader", lastAuthHeader);
    python::def("lastHTTPCode", lastHTTPCode);
}

} // namespace

BOOST_PYTHON_MODULE(daxelmeta)
{
    shareInterpreterDuringRequests();
    registerClasses();
    registerAccountFunctions();
    registerSharingFunctions();
    registerSessionAccessors();
    registerCryptoFunctions();
    registerClientFunctions();
}
