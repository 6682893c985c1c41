#pragma once

#include "records/identity_records.h"
#include "records/secret_identity.h"

#include <boost/shared_ptr.hpp>

#include <string>

namespace DaxelMeta {

// Opens the session with the password: the restored one, if it is that of the e-mail address and the password was not
// changed since, else the one that the service has. The former works without network.
bool login(std::string const& email, std::string const& password);

// Replaces the session by the account as the service has it. If that fails, the session stays as it was, logged out.
void importAccount(std::string const& email, std::string const& password);

// The steps of that, each making its record the session's.
boost::shared_ptr<SID> findMySID(std::string const& url, std::string const& key);
boost::shared_ptr<PID> findMyPID(std::string const& email, std::string const& password);

bool loggedIn();

// Whether the last sync found the password changed by another client. The user has to log in with the new one.
bool postSyncDidPasswordChange();

} // namespace DaxelMeta
