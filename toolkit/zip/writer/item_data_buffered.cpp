#include "foundation/streams/temp_buffer_stream.h"
#include "zip/writer/zip_create_archive.h"

namespace {

constexpr unsigned int memoryLimit = (1 << 20) + 4096;

} // namespace

// One buffer serves all items: it keeps its memory when it is emptied.
void ZipCreateArchive::openBuffer(ZipCreateItemData& data)
{
    if (cachedBuffer_)
        cachedBuffer_->close();
    else
        cachedBuffer_ = TempBufferStream::create(archiveOptions_->getTempPath(), memoryLimit);
    data.buffer = cachedBuffer_;
}

void ZipCreateArchive::copyBuffer(ZipCreateItemData& data)
{
    data.buffer->seek(0, ZU_SEEK_BEGIN);
    ZuPtr<ZuStream> const target =
        data.traditionalEncryption ? encryptTraditionally(stream_, data) : ZuPtr<ZuStream>(stream_);
    ZuPtr<ProgressStream> const progress = ProgressStream::create(data.context, this);
    progress->reset(target, data.item, data.traditionalEncryption ? ZU_PROGRESS_ENCRYPT : ZU_PROGRESS_COPY,
                    data.item->getCompressSize(), nullptr);
    data.buffer->copyTo(progress, zuCopyAll, nullptr, nullptr);
    progress->close();
}
