/*
 * Builds a full frame from the present field in two stages, luma first and then chroma, through
 * compute passes that share GPU memory owned by the deinterlacer. `Deinterlace` checks its input,
 * lets `Prepare` size and clear that memory, and then runs `MakeLuma` and `MakeChroma`. Their
 * order matters: `JoinLuma` writes the motion map that `JoinChroma` reads. Between calls, two
 * history surfaces for even fields and two for odd ones take turns as input and output, and
 * `frames_` tells whether they hold enough of the stream to be used.
 */
#include "videoproc/features/enhance/fields/five_field_deinterlacer.h"

#include <algorithm>
#include <utility>

#include "gpu/instruments/perf_scope.h"
#include "gpu/pass_tags.h"
#include "kernels/shader/shader_library.h"
#include "module/device_base.h"
#include "programs/shaders/field_records.h"
#include "services/bytes.h"
#include "videoproc/common/ensure_surface.h"
#include "videoproc/common/readback.h"
#include "videoproc/passes/compute_pass.h"
#include "videoproc/passes/plane_blit.h"
#include "videoproc/passes/plane_part.h"

namespace mmd {
namespace {

// Compared with `frames_`, which starts at 0: the first five frames run without history, and the
// sixth is the first to use it.
constexpr uint32_t kWarmUp = 5;  // frames of a stream until the history counts

constexpr std::array<uint16_t, 2> kFieldThreads{8, 8};
constexpr PassImage kLumaField = IntegerImage(HwFormat::R32, /*hasBorder=*/true);

// Dereferences the surface, so it may be called once `Prepare` has succeeded, not before.
const HwSurface& MemoryOf(const OwnedSurface& surface) { return *surface->MainPlane(); }

}  // namespace

// A field of 720x288 gives 414720 pixels, below the lower limit of 442368, and uses the normal
// programs. One of 1920x540 gives 2073600 and uses the large ones. One of 3840x1080 exceeds the
// upper limit, and so gets the normal programs again.
bool NeedsLargeProgram(const HwSurface& field) {
    const uint32_t pixels = 2 * field.width * field.height;
    return pixels > 768 * 576 && pixels <= 1920 * 1088;  // above SD, up to full HD
}

// The pass gets one pitch, that of `frame`, for both outputs. `copy` therefore needs the same row
// layout, which is why `Prepare` makes `spread_` as wide as the pitch of the frame.
Status SpreadField(GpuDevice& device, const HwSurface& field, const HwSurface& frame, const HwSurface& copy,
                   bool isOdd, bool isLarge) {
    const programs::PictureSize size = SizeInWords(field);
    return ComputePass(device, isLarge ? Shader::SpreadLargeField : Shader::SpreadField,
                       pass_tag::kFiveFields)
        .Constants(records::SpreadField{.field = size, .pitch = WordPitch(frame), .isOdd = isOdd})
        .Image(field, kLumaField)
        .Writes(frame)
        .Writes(copy)
        .RunOver({size.width, size.height}, kFieldThreads);
}

// The counts grow from what `counts` already holds, so the caller has to clear them at the start
// of a stream.
Status CountFieldChanges(GpuDevice& device, const HwSurface& field, const HwSurface& later,
                         const HwSurface& counts, bool isOdd) {
    const programs::PictureSize size = SizeInWords(field);
    return ComputePass(device, Shader::CountFieldChanges, pass_tag::kFiveFields)
        .Constants(records::CountFieldChanges{.fields = {size, size}, .isOdd = isOdd})
        .Image(field)
        .Image(later)
        .Writes(counts)
        .RunOver({size.width, size.height}, {16, 16}, /*perThread=*/{1, 2});
}

// The size of the present field stands for all five. `SpreadField` must have filled `frame` and
// `copy` before, as this pass adds the missing lines to the one and reads the other.
Status JoinLuma(GpuDevice& device, const LumaJoin& planes, uint32_t mode, bool isLarge) {
    const programs::PictureSize size = SizeInWords(*planes.fields[0]);
    ComputePass pass(device, isLarge ? Shader::JoinLargeFieldLuma : Shader::JoinFieldLuma,
                     pass_tag::kFiveFields);
    pass.Constants(records::JoinFieldLuma{
        .fields = {size, size, size, size, size}, .pitch = WordPitch(planes.frame), .mode = mode});
    for (const HwSurface* const field : planes.fields) pass.Image(*field, kLumaField);
    return pass.Writes(planes.frame)
        .Reads(planes.copy)
        .Writes(planes.motion, /*elementBytes=*/16)  // `JoinChroma` reads the same memory by bytes
        .Reads(planes.lastHistory)
        .Writes(planes.history)
        .Writes(planes.counts)
        .RunOver({size.width, size.height}, kFieldThreads);
}

// Runs over the bytes of a row, not over words of four as the luma passes do.
Status JoinChroma(GpuDevice& device, const ChromaJoin& planes, uint32_t motionPitch, bool isOdd) {
    const programs::PictureSize size = SizeInWords(planes.field);
    return ComputePass(device, Shader::JoinFieldChroma, pass_tag::kFiveFields)
        .Constants(records::JoinFieldChroma{.fields = {size, size, size},
                                            .pitch = WordPitch(planes.frame),
                                            .lumaPitch = motionPitch,
                                            .isOdd = isOdd})
        .Image(planes.field)
        .Image(planes.previous)
        .Image(planes.next)
        .Writes(planes.frame)
        .Reads(planes.motion, /*elementBytes=*/1)
        .RunOver({planes.field.GetWidthInFormat(HwFormat::R8), size.height}, kFieldThreads);
}

/// The fields and the target of one frame.
struct FiveFieldDeinterlacer::Field {
    const FieldWindow& window;
    VideoSurface& frame;

