/*
 * Saves the archive options as a flat record and reads them back. The first byte is the version,
 * and load takes each group of fields only if the version is high enough to have it. save and load
 * must name the fields in the same order and width, as nothing in the record marks where a field
 * begins.
 */
#include "archive/options/archive_options.h"

#include "archive/options/record.h"

namespace {

// Each version added fields at the end.
constexpr unsigned char recordVersion = 4;
// Sum of the fields of fixed width: 34 bytes up to the segment size, 8 for encryption and hash, 8
// for the two thread values. A new field must be added here too.
constexpr unsigned int fixedSize = 50;

} // namespace

unsigned int ArchiveOptions::sizeMax(unsigned int flags) const
{
    return fixedSize + recordTextSize(tempPath_) + recordTextSize(timestampUrl_) + centralMethod_.sizeMax(flags);
}

unsigned int ArchiveOptions::save(void* data, unsigned int size, unsigned int flags) const
{
    RecordWriter record(data, size, sizeMax(flags));
    record.put(recordVersion);
    record.put(static_cast<std::uint8_t>(archiveDate_));
    record.put(authMethod_);
    record.put(extraData_);
    record.put(static_cast<std::uint8_t>(fileWipe_));
    record.put(flags_);
    record.put(static_cast<std::uint8_t>(formatOption_));
    record.put(itemLimit_);
    record.put(itemSizeLimit_);
    record.put(segmentSize_);
    record.putText(tempPath_);
    record.put(centralMethod_, flags);
    record.put(static_cast<std::uint16_t>(encryption_.method));
    record.put(encryption_.keyBits);
    record.put(encryption_.flags);
    record.put(static_cast<std::uint16_t>(hashAlgorithm_));
    record.putText(timestampUrl_);
    record.put(threadLimit_);
    record.put(threadBufferSize_);
    return record.used();
}

unsigned int ArchiveOptions::load(void const* data, unsigned int size, unsigned int flags)
{
    RecordReader record(data, size);
    // Signatures aren't in the record, so old ones would otherwise stay beside the loaded
    // settings.
    clearSignatureList();
    auto const version = record.take<std::uint8_t>();
    // A version 2 record ends after the hash, and the later members keep what they held. A version
    // above 4 passes all the checks, which works only while new fields go at the end.
    if (version >= 1) {
        archiveDate_ = static_cast<ZU_ARCHIVE_DATE>(record.take<std::uint8_t>());
        authMethod_ = record.take<std::uint8_t>();
        extraData_ = record.take<std::uint8_t>();
        fileWipe_ = static_cast<ZU_FILE_WIPE>(record.take<std::uint8_t>());
        flags_ = record.take<std::uint32_t>();
        formatOption_ = static_cast<ZU_DISK_FMT>(record.take<std::uint8_t>());
        itemLimit_ = record.take<std::uint64_t>();
        itemSizeLimit_ = record.take<std::uint64_t>();
        segmentSize_ = record.take<std::uint64_t>();
        // Through the setter, since the saved folder may be gone or belong to another machine; the
        // system's folder then takes its place.
        setTempPath(record.takeText().c_str());
    }
    if (version >= 2) {
        record.take(centralMethod_, flags);
        encryption_.method = static_cast<ZU_ENCRYPT_METHOD>(record.take<std::uint16_t>());
        encryption_.keyBits = record.take<std::uint16_t>();
        encryption_.flags = record.take<std::uint16_t>();
        hashAlgorithm_ = static_cast<ZU_HASH_ALG>(record.take<std::uint16_t>());
    }
    if (version >= 3)
        setTimestampURL(record.takeText().c_str());
    if (version >= 4) {
        threadLimit_ = record.take<std::uint32_t>();
        threadBufferSize_ = record.take<std::uint32_t>();
    }
    // The bytes read, so the caller can find what follows.
    return record.used();
}
