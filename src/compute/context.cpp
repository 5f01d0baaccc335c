#include "compute/context.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "compute/kernel.h"
#include "compute/program.h"
#include "gpu/gpu_hang_watch.h"
#include "gpu/packet_writer.h"
#include "kernels/library/kernel_library.h"
#include "module/device_base.h"
#include "programs/kernels/copies.h"
#include "programs/kernels/kernel_ids.h"
#include "services/bytes.h"
#include "services/trace.h"

namespace mmd::compute {

Context::Context(Device& device, Owner owner) : Object(&device), device_(device), owner_(owner) {}

Context::~Context() = default;

Result<Context> Context::Create(Device& device, Owner owner) {
    auto context = Ref<Context>::Adopt(new Context(device, owner));
    if (!context->AddBlock()) return CallStatus::OutOfResources;
    return context;
}

/// Adds a block, with a row for each slot. Pending commands don't use it, so its lock needn't submit them.
bool Context::AddBlock() {
    OwnedSurface block;
    if (CreateSurface(HostDevice(), block, kConstantAlignment, kSlots, SurfaceFormat::X8, kWrittenByCpu) !=
            Status::Ok ||
        block->Lock(VideoSurface::kDoNotFlush) != Status::Ok)
        return false;
    blocks_.push_back(std::move(block));
    return true;
}

bool Context::ReserveConstants(uint32_t bytes) {
    const uint32_t slots = bytes / kConstantAlignment;
    if (slots > kSlots) return false;
    const bool hasRoom = blocks_.back()->IsLocked() && nextSlot_ + slots <= kSlots;
    return hasRoom || TakeBlock();
}

/// Submits the commands that read the present block, and continues in the oldest one. If the GPU still reads
/// that, adds a block or, if there are too many already, waits, as the application is far ahead of the GPU.
bool Context::TakeBlock() {
    constexpr size_t kMostBlocks = 64;
    HostDevice().MainWriter()->SubmitCommitted();
    if (blocks_.back()->IsLocked()) blocks_.back()->Unlock();
    VideoSurface& oldest = *blocks_.front();
    bool isFree = oldest.Lock(VideoSurface::kDoNotWait) == Status::Ok;
    if (!isFree && blocks_.size() < kMostBlocks && AddBlock()) {
        nextSlot_ = 0;
        return true;
    }
    if (!isFree) isFree = HostDevice().Get<GpuHangWatch>().LockUnlessHung(oldest) == Status::Ok;
    if (!isFree) return false;
    std::ranges::rotate(blocks_, blocks_.begin() + 1);
    nextSlot_ = 0;
    return true;
}

uint32_t Context::StoreConstants(std::span<const std::byte> data) {
    const uint32_t offset = nextSlot_ * kConstantAlignment;
    std::memcpy(ConstantPlane().cpuAddress + offset, data.data(), data.size());
    nextSlot_ += static_cast<uint32_t>(DivideUp(data.size(), kConstantAlignment));
    return offset;
}

/// Makes the kernel on first use. The kernel library's own context uses the library's kernel instead.
Ref<Kernel> Context::GetBuiltInKernel(KernelName kernel) {
    static_assert(std::size(programs::kBuiltInKernels) == kBuiltInKernels);
    if (owner_ == Owner::KernelLibrary)
        return Ref<Kernel>::Share(HostDevice().Get<KernelLibrary>()->GetKernel(kernel));
    Ref<Kernel>& made = builtInKernels_[static_cast<size_t>(kernel) - 1];  // their numbers begin at 1
    if (made) return made;
    if (!builtInProgram_) {
        constexpr uint32_t kProgram = 1;  // the one with all built-in kernels
        const std::span<const std::byte> container = KernelsOf(HostDevice()).GetContainer(kProgram);
        if (container.empty()) return {};
        auto program = Ref<Program>::Adopt(new Program(*this, container, {.isOwnedByContext = true}));
        if (program->Build() != CallStatus::Success) {
            TraceFailure(TraceCategory::Compute);
            return {};
        }
        builtInProgram_ = std::move(program);
    }
    made = builtInProgram_->CreateKernel(programs::TextOf(kernel)).object;
    if (!made) TraceFailure(TraceCategory::Compute);
    return made;
}

}  // namespace mmd::compute
