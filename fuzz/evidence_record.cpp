// The time-stamps that an archive holds.

#include "zip/signature/evidence_record.h"

extern "C" int LLVMFuzzerTestOneInput(unsigned char const* data, std::size_t size)
{
    static ZuPtr<ZuSession> const session = zuCreateSession(nullptr);
    ZuBuffer digest, der;
    // Exactly 32 characters, the length of a SHA-256 digest, so that verify gets one of the right
    // size.
    digest.assign("a digest of SHA-256 has 32 bytes", 32);
    der.assign(size ? data : nullptr, size);
    try {
        ZuPtr<ZipEvidenceRecord> const record = ZipEvidenceRecord::create(session, der);
        // The names are read before verify, so that a record whose verification throws has still
        // had its time-stamps looked through.
        for (unsigned int i = 0; i < record->getTimestampCount(); ++i) {
            ZuString name;
            record->getTimestamp(i)->getTSAName(0, name);
        }
        record->verify(ZU_HASH_SHA256, digest, ZuDate::currentTime());
        record->encode();
    } catch (ZuException const&) {
    }
    return 0;
}
