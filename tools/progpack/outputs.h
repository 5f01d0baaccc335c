#pragma once

#include <string>

namespace progpack {

// Generate the C++ source files with all GPU programs that are compiled into the library. Throw
// std::runtime_error if the declarations contradict each other.
std::string WriteKernelSets();
std::string WriteShaderTables();

}  // namespace progpack
