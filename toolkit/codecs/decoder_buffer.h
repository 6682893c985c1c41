#pragma once

// How much a decoder reads at once. Other data may follow the compressed ones: over a source that can't seek, a
// BufferWindowStream of this size takes back all that a decoder read too much.
inline constexpr unsigned int decoderBufferSize = 32 * 1024;
