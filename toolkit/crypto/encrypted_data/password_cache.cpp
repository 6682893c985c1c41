/*
 * Keeps passwords XORed with a mask and counts the mistakes for each archive item. addItem masks a
 * password before it compares and stores it, and getItem hands out an unmasked copy. One mutex
 * guards the list and the counts.
 */
#include "crypto/encrypted_data/password_cache.h"

#include <Brimcore/crypto/crypto_provider.h>

#include <algorithm>
#include <array>

namespace {

// The same call masks and unmasks.
void applyMask(SimpleSecureBuffer& password)
{
    // Drawn once, at the first use: another mask would make the stored passwords unreadable.
    static std::array<unsigned char, 256> const mask = [] {
        std::array<unsigned char, 256> bytes;
        zuGetDefaultProvider()->getRandom(bytes.data(), bytes.size());
        return bytes;
    }();
    // The length shifts the start: byte 0 of a 5-byte password meets mask[5]. Masking keeps the
    // length, so a second pass meets the same mask bytes.
    for (unsigned int i = 0; i < password.size(); ++i)
        password.bytes()[i] ^= mask[(i + password.size()) % mask.size()];
}

} // namespace

bool PasswordCache::addItem(SimpleSecureBuffer const& password)
{
    if (password.size() == 0)
        throw ZuException(ZuStatus::invalidArgument);
    SimpleSecureBuffer masked = password;
    applyMask(masked);
    std::lock_guard const lock(mutex_);
    // Equal passwords mask to equal bytes, so nothing needs to be unmasked here.
    auto const isSame = [&](SimpleSecureBuffer const& known) {
        return std::ranges::equal(known.span(), masked.span());
    };
    if (std::ranges::any_of(masked_, isSame))
        return false;
    masked_.push_back(std::move(masked));
    return true;
}

unsigned int PasswordCache::getItemCount()
{
    std::lock_guard const lock(mutex_);
    return masked_.size();
}

SimpleSecureBuffer PasswordCache::getItem(unsigned int index)
{
    SimpleSecureBuffer password;
    {
        std::lock_guard const lock(mutex_);
        // An index past the end throws std::out_of_range.
        password = masked_.at(index);
    }
    applyMask(password);
    return password;
}

unsigned int PasswordCache::getMistakes(ZuArchiveItem* item)
{
    std::lock_guard const lock(mutex_);
    auto const found = mistakes_.find(item);
    return found == mistakes_.end() ? 0 : found->second;
}

void PasswordCache::addMistake(ZuArchiveItem* item)
{
    std::lock_guard const lock(mutex_);
    ++mistakes_[item];
}

void PasswordCache::forgetMistakes(ZuArchiveItem* item)
{
    std::lock_guard const lock(mutex_);
    mistakes_.erase(item);
}
