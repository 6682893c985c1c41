// Telling the format of any content under any name. The stream has to stand where it stood.

#include <Brimcore/archive/archive_detection.h>
#include <Brimcore/foundation/stream.h>

#include <cstdlib>
#include <vector>

// The first byte of the input picks the name, which may be null, and the rest becomes a memory
// stream. Detection starts from a place inside it, and a changed position aborts; the detected
// type isn't checked.
extern "C" int LLVMFuzzerTestOneInput(std::uint8_t const* input, std::size_t size)
{
    static constexpr wchar_t const* names[] = {nullptr, L"a.zip", L"a.uue", L"a.gpg", L"a.exe", L"a.tar.gz"};
    if (size < 2)
        return 0;
    std::vector<unsigned char> content(input + 1, input + size);
    ZuPtr<ZuStream> const stream = zuCreateMemoryStream(content.data(), content.size());
    // Of 10 bytes it's 3, so a mere rewind to 0 would be noticed.
    unsigned long long const place = content.size() / 3;
    stream->seek(place, ZU_SEEK_BEGIN);
    unsigned int info = 0, keyBits = 0, flags = 0;
    ZU_ENCRYPT_METHOD method{};
    zuDetectArchiveFileEx2(nullptr, names[*input % std::size(names)], stream, &info, &method, &keyBits, &flags);
    if (stream->tell() != place)
        std::abort();
    return 0;
}
