#pragma once

#include <string>

namespace progpack {

// The text of each source file. Throws std::runtime_error when the declared rows contradict each other.
std::string WriteKernelSets();
std::string WriteShaderTables();

}  // namespace progpack
