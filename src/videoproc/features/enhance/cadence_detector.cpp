/*
 * Finds out which neighbouring field belongs to the same film picture as the present one, and
 * weaves the two into a frame. `Detect` has the GPU compare three successive fields, and passes
 * the resulting counts to a classifier, whose answer stays in `partner_`. `WeaveFields` only reads
 * that answer, so `Detect` has to run first with the same window.
 */
#include "videoproc/features/enhance/cadence_detector.h"

#include <utility>

#include "gpu/packet_writer.h"
#include "gpu/perf_scope.h"
#include "kernels/library/kernel_library.h"
#include "services/bytes.h"
#include "videoproc/launchers/kernel_launch.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd {
namespace {

constexpr uint32_t kDiffKernel = 28;

const HwSurface* LumaOf(const SurfaceView* field) { return field ? field->GetPlaneResource(0) : nullptr; }

}  // namespace

Status MeasureFields(MmdDeviceBase& device, const HwSurface& previous, const HwSurface& current,
                     const HwSurface& next, const HwSurface& counts, bool areOdd) {
    constexpr uint32_t kTag = 12, kGroup = 16, kPixels = 4;
    device.MainWriter()->MarkRegisterDirty(kTag);
    // An image element holds four 8-bit pixels, so a width of 1918 gives 480 elements, and the
    // kernel is told 1920 pixels.
    const auto width = static_cast<uint32_t>(DivideUp(previous.GetWidthInFormat(HwFormat::R8), kPixels));
    // A whole frame has the lines of both fields: 1080 lines count as 540.
    const uint32_t lines = previous.role == PlaneRole::Frame ? previous.height / 2 : previous.height;
    KernelLaunch launch(device, kDiffKernel);
    for (const HwSurface* const field : {&previous, &current, &next})
        launch.Image(*field, ZupChannelOrder::R, ZupChannelType::UnsignedInt32);
    return launch.Set(static_cast<int32_t>(kPixels * width), static_cast<int32_t>(lines), uint32_t{areOdd})
        .Buffer(counts)
        .Run(width, lines, kGroup);
}

bool CadenceDetector::IsAvailable(MmdDeviceBase& device) {
    return device.Get<KernelLibrary>().IsListed(kDiffKernel);
}

void CadenceDetector::Restart() {
    classifier_ = {};
    partner_ = {};
    // No picture matches this size, so the next `Detect` also drops the old counts.
    size_ = {};
}

void CadenceDetector::Detect(const FieldWindow& window) {
    // Keeps the partner, and doesn't feed the classifier the same fields twice.
    if (window.isRepeated) return;
    const PerfScope section(device_, 59);
    const HwSurface *const present = LumaOf(window.At(0)), *const next = LumaOf(window.At(1)),
                           *const last = LumaOf(window.At(2));
    // The field before the present one isn't measured, but `WeaveFields` may need it as the
    // partner.
    if (!present || !next || !last || !window.At(-1)) {
        partner_ = {};
        return;
    }
    constexpr uint32_t kLarge = 1024;
    classifier_.SetLarge(present->width > kLarge || present->height > kLarge);
    if (size_ != std::array{present->width, present->height}) {
        counts_.Reset();
        hasCounts_ = false;
    }
    size_ = {present->width, present->height};
    const HwSurface* const target = counts_.Target();
    // In time order: the fields at 0, 1 and 2 of the window.
    if (!target || MeasureFields(device_, *present, *next, *last, *target, window.isOdd) != Status::Ok)
        return;
    // The first call after a reset may find no counts yet, and then classifies zeros. Later,
    // missing counts leave the partner as it was.
    const bool isFirst = !std::exchange(hasCounts_, true);
    const std::optional<Counts> counts = counts_.Next();
    if (!counts && !isFirst) return;  // they can't be read
    const Counts known = counts.value_or(Counts{});
    partner_ = classifier_.UpdateCadence({known[0], known[1], known[2]});
}

Status CadenceDetector::WeaveFields(VideoSurface& frame, const FieldWindow& window) const {
    SurfaceView* const present = window.At(0);
    SurfaceView* const partner = window.At(partner_ == FilmPartner::Next ? 1 : -1);
    SurfaceView* const target = frame.GetPlane(PlaneRole::Frame);
    if (partner_ == FilmPartner::None || !present || !partner || !target) return Status::NotSupported;
    // An odd present field has the bottom lines, so its partner gives the top ones.
    SurfaceView &top = window.isOdd ? *partner : *present, &bottom = window.isOdd ? *present : *partner;
    const SurfaceRect all = WholeRect(frame);
    return ::mmd::WeaveFields(*target, top, bottom, all, all);
}

}  // namespace mmd
