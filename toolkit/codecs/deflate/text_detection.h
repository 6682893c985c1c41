// Text repeats short pieces nearby, binary data also far away; the encoder sets its limits accordingly.

#pragma once

#include <cstdint>
#include <span>

bool looksLikeText(std::span<std::uint8_t const> data);
