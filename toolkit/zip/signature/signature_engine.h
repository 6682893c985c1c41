// Signs and verifies what a ZIP archive says of itself. Items carry signatures over their data; one over the central
// directory vouches for all names, sizes and item signatures together. The certificates travel with the archive, and
// time-stamps can prove when the directory was signed.
//
// One engine belongs to each reader and writer. It serves one thread at a time, except for verifyItemDS, getCertStatus
// and addSignatureCert, which threads that extract or write items of one archive share.

#pragma once

#include "crypto/certificates/signature_method_record.h"
#include "zip/signature/evidence_record.h"

#include <Brimcore/archive/options/archive_options.h>
#include <Brimcore/crypto/certificate_store.h>
#include <Brimcore/foundation/hash_stream.h>

#include <map>
#include <mutex>

class ArchiveContext;
class ZipArchiveItem;
class ZipCentralExtraData;

// What the engine has learned of an archive.
namespace ZipSignatureState {

inline constexpr unsigned int directorySigned = 0x001;
inline constexpr unsigned int storeLoaded = 0x002;
inline constexpr unsigned int methodKnown = 0x004;
inline constexpr unsigned int hashAvailable = 0x008;
inline constexpr unsigned int signerFound = 0x010;
inline constexpr unsigned int verified = 0x020;
inline constexpr unsigned int certificateGood = 0x040;
inline constexpr unsigned int hashForbidden = 0x080;
inline constexpr unsigned int damaged = 0x100;
inline constexpr unsigned int itemUnsigned = 0x200;
inline constexpr unsigned int hasField0020 = 0x400;
inline constexpr unsigned int hasInfoZipFields = 0x800;

} // namespace ZipSignatureState

class ZipDS : public ZuCounted<ZuObject> {
public:
    explicit ZipDS(ZuSession* session) : session_(session) { signatureMethod_.hashAlgorithm = ZU_HASH_NONE; }

    // Answers for the evidence record that the archive has.
    void* getInterface(unsigned int id) override;

    // signature_engine_read.cpp. Both take out of the extra data what concerns the archive's signature and
    // certificates, and answer the state.
    unsigned int parseItem(ZipArchiveItem* item);
    unsigned int parseCentral(ZipCentralExtraData* extraData);
    // The stream stands behind the last central header, whose hash may be null; without a date certificates are judged
    // as of now. Damage shows in the state.
    void verifyCentralDS(ArchiveContext* context, ZuArchiveRootFolder* root, ZuStream* stream, ZuHash* hash,
                         ZuDate* date);
    unsigned int verifyEvidenceRecord(ArchiveContext* context, ZuDate* date);
    // Answers the bits of ZipSignatureState that one signature earns.
    unsigned int verifySignature(ArchiveContext* context, ZuArchiveRootFolder* root, ZipArchiveItem* item,
                                 ZuCertificate* signer, ZuHash* hash, CAVMethod const& method, ZuDate* date);
    // Reports each signature of an item whose data went through hashes.
    void verifyItemDS(ArchiveContext* context, ZuArchiveRootFolder* root, ZipArchiveItem* item, ZuHashStream* hashes);
    unsigned int getCertStatus(ZuCertificate* certificate, ZuDate* date);

    // signature_engine_report.cpp
    void reportCentralDS(ArchiveContext* context, ZuArchiveRootFolder* root);
    void reportStatus(ArchiveContext* context, ZuArchiveRootFolder* root, ZipArchiveItem* item, ZuCertificate* signer,
                      unsigned int status);
    void reportEvidenceRecord(ArchiveContext* context, ZuArchiveRootFolder* root, ZipArchiveItem* item,
                              unsigned int status);
    void reportTimestamp(ArchiveContext* context, ZuArchiveRootFolder* root, ZipArchiveItem* item,
                         ZuCertificate* authority, ZuDate& time, unsigned int status);

