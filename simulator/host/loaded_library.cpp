/*
 * Loads a shared object and resolves its initializer, through which `TakeEntries` trades the
 * host's callbacks for the library's entries, so test the object for success before that call.
 */
#include "simulator/host/loaded_library.h"

#include <dlfcn.h>

namespace sim {

LoadedLibrary::LoadedLibrary(const std::string& path) : handle_(dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL)) {
    if (handle_) initialize_ = reinterpret_cast<decltype(initialize_)>(dlsym(handle_, "mmdllInitUMDFuncs"));
    if (!initialize_) error_ = dlerror();
}

LoadedLibrary::~LoadedLibrary() {
    if (handle_) dlclose(handle_);
}

mmd::MmdllEntryTable LoadedLibrary::TakeEntries(mmd::MmdllHostRecord& callbacks) const {
    mmd::MmdllEntryTable entries;
    entries.size = sizeof(entries);
    initialize_(&callbacks, &entries);
    return entries;
}

void* LoadedLibrary::FindSymbol(const char* name) const { return dlsym(handle_, name); }

bool LoadedLibrary::IsLoaded(const std::string& path) {
    // `RTLD_NOLOAD` loads nothing, but a hit adds a reference, which has to be given back or this
    // check would keep the library loaded.
    void* handle = dlopen(path.c_str(), RTLD_NOW | RTLD_NOLOAD);
    if (handle) dlclose(handle);
    return handle != nullptr;
}

}  // namespace sim
