#include "platform/dynamic_library.h"

#include <dlfcn.h>
#include <link.h>

#include "platform/files.h"
#include "platform/machine.h"
#include "platform/no_throw.h"

namespace mmd::platform {

namespace {

/// Returns the symbols of a library that the machine's description contains, or null if `handle` is that of a
/// loaded one.
const std::map<std::string, void*>* BuiltIn(const MachineInForce& machine, const void* handle) {
    for (const auto& [name, symbols] : machine->libraries) {
        if (&symbols == handle) return &symbols;
    }
    return nullptr;
}

/// Whether `handle` is that of a loaded library: closing any other number would crash.
bool IsLoaded(const void* handle) {
    struct Search {
        const void* handle;
        bool found;
    } search{handle, false};
    // Called with the loader's lock, so its list can't change.
    dl_iterate_phdr(
        [](dl_phdr_info*, size_t, void* data) {
            auto& wanted = *static_cast<Search*>(data);
            for (const link_map* map = _r_debug.r_map; map; map = map->l_next) {
                if (map == wanted.handle) wanted.found = true;
            }
            return 1;
        },
        &search);
    return search.found;
}

}  // namespace

/// Tests can provide libraries in the machine's description (machine.h). These come first.
std::optional<DynamicLibrary> DynamicLibrary::Open(const std::string& name, const std::string& directory) {
    return OrNothing([&]() -> std::optional<DynamicLibrary> {
        {
            const MachineInForce machine;
            const auto found = machine->libraries.find(name);
            if (found != machine->libraries.end()) {
                return DynamicLibrary(const_cast<void*>(static_cast<const void*>(&found->second)));
            }
        }
        const std::string path = (directory.empty() ? PathOf(Place::System) : directory) + name;
        void* handle = dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
        if (!handle) return {};
        return DynamicLibrary(handle);
    });
}

DynamicLibrary::~DynamicLibrary() {
    if (handle_) Free(Release());
}

void* DynamicLibrary::Find(const char* symbol) const {
    return OrNothing([&]() -> void* {
        const MachineInForce machine;
        if (const auto* symbols = BuiltIn(machine, handle_)) {
            const auto found = symbols->find(symbol);
            return found == symbols->end() ? nullptr : found->second;
        }
        return dlsym(handle_, symbol);
    });
}

uint64_t DynamicLibrary::Release() { return reinterpret_cast<uintptr_t>(std::exchange(handle_, nullptr)); }

/// Built-in libraries aren't unloaded.
bool DynamicLibrary::Free(uint64_t handle) {
    void* const library = reinterpret_cast<void*>(static_cast<uintptr_t>(handle));
    if (OrNothing([&] { return BuiltIn(MachineInForce(), library) != nullptr; })) return true;
    return IsLoaded(library) && dlclose(library) == 0;
}

}  // namespace mmd::platform
