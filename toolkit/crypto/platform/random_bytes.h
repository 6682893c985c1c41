#pragma once

#include <cstddef>

// Unpredictable bytes for keys. False when there are none to be had.
bool fillRandom(void* buffer, std::size_t size);
