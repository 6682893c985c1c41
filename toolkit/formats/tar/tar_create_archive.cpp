/*
 * Prepares the output of a TAR writer, ends the archive and clears up after a failure. What is
 * written here goes through target_, which initialize sets and both save and abort clear, so a
 * null target_ means that nothing more can be written. save closes the pending entry, then writes
 * the remaining archive headers and the end mark; if one of these later steps fails, abort deletes
 * the archive.
 */
#include "formats/tar/tar_create_archive.h"

#include "archive/factory/tar_check_sum.h"
#include "formats/tar/tar_extract_archive.h"
#include "foundation/streams/counting_stream.h"

#include <algorithm>
#include <array>

namespace {

constexpr unsigned int refuseEmpty = 0x04;

} // namespace

void* TarCreateArchive::getInterface(unsigned int id)
{
    void* const part = partOf<TarCreateArchive>(this, id);
    return part ? part : CreateArchive::getInterface(id);
}

void TarCreateArchive::initialize(ZuSession* session, ZuArchiveContext* context, ZuStream* stream,
                                  ZuArchiveOptions* options, unsigned int flags)
{
    CreateArchive::initialize(session, context, stream, options, flags);
    // writeArchiveHeaders asks target_ for its position, so a sequential output is wrapped in a
    // stream that counts.
    target_ = isSequential() ? makeObject<CountingStream>(stream) : ZuPtr(stream);
}

void TarCreateArchive::requireOutput() const
{
    // A finished archive has no output, either: if another save failed, it would be deleted.
    if (!target_)
        throw ZuException(ZuStatus::notOpen);
}

void TarCreateArchive::writeZeros(unsigned long long size)
{
    static constexpr std::array<unsigned char, 16 * tarBlockSize> zeros{};
    while (size > 0) {
        unsigned int const count = std::min<unsigned long long>(size, zeros.size());
        if (target_->write(zeros.data(), count) != count)
            throw ZuException(ZuStatus::shortWrite);
        size -= count;
    }
}

void TarCreateArchive::writeArchiveHeaders(unsigned long long before)
{
    std::vector<ArchiveHeader>& headers = rootFolder_->getHeaders();
    // The older forms don't know them.
    if (type_ != ZU_ARCHIVE_TAR_7)
        headers.clear();
    // The counter is a member: each call goes on where the last one stopped, and no header is
    // written twice.
    for (; archiveHeaderCount_ < headers.size(); ++archiveHeaderCount_) {
        auto& [offset, bytes] = headers[archiveHeaderCount_];
        // With headers from offsets 0 and 5120, a call with 5120 writes only the first; the second
        // waits for a larger value.
        if (offset != 0 && offset >= before)
            return;
        // The old archive's offset gives way to the new one, as the tree goes on to the reader.
        // Before the first entry it stays 0, even behind other headers.
        offset = entryCount_ == 0 ? 0 : target_->tell();
        if (target_->write(bytes.data(), bytes.size()) != bytes.size())
            throw ZuException(ZuStatus::shortWrite);
    }
}

unsigned int TarCreateArchive::abort(ZuArchiveContext*)
{
    input_.end();
    entry_ = {};
    target_ = nullptr;
    unsigned int const result = deleteArchive();
    stream_ = nullptr;
    return result;
}

ZuPtr<ZuExtractArchive> TarCreateArchive::save(ZuArchiveContext* context)
{
    requireOutput();
    // An entry still open must be complete before the end mark, behind which a reader lists
    // nothing.
    addItemEnd(context, true);
    ZuPtr<ZuStream> written;
    try {
        if ((archiveOptions_->getFlags() & refuseEmpty) && rootFolder_->itemCount(ZuItemFlag::any, false) == 0)
            throw ZuException(ZuStatus::emptyArchive);
        // No offset reaches this value, so all headers still waiting are written.
        writeArchiveHeaders(~0ULL);
        if (isSequential())
            archiveFlags_ |= ZuArchiveFlag::noReopen;
        writeZeros(2 * tarBlockSize);
        // From here on requireOutput refuses another save.
        target_ = nullptr;
        written = makeExtractStream(context, nullptr);
    } catch (...) {
        abort(context);
        throw;
    }
    // An archive around this one may still hand the tree to a reader.
    ZuPtr<ZuIterator> const items = itemIterator(ZuItemFlag::any, true, ZU_SORT_NONE, 0);
    while (ZuArchiveItem* const item = items->next()) {
        if (auto* const entry = interfaceOf<TarArchiveItem>(item))
            entry->setFlags(ZuItemFlag::unchanged, 0xF);
    }
    // The archive is complete even so; the caller just gets no reader.
    if (!written)
        return {};
    ZuPtr<TarExtractArchive> const reader = TarExtractArchive::create();
    reader->initialize(session_, archiveOptions_, itemOptions_, written, rootFolder_);
    return reader;
}
