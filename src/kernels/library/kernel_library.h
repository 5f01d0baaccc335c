#pragma once

#include <array>
#include <cstdint>
#include <string_view>
#include <vector>

#include "compute/context.h"
#include "compute/kernel.h"
#include "compute/queue.h"
#include "kernels/library/kernel_set.h"
#include "module/device_parts.h"

namespace mmd {

class GpuDevice;

/// What a launcher needs to run a kernel. The library keeps all of it.
struct ComputeObjects {
    compute::Context* context = nullptr;
    compute::CommandQueue* queue = nullptr;
    compute::Kernel* kernel = nullptr;

    explicit operator bool() const { return kernel != nullptr; }
};

/// The kernels of a device's GPU, by the name that each has on all GPUs. Context, queue, programs and kernels
/// are made on first use. Who uses them holds the graphics lock. Anybody may ask which there are.
class KernelLibrary : public ForAnyThread {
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

    /// Whether the GPU's list names the kernel.
    bool IsListed(KernelName name) const;
    /// Whether there is such a program for the GPU, even if memory is short just now.
    bool Has(KernelName name);
    /// The first kernel that containers call so.
    KernelName FindKernel(std::string_view text) const;
    /// Empty when there is no such program.
    std::span<const std::byte> GetKernelContainer(uint32_t program) const;

private:
    const KernelSet::Kernel* Find(KernelName name) const;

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
