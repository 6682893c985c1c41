/*
 * Finds algorithms in g_algs and decides whether they may be used. Outside FIPS mode every listed
 * one is valid, inside it just those flagged as approved. The mode holds for the whole process,
 * and nothing here turns it off again.
 */
#include "crypto/provider/algorithm_table.h"

#include <algorithm>
#include <atomic>

namespace {

std::atomic<bool> fipsMode = false;

ZuAlg const* findRow(unsigned int id)
{
    // Several lengths may share an id: 0x6801 finds the 128-bit RC4. Their flags are the same, so
    // validity doesn't depend on the row.
    auto const found = std::ranges::find(g_algs, id, &ZuAlg::id);
    return found == std::end(g_algs) ? nullptr : found;
}

bool isValid(unsigned int flags, bool fips)
{
    return !fips || (flags & AlgorithmFlag::approved);
}

} // namespace

bool zuIsFIPS()
{
    return fipsMode;
}

void zuSetFIPS()
{
    fipsMode = true;
}

wchar_t const* zuGetCryptoAlgName(unsigned int id, unsigned int bits)
{
    // For a single-length row the bits don't matter: 0x6610 with 0 bits is still AES (256-bit).
    // RC4 with 40 bits has a name, with 56 it has none.
    auto const found = std::ranges::find_if(g_algs, [&](ZuAlg const& row) { return row.fits(id, bits); });
    return found == std::end(g_algs) ? nullptr : found->name;
}

bool zuIsAlgorithmValid(ZuAlg const& row)
{
    return isValid(row.flags, zuIsFIPS());
}

bool zuIsAlgorithmValid(ZuAlg const& row, bool fips)
{
    return isValid(row.flags, fips);
}

bool zuIsAlgorithmValid(ZuCryptoAlg* algorithm)
{
    return zuIsAlgorithmValid(algorithm, zuIsFIPS());
}

bool zuIsAlgorithmValid(ZuCryptoAlg* algorithm, bool fips)
{
    return algorithm && isValid(algorithm->flags(), fips);
}

bool zuIsAlgorithmValid(unsigned int id, bool fips)
{
    ZuAlg const* const row = findRow(id);
    return row && isValid(row->flags, fips);
}

bool zuIsAlgorithmValid(unsigned int id, ZuAlg const** row)
{
    ZuAlg const* const found = findRow(id);
    if (row)
        *row = found;
    return found && zuIsAlgorithmValid(*found);
}

bool zuIsAlgData(ZuCryptoAlg* algorithm, bool, int)
{
    return algorithm && algorithm->data();
}
