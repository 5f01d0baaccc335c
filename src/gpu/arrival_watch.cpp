#include "gpu/arrival_watch.h"

#include <array>
#include <cstdint>

#include "gpu/packet_names.h"
#include "gpu/packet_writer.h"
#include "gpu/surface_lock.h"
#include "module/adapter_info.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "services/bytes.h"

namespace mmd {
namespace {

thread_local ArrivalWatch* arrivalWatch = nullptr;

}  // namespace

/// One for each scope, so that none is busy for another one.
class ArrivalWatch::Marks {
public:
    explicit Marks(GpuDevice& device) : device_(device) {}

    /// Where there is no memory, some scopes have none.
    void Begin() {
        ++number_;
        for (OwnedSurface& mark : marks_) {
            if (!mark) CreateSurface(device_, mark, 256, 1, SurfaceFormat::X8, kReadByCpu);
        }
    }
    void Write(PacketWriter& writer, size_t index) const {
        if (!Has(index)) return;
        const HwSurface& plane = *marks_[index]->MainPlane();
        writer.WriteEventWriteEop({.event = kTimestampEvent,
                                   .select = EndOfPipeData::Word,
                                   .data = number_,
                                   .allocation = plane.allocation,
                                   .address = plane.GetGpuAddress()});
    }
    bool HasArrived(size_t index) const {
        if (!Has(index)) return true;
        constexpr uint32_t kAsks =
            VideoSurface::kReadOnly | VideoSurface::kDoNotWait | VideoSurface::kDoNotFlush;
        const SurfaceLock lock(*marks_[index], kAsks);
        return lock.Result() != Status::Ok || At<uint32_t>(lock.Bytes(), 0) == number_;
    }

private:
    bool Has(size_t index) const { return index < marks_.size() && marks_[index]; }

    GpuDevice& device_;
    uint32_t number_ = 0;
    std::array<OwnedSurface, 8> marks_;
};

ArrivalWatch::ArrivalWatch(GpuDevice& device)
    : turn_(device.GraphicsLock()),
      marks_(InfoOf(device).GetFrontEnd() == FrontEnd::Direct3d11 ? nullptr : &device.Get<Marks>()) {
    if (marks_) marks_->Begin();
    arrivalWatch = this;
}

ArrivalWatch::~ArrivalWatch() { arrivalWatch = nullptr; }

void ArrivalWatch::MarkScope(PacketWriter& writer) {
    ArrivalWatch* const watch = arrivalWatch;
    if (watch && watch->marks_ && writer.IsStreamOpen()) watch->marks_->Write(writer, watch->count_++);
}

bool ArrivalWatch::HasAllArrived() const {
    for (size_t i = 0; i < count_; ++i) {
        if (!marks_->HasArrived(i)) return false;
    }
    return true;
}

}  // namespace mmd
