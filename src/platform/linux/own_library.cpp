#include "platform/own_library.h"

#include <dlfcn.h>
#include <link.h>

namespace mmd::platform {
namespace {

/// Null for a program, which has no name in the loader's list.
[[gnu::noinline]] link_map* OwnLibrary() {
    Dl_info info{};
    link_map* library = nullptr;
    const bool isFound = dladdr1(reinterpret_cast<const void*>(&OwnLibrary), &info,
                                 reinterpret_cast<void**>(&library), RTLD_DL_LINKMAP) != 0;
    return isFound && library && library->l_name && *library->l_name ? library : nullptr;
}

}  // namespace

bool HoldOwnLibrary() {
    const link_map* const library = OwnLibrary();
    return !library || dlopen(library->l_name, RTLD_NOW | RTLD_NOLOAD) != nullptr;
}

void LetOwnLibraryGo() {
    if (void* const library = OwnLibrary()) dlclose(library);
}

}  // namespace mmd::platform
