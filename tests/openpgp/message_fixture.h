// gpg with a home folder of its own, and a session that exchanges messages with it.

#pragma once

#include "archive/archive_context.h"
#include "crypto/stores/memory_store.h"

#include <Brimcore/archive/archive_factories.h>
#include <Brimcore/archive/options/archive_options.h>
#include <Brimcore/foundation/text_conversion.h>

#include "helpers/command.h"
#include "openpgp/key_fixture.h"

#include <gtest/gtest.h>

// Types these, one after the other, and then nothing any more.
class Passphrases : public ZuCounted<ZuPasswordListener> {
public:
    std::vector<std::string> answers;
    // Counts every question, also those that found no answer.
    unsigned int asked = 0;
    // For whom to encrypt.
    ZuPtr<ZuCertificateStore> recipients;

    void* getInterface(unsigned int id) override { return partOf<ZuPasswordListener>(this, id); }
    // Hands over the recipients whenever the caller has room for them, then takes the next answer
    // from the front. With recipients but no answer left it still returns given and leaves
    // password untouched, so a message can be encrypted for keys alone. With neither, it cancels.
    unsigned int onNeedPassword(ZuArchiveRootFolder*, ZuStat const&, unsigned int, unsigned int, unsigned int,
                                ZuBuffer& password, ZuPtr<ZuCertificateStore>* store) override
    {
        ++asked;
        if (store)
            *store = recipients;
        if (answers.empty())
            return recipients ? given : cancelled;
        password.assign(answers.front().data(), static_cast<unsigned int>(answers.front().size()));
        answers.erase(answers.begin());
        return given;
    }
};

// What was said about signatures, as the user would read it.
class SignatureLog : public ZuCounted<ZuProgressListener> {
public:
    // Grows over all operations and is never emptied here. A signer named A with a good signature
    // adds "A: good. ".
    std::string text;

    void* getInterface(unsigned int) override { return nullptr; }
    unsigned int progressBegin(ZuArchiveRootFolder*, ZuArchiveItem*, ZU_PROGRESS kind, wchar_t const* name,
                               unsigned long long) override
    {
        // Without a name nothing is written at the start, and the verdict then stands alone.
        if (kind == ZU_PROGRESS_SIGNATURE && name)
            text += nativeFromWide(name) + ": ";
        return 0;
    }
    unsigned int progress(ZuArchiveRootFolder*, ZuArchiveItem*, ZU_PROGRESS, wchar_t const*, unsigned long long,
                          unsigned long long) override
    {
        return 0;
    }
    unsigned int progressEnd(ZuArchiveRootFolder*, ZuArchiveItem*, ZU_PROGRESS kind, wchar_t const*,
                             unsigned int result) override
    {
        // The name comes from progressBegin, the verdict from here. A signature event that ends
        // with 0 adds nothing, since its verdict comes with the status event.
        if (kind == ZU_PROGRESS_SIGNATURE && result != 0)
            text += "unknown signer. ";
        else if (kind == ZU_PROGRESS_SIGNATURE_STATUS)
            text += result == 0 ? "good. " : "bad. ";
        else if (kind == ZU_PROGRESS_SIGNER_STATUS)
            text += "faulty key, ";
        else if (kind == ZU_PROGRESS_NOT_SIGNED)
            text += "not signed. ";
        return 0;
    }
};

// Passphrases for messages and for keys come from separate listeners, user and keyUser, so a test
// can prepare and count them independently.
class PgpMessages : public testing::Test {
protected:
    static constexpr char const* passphrase = "correct horse";

    PgpMessages()
    {
        std::filesystem::create_directory(folder / "gpg");
        // gpg complains about a home folder that others can access, so only the owner keeps
        // rights.
        std::filesystem::permissions(folder / "gpg", std::filesystem::perms::owner_all);
        context->setPasswordListener(user);
        context->addProgressListener(signatures);
        session->setKeyPasswordListener(keyUser);
    }
    // gpg leaves an agent running in the background for this home folder. It is stopped here
    // because the body of the destructor runs before the members, and with them the folder, are
    // destroyed.
    ~PgpMessages() override { runCommand("gpgconf --homedir " + home() + " --kill all"); }

