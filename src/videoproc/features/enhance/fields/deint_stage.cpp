#include "videoproc/features/enhance/fields/deint_stage.h"

#include <algorithm>

#include "gpu/instruments/perf_scope.h"
#include "videoproc/common/ensure_surface.h"
#include "videoproc/common/readback.h"
#include "videoproc/passes/kernel_use.h"
#include "videoproc/passes/plane_blit.h"

namespace mmd {
namespace {

using enum DeintProgram;

/// The programs of a mode, and the sections under which their time is measured.
struct DeintModeRow {
    DeintProgram luma;
    DeintProgram chroma;     ///< for a plane with U and V; planes with only one of them use Bob
    uint32_t kernelSection;  ///< on GPUs that use kernels
    uint32_t drawnSection;
};
/// By `DeintMode`, which tells what the modes do. `None`, the first row, is never run.
constexpr DeintModeRow kDeintModes[] = {
    {Bob, Bob, perf_section::kBob, perf_section::kDrawnBob},
    {Bob, Bob, perf_section::kBob, perf_section::kDrawnBob},
    {Previous, Bob, perf_section::kMA1, perf_section::kDrawnMA1},             // MA1
    {Motion, MotionChroma, perf_section::kMA2, perf_section::kDrawnMA2},      // MA2
    {Edges, MotionChroma, perf_section::kCAF7Y, perf_section::kDrawnCAF7Y}};  // EdgeAdaptive

/// Measures the time of a mode.
PerfScope MarkMode(GpuDevice& device, DeintMode mode) {
    const DeintModeRow& row = kDeintModes[static_cast<size_t>(mode)];
    return {device, UsesKernels(device) ? row.kernelSection : row.drawnSection};
}

/// Whether a mode supports the format. Packed video has no modes that adapt to motion.
bool DeintKnows(DeintMode mode, SurfaceFormat format) {
    using enum SurfaceFormat;
    if (IsNv12Layout(format) || format == YV12) return true;
    return mode <= DeintMode::MA1 && (format == YUY2 || format == UYVY);
}

/// Returns null if `view` is null.
const HwSurface* PlaneOf(const SurfaceView* view, size_t plane) {
    return view ? view->GetPlaneResource(plane) : nullptr;
}

/// Makes a motion map, unless it has this size. The host chooses its memory layout.
Status KeepMap(GpuDevice& device, OwnedSurface& map, uint32_t width, uint32_t height, bool isProtected) {
    constexpr uint32_t kHostFlag = 0x4;  // only hosts know what it means
    SurfaceRequest request = PictureRequest(isProtected);
    request.flags |= SurfaceRequest::kUseLayout | kHostFlag;
    return EnsureSurface(device, map, width, height, SurfaceFormat::XRGB8888, request);
}

}  // namespace

DeintMode DeintStage::Choose(DeintMode wanted, const FieldWindow& window) const {
    const SurfaceView* const present = window.At(0);
    if (!present) return DeintMode::None;
    // Kernels read a field's lines from its frame, which they need as one plane.
    const bool byKernel = UsesKernels(device_), hasFrame = FindPlane(present->Surface(), 0) != nullptr;
    const auto serves = [&](DeintMode mode) {
        const DeintModeRow& row = kDeintModes[static_cast<size_t>(mode)];
        return DeintKnows(mode, present->Surface().GetFormat()) && (!byKernel || hasFrame) &&
               (mode < DeintMode::MA1 || window.At(-1)) && (mode < DeintMode::MA2 || window.At(1)) &&
               HasDeintProgram(device_, row.luma, /*intoFrame=*/false) &&
               HasDeintProgram(device_, row.chroma, /*intoFrame=*/false);
    };
    if (wanted == DeintMode::FiveFields && fiveFields_.Knows(window)) return wanted;
    for (auto mode = std::min(wanted, DeintMode::EdgeAdaptive); mode != DeintMode::None;
         mode = static_cast<DeintMode>(static_cast<uint8_t>(mode) - 1))
        if (serves(mode)) return mode;
    return DeintMode::None;
}

Status DeintStage::Deinterlace(DeintMode mode, VideoSurface& frame, const FieldWindow& window,
                               const std::optional<FieldArea>& area) {
    if (mode == DeintMode::FiveFields) return fiveFields_.Deinterlace(frame, window);
    if (mode == DeintMode::None) return Status::Failed;
    const PerfScope section = MarkMode(device_, mode);
    if (mode < DeintMode::EdgeAdaptive) return RunPlanes(mode, /*updatesOnly=*/false, &frame, window, area);
    const PerfScope inner = MarkMode(device_, DeintMode::MA2);  // it uses the same program for chroma
    return RunPlanes(mode, /*updatesOnly=*/false, &frame, window, area);
}

Status DeintStage::UpdateMotion(DeintMode mode, const FieldWindow& window) {
    if (mode < DeintMode::MA2 || mode > DeintMode::EdgeAdaptive) return Status::Ok;
    return RunPlanes(mode, /*updatesOnly=*/true, /*frame=*/nullptr, window, /*area=*/{});
}

void DeintStage::Restart() {
    for (Maps& maps : maps_) maps.mustClear = true;
    fiveFields_.Restart();
}

/// Runs the mode's program for each plane. `updatesOnly`: only updates the motion maps; `frame` is null then.
Status DeintStage::RunPlanes(DeintMode mode, bool updatesOnly, VideoSurface* frame, const FieldWindow& window,
                             const std::optional<FieldArea>& area) {
    const SurfaceView* const present = window.At(0);
    if (!present || !DeintKnows(mode, present->Surface().GetFormat())) return Status::Failed;
    const bool hasPairs = IsNv12Layout(present->Surface().GetFormat());
    SurfaceView *own = nullptr, *missing = nullptr;
    if (frame) {
        own = frame->GetPlane(window.isOdd ? PlaneRole::BottomField : PlaneRole::TopField);
        missing = frame->GetPlane(window.isOdd ? PlaneRole::TopField : PlaneRole::BottomField);
    }
    // All planes but `kSecondChroma`, the last one, which is only a copy.
    for (size_t i = 0; i < SurfaceView::kSecondChroma; ++i) {
        const HwSurface* const plane = present->GetPlaneResource(i);
        if (!plane) break;
        const DeintModeRow& row = kDeintModes[static_cast<size_t>(mode)];
        DeintProgram program = i == 0 ? row.luma : hasPairs ? row.chroma : Bob;
        const bool usesMaps = UsesMotionMaps(program);
        if (updatesOnly && !usesMaps) continue;
        if (updatesOnly) program = DeintProgram::UpdateMotion;

        DeintPlanes planes{.present = plane,
                           .previous = PlaneOf(window.At(-1), i),
                           .next = PlaneOf(window.At(1), i),
                           .missing = PlaneOf(missing, i),
                           .own = PlaneOf(own, i)};
        const bool hasFields = !frame || (planes.missing && planes.own);
        if (!hasFields) planes.frame = PlaneOf(frame->GetPlane(PlaneRole::Frame), i);
        Status status =
            usesMaps ? PrepareMaps(maps_[i], *plane, hasFields, window.isRepeated, planes) : Status::Ok;
        if (status != Status::Ok) return status;
        FieldArea part{.from = {0, 0, static_cast<float>(plane->width), static_cast<float>(plane->height)}};
        if (area) part = {plane->ScaleRectToSurface(area->from), plane->ScalePointToSurface(area->to)};
        status = RunDeintProgram(device_, program, planes, part, window.isOdd);
        if (status != Status::Ok) return status;
    }
    return Status::Ok;
}

/// Makes the motion maps of a plane, and sets them in `planes`. For a new field, the oldest map becomes the
/// new one. Without `hasFields`, the target is written as a whole frame, and one map has all of its lines.
Status DeintStage::PrepareMaps(Maps& maps, const HwSurface& plane, bool hasFields, bool isRepeated,
                               DeintPlanes& planes) {
    const uint32_t words = plane.GetWidthInFormat(HwFormat::R8G8B8A8);
    auto& surfaces = maps.surfaces;
    // Players that play backwards restart with each picture, so the maps are cleared rather than made anew.
    for (const OwnedSurface& surface : surfaces)
        if (const Status status = maps.mustClear && surface ? ClearOnGpu(*surface) : Status::Ok;
            status != Status::Ok)
            return status;
    maps.mustClear = false;
    if (!hasFields) {
        planes.newMap =
            KeepMap(device_, surfaces[0], words, 2 * plane.height, plane.IsProtected()) == Status::Ok
                ? surfaces[0]->MainPlane()
                : nullptr;
        return planes.newMap ? Status::Ok : Status::Failed;
    }
    for (OwnedSurface& surface : surfaces) {
        const Status status = KeepMap(device_, surface, words, plane.height, plane.IsProtected());
        if (status != Status::Ok) return status;
    }
    if (!isRepeated) std::ranges::rotate(surfaces, surfaces.end() - 1);
    planes.newMap = surfaces[0]->MainPlane();
    planes.maps = {surfaces[2]->MainPlane(), surfaces[1]->MainPlane()};  // the older one first
    return Status::Ok;
}

}  // namespace mmd
