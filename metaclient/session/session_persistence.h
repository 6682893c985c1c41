// The session as the host keeps it between runs: named texts, of which each save hands out only what has changed.

#pragma once

#include "session/session.h"

#include <boost/shared_ptr.hpp>

#include <string>
#include <vector>

namespace DaxelMeta {

// A record's stem and urn, and its local JSON. With an empty value it tells the host to forget the name.
struct Serial {
    std::string name;
    std::string value;
};
using SerialList = std::vector<boost::shared_ptr<Serial>>;

// Incremental: what has changed since the last incremental call, and the names that are gone. Else everything. A host
// that stores the entries in their order may be killed between any two.
boost::shared_ptr<SerialList> serializeAll(bool incremental);

// The host could not store what the last incremental call gave, so the next one gives it again.
void changesWereNotSaved();

// Adds to the session that is there. The private key stays closed until the next log-in.
void restoreAll(SerialList const& serials);

// False for a value that holds no record.
bool restore(boost::shared_ptr<DaxelMetadata> const& record, boost::shared_ptr<Serial> const& serial);

} // namespace DaxelMeta
