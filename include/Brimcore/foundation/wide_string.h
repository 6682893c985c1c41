// The toolkit's text: names, paths and comments in 4-byte characters, ending at the first 0.
// The length is counted at every step and memory grows exactly, so long texts reserve their room first.

#pragma once

#include <Brimcore/foundation/buffer.h>

#include <string_view>

// Wherever a count of characters is -1, the text goes up to its 0. Indexes are -1 when nothing is found.
class BRIMCORE_API ZuString {
public:
    ZuString() = default;
    ZuString(char const* text, unsigned int length, unsigned int codePage);
    ZuString(wchar_t const* text);
    explicit ZuString(std::wstring_view text);
    ZuString(ZuString const& other);
    ZuString(ZuString&&) noexcept = default;
    ZuString& operator=(ZuString const& other);
    ZuString& operator=(ZuString&&) noexcept = default;
    ZuString& operator=(char const* fileSystemText);
    ZuString& operator=(wchar_t const* text);

    // Null for a string that never held anything.
    wchar_t const* str() const { return buffer_; }
    operator wchar_t const*() const { return buffer_; }
    std::wstring_view view() const;
    unsigned int length() const { return length(str()); }
    bool empty() const { return !str() || !*str(); }

    ZuString& append(char const* text, unsigned int length, unsigned int codePage);
    ZuString& append(wchar_t const* text, unsigned int count = -1);
    ZuString& insert(unsigned int position, wchar_t const* text, unsigned int count = -1);
    // Appends to out, which is not cleared first.
    ZuString& mid(ZuString& out, unsigned int start, unsigned int count = -1) const;
    ZuString& findAndReplace(wchar_t const* find, wchar_t const* replace);
    ZuString& findAndReplace(wchar_t from, wchar_t to);
    ZuString& trim();
    ZuString& truncate(unsigned int length);
    ZuString& toLower();
    ZuString& toUpper();

    // Makes room for so many characters and the 0.
    void reallocate(unsigned int characters);
    // Takes over a block of the process heap that holds text ending in 0.
    ZuString& attach(void* block, unsigned int size);
    void* detach() { return buffer_.detach(); }

    bool startsWith(wchar_t const* text, unsigned int count = -1) const;
    bool endsWith(wchar_t const* text, unsigned int count = -1) const;
    bool startsWith(wchar_t character) const;
    bool endsWith(wchar_t character) const;

    // Narrow forms: as the file system wants names, and in a code page of choice.
    char const* convertToAnsi(ZuBuffer& out, unsigned int* outLength = nullptr) const;
    char const* convertToMultiByte(ZuBuffer& out, unsigned int* outLength, unsigned int codePage) const;

    static unsigned int length(wchar_t const* text);
    // A missing text comes before every other; the result is -1, 0 or 1.
    static int compare(wchar_t const* a, wchar_t const* b, unsigned int count = -1);
    static int compareIgnoreCase(wchar_t const* a, wchar_t const* b, unsigned int count = -1);
    static int compareCollate(wchar_t const* a, wchar_t const* b);
    static int indexOf(wchar_t const* text, wchar_t character, unsigned int start = 0);
    static int indexOf(wchar_t const* text, wchar_t const* find, unsigned int start = 0);
    static int lastIndexOf(wchar_t const* text, wchar_t character, unsigned int start = 0, unsigned int end = -1);
    static int tokenIndex(wchar_t const* text, wchar_t const* tokens, unsigned int start = 0);
    static int lastTokenIndex(wchar_t const* text, wchar_t const* tokens, unsigned int start = 0,
                              unsigned int end = -1);

private:
    wchar_t* text() { return static_cast<wchar_t*>(static_cast<void*>(buffer_)); }
    unsigned int capacity() const { return buffer_.size() / sizeof(wchar_t); }
    ZuString& insert(std::wstring_view old, std::size_t position, std::wstring_view added);

    ZuBuffer buffer_;
};

// Without these, == would compare the addresses of the texts.
inline bool operator==(ZuString const& a, ZuString const& b)
{
    return a.view() == b.view();
}
inline bool operator==(ZuString const& a, wchar_t const* b)
{
    return ZuString::compare(a, b) == 0;
}
