#include "archive/editable/delay_archive.h"
#include "archive/factory/format_table.h"
#include "archive/links/archive_item_link.h"
#include "archive/links/named_item_link.h"
#include "archive/tree/archive_folder_item.h"
#include "archive/tree/sh_link.h"
#include "archive/writer/stored_name.h"

#include <Brimcore/archive/create_archive_file.h>

namespace {

// Without a state the item would be passed over by the save.
void undelete(ZuArchiveItemUpdate* item)
{
    if ((item->setFlags(0, ZuItemFlag::deleted) & ZuItemFlag::anyState) == 0)
        item->setFlags(ZuItemFlag::unchanged, 0);
}

// Whether a folder is there only for what it holds.
bool isImplied(ZuStat const& folder, ZuItemOptions& options)
{
    constexpr unsigned short nameAndAttributes = ZuStatField::name | ZuStatField::attributes;
    return folder.getUsageMask() == nameAndAttributes || !(options.getOptionFlags() & ZuItemOption::storeFolders);
}

} // namespace

void DelayArchive::setComment(wchar_t const* comment)
{
    requireEditable();
    comment_ = comment;
    delayFlags_ |= ZuDelayFlag::modified;
}

ZuArchiveFolder* DelayArchive::addFolder(ZuArchiveContext* context, ZuStat& stat, ZuArchiveFolder* folder,
                                         ZuItemOptions* options)
{
    if (stat.getName().empty())
        throw ZuException(ZuStatus::missingName);
    requireEditable();
    if (archiveFlags_ & ZuArchiveFlag::singleItem)
        return nullptr;
    if (!stat.isFolder())
        stat.setFolder(true);
    return interfaceOf<ZuArchiveFolderItem>(newItem(ownContext(context), stat, nullptr, folder, optionsOr(options),
                                                    ZuAddFlag::recurse | ZuAddFlag::reuseFolder));
}

ZuArchiveItem* DelayArchive::addLink(ZuArchiveContext* context, ZuStat& stat, ZuDataLink* link, ZuArchiveFolder* folder,
                                     ZuItemOptions* options, unsigned int flags)
{
    if (stat.getName().empty())
        throw ZuException(ZuStatus::missingName);
    if (!link)
        throw ZuException(ZuStatus::invalidArgument);
    requireEditable();
    ZuPtr<ZuDataLink> used = link;
    // Through its own name the archive would be opened a second time.
    if (auto* const named = interfaceOf<DataLinkMoniker>(link)) {
        ZuString archiveName;
        named->getArchiveName(archiveName);
        if (!archiveName_.empty() && archiveName == archiveName_) {
            ZuString const& name = named->getItemName();
            ZuArchiveItem* const item =
                name.empty() ? rootFolder_.getItem(0, ZuItemFlag::file) : rootFolder_.findItem(name, ZuItemFlag::any);
            if (ZuPtr<ZuDataLink> const local = item ? createLocalLink(item) : ZuPtr<ZuDataLink>())
                used = local;
        }
    }
    return newItem(ownContext(context), stat, used, folder, optionsOr(options), flags);
}

ZuPtr<ZuDataLink> DelayArchive::createLocalLink(ZuArchiveItem* item)
{
    if (!item)
        throw ZuException(ZuStatus::invalidArgument);
    // The file may not come along to where the link goes.
    if (ZuArchiveItem* const file = hardLinks_.fileOf(item))
        item = file;
    if (auto* const changed = interfaceOf<DelayArchiveItem>(item))
        return changed->getDataLink();
    return DataLinkArchive::create(source_, item);
}

ZuPtr<ZuDataLink> DelayArchive::createRemoteLink(ZuArchiveItem* item)
{
    if (!item)
        throw ZuException(ZuStatus::invalidArgument);
    auto* const changed = interfaceOf<DelayArchiveItem>(item);
    if (changed && changed->getLinkType() != ZuDataLink::archiveItem)
        return changed->getDataLink();
    if (archiveName_.empty())
        return {};
    ZuString name;
    item->getFullName(name, nullptr, true);
    return DataLinkMoniker::create(archiveName_, name);
}

void DelayArchive::numberName(ZuArchiveFolder* folder, ZuStat& stat, ZU_NAME_CONVERT mode)
{
    constexpr std::size_t room = 12;
    std::wstring base(stat.getName().view());
    if (base.ends_with(L'/'))
        base.pop_back();
    // Thousands of files may want the same name: each goes on where the last one ended.
    std::wstring& last = numberedNames_.try_emplace({folder, base}, base).first->second;
    if (!folder->findItem(last.c_str(), ZuItemFlag::any))
        last = base;
    do {
        last.resize(last.size() + room);
        zuFileNameIncrementName(last.data(), last.size(), mode);
        last.resize(std::wcslen(last.c_str()));
    } while (folder->findItem(last.c_str(), ZuItemFlag::any));
    stat.setName(last.c_str());
}

