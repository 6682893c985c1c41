/*
 * Puts items in order in one of two ways. Full names, and names by locale, become one text key per
 * item and are sorted by value; the other orders take a comparison function from a table. Those
 * functions share a few helpers that work with a text rule or a key getter, and where the main
 * criterion is equal, the name decides. Extensions and comments break such a tie by their own
 * rule, numbers by locale.
 */
#include "archive/tree/item_iterator.h"
#include "foundation/text/letter_case.h"

#include <algorithm>
#include <string>

namespace {

// How two texts compare; each order of names has its own rule.
using TextRule = int (*)(wchar_t const*, wchar_t const*);

int byValue(wchar_t const* a, wchar_t const* b)
{
    return ZuString::compare(a, b);
}

int ignoringCase(wchar_t const* a, wchar_t const* b)
{
    return ZuString::compareIgnoreCase(a, b);
}

int byLocale(wchar_t const* a, wchar_t const* b)
{
    return ZuString::compareCollate(a, b);
}

bool lessName(ZuArchiveItem* a, ZuArchiveItem* b, TextRule rule)
{
    // Equal names are less in neither direction, so the sort may leave them in any order.
    return rule(a->getName(), b->getName()) < 0;
}

// A name without extension comes before all that have one.
bool lessExtension(ZuArchiveItem* a, ZuArchiveItem* b, TextRule rule)
{
    auto const extension = [](ZuArchiveItem* item) -> wchar_t const* {
        wchar_t const* const name = item->getName();
        // Only the last dot counts: "a.tar.gz" has the extension "gz", and "a." an empty text
        // rather than null.
        wchar_t const* const dot = name ? std::wcsrchr(name, L'.') : nullptr;
        return dot ? dot + 1 : nullptr;
    };
    int const order = rule(extension(a), extension(b));
    return order != 0 ? order < 0 : lessName(a, b, rule);
}

bool lessComment(ZuArchiveItem* a, ZuArchiveItem* b, TextRule rule)
{
    int const order = rule(a->getComment(), b->getComment());
    return order != 0 ? order < 0 : lessName(a, b, rule);
}

bool lessFullName(ZuArchiveItem* a, ZuArchiveItem* b, TextRule rule)
{
    ZuString first;
    ZuString second;
    // A null folder asks for the path from the top. Both paths are built anew at each call, which
    // is why sortItems takes sortByKey for these orders.
    a->getFullName(first, nullptr, true);
    b->getFullName(second, nullptr, true);
    return rule(first, second) < 0;
}

template <class Key>
bool lessBy(ZuArchiveItem* a, ZuArchiveItem* b, Key const& key)
{
    auto const first = key(a);
    auto const second = key(b);
    // Two files of 100 bytes each go by name; a key needs only != and <.
    return first != second ? first < second : lessName(a, b, byLocale);
}

using Less = bool (*)(ZuArchiveItem*, ZuArchiveItem*);

// An entry fits only with exactly its modifier. Full names and names by locale are missing because
// sortItems serves them earlier; a size with a text modifier is not listed and sorts nothing.
constexpr struct {
    unsigned int order;
    Less less;
} orders[] = {
    {ZU_SORT_NAME, zuArchiveItemLessName},
    {ZU_SORT_NAME | ZU_SORT_IGNORE_CASE, zuArchiveItemLessNameICase},
    {ZU_SORT_EXTENSION, zuArchiveItemLessExtension},
    {ZU_SORT_EXTENSION | ZU_SORT_LOCALE, zuArchiveItemLessExtensionLocale},
    {ZU_SORT_EXTENSION | ZU_SORT_IGNORE_CASE, zuArchiveItemLessExtensionICase},
    {ZU_SORT_SIZE, zuArchiveItemLessFileSize},
    {ZU_SORT_MODIFY_DATE, zuArchiveItemLessModifyDate},
    {ZU_SORT_COMPRESS_SIZE, zuArchiveItemLessCompressSize},
    {ZU_SORT_COMPRESS_RATIO, zuArchiveItemLessCompressRatio},
    {ZU_SORT_COMPRESS_METHOD, zuArchiveItemLessCompressMethodID},
    {ZU_SORT_CHECK_SUM, zuArchiveItemLessCheckSum},
    {ZU_SORT_COMMENT, zuArchiveItemLessComment},
    {ZU_SORT_COMMENT | ZU_SORT_LOCALE, zuArchiveItemLessCommentLocale},
    {ZU_SORT_COMMENT | ZU_SORT_IGNORE_CASE, zuArchiveItemLessCommentICase},
    {ZU_SORT_POSITION, zuArchiveItemLessPosition},
};

// A text that compares by value as the original does by the rule.
std::wstring sortKey(wchar_t const* text, unsigned int modifier)
{
    // A null text gets the same key as an empty one and so comes first.
    std::wstring key = text ? text : L"";
    // By value "B" (0x42) stands before "a" (0x61); as "b" (0x62) it comes after.
    if (modifier == ZU_SORT_IGNORE_CASE)
        std::ranges::transform(key, key.begin(), lowerCase);
    if (modifier != ZU_SORT_LOCALE)
        return key;
    // Without a buffer wcsxfrm only tells the length, not counting the closing zero. The second
    // call is given size() + 1, because the string has room for that zero behind its last
    // character.
    std::wstring collated(std::wcsxfrm(nullptr, key.c_str(), 0), 0);
    std::wcsxfrm(collated.data(), key.c_str(), collated.size() + 1);
    return collated;
}

// Paths are put together and collated once an item, not at every comparison.
void sortByKey(std::vector<ZuArchiveItem*>& items, bool fullName, unsigned int modifier)
{
    std::vector<std::pair<std::wstring, ZuArchiveItem*>> keyed;
    keyed.reserve(items.size());
    ZuString path;
    for (ZuArchiveItem* const item : items) {
        // The reset clears path, so one string serves all items.
        if (fullName)
            item->getFullName(path, nullptr, true);
        keyed.emplace_back(sortKey(fullName ? path.str() : item->getName(), modifier), item);
    }
    // Only the keys are compared; the order of items with equal keys is left open.
    std::ranges::sort(keyed, {}, &std::pair<std::wstring, ZuArchiveItem*>::first);
    // One key was made per item, so this overwrites exactly the whole list.
    std::ranges::transform(keyed, items.begin(), &std::pair<std::wstring, ZuArchiveItem*>::second);
}

} // namespace

