// The two records behind the central directory: its signature, and the evidence that proves the signature's age.

#pragma once

namespace ZipSignatureRecord {

inline constexpr unsigned int signature = 0x05054b50;
inline constexpr unsigned int evidence = 0x04054b50;

// Signature and length; before the evidence stands a word more.
inline constexpr unsigned int signatureHeaderSize = 6;
inline constexpr unsigned int evidenceWordSize = 2;
inline constexpr unsigned int evidenceHeaderSize = 8 + evidenceWordSize;

} // namespace ZipSignatureRecord
