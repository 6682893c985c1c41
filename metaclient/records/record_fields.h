// The record classes differ in little but their members. Each lists them in a table, "fields". All that goes through
// the members is made from it here, and so are the properties that scripts see.

#pragma once

#include "records/record.h"
#include "records/record_lists.h"
#include "settings.h"

#include <algorithm>
#include <concepts>
#include <limits>
#include <set>
#include <string>
#include <tuple>
#include <type_traits>

namespace DaxelMeta {

enum class FieldKind {
    signedByUser, // in "record", which the signature covers
    sent,         // beside "record"
    received,     // set by the service and never sent back
    own,          // this client's: the host stores it, and answers of the service leave it alone
    ownUnseen,    // the same, but scripts don't see it
    ownDerived,   // worked out again instead of read back
    ownInMemory,
    note, // in memory only, for scripts
};

template <class Record, class Member>
struct Field {
    constexpr Field(char const* name, Member Record::*member, FieldKind kind) : name(name), member(member), kind(kind)
    {
    }

    constexpr bool isOwn() const
    {
        return isReadBack() || kind == FieldKind::ownDerived || kind == FieldKind::ownInMemory;
    }

    // By the host only: answers of the service lack it.
    constexpr bool isReadBack() const { return kind == FieldKind::own || kind == FieldKind::ownUnseen; }

    constexpr bool isBesideRecord(bool wire) const
    {
        return kind == FieldKind::sent ||
               (!wire && (kind == FieldKind::received || kind == FieldKind::ownDerived || isReadBack()));
    }

    void write(Record const& record, Json::Value& object) const
    {
        if constexpr (std::is_constructible_v<Json::Value, Member>)
            object[Json::StaticString(name)] = record.*member;
        else if constexpr (std::is_same_v<Member, std::set<std::string>>) {
            Json::Value& list = object[Json::StaticString(name)] = Json::arrayValue;
            for (std::string const& text : record.*member)
                list.append(text);
        }
    }

    void read(Record& record, Json::Value const& object) const
    {
        if constexpr (std::is_same_v<Member, std::string>)
            record.*member = textMember(object, name);
        else if constexpr (std::is_same_v<Member, int>)
            record.*member = DaxelMeta::member(object, name).asInt();
        else if constexpr (std::is_same_v<Member, bool>)
            record.*member = DaxelMeta::member(object, name).asBool();
        else if constexpr (std::is_same_v<Member, std::set<std::string>>)
            for (Json::Value const& text : DaxelMeta::member(object, name))
                (record.*member).insert(text.asString());
    }

    char const* name; // in JSON and in scripts
    Member Record::*member;
    FieldKind kind;
};

template <class T>
class RecordOf : public DaxelMetadata {
public:
    void encode(Json::Value& out, bool wire) override
    {
        T& self = static_cast<T&>(*this);
        if constexpr (isSigned<T>) {
            Json::Value record = signedRecord();
            // What the service sent unsigned is stored unsigned: a signature would say that the user made it. What the
            // user has changed is signed at the latest for its upload, when the user is logged in.
            if (self.signature.empty() && (wire || (remoteDirty && !prikey_der.empty())))
                self.signature = sign(record);
            out["record"] = std::move(record);
        }
        forEachField([&](auto const& field) {
            if (field.isBesideRecord(wire))
                field.write(self, out);
        });
    }

    // The members that the signature covers.
    Json::Value signedRecord() const
    {
        Json::Value record = otherForm_.isNull() ? Json::Value(Json::objectValue) : otherForm_;
        forEachField([&](auto const& field) {
            if (field.kind == FieldKind::signedByUser && (otherForm_.isNull() || otherForm_.isMember(field.name)))
                field.write(static_cast<T const&>(*this), record);
        });
        return record;
    }

