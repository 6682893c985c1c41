/*
 * Turns the outcome of a signature check into progress notices for the listener. With a signer
 * these are a begin, one or two results and an end under the signer's name; without one, only
 * results. Of the ZuExceptions thrown on the way, only a cancellation reaches the caller.
 */
#include "openpgp/reader/packet_walk.h"

namespace {

constexpr unsigned int noSigner = 1105;
constexpr unsigned int notValid = 5;
constexpr unsigned int signerIsFaulty = 1;

// A listener that can't take the report keeps nobody from reading the message, unless he cancels.
template <class Report>
void tell(Report const& report)
try {
    report();
} catch (ZuException const& failure) {
    if (failure.getStatus() == ZuStatus::cancelled)
        throw;
}

} // namespace

void PGPExtractArchive::reportSignStatus(ZuArchiveContext* context, ZuCertificate* signer, bool valid, bool outdated)
{
    ArchiveContext* const own = ownContext(context);
    if (!own)
        return;
    unsigned int const result = valid ? 0 : notValid;
    if (!signer) {
        tell([&] { own->notifyProgressResult(this, item_, ZU_PROGRESS_SIGNATURE, nullptr, noSigner); });
        // A null signer with valid set gives noSigner alone; with valid false, notValid follows as
        // a second result.
        if (!valid)
            tell([&] { own->notifyProgressResult(this, item_, ZU_PROGRESS_SIGNATURE_STATUS, nullptr, result); });
        return;
    }
    ZuString name;
    signer->getText(name, ZuCertificateInfo::subject | ZuCertificateInfo::shortName);
    auto const end = [&](unsigned int status) {
        tell([&] { own->notifyProgressEnd(this, item_, ZU_PROGRESS_SIGNATURE, name, status); });
    };
    try {
        own->notifyProgressBegin(this, item_, ZU_PROGRESS_SIGNATURE, name, 0);
        // An outdated signature skips the certificate check. A faulty signer doesn't change the
        // signature's own status: signerIsFaulty may be followed by a result of 0.
        if (outdated || signer->check(0, nullptr) & (ZuCertificateFault::outsideValidity | PgpTrustFlag::revoked))
            own->notifyProgressResult(this, item_, ZU_PROGRESS_SIGNER_STATUS, nullptr, signerIsFaulty);
        own->notifyProgressResult(this, item_, ZU_PROGRESS_SIGNATURE_STATUS, nullptr, result);
    } catch (ZuException const& failure) {
        // The end is told before the exception goes on, so a begin doesn't stay open at the
        // listener.
        end(failure.getStatus());
        if (failure.getStatus() == ZuStatus::cancelled)
            throw;
        return;
    } catch (...) {
        end(ZuStatus::foreignException);
        throw;
    }
    end(0);
}

void PGPExtractArchive::reportMissingSignatures(ZuArchiveContext* context, bool hadData)
{
    if (!context)
        throw ZuException(ZuStatus::missingObject);
    // endMessage calls this before forgetWalk, which removes the list. However many signatures are
    // left in it, one report stands for all.
    auto const expected = PgpWalkObject::find<ExpectedSignatures>(context, this, PgpWalkObject::expectedSignatures);
    // Without data it is the signature of another file, for which it may be good.
    if (expected && !expected->empty())
        reportSignStatus(context, nullptr, !hadData);
}
