// Parks the live session, so that one process can hold the sessions of several accounts and switch between them.
//
// Settings and the last exchange stay the same for all of them.

#pragma once

#include "session/session.h"

#include <optional>
#include <set>
#include <string>
#include <tuple>

namespace DaxelMeta {

class Dataset {
public:
    Dataset();
    ~Dataset();
    Dataset(Dataset const&) = delete;
    Dataset& operator=(Dataset const&) = delete;

    // Takes the live session in and leaves an empty one. What was parked here before is gone.
    void freeze();

    // Makes the parked session the live one. Its records and lists stay here too: both see what changes in them.
    void use();

private:
    void wipeParkedKey();
    void log(char const* event) const;

    // Private key, public key and access token, the account's own records, the lists, the names in the host's store.
    using Session = std::tuple<std::string, std::string, std::string, boost::shared_ptr<PID>, boost::shared_ptr<SID>,
                               boost::shared_ptr<Device>, boost::shared_ptr<User>, boost::shared_ptr<RecordList<Asset>>,
                               boost::shared_ptr<RecordList<AssetKey>>, boost::shared_ptr<RecordList<AssetRequest>>,
                               boost::shared_ptr<RecordList<AssetRight>>, boost::shared_ptr<RecordList<AssetFeature>>,
                               boost::shared_ptr<RecordList<XPID>>, boost::shared_ptr<std::set<std::string>>>;
    std::optional<Session> parked_;
};

} // namespace DaxelMeta
