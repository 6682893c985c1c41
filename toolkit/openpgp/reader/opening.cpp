/*
 * Opens a message and lists what it holds. A message to be read passes through initializeStream,
 * which takes the first header off the stream, and then loadDirectory, which walks the packets
 * with that header as its start. A tree that was just written comes in through initialize instead;
 * once item_ is set there, initializeStream reads nothing ahead.
 */
#include "openpgp/reader/message_reader.h"

#include "archive/archive_context.h"
#include "openpgp/packets/packet_header.h"

#include <Brimcore/crypto/crypto_method.h>

PGPExtractArchive::PGPExtractArchive()
{
    archiveFlags_ |= ZuArchiveFlag::solid;
}

void* PGPExtractArchive::getInterface(unsigned int id)
{
    void* const part = partOf<PGPExtractArchive>(this, id);
    return part ? part : ExtractArchive::getInterface(id);
}

void PGPExtractArchive::initialize(ZuSession* session, ZuArchiveOptions* archiveOptions, ZuItemOptions* itemOptions,
                                   ZuStream* stream, ArchiveRootFolder* rootFolder)
{
    // The writer's tree isn't loaded again. It is that of the message, or of the TAR archive in it.
    if (stream && rootFolder) {
        // A first item that is no PGPArchiveItem belongs to a TAR tree. The item_ made for it
        // stays outside that tree, which is how isFromTar tells the two apart.
        item_ = interfaceOf<PGPArchiveItem>(rootFolder->getItem(0, ZuItemFlag::any));
        if (!item_ && (tarReader_ = newTarReader())) {
            item_ = PGPArchiveItem::create();
            tarReader_->initialize(session, archiveOptions, itemOptions, stream, rootFolder);
            tarReader_->setArchiveFlags(tarReader_->getArchiveFlags() | ZuArchiveFlag::solid);
        }
        if (auto* const written = interfaceOf<ZuArchiveOptionsCD>(archiveOptions))
            cipher_ = written->getEncryptMethod(nullptr, nullptr);
    }
    ExtractArchive::initialize(session, archiveOptions, itemOptions, stream, rootFolder);
}

ZU_ENCRYPT_METHOD PGPExtractArchive::getDirectoryEncryption(unsigned int* keyBits, unsigned int* flags)
{
    // Each cipher has keys of one length.
    if (keyBits)
        *keyBits = 0;
    if (flags)
        *flags = ZuEncryptFlag::password | ZuEncryptFlag::certificates;
    return cipher_;
}

bool PGPExtractArchive::initializeStream(ZuStream* stream)
{
    if (!ExtractArchive::initializeStream(stream))
        return false;
    // What was just written isn't listed, and each extraction begins at the start.
    if (item_)
        return true;
    // The header is gone from the stream now, so nextPacket takes it from firstPacket_ before it
    // reads on. A first byte that begins no packet throws here, while an empty stream only gives
    // no tag.
    firstPacket_ = readHeader(stream, true, false);
    // The decoder starts behind the character already read. readPacket takes it over when the walk
    // comes to this header.
    if (firstPacket_.tag == PgpTag::armor)
        armorStream_ = decodeStream(stream, true);
    return true;
}

bool PGPExtractArchive::loadDirectory(ZuArchiveContext* context)
{
    constexpr unsigned long long oneItem = 1;

    ArchiveContext* const own = ownContext(context);
    auto const end = [&](ZuArchiveItem* item, unsigned int status) {
        if (own)
            own->notifyProgressEnd(this, item, ZU_PROGRESS_LOAD_DIRECTORY, nullptr, status);
    };
    item_ = PGPArchiveItem::create();
    try {
        if (!archiveStream_)
            throw ZuException(ZuStatus::missingObject);
        if (own)
            throwIfCancelled(own->notifyProgressBegin(this, nullptr, ZU_PROGRESS_LOAD_DIRECTORY, nullptr, oneItem));
        SetPGPItemData(archiveStream_, item_);
        // parsePGPStream would take layers left in the context for a walk to go on with, and start
        // in the middle.
        forgetWalk(context);
        parsePGPStream(context, archiveStream_, toEnd);
        // The TAR reader becomes the root folder, and item_ is put into no tree.
        if (tarReader_) {
            // The archive has got the message's comment already.
            ExtractArchive::initialize(session_, archiveOptions_, itemOptions_, archiveStream_,
                                       interfaceOf<ArchiveRootFolder>(+tarReader_));
        } else {
            rootFolder_->insertItem(item_, 0);
        }
        if (own)
            throwIfCancelled(own->notifyProgress(this, item_, ZU_PROGRESS_LOAD_DIRECTORY, nullptr, oneItem, oneItem));
    } catch (ZuException const& failure) {
        end(nullptr, failure.getStatus());
        throw;
    } catch (...) {
        end(nullptr, ZuStatus::foreignException);
        throw;
    }
    // This stands outside the try block, so a listener that throws here isn't told of the end
    // twice.
    end(item_, 0);
    return true;
}
