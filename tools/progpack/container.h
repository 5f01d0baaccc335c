#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "programs/kernels/kernel.h"

namespace progpack {

/// Packs kernels into a program container, the format from which the library loads them.
std::vector<uint32_t> PackContainer(std::span<const programs::Kernel* const> kernels);
/// Packs a single kernel that needn't be among the declared ones, under the given name.
std::vector<uint32_t> PackKernel(const programs::Kernel& kernel, std::string_view name);

}  // namespace progpack
