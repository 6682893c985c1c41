// An extraction walks through the message from its start up to the literal data, which the caller reads. Only then the
// walk goes on to the signatures and the integrity code. So only the very end shows whether the extracted data are
// whole, and a failure there must reach the caller before he trusts the file.

#include "openpgp/reader/packet_walk.h"

#include "foundation/streams/extract_item_stream.h"
#include "foundation/streams/filtered_stream.h"
#include "openpgp/packets/packet_header.h"

namespace {

// Gives the reader of a TAR archive the data that this context reads. Other threads use the same reader with theirs.
class TarData {
public:
    TarData(ZuArchiveContext* context, ExtractArchive& reader, ZuStream* data)
        : context_(ownContext(context)), reader_(reader)
    {
        if (!context_)
            throw ZuException(ZuStatus::invalidArgument);
        context_->setArchiveStream(&reader, data);
    }
    ~TarData() { context_->setArchiveStream(&reader_, nullptr); }
    TarData(TarData const&) = delete;
    TarData& operator=(TarData const&) = delete;

private:
    ArchiveContext* const context_;
    ExtractArchive& reader_;
};

} // namespace

// The literal data on their way to whoever asked for them. He may fail half-way, or read no more than their beginning:
// then the walk doesn't go on, and the context would keep the message open.
class PGPExtractArchive::LiteralStream : public FilteredStream {
public:
    LiteralStream(ZuStream* data, ZuArchiveContext* context, PGPExtractArchive* reader)
        : FilteredStream(data), context_(context), reader_(reader), layers_(layers())
    {
    }
    ~LiteralStream() override
    {
        try {
            if (layers_ == layers())
                reader_->forgetWalk(context_);
        } catch (...) {
            // For lack of memory it stays as it is.
        }
    }

    unsigned int read(void* buffer, unsigned int size) override { return openParent().read(buffer, size); }
    unsigned int write(void const*, unsigned int) override { throw ZuException(ZuStatus::cannotWrite); }

private:
    // Each walk has layers of its own, so they tell whether the context is still in this one.
    ZuPtr<ZuObject> layers() const { return context_->getArchiveObject(reader_, PgpWalkObject::layers); }

    ZuPtr<ZuArchiveContext> const context_;
    ZuPtr<PGPExtractArchive> const reader_;
    ZuPtr<ZuObject> const layers_;
};

ZuPtr<ZuStream> PGPExtractArchive::extractStream(ZuArchiveContext* context, ZuArchiveItem* item, unsigned int flags)
{
    ZuPtr<ZuStream> const stream = streamFor(context);
    if (!item) {
        if (flags != ZuExtractFlag::raw)
            throw ZuException(ZuStatus::invalidArgument);
        return stream;
    }
    if (!(archiveFlags_ & ZuArchiveFlag::sequential)) {
        stream->seek(0, ZU_SEEK_BEGIN);
        // The message wasn't listed, so a header that was read ahead is still there. It comes again.
        if (firstPacket_.tag != PgpTag::none) {
            firstPacket_ = {};
            armorStream_ = nullptr;
        }
    } else if (flags & ZuExtractFlag::raw) {
        // The first bytes were read to find out what the message is, and can't be read again.
        throw ZuException(ZuStatus::cannotSeek);
    }
    if (flags & ZuExtractFlag::raw)
        return ExtractArchiveItemStream::create(stream, item, flags, nullptr, nullptr, nullptr);
    forgetWalk(context);
    ZuPtr<ZuStream> const literal = parsePGPStream(context, stream, flags | toLiteral);
    if (!literal)
        throw ZuException(ZuStatus::missingObject);
    ZuPtr<LiteralStream> const data = makeObject<LiteralStream>(literal, context, this);
    // The streams that decrypt have the key by now.
    context->setArchiveObject(this, PgpWalkObject::sessionKey, nullptr);
    if (isFromTar(item)) {
        TarData const attached(context, *tarReader_, data);
        return tarReader_->extractStream(context, item, flags);
    }
    return ExtractArchiveItemStream::create(data, item, flags, nullptr, nullptr, nullptr);
}

unsigned long long PGPExtractArchive::extractVerify(ZuArchiveContext* context, ZuArchiveItem* item, ZuStream* source,
                                                    ZuStream* target)
{
    if (!item)
        throw ZuException(ZuStatus::invalidArgument);
    if (!source || !source->isOpen())
        return 0;
    bool const fromTar = isFromTar(item);
    unsigned long long const written = fromTar ? tarReader_->extractVerify(context, item, source, target)
                                               : ExtractArchive::extractVerify(context, item, source, target);
    // Signatures and the integrity code stand behind the data. In a TAR archive that is read only once, more data come
    // first.
    if (!fromTar || !(archiveFlags_ & ZuArchiveFlag::sequential))
        parsePGPStream(context, source, toLiteral);
    return written;
}

unsigned int PGPExtractArchive::extractArchive(ZuArchiveContext* context, ZuExtractCallback* callback, void* userData,
                                               unsigned int flags)
{
    if (!callback)
        throw ZuException(ZuStatus::invalidArgument);
    ZuPtr<ZuStream> data;
    if (!item_) {
        // Nobody can list a message that is read only once. Its literal data tell what it holds.
        item_ = PGPArchiveItem::create();
        SetPGPItemData(streamFor(context), item_);
        data = extractStream(context, item_, flags);
    }
    if (tarReader_) {
        if (!data)
            data = extractStream(context, item_, flags);
        unsigned int count = 0;
        {
            TarData const attached(context, *tarReader_, data);
            count = tarReader_->extractArchive(context, callback, userData, flags);
        }
        extractVerify(context, item_, data, nullptr);
        return count;
    }
    return extractOnlyItem(context, callback, userData, flags, data);
}

unsigned int PGPExtractArchive::extractOnlyItem(ZuArchiveContext* context, ZuExtractCallback* callback, void* userData,
                                                unsigned int flags, ZuPtr<ZuStream> data)
{
    enum Phase : unsigned int { offered, begins, ended };

    ZuPtr<ZuStream> target;
    auto const ask = [&](Phase phase, unsigned int status) {
        unsigned int const answer = callback(context, item_, phase, target, status, userData);
        throwIfCancelled(answer);
        return answer;
    };
    auto const skip = [&] {
        // Whoever writes into a pipe wants to get rid of the rest.
        if (data && (archiveFlags_ & ZuArchiveFlag::sequential))
            zuStreamCopyTo(data, nullptr, zuCopyAll);
        return 0;
    };
    if (ask(offered, 0) != 0)
        return skip();
    if (unsigned int const answer = ask(begins, 0)) {
        ask(ended, answer);
        return skip();
    }
    try {
        if (!data)
            data = extractStream(context, item_, flags);
        extractVerify(context, item_, data, target);
    } catch (ZuException const& failure) {
        // The target has to go: only at its end a message shows that it was changed.
        ask(ended, failure.getStatus());
        throw;
    }
    ask(ended, 0);
    return 1;
}
