#include "gpu/arrival_watch.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <span>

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

/// One for each scope, so that none is busy for another one. While earlier ones wait for the GPU, a watch has
/// others.
class ArrivalWatch::Marks {
public:
    explicit Marks(GpuDevice& device) : device_(device) {}

    /// Where there is no memory, some scopes have none.
    void Begin() {
        ++number_;
        current_ = 0;
        while (current_ + 1 < sets_.size() && IsBusy(sets_[current_])) ++current_;
        sets_[current_].used = 0;
        for (OwnedSurface& mark : sets_[current_].marks) {
            if (!mark) CreateSurface(device_, mark, 256, 1, SurfaceFormat::X8, kReadByCpu);
        }
    }
    void Write(PacketWriter& writer, size_t index) {
        if (!Has(index)) return;
        sets_[current_].used = index + 1;
        const HwSurface& plane = *Mark(index)->MainPlane();
        writer.WriteEventWriteEop({.event = kTimestampEvent,
                                   .select = EndOfPipeData::Word,
                                   .data = number_,
                                   .allocation = plane.allocation,
                                   .address = plane.GetGpuAddress()});
    }
    bool HasArrived(size_t index) const {
        if (!Has(index)) return true;
        const SurfaceLock lock(*Mark(index), kAsks);
        return lock.Result() != Status::Ok || At<uint32_t>(lock.Bytes(), 0) == number_;
    }

private:
    static constexpr uint32_t kAsks =
        VideoSurface::kReadOnly | VideoSurface::kDoNotWait | VideoSurface::kDoNotFlush;

    struct Set {
        std::array<OwnedSurface, 8> marks;
        size_t used = 0;
    };

    static bool IsBusy(const Set& set) {
        return std::ranges::any_of(std::span(set.marks).first(set.used), [](const OwnedSurface& mark) {
            return mark && SurfaceLock(*mark, kAsks).Result() != Status::Ok;
        });
    }
    const OwnedSurface& Mark(size_t index) const { return sets_[current_].marks[index]; }
    bool Has(size_t index) const { return index < sets_[current_].marks.size() && Mark(index); }

    GpuDevice& device_;
    uint32_t number_ = 0;
    std::array<Set, 16> sets_;  ///< as many pictures as wait at once
    size_t current_ = 0;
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
