/*
 * Turns the bytes of a file into certificates, each with its private key if the file has it. Four
 * readers are tried in turn, and the first that yields a certificate wins. Each gathers what it
 * finds in a Findings, which pairs certificates with keys at the end. The PKCS#12 and PEM readers
 * pass openWithPassphrase a function that tries one passphrase and answers whether the content
 * opened, the passphrase was wrong or trying is pointless. Before a costly key derivation a
 * DerivationBudget is asked, which the attempts of one reader share.
 */
#include "crypto/platform/certificate_import.h"

#include "crypto/platform/derivation_budget.h"
#include "crypto/platform/pkcs7_message.h"
#include "crypto/provider/openssl_binding.h"

#include <openssl/pem.h>
#include <openssl/pkcs12.h>

#include <algorithm>

namespace {

// What was found so far. Files don't say which key belongs to which certificate in any way that all of them share.
struct Findings {
    std::vector<X509Ptr> certificates;
    std::vector<EvpKeyPtr> keys;

    // Takes a copy that belongs to the toolkit's own context.
    void add(X509* certificate)
    {
        if (X509Ptr own = decodeCertificate(encodeCertificate(certificate).span()))
            certificates.push_back(std::move(own));
    }

    // Empty for so many that nobody has them: a hostile file would keep the machine comparing for hours.
    std::vector<Identity> identities()
    {
        // 1000 certificates with 1000 keys are still compared, 1001 with 1000 no longer.
        constexpr std::size_t mostComparisons = 1'000'000;
        std::vector<Identity> found;
        if (certificates.size() * keys.size() > mostComparisons)
            return found;
        for (X509Ptr& certificate : certificates) {
            auto const key = std::ranges::find_if(keys, [&](EvpKeyPtr const& candidate) {
                return X509_check_private_key(certificate.get(), candidate.get()) == 1;
            });
            // Certificates are moved out, so this can run only once per Findings. Keys are shared,
            // as one key may fit several certificates. A key that fits none is dropped, and a
            // certificate without a key is kept with a null one.
            found.push_back({std::move(certificate),
                             key == keys.end() ? nullptr : std::make_shared<PrivateKey>(shareKey(key->get()))});
        }
        return found;
    }
};

// One attempt to open a PKCS#12 file.
class Pkcs12Reader {
public:
    Pkcs12Reader(char const* passphrase, int size, DerivationBudget& budget)
        : passphrase_(passphrase), size_(size), budget_(budget)
    {
    }

    Attempt read(PKCS12* box)
    {
        if (readSafes(box))
            return Attempt::opened;
        // A refusal by the budget ends readSafes at once, so no later question can overwrite the
        // flag. Other failures, damaged content among them, count as a wrong passphrase.
        return isTooExpensive_ ? Attempt::hopeless : Attempt::wrongPassphrase;
    }

    Findings found;

private:
    static void freeSafes(STACK_OF(PKCS7) * safes) { sk_PKCS7_pop_free(safes, PKCS7_free); }
    static void freeBags(STACK_OF(PKCS12_SAFEBAG) * bags) { sk_PKCS12_SAFEBAG_pop_free(bags, PKCS12_SAFEBAG_free); }

    template <class Work>
    bool allows(Work const* work)
    {
        isTooExpensive_ = !budget_.allows(work);
        return !isTooExpensive_;
    }

    bool readSafes(PKCS12* box)
    {
        ASN1_INTEGER const* iterations = nullptr;
        PKCS12_get0_mac(nullptr, nullptr, nullptr, &iterations, box);
        // The iteration count comes from the file, so the budget is asked before the MAC is
        // computed with it. The MAC tests the passphrase before anything is decrypted; a file
        // without one is read straight away.
        if (PKCS12_mac_present(box) && (!allows(iterations) || !PKCS12_verify_mac(box, passphrase_, size_)))
            return false;
        OpenSslPtr<STACK_OF(PKCS7), freeSafes> const safes(PKCS12_unpack_authsafes(box));
        for (int i = 0; safes && i < sk_PKCS7_num(safes.get()); ++i) {
            OpenSslPtr<STACK_OF(PKCS12_SAFEBAG), freeBags> const bags(unpack(sk_PKCS7_value(safes.get(), i)));
            if (!bags || !readBags(bags.get()))
                return false;
        }
        return safes != nullptr;
    }

    STACK_OF(PKCS12_SAFEBAG) * unpack(PKCS7* safe)
    {
        if (PKCS7_type_is_data(safe))
            return PKCS12_unpack_p7data(safe);
        // The content may be missing, so d.ptr is checked before the algorithm is read through it.
        // A null result makes readSafes give up the attempt.
        bool const readable =
            PKCS7_type_is_encrypted(safe) && safe->d.ptr && allows(safe->d.encrypted->enc_data->algorithm);
        return readable ? PKCS12_unpack_p7encdata(safe, passphrase_, size_) : nullptr;
    }

    bool readBags(STACK_OF(PKCS12_SAFEBAG) const* bags)
    {
        for (int i = 0; i < sk_PKCS12_SAFEBAG_num(bags); ++i) {
            if (!readBag(sk_PKCS12_SAFEBAG_value(bags, i)))
                return false;
        }
        return true;
    }