DelayArchive::Placement DelayArchive::placeItem(ArchiveContext* context, ZuStat& stat, ZuArchiveFolder* folder,
                                                ZuItemOptions& options, unsigned int flags)
{
    Placement placement{Placement::create, folder, folder->findItem(stat.getName(), ZuItemFlag::any)};
    ZuArchiveItem* const existing = placement.existing;
    ZU_PROCESS_MODE const mode = options.getProcessMode();
    bool const reuses = (flags & ZuAddFlag::reuseFolder) || mode != ZU_PROCESS_ALL;
    if (reuses && stat.isFolder() && existing && (existing->getFlags() & ZuItemFlag::folder)) {
        // A deleted folder, or one without an entry, would be saved without what is known of the new one.
        bool const lacksEntry = existing->getFlags() & (ZuItemFlag::deleted | ZuItemFlag::virtualFolder);
        bool const givesEntry = mode != ZU_PROCESS_FRESHEN && !isImplied(stat, options);
        placement.decision = lacksEntry && givesEntry ? Placement::replace : Placement::reuse;
        return placement;
    }
    if (!existing || isGone(existing)) {
        placement.decision = mode == ZU_PROCESS_FRESHEN ? Placement::keep
                             : existing                 ? Placement::replace
                                                        : Placement::create;
        return placement;
    }
    if (mode != ZU_PROCESS_ALL) {
        placement.decision =
            existing->getDate(ZU_DATE_MODIFY) >= stat.getModifyDate() ? Placement::keep : Placement::replace;
        return placement;
    }
    switch (options.getOverwrite()) {
    case ZU_OVERWRITE_ALWAYS:
    case ZU_OVERWRITE_ALWAYS_3:
        placement.decision = Placement::replace;
        return placement;
    case ZU_OVERWRITE_ASK_6:
        numberName(folder, stat, options.getNameConvert());
        return placement;
    case ZU_OVERWRITE_ASK:
        if (ZuPtr<ZuItemFilterListener> const listener = context ? context->getFilterListener() : nullptr)
            return askListener(*listener, stat, placement, options);
        break;
    default:
        break;
    }
    placement.decision = Placement::keep;
    return placement;
}

DelayArchive::Placement DelayArchive::askListener(ZuItemFilterListener& listener, ZuStat& stat, Placement placement,
                                                  ZuItemOptions& options)
{
    while (placement.existing) {
        ZuStat existingStat;
        placement.existing->getStat(existingStat, 0, nullptr);
        ZuString fullName;
        placement.existing->getFullName(fullName, nullptr, true);
        ZuString newName;
        switch (listener.resolveConflict(this, fullName, existingStat, stat, ZuItemFilterListener::adding, newName)) {
        case ZuItemFilterListener::accept:
            while (newName.endsWith(L'/'))
                newName.truncate(newName.length() - 1);
            if (newName.empty()) {
                placement.decision = Placement::replace;
                return placement;
            }
            stat.setName(newName);
            placement.folder = &rootFolder_;
            placement.existing = rootFolder_.findItem(newName, ZuItemFlag::any);
            break;
        case ZuItemFilterListener::cancel:
            throw ZuException(ZuStatus::cancelled);
        case ZuItemFilterListener::numberedName:
            numberName(placement.folder, stat, options.getNameConvert());
            placement.existing = nullptr;
            break;
        default:
            placement.decision = Placement::keep;
            return placement;
        }
    }
    placement.decision = Placement::create;
    return placement;
}

ZuArchiveItem* DelayArchive::newItem(ArchiveContext* context, ZuStat& stat, ZuDataLink* link, ZuArchiveFolder* folder,
                                     ZuItemOptions& options, unsigned int flags)
{
    unsigned short const optionFlags = options.getOptionFlags();
    if (optionFlags & ZuItemOption::lowerCase)
        stat.getName().toLower();
    else if (optionFlags & ZuItemOption::upperCase)
        stat.getName().toUpper();

    ZuArchiveFolder* target = interfaceOf<ArchiveFolder>(folder);
    if (!target)
        target = &rootFolder_;
    stat.setAttributes(storedAttributes(stat, &options));

    Placement const placement = placeItem(context, stat, target, options, flags);
    if (placement.decision == Placement::keep)
        return nullptr;
    if (placement.decision == Placement::reuse)
        return placement.existing;
    if (placement.decision == Placement::create)
        return createItem(stat, link, placement.folder, options);
    // What is replaced keeps its name.
    ZuStat unnamed = stat;
    unnamed.setUsageMask(0, ZuStatField::name);
    return modifyItem(context, placement.existing, &unnamed, placement.folder, link, &options);
}

