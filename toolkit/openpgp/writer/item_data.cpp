/*
 * Leads an item's data from the caller into the message and hands back a reader for the result.
 * What is written to the returned stream passes the progress count, for text the line end
 * translation, and then the layers that initPGP has set up. addItemEnd ends the input and notes
 * the size, and save finishes the message. An item that isn't kept, or a message that can't be
 * finished, ends in abort, which clears stream_, so that a later save throws.
 */
#include "archive/progress_stream.h"
#include "foundation/text_streams/eol_translation_stream.h"
#include "openpgp/reader/message_reader.h"
#include "openpgp/writer/message_writer.h"

void* PGPCreateArchive::getInterface(unsigned int id)
{
    void* const part = partOf<PGPCreateArchive>(this, id);
    return part ? part : CreateArchive::getInterface(id);
}

ZuArchiveItem* PGPCreateArchive::addItemBeginEx(ZuArchiveContext* context, ZuStat& stat, ZuArchiveFolder*,
                                                ZuPtr<ZuStream>& out, ZuItemOptions* options, unsigned int addFlags)
{
    requireEmpty();
    guardItem(context, [&] {
        insertItem(stat, addFlags);
        beginItem(context);
        // The data are text only when the caller says so: what merely looks like text would come back with other line
        // ends.
        ZU_CONTENT_TYPE const type =
            options && options->getContentType() == ZU_CONTENT_TEXT ? ZU_CONTENT_TEXT : ZU_CONTENT_BINARY;
        // The item must be in place by now, since the header of the literal packet takes its name
        // from item_.
        initPGP(context, type);
        ZuPtr<ZuStream> target = &innermost();
        if (type == ZU_CONTENT_TEXT)
            target = EOLTranslationStream::create(target, ZU_EOL_CRLF, 0);
        ZuPtr<ProgressStream> const progress = ProgressStream::create(context, this);
        progress->reset(target, item_, ZU_PROGRESS_COMPRESS, item_->getSize(), nullptr);
        out = input_.open(progress);
    });
    return item_;
}

ZuArchiveItem* PGPCreateArchive::addItemEnd(ZuArchiveContext* context, bool keep)
{
    if (!input_.isOpen())
        return nullptr;
    if (!keep) {
        endItem(context, ZuStatus::notKept);
        abort(context);
        return nullptr;
    }
    guardItem(context, [&] {
        input_.finish();
        // The innermost layer is the counter from initPGP, which stands behind the line end
        // translation: two letters with a line feed between them, 3 bytes, count as 4.
        item_->setSize(innermost().tell());
    });
    endItem(context, 0);
    return item_;
}

unsigned int PGPCreateArchive::abort(ZuArchiveContext*)
{
    input_.end();
    dropLayers();
    unsigned int const result = deleteArchive();
    // A message that goes elsewhere than into a file isn't written on, either.
    stream_ = nullptr;
    return result;
}

ZuPtr<ZuExtractArchive> PGPCreateArchive::save(ZuArchiveContext* context)
{
    if (!stream_)
        throw ZuException(ZuStatus::notOpen);
    // Without an item no layers were set up, so there is no message to finish.
    if (!item_) {
        abort(context);
        return {};
    }
    addItemEnd(context, true);
    ZuPtr<ZuStream> written;
    try {
        finishMessage(context);
        written = makeExtractStream(context, nullptr);
    } catch (...) {
        abort(context);
        throw;
    }
    item_->setFlags(ZuItemFlag::unchanged, ZuItemFlag::anyState);
    if (!written)
        return {};
    ZuStat message(nullptr, 0);
    written->getStat(&message);
    item_->setCompressSize(message.getSize());
    ZuPtr<PGPExtractArchive> const reader = PGPExtractArchive::create();
    reader->initialize(session_, archiveOptions_, itemOptions_, written, rootFolder_);
    reader->initializeStream(written);
    return reader;
}
