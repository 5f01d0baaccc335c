#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "programs/kernels/kernel.h"

namespace progpack {

/// A program with these kernels, in the form in which the library reads it.
std::vector<uint32_t> PackContainer(std::span<const programs::Kernel* const> kernels);
/// The same with one kernel that isn't among the declared ones.
std::vector<uint32_t> PackKernel(const programs::Kernel& kernel, std::string_view name);

}  // namespace progpack
