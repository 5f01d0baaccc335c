#include "kernels/library/kernel_library.h"

#include <algorithm>

#include "compute/device.h"
#include "compute/program.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "programs/kernels/kernel_ids.h"
#include "services/bytes.h"
#include "services/trace.h"

// A kernel is a function that the GPU runs for many pixels at once. Kernels are built into programs, and the
// library contains a container with the code of each program.

namespace mmd {

const KernelSet& KernelsOf(const GpuDevice& device) { return KernelSet::Of(VariantOf(device)); }

KernelLibrary::KernelLibrary(GpuDevice& device)
    : device_(device),
      set_(KernelsOf(device)),
      programs_(programs::kKernelPrograms),
      kernels_(programs::kKernelNumbers) {}

KernelLibrary::~KernelLibrary() = default;

/// Finds what it takes to run a kernel: the kernel, a context and a queue. All are null if one can't be made.
ComputeObjects KernelLibrary::GetComputeObjects(KernelName kernel) {
    ComputeObjects objects{.context = GetContext()};
    if (objects.context) objects.queue = GetCommandQueue();
    if (objects.queue) objects.kernel = GetKernel(kernel);
    return objects ? objects : ComputeObjects{};
}

compute::Context* KernelLibrary::GetContext() {
    if (!context_) {
        const auto gpu = compute::Ref<compute::Device>::Adopt(new compute::Device(device_));
        context_ = compute::Context::Create(*gpu, compute::Context::Owner::KernelLibrary).object;
        if (!context_) TraceFailure(TraceCategory::Compute);
    }
    return context_.Get();
}

compute::CommandQueue* KernelLibrary::GetCommandQueue() {
    if (!queue_ && GetContext()) {
        queue_ = compute::CommandQueue::Create(*context_, compute::CommandQueue::kImmediate).object;
        if (!queue_) TraceFailure(TraceCategory::Compute);
    }
    return queue_.Get();
}

/// The program with this number, built from its container on first use.
compute::Program* KernelLibrary::GetProgram(uint32_t index) {
    if (index >= programs_.size()) {
        TraceFailure(TraceCategory::Compute);
        return nullptr;
    }
    compute::Ref<compute::Program>& program = programs_[index];
    if (program) return program.Get();
    const std::span<const std::byte> container = set_.GetContainer(index);
    if (container.empty() || !GetContext()) return nullptr;
    auto built = compute::Ref<compute::Program>::Adopt(new compute::Program(*context_, container));
    if (built->Build() == compute::CallStatus::Success)
        program = std::move(built);
    else
        TraceFailure(TraceCategory::Compute);
    return program.Get();
}

/// The kernel with this name, taken from its program on first use.
compute::Kernel* KernelLibrary::GetKernel(KernelName name) {
    const auto number = static_cast<uint32_t>(name);
    if (number >= kernels_.size()) {
        TraceFailure(TraceCategory::Compute);
        return nullptr;
    }
    compute::Ref<compute::Kernel>& kernel = kernels_[number];
    if (kernel) return kernel.Get();
    const KernelSet::Kernel* const listed = set_.Find(name);
    if (!listed) return nullptr;
    if (compute::Program* const program = GetProgram(listed->program))
        kernel = program->CreateKernel(listed->containerName).object;
    if (kernel)
        kernel->libraryId = number;
    else
        TraceFailure(TraceCategory::Compute);
    return kernel.Get();
}

/// A listed kernel must also be in its program or, without memory for a context, in the program's container.
bool KernelLibrary::Has(KernelName name) {
    const KernelSet::Kernel* const listed = set_.Find(name);
    if (!listed) return false;
    const auto isThere = [&](std::span<const compute::KernelInfo> kernels) {
        return std::ranges::find(kernels, listed->containerName, &compute::KernelInfo::name) != kernels.end();
    };
    if (GetContext()) {
        const compute::Program* const program = GetProgram(listed->program);
        return program && isThere(program->Kernels());
    }
    // A frame that is planned now may be drawn later, when there is memory.
    compute::ProgramBinary binary;
    const std::span<const std::byte> container = set_.GetContainer(listed->program);
    return ReadContainer(container, binary) == compute::CallStatus::Success && isThere(binary.kernels);
}

ItemRange AlignNDRangeToLocalSize(const ItemRange& pixels, const std::array<uint64_t, 3>& localSize,
                                  const std::array<uint64_t, 3>& pixelsPerItem) {
    ItemRange items;
    for (size_t i = 0; i < localSize.size(); ++i) {
        items.offset[i] = pixels.offset[i] / pixelsPerItem[i];
        const uint64_t end = pixels.offset[i] + pixels.size[i];
        const uint64_t count = DivideUp(end, pixelsPerItem[i]) - items.offset[i];
        items.size[i] = AlignUp(count, localSize[i]);
    }
    return items;
}

}  // namespace mmd
