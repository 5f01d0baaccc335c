#pragma once

#include <algorithm>
#include <cstdint>
#include <iterator>
#include <string_view>

#include "programs/kernels/kernel.h"
#include "programs/kernels/kernel_name.h"

namespace programs {

/// Sets of GPU families that have the same kernels: 1 to 7, as kernel_list.inc says.
constexpr uint32_t kKernelSets = 7;

/// A row of kernel_list.inc.
struct ListedKernel {
    Kernel::Name name{};
    std::string_view text;     ///< its name in the container
    uint8_t program = 0;       ///< number of the program that contains it, for sets 1 to 5
    uint8_t newerProgram = 0;  ///< the same for sets 6 and 7; 0: they don't have it
    std::string_view sets;     ///< digits of the sets that list it
};

inline constexpr ListedKernel kListedKernels[] = {
#define MMD_KERNEL(identifier, number, text, program, newerProgram, sets) \
    {Kernel::Name::identifier, text, program, newerProgram, sets},
#include "programs/kernels/kernel_list.inc"
#undef MMD_KERNEL
};

/// One more than the highest number of a kernel, as 0 is none.
inline constexpr uint32_t kKernelNumbers = std::size(kListedKernels) + 1;
static_assert(
    [] {
        uint32_t number = 0;
        return std::ranges::all_of(
            kListedKernels, [&](const ListedKernel& kernel) { return uint32_t(kernel.name) == ++number; });
    }(),
    "Each kernel has the number behind that of the row before");

/// The kernel's name in the container; empty for `None`.
constexpr std::string_view TextOf(Kernel::Name kernel) {
    return kernel == Kernel::Name::None ? std::string_view{} : kListedKernels[uint32_t(kernel) - 1].text;
}

/// One more than the highest number of a program.
inline constexpr uint32_t kKernelPrograms = [] {
    uint32_t last = 0;
    for (const ListedKernel& kernel : kListedKernels)
        last = std::max<uint32_t>({last, kernel.program, kernel.newerProgram});
    return last + 1;
}();

/// Whether the GPUs of a set list the kernel. `HasCode`: whether they can also run it.
constexpr bool IsListed(const ListedKernel& kernel, uint32_t set) {
    return kernel.sets.find(char('0' + set)) != std::string_view::npos;
}

/// The oldest GPUs list all compositions for HDR, but only have code for a single NV12 video, and for
/// graphics and colours without video.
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

/// The program that contains the kernel for a set.
constexpr uint32_t ProgramOf(const ListedKernel& kernel, uint32_t set) {
    return set < 6 ? kernel.program : kernel.newerProgram;
}

}  // namespace programs
