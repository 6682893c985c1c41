// The primary keys that a reader has met, found by key id. Ids can be made to collide, above all the short ones: each
// entry is a list.

#pragma once

#include "foundation/objects/shared_containers.h"
#include "openpgp/keys/pgp_certificate.h"

class PGPKeyRing {
public:
    class KeyList : public ZuSmartObject<std::vector<ZuPtr<PGPCert>>> {
    public:
        virtual ~KeyList() = default;
    };

    // Where a walk through the ring stands.
    struct Pos {
        std::map<unsigned int, ZuPtr<KeyList>>::const_iterator entry;
        // Negative before the first certificate.
        int index = -1;
    };

    ZuPtr<KeyList>& getKeyList(unsigned int shortId) { return entries_[shortId]; }
    // Answers whether the ring has changed.
    bool add(PGPCert* certificate, bool allowDuplicate, bool replace);
    // Answers the ring's own list, or null.
    ZuPtr<KeyList> findKeyList(unsigned int shortId, bool remove);
    // Answers a new list with the latest certificate first, or null.
    ZuPtr<KeyList> findKeyList(unsigned long long keyId, bool remove);
    // Goes through the certificates in the order of the short ids, and answers nothing at the end. The ring must not
    // change meanwhile.
    ZuPtr<PGPCert> next(Pos& position) const;

    bool empty() const { return entries_.empty(); }
    void clear() { entries_.clear(); }

private:
    std::map<unsigned int, ZuPtr<KeyList>> entries_;
};
