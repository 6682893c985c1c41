/*
 * Keeps each certificate in a file named after the SHA-1 digest of its encoding, and its encrypted
 * key under the same name with another extension. Adding writes the key before the certificate,
 * removing goes the other way round. New content goes to a temporary file first, which then takes
 * the place of the target. Lists of certificates come from one FolderReader that all threads share
 * under a mutex; identities builds on such a list and reads the key files anew on each call.
 */
#include "crypto/platform/key_folder.h"

#include "crypto/certificates/distinguished_name.h"
#include "crypto/platform/random_bytes.h"
#include "crypto/provider/algorithm_table.h"
#include "crypto/provider/openssl_binding.h"
#include "foundation/files/descriptor.h"

#include <Brimcore/foundation/replace_file.h>

#include <openssl/pkcs12.h>

#include <cstdlib>
#include <fcntl.h>
#include <fstream>
#include <mutex>
#include <pwd.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

namespace fs = std::filesystem;

constexpr char certificateExtension[] = ".crt";
constexpr char keyExtension[] = ".key";

// What a larger file holds is neither a certificate nor a key.
constexpr std::uintmax_t largestFile = 1 << 20;

fs::path keyFolder()
{
    // A relative path doesn't count here, as it would depend on the working directory. When HOME
    // is unset or empty, the user database names the home folder, and the root stands in if that
    // has no entry.
    char const* const data = std::getenv("XDG_DATA_HOME");
    if (data && *data == '/')
        return fs::path(data) / "brimcore/keys";
    char const* home = std::getenv("HOME");
    if (!home || !*home) {
        passwd const* const user = getpwuid(getuid());
        home = user ? user->pw_dir : "/";
    }
    return fs::path(home) / ".local/share/brimcore/keys";
}

EVP_MD const* sha1()
{
    ZuAlg const* row = nullptr;
    // The row is handed out for every listed algorithm, whether valid at the moment or not, so it
    // can be used below without a look at the answer.
    zuIsAlgorithmValid(ZU_HASH_SHA1, &row);
    return static_cast<EVP_MD const*>(boundAlgorithm(*row).object);
}

// The path that the files of a certificate share, up to their extension.
fs::path fileOf(X509* certificate)
{
    ZuBuffer const der = encodeCertificate(certificate);
    unsigned char digest[EVP_MAX_MD_SIZE];
    unsigned int size = 0;
    if (!EVP_Digest(der.bytes(), der.size(), digest, &size, sha1(), nullptr))
        throw ZuException(ZuStatus::cipherFailed);
    std::string name;
    for (unsigned int i = 0; i < size; ++i) {
        constexpr char digits[] = "0123456789abcdef";
        // The high half of a byte comes first: 0x3F gives "3f". SHA-1's 20 bytes become a name of
        // 40 characters.
        name += digits[digest[i] >> 4];
        name += digits[digest[i] & 15];
    }
    return keyFolder() / name;
}

fs::path withExtension(fs::path file, char const* extension)
{
    // Appends to the name itself, where the operator / would begin a new path component. The path
    // is a copy, so the caller can derive both file names from one.
    return file += extension;
}

// An empty result stands for a file that is missing, empty, too large or unreadable; callers don't
// tell these apart.
ZuBuffer readFile(fs::path const& path)
{
    ZuBuffer content;
    std::error_code error;
    std::uintmax_t const size = fs::file_size(path, error);
    if (error || size == 0 || size > largestFile)
        return content;
    std::ifstream file(path, std::ios::binary);
    // If the file has become shorter since its size was taken, the read fails and the part that
    // was read is dropped.
    if (!file.read(static_cast<char*>(content.allocate(size)), size))
        content.release();
    return content;
}

// The caller must hold the folder's lock, or the file that another process is just writing could
// go too. What can't be removed is left for the next time.
void removeUnfinishedFiles()
{
    std::error_code error, ignored;
    for (fs::directory_iterator entry(keyFolder(), error), end; !error && entry != end; entry.increment(error)) {
        if (entry->path().filename().native().starts_with(".daxel."))
            fs::remove(entry->path(), ignored);
    }
}

