#include <Brimcore/foundation/object.h>

#include <cassert>

int ZuObjBaseMT::doRelease()
{
    int const left = --references_;
    assert(left >= 0 && "released more often than referenced");
    if (left == 0)
        delete this;
    return left;
}

bool ZuObjBaseMT::doAddRefIfAlive()
{
    int references = references_;
    while (references > 0) {
        if (references_.compare_exchange_weak(references, references + 1))
            return true;
    }
    return false;
}
