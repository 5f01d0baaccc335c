#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

#include "gpu/gpu_variant.h"

namespace programs {
enum class KernelName : uint32_t;
}

namespace mmd {

using programs::KernelName;

/// The kernels that a group of GPUs has, and the programs in which they are built.
struct KernelSet {
    /// Kernels that are built together, with their code.
    struct Program {
        uint32_t index = 0;
        std::span<const uint32_t> container;
    };
    /// A kernel, and the program that has it.
    struct Kernel {
        KernelName name{};
        uint32_t program = 0;
        std::string_view containerName;  ///< the kernel's name in the program's container
    };

    std::span<const Program> programs;
    std::span<const Kernel> kernels;

    static const KernelSet& Of(GpuVariant gpu);
    /// Null if these GPUs lack the kernel.
    const Kernel* Find(KernelName name) const;
    /// The first kernel that has this name in its container, or KernelName{}.
    KernelName NameOf(std::string_view containerName) const;
    /// The program's container, or nothing if these GPUs lack it.
    std::span<const std::byte> GetContainer(uint32_t program) const;
};

/// One for each group of GPUs. Generated while the library is built.
extern const std::array<KernelSet, 7> kKernelSets;

}  // namespace mmd
