#pragma once

namespace mmd {

/// Attach the library to the process and detach it. The first attach creates what all adapters share, and the
/// last detach destroys it. The loader calls these or, if the library is linked statically, the program.
bool ProcessAttach();
void ProcessDetach();

}  // namespace mmd
