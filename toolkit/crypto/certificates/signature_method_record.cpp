/*
 * Reads and writes a signature's record: version, flags, hash algorithm, signer and further data.
 * The version decides which form the nested signer takes, so it has to be known before the signer
 * is measured, read or written.
 */
#include "crypto/certificates/signature_method_record.h"

#include "foundation/values/record_fields.h"

namespace {

// Version and flags take 1 byte each; the hash algorithm and the two sizes take 2 each.
constexpr unsigned int fixedSize = 8;

} // namespace

unsigned int CAVMethod::sizeMax(unsigned int) const
{
    return signer.sizeMax(signerForm()) + data.size() + fixedSize;
}

unsigned int CAVMethod::load(void const* record, unsigned int size, unsigned int)
{
    if (!record || size == 0)
        throw ZuException(ZuStatus::missingObject);
    FieldReader reader(record, size, ZuStatus::invalidArgument);
    auto const versionAndFlags = reader.take<std::uint16_t>();
    // The version is the low byte: 0x0102 means version 2 with flags 1. It must be set here, since
    // signerForm reads it below.
    version = versionAndFlags & 0xFF;
    flags = versionAndFlags >> 8;
    if (version != 1 && version != 2)
        throw ZuException(ZuStatus::unknownSignatureRecord);
    hashAlgorithm = reader.take<std::uint16_t>();
    auto const signerRecord = reader.take(reader.take<std::uint16_t>());
    signer.load(signerRecord.data(), signerRecord.size(), signerForm());
    // Some records end here.
    if (reader.left() < sizeof(std::uint16_t))
        return reader.used();
    if (auto const bytes = reader.take(reader.take<std::uint16_t>()); !bytes.empty())
        data.assign(bytes.data(), bytes.size());
    return reader.used();
}

unsigned int CAVMethod::save(void* record, unsigned int size, unsigned int) const
{
    if (!record || size == 0)
        throw ZuException(ZuStatus::missingObject);
    // The signer's size stands before its bytes. With 108 bytes of names and numbers it is 124 in
    // version 1 and 112 in version 2.
    unsigned int const signerSize = signer.sizeMax(signerForm());
    // Both sizes are stored in 16 bits, so anything longer is refused before the first byte is
    // written.
    if (sizeMax(0) > size || signerSize > UINT16_MAX || data.size() > UINT16_MAX)
        throw ZuException(ZuStatus::invalidArgument);
    FieldWriter writer(record);
    writer.put(version);
    writer.put<std::uint8_t>(0);
    writer.put(hashAlgorithm);
    writer.put<std::uint16_t>(signerSize);
    ZuBuffer signerRecord;
    signerRecord.allocate(signerSize);
    signer.save(signerRecord, signerSize, signerForm());
    writer.put(signerRecord.span());
    writer.put<std::uint16_t>(data.size());
    writer.put(data.span());
    return writer.used();
}
