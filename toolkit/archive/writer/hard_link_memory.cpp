/*
 * Keeps the path under which a file was stored, by device and node; expect has to come before
 * find, as it drops the path of a file that has changed.
 */
#include "archive/writer/hard_link_memory.h"

ZuPtr<ZuStringObject> ZuStringObject::create(wchar_t const* text)
{
    auto object = makeObject<ZuStringObject>();
    object->text = text;
    return object;
}

wchar_t const* LinkNodeMap::find(unsigned long long node) const
{
    auto const found = paths_.find(node);
    return found == paths_.end() ? nullptr : found->second->text.str();
}

void LinkNodeMap::insert(unsigned long long node, wchar_t const* path)
{
    paths_.insert_or_assign(node, ZuStringObject::create(path));
}

void LinkNodeMap::expect(unsigned long long node, FileVersion const& version)
{
    // try_emplace leaves a known version alone. At a first meeting both are equal, and a path
    // inserted earlier stays.
    FileVersion& known = versions_.try_emplace(node, version).first->second;
    if (known != version)
        paths_.erase(node);
    known = version;
}

LinkNodeMap& LinkMapMap::operator[](unsigned long long device)
{
    ZuPtr<LinkNodeMap>& nodes = devices_[device];
    if (!nodes)
        nodes = LinkNodeMap::create();
    return *nodes;
}
