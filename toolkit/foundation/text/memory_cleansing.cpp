#include <Brimcore/foundation/text_functions.h>

#include <atomic>
#include <cstdint>
#include <cstring>

namespace {

// Where the pattern goes on: two threads may read the same value, which only makes their patterns alike.
std::atomic<std::uint8_t> nextPattern = 0;

} // namespace

void zuCleanseMemory(void* memory, unsigned long size)
{
    if (!memory || size == 0)
        return;
    auto* const bytes = static_cast<std::uint8_t*>(memory);
    std::uint8_t pattern = nextPattern;
    for (unsigned long i = 0; i < size; ++i) {
        bytes[i] = pattern;
        pattern += 17 + (reinterpret_cast<std::uintptr_t>(bytes + i + 1) & 15);
    }
    if (void const* const found = std::memchr(bytes, pattern, size))
        pattern += 63 + static_cast<std::uint8_t>(reinterpret_cast<std::uintptr_t>(found));
    nextPattern = pattern;
    // Says that somebody may still look at the bytes.
    asm volatile("" : : "r"(memory) : "memory");
}
