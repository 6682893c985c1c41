// What the last argument of a step says to a codec that works on a record.

#pragma once

#include <cstdint>

namespace FlushMode {

inline constexpr std::int32_t moreFollows = 0;
inline constexpr std::int32_t inputComplete = 2;

} // namespace FlushMode
