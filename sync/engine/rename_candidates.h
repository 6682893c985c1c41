// Deletions in the order in which renames are carried over: a folder before everything below it.

#pragma once

#include <map>
#include <string>
#include <utility>
#include <vector>

namespace Daxel {

struct HashNamePair {
    std::wstring hash;
    std::wstring name; // full path
};

using HashToPath = std::map<std::wstring, std::wstring>;
using HashToPathRange = std::pair<HashToPath::iterator, HashToPath::iterator>;

bool HashNamePairComparator(HashNamePair const& a, HashNamePair const& b);

// Adds the range to the pairs and sorts them all by path.
void convertMapToSortedVector(HashToPathRange range, std::vector<HashNamePair>& pairs);

} // namespace Daxel
