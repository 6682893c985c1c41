/*
 * Turns a file name, a kind and a stream name into the one name under which an archive stores an
 * alternate stream, and takes such a name apart again. An at sign within the name of an NTFS
 * stream is doubled on the way in and halved on the way out. The last function copies the streams
 * of an item from one archive to another.
 */
#include <Brimcore/archive/items/alternate_streams.h>

#include "archive/format_extras.h"
#include "foundation/text/letter_case.h"

#include <algorithm>

namespace {

// A stream's entry is called like its file, with one of these and its own name behind.
constexpr struct {
    std::wstring_view text;
    unsigned int kind;
} markers[] = {
    {L"NTFS@STREAM@", ZU_ALT_NTFS_STREAM},
    {L"NTFS@ACL@", ZU_ALT_NTFS_ACL},
    {L"MAC@RESOURCE-FORK@", ZU_ALT_RESOURCE_FORK},
};

bool startsWithIgnoringCase(std::wstring_view text, std::wstring_view start)
{
    // The size is compared first, as std::equal would read past the end of a shorter text.
    return text.size() >= start.size() && std::equal(start.begin(), start.end(), text.begin(),
                                                     [](wchar_t a, wchar_t b) { return lowerCase(a) == lowerCase(b); });
}

} // namespace

// The stream "x@y" of "a.txt" becomes "a.txt@@NTFS@STREAM@x@@y". The stream argument matters for
// that kind alone. out is set last and keeps its old value when an argument is refused.
wchar_t const* zuAltStreamMakeName(ZuString& out, wchar_t const* base, unsigned int kind, wchar_t const* stream)
{
    if (!base || !*base)
        throw ZuException(ZuStatus::invalidArgument);
    ZuString name = base;
    switch (kind) {
    case ZU_ALT_RESOURCE_FORK:
        name.append(L"@@MAC@RESOURCE-FORK@rsrc");
        break;
    case ZU_ALT_NTFS_ACL:
        name.append(L"@@NTFS@ACL@");
        break;
    case ZU_ALT_NTFS_STREAM: {
        ZuString doubled = stream;
        if (doubled.empty())
            throw ZuException(ZuStatus::invalidArgument);
        name.append(L"@@NTFS@STREAM@").append(doubled.findAndReplace(L"@", L"@@"));
        break;
    }
    default:
        throw ZuException(ZuStatus::invalidArgument);
    }
    out = name;
    return out;
}

// The first "@@" with a marker behind it ends the base. Without one the answer is false and the
// outputs stay as they were.
bool zuAltStreamParseName(wchar_t const* name, ZuString& base, unsigned int& kind, ZuString& stream)
{
    if (!name)
        throw ZuException(ZuStatus::invalidArgument);
    std::wstring_view const all = name;
    // Goes on by one character, not two: in "a@@@NTFS@ACL@" the marker follows the second "@@",
    // and the base is "a@".
    for (std::size_t at = 0; (at = all.find(L"@@", at)) != all.npos; ++at) {
        std::wstring_view const rest = all.substr(at + 2);
        auto const marker =
            std::ranges::find_if(markers, [&](auto const& m) { return startsWithIgnoringCase(rest, m.text); });
        if (marker == std::end(markers))
            continue;
        // Copied before base is set, since name may point into base's own text.
        ZuString const found(rest.substr(marker->text.size()));
        base = ZuString(all.substr(0, at));
        kind = marker->kind;
        stream = found;
        stream.findAndReplace(L"@@", L"@");
        return true;
    }
    return false;
}

unsigned int zuAltStreamAddFile(ZuArchiveContext*, ZuCreateArchive*, ZuArchiveItem*, wchar_t const*, ZuItemOptions*,
                                ZuArchiveRootFolder*, ZuArchiveItem*)
{
    // Linux keeps none beside its files.
    return 0;
}

// Returns how many streams were added: 0 when the writer doesn't take streams or the item has
// none. One that isn't added doesn't stop the rest.
unsigned int zuAltStreamAddExisting(ZuArchiveContext* context, ZuCreateArchive* writer, ZuArchiveItem* item,
                                    ZuExtractArchive* source, ZuArchiveItem* sourceItem, ZuItemOptions* options)
{
    if (!writer || !item || !source || !sourceItem)
        throw ZuException(ZuStatus::invalidArgument);
    auto* const target = interfaceOf<ZuCreateArchiveAltStream>(writer);
    auto* const streams =
        (sourceItem->getFlags() & ZuItemFlag::alternateStreams) ? interfaceOf<ZuItemCollection>(sourceItem) : nullptr;
    if (!target || !streams)
        return 0;
    unsigned int added = 0;
    ZuPtr<ZuIterator> const all = streams->itemIterator(ZuItemFlag::any, false, ZU_SORT_NONE, 0);
    while (ZuArchiveItem* const stream = all->next()) {
        auto* const named = dynamic_cast<AlternateStreamItem*>(stream);
        if (named && target->addExistingItemAltStream(context, source, stream, item, named->getStreamName(),
                                                      named->getStreamKind(), options, 0))
            ++added;
    }
    return added;
}
