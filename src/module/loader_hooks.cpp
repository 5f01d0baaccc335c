// Only part of the shared library: attaches when it is loaded and detaches when it is closed.

#include "module/library_entry.h"

namespace {

__attribute__((constructor)) void OnLoad() { mmd::ProcessAttach(); }
__attribute__((destructor)) void OnUnload() { mmd::ProcessDetach(); }

}  // namespace