bool writeFile(fs::path const& path, std::span<unsigned char const> content)
{
    // Everybody who writes holds the folder meanwhile, so what is unfinished now was left by a killed process.
    Descriptor const folder(::open(keyFolder().c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    // The lock belongs to the open descriptor, which lives until the function returns. So it
    // covers the cleanup, the writing and the replacement.
    if (folder && ::flock(folder.number(), LOCK_EX) == 0)
        removeUnfinishedFiles();
    std::error_code error;
    fs::path const unfinished = createBeside(path, error, 0600);
    if (error)
        return false;
    std::ofstream file(unfinished, std::ios::binary);
    file.write(reinterpret_cast<char const*>(content.data()), content.size());
    // Closing writes out what is still buffered, so a full disk may show only now. The stream must
    // be tested after this and before the old file is replaced.
    file.close();
    // replaceFile answers with an error, so true means failure here. The target is only touched
    // once the new content has been written completely.
    if (!file || replaceFile(unfinished, path)) {
        fs::remove(unfinished, error);
        return false;
    }
    // The file that the key came from may be deleted next, and then the power fail.
    ::fsync(folder.number());
    return true;
}

bool makeFolder()
{
    fs::path const folder = keyFolder();
    std::error_code error;
    // The parents get the usual permissions, while the folder itself is made by mkdir so that it
    // belongs to the user alone from the start. Errors aren't looked at here: without the parents,
    // mkdir fails and the last test is false. It is true for a folder that was there already.
    fs::create_directories(folder.parent_path(), error);
    return ::mkdir(folder.c_str(), 0700) == 0 || fs::is_directory(folder, error);
}

// PKCS#8 with AES-256; scrypt makes every guess at the passphrase expensive.
ZuBuffer encryptKey(EVP_PKEY* key, std::span<unsigned char const> passphrase)
{
    // scrypt needs 128 * cost * blockSize bytes, here 128 * 16384 * 8 = 16 MiB. DerivationBudget
    // accepts a parallelization of 1 only and would charge such a key 16384 of its 10,000,000.
    constexpr std::uint64_t cost = 1 << 14, blockSize = 8, parallel = 1;
    OSSL_LIB_CTX* const context = _zuGetInitOpenSSL().context();
    ZuAlg const* row = nullptr;
    zuIsAlgorithmValid(ZU_ENCRYPT_AES_256, &row);
    auto const* const cipher = static_cast<EVP_CIPHER const*>(boundAlgorithm(*row).object);
    unsigned char salt[16];
    unsigned char iv[16];
    ZuBuffer encrypted;
    OpenSslPtr<PKCS8_PRIV_KEY_INFO, PKCS8_PRIV_KEY_INFO_free> const information(EVP_PKEY2PKCS8(key));
    // Salt and IV are new for each file, so two keys under the same passphrase are still encrypted
    // with different cipher keys.
    if (!information || !fillRandom(salt, sizeof salt) || !fillRandom(iv, sizeof iv))
        return encrypted;
    OpenSslPtr<X509_ALGOR, X509_ALGOR_free> scheme(
        PKCS5_pbe2_set_scrypt(cipher, salt, sizeof salt, iv, cost, blockSize, parallel));
    if (!scheme)
        return encrypted;
    OpenSslPtr<X509_SIG, X509_SIG_free> const box(PKCS8_set0_pbe_ex(reinterpret_cast<char const*>(passphrase.data()),
                                                                    passphrase.size(), information.get(), scheme.get(),
                                                                    context, nullptr));
    if (!box)
        return encrypted;
    // The box owns the scheme from here on, and freeing both would free it twice. Until the call
    // above has succeeded, the scheme is still ours to free.
    scheme.release();
    // The first call only measures. The second one writes and moves the pointer forward, which is
    // why it gets a copy of the buffer's address.
    auto* out = static_cast<unsigned char*>(encrypted.allocate(i2d_X509_SIG(box.get(), nullptr)));
    i2d_X509_SIG(box.get(), &out);
    return encrypted;
}

// Every check of a certificate looks through those in the folder, so they are only read again when it has changed.
class FolderReader {
public:
    // The caller must keep other threads out and copy what it needs before the next call, which
    // may clear the list behind the reference.
    std::vector<X509Ptr> const& read(fs::path const& folder)
    {
        std::error_code error;
        // Both times are taken before the listing. A change during the listing then either gives
        // the folder a new time or finds it unsettled. A folder changed 0.4 seconds before now is
        // read again at the next call, one changed 5 seconds before is not.
        fs::file_time_type const now = fs::file_time_type::clock::now();
        fs::file_time_type const changed = fs::last_write_time(folder, error);
        if (!error && isSettled_ && folder == folder_ && changed == changed_)
            return certificates_;
        certificates_.clear();
        // A certificate that can't be decoded keeps the folder unsettled: its file may become
        // readable later without any change to the folder's own time.
        bool isComplete = true;
        for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error)) {
            if (entry->path().extension() != certificateExtension)
                continue;
            X509Ptr certificate = decodeCertificate(readFile(entry->path()).span());
            if (certificate)
                certificates_.push_back(std::move(certificate));
            else
                isComplete = false;
        }
        folder_ = folder;
        changed_ = changed;
        // Right after a change another one may follow that bears the same time.
        isSettled_ = !error && isComplete && changed < now - std::chrono::seconds(1);
        return certificates_;
    }

private:
    fs::path folder_;
    fs::file_time_type changed_;
    bool isSettled_ = false;
    std::vector<X509Ptr> certificates_;
};

