/*
 * Files certificates under the lower 32 bits of their key id. Keys that share these bits share a
 * list, and a search by the whole id picks its matches from that list.
 */
#include "openpgp/key_rings/key_ring.h"

#include <algorithm>

bool PGPKeyRing::add(PGPCert* certificate, bool allowDuplicate, bool replace)
{
    // An id of 0 is treated like a missing certificate.
    unsigned long long const id = certificate ? certificate->getKeyId() : 0;
    if (id == 0)
        return false;
    ZuPtr<KeyList>& list = getKeyList(static_cast<unsigned int>(id));
    if (!list)
        list = makeObject<KeyList>();
    if (!allowDuplicate) {
        auto const equal = std::ranges::find_if(*list, [&](PGPCert* present) { return certificate->isEqual(present); });
        if (equal != list->end()) {
            // The new certificate takes the old one's place in the list, so the order of the
            // others is kept.
            if (replace)
                *equal = certificate;
            return replace;
        }
    }
    list->emplace_back(certificate);
    return true;
}

ZuPtr<PGPKeyRing::KeyList> PGPKeyRing::findKeyList(unsigned int shortId, bool remove)
{
    auto const entry = entries_.find(shortId);
    if (entry == entries_.end())
        return {};
    ZuPtr<KeyList> const list = entry->second;
    if (remove)
        entries_.erase(entry);
    return list;
}

ZuPtr<PGPKeyRing::KeyList> PGPKeyRing::findKeyList(unsigned long long keyId, bool remove)
{
    // The cast keeps the lower half: 0x1122334455667788 is looked up as 0x55667788.
    ZuPtr<KeyList> const shared = findKeyList(static_cast<unsigned int>(keyId), false);
    if (!shared)
        return {};
    auto const hasId = [&](PGPCert* certificate) { return certificate->getKeyId() == keyId; };
    ZuPtr<KeyList> const found = makeObject<KeyList>();
    std::copy_if(shared->rbegin(), shared->rend(), std::back_inserter(*found), hasId);
    // The entry stays even if its list is now empty; next passes over it.
    if (remove)
        std::erase_if(*shared, hasId);
    return found->empty() ? ZuPtr<KeyList>() : found;
}

ZuPtr<PGPCert> PGPKeyRing::next(Pos& position) const
{
    if (position.index < 0)
        position = {entries_.begin(), 0};
    for (; position.entry != entries_.end(); ++position.entry, position.index = 0) {
        KeyList const* const list = position.entry->second;
        // The index is raised for the following call; once it reaches the list's size, the walk
        // moves on to the next entry.
        if (list && static_cast<std::size_t>(position.index) < list->size())
            return (*list)[position.index++];
    }
    return {};
}
