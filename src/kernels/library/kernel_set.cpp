#include "kernels/library/kernel_set.h"

#include <algorithm>

namespace mmd {

/// Which GPUs share their kernels. kKernelSets has the oldest GPUs first.
const KernelSet& KernelSet::Of(GpuVariant gpu) {
    switch (gpu) {
        case GpuVariant::Gpu110a:
        case GpuVariant::Gpu110b:
        case GpuVariant::Gpu110c:
        case GpuVariant::Gpu120a:
        case GpuVariant::Gpu120b:
            return kKernelSets[0];
        case GpuVariant::Gpu125a:
        case GpuVariant::Gpu125b:
            return kKernelSets[1];
        case GpuVariant::Gpu130a:
        case GpuVariant::Gpu130b:
        case GpuVariant::Gpu135a:
        case GpuVariant::Gpu135b:
        case GpuVariant::Gpu135c:
            return kKernelSets[2];
        case GpuVariant::Gpu130c:
            return kKernelSets[3];
        case GpuVariant::Gpu141a:
        case GpuVariant::Gpu141b:
        case GpuVariant::Gpu142a:
        case GpuVariant::Gpu142b:
            return kKernelSets[4];
        case GpuVariant::Gpu143a:
            return kKernelSets[5];
        case GpuVariant::Gpu143b:
        case GpuVariant::Gpu143c:
        case GpuVariant::Gpu146:
            break;
    }
    return kKernelSets[6];
}

const KernelSet::Kernel* KernelSet::Find(KernelName name) const {
    const auto kernel = std::ranges::lower_bound(kernels, name, {}, &Kernel::name);
    return kernel != kernels.end() && kernel->name == name ? &*kernel : nullptr;
}

KernelName KernelSet::NameOf(std::string_view containerName) const {
    const auto kernel = std::ranges::find(kernels, containerName, &Kernel::containerName);
    return kernel == kernels.end() ? KernelName{} : kernel->name;
}

std::span<const std::byte> KernelSet::GetContainer(uint32_t program) const {
    const auto found = std::ranges::find(programs, program, &Program::index);
    return found == programs.end() ? std::span<const std::byte>{} : std::as_bytes(found->container);
}

}  // namespace mmd
