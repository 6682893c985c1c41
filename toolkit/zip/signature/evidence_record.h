// The chain of time-stamps over a signature, as RFC 4998 has it but for two simplifications that readers depend on: one
// digest algorithm instead of a set, and all tokens back to back in one element.

#pragma once

#include "zip/signature/timestamp.h"

#include <Brimcore/zip/evidence_record.h>

class ZipEvidenceRecord : public ZuCounted<ZuZipEvidenceRecord> {
public:
    // With a first time-stamp over digest, requested as ZipTimestamp does it.
    static ZuPtr<ZipEvidenceRecord> create(ZuSession* session, unsigned int hashAlgorithm, ZuBuffer const& digest,
                                           wchar_t const* url, char const* policy, FetchLimit const& limit);
    static ZuPtr<ZipEvidenceRecord> create(ZuSession* session, ZuBuffer const& der);

    explicit ZipEvidenceRecord(ZuSession* session) : session_(session) {}

    void* getInterface(unsigned int id) override;
    unsigned int getStatus() override { return status_; }
    unsigned int getVersion() override { return version_; }
    unsigned int getTimestampCount() override { return static_cast<unsigned int>(timestamps_.size()); }
    ZuPtr<ZuZipTimestamp> getTimestamp(unsigned int index) override;

    // The signature engine's verdict takes the place of the first time-stamp's.
    void setStatus(unsigned int status) { status_ = status; }
    ZuBuffer const& encode();
    // Renews the proof by a time-stamp over the last one. The digest algorithm stays that of the chain.
    void update(unsigned int hashAlgorithm, wchar_t const* url, char const* policy, FetchLimit const& limit);
    // Each time-stamp is judged at the time of the next one, the last at date: the chain outlives the certificates of
    // its first authorities.
    bool verify(unsigned int hashAlgorithm, ZuBuffer const& digest, ZuDate date);

private:
    void decode(ZuBuffer const& der);

    ZuPtr<ZuSession> session_;
    unsigned int status_ = 0;
    unsigned int version_ = 0;
    std::vector<ZuPtr<ZipTimestamp>> timestamps_;
    // Empty after a change.
    ZuBuffer encoding_;
};
