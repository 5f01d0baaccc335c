// Only in the shared library: attaches it to the process when it's loaded, and detaches it at the end.

#include "module/library_entry.h"
#include "platform/process.h"

namespace {

constinit uint32_t process = 0;  // id of the process that has loaded the library

__attribute__((constructor)) void OnLoad() {
    process = mmd::platform::CurrentProcessId();
    mmd::ProcessAttach();
}

// A forked process doesn't detach: it has none of the library's threads, and some locks may stay locked.
__attribute__((destructor)) void OnUnload() {
    if (process == mmd::platform::CurrentProcessId()) mmd::ProcessDetach();
}

}  // namespace
