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

/// The kernels that a group of GPUs has: which there are, and the programs that hold them.
struct KernelSet {
    /// Kernels that are built together.
    struct Program {
        uint32_t index = 0;
        std::span<const uint32_t> container;
    };
    struct Kernel {
        KernelName name{};
        uint32_t program = 0;
        std::string_view text;
    };

    std::span<const Program> programs;
    std::span<const Kernel> kernels;

    static const KernelSet& Of(GpuVariant gpu);
    /// Null without such a kernel.
    const Kernel* Find(KernelName name) const;
    /// The first kernel that containers call so.
    KernelName NameOf(std::string_view text) const;
    /// Empty when there is no such program.
    std::span<const std::byte> GetContainer(uint32_t program) const;
};

/// Made while the library is built.
extern const std::array<KernelSet, 7> kKernelSets;

}  // namespace mmd
