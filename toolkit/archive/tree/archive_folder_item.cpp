/*
 * Makes a sub-folder look like an item and a folder at once. Questions about the item go to the
 * real one where there is one; without it the entry answers from its own name and flags, as a
 * virtual folder. Children are left to the folder inside it. The real item must have the same
 * parent as the entry, so a change of either passes it on.
 */
#include "archive/tree/archive_folder_item.h"

#include "archive/tree/base_archive_item.h"

#include <Brimcore/codecs/compress_method.h>

ZuPtr<ArchiveFolderItem> ArchiveFolderItem::create(wchar_t const* name, unsigned int length)
{
    if (!name || length == 0)
        throw ZuException(ZuStatus::invalidArgument);
    auto entry = makeObject<ArchiveFolderItem>(nullptr);
    // The length decides, as parsePath hands in a pointer into a longer path.
    entry->name_.append(name, length);
    return entry;
}

ZuPtr<ArchiveFolderItem> ArchiveFolderItem::create(ZuArchiveItemUpdate* real)
{
    if (!real)
        throw ZuException(ZuStatus::invalidArgument);
    // The item may have come as a file whose path ended in a slash, so its kind is put right
    // before it goes into the tree.
    real->setFlags(ZuItemFlag::folder, ZuItemFlag::file);
    return makeObject<ArchiveFolderItem>(real);
}

void* ArchiveFolderItem::getInterface(unsigned int id)
{
    if (id == zuInterfaceNumber<ArchiveFolder>)
        return &folder_;
    if (void* const part = partOf<ZuArchiveFolder, ZuArchiveFolderItem, ZuArchiveItem, ArchiveFolderItem>(this, id))
        return part;
    // What the entry doesn't offer comes from the real item, so an interface got here may belong
    // to that object and not to the entry.
    return real_ ? real_->getInterface(id) : nullptr;
}

void ArchiveFolderItem::setRealItem(ZuArchiveItemUpdate* real)
{
    // The former item loses its parent, except when the same one is set again.
    if (real_ && real_ != real)
        real_->setParentFolder(nullptr);
    real_ = real;
    if (real_)
        real_->setParentFolder(parent_);
}

void ArchiveFolderItem::convertToReal(ZuArchiveItemUpdate* real)
{
    if (!real)
        throw ZuException(ZuStatus::invalidArgument);
    name_ = ZuString();
    setRealItem(real);
}

void ArchiveFolderItem::removeRealItem()
{
    if (real_)
        name_ = real_->getName();
    real_ = nullptr;
}

void ArchiveFolderItem::setName(wchar_t const* name)
{
    if (!name)
        throw ZuException(ZuStatus::invalidArgument);
    if (real_)
        real_->setName(name);
    else
        name_ = name;
}

unsigned int ArchiveFolderItem::setFlags(unsigned int bits, unsigned int mask)
{
    if (real_)
        return real_->setFlags(bits, mask);
    // Clears the mask before setting the bits, so a mask of 0 just adds.
    ownFlags_ = (ownFlags_ & ~mask) | bits;
    return getFlags();
}

void ArchiveFolderItem::setParentFolder(ZuArchiveFolder* folder)
{
    parent_ = folder;
    if (real_)
        real_->setParentFolder(folder);
}

ZuArchiveRootFolder* ArchiveFolderItem::getArchive()
{
    return archiveOf(this);
}

unsigned int ArchiveFolderItem::getAttributes()
{
    return real_ ? real_->getAttributes() : ZuAttribute::folder;
}

ZU_COMPRESS_METHOD ArchiveFolderItem::getCompressMethodID()
{
    return ZU_METHOD_STORE;
}

wchar_t const* ArchiveFolderItem::getCompressMethodName(ZuString& out, unsigned int)
{
    out.truncate(0);
    return out;
}

unsigned int ArchiveFolderItem::getEncryptMethod(unsigned int* keyBits, unsigned int* flags)
{
    if (keyBits)
        *keyBits = 0;
    if (flags)
        *flags = 0;
    return ZU_ENCRYPT_NONE;
}

wchar_t const* ArchiveFolderItem::getEncryptMethodName(ZuString& out, unsigned int)
{
    out.truncate(0);
    return out;
}

unsigned int ArchiveFolderItem::getFlags()
{
    // The virtual mark is worked out on each call and not stored, so setFlags can't remove it; it
    // goes once a real item is set.
    unsigned int const own = real_ ? real_->getFlags() : ownFlags_ | ZuItemFlag::virtualFolder | ZuItemFlag::unchanged;
    return own | ZuItemFlag::folder | (folder_.hasChildFolder() ? ZuItemFlag::hasFolders : 0);
}

bool ArchiveFolderItem::getFullName(ZuString& out, ZuArchiveFolder* upTo, bool reset)
{
    // Relative to itself a folder has no path. Otherwise the name ends in a slash: "b" in "a",
    // relative to "a", is "b/".
    if (upTo == static_cast<ZuArchiveFolder*>(this)) {
        if (reset)
            out.truncate(0);
        return false;
    }
    bool const toTheTop = appendParentPath(out, parent_, upTo, reset);
    out.append(getName()).append(L"/");
    return toTheTop;
}

void ArchiveFolderItem::getStat(ZuStat& stat, unsigned short mode, ZuArchiveFolder* relativeTo)
{
    if (real_) {
        // The full name is left out here and made by the entry itself, which knows the folder it
        // should be relative to.
        real_->getStat(stat, mode & ~ZuStatMode::fullName, nullptr);
        if (mode & ZuStatMode::fullName)
            getFullName(stat.getName(), relativeTo, true);
        return;
    }
    // Read before the next line overwrites it with the one field that is sure to be filled.
    unsigned short const wanted = stat.getUsageMask();
    stat.setUsageMask(ZuStatField::name);
    if (mode & ZuStatMode::fullName)
        getFullName(stat.getName(), relativeTo, true);
    else
        stat.getName() = getName();
    if (wanted & ZuStatField::attributes) {
        stat.setAttributes(0);
        stat.setFolder(true);
    }
}

unsigned long long ArchiveFolderItem::getStreamOffset(unsigned short stream)
{
    return real_ ? real_->getStreamOffset(stream) : 0;
}

unsigned int ArchiveFolderItem::getStreamSegment(unsigned short stream)
{
    return real_ ? real_->getStreamSegment(stream) : 0;
}

// A file's item and a virtual folder have nothing behind them and come back as they are.
ZuArchiveItem* realItemOf(ZuArchiveItem* item)
{
    auto* const entry = interfaceOf<ArchiveFolderItem>(item);
    ZuArchiveItem* const real = entry ? entry->getRealItem() : nullptr;
    return real ? real : item;
}
