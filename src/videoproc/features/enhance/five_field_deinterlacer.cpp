/*
 * Builds a whole frame from the present field and up to two neighbours on either side, in compute
 * passes on the GPU. Each call checks its input, sizes the working surfaces, then makes luma and
 * last chroma, which reads the motion that the luma passes have just written. Between calls,
 * `history_` and the count `frames_` carry the state, so fields have to come in stream order, with
 * `Restart` between unrelated ones. A change of size restarts by itself.
 */
#include "videoproc/features/enhance/five_field_deinterlacer.h"

#include <algorithm>
#include <utility>

#include "gpu/perf_scope.h"
#include "kernels/shader/pcom_shader_manager.h"
#include "services/bytes.h"
#include "videoproc/features/kept_surface.h"
#include "videoproc/launchers/compute_pass.h"
#include "videoproc/scaling/bicubic_scaler.h"

namespace mmd {
namespace {

constexpr uint32_t kFiveFieldTag = 41;
constexpr uint32_t kWarmUp = 5;  // frames without a full history

/// The programs for pictures up to standard definition and above it.
struct FiveFieldPrograms {
    uint32_t spread;
    uint32_t luma;
};
constexpr FiveFieldPrograms kSmallPictures{98, 100}, kLargePictures{99, 101};
constexpr uint32_t kJoinChroma = 102, kCountChanges = 103;

const FiveFieldPrograms& ProgramsFor(const HwSurface& luma) {
    // The plane holds one field, so its lines are doubled to those of the frame. A field of 720 x
    // 288 gives 414,720 pixels, which is within 442,368 and takes the small programs; one of 1920
    // x 540 gives 2,073,600 and takes the large ones. Above 1920 x 1088 the small ones are used
    // again.
    const uint32_t pixels = 2 * luma.width * luma.height;
    return pixels > 768 * 576 && pixels <= 1920 * 1088 ? kLargePictures : kSmallPictures;
}

constexpr std::array<uint16_t, 2> kFieldThreads{8, 8};

// Rounds up, so that a partly filled group still covers the right and bottom edges: 480 words by
// 540 lines take 60 x 68 groups.
std::array<uint32_t, 2> FieldGroups(uint32_t width, uint32_t height) {
    return {static_cast<uint32_t>(DivideUp(width, kFieldThreads[0])),
            static_cast<uint32_t>(DivideUp(height, kFieldThreads[1]))};
}

const HwSurface& MemoryOf(const OwnedSurface& surface) { return *surface->MainPlane(); }

}  // namespace

struct FiveFieldDeinterlacer::Field {
    const FieldWindow& window;
    VideoSurface& frame;

