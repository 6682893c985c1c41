// What the framework wants of some formats only. An object that offers it derives from the class of that topic, and the
// framework finds it by dynamic_cast; where it is missing, the step is left out.

#pragma once

#include <Brimcore/archive/items/archive_item.h>
#include <Brimcore/crypto/certificate_store.h>
#include <Brimcore/foundation/stream.h>

#include <functional>
#include <span>
#include <vector>

class ArchiveOptions;

// Offered by an alternate stream, which an item lists under the interface ZuItemCollection.
class AlternateStreamItem {
public:
    virtual unsigned int getStreamKind() = 0;
    virtual wchar_t const* getStreamName() = 0;

protected:
    ~AlternateStreamItem() = default;
};

// Offered by an item that may hold the 32 bytes in which another system's file manager keeps what it knows of a file.
// The answer is empty when there are none.
class FinderInformation {
public:
    virtual std::vector<unsigned char> getFinderInformation() = 0;

protected:
    ~FinderInformation() = default;
};

// Offered by an item that may carry signatures; it lists them under the interface ZuSignatureList.
class SignedItem {
public:
    // Without a certificate: whether anybody signed with that digest.
    virtual bool isSignedBy(ZuCertificate* certificate, unsigned short hashAlgorithm) = 0;

protected:
    ~SignedItem() = default;
};

// Offered by a reader: what belongs to the archive's directory, and goes on in the archive that takes its place.
class DirectoryProperties {
public:
    // ZU_ENCRYPT_NONE when everybody may read the names.
    virtual ZU_ENCRYPT_METHOD getDirectoryEncryption(unsigned int* keyBits, unsigned int* flags) = 0;
    // With the key that opened an encrypted directory; null for others.
    virtual ZuCryptoMethod* getCentralMethod() const = 0;
    virtual std::span<unsigned char const> getCentralExtraFields() = 0;

protected:
    ~DirectoryProperties() = default;
};

// Offered by a writer that takes over the extra fields which getCentralExtraFields answers.
class TakesCentralExtraData {
public:
    virtual void setCentralExtraData(unsigned char const* data, unsigned int size) = 0;

protected:
    ~TakesCentralExtraData() = default;
};

// Offered by a reader that may copy an archive which is slow to go back in.
class KeepsCopies {
public:
    // For an archive in something that checks its data at their end: a copy of changed data would outlast the check.
    virtual void forbidCopies() = 0;

protected:
    ~KeepsCopies() = default;
};

// Offered by a reader whose directory may be encrypted for certificates.
class DirectoryRecipients {
public:
    // Null when the directory opens without a certificate.
    virtual ZuPtr<ZuCertificateStore> getRecipientList() = 0;

protected:
    ~DirectoryRecipients() = default;
};

// Offered by a writer that can put certificates into the archive; id is that of the extra field that holds them.
class TakesCertificates {
public:
    virtual void setCertificateStore(unsigned short id, ZuCertificateStore* store) = 0;

protected:
    ~TakesCertificates() = default;
};

// Offered by a reader whose archive may be signed as a whole.
class SignatureReport {
public:
    // Tells the listeners whether it is genuine; nothing when nobody signed it.
    virtual void reportZuDSStatus(ZuArchiveContext* context) = 0;
    // An editable archive tells by this whether it still is what was signed. Empty once it lets go of the reader.
    virtual void setChangeCheck(std::function<bool()> isChanged) = 0;

protected:
    ~SignatureReport() = default;
};

// Offered by the output stream of an archive in several files.
class SegmentFiles {
public:
    // Closes the finished segments; without reopen the answer is empty.
    virtual ZuPtr<ZuStream> reopenForReading(bool reopen, ArchiveOptions* options) = 0;
    // 0 when all are gone.
    virtual unsigned int deleteSegments() = 0;

protected:
    ~SegmentFiles() = default;
};
