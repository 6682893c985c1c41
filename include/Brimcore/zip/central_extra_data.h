// Extra fields that belong to a ZIP archive as a whole. Their sizes have 4 bytes.

#pragma once

#include <Brimcore/foundation/object_interfaces.h>

class BRIMCORE_API ZuZipCentralExtraData : public ZuObject {
public:
    virtual unsigned char const* getExtraData() = 0;
    virtual unsigned int getExtraSize() = 0;
    virtual unsigned char const* parseExtraField(unsigned char const* data, unsigned short& id, unsigned int& size,
                                                 unsigned int& remaining) = 0;
    virtual void addExtraField(unsigned short id, unsigned char const* data, unsigned int size) = 0;
    virtual void appendExtraField(unsigned short id, unsigned char const* data, unsigned int size) = 0;
    virtual void delExtraField(unsigned short id) = 0;

protected:
    virtual ~ZuZipCentralExtraData() = default;
};
