// The account that is open: one in the process. Scripts hold the same records and lists and change them directly.

#pragma once

#include "records/asset_records.h"
#include "records/identity_records.h"
#include "records/secret_identity.h"

#include <boost/make_shared.hpp>
#include <boost/shared_ptr.hpp>

#include <set>
#include <string>
#include <vector>

namespace DaxelMeta {

extern boost::shared_ptr<User> myUser;
extern boost::shared_ptr<PID> myPID;
extern boost::shared_ptr<SID> mySID;
extern boost::shared_ptr<Device> myDevice;
extern boost::shared_ptr<RecordList<Asset>> myAssets;
extern boost::shared_ptr<RecordList<AssetKey>> myKeys;
extern boost::shared_ptr<RecordList<AssetRequest>> myRequests;
extern boost::shared_ptr<RecordList<AssetRight>> myRights;
extern boost::shared_ptr<RecordList<AssetFeature>> myFeatures;
extern boost::shared_ptr<RecordList<XPID>> myXPIDs;

// What the host got last to store.
extern std::vector<boost::shared_ptr<DaxelMetadata>> serialized;
extern std::set<std::string> serialNames;

extern bool _passwordChanged; // elsewhere, as the last sync found

// A new empty object in place of the old one, which whoever else holds it keeps.
template <class T>
void mdClear(boost::shared_ptr<T>& object)
{
    object = boost::make_shared<T>();
}

// Of this installation. It is uploaded once the host has filled it in.
boost::shared_ptr<Device> emptyDevice();

// Leaves the User, the features and the key pair to log-in and account creation, which replace them.
void mdClearAll();

// The password is another one by now. The user has to log in with it.
void endSession();

// Makes a new account's sproxy, and the SID's key to which it leads the password. The next sync uploads both.
void generateSinfo(std::string const& password);

// Steps of the record operations that concern the session.

// Tells the client's own changes from those of others: see sync.
void countOwnChange();

// Makes the next sync read everything.
void demandRefresh();

// With an asset its rights and keys have gone. Kept here, they would let its guests into the next one of that urn.
void forgetGuests(Asset const& deleted);

// After asking for access: the asset's name and its owner are to be seen right away. Never fails.
void fetchRequestedAsset(AssetRequest const& request);

} // namespace DaxelMeta
