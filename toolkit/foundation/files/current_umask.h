#pragma once

#include <sys/types.h>

// Only looks: setting the umask to learn it would open up the files that other threads create at that moment.
mode_t currentUmask();
