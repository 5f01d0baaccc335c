#include "platform/own_library.h"

#include <cxxabi.h>
#include <dlfcn.h>
#include <link.h>

namespace mmd::platform {
namespace {

/// The loader's entry for the library that contains this code. Null in a program that is linked with it,
/// which has no name there. Not inline: callers have to end by jumping to `dlclose`, as it may unload the
/// code to which a call would return, and with this function's local variables they couldn't jump.
[[gnu::noinline]] link_map* OwnLibrary() {
    Dl_info info{};
    link_map* library = nullptr;
    const bool isFound = dladdr1(reinterpret_cast<const void*>(&OwnLibrary), &info,
                                 reinterpret_cast<void**>(&library), RTLD_DL_LINKMAP) != 0;
    return isFound && library && library->l_name && *library->l_name ? library : nullptr;
}

MMD_TAIL_CALL void Close(void* library) { dlclose(library); }

}  // namespace

/// Opening the library once more keeps it loaded.
bool KeepLibraryLoaded() {
    const link_map* const library = OwnLibrary();
    return !library || dlopen(library->l_name, RTLD_NOW | RTLD_NOLOAD) != nullptr;
}

void LetLibraryUnload() {
    if (void* const library = OwnLibrary()) dlclose(library);
}

/// Has the system close the library at the end of the calling thread, after the library's last code on it.
void LetLibraryUnloadAfterThread() {
    void* const library = OwnLibrary();
    // Until the thread ends, the system keeps the library loaded that contains the last argument. That must
    // not be ours, which is to be closed, so pass a function of the system's.
    if (library) abi::__cxa_thread_atexit(Close, library, reinterpret_cast<void*>(&dlclose));
}

}  // namespace mmd::platform