    void decode(Json::Value const& in) override
    {
        Json::Value const& record = member(in, "record");
        if (isSigned<T> && !record.isNull() && !record.isObject())
            throw DaxelException("Server Protocol Violation", "HTTP Response is malformed");
        // All members or none: half of a foreign record would be signed as the user's with the next upload.
        T loaded = static_cast<T&>(*this);
        forEachField([&](auto const& field) {
            if (field.kind == FieldKind::signedByUser)
                field.read(loaded, record);
            else if (field.kind == FieldKind::sent || field.kind == FieldKind::received ||
                     (field.isReadBack() && in.isMember(field.name)))
                field.read(loaded, in);
        });
        if constexpr (isSigned<T>)
            loaded.otherForm_ = loaded.signature.empty() || hasOwnMembers(record) ? Json::Value() : record;
        loaded.checkedKey_.clear();
        static_cast<T&>(*this) = std::move(loaded);
    }

    // Whether somebody else has made the record than its maker should be, which is the user or whoever has the given
    // key. Anybody can post one in their name, and the service can list what it likes.
    bool isForeign(std::string const& makersKey = keyOfUser()) const
    {
        T const& self = static_cast<T const&>(*this);
        if (self.signature.empty())
            return !remoteDirty; // else it is yet to be signed
        if (makersKey.empty())
            return false;
        if (checkedKey_ != makersKey) {
            isByItsHolder_ = (T::mayHaveOlderSignature && !self.signature.starts_with(formatTag + "-")) ||
                             isSignedWith(makersKey, signedRecord(), self.signature);
            checkedKey_ = makersKey;
        }
        return !isByItsHolder_;
    }

    // Takes over the version that the service lists. A change that waits for its upload stays, and the service judges
    // it then: withdrawn access must not come back because another record was in the way.
    void takeListed(T& listed)
    {
        T& self = static_cast<T&>(*this);
        if (remoteDirty && self.id == 0) {
            yieldTo(listed);
        } else if (remoteDirty || self.outlives(listed)) {
            remoteDirty = localDirty = true;
            self.id = listed.isForeign() ? self.id : listed.id; // another one if the record was deleted and made again
        } else {
            copyUpdate(listed);
        }
    }

    // Those of older clients can't be checked, and pass.
    static constexpr bool mayHaveOlderSignature = true;

    // Whether this version is uploaded again when the service lists the other one.
    bool outlives(T const&) const { return false; }

    // What the user has made, nobody else replaces.
    bool isReplacedByOthers(T const& listed) const { return !isSameAs(listed) && listed.isForeign() && !isForeign(); }

    // Whether this version, refused for the other one, is to take its place.
    bool mayReplace(T const& theirs) const
    {
        if constexpr (isSigned<T>)
            return revision > theirs.revision || theirs.isForeign();
        return false;
    }

    // Before this version takes the place of the other one.
    void inherit(T const&) {}

    // Takes over a copy that was just read from the service, also over changes that were not uploaded yet. A copy that
    // says nothing new changes nothing, so that the host has nothing to store.
    void copyUpdate(T& fresh)
    {
        if (isSameAs(fresh))
            return;
        T& self = static_cast<T&>(*this);
        bool const created = originator;
        DaxelMetadata::operator=(fresh);
        originator = created;
        forEachField([&](auto const& field) {
            if (!field.isOwn())
                self.*field.member = fresh.*field.member;
        });
        checkedKey_.clear();
    }

    // After editing members: the next upload signs the record again.
    void changed()
    {
        localDirty = remoteDirty = true;
        if (revision < std::numeric_limits<int>::max()) // as a service may say
            ++revision;
        if constexpr (isSigned<T>)
            static_cast<T&>(*this).signature.clear();
        otherForm_ = {};
        checkedKey_.clear();
    }

    void refresh()
    {
        T fresh = static_cast<T&>(*this); // which answers are this record's may depend on it
        fresh.localDirty = true;
        fresh.fetch(getSuffix(), false);
        if (hasNumber<T> && fresh.idstr() != idstr())
            throw oddAnswer("HTTP Response is malformed");
        copyUpdate(fresh);
    }

