/*
 * Makes the writers behind the public creation functions, over a caller's stream or over a file
 * that is opened here. All of them end in newWriter, which makes one writer for a simple type and
 * two for a compound one: the outer writer begins a single item, and the stream of that item
 * becomes the output of the inner writer. NestedCreateArchive then joins the pair into one.
 */
#include "archive/factory/archive_streams.h"
#include "archive/factory/nested_create_archive.h"
#include "archive/writer/create_archive_file.h"

#include <Brimcore/archive/archive_factories.h>

namespace {

// The name of the one item that a wrapper holds: the archive's own, without its last extension.
ZuStat innerItemStat(ZuStat const* outerStat, ZU_ARCHIVE_TYPE inner)
{
    // With .tar as the inner extension, backup.tar.gz gives backup.tar and stays so, backup.tgz
    // gives backup and then backup.tar, and an archive without a name holds data.tar.
    ZuString name = L"data";
    if (outerStat && !outerStat->getName().empty()) {
        name.truncate(0);
        zuFileNameGetNameWithoutExtension(name, zuFileNameFindName(outerStat->getName()), -1, true);
    }
    if (wchar_t const* const extension = formatOf(inner).extensionInWrapper; !name.endsWith(extension))
        name.append(extension);
    ZuStat stat;
    stat.setName(name);
    return stat;
}

ZuPtr<CreateArchive> newWriter(ZuSession* session, ZuArchiveContext* context, ArchiveOutput const& output,
                               ZU_ARCHIVE_TYPE type, ZuStat const* stat, ZuArchiveOptions* options, unsigned int flags)
{
    ZU_ARCHIVE_TYPE const outerType = outerArchiveType(type);
    bool const isSimple = outerType == 0;
    // For a compound type the context goes to the inner writer, and the outer one is initialized
    // without it. The call stands outside the try block because newCreateArchive aborts its own
    // writer when it fails.
    ZuPtr<CreateArchive> const outer = newCreateArchive(session, isSimple ? context : nullptr, output.stream,
                                                        isSimple ? type : outerType, stat, options, flags);
    outer->setReplacedFile(output.replaced);
    if (isSimple)
        return outer;
    try {
        outer->setNestedOuter(true);
        if (auto* const own = interfaceOf<ArchiveOptions>(options))
            outer->setComment(own->outerComment);
        ZU_ARCHIVE_TYPE const innerType = innerArchiveType(type);
        ZuStat innerStat = innerItemStat(stat, innerType);
        ZuPtr<ZuStream> innerStream;
        // Fills innerStream, so it has to come before the inner writer is made.
        outer->addItemBegin(context, innerStat, nullptr, innerStream, nullptr);
        ZuPtr<CreateArchive> const inner =
            newCreateArchive(session, context, innerStream, innerType, &innerStat, options, flags);
        return NestedCreateArchive::create(type, outer, inner);
    } catch (...) {
        // An inner writer that couldn't be made ready has been aborted by newCreateArchive, which
        // leaves the outer one to be ended here.
        outer->abort(context);
        throw;
    }
}

} // namespace

ZuPtr<ZuCreateArchive> zuCreateArchiveStream(ZuSession* session, ZuArchiveContext* context, ZuStream* stream,
                                             ZU_ARCHIVE_TYPE type, ZuArchiveOptions* options)
{
    return zuCreateArchiveStreamEx(session, context, stream, type, options, ZuArchiveFlag::caseSensitive);
}

ZuPtr<ZuCreateArchive> zuCreateArchiveStreamEx(ZuSession* session, ZuArchiveContext* context, ZuStream* stream,
                                               ZU_ARCHIVE_TYPE type, ZuArchiveOptions* options, unsigned int flags)
{
    if (outerArchiveType(type) == 0)
        return newWriter(session, context, {stream, {}}, type, nullptr, options, flags);
    // For a simple type newCreateArchive refuses a null stream. Here the stream is asked for its
    // stat before that, to name the inner item, and so is tested first.
    if (!stream)
        throw ZuException(ZuStatus::invalidArgument);
    ZuStat stat(nullptr, 0);
    stream->getStat(&stat);
    // Of the caller's flags only sequential reaches the writers of a compound type; the
    // caseSensitive that zuCreateArchiveStream passes is dropped.
    return newWriter(session, context, {stream, {}}, type, &stat, options, flags & ZuArchiveFlag::sequential);
}

ZuPtr<ZuCreateArchiveFile> zuCreateArchiveFile(ZuSession* session, ZuArchiveContext* context, wchar_t const* path,
                                               ZU_ARCHIVE_TYPE type, ZuStat const* stat, ZuArchiveOptions* options)
{
    return zuCreateArchiveFileEx(session, context, path, type, stat, options, ZuArchiveFlag::caseSensitive);
}

ZuPtr<ZuCreateArchiveFile> zuCreateArchiveFileEx(ZuSession* session, ZuArchiveContext* context, wchar_t const* path,
                                                 ZU_ARCHIVE_TYPE type, ZuStat const* stat, ZuArchiveOptions* options,
                                                 unsigned int flags)
{
    // Before the output is emptied: what can't be written must not cost the file that is there.
    ZU_ARCHIVE_TYPE const outer = outerArchiveType(type);
    auto const canWrite = [](ZU_ARCHIVE_TYPE simple) { return formatOf(simple).createWriter != nullptr; };
    // A compound type needs a writer for each of its two halves. Options may be left out, but
    // given ones must be the toolkit's own ArchiveOptions.
    if (!path || !session || !session->getInterface(zuInterfaceNumber<Session>) || !canWrite(innerArchiveType(type)) ||
        (outer != 0 && !canWrite(outer)) || (options && !interfaceOf<ArchiveOptions>(options)))
        throw ZuException(ZuStatus::invalidArgument);

    ArchiveOutput const output = newOutput(context, path, outer == 0 ? type : outer, stat, options);
    if (output.isSpecial)
        flags |= ZuArchiveFlag::noReopen | ZuArchiveFlag::sequential;
    return CreateArchiveFile::create(newWriter(session, context, output, type, stat, options, flags));
}
