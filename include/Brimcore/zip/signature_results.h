// How checks of signatures, time-stamps and evidence records end, as progress listeners are told.

#pragma once

#include <Brimcore/foundation/exception.h>

namespace ZuSignatureResult {

inline constexpr unsigned int good = 0;
// The directory's signature, an evidence record or a time-stamp proves nothing, or no time-stamp was to be had.
inline constexpr unsigned int notProven = 5;
inline constexpr unsigned int unknownHash = ZuStatus::unknownAlgorithm;
inline constexpr unsigned int hashRefusedInFips = ZuStatus::refusedInFips;
// No signature, nobody known to have made it, or it belongs to other data.
inline constexpr unsigned int notGenuine = 1105;
inline constexpr unsigned int hashNotOffered = 1110;
inline constexpr unsigned int unknownRecord = ZuStatus::unknownSignatureRecord;
inline constexpr unsigned int damagedRecord = 1117;
// The authority's certificate isn't valid at the time in question.
inline constexpr unsigned int authorityExpired = 1119;
inline constexpr unsigned int itemNotSigned = ZuStatus::notSigned;
inline constexpr unsigned int badTimestamp = 1121;

} // namespace ZuSignatureResult
