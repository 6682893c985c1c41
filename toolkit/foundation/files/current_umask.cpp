#include "foundation/files/current_umask.h"

#include <cstdio>
#include <memory>

mode_t currentUmask()
{
    // What nearly every system sets, should there be no /proc.
    unsigned int mask = 022;
    std::unique_ptr<std::FILE, int (*)(std::FILE*)> const status(std::fopen("/proc/self/status", "re"), std::fclose);
    char line[256];
    while (status && std::fgets(line, sizeof line, status.get())) {
        if (std::sscanf(line, "Umask: %o", &mask) == 1)
            break;
    }
    return mask;
}
