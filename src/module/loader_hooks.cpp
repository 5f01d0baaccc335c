// Only part of the shared library: attaches when it is loaded and detaches when it is closed.

#include "module/library_entry.h"
#include "platform/process.h"

namespace {

constinit uint32_t process = 0;

__attribute__((constructor)) void OnLoad() {
    process = mmd::platform::CurrentProcessId();
    mmd::ProcessAttach();
}

// A copy of the process has none of the library's threads, and locks that nobody gives back.
__attribute__((destructor)) void OnUnload() {
    if (process == mmd::platform::CurrentProcessId()) mmd::ProcessDetach();
}

}  // namespace