void sortItems(std::vector<ZuArchiveItem*>& items, unsigned int order)
{
    // Each modifier is tried alone; both together fit nothing here or below.
    for (unsigned int const modifier : {0U, unsigned{ZU_SORT_LOCALE}, unsigned{ZU_SORT_IGNORE_CASE}}) {
        if (order == (ZU_SORT_FULL_NAME | modifier))
            return sortByKey(items, true, modifier);
    }
    if (order == (ZU_SORT_NAME | ZU_SORT_LOCALE))
        return sortByKey(items, false, ZU_SORT_LOCALE);
    auto const known = std::ranges::find(orders, order, &std::remove_cvref_t<decltype(orders[0])>::order);
    if (known != std::end(orders))
        std::ranges::sort(items, known->less);
}

bool zuArchiveItemLessName(ZuArchiveItem* a, ZuArchiveItem* b)
{
    return lessName(a, b, byValue);
}

bool zuArchiveItemLessNameICase(ZuArchiveItem* a, ZuArchiveItem* b)
{
    return lessName(a, b, ignoringCase);
}

bool zuArchiveItemLessNameLocale(ZuArchiveItem* a, ZuArchiveItem* b)
{
    return lessName(a, b, byLocale);
}

bool zuArchiveItemLessFullName(ZuArchiveItem* a, ZuArchiveItem* b)
{
    return lessFullName(a, b, byValue);
}

bool zuArchiveItemLessFullNameICase(ZuArchiveItem* a, ZuArchiveItem* b)
{
    return lessFullName(a, b, ignoringCase);
}

bool zuArchiveItemLessFullNameLocale(ZuArchiveItem* a, ZuArchiveItem* b)
{
    return lessFullName(a, b, byLocale);
}

bool zuArchiveItemLessExtension(ZuArchiveItem* a, ZuArchiveItem* b)
{
    return lessExtension(a, b, byValue);
}

bool zuArchiveItemLessExtensionICase(ZuArchiveItem* a, ZuArchiveItem* b)
{
    return lessExtension(a, b, ignoringCase);
}

bool zuArchiveItemLessExtensionLocale(ZuArchiveItem* a, ZuArchiveItem* b)
{
    return lessExtension(a, b, byLocale);
}

bool zuArchiveItemLessComment(ZuArchiveItem* a, ZuArchiveItem* b)
{
    return lessComment(a, b, byValue);
}

bool zuArchiveItemLessCommentICase(ZuArchiveItem* a, ZuArchiveItem* b)
{
    return lessComment(a, b, ignoringCase);
}

bool zuArchiveItemLessCommentLocale(ZuArchiveItem* a, ZuArchiveItem* b)
{
    return lessComment(a, b, byLocale);
}

bool zuArchiveItemLessFileSize(ZuArchiveItem* a, ZuArchiveItem* b)
{
    return lessBy(a, b, [](ZuArchiveItem* item) { return item->getSize(); });
}

bool zuArchiveItemLessCompressSize(ZuArchiveItem* a, ZuArchiveItem* b)
{
    return lessBy(a, b, [](ZuArchiveItem* item) { return item->getCompressSize(); });
}

bool zuArchiveItemLessModifyDate(ZuArchiveItem* a, ZuArchiveItem* b)
{
    return lessBy(a, b, [](ZuArchiveItem* item) {
        return static_cast<unsigned long long>(item->getDate(ZU_DATE_MODIFY).getStdTime64());
    });
}

bool zuArchiveItemLessCompressRatio(ZuArchiveItem* a, ZuArchiveItem* b)
{
    // A ratio of 75 becomes 750000, so differences below 0.0001 can vanish and leave the choice to
    // the name. The lower limit is reached at a ratio of -200000, about 2000 times the size;
    // converting a float outside the range of int is undefined.
    return lessBy(a, b, [](ZuArchiveItem* item) {
        // Data that grew a thousandfold must not leave the range of the whole numbers.
        return static_cast<int>(std::clamp(item->getCompressRatio() * 10000.0F, -2.0e9F, 2.0e9F));
    });
}

bool zuArchiveItemLessCompressMethodID(ZuArchiveItem* a, ZuArchiveItem* b)
{
    return lessBy(a, b, [](ZuArchiveItem* item) { return item->getCompressMethodID(); });
}

bool zuArchiveItemLessCheckSum(ZuArchiveItem* a, ZuArchiveItem* b)
{
    return lessBy(a, b, [](ZuArchiveItem* item) { return item->getCheckSum(); });
}

bool zuArchiveItemLessPosition(ZuArchiveItem* a, ZuArchiveItem* b)
{
    // Pairs compare the segment first: segment 1 at offset 900 comes before segment 2 at offset
    // 10.
    return lessBy(a, b,
                  [](ZuArchiveItem* item) { return std::pair(item->getStreamSegment(0), item->getStreamOffset(0)); });
}
