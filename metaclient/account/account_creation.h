#pragma once

#include <string>

namespace DaxelMeta {

// False when the service has not taken the new identity; true also when the rest is left to the next sync. The last
// text is not used.
bool createAccount(std::string const& email, std::string const& name, std::string const& password, std::string const&);

// Part of every sync. False when the identity has changed again meanwhile.
bool uploadPID();

} // namespace DaxelMeta
