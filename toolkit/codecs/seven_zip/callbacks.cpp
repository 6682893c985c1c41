/*
 * Turns the plug-in's calls into calls of the host's callbacks: to read and seek in the archive,
 * find and fill an item's target, report a result and ask for a password. The plug-in's calls run
 * the host's functions inside a shared KeptException, so a throw reaches the plug-in as a failed
 * status. QueryInterface gives an object out under the ids it knows, and each pointer given this
 * way counts as a reference.
 */
#include "codecs/seven_zip/callbacks.h"

#include <Brimcore/foundation/buffer.h>

namespace {

constexpr int outOfMemory = static_cast<int>(0x8007000E);
constexpr unsigned long passwordCapacity = 4096;

// The mode in which the plug-in wants to write an item's data somewhere.
constexpr std::int32_t extracting = 0;

// Part decides which address is stored. An object with several interfaces has a different one for
// each, and behind a void pointer it can't be adjusted any more.
template <class Part>
int handOut(Part* part, void** object) noexcept
{
    part->AddRef();
    *object = part;
    return ZuSevenZipStatus::ok;
}

int refuse(void** object) noexcept
{
    *object = nullptr;
    return ZuSevenZipStatus::noInterface;
}

} // namespace

CCBInStream::CCBInStream(zuSevenZipCallbacks& callbacks, KeptException& kept) : kept_(kept)
{
    // Runs before the plug-in is involved, so an exception from here goes straight to the bridge's
    // caller.
    read_ = callbacks.getReadBuf(&readParameter_);
    seek_ = callbacks.getSeekBuf(&seekParameter_);
}

int CCBInStream::QueryInterface(InterfaceId const& wanted, void** object) noexcept
{
    bool const isKnown = wanted == IUnknown::id || wanted == ISequentialInStream::id || wanted == IInStream::id;
    return isKnown ? handOut(this, object) : refuse(object);
}

int CCBInStream::Read(void* data, std::uint32_t size, std::uint32_t* processed) noexcept
{
    // Set before the host is called, so after a throw the plug-in finds zero and no old number.
    if (processed)
        *processed = 0;
    return kept_.unlessItThrows([&] {
        std::uint32_t const count = read_(data, size, readParameter_);
        if (processed)
            *processed = count;
        return ZuSevenZipStatus::ok;
    });
}

int CCBInStream::Seek(std::int64_t offset, std::uint32_t origin, std::uint64_t* newPosition) noexcept
{
    return kept_.unlessItThrows([&] {
        seek_(offset, origin, newPosition, seekParameter_);
        return ZuSevenZipStatus::ok;
    });
}

int CCBOutStream::QueryInterface(InterfaceId const& wanted, void** object) noexcept
{
    bool const isKnown = wanted == IUnknown::id || wanted == ISequentialOutStream::id;
    return isKnown ? handOut(this, object) : refuse(object);
}

int CCBOutStream::Write(void const* data, std::uint32_t size, std::uint32_t* processed) noexcept
{
    if (processed)
        *processed = 0;
    return kept_.unlessItThrows([&] {
        write_(data, size, parameter_);
        if (processed)
            *processed = size;
        return ZuSevenZipStatus::ok;
    });
}

int IntSevenZipCallback::QueryInterface(InterfaceId const& wanted, void** object) noexcept
{
    // Several bases lead to IUnknown. One of them is fixed for it, because COM compares objects by
    // this pointer and needs the same one each time.
    if (wanted == IUnknown::id)
        return handOut<IArchiveExtractCallback>(this, object);
    if (wanted == ICryptoGetTextPassword::id)
        return handOut<ICryptoGetTextPassword>(this, object);
    // Each mode admits only its own interface, while the password above is offered in both.
    if (mode_ == Mode::open)
        return wanted == IArchiveOpenCallback::id ? handOut<IArchiveOpenCallback>(this, object) : refuse(object);
    bool const isKnown = wanted == IProgress::id || wanted == IArchiveExtractCallback::id;
    return isKnown ? handOut<IArchiveExtractCallback>(this, object) : refuse(object);
}

int IntSevenZipCallback::GetStream(std::uint32_t index, ISequentialOutStream** stream,
                                   std::int32_t askExtractMode) noexcept
{
    if (stream)
        *stream = nullptr;
    return kept_.unlessItThrows([&]() -> int {
        constexpr int withoutStream = 1;
        int const answer = callbacks_.setStream(index, askExtractMode);
        // With 1 the host declines the item: the plug-in gets ok and a null stream, and goes on
        // without the data. Other answers pass through unchanged.
        if (answer != ZuSevenZipStatus::ok)
            return answer == withoutStream ? ZuSevenZipStatus::ok : answer;
        void* parameter = nullptr;
        zu_write_func* const write = callbacks_.getWriteBuf(&parameter);
        // The data of an item that the plug-in only passes through would end up in the target of another one.
        if (write && parameter && stream && askExtractMode == extracting)
            *stream = new CCBOutStream(write, parameter, kept_);
        // Also the answer when the host gave no function or no parameter; the stream is null then.
        return ZuSevenZipStatus::ok;
    });
}

int IntSevenZipCallback::SetOperationResult(std::int32_t result) noexcept
{
    return kept_.unlessItThrows([&] { return callbacks_.setOperationResult(result); });
}

int IntSevenZipCallback::CryptoGetTextPassword(wchar_t** password) noexcept
{
    if (!password)
        return ZuSevenZipStatus::invalidArgument;
    *password = nullptr;
    return kept_.unlessItThrows([&]() -> int {
        SimpleSecureBuffer buffer;
        auto* const text = static_cast<wchar_t*>(buffer.allocate(passwordCapacity * sizeof(wchar_t), true));
        if (int const answer = callbacks_.getPassword(text, passwordCapacity))
            return answer;
        // Closes the text even if the host filled the buffer to its last character.
        text[passwordCapacity - 1] = 0;
        *password = allocate_(text);
        // The plug-in frees this text itself, so the copy has to come from its own SysAllocString
        // and not from our heap.
        return *password ? ZuSevenZipStatus::ok : outOfMemory;
    });
}
