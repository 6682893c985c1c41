#include "zip/writer/create_item_data.h"

// The codec may be in use for other items later: it mustn't hold this one's streams, nor write into them any more.
void ZipCreateItemData::releaseStreams()
{
    input.end();
    hashStream = nullptr;
    if (compressStream)
        compressStream->letGo();
    compressStream = nullptr;
    encryptStream = nullptr;
    buffer = nullptr;
    bufferLoan = nullptr;
}

void ZipCreateItemData::releaseEncryption()
{
    cipher = nullptr;
    cryptoMethod = nullptr;
    encryptionHeader.release();
    encryptionOverhead = 0;
    traditionalEncryption = false;
    authenticated = false;
}

void ZipCreateItemData::clear()
{
    context = nullptr;
    releaseStreams();
    releaseEncryption();
    password.release();
    signRequests.clear();
    zeroSignatures = false;
    noStoreFallback = false;
    sizeKnown = true;
    encryptCopy = false;
    counted = false;
    handedOver = false;
    reported = false;
    start.reset();
    item = nullptr;
    original = nullptr;
}
