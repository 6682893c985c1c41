/*
 * Turns the flags, signer and evidence that verification left in the engine into notifications for
 * the listeners, so verification has to come first. The directory's flags are boiled down to one
 * result and sent with a null item, followed by the evidence with its time-stamps. Signatures and
 * time-stamps are told alike: without a certificate as a single result, otherwise as a begin, one
 * result for the signature or time-stamp, one for the certificate, and an end. A missing context
 * means that nobody listens, while a missing root throws.
 */
#include "archive/archive_context.h"
#include "zip/item/zip_archive_item.h"
#include "zip/signature/signature_engine.h"

#include <Brimcore/zip/signature_results.h>

#include <ctime>

namespace {

ZuString displayName(ZuCertificate& certificate)
{
    ZuString name;
    certificate.getText(name, ZuCertificateInfo::subject | ZuCertificateInfo::shortName);
    return name;
}

// The time is given in UTC. With a four-digit year the text has 19 characters; wcsftime returns 0
// if the buffer is too small, and its content can't be used then.
ZuString timeText(ZuDate time)
{
    std::tm fields{};
    time.getGmtTm(&fields);
    wchar_t text[32];
    return std::wcsftime(text, std::size(text), L"%Y-%m-%d %H:%M:%S", &fields) ? text : L"";
}

} // namespace

void ZipDS::reportCentralDS(ArchiveContext* context, ZuArchiveRootFolder* root)
{
    using namespace ZipSignatureState;

    // The first test below that applies replaces this value, so their order ranks the reasons. A
    // signed directory with a known, undamaged method but a forbidden hash gives
    // hashRefusedInFips.
    unsigned int result = state_ & verified ? ZuSignatureResult::good : ZuSignatureResult::notProven;
    if (!(state_ & directorySigned))
        result = ZuSignatureResult::notGenuine;
    else if (!(state_ & methodKnown))
        result = ZuSignatureResult::unknownRecord;
    else if (state_ & damaged)
        result = ZuSignatureResult::damagedRecord;
    else if (!(state_ & hashAvailable))
        result = state_ & hashForbidden ? ZuSignatureResult::hashRefusedInFips : ZuSignatureResult::hashNotOffered;
    reportStatus(context, root, nullptr, signer_, result);
    if (evidenceBytes_.size() != 0)
        reportEvidenceRecord(context, root, nullptr, evidenceStatus_);
}

void ZipDS::reportStatus(ArchiveContext* context, ZuArchiveRootFolder* root, ZipArchiveItem* item,
                         ZuCertificate* signer, unsigned int status)
{
    if (!root)
        throw ZuException(ZuStatus::invalidArgument);
    if (!context)
        return;
    // A status of 0 must not pass for success when there is no signer, so it becomes notGenuine.
    if (!signer) {
        context->notifyProgressResult(root, item, ZU_PROGRESS_SIGNATURE, nullptr,
                                      status ? status : ZuSignatureResult::notGenuine);
        return;
    }
    ZuString const name = displayName(*signer);
    context->notifyProgressBegin(root, item, ZU_PROGRESS_SIGNATURE, name, 0);
    context->notifyProgressResult(root, item, ZU_PROGRESS_SIGNATURE_STATUS, nullptr, status);
    context->notifyProgressResult(root, item, ZU_PROGRESS_SIGNER_STATUS, nullptr, getCertStatus(signer, nullptr));
    context->notifyProgressEnd(root, item, ZU_PROGRESS_SIGNATURE, name, 0);
}

void ZipDS::reportEvidenceRecord(ArchiveContext* context, ZuArchiveRootFolder* root, ZipArchiveItem* item,
                                 unsigned int status)
{
    if (!root)
        throw ZuException(ZuStatus::invalidArgument);
    // Evidence bytes from which no record could be made leave nothing to list.
    if (!context || !evidenceRecord_)
        return;
    throwIfCancelled(context->notifyProgressBegin(root, item, ZU_PROGRESS_EVIDENCE_RECORD, nullptr, 0));
    for (unsigned int i = 0; i < evidenceRecord_->getTimestampCount(); ++i) {
        ZuPtr<ZuZipTimestamp> const timestamp = evidenceRecord_->getTimestamp(i);
        // The listed time-stamps go by their own status; the verdict on the whole record is sent
        // with the end.
        bool const isVerified = timestamp->getStatus() == ZuTimestampStatus::verified;
        ZuDate time = timestamp->getTime();
        reportTimestamp(context, root, item, timestamp->getSigner(), time,
                        isVerified ? ZuSignatureResult::good : ZuSignatureResult::badTimestamp);
    }
    throwIfCancelled(context->notifyProgressEnd(root, item, ZU_PROGRESS_EVIDENCE_RECORD, nullptr, status));
}

void ZipDS::reportTimestamp(ArchiveContext* context, ZuArchiveRootFolder* root, ZipArchiveItem* item,
                            ZuCertificate* authority, ZuDate& time, unsigned int status)
{
    if (!root)
        throw ZuException(ZuStatus::invalidArgument);
    if (!context)
        return;
    if (!authority) {
        context->notifyProgressResult(root, item, ZU_PROGRESS_TIMESTAMP, nullptr,
                                      status ? status : ZuSignatureResult::notProven);
        return;
    }
    ZuString const name = displayName(*authority);
    context->notifyProgressBegin(root, item, ZU_PROGRESS_TIMESTAMP, name, 0);
    context->notifyProgressResult(root, item, ZU_PROGRESS_TIMESTAMP_STATUS, timeText(time), status);
    // The authority is judged at the time of its own stamp, whereas reportStatus asks about a
    // signer's certificate as of now.
    context->notifyProgressResult(root, item, ZU_PROGRESS_AUTHORITY_STATUS, name, getCertStatus(authority, &time));
    context->notifyProgressEnd(root, item, ZU_PROGRESS_TIMESTAMP, name, status);
}
