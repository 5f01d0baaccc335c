/*
 * Picks the table of kernels for a GPU, and looks up kernels and program code in it without
 * copying either.
 */
#include "kernels/library/kernel_set.h"

#include <algorithm>

namespace mmd {

/// Which GPUs share their kernels. `kKernelSets` and `GpuVariant` have the oldest GPUs first.
const KernelSet& KernelSet::Of(GpuVariant gpu) {
    if (gpu <= GpuVariant::Gpu120b) return kKernelSets[0];
    if (gpu <= GpuVariant::Gpu125b) return kKernelSets[1];
    // Has to come before the next test, whose range includes this GPU and would give it set 2.
    if (gpu == GpuVariant::Gpu130c) return kKernelSets[3];
    if (gpu <= GpuVariant::Gpu135c) return kKernelSets[2];
    if (gpu <= GpuVariant::Gpu142b) return kKernelSets[4];
    return gpu == GpuVariant::Gpu143a ? kKernelSets[5] : kKernelSets[6];
}

const KernelSet::Kernel* KernelSet::Find(KernelName name) const {
    // A binary search, so each set must list its kernels by ascending name. For a missing name it
    // stops at the next greater one or at the end, hence both checks below.
    const auto kernel = std::ranges::lower_bound(kernels, name, {}, &Kernel::name);
    return kernel != kernels.end() && kernel->name == name ? &*kernel : nullptr;
}

KernelName KernelSet::NameOf(std::string_view containerName) const {
    // The order by name doesn't help here, so this goes through the list.
    const auto kernel = std::ranges::find(kernels, containerName, &Kernel::containerName);
    return kernel == kernels.end() ? KernelName{} : kernel->name;
}

std::span<const std::byte> KernelSet::GetContainer(uint32_t program) const {
    // Compares numbers instead of indexing, as a set may lack some programs. A container of 10
    // words gives 40 bytes.
    const auto found = std::ranges::find(programs, program, &Program::index);
    return found == programs.end() ? std::span<const std::byte>{} : std::as_bytes(found->container);
}

}  // namespace mmd
