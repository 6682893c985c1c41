#include "codecs/zip_cipher/decrypt_stream.h"
#include "zip/crypto/object_vector.h"
#include "zip/crypto/password_cache.h"
#include "zip/crypto/winzip_decrypt_stream.h"
#include "zip/reader/zip_extract_archive.h"

#include <Brimcore/crypto/crypto_provider.h>

namespace {

constexpr unsigned int bufferSize = 0x10000;
constexpr unsigned int decryptItem = 1;
constexpr unsigned int passwordOnly = 1;

} // namespace

ZuPtr<ZuStream> ZipExtractArchive::getDecryptStream(ArchiveContext* context, ZuStream* data, ZipArchiveItem* item)
{
    if (!context || !data || !item)
        throw ZuException(ZuStatus::invalidArgument);
    if (item->isStrongEncrypted())
        return getStrongDecryptStream(context, data, item);
    if (!item->isEncrypted())
        return data;
    if (zuIsFIPS())
        throw ZuException(ZuStatus::refusedInFips);

    // What stands in front of the data is read once, whatever the number of passwords.
    ZuBuffer header;
    auto const open = [&](SimpleSecureBuffer& password) -> ZuPtr<ZuStream> {
        if (item->isWinZipAES())
            return WinZipDecryptStream::create(data, password, password.size(), item, header, bufferSize);
        return ZelmorDecryptStream::create(data, password, password.size(), item, header, bufferSize);
    };
    ZuPtr<PasswordCache> const cache = sharedObject<PasswordCache>(context, ContextObject::passwordCache);
    for (unsigned int i = 0; i < cache->getItemCount(); ++i) {
        SimpleSecureBuffer password = cache->getItem(i);
        if (ZuPtr<ZuStream> const stream = open(password))
            return stream;
    }

    ZuPtr<ZuPasswordListener> const listener = context->getPasswordListener();
    if (!listener)
        throw ZuException(ZuStatus::noPasswordListener);
    ZuStat stat;
    item->getStat(stat, 1, nullptr);
    unsigned int const algorithm = item->isWinZipAES() ? ZU_ENCRYPT_AES_256 : ZU_ENCRYPT_TRADITIONAL;
    for (unsigned int attempt = 0;; ++attempt) {
        SimpleSecureBuffer password;
        unsigned int const answer = listener->onNeedPassword(this, stat, decryptItem, algorithm << 16 | passwordOnly,
                                                             attempt, password, nullptr);
        if (answer == ZuPasswordListener::cancelled)
            throw ZuException(ZuStatus::cancelled);
        if (answer != ZuPasswordListener::given)
            throw ZuException(attempt == 0 ? ZuStatus::noPasswordGiven : ZuStatus::passwordNeeded);
        if (ZuPtr<ZuStream> const stream = open(password)) {
            cache->addItem(password);
            return stream;
        }
    }
}
