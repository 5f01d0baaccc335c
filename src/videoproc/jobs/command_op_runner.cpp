#include "videoproc/jobs/command_op_runner.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "gpu/command_scope.h"
#include "gpu/packet_writer.h"
#include "module/device_base.h"
#include "videoproc/features/feature_settings.h"
#include "videoproc/features/stabilize/stabilization_feature.h"
#include "videoproc/jobs/job_executor.h"
#include "videoproc/scaling/surface_blit.h"
#include "videoproc/scaling/vp_scale_pass.h"

namespace mmd {
namespace {

/// Copies a step's record, as the application's may lie at any address.
template <typename T>
T ReadCommand(const void* data) {
    T values;
    std::memcpy(&values, data, sizeof(values));
    return values;
}

/// Runs `SteadyingStep::Scale`: scales and rotates. The record's edges are top, bottom, left, right.
Status ScaleByCommand(VideoSurface& target, VideoSurface& source, const void* data) {
    const auto command = ReadCommand<SteadyingScale>(data);
    const auto rectOf = [](const std::array<float, 4>& edges) {
        return SurfaceRect{edges[2], edges[0], edges[3], edges[1]};
    };
    const float rotation = command.rotation >= 0 && command.rotation < 360 ? command.rotation : 0;  // degrees
    return VpScalePass(target.Device())
        .Run(target, source, rectOf(command.to), rectOf(command.from), static_cast<uint32_t>(rotation));
}

/// Runs `SteadyingStep::ComparePictures`: finds motion. Surfaces: vectors, the older picture, the newer one.
Status CompareByCommand(std::span<VideoSurface* const> surfaces, const void* data) {
    const auto command = ReadCommand<SteadyingComparison>(data);
    return mmd::ComparePictures(surfaces[0]->Device(),
                                {.vectors = *surfaces[0],
                                 .now = *surfaces[2],
                                 .before = *surfaces[1],
                                 .level = std::min<size_t>(command.level, SearchLevels::kMost - 1),
                                 .leavesEdges = command.leavesEdges != 0});
}

}  // namespace

/// Runs `SteadyingStep::ConvertFrameRate`: adds `picture` to the history if it is new by `phase`, the
/// position in the cycle of five frames for two pictures, and writes the next frame to `output`.
Status CommandOpRunner::Convert(VideoSurface& picture, VideoSurface& output, uint32_t phase) {
    const FeatureSettings settings(device_);
    if (!OlderRateConverter::IsAvailable(settings)) return Status::NotSupported;
    const RateConversion rates{.ratio = RateRatio::FiveForTwo, .phase = phase, .strength = 1};
    const SurfaceRect area = WholeRect(output);
    VideoSurface* shown = &output;  // or a picture, if the converter shows that instead of a new frame
    Status status = history_.Add(picture, RateConverter::IsNewInputPhase(rates.ratio, phase));
    if (status == Status::Ok)
        status = converter_.Filter({.settings = settings,
                                    .history = history_,
                                    .output = output,
                                    .input = picture,
                                    .area = area,
                                    .rates = rates},
                                   shown);
    return status == Status::Ok && shown != &output ? BlitSurface(output, *shown, area, area) : status;
}

/// Checks the arguments and runs the step, one that an application needs to stabilise a video by itself.
Status CommandOpRunner::Run(SteadyingStep step, std::span<VideoSurface* const> surfaces, const void* data) {
    using enum SteadyingStep;
    const size_t needed = step == ComparePictures ? 3 : 2;
    if (!data || surfaces.size() != needed || !std::ranges::all_of(surfaces, IsUsable)) return Status::Failed;
    const CommandLossWatch watch;  // `FailIfLost` returns `Failed` if commands don't get to the GPU
    Status status = Status::Failed;
    if (step == Scale)
        status = ScaleByCommand(*surfaces[0], *surfaces[1], data);
    else if (step == ComparePictures)
        status = CompareByCommand(surfaces, data);
    else if (step == ConvertFrameRate)
        status = Convert(*surfaces[0], *surfaces[1], ReadCommand<uint32_t>(data));
    // Submit commands even after a failure, as they reference surfaces that the application may release next.
    device_.MainWriter()->SubmitCommitted();
    return watch.FailIfLost(status);
}

}  // namespace mmd
