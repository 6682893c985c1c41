// The bits of ZIP headers, and how the writer wants headers to be.

#pragma once

namespace ZipGeneralFlag {

inline constexpr unsigned short encrypted = 0x0001;
inline constexpr unsigned short level = 0x0006;
// Sizes and checksum stand behind the data.
inline constexpr unsigned short descriptor = 0x0008;
inline constexpr unsigned short patched = 0x0020;
// Only together with encrypted.
inline constexpr unsigned short strong = 0x0040;
inline constexpr unsigned short utf8 = 0x0800;
inline constexpr unsigned short masked = 0x2000;
inline constexpr unsigned short alternateStream = 0x4000;

} // namespace ZipGeneralFlag

// The flags of ZIP items besides those that the items of all formats have.
namespace ZipItemFlag {

inline constexpr unsigned int copied = 0x1000;
inline constexpr unsigned int changed = 0x2000;
inline constexpr unsigned int alternateStream = 0x40000;

} // namespace ZipItemFlag

namespace ZipHeaderFlag {

// The directory is encrypted, so local headers show a number for the name, and nothing else of the item.
inline constexpr unsigned int masked = 0x2;
// A header isn't cut in two by the end of a volume.
inline constexpr unsigned int reserve = 0x4;
// 64-bit sizes whatever the values.
inline constexpr unsigned int zip64 = 0x8;

} // namespace ZipHeaderFlag

namespace ZipExtraField {

inline constexpr unsigned short zip64 = 0x0001;
inline constexpr unsigned short ntfs = 0x000A;
inline constexpr unsigned short unixData = 0x000D;
inline constexpr unsigned short finder = 0x0010;
inline constexpr unsigned short signers = 0x0014;
inline constexpr unsigned short signature = 0x0015;
inline constexpr unsigned short directorySigner = 0x0016;
inline constexpr unsigned short strongEncryption = 0x0017;
inline constexpr unsigned short recipients = 0x0019;
inline constexpr unsigned short timestamp = 0x0020;
// Fields that Info-ZIP writes: times, three generations of owners, and Unicode texts.
inline constexpr unsigned short infoZipTimes = 0x5455;
inline constexpr unsigned short infoZipUnix1 = 0x5855;
inline constexpr unsigned short infoZipUnix2 = 0x7855;
inline constexpr unsigned short infoZipUnix3 = 0x7875;
inline constexpr unsigned short unicodePath = 0x7075;
inline constexpr unsigned short unicodeComment = 0x6375;
inline constexpr unsigned short winZipAes = 0x9901;

// Fields that only complete the header that they stand in, and mustn't reach another one.
inline constexpr unsigned short ofHeader[] = {zip64, unicodePath, unicodeComment};

// What Info-ZIP knows of a file. Whoever reads these fields believes them rather than the header.
inline constexpr unsigned short ofInfoZip[] = {infoZipTimes, infoZipUnix1, infoZipUnix2, infoZipUnix3};

} // namespace ZipExtraField

// The version that made an entry has the system in its upper byte.
inline constexpr unsigned short zipMadeOnUnix = 0x0300;
inline constexpr unsigned short zipMadeOnMac = 0x1300;

inline constexpr unsigned int zipLocalSignature = 0x04034b50;
inline constexpr unsigned int zipCentralSignature = 0x02014b50;
inline constexpr unsigned int zipDescriptorSignature = 0x08074b50;
