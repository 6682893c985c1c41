// Answers the toolkit's questions for a password: with the one that was set, and when that doesn't open an entry, or
// there is none, by asking the user on the terminal.

#pragma once

#include <Brimcore/crypto/certificate_store.h>
#include <Brimcore/foundation/buffer.h>
#include <Brimcore/foundation/object_interfaces.h>

class ConsolePwdListener : public ZuCounted<ZuPasswordListener> {
public:
    static ZuPtr<ConsolePwdListener> create() { return makeObject<ConsolePwdListener>(); }

    void* getInterface(unsigned int id) override { return partOf<ZuPasswordListener>(this, id); }
    unsigned int onNeedPassword(ZuArchiveRootFolder* archive, ZuStat const& item, unsigned int reason,
                                unsigned int wanted, unsigned int attempt, ZuBuffer& password,
                                ZuPtr<ZuCertificateStore>* store) override;

    // Null and the empty text take the password away.
    void setPassword(char const* password);
    // Whoever holds one of these certificates can open what is encrypted.
    void setRecipientList(ZuCertificateStore* store) { recipients_ = store; }

    // Up to size - 1 characters from the terminal, with a "*" for each. False when the user has cancelled.
    bool getPassword(char* buffer, unsigned int size);

private:
    unsigned int askUser(ZuStat const& item, unsigned int attempt, ZuBuffer& password);

    SimpleSecureBuffer password_;
    ZuPtr<ZuCertificateStore> recipients_;
};
