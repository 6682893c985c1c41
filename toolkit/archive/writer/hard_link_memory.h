// Remembers where a file was stored, so that its further hard links can point there.

#pragma once

#include "archive/editable/file_version.h"

#include <Brimcore/foundation/object.h>

#include <map>

class ZuStringObject : public ZuCounted<ZuObject> {
public:
    static ZuPtr<ZuStringObject> create(wchar_t const* text);
    void* getInterface(unsigned int id) override { return partOf<ZuStringObject>(this, id); }

    ZuString text;
};

// From a file's serial number, or an item's address, to a path.
class LinkNodeMap : public ZuCounted<ZuObject> {
public:
    static ZuPtr<LinkNodeMap> create() { return makeObject<LinkNodeMap>(); }
    void* getInterface(unsigned int id) override { return partOf<LinkNodeMap>(this, id); }

    // Null when nothing is known.
    wchar_t const* find(unsigned long long node) const;
    // The latest path of a node counts.
    void insert(unsigned long long node, wchar_t const* path);
    // For a file that is about to be stored. One that was written to since the last time isn't known any more.
    void expect(unsigned long long node, FileVersion const& version);

private:
    std::map<unsigned long long, FileVersion> versions_;
    std::map<unsigned long long, ZuPtr<ZuStringObject>> paths_;
};

// A LinkNodeMap for each device.
class LinkMapMap : public ZuCounted<ZuObject> {
public:
    static ZuPtr<LinkMapMap> create() { return makeObject<LinkMapMap>(); }
    void* getInterface(unsigned int id) override { return partOf<LinkMapMap>(this, id); }

    LinkNodeMap& operator[](unsigned long long device);

private:
    std::map<unsigned long long, ZuPtr<LinkNodeMap>> devices_;
};
