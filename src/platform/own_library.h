#pragma once

namespace mmd::platform {

// Who uses the library keeps it in memory, also when its host closes it first. Both do nothing in a program
// that the code is linked into.

/// False when the system refuses.
bool HoldOwnLibrary();

/// Functions that end with a call of another one must leave it to that one to return: no code of the library
/// runs after it. Optimised builds do so anyway, others and the sanitizers' need to be told.
#if defined(__clang__)
#define MMD_ENDS_WITH_CALL __attribute__((noinline, no_sanitize("address", "thread", "undefined")))
#else
#define MMD_ENDS_WITH_CALL \
    __attribute__((noinline, optimize("O2"), no_sanitize("address", "thread", "undefined")))
#endif

/// Gives a hold back. It may have been the last one, so this is the last thing that an entry does.
MMD_ENDS_WITH_CALL void LetOwnLibraryGo();
/// Gives a hold back when the current thread has left the library for good.
void LetOwnLibraryGoWithThread();

}  // namespace mmd::platform
