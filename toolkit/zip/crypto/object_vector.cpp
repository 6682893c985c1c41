/*
 * Guards the list with one mutex, under which objects are appended and the whole list is copied,
 * so callers walk their copy without a lock.
 */
#include "zip/crypto/object_vector.h"

void ObjectVector::push_back(ZuObject* object)
{
    if (!object)
        throw ZuException(ZuStatus::invalidArgument);
    std::lock_guard const lock(mutex_);
    try {
        objects_.push_back(object);
    } catch (std::bad_alloc const&) {
        throw ZuException(ZuStatus::outOfMemory);
    }
}

std::vector<ZuPtr<ZuObject>> ObjectVector::getObjects()
{
    std::lock_guard const lock(mutex_);
    return objects_;
}
