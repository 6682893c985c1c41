/*
 * Builds the Python classes for the session's records, each with its list class. registerDMClasses
 * gives the names and texts, and registerRecordClass adds the methods common to all, then a
 * property for each visible field that the record type lists itself. Script objects hold the
 * records by shared pointer, so an edit reaches the session's own record, and a call of changed()
 * has it uploaded by the next sync. Methods that ask the service take the session's lock; those
 * that work on the record alone don't. The module has to be Boost.Python's current scope
 * meanwhile.
 */
#include "python/record_classes.h"

#include "python/field_texts.h"
#include "python/interpreter.h"
#include "python/list_class.h"
#include "records/asset_records.h"
#include "records/identity_records.h"
#include "records/secret_identity.h"

#include <boost/python.hpp>

#include <string>

namespace DaxelMeta {

namespace {

namespace python = boost::python;

// Being noncopyable, a record gets to Python only by its pointer, and no conversion can hand a
// script a copy whose edits would be lost.
template <class T>
using RecordClass = python::class_<T, boost::shared_ptr<T>, boost::noncopyable>;

// For fields that Boost.Python can read and assign by itself. The overload for the asset of an
// AssetRequest is no template, so it wins where both fit.
template <class T, class Field>
void addProperty(RecordClass<T>& scriptClass, Field const& field, char const* text)
{
    scriptClass.def_readwrite(field.name, field.member, text);
}

// The argument serves only to deduce the field's type. Whatever is no str, bool or int is called
// an Asset, so a field of a new type needs a case of its own here.
template <class T, class Member>
std::string typeOf(Member T::*)
{
    if constexpr (std::is_same_v<Member, std::string>)
        return "(str) ";
    else
        return std::is_same_v<Member, bool> ? "(bool) " : std::is_same_v<Member, int> ? "(int) " : "(Asset) ";
}

// Converted in the usual way, the asset would keep its script object alive, beyond the end of the interpreter when the
// session holds it. The pointer inside the script object doesn't.
void linkAsset(AssetRequest& request, python::object const& asset)
{
    // None removes the link. Anything else that is no Asset raises a TypeError and leaves the
    // request as it was.
    request.pAsset = asset.is_none() ? nullptr : python::extract<boost::shared_ptr<Asset>&>(asset)();
}

void addProperty(RecordClass<AssetRequest>& scriptClass, Field<AssetRequest, boost::shared_ptr<Asset>> const& field,
                 char const* text)
{
    // By value means that the pointer is copied, so the asset a script got stays alive when the
    // request is gone. A null pointer becomes None.
    scriptClass.add_property(field.name,
                             python::make_getter(field.member, python::return_value_policy<python::return_by_value>()),
                             linkAsset, text);
}

// The name serves three times: for the class, for its list and to look up the texts of the fields.
// "PID" gives PID and PIDList.
template <class T>
RecordClass<T> registerRecordClass(std::string const& name, char const* text)
{
    auto const self = python::args("self");
    RecordClass<T> scriptClass(name.c_str(), text, python::init<>(self));
    // exclusiveOn is given T because a method may be inherited, and Boost.Python knows only the
    // record class itself, not a base, as the type of self. The static queries have no object and
    // use exclusive. Each staticmethod has to follow the def of its name.
    scriptClass
        .def("get", exclusiveOn<T, &T::get>, self,
             "Reads the record again from the service, also over changes that were not uploaded. Answers\n"
             "True.")
        .def("post", exclusiveOn<T, &T::post>, self,
             "Creates the record at the service and answers True. Those of the session are uploaded by\n"
             "sync.")
        .def("put", exclusiveOn<T, &T::put>, self,
             "Uploads the changed record and answers True. Those of the session are uploaded by sync.")
        .def("delete", exclusiveOn<T, &T::del>, self,
             "Deletes the record at the service and answers True. Take it out of the session's list, too.")
        .def("fromJSON", &T::fromJSON, python::args("self", "text"),
             "Loads the record from its JSON text. False, with nothing changed, when that is no JSON\n"
             "object.")
        .def("toJSON", &T::toJSON, python::args("self", "wire"),
             "The record as JSON text: as the service gets it (True) or as the host stores it (False).")
        .def("changed", &T::changed, self,
             "Has to be called after editing fields. The next sync then signs and uploads the record.")
        .def("refresh", exclusiveOn<T, &T::refresh>, self, "Reads the record again and takes over what is new.")
        .def("fetch", exclusiveOn<T, &T::fetch>, python::args("self", "path", "unused"),
             "Loads the record from a path at the service and answers True. The flag is ignored.")
        .def_readwrite("localDirty", &T::localDirty, "Whether the host has to store the record again.")
        .def_readwrite("remoteDirty", &T::remoteDirty, "Whether the record has to be uploaded.")
        .def_readwrite("signedText", &T::signedText, "What was signed when this record was last signed here.")
        .add_property("stem", &T::stem, "The word for the class in the service's paths.")
        .def("geturn", &T::geturn, self, "Names the record among those of its class.")
        .def("queryAll", exclusive<T::queryAll>, "Asks the service for all such records that the user may see.")
        .staticmethod("queryAll")
        .def("query", exclusive<T::query>, python::args("key", "value"),
             "Asks the service for the records in which the field called key has the value.")
        .staticmethod("query")
        .add_property("address", &T::address, "The same number for every script object of this very record.")
        .def("__hash__", &T::address, self)
        .def_readwrite("originator", &T::originator, "Whether this client has created the record.");
    // Fields of the kind ownUnseen get no property. The text, such as "(bool) " and what
    // textOfField says, is a temporary; that is enough, as Boost.Python copies it at once.
    T::forEachField([&](auto const& field) {
        if (field.kind != FieldKind::ownUnseen)
            addProperty(scriptClass, field, (typeOf(field.member) + textOfField(name, field.name)).c_str());
    });

    registerList<boost::shared_ptr<T>>(name + "List", name + " records");
    return scriptClass;
}

} // namespace

// A new record type needs a line here, and texts for its visible fields in textOfField.
void registerDMClasses()
{
    registerRecordClass<Device>("Device",
                                "One installation of the host. Fill in that of getMyDevice and call changed().");
    registerRecordClass<Etag>("Etag", "Tells whether an account's data have changed.");
    registerRecordClass<Sproxy>("Sproxy", "What an e-mail address leads to before log-in.");
    registerRecordClass<User>("User", "The state of an account.");
    registerRecordClass<PID>("PID", "The user's public identity: name, e-mail address and public key.");
    registerRecordClass<XPID>("XPID", "Another person's public identity.");
    // decryptOK is exclusive because it does more than answer: on success it changes the session's
    // key. asAKF and appliesToMe below take no lock.
    registerRecordClass<SID>("SID", "The user's secret identity: the private key, encrypted with the password.")
        .def("decryptOK", exclusiveOn<SID, &SID::decryptOK>, python::args("self", "password"),
             "Whether the password opens the private key, which then is the session's.");
    registerRecordClass<Asset>("Asset", "Something that is protected by keys and can be shared, such as a folder.")
        .def("asAKF", &Asset::asAKF, python::args("self"),
             "The text with which others ask for access: see askForAsset. It opens nothing by itself.");
    registerRecordClass<AssetRight>("AssetRight", "Whether somebody has access to an asset. See changeAccess.");
    registerRecordClass<AssetKey>("AssetKey", "One of an asset's keys, encrypted for one person.");
    registerRecordClass<AssetRequest>("AssetRequest", "Somebody asks for access to an asset. See respondToRequest.");
    registerRecordClass<AssetFeature>("AssetFeature", "Something about an asset that older clients don't know.")
        .def("appliesToMe", &AssetFeature::appliesToMe, python::args("self"),
             "Whether it concerns this client: see setScopes.");
    registerRecordClass<AppData>("AppData", "A value that an application keeps on an asset.");
}

} // namespace DaxelMeta
