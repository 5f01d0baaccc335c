#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "compute/context.h"
#include "compute/kernel.h"
#include "compute/queue.h"
#include "kernels/library/kernel_set.h"

namespace mmd {

class GpuDevice;

/// A kernel, with the context and the queue that run it. They belong to the KernelLibrary.
struct ComputeObjects {
    compute::Context* context = nullptr;
    compute::CommandQueue* queue = nullptr;
    compute::Kernel* kernel = nullptr;

    explicit operator bool() const { return kernel != nullptr; }
};

/// The kernels that exist for the device's GPU. Any thread may ask.
const KernelSet& KernelsOf(const GpuDevice& device);

/// The built-in kernels of a device: GPU programs that process pictures. Makes the context, the queue, and
/// each program and kernel on first use. Null stands for what can't be made, or doesn't exist for this GPU.
class KernelLibrary {
public:
    explicit KernelLibrary(GpuDevice& device);
    KernelLibrary(const KernelLibrary&) = delete;
    KernelLibrary& operator=(const KernelLibrary&) = delete;
    /// Releases GPU memory, so the device must still be able to do that.
    ~KernelLibrary();

    /// All of them, or none if one can't be made.
    ComputeObjects GetComputeObjects(KernelName kernel);

    compute::Context* GetContext();
    compute::CommandQueue* GetCommandQueue();
    compute::Program* GetProgram(uint32_t index);
    compute::Kernel* GetKernel(KernelName name);
    bool HasContext() const { return context_.Get() != nullptr; }

    /// Whether the GPU has this kernel, even if there is no memory for it just now.
    bool Has(KernelName name);

private:
    GpuDevice& device_;
    const KernelSet& set_;
    compute::Ref<compute::Context> context_;
    compute::Ref<compute::CommandQueue> queue_;
    std::vector<compute::Ref<compute::Program>> programs_;  ///< by their numbers, as the kernels are
    std::vector<compute::Ref<compute::Kernel>> kernels_;
};

/// A range in each dimension: of pixels, or of work items, the threads of a kernel.
struct ItemRange {
    std::array<uint64_t, 3> size{1, 1, 1};
    std::array<uint64_t, 3> offset{};
};
/// The work items for these pixels, `pixelsPerItem` each, rounded up to whole groups of `localSize` items.
ItemRange AlignNDRangeToLocalSize(const ItemRange& pixels, const std::array<uint64_t, 3>& localSize,
                                  const std::array<uint64_t, 3>& pixelsPerItem);

}  // namespace mmd
