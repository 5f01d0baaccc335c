#include "platform/own_library.h"

#include <cxxabi.h>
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

MMD_ENDS_WITH_CALL void Close(void* library) { dlclose(library); }

}  // namespace

bool HoldOwnLibrary() {
    const link_map* const library = OwnLibrary();
    return !library || dlopen(library->l_name, RTLD_NOW | RTLD_NOLOAD) != nullptr;
}

void LetOwnLibraryGo() {
    if (void* const library = OwnLibrary()) dlclose(library);
}

void LetOwnLibraryGoWithThread() {
    void* const library = OwnLibrary();
    // The last argument names a library that stays until then: one of the system's, not the one to close.
    if (library) abi::__cxa_thread_atexit(Close, library, reinterpret_cast<void*>(&dlclose));
}

}  // namespace mmd::platform
