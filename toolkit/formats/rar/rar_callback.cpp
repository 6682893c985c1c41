/*
 * Answers the questions that the RAR library asks through its one callback. MyRarCallback finds
 * the operation's context by number and passes the request to needPassword or changeVolume, which
 * write the answer into the library's buffer. Passwords come from the context, the archive or the
 * listener, paths of volumes from earlier answers or the listener. Why an answer failed is left in
 * the context's status, which the reader prefers to the library's own code.
 */
#include "formats/rar/rar_callback.h"

#include "formats/rar/rar_extract_archive.h"
#include "foundation/files/segment_names.h"

#include <Brimcore/archive/split_archive_listener.h>
#include <Brimcore/crypto/crypto_provider.h>
#include <Brimcore/foundation/text_conversion.h>

#include <algorithm>
#include <charconv>
#include <cstring>
#include <span>

namespace {

constexpr int goOn = 0, giveUp = -1;
// The library's room for a path, with its 0.
constexpr std::size_t pathSize = 2048;
// And for a password.
constexpr std::size_t passwordSize = 512;

std::string_view nameOf(std::string_view path)
{
    // Without a slash, rfind gives npos, and npos + 1 is 0: the whole path is the name.
    return path.substr(path.rfind('/') + 1);
}

// What the listener answers for the entry under way or, while headers are read, for the archive.
unsigned int askForPassword(RarContext& context, ZuBuffer& password)
{
    ZuPtr<ZuPasswordListener> const listener = context.context ? context.context->getPasswordListener() : nullptr;
    if (!listener)
        return ZuStatus::noPasswordListener;
    // Emptied first, so that an old password isn't taken for the answer of a listener that leaves
    // the buffer alone.
    password.release();
    ZuStat stat;
    if (context.item)
        context.item->getStat(stat, 0, nullptr);
    else
        context.reader->getStat(&stat);
    unsigned int const reason =
        ZuPasswordListener::forDecryption | (context.item ? 0 : +ZuPasswordListener::forDirectory);
    unsigned int const answer = listener->onNeedPassword(context.reader, stat, reason, 0, 0, password, nullptr);
    if (answer == ZuPasswordListener::cancelled)
        return ZuStatus::cancelled;
    // The library would take an empty one for none.
    bool const isUsable = password.size() != 0 && password.size() < passwordSize && *password.bytes() != 0;
    // A password of 511 bytes still passes; one of 512 would leave no place for the ending 0.
    return answer == ZuPasswordListener::given && isUsable ? 0 : +ZuStatus::noPasswordGiven;
}

// False when there is no room for the text and its 0.
bool putPassword(ZuBuffer const& password, std::span<char> room)
{
    if (password.size() >= room.size())
        return false;
    // The ending 0 is there already, as needPassword has filled the room with 0.
    std::ranges::copy(password.span(), room.begin());
    return true;
}

bool putPassword(ZuBuffer const& password, std::span<wchar_t> room)
{
    std::string_view left(reinterpret_cast<char const*>(password.bytes()), password.size());
    std::size_t length = 0;
    // Character by character: converted at once, the password would leave copies in freed memory.
    while (!left.empty()) {
        std::size_t size = 1;
        // Bytes of the form 10xxxxxx continue a UTF-8 character: for C3 A9 the size becomes 2.
        while (size < left.size() && (left[size] & 0xC0) == 0x80)
            ++size;
        for (wchar_t const character : wideFromNative(left.substr(0, size))) {
            // One place is kept for the ending 0. If the password doesn't fit, its beginning is
            // wiped, so that the library doesn't try a part of it.
            if (length + 1 >= room.size()) {
                std::ranges::fill(room, 0);
                return false;
            }
            room[length++] = character;
        }
        left.remove_prefix(size);
    }
    return true;
}

template <class Character>
int answerPassword(RarContext& context, std::span<Character> room)
{
    constexpr bool isWide = sizeof(Character) > 1;

    // When the wide request was left without a password, the narrow one that follows gets the
    // empty room at once, and the listener isn't asked twice. The flag is cleared in both forms,
    // so a later wide request asks again.
    if (std::exchange(context.isRefused, false) && !isWide)
        return goOn;
    SimpleSecureBuffer password = context.password;
    unsigned int status = password.size() != 0 ? 0 : findRarPassword(context, password);
    // Only this refusal stops the library from here. After other failures, a cancelled question
    // included, it goes on with an empty room, and the status tells the reader why.
    if (status == ZuStatus::refusedInFips) {
        context.status = status;
        return giveUp;
    }
    if (status == 0 && !putPassword(password, room))
        status = ZuStatus::noPasswordGiven;
    if (status != 0)
        context.status = status;
    context.isRefused = isWide && room.front() == 0;
    return goOn;
}

template <class Character>
int needPassword(RarContext* context, long buffer, long size)
{
    if (buffer == 0 || size <= 0)
        return goOn;
    std::span const room(reinterpret_cast<Character*>(buffer), size);
    // Cleared before anything can fail: whatever happens next, the library finds a password or an
    // empty text, not leftovers.
    std::ranges::fill(room, 0);
    return context && context->context ? answerPassword(*context, room) : goOn;
}

// From 0, as archive.part1.rar is the first. Names without such a number belong to the volumes behind it.
unsigned int volumeIndexOf(std::string_view name)
{
    constexpr std::string_view mark = "part";

    // Searches from the end for a "part" with a number behind it. In mypart2.partial.rar the last
    // one has none, so the 2 counts and the index is 1. At position 0 the search must end, since
    // at - 1 would wrap and start it again from the end. A part0 is taken for the first volume,
    // too.
    for (std::size_t at = name.rfind(mark); at != name.npos; at = at == 0 ? name.npos : name.rfind(mark, at - 1)) {
        unsigned int number = 0;
        std::string_view const digits = name.substr(at + mark.size());
        if (std::from_chars(digits.begin(), digits.end(), number).ec == std::errc())
            return std::max(number, 1U) - 1;
    }
    return 1;
}

int putPath(char* buffer, std::string const& path)
{
    // With its 0, a path of 2047 bytes just fits.
    if (path.size() >= pathSize)
        return giveUp;
    std::memcpy(buffer, path.c_str(), path.size() + 1);
    return goOn;
}

int findVolume(RarContext& context, char* buffer)
{
    std::string const path(buffer, ::strnlen(buffer, pathSize));
    ZuPtr<ZuSplitArchiveListener> const listener = context.context ? context.context->getSplitListener() : nullptr;
    if (!listener || path.find('/') == path.npos)
        return giveUp;
    std::string_view const name = nameOf(path);
    unsigned int const volume = volumeIndexOf(name);
    // On the first request for a volume, a path remembered from an earlier operation is tried
    // without the listener. If the library asks for the same volume again, that path didn't help,
    // and the listener's turn comes.
    if (volume != context.volume) {
        context.volume = volume;
        context.attempts = 0;
        auto const& known = context.reader->answers.volumes;
        if (auto const found = known.find(name); found != known.end())
            return putPath(buffer, found->second);
    }
    // Counted before the call; volumeOpened sees by it that the path came from the listener.
    ++context.attempts;
    ZuString folder(wideFromNative(path.substr(0, path.size() - name.size())).c_str());
    unsigned int const answer = listener->onNeedSegment(volume, 0, wideFromNative(name).c_str(), folder);
    throwIfCancelled(answer);
    // Only the folder is taken from the answer. The name stays the one that the library asked for.
    return answer == 0 ? putPath(buffer, nativeFromWide(folderOfAnswer(folder).view()).append(name)) : giveUp;
}

int volumeOpened(RarContext& context, char const* path)
{
    // Only a volume that somebody had to find is remembered; the others lie where the library looks.
    if (context.attempts != 0)
        context.reader->answers.volumes.insert_or_assign(std::string(nameOf(path)), path);
    // The next request then counts as one for a new volume.
    context.volume = context.attempts = 0;
    context.openVolume = path;
    return goOn;
}

int changeVolume(RarContext* context, char* path, long change)
{
    enum Change : long { missing = 0, opened = 1 };

    if (!context || !path)
        return giveUp;
    return change == missing ? findVolume(*context, path) : change == opened ? volumeOpened(*context, path) : goOn;
}

} // namespace

