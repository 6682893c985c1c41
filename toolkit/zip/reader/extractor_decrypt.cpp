#include "codecs/zip_cipher/decrypt_stream.h"
#include "crypto/encrypted_data/password_cache.h"
#include "zip/crypto/object_vector.h"
#include "zip/crypto/winzip_decrypt_stream.h"
#include "zip/reader/zip_extract_archive.h"

#include <Brimcore/crypto/crypto_provider.h>

#include <algorithm>
#include <functional>

namespace {

constexpr unsigned int bufferSize = 0x10000;

// Empty for a wrong password, though not for each.
using Open = std::function<ZuPtr<ZuStream>(SimpleSecureBuffer& password)>;

// mistaken: known passwords seemed to open the item, but its data say otherwise.
ZuPtr<ZuStream> askForPassword(ZipExtractArchive* archive, ArchiveContext& context, ZipArchiveItem& item,
                               PasswordCache& known, bool mistaken, Open const& open)
{
    constexpr char const* furtherPassword = "another password for ZIP items";

    ZuPtr<ZuPasswordListener> const listener = context.getPasswordListener();
    if (!listener)
        throw ZuException(ZuStatus::noPasswordListener);
    // Damaged items look the same, and nobody wants to be asked for each of them.
    if (mistaken && context.isKeyRefused(furtherPassword))
        throw ZuException(ZuStatus::passwordNeeded);
    ZuStat stat;
    item.getStat(stat, ZuStatMode::fullName, nullptr);
    unsigned int const algorithm = item.isWinZipAES() ? ZU_ENCRYPT_AES_256 : ZU_ENCRYPT_TRADITIONAL;
    SimpleSecureBuffer last;
    for (unsigned int attempt = 0;; ++attempt) {
        SimpleSecureBuffer password;
        unsigned int const answer =
            listener->onNeedPassword(archive, stat, ZuPasswordListener::forDecryption,
                                     algorithm << 16 | ZuPasswordListener::wantsPassword, attempt, password, nullptr);
        throwIfCancelled(answer);
        bool const insists = mistaken && std::ranges::equal(password.span(), last.span());
        if (answer != ZuPasswordListener::given || insists) {
            if (mistaken)
                context.refuseKey(furtherPassword);
            throw ZuException(attempt == 0 ? ZuStatus::noPasswordGiven : ZuStatus::passwordNeeded);
        }
        ZuPtr<ZuStream> const stream = open(password);
        if (stream && (known.addItem(password) || !mistaken))
            return stream;
        last = std::move(password);
    }
}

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
    Open const open = [&](SimpleSecureBuffer& password) -> ZuPtr<ZuStream> {
        if (item->isWinZipAES())
            return WinZipDecryptStream::create(data, password, password.size(), item, header, bufferSize);
        return ZelmorDecryptStream::create(data, password, password.size(), item, header, bufferSize);
    };
    ZuPtr<PasswordCache> const cache = sharedObject<PasswordCache>(context, ContextObject::passwordCache);
    unsigned int const mistakes = cache->getMistakes(item);
    for (unsigned int i = 0, fitting = 0; i < cache->getItemCount(); ++i) {
        SimpleSecureBuffer password = cache->getItem(i);
        if (ZuPtr<ZuStream> const stream = open(password); stream && fitting++ == mistakes)
            return stream;
    }
    return askForPassword(this, *context, *item, *cache, mistakes != 0, open);
}
