// How a password opens the account, and how it is changed.
//
// An e-mail address leads to the account's sproxy, and the sproxy leads each password to another key. Under the key of
// the right one lies the SID. So a change leaves the sproxy as it is: the SID is encrypted anew and filed under the key
// to which the same sproxy leads the new password, in the place of the one before. That single request is the change.
// Before it the old password opens the account on every device, after it the new one, whoever dies and whatever was
// stored. Of two changes at the same time one finds the place taken, and fails.
//
// Some services leave the SID before under its key as well. There the change moves on to a new sproxy, which leads the
// old password nowhere. And what a service has not filed as it should makes way for the SID before.
//
// Devices that are logged in compare the sproxy's text to see whether the password is another one. So before the SID,
// the sproxy goes up with another mark, which nobody reads. If the change breaks off there, they ask for a password
// that is still the old one.

#pragma once

#include "records/identity_records.h"

#include <string>

namespace DaxelMeta {

// When this fails, the old password still opens the account. Should nobody know, as after a lost connection, the next
// sync asks for the password that does.
void changePassword(std::string const& oldPassword, std::string const& newPassword);

// For a session that has logged in with a new password before anybody knew that it counts. The old one may still do.
void completeChange(std::string const& formerKey, std::string const& password);

// Nobody has told the devices of another password, and yet the session's SID is gone. False when the service has one in
// its place. Then an older client has died before it could say what leads there, and only the sessions that are still
// open have the private key.
bool fileLostSID(std::string const& folder);

// Whether the service has the session's SID under its key. If something went wrong there with a password change, puts
// it back. False when another password leads to the account, too.
bool recoverSID(Sproxy const& sproxy);

// Part of every sync: brings a new account's sproxy and SID to the service. False when it has others by now, to which
// another password leads.
bool uploadSecretIdentity();

// Before another account takes the session's place: what opens this one may still be nowhere else.
void completeAccountBefore(std::string const& nextEmail);

// For a restored session that has not uploaded all of that. The host's store may lack some of it, which the password
// makes good; and the service may have some of it already, so that the next sync need not or can't upload the rest.
void completeSecretIdentity(std::string const& password);
bool canUploadSecretIdentity(Sproxy const& current, std::string const& password);

} // namespace DaxelMeta
