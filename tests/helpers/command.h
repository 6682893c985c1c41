// Runs another program, which says whether it agrees with what was made here.

#pragma once

#include <array>
#include <cstdio>
#include <memory>
#include <string>

struct CommandResult {
    // The exit status of the shell: 0 is success.
    int status;
    // What the program wrote to both of its outputs.
    std::string output;
};

inline CommandResult runCommand(std::string const& command)
{
    std::FILE* const pipe = ::popen(("{ " + command + "; } 2>&1").c_str(), "r");
    std::string output;
    std::array<char, 4096> piece;
    while (std::size_t const count = std::fread(piece.data(), 1, piece.size(), pipe))
        output.append(piece.data(), count);
    return {::pclose(pipe), output};
}