    bool readBag(PKCS12_SAFEBAG* bag)
    {
        OSSL_LIB_CTX* const context = _zuGetInitOpenSSL().context();
        switch (PKCS12_SAFEBAG_get_nid(bag)) {
        case NID_keyBag:
            return addKey(EVP_PKCS82PKEY_ex(PKCS12_SAFEBAG_get0_p8inf(bag), context, nullptr));
        case NID_pkcs8ShroudedKeyBag: {
            X509_ALGOR const* encryption = nullptr;
            X509_SIG_get0(PKCS12_SAFEBAG_get0_pkcs8(bag), &encryption, nullptr);
            if (!allows(encryption))
                return false;
            OpenSslPtr<PKCS8_PRIV_KEY_INFO, PKCS8_PRIV_KEY_INFO_free> const key(
                PKCS12_decrypt_skey_ex(bag, passphrase_, size_, context, nullptr));
            return key && addKey(EVP_PKCS82PKEY_ex(key.get(), context, nullptr));
        }
        case NID_certBag:
            // A bag whose certificate can't be read is passed over, unlike a key that can't, which
            // ends the attempt.
            if (X509Ptr const certificate{PKCS12_SAFEBAG_get1_cert(bag)})
                found.add(certificate.get());
            return true;
        case NID_safeContentsBag:
            return readBags(PKCS12_SAFEBAG_get0_safes(bag));
        }
        // Bags of other kinds are passed over without failing the attempt.
        return true;
    }

    bool addKey(EVP_PKEY* key)
    {
        if (key)
            found.keys.emplace_back(key);
        return key;
    }

    char const* passphrase_;
    int size_;
    DerivationBudget& budget_;
    bool isTooExpensive_ = false;
};

std::vector<Identity> readPkcs12(std::span<unsigned char const> data, wchar_t const* name, ZuSession* session)
{
    // In the default context, old files with RC2 wouldn't open.
    PKCS12* box = PKCS12_init_ex(NID_pkcs7_data, _zuGetInitOpenSSL().context(), nullptr);
    unsigned char const* der = data.data();
    // A failure frees the box.
    if (!box || !d2i_PKCS12(&box, &der, data.size()))
        return {};
    OpenSslPtr<PKCS12, PKCS12_free> const owner(box);
    std::vector<Identity> found;
    DerivationBudget budget;
    auto const open = [&](char const* passphrase, int size) {
        // A new reader for each attempt, so nothing found with a wrong passphrase stays, while the
        // budget is charged for all of them together.
        Pkcs12Reader reader(passphrase, size, budget);
        Attempt const attempt = reader.read(box);
        if (attempt == Attempt::opened)
            found = reader.found.identities();
        return attempt;
    };
    openWithPassphrase(session, name, [&](std::string_view passphrase) {
        if (!passphrase.empty())
            return open(passphrase.data(), passphrase.size());
        // Writers disagree on whether no passphrase is an empty one.
        Attempt const first = open(nullptr, 0);
        // After a refusal by the budget the second form isn't tried.
        return first == Attempt::wrongPassphrase ? open("", 0) : first;
    });
    return found;
}

// One block of a PEM file, between its BEGIN and END. It may hold a private key.
class PemBlock {
public:
    // False at the end of the file.
    bool read(BIO* file)
    {
        // The flag for secure memory is why the destructor must use the OPENSSL_secure functions.
        // The pointers are overwritten without being freed, so each object reads one block.
        return PEM_read_bio_ex(file, &name_, &header_, &data_, &size_, PEM_FLAG_SECURE | PEM_FLAG_EAY_COMPATIBLE);
    }

    PemBlock() = default;
    PemBlock(PemBlock const&) = delete;
    PemBlock& operator=(PemBlock const&) = delete;
    ~PemBlock()
    {
        OPENSSL_secure_free(name_);
        OPENSSL_secure_free(header_);
        OPENSSL_secure_clear_free(data_, size_);
    }

