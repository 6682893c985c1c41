/*
 * Owns one block from the C heap together with its size. Whatever replaces the block frees the old
 * one through release, which wipes it first if wipes_ is set. Where the new data may come from the
 * old block, they are copied into a second buffer before the old one goes.
 */
#include <Brimcore/foundation/buffer.h>

#include <Brimcore/foundation/exception.h>
#include <Brimcore/foundation/text_functions.h>

#include <cstdlib>
#include <cstring>
#include <utility>

ZuBuffer::ZuBuffer(ZuBuffer const& other)
{
    assign(other.data_, other.size_);
}

ZuBuffer::ZuBuffer(ZuBuffer&& other) noexcept
    : size_(std::exchange(other.size_, 0)), data_(std::exchange(other.data_, nullptr))
{
}

ZuBuffer& ZuBuffer::operator=(ZuBuffer const& other)
{
    if (this != &other)
        assign(other.data_, other.size_);
    return *this;
}

ZuBuffer& ZuBuffer::operator=(ZuBuffer&& other) noexcept
{
    if (this != &other) {
        release();
        // Only the block and its size change hands; each buffer keeps its own wipes_.
        size_ = std::exchange(other.size_, 0);
        data_ = std::exchange(other.data_, nullptr);
    }
    return *this;
}

void ZuBuffer::release()
{
    if (wipes_)
        zuCleanseMemory(data_, size_);
    std::free(data_);
    data_ = nullptr;
    size_ = 0;
}

void* ZuBuffer::allocate(unsigned int size, bool zero)
{
    // The old block goes before anything can fail, so the buffer is empty after either exception.
    release();
    if (size == 0)
        throw ZuException(ZuStatus::invalidArgument);
    data_ = zero ? std::calloc(size, 1) : std::malloc(size);
    if (!data_)
        throw ZuException(ZuStatus::outOfMemory);
    size_ = size;
    return data_;
}

void ZuBuffer::zeroMemory()
{
    if (data_)
        std::memset(data_, 0, size_);
}

void* ZuBuffer::assign(void const* source, unsigned int size)
{
    if (!source) {
        release();
        return nullptr;
    }
    // Copied before the old block goes: the source may be a part of it.
    ZuBuffer copy;
    // A size of 0 or a lack of memory throws here, while the old block is still whole.
    std::memcpy(copy.allocate(size), source, size);
    release();
    data_ = std::exchange(copy.data_, nullptr);
    size_ = std::exchange(copy.size_, 0);
    return data_;
}

void* ZuBuffer::assign(void* block, unsigned int size, bool copy)
{
    if (copy)
        return assign(block, size);
    if (block && size == 0)
        throw ZuException(ZuStatus::invalidArgument);
    // The buffer takes the block over and will pass it to std::free, so it has to come from malloc
    // or its kin. Handing in the buffer's own block only changes the size.
    if (block != data_)
        release();
    data_ = block;
    size_ = block ? size : 0;
    return data_;
}

void* ZuBuffer::detach()
{
    // From here on the caller owns the block and has to free it. It isn't wiped, whatever wipes_
    // says.
    size_ = 0;
    return std::exchange(data_, nullptr);
}

unsigned int ZuBuffer::append(char const* text, unsigned int count)
{
    std::size_t const length = data_ ? strnlen(static_cast<char const*>(data_), size_) : 0;
    std::size_t const added = text ? strnlen(text, count) : 0;
    // Includes the closing 0: "abc" and "de" need 6, which is also the result. The sum is a
    // size_t, so that one beyond 32 bits is noticed.
    std::size_t const needed = length + added + 1;
    if (needed > UINT32_MAX)
        throw ZuException(ZuStatus::outOfMemory);
    if (needed > size_) {
        // The text may lie in the old block, which therefore stays until both parts are copied.
        // The new block is zeroed and so already has its closing 0.
        ZuBuffer grown;
        auto* const bytes = static_cast<char*>(grown.allocate(needed, true));
        if (length)
            std::memcpy(bytes, data_, length);
        if (added)
            std::memcpy(bytes + length, text, added);
        release();
        data_ = std::exchange(grown.data_, nullptr);
        size_ = std::exchange(grown.size_, 0);
    } else {
        // The text may overlap the place it goes to, which memcpy doesn't allow.
        if (added)
            std::memmove(bytes() + length, text, added);
        bytes()[length + added] = 0;
    }
    return needed;
}
