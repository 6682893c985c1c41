#include "session/dataset.h"

#include "crypto/rsa_keys.h"
#include "log.h"
#include "request.h"
#include "settings.h"

#include <openssl/crypto.h>

#include <cstdint>

namespace DaxelMeta {

namespace {

// What serialNames was when the live session was left last.
auto namesWhenLeft = boost::make_shared<std::set<std::string>>();

auto liveSession()
{
    return std::tie(prikey_der, pubkey_b64, accessToken, myPID, mySID, myDevice, myUser, myAssets, myKeys, myRequests,
                    myRights, myFeatures, myXPIDs, namesWhenLeft);
}

void startEmptySession()
{
    mdClearAll();
    forgetPrivateKey();
    pubkey_b64.clear();
    mdClear(myUser);
    mdClear(myFeatures);
    mdClear(namesWhenLeft);
}

} // namespace

Dataset::Dataset()
{
    log("created");
}

Dataset::~Dataset()
{
    log("destroyed");
    wipeParkedKey();
}

void Dataset::freeze()
{
    log("freeze");
    wipeParkedKey();
    *namesWhenLeft = serialNames;
    parked_ = liveSession();
    startEmptySession();
}

void Dataset::use()
{
    log("use");
    *namesWhenLeft = serialNames;
    if (!parked_) {
        startEmptySession();
        parked_ = liveSession();
    }
    forgetPrivateKey();
    liveSession() = *parked_;
    // The host may have stored another account meanwhile. From this one's store a former SID still has to go: it would
    // open the session with the former password.
    serialNames.insert(namesWhenLeft->begin(), namesWhenLeft->end());
    setAuthHeader();
}

void Dataset::wipeParkedKey()
{
    if (!parked_)
        return;
    std::string& privateKey = std::get<0>(*parked_);
    OPENSSL_cleanse(privateKey.data(), privateKey.size());
}

void Dataset::log(char const* event) const
{
    logLine(5, "Dataset(%jx) %s", reinterpret_cast<std::uintmax_t>(this), event);
}

} // namespace DaxelMeta