    long address() const { return reinterpret_cast<long>(static_cast<T const*>(this)); }

    static boost::shared_ptr<RecordList<T>> queryAll() { return queryClass<T>(T().stem() + std::string("/")); }

    static boost::shared_ptr<RecordList<T>> query(std::string const& key, std::string const& value)
    {
        return queryClass<T>(T().stem() + std::string("/") + querySuffix(key, value));
    }

    template <class Visitor>
    static void forEachField(Visitor visit)
    {
        std::apply([&](auto const&... field) { (visit(field), ...); }, T::fields);
    }

    bool isIn(Json::Value const& answer, std::string const& id) const override
    {
        if constexpr (hasNumber<T>) {
            Json::Value const& number = member(answer, "id");
            if (!number.isInt() || number.asInt() == 0 || (!id.empty() && number.asString() != id))
                return false;
        }
        // Other versions of the client may know fewer members or more of them, but no others. What was never set is
        // null.
        Json::Value const& members = isSigned<T> ? member(answer, "record") : answer;
        auto const [expected, found] = countMembers(members);
        return found != 0 && (found == expected || found == members.size());
    }

private:
    template <class U>
    static constexpr bool isSigned = requires(U record)
    {
        record.signature;
    };

    // A SID is filed under a text that changes with the password; a Sproxy has an e-mail address.
    template <class U>
    static constexpr bool hasNumber = requires(U record)
    {
        {
            record.id
            } -> std::same_as<int&>;
    };

    // How many the class has, and how many of them are there.
    static std::pair<unsigned int, unsigned int> countMembers(Json::Value const& members)
    {
        unsigned int expected = 0, found = 0;
        forEachField([&](auto const& field) {
            if (field.kind == (isSigned<T> ? FieldKind::signedByUser : FieldKind::sent)) {
                ++expected;
                found += members.isObject() && members.isMember(field.name) ? 1 : 0;
            }
        });
        return {expected, found};
    }

    static bool hasOwnMembers(Json::Value const& record)
    {
        return countMembers(record) == std::pair(record.size(), record.size());
    }

    bool isSameAs(T const& other) const
    {
        T const& self = static_cast<T const&>(*this);
        bool isSame = otherForm_ == other.otherForm_;
        forEachField([&](auto const& field) {
            if (!field.isOwn() && field.kind != FieldKind::note)
                isSame = isSame && self.*field.member == other.*field.member;
        });
        return isSame;
    }

    void takeAccepted(Json::Value const& answer) override
    {
        T& self = static_cast<T&>(*this);
        T const edited = self;
        decode(answer);
        remoteDirty = edited.revision != revision;
        if (!remoteDirty)
            return;
        T const accepted = self;
        self = edited;
        if constexpr (hasNumber<T>)
            self.id = accepted.id;
    }

    Conflict settle(Json::Value const& answer) override
    {
        T& self = static_cast<T&>(*this);
        Json::Value list = answer;
        if (!answer.isArray()) {
            list = Json::arrayValue;
            list.append(answer);
        }
        for (Json::Value const& element : list) {
            if (!isIn(element, hasNumber<T> ? idstr() : ""))
                continue;
            boost::shared_ptr<T> const theirs = readRecord<T>(element);
            if (theirs && (theirs->geturn() == geturn() || !hasNumber<T>))
                return self.yieldTo(*theirs) ? Conflict::lost : Conflict::won;
        }
        return Conflict::unexplained;
    }

    // Of two versions the newer one counts, of two alike the service's. One that was planted in the user's name never
    // does. False when this one is to replace the other.
    bool yieldTo(T& theirs)
    {
        T& self = static_cast<T&>(*this);
        if (self.mayReplace(theirs)) {
            self.inherit(theirs);
            if constexpr (hasNumber<T>)
                self.id = theirs.id;
            revision = std::max(revision, theirs.revision);
            changed();
            return false;
        }
        copyUpdate(theirs);
        remoteDirty = false;
        return true;
    }
};

} // namespace DaxelMeta
