// Keys, signatures and ciphertexts travel as texts that begin with the tag of their format: "V2-…".

#pragma once

#include <string>

namespace DaxelMeta {

// What follows the tag and its "-". A later tag than the expected one asks for an upgrade of this client.
std::string checkPrefix(std::string const& text, std::string const& tag);

// Base64 for urns and paths: "," in place of "/".
std::string urnsafe(std::string const& text);

// Holds a password or a key, and wipes it when it goes.
struct MemPS {
    MemPS() = default;
    MemPS(MemPS const&) = delete;
    MemPS& operator=(MemPS const&) = delete;
    ~MemPS();

    void set(std::string const& text, bool base64);

    std::string storage;
};

} // namespace DaxelMeta
