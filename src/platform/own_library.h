#pragma once

namespace mmd::platform {

// Keep the library loaded while something uses it, even if the host unloads it. In a program that is linked
// with the code, these do nothing.

/// Returns false if the system refuses.
bool KeepLibraryLoaded();

/// For functions whose last call may unload the library, so that nothing of it may run afterwards: the
/// compiler has to jump there instead of calling. Optimised builds do that anyway; others, and those with
/// sanitizers, need to be told.
#if defined(__clang__)
#define MMD_TAIL_CALL __attribute__((noinline, no_sanitize("address", "thread", "undefined")))
#else
#define MMD_TAIL_CALL __attribute__((noinline, optimize("O2"), no_sanitize("address", "thread", "undefined")))
#endif

/// Releases the library. That may unload it, so this has to be the last thing that an entry does.
MMD_TAIL_CALL void LetLibraryUnload();
/// Releases the library when the current thread ends, and has left it.
void LetLibraryUnloadAfterThread();

}  // namespace mmd::platform
