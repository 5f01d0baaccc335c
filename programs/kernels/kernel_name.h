#pragma once

#include <cstdint>

namespace programs {

/// All kernels, with the numbers by which hosts and tools know them.
enum class KernelName : uint32_t {
    None,
#define MMD_KERNEL(identifier, number, text, program, newerProgram, sets) identifier = number,
#include "programs/kernels/kernel_list.inc"
#undef MMD_KERNEL
};

}  // namespace programs