    std::string home() const { return (folder / "gpg").native(); }

    // It works in the test's folder.
    CommandResult gpg(std::string const& arguments, std::string const& password = passphrase)
    {
        // Changing into the folder first lets tests pass plain file names. Batch mode and loopback
        // keep gpg from opening a dialog for the passphrase, which would block the test.
        return runCommand(
            "cd " + folder.path().native() + " && gpg --homedir " + home() +
            " --batch --yes --quiet --no-tty --trust-model always --pinentry-mode loopback --s2k-count 65536"
            " --passphrase '" +
            password + "' " + arguments);
    }

    // gpg gets both keys of the file, and the context theirs: Rivest's as the user's own, Elgamal's too.
    void useKeys()
    {
        std::filesystem::copy(std::filesystem::path(TEST_DATA_FOLDER) / "openpgp" / "secret_keys.gpg", folder / "keys");
        // The import needs the passphrase of the key file instead of the default. If it fails,
        // ASSERT leaves only this function: setKeys is skipped, but the calling test goes on.
        ASSERT_EQ(gpg("--import keys", "secret").status, 0);
        setKeys(keysOf(session, openPgpFile("secret_keys.gpg")));
    }

    void setKeys(std::vector<ZuPtr<PGPCert>> const& keys)
    {
        constexpr unsigned int anyCertificate = 32;
        ZuPtr<CertStoreCollection> const own = CertStoreCollection::create(session, anyCertificate);
        for (PGPCert* const key : keys)
            own->add(key, 0, nullptr);
        context->setObject(ContextObject::ownCertificates, own);
        // The address book is left empty, so the given keys reach the context through the user's
        // own store alone.
        context->setObject(ContextObject::addressBook, CertStoreCollection::create(session, anyCertificate));
    }

    std::wstring pathOf(std::string const& name) const { return wideFromNative((folder / name).native()); }

    ZuPtr<ZuExtractArchiveFile> open(std::string const& name, unsigned int optionFlags = 0)
    {
        ZuPtr<ZuArchiveOptions> const options = zuCreateArchiveOptions(ZU_ARCHIVE_OPENPGP);
        options->setFlags(optionFlags);
        return zuOpenArchiveFile(session, context, pathOf(name).c_str(), ZU_ARCHIVE_OPENPGP, options);
    }

    // As a user does it, over what is there already. Names and contents; or the status.
    std::map<std::string, std::string> extract(std::string const& name, unsigned int optionFlags = 0)
    {
        std::filesystem::path const target = folder / "extracted";
        // Does nothing when the folder exists, as it does after a failed extraction.
        std::filesystem::create_directory(target);
        try {
            open(name, optionFlags)
                ->extractFilePattern(context, L"*", wideFromNative(target.native()).c_str(), nullptr, nullptr, nullptr,
                                     ZuExtractFileFlag::keepPaths | ZuExtractFileFlag::recurse);
        } catch (ZuException const& failure) {
            // A failure becomes a map with the single entry "failed", so tests can compare either
            // outcome with one expected map. The target folder isn't removed in this case.
            return {{"failed", std::to_string(failure.getStatus())}};
        }
        std::map<std::string, std::string> found;
        for (auto const& entry : std::filesystem::recursive_directory_iterator(target))
            if (entry.is_regular_file())
                found[entry.path().lexically_relative(target).native()] = readFile(entry.path());
        // Lets the next call start empty, so its result shows only its own files.
        std::filesystem::remove_all(target);
        return found;
    }

    using Files = std::map<std::string, std::string>;

    // Declared first and so destroyed last, after the session and context that work with files in
    // it.
    TemporaryFolder const folder;
    ZuPtr<ZuSession> const session = zuCreateSession(L"");
    ZuPtr<ZuArchiveContext> const context = zuCreateArchiveContext(session);
    ZuPtr<Passphrases> const user = makeObject<Passphrases>();
    ZuPtr<KeyPassphrases> const keyUser = makeObject<KeyPassphrases>();
    ZuPtr<SignatureLog> const signatures = makeObject<SignatureLog>();
};