void DelayArchive::encryptAsDirectory(DelayArchiveItem& item) const
{
    unsigned int keyBits = 0, flags = 0;
    if (ZU_ENCRYPT_METHOD const method = getDirectoryEncryption(&keyBits, &flags); method != ZU_ENCRYPT_NONE)
        item.setEncryptMethod(method, keyBits, flags);
}

ZuArchiveItem* DelayArchive::createItem(ZuStat const& stat, ZuDataLink* link, ZuArchiveFolder* folder,
                                        ZuItemOptions& options)
{
    ZuPtr<DelayArchiveItem> const item = DelayArchiveItem::create(stat);
    item->setDataLink(link);
    item->setOptions(&options);
    encryptAsDirectory(*item);
    if (!stat.isFolder())
        item->setFlags(ZuItemFlag::file, 0);
    else if (isImplied(stat, options))
        item->setFlags(ZuItemFlag::folder | ZuItemFlag::virtualFolder | ZuItemFlag::unchanged, ZuItemFlag::added);
    else
        item->setFlags(ZuItemFlag::folder, 0);
    return interfaceOf<ArchiveFolder>(folder)->addItem(item, ZuAddItem::asIs);
}

// A file becomes a folder, or a folder with all that is in it a file.
ZuArchiveItem* DelayArchive::changeKind(ZuArchiveItem* item, ZuStat& stat)
{
    auto* const parent = interfaceOf<ArchiveFolder>(item->getParentFolder());
    if (!parent)
        throw ZuException(ZuStatus::invalidArgument);
    ZuString const name = item->getName();
    if (stat.isFolder()) {
        ZuPtr<ArchiveFolderItem> const entry = ArchiveFolderItem::create(name, -1);
        parent->removeItem(item);
        return parent->insertFolder(entry, 0);
    }
    ZuPtr<DelayArchiveItem> const file = DelayArchiveItem::create(stat);
    file->setName(name);
    // Old data are given up for it: a save that can't read the file must not go on without both.
    file->setFlags(ZuItemFlag::file | (isInOldArchive(item) ? +ZuItemFlag::modified : 0), 0);
    parent->removeFolder(interfaceOf<ZuArchiveFolderItem>(item));
    // A deleted file may still have the name.
    return parent->insertItem(file, ZuAddItem::replace);
}

// Makes of the item what the record says of its kind and name. Null when it can't have that name.
ZuArchiveItem* DelayArchive::changeIdentity(ZuArchiveItem* item, ZuStat& stat, ZuArchiveFolder* folder)
{
    unsigned int const otherKind = stat.isFolder() ? ZuItemFlag::file : ZuItemFlag::folder;
    if (stat.knows(ZuStatField::attributes) && (item->getFlags() & otherKind)) {
        item = changeKind(item, stat);
    } else if (stat.knows(ZuStatField::name)) {
        if (stat.getName().empty())
            throw ZuException(ZuStatus::missingName);
        ZuItemCollection* const start = folder ? folder : &rootFolder_;
        if (start->findItem(stat.getName(), ZuItemFlag::any) != item)
            item = renameItem(nullptr, item, folder, stat.getName());
    }
    // With metadata of its own a folder becomes an entry.
    bool const isVirtual = item && (item->getFlags() & ZuItemFlag::virtualFolder);
    if (auto* const entry = isVirtual ? interfaceOf<ArchiveFolderItem>(item) : nullptr) {
        // Nothing is stored of an entry without a date.
        ZuStat described(nullptr, ZuStatField::modifyDate);
        described.copy(stat);
        described.setName(entry->getName());
        ZuPtr<DelayArchiveItem> const real = DelayArchiveItem::create(described);
        real->setFlags(ZuItemFlag::folder, 0);
        entry->convertToReal(real);
    }
    return item;
}

