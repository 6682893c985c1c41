/*
 * Loads the library at run time and keeps a table of its functions for each path that was used.
 * One mutex guards the current path and the tables, so a new path counts from the next get on.
 */
#include "formats/rar/unrar_library.h"

#include <Brimcore/foundation/exception.h>

#include <dlfcn.h>

#include <map>
#include <mutex>
#include <string>

namespace {

struct Loaded {
    std::mutex mutex;
    std::string path = "libunrar.so.5";
    std::map<std::string, UnrarLibrary> libraries;
};

Loaded& loaded()
{
    static Loaded all;
    return all;
}

UnrarLibrary load(std::string const& path)
{
    void* const library = ::dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
    // A failed dlopen leaves library null. The first find then answers false, and a missing
    // library ends in the same exception as a missing function.
    auto const find = [&](auto& function, char const* name) {
        function = library ? reinterpret_cast<std::decay_t<decltype(function)>>(::dlsym(library, name)) : nullptr;
        return function != nullptr;
    };
    UnrarLibrary functions;
    if (find(functions.openArchive, "RAROpenArchiveEx") && find(functions.readHeader, "RARReadHeaderEx") &&
        find(functions.processFile, "RARProcessFile") && find(functions.setCallback, "RARSetCallback") &&
        find(functions.closeArchive, "RARCloseArchive"))
        return functions;
    throw ZuException(ZuStatus::emptyObject, ZuString(path.c_str(), -1, 0));
}

} // namespace

UnrarLibrary const& UnrarLibrary::get()
{
    Loaded& all = loaded();
    std::lock_guard const lock(all.mutex);
    auto const known = all.libraries.find(all.path);
    // Nodes of a map don't move, so references handed out earlier outlive later additions. A load
    // that throws adds nothing, and the next call tries again.
    return known != all.libraries.end() ? known->second : all.libraries.emplace(all.path, load(all.path)).first->second;
}

void UnrarLibrary::setPath(char const* path)
{
    std::lock_guard const lock(loaded().mutex);
    loaded().path = path;
}
