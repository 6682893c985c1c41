// Walks over the entries of an archive, a folder or a selection, and the orders in which they may come.

#pragma once

#include <Brimcore/archive/items/archive_item.h>

// Values combine a key with modifiers. The locale's and the caseless order exist for the keys that are text.
enum ZU_ITEM_SORT : unsigned int {
    ZU_SORT_NONE = 0,
    ZU_SORT_NAME = 1,
    ZU_SORT_EXTENSION = 2,
    ZU_SORT_SIZE = 3,
    ZU_SORT_MODIFY_DATE = 4,
    ZU_SORT_COMPRESS_SIZE = 5,
    ZU_SORT_COMPRESS_RATIO = 6,
    ZU_SORT_COMPRESS_METHOD = 7,
    ZU_SORT_CHECK_SUM = 8,
    ZU_SORT_COMMENT = 9,
    ZU_SORT_POSITION = 10,
    ZU_SORT_FULL_NAME = 0x1001,
    ZU_SORT_LOCALE = 0x2000,
    ZU_SORT_IGNORE_CASE = 0x4000,
    ZU_SORT_REVERSE = 0x8000,
};

class BRIMCORE_API ZuIterator : public ZuObject {
public:
    virtual void reset() = 0;
    virtual bool hasNext() = 0;
    // Null at the end. The items belong to their tree: hold the archive for as long as you use the iterator.
    virtual ZuArchiveItem* next() = 0;

protected:
    ~ZuIterator() = default;
};

// The orders themselves, for lists that a caller sorts. Each compares whole keys, then names.
BRIMCORE_FUNCTION bool zuArchiveItemLessName(ZuArchiveItem* a, ZuArchiveItem* b);
BRIMCORE_FUNCTION bool zuArchiveItemLessNameICase(ZuArchiveItem* a, ZuArchiveItem* b);
BRIMCORE_FUNCTION bool zuArchiveItemLessNameLocale(ZuArchiveItem* a, ZuArchiveItem* b);
BRIMCORE_FUNCTION bool zuArchiveItemLessFullName(ZuArchiveItem* a, ZuArchiveItem* b);
BRIMCORE_FUNCTION bool zuArchiveItemLessFullNameICase(ZuArchiveItem* a, ZuArchiveItem* b);
BRIMCORE_FUNCTION bool zuArchiveItemLessFullNameLocale(ZuArchiveItem* a, ZuArchiveItem* b);
BRIMCORE_FUNCTION bool zuArchiveItemLessExtension(ZuArchiveItem* a, ZuArchiveItem* b);
BRIMCORE_FUNCTION bool zuArchiveItemLessExtensionICase(ZuArchiveItem* a, ZuArchiveItem* b);
BRIMCORE_FUNCTION bool zuArchiveItemLessExtensionLocale(ZuArchiveItem* a, ZuArchiveItem* b);
BRIMCORE_FUNCTION bool zuArchiveItemLessComment(ZuArchiveItem* a, ZuArchiveItem* b);
BRIMCORE_FUNCTION bool zuArchiveItemLessCommentICase(ZuArchiveItem* a, ZuArchiveItem* b);
BRIMCORE_FUNCTION bool zuArchiveItemLessCommentLocale(ZuArchiveItem* a, ZuArchiveItem* b);
BRIMCORE_FUNCTION bool zuArchiveItemLessFileSize(ZuArchiveItem* a, ZuArchiveItem* b);
BRIMCORE_FUNCTION bool zuArchiveItemLessCompressSize(ZuArchiveItem* a, ZuArchiveItem* b);
BRIMCORE_FUNCTION bool zuArchiveItemLessModifyDate(ZuArchiveItem* a, ZuArchiveItem* b);
BRIMCORE_FUNCTION bool zuArchiveItemLessCompressRatio(ZuArchiveItem* a, ZuArchiveItem* b);
BRIMCORE_FUNCTION bool zuArchiveItemLessCompressMethodID(ZuArchiveItem* a, ZuArchiveItem* b);
BRIMCORE_FUNCTION bool zuArchiveItemLessCheckSum(ZuArchiveItem* a, ZuArchiveItem* b);
BRIMCORE_FUNCTION bool zuArchiveItemLessPosition(ZuArchiveItem* a, ZuArchiveItem* b);
