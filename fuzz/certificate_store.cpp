// A store as an archive keeps it.

#include "crypto/test_session.h"

extern "C" int LLVMFuzzerTestOneInput(unsigned char const* data, std::size_t size)
{
    static ZuPtr<TestSession> const session = makeObject<TestSession>();
    try {
        ZuPtr<CertStoreCollection> const store = CertStoreCollection::create(session, 0);
        // The lookup and the size are only asked for once load has returned without throwing; a
        // ZuException from any step just ends the run.
        store->load(data, size, 0);
        store->findBySubject(L"name", 0);
        store->sizeMax(0);
    } catch (ZuException const&) {
    }
    return 0;
}
