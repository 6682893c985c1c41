#pragma once

#include <string>

namespace DaxelMeta {

// 1: answers that make no sense, 2: network trouble, 4: requests, 5: their contents. Masks secrets in every line.
[[gnu::format(printf, 2, 3)]] void logLine(int level, char const* format, ...);

// Hides access tokens, recovery codes and what leads to the private key, also in text that doesn't parse. Comes before
// any cutting: it goes by what stands in front of a secret.
std::string maskSecrets(std::string const& text);

// A network that stays away would fill the log, so it falls silent after a few failures in a row.
void logNetworkProblem(std::string const& text);

// Failures in a row. Any answer of the service sets it back to 0.
extern int netErrorCounter;

} // namespace DaxelMeta
