/*
 * Asks the session's listener for a key's passphrase and passes its result on unchanged.
 */
#include "openpgp/keys/key_passphrase.h"

#include <Brimcore/foundation/item_stat.h>

#include <algorithm>

unsigned int ZUBRIPW::getPW(SimpleSecureBuffer& passphrase, int attempt, bool terminate)
{
    constexpr unsigned int firstRequest = 1, furtherRequest = 2;
    ZuPtr<ZuPasswordListener> listener;
    if (session_)
        listener = session_->getKeyPasswordListener();
    if (!listener)
        return ZuPasswordListener::none;
    ZuStat item(nullptr, 0);
    item.setName(name_);
    SimpleSecureBuffer answer;
    // With namedKey the flags are 0x601 on attempt 0 and 0x602 on later ones.
    unsigned int const result = listener->onNeedPassword(
        nullptr, item, flags_ | (attempt == 0 ? firstRequest : furtherRequest), 0, 0, answer, nullptr);
    if (result != ZuPasswordListener::given)
        return result;
    if (terminate) {
        // An 8-byte passphrase gets 9 bytes; copy leaves the last alone, so the closing zero has
        // to come from allocate.
        passphrase.allocate(answer.size() + 1, true);
        std::ranges::copy(answer.span(), passphrase.bytes());
    } else {
        passphrase = std::move(answer);
    }
    return result;
}
