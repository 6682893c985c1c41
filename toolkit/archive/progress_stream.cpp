#include "archive/progress_stream.h"

namespace {

constexpr unsigned long long reportStep = 262144;
constexpr unsigned int cancelled = ZuStatus::cancelled;

} // namespace

ZuPtr<ProgressStream> ProgressStream::create(ZuArchiveContext* context, ZuArchiveRootFolder* root)
{
    return makeObject<ProgressStream>(ownContext(context), root);
}

ProgressStream::ProgressStream(ArchiveContext* context, ZuArchiveRootFolder* root)
    : FilteredStream(nullptr), root_(root), context_(context)
{
}

ProgressStream::~ProgressStream()
{
    try {
        cleanup(0);
    } catch (...) {
        // Only a listener can throw here, and nobody is left to hear of it.
    }
}

void* ProgressStream::getInterface(unsigned int id)
{
    void* const part = partOf<ProgressStream>(this, id);
    return part ? part : FilteredStream::getInterface(id);
}

void ProgressStream::reset(ZuStream* target, ZuArchiveItem* item, ZU_PROGRESS kind, unsigned long long total,
                           wchar_t const* name)
{
    cleanup(0);
    parent_ = target;
    item_ = item;
    kind_ = kind;
    name_ = name;
    total_ = total;
    ended_ = false;
}

void ProgressStream::setup()
{
    if (!context_ || !beginPending_)
        return;
    beginPending_ = false;
    if (context_->notifyProgressBegin(root_, item_, kind_, name_, total_) == cancelled)
        throw ZuException(cancelled);
}

void ProgressStream::count(unsigned int bytes)
{
    done_ += bytes;
    if (!context_ || done_ < lastReported_ + reportStep)
        return;
    lastReported_ = done_;
    if (context_->notifyProgress(root_, item_, kind_, name_, done_, total_) == cancelled)
        throw ZuException(cancelled);
}

void ProgressStream::cleanup(unsigned int result)
{
    if (context_ && !ended_) {
        ended_ = true;
        if (beginPending_)
            context_->notifyProgressBegin(root_, item_, kind_, name_, total_);
        context_->notifyProgressEnd(root_, item_, kind_, name_, result);
    }
    ended_ = true;
    beginPending_ = true;
    parent_ = nullptr;
    item_ = nullptr;
    name_.truncate(0);
    done_ = total_ = lastReported_ = 0;
}

unsigned int ProgressStream::read(void* buffer, unsigned int size)
{
    if (!parent_)
        throw ZuException(ZuStatus::notOpen);
    if (!buffer || size == 0)
        throw ZuException(ZuStatus::invalidArgument);
    try {
        setup();
        unsigned int const bytes = parent_->read(buffer, size);
        count(bytes);
        return bytes;
    } catch (ZuException const& failure) {
        cleanup(failure.getStatus());
        throw;
    }
}

unsigned int ProgressStream::write(void const* buffer, unsigned int size)
{
    if (size == 0)
        return 0;
    if (!buffer)
        throw ZuException(ZuStatus::invalidArgument);
    try {
        setup();
        unsigned int const bytes = parent_ ? parent_->write(buffer, size) : size;
        if (bytes < size)
            throw ZuException(ZuStatus::shortWrite);
        count(bytes);
        return bytes;
    } catch (ZuException const& failure) {
        cleanup(failure.getStatus());
        throw;
    }
}

void ProgressStream::passed(unsigned int bytes)
try {
    setup();
    count(bytes);
} catch (ZuException const& failure) {
    cleanup(failure.getStatus());
    throw;
}

unsigned long long ProgressStream::seek(long long offset, ZU_SEEK_DIR origin, unsigned int segment)
{
    if (parent_)
        return parent_->seek(offset, origin, segment);
    if (offset == 0 && origin == ZU_SEEK_CURRENT)
        return 0;
    throw ZuException(ZuStatus::notOpen);
}
