// Lists of records: fetched, merged with what the service has by now, and uploaded.
//
// Scripts hold the very lists of the session. So they are changed in place, and may hold empty references, which a
// script has appended: those are passed over everywhere.

#pragma once

#include "json.h"
#include "log.h"
#include "records/record.h"

#include <boost/make_shared.hpp>
#include <boost/shared_ptr.hpp>

#include <algorithm>
#include <optional>
#include <set>
#include <string>
#include <unordered_map>
#include <vector>

namespace DaxelMeta {

class Asset;

template <class T>
using RecordList = std::vector<boost::shared_ptr<T>>;

// As they are now: the list may change while a caller goes through them.
template <class T>
RecordList<T> recordsOf(boost::shared_ptr<RecordList<T>> const& list)
{
    RecordList<T> records = *list;
    std::erase(records, nullptr);
    return records;
}

// The first record that passes the test, or an empty reference.
template <class T, class Test>
boost::shared_ptr<T> findRecord(boost::shared_ptr<RecordList<T>> const& list, Test test)
{
    auto const found = std::ranges::find_if(*list, [&](auto const& record) { return record && test(*record); });
    return found == list->end() ? nullptr : *found;
}

template <class T>
boost::shared_ptr<RecordList<T>> queryClass(std::string const& path)
{
    Json::Value const answer = fetchList(path);
    auto const list = boost::make_shared<RecordList<T>>();
    list->reserve(answer.size());
    bool areRecords = true;
    for (Json::Value const& element : answer) {
        auto const record = boost::make_shared<T>();
        bool const isLoaded = readAnswer([&] { return record->update(element); });
        areRecords = areRecords && isLoaded && record->isIn(element, "");
        list->push_back(record);
    }
    if (!areRecords)
        throw oddAnswer("HTTP Response is malformed");
    return list;
}

// Empty for an element of a list that somebody has made badly.
template <class T>
boost::shared_ptr<T> readRecord(Json::Value const& element)
{
    auto const record = boost::make_shared<T>();
    try {
        if (record->update(element) && record->isIn(element, ""))
            return record;
    } catch (DaxelException const&) {
    } catch (Json::Exception const&) {
    }
    return nullptr;
}

// A list's records by urn, as they are now. Of two with the same urn the later one counts.
template <class T>
class URNMap : public std::unordered_map<std::string, boost::shared_ptr<T>> {
public:
    URNMap(boost::shared_ptr<RecordList<T>> const& list, bool clearMarks)
    {
        this->reserve(list->size());
        for (boost::shared_ptr<T> const& record : recordsOf(list)) {
            this->insert_or_assign(record->geturn(), record);
            if (clearMarks)
                record->mark = false;
        }
    }

    // Empty when there is none.
    boost::shared_ptr<T> record(std::string const& urn) const
    {
        auto const entry = this->find(urn);
        return entry == this->end() ? nullptr : entry->second;
    }
};

// Takes over what the service has and marks it. Records that stay unmarked are gone there. One that can't be read holds
// back no others, and what the list has of it stays.
template <class T>
void refreshList(boost::shared_ptr<RecordList<T>> list)
{
    Json::Value const answer = fetchList(T().stem());
    URNMap<T> const known(list, true); // scripts may have changed the list during the request
    std::set<int> unreadable;          // ids, and 0 for a record of which not even that is known
    for (Json::Value const& element : answer) {
        boost::shared_ptr<T> const record = readRecord<T>(element);
        if (!record) {
            Json::Value const& id = member(element, "id");
            unreadable.insert(id.isInt() ? id.asInt() : 0);
            logLine(1, "BAD record among those of the kind %s", T().stem());
        } else if (boost::shared_ptr<T> const old = known.record(record->geturn())) {
            old->takeListed(*record);
            old->mark = true;
        } else {
            record->mark = true;
            list->push_back(record);
        }
    }
    for (boost::shared_ptr<T> const& record : recordsOf(list))
        record->mark = record->mark || record->uploadedBySync == DaxelMetadata::currentSync ||
                       unreadable.contains(record->id) || unreadable.contains(0);
}

// The same for records that belong to assets: those of other assets than the session's lose their mark again.
template <class T>
void refreshListA(boost::shared_ptr<RecordList<T>> list, URNMap<Asset> const& assets)
{
    refreshList(list);
    for (boost::shared_ptr<T> const& record : recordsOf(list))
        if (!assets.contains(record->asset))
            record->mark = false;
}

// A record without id was never at the service, so it can't be gone there.
template <class T>
bool isUnmarked(boost::shared_ptr<T> const& record)
{
    return record && record->id != 0 && !record->mark;
}

template <class T>
void removeUnmarked(RecordList<T>& list)
{
    std::erase_if(list, isUnmarked<T>);
}

// Uploads what has changed, in order. What the service refuses holds nothing back, and throws when the rest is done.
// False when a record has changed again meanwhile.
template <class List>
bool syncList(boost::shared_ptr<List>& list)
{
    std::optional<DaxelException> refusal;
    bool areUploaded = true;
    for (auto const& record : recordsOf(list)) {
        try {
            areUploaded = record->sync() && areUploaded;
        } catch (DaxelException const& error) {
            if (!error.isRefusal())
                throw;
            if (!refusal)
                refusal = error;
        }
    }
    if (refusal)
        throw *refusal;
    return areUploaded;
}

} // namespace DaxelMeta
