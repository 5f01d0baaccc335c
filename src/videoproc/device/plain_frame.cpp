/*
 * Composes bright frames by way of plain ones. IsWanted picks the frames, Begin points a frame at
 * P010 pictures kept here and rewrites its target, background and colours to suit, and Finish
 * converts each eye's picture to the real output. The pictures and their colours pass from Begin
 * to Finish in members, so the two calls belong together. Finish needs a frame that still has the
 * real outputs and colours, not the one that Begin changed.
 */
#include "videoproc/device/plain_frame.h"

#include <algorithm>
#include <ranges>
#include <utility>

#include "gpu/command_scope.h"
#include "gpu/packet_writer.h"
#include "module/adapter_core.h"
#include "module/device_base.h"
#include "videoproc/device/stream_process.h"
#include "videoproc/features/hdr/hdr_combined_filter.h"
#include "videoproc/features/kept_surface.h"
#include "videoproc/launchers/kernel_compositor.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd {
namespace {

constexpr PictureColors kPlain{PictureColors::Matrix::Bt709};

bool TakesLight(SurfaceFormat format) {
    return IsTwoPlane420(format) || IsRgbOfEightBits(format) || format == SurfaceFormat::RGB2101010 ||
           format == SurfaceFormat::R16G16B16A16F;
}

/// What becomes of a colour that is told in the output's own codes. Nothing is brighter than white.
float PlainCodeOf(float code, programs::LightCurve curve) {
    constexpr float kWhite = 80, kPqPeak = 10'000, kHlgPeak = 1000;
    const auto read = [](TransferCurve table, float place) {
        const CurveTable values = MakeCurve(table);
        // The clamp keeps the index inside the table, and adding 0.5 picks the nearest entry
        // instead of the one below.
        return values[static_cast<size_t>(
            std::clamp(place, 0.0f, 1.0f) * static_cast<float>(values.size() - 1) + 0.5f)];
    };
    if (curve == programs::LightCurve::Usual) return code;
    float light = code;
    // Light is counted in units of white. A PQ code that reads as 0.004 of the peak is 40 of
    // 10,000, which gives 0.5; one that reads as 0.02 gives 2.5, and the last read clamps it to 1.
    if (curve == programs::LightCurve::Pq) light = read(TransferCurve::PqToLight, code) * kPqPeak / kWhite;
    if (curve == programs::LightCurve::Hlg) light = read(TransferCurve::HlgToLight, code) * kHlgPeak / kWhite;
    return read(TransferCurve::LightToGamma, light);
}

}  // namespace

bool PlainFrame::IsWanted(const PcomFrame& frame) {
    VideoSurface& output = *frame.outputs[0];
    MmdDeviceBase& device = output.Device();
    const auto isPlain = [](const std::optional<PictureColors>& colors) {
        return !colors || colors->Light().IsLike(kPlain.Light());
    };
    // A frame without streams is refused here too, since all_of is true for an empty list.
    if (isPlain(frame.colors) || !TakesLight(output.GetFormat()) || IsHlgRgb(frame) ||
        !HdrCombinedFilter::IsThere(device) || KernelCompositor::KnowsLight(device) ||
        std::ranges::all_of(frame.streams, &PcomStream::IsVideo))
        return false;
    // Else the outputs' own pictures show between the streams, or through them.
    const bool isFull = frame.background || std::ranges::any_of(frame.streams, [&](const PcomStream& stream) {
                            return !stream.alpha && !stream.key && Covers(stream.destination, frame.target);
                        });
    return isFull && std::ranges::all_of(frame.streams,
                                         [&](const PcomStream& stream) { return isPlain(stream.colors); });
}

Status PlainFrame::Begin(PcomFrame& frame, std::span<PcomStream> streams, const PictureColors& colors) {
    // Taken before the loop swaps the outputs, because the pictures may be larger than these by a
    // row or column.
    const SurfaceRect shown = WholeRect(*frame.outputs[0]);
    for (size_t eye = 0; eye < pictures_.size() && frame.outputs[eye]; ++eye) {
        const VideoSurface& output = *frame.outputs[eye];
        const auto even = [](uint32_t size) { return size + size % 2; };
        const Status status =
            KeepSurface(device_, pictures_[eye], even(output.GetWidth()), even(output.GetHeight()),
                        SurfaceFormat::P010, output.GetStateFlagB());
        if (status != Status::Ok) return status;
        frame.outputs[eye] = pictures_[eye].get();
    }
    // Four pixels share their colour, also with those beside the target and beyond an odd edge.
    constexpr float kShared = 2;
    // A target from 100 to 200 becomes 98 to 202, but never leaves the picture.
    const SurfaceRect all = WholeRect(*frame.outputs[0]), target = frame.target;
    frame.target = {std::max(target.left - kShared, 0.0f), std::max(target.top - kShared, 0.0f),
                    std::min(target.right + kShared, all.right),
                    std::min(target.bottom + kShared, all.bottom)};
    for (SurfaceRect& to : std::views::transform(streams, &PcomStream::destination)) {
        // With an output 1081 rows high the picture has 1082. A stream that ended at 1081 is drawn
        // out to 1082, or the background would mix into the colour of the last row.
        if (to.right == shown.right) to.right = all.right;
        if (to.bottom == shown.bottom) to.bottom = all.bottom;
    }
    if (!frame.background) frame.background.emplace();
    auto& [color, alpha, isYuv] = *frame.background;
    // The curves below apply to RGB, so this comes first. Clearing the flag keeps the colour from
    // being converted a second time.
    if (std::exchange(isYuv, false)) color = CscMatrix(ColorConversion::Bt709ToRgb).Convert(color);
    // This must precede the new colours below, which replace the curve read here. Zero is left out
    // and stays exactly black.
    for (float& part : color)
        if (part != 0) part = PlainCodeOf(part, frame.colors->curve);
    frame.colors = colors_ = colors;
    frame.display.reset();
    return Status::Ok;
}

Status PlainFrame::Finish(const PcomFrame& frame) {
    const Settings& settings = device_.Adapter().GetSettings();
    for (size_t eye = 0; eye < pictures_.size() && frame.outputs[eye]; ++eye) {
        VideoSurface& output = *frame.outputs[eye];
        const HdrDescriptions descriptions{
            colors_, frame.colors, ChooseStreamMetadata(settings, nullptr, SurfaceFormat::P010, colors_),
            ChooseDisplayMetadata(settings, frame.display ? &*frame.display : nullptr, output.GetFormat(),
                                  frame.colors)};
        const SurfaceRect all = WholeRect(output), &wanted = frame.target;
        // Picture and output have the same coordinates, so one area serves for both. If nothing of
        // it is left, this eye is skipped and the other still gets its turn.
        const SurfaceRect area{std::max(wanted.left, 0.0f), std::max(wanted.top, 0.0f),
                               std::min(wanted.right, all.right), std::min(wanted.bottom, all.bottom)};
        if (!(area.left < area.right && area.top < area.bottom)) continue;
        if (!light_) light_.emplace(device_);
        // The watch begins before the pass and judges after its submission, which happens even
        // when the pass reports a failure.
        const SequenceWatch watch(device_);
        Status status = light_->Run(output, *pictures_[eye], area, area, descriptions);
        device_.MainWriter()->SubmitAndTime();
        status = watch.Judge(status);
        if (status == Status::Ok) continue;
        light_.reset();  // its tables may not be there
        return status;
    }
    return Status::Ok;
}

}  // namespace mmd
