#pragma once

// How long libbz2 sorts very repetitive blocks before it takes its slower, steadier way; its own default.
inline constexpr int bzip2WorkFactor = 30;
