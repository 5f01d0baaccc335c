#include "compute/context.h"

#include <algorithm>

#include "compute/kernel.h"
#include "compute/program.h"
#include "gpu/gpu_timestamps.h"
#include "gpu/packet_writer.h"
#include "gpu/perf_monitor.h"
#include "kernels/library/kernel_library.h"
#include "module/device_base.h"
#include "services/bytes.h"
#include "services/trace.h"

namespace mmd {

ZupContext::ZupContext(ZupDevice& device, Owner owner) : ZupObject(&device), device_(device), owner_(owner) {}

ZupContext::~ZupContext() = default;

ZupResult<ZupContext> ZupContext::Create(ZupDevice& device, Owner owner) {
    auto context = ZupRef<ZupContext>::Adopt(new ZupContext(device, owner));
    if (!context->CreateRing()) return ZupStatus::OutOfResources;
    return context;
}

bool ZupContext::CreateRing() {
    constexpr SurfaceRequest kRequest{.heapType = HeapType::Dynamic, .kind = 2};
    return CreateSurface(HostDevice(), ring_, kConstantAlignment, kSlots, SurfaceFormat::X8, kRequest) ==
               Status::Ok &&
           ring_->Lock(VideoSurface::kDoNotFlush) == Status::Ok;
}

bool ZupContext::ReserveConstants(uint32_t bytes) {
    const uint32_t slots = bytes / kConstantAlignment;
    if (slots > kSlots || (!ring_->IsLocked() && ring_->Lock(0) != Status::Ok)) return false;
    if (nextSlot_ + slots > kSlots) {
        nextSlot_ = 0;
        if (hasUnstamped_ && !WaitForDispatches()) return false;
    }
    firstOfDispatch_ = nextSlot_;
    const GpuTimestamps* const timestamps = HostDevice().GetPerfMonitor().Timestamps();
    const uint64_t newest = std::ranges::max(std::span(stamps_).subspan(nextSlot_, std::max(slots, 1u)));
    if (newest == 0 || !timestamps || timestamps->IsDone(newest)) return true;
    constexpr platform::ms kHungGpu{10000};
    HostDevice().MainWriter()->SubmitAndTime();
    return timestamps->WaitUntilDone(newest, kHungGpu);
}

/// The host's lock returns when the GPU no longer reads the ring.
bool ZupContext::WaitForDispatches() {
    HostDevice().MainWriter()->SubmitAndTime();
    ring_->Unlock();
    if (ring_->Lock(0) != Status::Ok) return false;
    hasUnstamped_ = false;
    return true;
}

uint32_t ZupContext::StoreConstants(std::span<const std::byte> data) {
    const uint32_t offset = nextSlot_ * kConstantAlignment;
    std::ranges::copy(data, ConstantPlane().cpuAddress + offset);
    nextSlot_ += static_cast<uint32_t>(DivideUp(data.size(), kConstantAlignment));
    return offset;
}

void ZupContext::EndDispatch() {
    const GpuTimestamps* const timestamps = HostDevice().GetPerfMonitor().Timestamps();
    const uint64_t stamp = timestamps ? timestamps->Newest() : 0;
    hasUnstamped_ |= stamp == 0;
    std::fill(&stamps_[firstOfDispatch_], stamps_.data() + nextSlot_, stamp);
}

ZupRef<ZupKernel> ZupContext::GetBuiltInKernel(ZupBuiltIn kernel) {
    const auto index = static_cast<uint32_t>(kernel), id = index + 1;
    KernelLibrary& library = HostDevice().Get<KernelLibrary>();
    if (owner_ == Owner::KernelLibrary) return ZupRef<ZupKernel>::Share(library.GetKernel(id));
    ZupRef<ZupKernel>& made = builtInKernels_[index];
    if (made) return made;
    if (!builtInProgram_) {
        constexpr uint32_t kProgram = 1;
        const std::span<const std::byte> container = library.GetKernelContainer(kProgram);
        if (container.empty()) return {};
        auto program = ZupRef<ZupProgram>::Adopt(new ZupProgram(*this, container, {.isContexts = true}));
        if (program->Build() != ZupStatus::Success) {
            TracePoint(TraceCategory::Compute);
            return {};
        }
        builtInProgram_ = std::move(program);
    }
    made = builtInProgram_->CreateKernel(library.GetKernelName(id)).object;
    if (!made) TracePoint(TraceCategory::Compute);
    return made;
}

}  // namespace mmd