    /// A plane of the field that comes `distance` fields after the present one. Where the outer fields are
    /// missing, the ones next to the present field replace them.
    const HwSurface& Plane(int distance, size_t plane) const {
        const SurfaceView* view = window.At(distance);
        // The division rounds toward zero, so 2 becomes 1 and -2 becomes -1. `Knows` has made sure
        // that those two fields exist.
        if (!view) view = window.At(distance / 2);
        return *view->GetPlaneResource(plane);
    }
    const HwSurface& Target(size_t plane) const { return *FindPlane(frame, plane); }
};

bool FiveFieldDeinterlacer::Knows(const FieldWindow& window) const {
    const auto& shaders = device_.Get<ShaderLibrary>();
    const bool hasPrograms = std::ranges::all_of(
        std::array{Shader::SpreadField, Shader::SpreadLargeField, Shader::JoinFieldLuma,
                   Shader::JoinLargeFieldLuma, Shader::JoinFieldChroma, Shader::CountFieldChanges},
        [&](Shader shader) { return shaders.HasProgram(shader); });
    return hasPrograms && window.At(0) && window.At(-1) && window.At(1) &&
           IsNv12Layout(window.At(0)->Surface().GetFormat());
}

// Touches no GPU memory: the flag makes the next `Prepare` clear it, and the zero starts the
// warm-up again.
void FiveFieldDeinterlacer::Restart() {
    mustClearHistory_ = true;
    frames_ = 0;
}

/// Makes the surfaces for fields of this size, and clears the history if the stream is new. `pitch` is that
/// of the frame, in words of four pixels.
Status FiveFieldDeinterlacer::Prepare(const HwSurface& luma, uint32_t pitch) {
    const std::array size{luma.width, luma.height, pitch};
    // `size_` begins as zeros, so the first call also restarts and clears the new surfaces. The
    // pitch counts as part of the size because it sets the width of the surfaces.
    if (size != size_) Restart();
    size_ = size;
    Status status = Status::Ok;
    const auto ensure = [&](OwnedSurface& memory, uint32_t width, uint32_t height) {
        if (status == Status::Ok)
            status =
                EnsureSurface(device_, memory, width, height, SurfaceFormat::XRGB8888, luma.IsProtected());
    };
    ensure(spread_, pitch, 2 * luma.height);
    // With a pitch of 480 words, a row needs 480 bytes, which are 120 elements of four bytes.
    ensure(motion_, static_cast<uint32_t>(DivideUp(pitch, 4)), luma.height);  // a byte for four pixels
    ensure(statistics_, 32, 1);  // the counts of `CountFieldChanges`
    for (auto& pair : history_)
        for (OwnedSurface& surface : pair) {
            ensure(surface, pitch, luma.height);
            if (mustClearHistory_ && status == Status::Ok) status = ClearOnGpu(*surface);
        }
    if (mustClearHistory_ && status == Status::Ok) status = ClearOnGpu(*statistics_);
    // After a failure the flag stays set, so the next call clears everything again.
    if (status == Status::Ok) mustClearHistory_ = false;
    return status;
}

Status FiveFieldDeinterlacer::Deinterlace(VideoSurface& frame, const FieldWindow& window) {
    const PerfScope section(device_, perf_section::kFiveFields);
    if (!Knows(window) || !FindPlane(frame, 0) || !FindPlane(frame, 1)) return Status::Failed;
    const Field field{window, frame};
    const HwSurface& luma = field.Plane(0, 0);
    Status status = Prepare(luma, field.Target(0).GetPitchInFormat(HwFormat::R32));
    // This follows `Prepare`, which may have restarted the stream: `frames_` is 0 then, and there
    // is nothing to undo.
    if (window.isRepeated && frames_ > 0) {
        // Undoes the last call, so that the frame comes out the same.
        --frames_;
        std::ranges::reverse(history_[window.isOdd ? 1 : 0]);
    }
    if (status == Status::Ok) status = MakeLuma(field);
    if (status == Status::Ok) status = MakeChroma(field);
    if (status == Status::Ok) ++frames_;
    return status;
}

Status FiveFieldDeinterlacer::MakeLuma(const Field& field) {
    constexpr uint32_t kNoHistory = 8;  // a bit of the mode for `JoinLuma`
    const HwSurface &luma = field.Plane(0, 0), &target = field.Target(0);
    const bool hasHistory = frames_ >= kWarmUp, isLarge = NeedsLargeProgram(luma), isOdd = field.window.isOdd;
    Status status = Status::Ok;
    // The counts begin with zeros here: `JoinLuma` may have written to them before.
    if (frames_ == kWarmUp) status = ClearOnGpu(*statistics_);
    if (hasHistory && status == Status::Ok)
        status = CountFieldChanges(device_, luma, field.Plane(2, 0), MemoryOf(statistics_), isOdd);
    if (status == Status::Ok) status = SpreadField(device_, luma, target, MemoryOf(spread_), isOdd, isLarge);
    if (status != Status::Ok) return status;
    // These are references into `history_`, so the swap below lasts beyond this call.
    auto& [last, next] = history_[isOdd ? 1 : 0];
    status =
        JoinLuma(device_,
                 {{&luma, &field.Plane(-1, 0), &field.Plane(-2, 0), &field.Plane(1, 0), &field.Plane(2, 0)},
                  /*copy=*/MemoryOf(spread_),
                  /*motion=*/MemoryOf(motion_),
                  /*frame=*/target,
                  /*lastHistory=*/MemoryOf(last),
                  /*history=*/MemoryOf(next),
                  /*counts=*/MemoryOf(statistics_)},
                 (isOdd ? 1 : 0) | (hasHistory ? 0 : kNoHistory), isLarge);
    // What was just written becomes the input for the next field with the same lines. If the pass
    // fails, the old history stays in place for the next call.
    if (status == Status::Ok) std::swap(last, next);
    return status;
}

// Needs the motion map of this same frame, so `MakeLuma` must have succeeded. The map has a byte
// for each word of luma, hence the luma pitch in words serves as its pitch in bytes.
Status FiveFieldDeinterlacer::MakeChroma(const Field& field) const {
    return JoinChroma(
        device_,
        {field.Plane(0, 1), field.Plane(-1, 1), field.Plane(1, 1), MemoryOf(motion_), field.Target(1)},
        field.Target(0).GetPitchInFormat(HwFormat::R32), field.window.isOdd);
}

}  // namespace mmd
