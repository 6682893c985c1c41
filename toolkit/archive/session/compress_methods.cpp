#include "archive/session/session.h"

#include <Brimcore/codecs/compress_method.h>

#include <unistd.h>

namespace {

// What new archives may use, up to the end mark.
ZuCompressMethod const methods[] = {
    ZuCompressMethod(ZU_METHOD_IMPLODE),     ZuCompressMethod(ZU_METHOD_DEFLATE), ZuCompressMethod(ZU_METHOD_DEFLATE64),
    ZuCompressMethod(ZU_METHOD_KVD_IMPLODE), ZuCompressMethod(ZU_METHOD_BZIP2),   ZuCompressMethod(ZU_METHOD_LZMA),
    ZuCompressMethod(ZU_METHOD_PPMD),        ZuCompressMethod(ZU_METHOD_END),
};

} // namespace

// For hosts only: another library of the process may export the name, too.
extern BRIMCORE_API ZuCompressMethod const gCmpMethods[];
ZuCompressMethod const gCmpMethods[] = {methods[0], methods[1], methods[2], methods[3],
                                        methods[4], methods[5], methods[6], methods[7]};

BRIMCORE_API unsigned int g_PageSize = ::sysconf(_SC_PAGESIZE);

ZuPtr<ZuObjectIterator<ZuCompressMethod const*>> Session::getCompressMethodIterator(unsigned int capabilities)
{
    auto iterator = makeObject<ObjectIterator<ZuCompressMethod const*>>();
    for (ZuCompressMethod const* method = methods; method->getMethodID() != ZU_METHOD_END; ++method) {
        if (capabilities == 0 || (method->getCapabilities() & capabilities))
            iterator->push_back(method);
    }
    return iterator;
}