ZuArchiveItem* DelayArchive::modifyItem(ZuArchiveContext*, ZuArchiveItem* item, ZuStat* stat, ZuArchiveFolder* folder,
                                        ZuDataLink* link, ZuItemOptions* options)
{
    constexpr unsigned short changesData =
        ZuItemOption::encryptCopies | ZuItemOption::compressCopies | ZuItemOption::signCopies;
    // These fields describe the old data, and are wrong for others.
    constexpr unsigned short dataFields =
        ZuStatField::size | ZuStatField::device | ZuStatField::linkCount | ZuStatField::linkName;

    if (!item)
        throw ZuException(ZuStatus::invalidArgument);
    requireEditable();
    ZuStat changes(nullptr, 0);
    if (stat) {
        item = changeIdentity(item, *stat, folder);
        changes = *stat;
        changes.setUsageMask(0, ZuStatField::name | (link ? 0 : dataFields));
    }
    if (!item)
        return nullptr;

    // A hard link has no data of its own to change.
    bool const convert = link ||
                         (options && (options->getOptionFlags() & changesData) && linkKindOf(item) != ZU_LINK_HARD) ||
                         (!formatOf(archiveType_).copiesChangedMetadata && changes.getUsageMask() != 0);
    DelayArchiveItem* const changed = convert ? convertItem(item) : interfaceOf<DelayArchiveItem>(item);
    if (convert && !changed)
        return nullptr;
    if (link) {
        hardLinks_.releaseEntry(changed);
        // A file that was to go once it is in the archive isn't the one that comes now.
        if (changed->getLinkType() == ZuDataLink::file && changed->getDataLink() != link)
            changed->setFlags(0, ZuItemFlag::clearSourceAttribute | ZuItemFlag::removeSource);
        changed->setDataLink(link);
        changed->getRecord().setUsageMask(0, dataFields);
    }
    if (auto* const update = changed ? changed : interfaceOf<ZuArchiveItemUpdate>(item)) {
        undelete(update);
        update->setStat(changes, 0);
    }
    // The options of stored data are what they were stored with.
    if (changed && options)
        changed->setOptions(options);
    if (convert)
        encryptAsDirectory(*changed);
    return changed && !interfaceOf<ArchiveFolderItem>(item) ? changed : item;
}

DelayArchiveItem* DelayArchive::convertItem(ZuArchiveItem* item)
{
    if (!item)
        throw ZuException(ZuStatus::invalidArgument);
    if (auto* const converted = interfaceOf<DelayArchiveItem>(item))
        return converted;
    auto* const parent = interfaceOf<ArchiveFolder>(item->getParentFolder());
    if (!parent)
        return nullptr;
    // A hard link becomes a file of its own, with the data and metadata that it shared.
    ZuArchiveItem* const file = hardLinks_.fileOf(item);
    unsigned int const flags = item->getFlags() & ~(file ? +ZuItemFlag::link : 0);
    ZuStat stat;
    (file ? file : item)->getStat(stat, 0, nullptr);
    stat.setName(item->getName());
    ZuPtr<DelayArchiveItem> const converted = DelayArchiveItem::create(stat);
    if (auto* const entry = interfaceOf<ArchiveFolderItem>(item)) {
        if (ZuArchiveItemUpdate* const real = entry->getRealItem())
            converted->setDataLink(DataLinkArchive::create(source_, real));
        entry->setRealItem(converted);
    } else {
        converted->setOriginalDataLink(createLocalLink(item));
        hardLinks_.moveEntry(item, converted);
        parent->removeItem(item);
        if (!parent->insertItem(converted, 0))
            throw ZuException(ZuStatus::invalidTarget);
    }
    constexpr unsigned int over = ZuItemFlag::deleted | ZuItemFlag::unchanged | ZuItemFlag::virtualFolder;
    converted->setFlags((flags & ~over) | ZuItemFlag::modified, 0);
    return converted;
}

bool DelayArchive::isGone(ZuArchiveItem* item)
{
    if (!(item->getFlags() & ZuItemFlag::deleted))
        return false;
    auto* const contents = interfaceOf<ZuArchiveFolderItem>(item) ? interfaceOf<ZuArchiveFolder>(item) : nullptr;
    return !contents || !contents->itemIterator(ZuItemFlag::any, true, ZU_SORT_NONE, ZuItemFlag::deleted)->hasNext();
}

bool DelayArchive::isInOldArchive(ZuArchiveItem* item)
{
    constexpr unsigned int old = ZuItemFlag::unchanged | ZuItemFlag::modified;
    constexpr unsigned int others = ZuItemFlag::deleted | ZuItemFlag::virtualFolder;
    unsigned int const flags = item->getFlags();
    if ((flags & old) && !(flags & others))
        return true;
    auto* const contents = interfaceOf<ZuArchiveFolderItem>(item) ? interfaceOf<ZuArchiveFolder>(item) : nullptr;
    return contents && contents->itemIterator(ZuItemFlag::any | old, true, ZU_SORT_NONE, others)->hasNext();
}

