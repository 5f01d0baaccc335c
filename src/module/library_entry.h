#pragma once

namespace mmd {

/// Attach the library to the process and detach it, as its loader does. The first attach creates what all
/// adapters share, and the last detach destroys it. Tests and tools that link the library statically call
/// these themselves.
bool ProcessAttach();
void ProcessDetach();

}  // namespace mmd
