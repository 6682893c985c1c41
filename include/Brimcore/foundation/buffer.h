// An owned block of bytes from the process heap: whoever takes a block out frees it with free().

#pragma once

#include <Brimcore/export.h>

#include <span>

class BRIMCORE_API ZuBuffer {
public:
    ZuBuffer() = default;
    ZuBuffer(ZuBuffer const& other);
    ZuBuffer(ZuBuffer&& other) noexcept;
    ZuBuffer& operator=(ZuBuffer const& other);
    ZuBuffer& operator=(ZuBuffer&& other) noexcept;
    ~ZuBuffer()
    {
        if (data_)
            release();
    }

    void release();
    // Throws for a size of 0, as assign does: whoever has no bytes releases the buffer.
    void* allocate(unsigned int size, bool zero = false);
    void zeroMemory();

    // Null empties the buffer; source may lie inside the buffer itself.
    void* assign(void const* source, unsigned int size);
    // Without copying, the buffer takes over a block of the process heap.
    void* assign(void* block, unsigned int size, bool copy);
    void* detach();

    // Treats the buffer as narrow text ending in 0; count -1 means all of text. Answers the size that was needed.
    unsigned int append(char const* text, unsigned int count);

    unsigned int size() const { return size_; }
    unsigned char* bytes() { return static_cast<unsigned char*>(data_); }
    unsigned char const* bytes() const { return static_cast<unsigned char const*>(data_); }
    std::span<unsigned char const> span() const { return {bytes(), size_}; }

    operator void*() { return data_; }
    operator wchar_t const*() const { return static_cast<wchar_t const*>(data_); }

protected:
    enum class Secret { yes };
    explicit ZuBuffer(Secret) : wipes_(true) {}

private:
    unsigned int size_ = 0;
    bool wipes_ = false;
    void* data_ = nullptr;
};

// For keys and passwords: the bytes are wiped whenever they are freed or replaced, whoever does it.
class BRIMCORE_API SimpleSecureBuffer : public ZuBuffer {
public:
    SimpleSecureBuffer() : ZuBuffer(Secret::yes) {}
    SimpleSecureBuffer(ZuBuffer const& other) : SimpleSecureBuffer() { ZuBuffer::operator=(other); }
    SimpleSecureBuffer(SimpleSecureBuffer const& other) : SimpleSecureBuffer() { ZuBuffer::operator=(other); }
    SimpleSecureBuffer(SimpleSecureBuffer&& other) noexcept : SimpleSecureBuffer()
    {
        ZuBuffer::operator=(static_cast<ZuBuffer&&>(other));
    }
    SimpleSecureBuffer& operator=(SimpleSecureBuffer const&) = default;
    SimpleSecureBuffer& operator=(SimpleSecureBuffer&&) noexcept = default;
};
