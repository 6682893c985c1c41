#include "session/session_persistence.h"

#include "session/state_processor.h"
#include "settings.h"
#include "sharing/requested_assets.h"

#include <boost/make_shared.hpp>

#include <algorithm>
#include <iterator>
#include <set>
#include <string_view>

namespace DaxelMeta {

namespace {

// What the last incremental call told the host to forget.
std::vector<std::string> forgottenNames;

std::string nameOf(DaxelMetadata const& record)
{
    return std::string(record.stem()) + "-" + record.geturn();
}

// All but the User. Features are not stored: the next refresh brings them.
//
// A host may be killed between any two. A withdrawal without the new key for the others gets one with the next sync;
// the key without the withdrawal would be given to everybody.
std::vector<boost::shared_ptr<DaxelMetadata>> storedRecords()
{
    std::vector<boost::shared_ptr<DaxelMetadata>> records = {myPID, mySID, myDevice};
    auto const add = [&](auto const& list) { std::ranges::copy(recordsOf(list), std::back_inserter(records)); };
    add(myAssets);
    add(myRights);
    add(myKeys);
    add(myRequests);
    add(myXPIDs);
    return records;
}

// Older versions had no list of what the user has asked for, but marked what somebody has shared unasked.
void listRequestsOfOlderVersions(SerialList const& serials)
{
    bool isOlder = false;
    std::set<std::string> unasked;
    for (boost::shared_ptr<Serial> const& serial : serials) {
        auto const says = [&](char const* text) { return serial->value.find(text) != std::string::npos; };
        if (serial && serial->name.starts_with("user-"))
            isOlder = !says("\"requestedAssets\"");
        else if (serial && says("\"unasked\":true"))
            unasked.insert(serial->name);
    }
    if (isOlder)
        for (boost::shared_ptr<Asset> const& asset : recordsOf(myAssets))
            if (!unasked.contains(nameOf(*asset)))
                rememberRequest(asset->urn);
}

template <auto& record>
bool restoreOwn(boost::shared_ptr<Serial> const& serial)
{
    return restore(record, serial);
}

template <auto& list>
bool restoreListed(boost::shared_ptr<Serial> const& serial)
{
    using Reference = typename std::remove_reference_t<decltype(*list)>::value_type;
    auto const record = boost::make_shared<typename Reference::element_type>();
    bool const loaded = restore(record, serial);
    if (loaded)
        list->push_back(record);
    return loaded;
}

constexpr struct {
    std::string_view stem;
    bool (*restore)(boost::shared_ptr<Serial> const&);
    bool isStored = true;
} restorers[] = {
    {"pid", restoreOwn<myPID>},
    {"sid", restoreOwn<mySID>},
    {"device", restoreOwn<myDevice>},
    {"user", restoreOwn<myUser>},
    {"asset", restoreListed<myAssets>},
    {"assetkey", restoreListed<myKeys>},
    {"assetrequest", restoreListed<myRequests>},
    {"assetright", restoreListed<myRights>},
    {"assetfeature", restoreListed<myFeatures>, false},
    {"xpid", restoreListed<myXPIDs>},
};

} // namespace

boost::shared_ptr<SerialList> serializeAll(bool incremental)
{
    auto serials = boost::make_shared<SerialList>();
    std::set<std::string> names;
    std::vector<boost::shared_ptr<DaxelMetadata>> records;
    auto const add = [&](boost::shared_ptr<DaxelMetadata> const& record) {
        std::string const name = nameOf(*record);
        names.insert(name);
        if (incremental && !record->localDirty)
            return;
        serials->push_back(boost::make_shared<Serial>(Serial{name, record->toJSON(false)}));
        records.push_back(record);
    };
    std::ranges::for_each(storedRecords(), add);
    std::vector<std::string> gone;
    if (incremental) {
        names.insert(nameOf(*myUser));
        std::ranges::set_difference(serialNames, names, std::back_inserter(gone));
        for (std::string const& name : gone)
            serials->push_back(boost::make_shared<Serial>(Serial{name, ""}));
    }
    // Last, since it says how new all of this is. A host that was killed before it got here reads everything again.
    add(myUser);

    // Nothing is noted as saved before the whole list is there: a record that can't be signed leaves the host without
    // any of it.
    serialized.clear();
    forgottenNames = std::move(gone);
    if (!incremental) {
        serialNames.merge(names);
        return serials;
    }
    for (boost::shared_ptr<DaxelMetadata> const& record : records)
        record->localDirty = false;
    serialNames = std::move(names);
    serialized = std::move(records);
    return serials;
}

void changesWereNotSaved()
{
    for (boost::shared_ptr<DaxelMetadata> const& record : serialized)
        record->localDirty = true;
    serialNames.insert(forgottenNames.begin(), forgottenNames.end());
}

bool restore(boost::shared_ptr<DaxelMetadata> const& record, boost::shared_ptr<Serial> const& serial)
{
    bool const loaded = record->restore(serial->value);
    // The next save tells the host to forget a name without record, so what it held has to go under its own name.
    if (!loaded || nameOf(*record) != serial->name)
        record->localDirty = true;
    return loaded;
}

void restoreAll(SerialList const& serials)
{
    init();
    bool isWhole = true;
    for (boost::shared_ptr<Serial> const& serial : serials) {
        if (!serial)
            continue;
        std::string const stem = serial->name.substr(0, serial->name.find('-'));
        auto const* const restorer = std::ranges::find(restorers, stem, [](auto const& known) { return known.stem; });
        if (restorer == std::end(restorers))
            continue;
        isWhole = restorer->restore(serial) && isWhole;
        // The host has this name. What leaves the session before the first save has to leave the host's store too.
        if (restorer->isStored)
            serialNames.insert(serial->name);
    }
    // A host that was killed while it wrote may have lost any record, the newest key of an asset too. The next sync
    // reads all of them again.
    if (!isWhole)
        demandRefresh();
    else
        listRequestsOfOlderVersions(serials);
    deriveLocalStates();
}

} // namespace DaxelMeta