std::wstring ownerOf(X509* certificate)
{
    return nameAttribute(X509_get_subject_name(certificate), NID_commonName).value_or(L"");
}

bool storeKey(fs::path const& file, PrivateKey& key, std::wstring const& owner, ZuSession* session)
{
    // This may ask for the passphrase that the key has so far; the question below is for the one
    // it gets in the folder. An empty answer is refused, since it would leave the key practically
    // open.
    EvpKeyPtr const open = key.unlock();
    SimpleSecureBuffer passphrase;
    if (!open || !askPassphrase(session, owner.c_str(), false, passphrase) || passphrase.size() == 0)
        return false;
    ZuBuffer const encrypted = encryptKey(open.get(), passphrase.span());
    return encrypted.size() && writeFile(file, encrypted.span());
}

} // namespace

std::vector<Identity> KeyFolder::identities(ZuSession* session)
{
    std::vector<Identity> found;
    for (X509Ptr& certificate : certificates()) {
        ZuBuffer key = readFile(withExtension(fileOf(certificate.get()), keyExtension));
        // Skips certificates without a key. An empty buffer would also make PrivateKey take the
        // key for a plain one.
        if (key.size() == 0)
            continue;
        // Has to come before the certificate is moved into the result, because ownerOf still reads
        // it.
        auto const locked = std::make_shared<PrivateKey>(std::move(key), ownerOf(certificate.get()).c_str(), session);
        found.push_back({std::move(certificate), locked});
    }
    return found;
}

std::vector<X509Ptr> KeyFolder::certificates()
{
    static std::mutex mutex;
    // Never destroyed, so no cached certificate is freed during exit, when OpenSSL may have
    // cleaned up already.
    static FolderReader& reader = *new FolderReader;
    std::lock_guard const lock(mutex);
    std::vector<X509Ptr> found;
    for (X509Ptr const& certificate : reader.read(keyFolder()))
        found.push_back(shareCertificate(certificate.get()));
    return found;
}

bool KeyFolder::add(X509* certificate, PrivateKey* key, ZuSession* session)
{
    fs::path const file = fileOf(certificate);
    fs::path const keyFile = withExtension(file, keyExtension);
    fs::path const certificateFile = withExtension(file, certificateExtension);
    std::error_code error;
    if (!makeFolder())
        return false;
    // If certificate and key file are both there and the given key came encrypted, nothing is
    // written and the answer is true. If only the certificate is there, the key is added to it.
    // Should writing the certificate fail after the key, the lone key file isn't listed, and the
    // next attempt replaces it.
    bool const isThere = fs::exists(certificateFile, error);
    // The key first: an identity is there once its certificate is. One that comes unencrypted takes the place of an old
    // file, whose passphrase may have been mistyped: then nobody can open it any more.
    if (key && (key->isPlain() || !isThere || !fs::exists(keyFile, error)) &&
        !storeKey(keyFile, *key, ownerOf(certificate), session))
        return false;
    return isThere || writeFile(certificateFile, encodeCertificate(certificate).span());
}

bool KeyFolder::remove(X509* certificate, bool withKey)
{
    fs::path const file = fileOf(certificate);
    fs::path const keyFile = withExtension(file, keyExtension);
    std::error_code error;
    if (!withKey && fs::exists(keyFile, error))
        return false;
    // A file that doesn't exist is no error, so removing twice succeeds. The key goes only once
    // the certificate is gone; without withKey there is none at this point.
    fs::remove(withExtension(file, certificateExtension), error);
    if (!error)
        fs::remove(keyFile, error);
    return !error;
}