unsigned int findRarPassword(RarContext& context, ZuBuffer& password)
try {
    // Checked first, so that even a password known already isn't used in FIPS mode.
    if (zuIsFIPS())
        return ZuStatus::refusedInFips;
    SimpleSecureBuffer& known = context.reader->answers.password;
    if (known.size() != 0) {
        password = known;
        return 0;
    }
    unsigned int const status = askForPassword(context, password);
    // Only a password given while headers are read becomes the archive's. One for a single entry
    // needn't fit the others.
    if (status == 0 && !context.item)
        known = password;
    return status;
} catch (ZuException const& failure) {
    return failure.getStatus();
} catch (...) {
    return ZuStatus::foreignException;
}

int MyRarCallback(unsigned int message, long userData, long first, long second) noexcept
{
    // Declared outside the try block, so that the handlers can still store the reason. No
    // exception may pass through the library's code. An unknown number gives no context: password
    // requests then go on with an empty buffer, and volume requests give up.
    ZuPtr<RarContext> context;
    try {
        context = RarContextMap::get().find(userData);
        switch (message) {
        case Rar::changeVolume:
            return changeVolume(context, reinterpret_cast<char*>(first), second);
        case Rar::needPassword:
            return needPassword<char>(context, first, second);
        case Rar::needWidePassword:
            return needPassword<wchar_t>(context, first, second);
        default:
            return goOn;
        }
    } catch (ZuException const& failure) {
        if (context)
            context->status = failure.getStatus();
    } catch (...) {
        if (context)
            context->status = ZuStatus::foreignException;
    }
    return giveUp;
}