    std::string_view name() const { return name_; }
    char* header() const { return header_; }
    std::span<unsigned char const> data() const { return {data_, static_cast<std::size_t>(size_)}; }

private:
    char* name_ = nullptr;
    char* header_ = nullptr;
    unsigned char* data_ = nullptr;
    long size_ = 0;
};

// Reads a key in an encrypted PKCS#8 envelope. An empty result means that the block is damaged,
// the passphrase stayed unknown or the budget ran out; readPem then goes on with the next block.
EvpKeyPtr readPkcs8Key(PemBlock const& block, wchar_t const* name, ZuSession* session, DerivationBudget& budget)
{
    EvpKeyPtr key;
    unsigned char const* data = block.data().data();
    OpenSslPtr<X509_SIG, X509_SIG_free> const box(d2i_X509_SIG(nullptr, &data, block.data().size()));
    if (!box)
        return key;
    X509_ALGOR const* encryption = nullptr;
    X509_SIG_get0(box.get(), &encryption, nullptr);
    openWithPassphrase(session, name, [&](std::string_view passphrase) {
        // An empty passphrase is never tried here, so it costs no budget.
        if (!passphrase.empty() && budget.allows(encryption))
            key = decryptKey(box.get(), passphrase);
        if (key)
            return Attempt::opened;
        // Nobody is asked for what can't be tried.
        DerivationBudget left = budget;
        // Asks a copy, so finding out whether another attempt is affordable doesn't use up the
        // budget for it.
        return left.allows(encryption) ? Attempt::wrongPassphrase : Attempt::hopeless;
    });
    return key;
}

// OpenSSL's callback for a passphrase: answers its length, or -1 when there is none. One longer
// than the buffer is refused rather than cut, since a shortened one would derive another key.
int givePassphrase(char* buffer, int size, int, void* given)
{
    auto const& passphrase = *static_cast<std::string_view const*>(given);
    if (passphrase.empty() || passphrase.size() > static_cast<std::size_t>(size))
        return -1;
    std::ranges::copy(passphrase, buffer);
    return passphrase.size();
}

// A key that isn't encrypted, or whose header names the cipher. Deriving that one's key costs next to nothing.
EvpKeyPtr readTraditionalKey(PemBlock const& block, wchar_t const* name, ZuSession* session)
{
    EvpKeyPtr key;
    OSSL_LIB_CTX* const context = _zuGetInitOpenSSL().context();
    EVP_CIPHER_INFO encryption;
    if (!PEM_get_EVP_CIPHER_INFO(block.header(), &encryption))
        return key;
    // The host's context may lack the old ciphers.
    OpenSslPtr<EVP_CIPHER, EVP_CIPHER_free> const cipher(
        encryption.cipher ? EVP_CIPHER_fetch(context, EVP_CIPHER_get0_name(encryption.cipher), nullptr) : nullptr);
    if (encryption.cipher && !cipher)
        return key;
    encryption.cipher = cipher.get();
    openWithPassphrase(session, name, [&](std::string_view passphrase) {
        SimpleSecureBuffer plain;
        // PEM_do_header decrypts in place and shortens size, so each attempt needs a fresh copy of
        // the block. Without a cipher it changes nothing and asks for no passphrase.
        plain.assign(block.data().data(), block.data().size());
        long size = plain.size();
        unsigned char const* data = plain.bytes();
        if (PEM_do_header(&encryption, plain.bytes(), &size, givePassphrase, &passphrase))
            key.reset(d2i_AutoPrivateKey_ex(nullptr, &data, size, context, nullptr));
        // Without a cipher no passphrase can help, so a key that can't be decoded is hopeless.
        return key ? Attempt::opened : cipher ? Attempt::wrongPassphrase : Attempt::hopeless;
    });
    return key;
}

std::vector<Identity> readPem(std::span<unsigned char const> data, wchar_t const* name, ZuSession* session)
{
    Findings found;
    DerivationBudget budget;
    BioPtr const text = readerOf(data);
    for (;;) {
        PemBlock block;
        // A block that can't be read ends the loop as the end of the file does; what came before
        // it still counts.
        if (!text || !block.read(text.get()))
            return found.identities();
        // Matches RSA PRIVATE KEY and ENCRYPTED PRIVATE KEY alike; only the latter goes to
        // readPkcs8Key, while an unencrypted PKCS#8 key is decoded by readTraditionalKey.
        if (block.name().ends_with("PRIVATE KEY")) {
            if (EvpKeyPtr key = block.name() == PEM_STRING_PKCS8 ? readPkcs8Key(block, name, session, budget)
                                                                 : readTraditionalKey(block, name, session))
                found.keys.push_back(std::move(key));
        } else if (block.name().ends_with("CERTIFICATE")) {
            if (X509Ptr certificate = decodeCertificate(block.data()))
                found.certificates.push_back(std::move(certificate));
        }
    }
}

std::vector<Identity> readPkcs7(std::span<unsigned char const> data)
{
    Findings found;
    Pkcs7Ptr const message = readPkcs7Message(data);
    STACK_OF(X509) const* const certificates = message ? certificatesOf(message.get()) : nullptr;
    for (int i = 0; certificates && i < sk_X509_num(certificates); ++i)
        found.add(sk_X509_value(certificates, i));
    return found.identities();
}

std::vector<Identity> readDer(std::span<unsigned char const> data)
{
    Findings found;
    if (X509Ptr certificate = decodeCertificate(data))
        found.certificates.push_back(std::move(certificate));
    return found.identities();
}

} // namespace

std::vector<Identity> importCertificates(std::span<unsigned char const> data, wchar_t const* name, ZuSession* session)
{
    ExpectedErrors const errors;
    std::vector<Identity> found = readPkcs12(data, name, session);
    // A PKCS#12 file that holds keys but no certificate, or whose passphrase nobody knew, is empty
    // here too; the other readers then try the same bytes.
    if (found.empty())
        found = readPkcs7(data);
    if (found.empty())
        found = readPem(data, name, session);
    if (found.empty())
        found = readDer(data);
    return found;
}
