// How a password opens the account, and how it is changed.
//
// An e-mail address leads to the account's sproxy, and the sproxy leads each password to another key. Under the key of
// the right one lies the SID. One upload moves this only SID from the old password's key to the new one's. Before it
// the old password opens the account on every device, after it the new one, whoever dies and whatever was stored. Of
// two changes at the same time one finds the place taken, and fails. Only where an account is made or logged in to may
// a SID go up without such a place, as its first: some services take a second one as well.
//
// After any doubt, look under both keys; whichever holds a whole SID counts. Reads may lag behind, so the session looks
// by uploading its own SID once more, and overwrites nothing because of what a read has said:
//
//     under its own key   under the other one   what follows
//     a SID               nothing               the session's password counts
//     a SID               a SID                 the same, and the other one gets a SID that its password doesn't open
//     nothing             a SID                 the other password counts, and the user is asked for it
//     nothing             a damaged one         the session's own takes its place
//     nothing             nothing               the user is asked for the password, and the log-in files the session's
//
// Only services that leave the SID before under its key know the second case. There each change also moves on to a new
// sproxy, which leads all former passwords nowhere.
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

// Whether the session, which the password has just opened, is still the account as the service has it. Brings the SID
// back if that has lost it.
bool opensAccount(Sproxy const& current, std::string const& password);

// Part of every sync: brings a new account's sproxy and SID to the service, and ends any doubt about the password.
// False when another one leads to the account by now.
bool uploadSecretIdentity();

// Before another log-in takes the session's place: what opens this account may still be nowhere else.
void completeAccountBefore(std::string const& nextEmail);

// For a restored session that has not uploaded all of that, and whose host may have stored only some of it.
void completeSecretIdentity(std::string const& password);

// The account's User, as the service has it. A read may lag behind what this session has changed itself.
User fetchUser();

} // namespace DaxelMeta
