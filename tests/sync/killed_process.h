// Plays a process that is killed right before a system call that would change something on the disk. Nothing that its
// code still tries on the way out has any effect.

#pragma once

#include <cerrno>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>

namespace Daxel::KilledProcess {

// At which of these calls the end comes, counted from 1; 0 for a new process that lives on.
void dieAt(int call);
bool isDead();

// Only that one call fails, as on a full or worn-out disk; 0 for none.
void failAt(int call, int error = EIO);

// What all disks say of their free room, if not the truth.
extern std::optional<std::uint64_t> freeBlocks;

// A file that can't be deleted, as in a folder that is read-only; empty for none.
extern std::string undeletable;

// Called whenever the engine has all of a disk saved.
extern std::function<void()> whenDiskIsSaved;

// Called whenever something was written to a file. What it does itself is a bystander's.
extern std::function<void()> afterWrite;

// While one of these exists, the calls are those of somebody else.
class Bystander {
public:
    Bystander();
    ~Bystander();
    Bystander(Bystander const&) = delete;
    Bystander& operator=(Bystander const&) = delete;
};

} // namespace Daxel::KilledProcess
