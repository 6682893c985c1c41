#pragma once

#include <string>

namespace DaxelMeta {

// False when the service has not taken the new identity; true also when the rest is left to the next sync. The last
// text is not used.
bool createAccount(std::string const& email, std::string const& name, std::string const& password, std::string const&);

// When this fails half way, one of the two passwords opens the account, once the session has been synchronised.
void changePassword(std::string const& oldPassword, std::string const& newPassword);

} // namespace DaxelMeta