    // signature_engine_sign.cpp, in the order in which a writer calls them.
    void signInit(ZuArchiveContext* context, ZuArchiveOptions* options);
    // Remembers who signed, and takes the certificate and its issuers into the archive; false when it is known already.
    bool addSignatureCert(ZuCertificate* certificate, CertificateID& id);
    // The same without remembering anybody.
    void addCertificate(ZuCertificate* certificate);
    // Fills record with the field that announces the signature, and answers its size; 0 when there will be none.
    unsigned int signCentralInit(ArchiveContext* context, ZuArchiveRootFolder* root, ZuArchiveOptions* options,
                                 ZuBuffer& record);
    // Certificates of an archive that this one replaces, by the id of the extra field that holds them.
    void addStore(unsigned short id, ZuCertificateStore* store);
    // Signs the hash of the central headers and writes the records; answers their size. Failures to sign or to get a
    // time-stamp are only reported, failures to write are thrown, and so is it when a listener cancels.
    unsigned int signCentral(ArchiveContext* context, ZuArchiveRootFolder* root, ZuHashStream* hashes,
                             ZuStream* stream);
    // 0, or 5 when no time-stamp was got. The listeners are asked while the authority lets us wait.
    unsigned int requestTimeStamp(ArchiveContext* context, ZuArchiveRootFolder* root, CAVMethod& method,
                                  wchar_t const* url, bool renew);
    unsigned int saveCentralDS(ArchiveContext* context, ZuStream* stream);
    unsigned int renewTimestamp(ArchiveContext* context, ZuArchiveRootFolder* root, ZuArchiveOptions* options);
    // Locks the private keys again that the save has used.
    void clearSignatureCertCache();

    unsigned int getState() const { return state_; }
    CAVMethod const& getSignatureMethod() const { return signatureMethod_; }
    ZuCertificate* getSigner() const { return signer_; }
    ZuPtr<ZuCertificateStore> getSigningStore() const { return signingStore_; }
    void setSigningStore(ZuCertificateStore* store) { signingStore_ = store; }
    void setRecipientStore(ZuCertificateStore* store) { recipientStore_ = store; }
    ZuPtr<ZuCertificateStore> getRecipientStore() const { return recipientStore_; }
    unsigned int getAuthMethod() const { return authMethod_; }
    // When the directory's signature was there for sure; zero when nothing proves it.
    ZuDate getEvidenceTime() const { return evidenceTime_; }
    // Where the record of the directory's signature stands.
    unsigned long long getRecordPosition(unsigned int* segment) const
    {
        if (segment)
            *segment = recordSegment_;
        return recordPosition_;
    }

protected:
    ~ZipDS() override { clearSignatureCertCache(); }

private:
    bool loadStore(std::span<unsigned char const> field, ZuPtr<ZuCertificateStore>& store);
    void loadSignatureMethod(std::span<unsigned char const> field, bool mustFill);
    void noteFailure(ZuException const& failure);
    void readRecords(ZuStream* stream);
    unsigned int checkItemSignature(ArchiveContext* context, ZuArchiveRootFolder* root, ZipArchiveItem* item,
                                    unsigned int index, std::span<unsigned char const> field, ZuHashStream* hashes,
                                    ZuPtr<ZuCertificate>& signer);
    void takeSigner(ZuArchiveOptions& options);
    void storeWithIssuers(ZuCertificate* certificate);
    void signHash(ArchiveContext* context, ZuArchiveRootFolder* root, ZuHashStream* hashes);

    ZuPtr<ZuSession> session_;
    ZuPtr<ZuCertificateStore> signingStore_;
    ZuPtr<ZuCertificateStore> recipientStore_;
    ZuPtr<ZuCertificate> signer_;
    CAVMethod signatureMethod_;
    unsigned int state_ = 0;
    unsigned int authMethod_ = 0;

    unsigned short evidenceWord_ = 1;
    ZuBuffer evidenceBytes_;
    ZuPtr<ZipEvidenceRecord> evidenceRecord_;
    unsigned int evidenceStatus_ = 0;
    // The time of the newest time-stamp, if the evidence record verified.
    ZuDate evidenceTime_;
    ZuString timestampUrl_;

    unsigned long long recordPosition_ = 0;
    unsigned int recordSegment_ = 0;

    // Guards what follows and, while items are signed, the signing store.
    std::mutex mutex_;
    // Holds its certificates: another one at the same address mustn't inherit a verdict.
    std::map<ZuPtr<ZuCertificate>, unsigned int> certificateStatus_;
    std::vector<ZuPtr<ZuCertificate>> signatureCertificates_;
};

bool zuIsValidHashAlg(ZuSession* session, unsigned int algorithm);
