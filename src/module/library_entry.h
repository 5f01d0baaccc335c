#pragma once

namespace mmd {

/// What the loader does for the library: the first attach of the process makes its shared state, the last
/// detach ends it. A test or a tool that links the library's objects calls them itself.
bool ProcessAttach();
void ProcessDetach();

}  // namespace mmd
