#include "videoproc/features/enhance/fields/cadence_detector.h"

#include <algorithm>
#include <utility>

#include "gpu/instruments/perf_scope.h"
#include "gpu/packet_writer.h"
#include "gpu/pass_tags.h"
#include "kernels/library/kernel_library.h"
#include "module/device_base.h"
#include "services/bytes.h"
#include "videoproc/passes/kernel_launch.h"
#include "videoproc/scaling/surface_blit.h"

// Each `Detect` has the GPU compare one more field with its neighbours, and classifies the one before.

namespace mmd {
namespace {

/// Returns null if `field` is null.
const HwSurface* LumaOf(const SurfaceView* field) { return field ? field->GetPlaneResource(0) : nullptr; }

}  // namespace

Status MeasureFields(GpuDevice& device, const HwSurface& previous, const HwSurface& current,
                     const HwSurface& next, const HwSurface& counts, bool areOdd) {
    constexpr uint32_t kGroup = 16, kPixels = 4;  // threads across and down; pixels of each
    device.MainWriter()->TagPass(pass_tag::kCadence);
    const auto width = static_cast<uint32_t>(DivideUp(previous.GetWidthInFormat(HwFormat::R8), kPixels));
    const uint32_t lines = previous.role == PlaneRole::Frame ? previous.height / 2 : previous.height;
    KernelLaunch launch(device, KernelName::CompareFields);
    for (const HwSurface* const field : {&previous, &current, &next})
        launch.Image(*field, compute::ChannelOrder::R, compute::ChannelType::UnsignedInt32);
    return launch.Set(static_cast<int32_t>(kPixels * width), static_cast<int32_t>(lines), uint32_t{areOdd})
        .Buffer(counts)
        .Run(width, lines, kGroup);
}

bool CadenceDetector::IsAvailable(GpuDevice& device) {
    return device.Get<KernelLibrary>()->Has(KernelName::CompareFields);
}

void CadenceDetector::Restart() {
    classifier_ = {};
    partner_ = {};
    counts_.Reset();
    hasCounts_ = false;
    newest_.reset();
}

/// Whether no field was skipped since the last call: its newest field then comes next now.
bool CadenceDetector::Continues(const FieldWindow& window) const {
    const auto newest = std::ranges::find_if(
        window.fields, [&](const SurfaceView* field) { return field && newest_ == KnownField(*field); });
    if (newest != window.fields.end()) return *newest == window.At(1);
    // `FrameCadence` passes a frame as its top and its bottom field by turns. That is another `KnownField`
    // in each call, so only the surface can be compared.
    return !newest_ || newest_->surface == KnownField(*window.At(1)).surface;
}

/// Finds the present field's partner by the last call's comparison, and has the GPU compare the next field.
void CadenceDetector::Detect(const FieldWindow& window) {
    if (window.isRepeated) return;
    const PerfScope section(device_, perf_section::kCadence);
    const HwSurface* const present = LumaOf(window.At(0));
    // The CPU can't read what the GPU counts in protected fields.
    if (!present || present->IsProtected() || !LumaOf(window.At(1)) || !LumaOf(window.At(2)) ||
        !window.At(-1)) {
        Restart();
        return;
    }
    const std::array size{present->width, present->height};
    // Without a gapless comparison the position in the cycle is lost.
    if (!Continues(window) || window.isFirst || size_ != size) Restart();
    newest_ = KnownField(*window.At(2));
    size_ = size;
    constexpr uint32_t kLarge = 1024;  // pixels across or down, from which on HD thresholds hold
    classifier_.SetLarge(present->width > kLarge || present->height > kLarge);
    if (const auto difference = Measure(window))
        partner_ = classifier_.UpdateCadence(*difference);
    else
        Restart();  // the position in the cycle is lost
}

/// Compares the next field with its neighbours on the GPU, and returns the counts of the present one, which
/// the last call has compared. Zeros for the first field; empty after a failure.
std::optional<FieldDifference> CadenceDetector::Measure(const FieldWindow& window) {
    const HwSurface* const target = counts_.Target(/*isProtected=*/false);
    if (!target || MeasureFields(device_, *LumaOf(window.At(0)), *LumaOf(window.At(1)), *LumaOf(window.At(2)),
                                 *target, window.isOdd) != Status::Ok)
        return {};
    const bool isFirst = !std::exchange(hasCounts_, true);
    const std::optional<Counts> counts = counts_.Next();
    if (!counts) return isFirst ? std::optional(FieldDifference{}) : std::nullopt;
    return FieldDifference{(*counts)[0], (*counts)[1], (*counts)[2]};
}

/// Weaves the present field with its partner: each has every second line of the same film picture.
Status CadenceDetector::WeaveFields(VideoSurface& frame, const FieldWindow& window) {
    SurfaceView* const present = window.At(0);
    SurfaceView* const partner = window.At(partner_ == FilmPartner::Next ? 1 : -1);
    SurfaceView* const target = frame.GetPlane(PlaneRole::Frame);
    if (partner_ == FilmPartner::None || !present || !partner || !target) return Status::NotSupported;
    if (UsesKernels(device_)) {
        // With the partner on both sides, the deinterlacer finds no motion and takes all of its lines.
        FieldWindow still{.isOdd = window.isOdd};
        still.At(0) = present;
        still.At(-1) = still.At(1) = partner;
        return joiner_.Deinterlace(DeintMode::MA2, frame, still);
    }
    SurfaceView &top = window.isOdd ? *partner : *present, &bottom = window.isOdd ? *present : *partner;
    const SurfaceRect all = WholeRect(frame);
    return ::mmd::WeaveFields(*target, top, bottom, all, all);
}

}  // namespace mmd
