/*
 * Lets the 7z plug-in read, seek and write on the toolkit's streams, answers its requests for
 * passwords, and turns its item results into the toolkit's statuses. The buffer getters hand out a
 * function together with the pointer that it gets back as its last argument. The extraction
 * callbacks count on setStream, the writes and setOperationResult coming in this order. One of
 * them collects a single item in a temporary file, the other reports each step to the pass. A
 * password from the user enters the archive's cache only once an encrypted item has come out well
 * with it.
 */
#include "formats/seven_zip/seven_zip_callbacks.h"

#include "formats/seven_zip/seven_zip_extract_archive.h"
#include "foundation/files/file_stream.h"

#include <Brimcore/crypto/crypto_provider.h>
#include <Brimcore/foundation/text_conversion.h>

namespace {

unsigned int statusOf(int itemResult, ZuArchiveItem& item)
{
    switch (itemResult) {
    case ZuSevenZipItemResult::ok:
        return 0;
    case ZuSevenZipItemResult::unsupportedMethod:
        return SevenZipStatus::unsupportedMethod;
    case ZuSevenZipItemResult::dataError:
        // With a wrong password the data decrypt to nonsense, which looks just like damage, so an
        // encrypted item is taken to need another password.
        return (item.getFlags() & ZuItemFlag::encrypted) ? ZuStatus::passwordNeeded : SevenZipStatus::damagedData;
    case ZuSevenZipItemResult::checkSumError:
        return ZuStatus::wrongCheckValue;
    default:
        return SevenZipStatus::failed;
    }
}

void refuseInFips()
{
    if (zuIsFIPS())
        throw ZuException(ZuStatus::refusedInFips);
}

// Answers what the plug-in is to be told. Without anybody to ask, the password is empty.
int askForPassword(SevenZipExtractArchive& reader, ZuArchiveContext* context, unsigned int reason,
                   SimpleSecureBuffer& password)
{
    ZuPtr<ZuPasswordListener> const listener = context ? context->getPasswordListener() : nullptr;
    if (!listener)
        return ZuSevenZipStatus::ok;
    ZuStat archive;
    reader.getStat(&archive);
    unsigned int const answer = listener->onNeedPassword(&reader, archive, reason, 0, 0, password, nullptr);
    throwIfCancelled(answer);
    // A listener that gives an empty password counts as one that refused. Only where there is no
    // listener does an empty one go through.
    bool const isGiven = answer == ZuPasswordListener::given && password.size() != 0;
    return isGiven ? ZuSevenZipStatus::ok : ZuSevenZipStatus::notThisFormat;
}

// The plug-in takes units of 16 bits. What doesn't fit is cut off.
void copyPassword(SimpleSecureBuffer const& password, wchar_t* buffer, unsigned long capacity)
{
    SimpleSecureBuffer wide;
    wchar_t const* text = password.size() == 0 ? nullptr
                                               : zuCode2Unicode(wide, reinterpret_cast<char const*>(password.bytes()),
                                                                password.size(), zuCodePageNative);
    // Keeps one unit for the closing zero, so capacity must be at least 1.
    wchar_t* const end = buffer + capacity - 1;
    for (; text && *text && buffer != end; ++text) {
        // Larger characters become a surrogate pair: 0x1F600 gives 0xD800 + 0x3D = 0xD83D and
        // 0xDC00 + 0x200 = 0xDE00. Where only one unit is left, no half of a pair is written.
        if (*text <= 0xFFFF) {
            *buffer++ = *text;
        } else if (end - buffer >= 2) {
            *buffer++ = static_cast<wchar_t>(0xD800 + ((*text - 0x10000) >> 10));
            *buffer++ = static_cast<wchar_t>(0xDC00 + (*text & 0x3FF));
        }
    }
    *buffer = 0;
}

} // namespace

std::uint32_t readZuStreamCB(void* buffer, std::uint32_t size, void* stream)
{
    return buffer && stream ? static_cast<ZuStream*>(stream)->read(buffer, size) : 0;
}

void seekZuStreamCB(std::int64_t offset, std::uint32_t origin, std::uint64_t* position, void* stream)
{
    if (!stream)
        return;
    // The origin is passed on as a number, so the plug-in's values must agree with those of
    // ZU_SEEK_DIR.
    unsigned long long const reached = static_cast<ZuStream*>(stream)->seek(offset, static_cast<ZU_SEEK_DIR>(origin));
    if (position)
        *position = reached;
}

