// The part of a container that anyone can read, and change: JSON text that lists the archive password, wrapped under
// the key of each asset.

#pragma once

#include <boost/property_tree/ptree_fwd.hpp>

#include <string>

namespace Daxel {

inline constexpr char assetEntryName[] = "__DAXASSET_.json";

// False when the text isn't JSON, or is nested so deeply that reading it could use up the stack.
bool parseAssetEntry(std::string const& text, boost::property_tree::ptree& entry);

} // namespace Daxel
