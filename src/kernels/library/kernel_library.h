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

/// What a launcher needs to run a kernel. The library keeps all of it.
struct ComputeObjects {
    compute::Context* context = nullptr;
    compute::CommandQueue* queue = nullptr;
    compute::Kernel* kernel = nullptr;

    explicit operator bool() const { return kernel != nullptr; }
};

/// What the GPU's list names. Any thread may ask.
const KernelSet& KernelsOf(const GpuDevice& device);

/// The kernels of a device's GPU, by the name that each has on all GPUs. Context, queue, programs and kernels
/// are made on first use.
class KernelLibrary {
public:
    explicit KernelLibrary(GpuDevice& device);
    KernelLibrary(const KernelLibrary&) = delete;
    KernelLibrary& operator=(const KernelLibrary&) = delete;
    /// Surfaces must still be releasable.
    ~KernelLibrary();

    /// All or nothing.
    ComputeObjects GetComputeObjects(KernelName kernel);

    // Each is null when it can't be made, or when the GPU doesn't have it.
    compute::Context* GetContext();
    compute::CommandQueue* GetCommandQueue();
    compute::Program* GetProgram(uint32_t index);
    compute::Kernel* GetKernel(KernelName name);
    bool HasContext() const { return context_.Get() != nullptr; }

    /// Whether there is such a program for the GPU, even if memory is short just now.
    bool Has(KernelName name);

private:
    GpuDevice& device_;
    const KernelSet& set_;
    compute::Ref<compute::Context> context_;
    compute::Ref<compute::CommandQueue> queue_;
    std::vector<compute::Ref<compute::Program>> programs_;  ///< by their numbers, as the kernels
    std::vector<compute::Ref<compute::Kernel>> kernels_;
};

/// Items of a kernel, each of which does a few pixels, over a rectangle: `offset` becomes the item with the
/// first pixel, `size` the number of items, made up to whole groups.
struct ItemRange {
    std::array<uint64_t, 3> size{1, 1, 1};
    std::array<uint64_t, 3> offset{};
};
ItemRange AlignNDRangeToLocalSize(const ItemRange& pixels, const std::array<uint64_t, 3>& localSize,
                                  const std::array<uint64_t, 3>& pixelsPerItem);

}  // namespace mmd