std::uint32_t writeZuStreamCB(void const* data, std::uint32_t size, void* stream)
{
    // Without a stream the data count as written, so that an item without a target can still be
    // unpacked and checked.
    if (data && stream && static_cast<ZuStream*>(stream)->write(data, size) < size)
        throw ZuException(ZuStatus::shortWrite);
    return size;
}

ZuPtr<PasswordCache> SevenZipPassword::cache() const
{
    // Needs context_, which get tests before it calls this. The answer is null until a password
    // was accepted.
    ZuPtr<ZuObject> const kept = context_->getArchiveObject(&reader_, ContextObject::passwordCache);
    return interfaceOf<PasswordCache>(static_cast<ZuObject*>(kept));
}

// Gives the same password again until reject marks it as wrong. The first one is the newest in the
// cache, if there is any; after a rejection the user is asked.
int SevenZipPassword::get(wchar_t* buffer, unsigned long capacity)
{
    refuseInFips();
    ZuPtr<PasswordCache> const known = context_ ? cache() : nullptr;
    if (isWrong_ || password_.size() == 0) {
        password_ = SimpleSecureBuffer();
        // Has to read isWrong_ before it is cleared below, or a rejected password would come from
        // the cache again.
        bool const isKnown = known && known->getItemCount() != 0 && !isWrong_;
        origin_ = isKnown ? Origin::cache : Origin::user;
        isWrong_ = false;
        if (isKnown)
            password_ = known->getItem(known->getItemCount() - 1);
        else if (int const refusal = askForPassword(reader_, context_, SevenZipPasswordReason::item, password_))
            return refusal;
    }
    copyPassword(password_, buffer, capacity);
    return ZuSevenZipStatus::ok;
}

void SevenZipPassword::accept()
{
    // Also protects the use of context_ below: without a context nobody is asked, and the password
    // stays empty.
    if (origin_ != Origin::user || password_.size() == 0)
        return;
    ZuPtr<PasswordCache> known = cache();
    if (!known) {
        known = PasswordCache::create();
        context_->setArchiveObject(&reader_, ContextObject::passwordCache, known);
    }
    known->addItem(password_);
    // Keeps the next item's success from adding the same password twice.
    origin_ = Origin::cache;
}

bool SevenZipPassword::reject()
{
    isWrong_ = true;
    // True when the password came from the cache or had been accepted before. The next get asks
    // the user, so another try may go better.
    return origin_ == Origin::cache;
}

// Where a derived class doesn't replace these three getters, the functions get a null stream:
// reads give 0 bytes, seeks do nothing, and writes drop the data.
zu_read_func* SevenZipCallback::getReadBuf(void** parameter)
{
    *parameter = nullptr;
    return readZuStreamCB;
}

zu_seek_func* SevenZipCallback::getSeekBuf(void** parameter)
{
    *parameter = nullptr;
    return seekZuStreamCB;
}

zu_write_func* SevenZipCallback::getWriteBuf(void** parameter)
{
    *parameter = nullptr;
    return writeZuStreamCB;
}

int SevenZipOpenCallback::getPassword(wchar_t* buffer, unsigned long capacity)
{
    refuseInFips();
    SimpleSecureBuffer password;
    // Set before the question, since askForPassword can also leave by an exception when the user
    // cancels.
    lacksPassword_ = true;
    if (int const refusal = askForPassword(reader_, context_, SevenZipPasswordReason::directory, password))
        return refusal;
    lacksPassword_ = false;
    copyPassword(password, buffer, capacity);
    return ZuSevenZipStatus::ok;
}

zu_read_func* SevenZipOpenCallback::getReadBuf(void** parameter)
{
    *parameter = archive_;
    return readZuStreamCB;
}

zu_seek_func* SevenZipOpenCallback::getSeekBuf(void** parameter)
{
    *parameter = archive_;
    return seekZuStreamCB;
}

int SevenZipExtractSingleCallback::setStream(unsigned int index, int)
{
    // The plug-in may pass other items on its way, as in a solid archive. They get no stream, and
    // setOperationResult ignores their results by this flag.
    isAtItem_ = index == item_.getIndex();
    if (!isAtItem_)
        return withoutStream;
    data_ = FileStream::createTemp(reader_.getArchiveOptions()->getTempPath(), nullptr, ZuFileFlag::temporary);
    return ZuSevenZipStatus::ok;
}

