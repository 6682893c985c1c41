#include "archive/options/signature_list.h"

#include "archive/options/record.h"

#include <Brimcore/archive/session.h>
#include <Brimcore/crypto/algorithm_ids.h>
#include <Brimcore/crypto/certificate_functions.h>

#include <algorithm>

namespace {

constexpr unsigned short hashAlgorithms[] = {ZU_HASH_MD5, ZU_HASH_SHA1, ZU_HASH_SHA256, ZU_HASH_SHA384, ZU_HASH_SHA512};

// What getBlob is asked for.
constexpr unsigned int issuerName = 0x20000;
constexpr unsigned int serialNumber = 0x30000;

// The user's own certificates, those of the key ring among them.
constexpr unsigned int ownIdentities = 0xF0001;

unsigned int blobSize(CAVData const& entry, unsigned int kind)
{
    ZuBuffer blob;
    if (!entry.certificate || !entry.certificate->getBlob(blob, kind))
        throw ZuException(ZuStatus::missingObject);
    if (blob.size() > UINT16_MAX)
        throw ZuException(ZuStatus::invalidArgument);
    return blob.size();
}

void putBlob(RecordWriter& record, CAVData const& entry, unsigned int kind)
{
    ZuBuffer blob;
    if (!entry.certificate->getBlob(blob, kind))
        throw ZuException(ZuStatus::missingObject);
    record.put(static_cast<std::uint16_t>(blob.size()));
    record.put(blob.span());
}

} // namespace

unsigned int SignatureList::addSignature(ZuCertificate* certificate, unsigned short hashAlgorithm, unsigned char const*,
                                         unsigned int size)
{
    if (!certificate || size != 0 || std::ranges::find(hashAlgorithms, hashAlgorithm) == std::end(hashAlgorithms))
        throw ZuException(ZuStatus::invalidArgument);
    bool const there = std::ranges::any_of(entries_, [&](CAVData const& entry) {
        return entry.hashAlgorithm == hashAlgorithm &&
               (entry.certificate == certificate || entry.certificate->isEqual(certificate));
    });
    if (!there)
        entries_.push_back({hashAlgorithm, certificate, interfaceOf<ZuCertificateStore>(certificate)});
    return entries_.size();
}

ZuPtr<ZuCertificate> SignatureList::getSignature(unsigned int index, unsigned short* hashAlgorithm,
                                                 unsigned short* kind)
{
    if (index >= entries_.size())
        throw ZuException(ZuStatus::invalidArgument);
    if (hashAlgorithm)
        *hashAlgorithm = entries_[index].hashAlgorithm;
    if (kind)
        *kind = 4;
    return entries_[index].certificate;
}

void SignatureList::removeSignature(unsigned int index)
{
    if (index >= entries_.size())
        throw ZuException(ZuStatus::invalidArgument);
    entries_.erase(entries_.begin() + index);
}

void SignatureList::copy(ZuSignatureList& other)
{
    clearSignatureList();
    for (unsigned int i = 0; i < other.getSignatureCount(); ++i) {
        unsigned short hashAlgorithm = 0;
        ZuPtr<ZuCertificate> const certificate = other.getSignature(i, &hashAlgorithm, nullptr);
        addSignature(certificate, hashAlgorithm, nullptr, 0);
    }
}

unsigned int SignatureList::sizeMax(unsigned int) const
{
    unsigned int size = 2;
    for (CAVData const& entry : entries_)
        size += 6 + blobSize(entry, issuerName) + blobSize(entry, serialNumber);
    return size;
}

unsigned int SignatureList::save(void* data, unsigned int size, unsigned int flags) const
{
    RecordWriter record(data, size, sizeMax(flags));
    record.put(static_cast<std::uint16_t>(entries_.size()));
    for (CAVData const& entry : entries_) {
        record.put(entry.hashAlgorithm);
        putBlob(record, entry, issuerName);
        putBlob(record, entry, serialNumber);
    }
    return record.used();
}

unsigned int SignatureList::load(void const* data, unsigned int size, unsigned int)
{
    RecordReader record(data, size);
    clearSignatureList();
    unsigned int const count = record.take<std::uint16_t>();
    if (count == 0)
        return record.used();
    ZuPtr<ZuCertificateStore> store;
    if (session_)
        store = zuCreateCertificateStore(session_, ownIdentities, nullptr);
    for (unsigned int i = 0; i < count; ++i) {
        auto const hashAlgorithm = record.take<std::uint16_t>();
        auto const issuer = record.take(record.take<std::uint16_t>());
        auto const serial = record.take(record.take<std::uint16_t>());
        if (ZuPtr<ZuCertificate> const found =
                store->findByID(issuer.data(), issuer.size(), serial.data(), serial.size()))
            entries_.push_back({hashAlgorithm, found, store});
    }
    return record.used();
}
