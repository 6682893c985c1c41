// OpenPGP packets in armor. How the text arrives must make no difference.

#include "zip_reading.h"

#include <Brimcore/archive/options/archive_options.h>

#include <cstdlib>

namespace {

// All that a reader can tell from the message, compared member by member.
struct Letter {
    unsigned int status = 0;
    std::wstring comment;
    std::string text;

    bool operator==(Letter const&) const = default;
};

Letter read(std::string const& armor, unsigned int atOnce)
{
    Letter letter;
    // Made outside the try, so that the text written before a failure is still there to compare.
    // Both ways of reading have to fail with the same status and after the same text.
    ZuPtr<BoundedTarget> const target = makeObject<BoundedTarget>();
    try {
        ZuPtr<TestStream> const stream = makeObject<TestStream>(armor);
        stream->atOnce = atOnce;
        ZuPtr<ZuArchiveContext> const context = zuCreateArchiveContext(sharedSession());
        ZuPtr<ZuExtractArchive> const message =
            zuOpenArchiveStream(sharedSession(), context, stream, ZU_ARCHIVE_OPENPGP, nullptr);
        // The comment may be null, from which a wstring must not be assigned.
        if (wchar_t const* const comment = message->getComment())
            letter.comment = comment;
        message->extractToStream(context, message->getItem(0, ZuItemFlag::any), target, ZuExtractFlag::verify);
    } catch (ZuException const& failure) {
        letter.status = failure.getStatus();
    }
    letter.text = target->data;
    return letter;
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(std::uint8_t const* input, std::size_t size)
{
    if (size == 0)
        return 0;
    // The first line is supplied, so that every input starts as armor. The input's first byte
    // stays out of the text, as it sets the size of the pieces.
    std::string const armor =
        "-----BEGIN PGP MESSAGE-----\n" + std::string(reinterpret_cast<char const*>(input) + 1, size - 1);
    if (read(armor, ~0U) != read(armor, 1U + *input))
        std::abort();
    return 0;
}
