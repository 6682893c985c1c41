// OpenPGP messages as a file and as a pipe, with a key that can open them and judge their signatures.

#include "zip_reading.h"

#include "archive/archive_context.h"
#include "crypto/stores/memory_store.h"

#include <Brimcore/archive/options/archive_options.h>
#include <Brimcore/openpgp/key_ring.h>

namespace {

// Nobody goes on typing for ever.
class ImpatientUser : public SamePassword {
public:
    unsigned int onNeedPassword(ZuArchiveRootFolder*, ZuStat const&, unsigned int, unsigned int, unsigned int,
                                ZuBuffer& password, ZuPtr<ZuCertificateStore>*) override
    {
        password.assign("secret", 6);
        // The first two questions get the password and the third cancels, so a message that keeps
        // asking comes to an end. Each reading has a new user, whose count starts at 0.
        return asked_++ < 2 ? given : cancelled;
    }

private:
    unsigned int asked_ = 0;
};

ZuPtr<CertStoreCollection> keyStore()
{
    constexpr unsigned int anyCertificate = 32;
    std::vector<ZuPtr<BaseCert>> keys;
    zuLoadKeyRing(keys, sharedSession(), KEY_RING, 0);
    ZuPtr<CertStoreCollection> const store = CertStoreCollection::create(sharedSession(), anyCertificate);
    for (BaseCert* const key : keys)
        store->add(key, 0, nullptr);
    return store;
}

// Called for the items of the message. The stat is thrown away, as only the reading of it is being
// tried, and a target is supplied in phase 1 alone.
unsigned int extract(ZuArchiveContext*, ZuArchiveItem* item, unsigned int phase, ZuPtr<ZuStream>& target, unsigned int,
                     void*)
{
    ZuStat stat;
    item->getStat(stat, ZuStatMode::fullName, nullptr);
    if (phase == 1)
        target = makeObject<BoundedTarget>();
    return 0;
}

void read(std::string const& message, bool isPipe)
try {
    // The store is built in the first call and shared by later ones. The function's try covers
    // this too: if building it throws, the next call tries again.
    static ZuPtr<CertStoreCollection> const keys = keyStore();
    ZuPtr<ZuArchiveContext> const context = newContext();
    context->setPasswordListener(makeObject<ImpatientUser>());
    context->setObject(ContextObject::ownCertificates, keys);
    context->setObject(ContextObject::addressBook, keys);
    ZuPtr<TestStream> const stream = makeObject<TestStream>(message);
    ZuPtr<ZuArchiveOptions> const options = zuCreateArchiveOptions(ZU_ARCHIVE_OPENPGP);
    if (isPipe) {
        // As a pipe the stream is readable and nothing else, and gives its bytes in small
        // portions. The sequential option goes with that.
        stream->state = ZuStreamState::readable;
        stream->atOnce = 100;
        options->setFlags(ZuArchiveOption::sequential);
    }
    zuOpenArchiveStream(sharedSession(), context, stream, ZU_ARCHIVE_OPENPGP, options)
        ->extractArchive(context, extract, nullptr, ZuExtractFlag::verify);
} catch (ZuException const&) {
}

// A packet in front can ask for up to 65 MB to be hashed with the passphrase: nothing else would get tried.
void hastenPassphrase(std::string& message)
{
    constexpr std::size_t version = 2, kind = 4, howOften = 14;
    // The size is tested first, so all three positions exist. Clearing two bits lowers the
    // exponent in the coded count: 0xFF stands for 31 << 21 = 65,011,712 bytes, and 0x6F for 31 <<
    // 12 = 126,976.
    if (message.size() > howOften && message[version] == 4 && message[kind] == 3)
        message[howOften] &= 0x6F;
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(std::uint8_t const* input, std::size_t size)
{
    std::string message(reinterpret_cast<char const*>(input), size);
    // Done once, before both readings, so that file and pipe get the same message.
    hastenPassphrase(message);
    read(message, false);
    read(message, true);
    return 0;
}