    const HwSurface& Plane(int distance, size_t plane) const {
        const SurfaceView* view = window.At(distance);
        // Division truncates towards zero, so 2 falls back to 1 and -2 to -1, the direct
        // neighbours that `Knows` requires.
        if (!view) view = window.At(distance / 2);
        return *view->GetPlaneResource(plane);
    }
    const HwSurface& Target(size_t plane) const { return *FindPlane(frame, plane); }
    uint32_t IsOdd() const { return window.isOdd ? 1 : 0; }
};

bool FiveFieldDeinterlacer::Knows(const FieldWindow& window) const {
    const auto& shaders = device_.Get<PcomShaderManager>();
    const bool hasPrograms = std::ranges::all_of(std::array{98u, 99u, 100u, 101u, kJoinChroma, kCountChanges},
                                                 [&](uint32_t shader) { return shaders.HasProgram(shader); });
    return hasPrograms && window.At(0) && window.At(-1) && window.At(1) &&
           IsNv12Layout(window.At(0)->Surface().GetFormat());
}

// Both go together: new history surfaces hold no earlier results, and the zero count lets
// `MakeLuma` tell its program so until five more frames have succeeded.
void FiveFieldDeinterlacer::Restart() {
    history_ = {};
    frames_ = 0;
}

Status FiveFieldDeinterlacer::Prepare(uint32_t width, uint32_t height, uint32_t pitch) {
    // One surface stands for the whole history, as all of it gets the same size. Its width is the
    // target's pitch in 32-bit words, so a frame with another pitch restarts the history even if
    // the picture's size is the same.
    const OwnedSurface& last = history_[0][0];
    if (!last || last->GetWidth() != pitch || last->GetHeight() != height) Restart();
    Status status = KeepSurface(device_, spread_, pitch, 2 * height);
    if (status == Status::Ok) status = KeepSurface(device_, motion_, DivideUp(pitch, 4), height);
    if (status == Status::Ok) status = KeepSurface(device_, statistics_, 32, 1);
    for (auto& pair : history_)
        for (OwnedSurface& surface : pair)
            if (status == Status::Ok) status = KeepSurface(device_, surface, pitch, height);
    return width == 0 ? Status::Failed : status;
}

Status FiveFieldDeinterlacer::Deinterlace(VideoSurface& frame, const FieldWindow& window) {
    const PerfScope section(device_, 9);
    if (!Knows(window) || !FindPlane(frame, 0) || !FindPlane(frame, 1)) return Status::Failed;
    const Field field{window, frame};
    const HwSurface& luma = field.Plane(0, 0);
    Status status = Prepare(luma.width, luma.height, field.Target(0).GetPitchInFormat(HwFormat::R32));
    if (status == Status::Ok) status = MakeLuma(field);
    if (status == Status::Ok) status = MakeChroma(field);
    if (status == Status::Ok) ++frames_;
    return status;
}

Status FiveFieldDeinterlacer::MakeLuma(const Field& field) {
    const HwSurface &luma = field.Plane(0, 0), &target = field.Target(0);
    const uint32_t words = luma.GetWidthInFormat(HwFormat::R32), lines = luma.height, isOdd = field.IsOdd();
    const uint32_t pitch = target.GetPitchInFormat(HwFormat::R32);
    // Before the history is full, the changes aren't counted, and the motion pass gets 8 added to
    // the parity: an odd field then passes 9, and later 1.
    const bool hasHistory = frames_ >= kWarmUp;
    Status status = Status::Ok;
    if (hasHistory)
        status =
            ComputePass(device_, kCountChanges, kFiveFieldTag)
                .Constants({{1, {words, lines}}, {3, {words, lines}}, {5, {isOdd}}})
                .Image(luma)
                .Image(field.Plane(2, 0))
                .Writes(MemoryOf(statistics_))
                .Run({static_cast<uint32_t>(DivideUp(words, 16)), static_cast<uint32_t>(DivideUp(lines, 32))},
                     {16, 16});
    const auto& [spread, motion] = ProgramsFor(luma);
    if (status == Status::Ok)
        status = ComputePass(device_, spread, kFiveFieldTag)
                     .Constants({{2, {words, lines}}, {4, {pitch}}, {5, {isOdd}}})
                     .Image(luma)
                     .Writes(target)
                     .Writes(MemoryOf(spread_))
                     .Run(FieldGroups(words, lines), kFieldThreads);
    if (status != Status::Ok) return status;

    const std::array<uint32_t, 4> size{words, lines};
    // Each parity has its own pair, so a field is compared with results for the same lines of the
    // frame. The pass reads `last` and writes `next`; the swap below makes the new result the one
    // to read at the next field of this parity.
    auto& [last, next] = history_[isOdd];
    status = ComputePass(device_, motion, kFiveFieldTag)
                 .Constants({{6, size},
                             {8, size},
                             {10, size},
                             {12, size},
                             {14, size},
                             {16, {pitch}},
                             {17, {isOdd | (hasHistory ? 0u : 8u)}}})
                 .Image(luma)
                 .Image(field.Plane(-1, 0))
                 .Image(field.Plane(-2, 0))
                 .Image(field.Plane(1, 0))
                 .Image(field.Plane(2, 0))
                 .Writes(target)
                 .Reads(MemoryOf(spread_))
                 .Writes(MemoryOf(motion_))
                 .Reads(MemoryOf(last))
                 .Writes(MemoryOf(next))
                 .Writes(MemoryOf(statistics_))
                 .Run(FieldGroups(words, lines), kFieldThreads);
    std::swap(last, next);
    return status;
}

Status FiveFieldDeinterlacer::MakeChroma(const Field& field) const {
    const HwSurface &chroma = field.Plane(0, 1), &target = field.Target(1);
    const uint32_t words = chroma.GetWidthInFormat(HwFormat::R32);
    const std::array<uint32_t, 4> size{words, chroma.height};
    return ComputePass(device_, kJoinChroma, kFiveFieldTag)
        .Constants({{2, size},
                    {4, size},
                    {6, size},
                    {8, {target.GetPitchInFormat(HwFormat::R32)}},
                    {9, {field.Target(0).GetPitchInFormat(HwFormat::R32)}},
                    {10, {field.IsOdd()}}})
        .Image(chroma)
        .Image(field.Plane(-1, 1))
        .Image(field.Plane(1, 1))
        .Writes(target)
        .Reads(MemoryOf(motion_), 1)
        .Run(FieldGroups(words, chroma.height), kFieldThreads);
}

}  // namespace mmd
