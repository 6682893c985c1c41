// Memory for a codec that takes the same blocks anew for each of its runs. They are so large that the system would hand
// them out page by page every time, which takes longer than packing a small file.

#pragma once

#include <cstddef>
#include <cstdlib>
#include <utility>

class KeptMemory {
public:
    KeptMemory() = default;
    KeptMemory(KeptMemory const&) = delete;
    KeptMemory& operator=(KeptMemory const&) = delete;
    ~KeptMemory()
    {
        while (free_)
            std::free(std::exchange(free_, free_->next));
    }

    // Null when there is no more.
    void* take(std::size_t size)
    {
        for (Block** link = &free_; *link; link = &(*link)->next)
            if ((*link)->size == size)
                return std::exchange(*link, (*link)->next) + 1;
        auto* const block = static_cast<Block*>(std::malloc(sizeof(Block) + size));
        if (!block)
            return nullptr;
        block->size = size;
        return block + 1;
    }

    void giveBack(void* memory)
    {
        Block* const block = static_cast<Block*>(memory) - 1;
        block->next = std::exchange(free_, block);
    }

private:
    // Stands in front of what the codec gets.
    struct alignas(std::max_align_t) Block {
        Block* next;
        std::size_t size;
    };

    Block* free_ = nullptr;
};