unsigned int DelayArchive::modifyItemFlags(ZuArchiveContext* context, ZuArchiveItem* item, unsigned int set,
                                           unsigned int clear, bool recurse)
{
    constexpr unsigned int callersOwn = 0xF0000000;
    constexpr unsigned int changeable = ZuItemFlag::deleted | ZuItemFlag::text | ZuItemFlag::renamed |
                                        ZuItemFlag::clearSourceAttribute | ZuItemFlag::removeSource | callersOwn;

    if (!item)
        throw ZuException(ZuStatus::invalidArgument);
    requireEditable();
    set &= changeable;
    clear &= changeable;
    unsigned int const mask = clear | ((set & ZuItemFlag::deleted) ? ZuItemFlag::unchanged : 0);
    unsigned int count = 0;
    auto const change = [&](auto* target) {
        if ((target->setFlags(set, mask) & ZuItemFlag::anyState) == 0)
            target->setFlags(ZuItemFlag::unchanged, 0);
        ++count;
    };
    if (auto* const update = interfaceOf<ZuArchiveItemUpdate>(item))
        change(update);
    else if (auto* const entry = interfaceOf<ArchiveFolderItem>(item))
        change(entry);
    if (recurse && interfaceOf<ZuArchiveFolderItem>(item)) {
        ZuPtr<ZuIterator> const items =
            interfaceOf<ZuArchiveFolder>(item)->itemIterator(ZuItemFlag::any, false, ZU_SORT_NONE, 0);
        while (ZuArchiveItem* const child = items->next())
            count += modifyItemFlags(context, child, set, clear, true);
    }
    return count;
}

namespace {

// Whether the folder lies in the entry, or is its own.
bool isInside(ArchiveFolder* folder, ArchiveFolderItem* entry)
{
    while (folder && folder != &entry->getFolder())
        folder = folder->getFolderAbove();
    return folder != nullptr;
}

// Whether the way to the path's last component passes through the entry, also by a link to what is in it.
bool leadsThrough(ArchiveFolder& start, wchar_t const* path, ArchiveFolderItem* entry)
{
    ZuString way;
    for (unsigned int count = zuFileNameGetPathComponentCount(path); count > 1; --count) {
        zuFileNameGetPathComponents(way, path, count - 1);
        if (isInside(interfaceOf<ArchiveFolder>(start.findItem(way, ZuItemFlag::folder)), entry))
            return true;
    }
    return false;
}

} // namespace

ZuArchiveItem* DelayArchive::renameItem(ZuArchiveContext*, ZuArchiveItem* item, ZuArchiveFolder* folder,
                                        wchar_t const* newName)
{
    if (!item)
        throw ZuException(ZuStatus::invalidArgument);
    if (!newName)
        throw ZuException(ZuStatus::missingName);
    auto* const parent = interfaceOf<ArchiveFolder>(item->getParentFolder());
    if (!parent)
        throw ZuException(ZuStatus::invalidArgument);
    auto* const given = interfaceOf<ArchiveFolder>(folder);
    ArchiveFolder& start = given ? *given : rootFolder_;
    auto* const entry = interfaceOf<ArchiveFolderItem>(item);
    if (entry && (isInside(&start, entry) || leadsThrough(start, newName, entry)))
        throw ZuException(ZuStatus::invalidTarget);

    ZuString name;
    ArchiveFolder* const target = start.parsePath(name, newName, true, nullptr, false);
    if (!target)
        return nullptr;
    if (name.empty() || name == L"." || name == L"..")
        throw ZuException(ZuStatus::missingName);
    ZuArchiveItem* const there = target->findItemType(name, ZuItemFlag::any | ZuItemFlag::noLinks);
    if (there && there != item)
        throw ZuException(ZuStatus::invalidTarget);

    if (entry) {
        ZuPtr<ArchiveFolderItem> const held = entry;
        parent->removeFolder(entry);
        entry->setName(name);
        entry->setFlags(ZuItemFlag::renamed, 0);
        return target->insertFolder(entry, 0);
    }
    ZuPtr<ZuArchiveItemUpdate> const held = interfaceOf<ZuArchiveItemUpdate>(item);
    if (!held)
        return nullptr;
    parent->removeItem(item);
    held->setName(name);
    held->setFlags(ZuItemFlag::renamed, 0);
    return target->insertItem(held, 0);
}
