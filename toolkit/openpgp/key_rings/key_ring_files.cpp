/*
 * Loads the certificates of an OpenPGP key file and saves certificates to a buffer. Memory blocks
 * and named files are first wrapped in a stream, so all loading ends in readKeyRing, which lets
 * the message reader parse the data and then takes its key ring.
 */
#include "openpgp/key_rings/key_ring_files.h"

#include "archive/archive_context.h"
#include "crypto/stores/memory_store.h"
#include "openpgp/reader/message_reader.h"

#include <Brimcore/foundation/file_system.h>
#include <Brimcore/openpgp/key_ring.h>

// The try block spans the whole function, so that lack of memory reaches callers as a ZuException
// too.
std::vector<ZuPtr<PGPCert>> readKeyRing(ZuSession* session, ZuStream* stream)
try {
    constexpr unsigned int notOpened = 200;
    if (!session || !stream)
        throw ZuException(ZuStatus::missingObject);
    ZuPtr<PGPExtractArchive> const reader = PGPExtractArchive::create();
    reader->initialize(session, nullptr, nullptr, nullptr, nullptr);
    if (!reader->initializeStream(stream))
        throw ZuException(notOpened);
    // An empty result, not an error: zuLoadKeyRing then answers 0.
    if (reader->getArchiveFlags() & ZuArchiveFlag::sequential)
        return {};
    // The file may hold a message instead. To decrypt it the reader would look for the user's keys, and those may be
    // what is being opened here, with the session locked.
    ZuPtr<ZuArchiveContext> const context = zuCreateArchiveContext(session);
    ZuPtr<CertStoreCollection> const noKeys = CertStoreCollection::create(session, 0);
    // One collection stands in for both sources of keys.
    context->setObject(ContextObject::ownCertificates, noKeys);
    context->setObject(ContextObject::addressBook, noKeys);
    if (!reader->loadDirectory(context))
        throw ZuException(ZuStatus::directoryNotLoaded);
    return reader->getKeyRing();
} catch (std::bad_alloc const&) {
    throw ZuException(ZuStatus::outOfMemory);
}

unsigned int zuLoadKeyRing(std::vector<ZuPtr<BaseCert>>& certificates, ZuSession* session, ZuStream* stream,
                           unsigned int)
{
    // Everything is read before the caller's list is touched, so a failure to read leaves it as it
    // was.
    auto const keys = readKeyRing(session, stream);
    certificates.insert(certificates.end(), keys.begin(), keys.end());
    // Counts only the certificates added now, not those the list already held.
    return static_cast<unsigned int>(keys.size());
}

unsigned int zuLoadKeyRing(std::vector<ZuPtr<BaseCert>>& certificates, ZuSession* session, unsigned char* data,
                           unsigned int size, unsigned int flags)
{
    return zuLoadKeyRing(certificates, session, zuCreateMemoryStream(data, size), flags);
}

unsigned int zuLoadKeyRing(std::vector<ZuPtr<BaseCert>>& certificates, ZuSession* session, wchar_t const* fileName,
                           unsigned int flags)
{
    constexpr unsigned int sharedForReading = 1;
    ZuPtr<ZuStream> const file =
        zuCreateFileStream(fileName, ZuFileAccess::read, sharedForReading, ZuFileDisposition::openExisting);
    return zuLoadKeyRing(certificates, session, file, flags);
}

unsigned int zuSavePayload(std::vector<ZuPtr<BaseCert>>& certificates, ZuBuffer& out)
{
    unsigned int const size = saveCertificates(certificates, out, 0);
    // A size of 0 means that nothing was saved, which is reported as an error instead of an empty
    // buffer.
    if (size == 0)
        throw ZuException(ZuStatus::invalidArgument);
    return size;
}