int SevenZipExtractSingleCallback::setOperationResult(int result)
{
    if (!isAtItem_)
        return ZuSevenZipStatus::ok;
    // The plug-in is told ok even when the item failed; the failure is kept here.
    result_ = statusOf(result, item_);
    // Writes what is still buffered.
    data_->seek(0, ZU_SEEK_BEGIN);
    return ZuSevenZipStatus::ok;
}

zu_write_func* SevenZipExtractSingleCallback::getWriteBuf(void** parameter)
{
    *parameter = static_cast<ZuStream*>(data_);
    return writeZuStreamCB;
}

void SevenZipExtractCallback::endItem(unsigned int result)
{
    // Cleared before the pass is asked, so that abandonItem can't report the end a second time if
    // that call throws.
    isOpen_ = false;
    isFinished_ = pass_.ask(item_, ExtractionPass::ended, target_, result) == ExtractionPass::endWalk;
    target_ = nullptr;
    // Items that failed count, too.
    ++pass_.count;
}

void SevenZipExtractCallback::abandonItem(unsigned int status)
{
    if (isOpen_)
        endItem(status);
}

int SevenZipExtractCallback::setStream(unsigned int index, int)
{
    // An item that is still open got no result from the plug-in. Its end is reported as failed
    // first, and the answer to that may already finish the walk.
    abandonItem(SevenZipStatus::failed);
    if (isFinished_)
        return ZuSevenZipStatus::failed;
    item_ = reader_.getItemByIndex(index);
    // Not all that the plug-in finds is listed.
    if (!item_)
        return withoutStream;
    // Otherwise the failure of an earlier target would keep this item's data from being written.
    targetStatus_ = 0;
    unsigned int result = pass_.ask(item_, ExtractionPass::offered, target_, 0);
    isFinished_ = result == ExtractionPass::endWalk;
    if (isFinished_)
        return ZuSevenZipStatus::failed;
    // An item refused when offered gets no further call. One refused at begins, below, still gets
    // its end with that answer, but isn't counted.
    if (result != 0)
        return withoutStream;
    result = pass_.ask(item_, ExtractionPass::begins, target_, 0);
    isOpen_ = result == 0;
    if (isOpen_)
        return ZuSevenZipStatus::ok;
    pass_.ask(item_, ExtractionPass::ended, target_, result);
    target_ = nullptr;
    return withoutStream;
}

int SevenZipExtractCallback::setOperationResult(int result)
{
    if (!isOpen_)
        return ZuSevenZipStatus::ok;
    // The password is judged by the plug-in's result alone, since a target that failed says
    // nothing about it.
    unsigned int const status = statusOf(result, *item_);
    if (item_->getFlags() & ZuItemFlag::encrypted) {
        if (status == 0)
            password_.accept();
        else
            password_.reject();
    }
    // The target's failure goes first: the plug-in was told that its writes succeeded, so its own
    // result may be ok although data are missing.
    endItem(targetStatus_ ? targetStatus_ : status);
    return isFinished_ ? ZuSevenZipStatus::failed : ZuSevenZipStatus::ok;
}

// Without a target, too, the plug-in has to go through a file's data to learn what they are worth.
zu_write_func* SevenZipExtractCallback::getWriteBuf(void** parameter)
{
    *parameter = (item_->getFlags() & ZuItemFlag::folder) ? nullptr : this;
    return [](void const* data, std::uint32_t size, void* self) {
        static_cast<SevenZipExtractCallback*>(self)->write(data, size);
        return size;
    };
}

// A target that takes no more ends its own item only.
void SevenZipExtractCallback::write(void const* data, unsigned int size)
try {
    // After a first failure the item's remaining data go by unwritten, while the plug-in carries
    // on.
    if (targetStatus_ == 0)
        writeZuStreamCB(data, size, static_cast<ZuStream*>(target_));
} catch (ZuException const& failure) {
    targetStatus_ = failure.getStatus();
    // A cancellation goes on as an exception. Other failures wait in targetStatus_ until
    // setOperationResult reports them.
    throwIfCancelled(targetStatus_);
}
