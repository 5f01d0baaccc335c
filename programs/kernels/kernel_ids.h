#pragma once

#include <algorithm>
#include <cstdint>
#include <iterator>
#include <string_view>

#include "programs/kernels/kernel.h"
#include "programs/kernels/kernel_name.h"

namespace programs {

constexpr uint32_t kKernelSets = 7;

/// Where a kernel lies and what its container calls it.
struct ListedKernel {
    Kernel::Name name{};
    std::string_view text;
    uint8_t program = 0;       ///< of sets 1 to 5
    uint8_t newerProgram = 0;  ///< of sets 6 and 7
    std::string_view sets;     ///< the digits of those that list the kernel
};

inline constexpr ListedKernel kListedKernels[] = {
#define MMD_KERNEL(identifier, number, text, program, newerProgram, sets) \
    {Kernel::Name::identifier, text, program, newerProgram, sets},
#include "programs/kernels/kernel_list.inc"
#undef MMD_KERNEL
};

/// With 0, which names no kernel.
inline constexpr uint32_t kKernelNumbers = std::size(kListedKernels) + 1;
static_assert(
    [] {
        uint32_t number = 0;
        return std::ranges::all_of(
            kListedKernels, [&](const ListedKernel& kernel) { return uint32_t(kernel.name) == ++number; });
    }(),
    "Each kernel has the number behind that of the row before");

/// Empty for no kernel.
constexpr std::string_view TextOf(Kernel::Name kernel) {
    return kernel == Kernel::Name::None ? std::string_view{} : kListedKernels[uint32_t(kernel) - 1].text;
}

/// With 0, which is no program.
inline constexpr uint32_t kKernelPrograms = [] {
    uint32_t last = 0;
    for (const ListedKernel& kernel : kListedKernels)
        last = std::max<uint32_t>({last, kernel.program, kernel.newerProgram});
    return last + 1;
}();

constexpr bool IsListed(const ListedKernel& kernel, uint32_t set) {
    return kernel.sets.find(char('0' + set)) != std::string_view::npos;
}

/// The first GPUs list all compositions for high dynamic range, but can run only those of plain NV12 video.
constexpr bool HasCode(const ListedKernel& kernel, uint32_t set) {
    using enum KernelName;
    constexpr uint32_t kHdrCompositions = 39;
    constexpr Kernel::Name kPlain[] = {ComposeNv12Light,           ComposeRgb1Light,
                                       ComposeRgb2Light,           ComposeBackgroundLight,
                                       ComposeBackgroundRgb1Light, ComposeBackgroundRgb2Light};
    const bool isLeftOut = set == 1 && kernel.program == kHdrCompositions &&
                           std::ranges::find(kPlain, kernel.name) == std::end(kPlain);
    return IsListed(kernel, set) && !isLeftOut;
}

constexpr uint32_t ProgramOf(const ListedKernel& kernel, uint32_t set) {
    return set < 6 ? kernel.program : kernel.newerProgram;
}

}  // namespace programs
