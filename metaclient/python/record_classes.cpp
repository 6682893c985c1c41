#include "python/record_classes.h"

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

template <class T>
using RecordClass = python::class_<T, boost::shared_ptr<T>, boost::noncopyable>;

template <class T, class Field>
void addProperty(RecordClass<T>& scriptClass, Field const& field)
{
    scriptClass.def_readwrite(field.name, field.member);
}

// Converted in the usual way, the asset would keep its script object alive, beyond the end of the interpreter when the
// session holds it. The pointer inside the script object doesn't.
void linkAsset(AssetRequest& request, python::object const& asset)
{
    request.pAsset = asset.is_none() ? nullptr : python::extract<boost::shared_ptr<Asset>&>(asset)();
}

void addProperty(RecordClass<AssetRequest>& scriptClass, Field<AssetRequest, boost::shared_ptr<Asset>> const& field)
{
    scriptClass.add_property(field.name,
                             python::make_getter(field.member, python::return_value_policy<python::return_by_value>()),
                             linkAsset);
}

template <class T>
RecordClass<T> registerRecordClass(std::string const& name)
{
    RecordClass<T> scriptClass(name.c_str());
    scriptClass.def("get", exclusiveOn<T, &T::get>)
        .def("post", exclusiveOn<T, &T::post>)
        .def("put", exclusiveOn<T, &T::put>)
        .def("delete", exclusiveOn<T, &T::del>)
        .def("fromJSON", &T::fromJSON)
        .def("toJSON", &T::toJSON)
        .def("changed", &T::changed)
        .def("refresh", exclusiveOn<T, &T::refresh>)
        .def("fetch", exclusiveOn<T, &T::fetch>)
        .def_readwrite("localDirty", &T::localDirty)
        .def_readwrite("remoteDirty", &T::remoteDirty)
        .def_readwrite("signedText", &T::signedText)
        .add_property("stem", &T::stem)
        .def("geturn", &T::geturn)
        .def("queryAll", exclusive<T::queryAll>)
        .staticmethod("queryAll")
        .def("query", exclusive<T::query>)
        .staticmethod("query")
        .add_property("address", &T::address)
        .def("__hash__", &T::address)
        .def_readwrite("originator", &T::originator);
    T::forEachField([&](auto const& field) {
        if (field.kind != FieldKind::ownUnseen)
            addProperty(scriptClass, field);
    });

    registerList<boost::shared_ptr<T>>(name + "List");
    return scriptClass;
}

} // namespace

void registerDMClasses()
{
    registerRecordClass<Device>("Device");
    registerRecordClass<Etag>("Etag");
    registerRecordClass<Sproxy>("Sproxy");
    registerRecordClass<User>("User");
    registerRecordClass<PID>("PID");
    registerRecordClass<XPID>("XPID");
    registerRecordClass<SID>("SID").def("decryptOK", exclusiveOn<SID, &SID::decryptOK>);
    registerRecordClass<Asset>("Asset").def("asAKF", &Asset::asAKF);
    registerRecordClass<AssetRight>("AssetRight");
    registerRecordClass<AssetKey>("AssetKey");
    registerRecordClass<AssetRequest>("AssetRequest");
    registerRecordClass<AssetFeature>("AssetFeature").def("appliesToMe", &AssetFeature::appliesToMe);
    registerRecordClass<AppData>("AppData");
}

} // namespace DaxelMeta
