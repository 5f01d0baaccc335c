#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "programs/kernels/kernel.h"

namespace progpack {

/// A program with these kernels, in the form in which the library reads it.
std::vector<uint32_t> PackContainer(std::span<const programs::Kernel* const> kernels);

}  // namespace progpack
