#include "videoproc/features/hdr/hdr_steps.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "gpu/surface_lock.h"
#include "kernels/library/kernel_library.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "services/bytes.h"
#include "services/settings.h"
#include "videoproc/common/filter_weights.h"
#include "videoproc/common/output_gamma.h"
#include "videoproc/common/rect_bands.h"
#include "videoproc/features/hdr/hdr_combined_filter.h"
#include "videoproc/features/hdr/hdr_matrices.h"
#include "videoproc/passes/kernel_launch.h"
#include "videoproc/passes/plane_blit.h"
#include "videoproc/scaling/debug_text.h"

namespace mmd {
namespace {

/// Makes memory with four 32-bit values in each of `height` rows, unless there is.
Status EnsureNumbers(GpuDevice& device, OwnedSurface& memory, uint32_t height,
                     const SurfaceRequest& request) {
    constexpr uint32_t kWidth = 4;
    if (memory && memory->IsProtected() == bool(request.flags & SurfaceRequest::kProtected))
        return Status::Ok;
    memory.reset();
    return CreateSurface(device, memory, kWidth, height, SurfaceFormat::ARGB8888, request);
}

}  // namespace

bool HasHdrSteps(GpuDevice& device) {
    const KernelSet& kernels = KernelsOf(device);
    using enum KernelName;
    return std::ranges::all_of(
        std::array{ScaleHdr, ScaleHdrWithCurve, MapTones, AnalyzeHistogram, MakeToneCurve},
        [&](KernelName kernel) { return kernels.Find(kernel) != nullptr; });
}

/// Scales a YUV picture, and converts it to linear light. `mapsTones` or a `curve` also map its tones.
Status HdrToRgbF16Converter::Run(const HdrConversion& conversion, float factor, bool mapsTones,
                                 const VideoSurface* curve) {
    constexpr uint32_t kLinesPerItem = 4, kAcross = 8, kDown = 16;
    VideoSurface &target = *conversion.target, &source = *conversion.source;
    const SurfaceRect &to = conversion.to, &from = conversion.from;
    const auto [width, height] = SizeOf(to);
    if (IsEmpty(to) || IsEmpty(from) || !FindPlane(source, 1) || !FindPlane(target, 0)) return Status::Failed;
    VideoSurface* picture = &source;
    const Status deepened = Deepen(picture, deep_, target);
    if (deepened != Status::Ok) return deepened;
    const std::array ratio = RatiosOf(to, from);
    if (ratio[0] != ratio_) {
        weights_ = ScalerTaps({.response = SelectScalerResponse(1 / ratio[0], 0),
                               .taps = 4,
                               .phases = 128,
                               .window = FilterWindow::GrowsWithTaps});
        ratio_ = ratio[0];
    }
    // The PQ values between which the kernel maps tones. It takes eight; the last four stay 0.
    std::array<float, 8> toneRange{};
    const LuminanceRange &stream = conversion.stream.range, &display = conversion.display.range;
    if (mapsTones)
        toneRange = {PqOfNits(stream.most), PqOfNits(stream.least), PqOfNits(display.most),
                     PqOfNits(display.least)};
    // Holds the source pixels of a group, as the kernel places them.
    const auto sharedBytes = (static_cast<uint32_t>(std::max(1.0f, ratio[0]) * 64) + 12) * 64;
    constexpr float kVideoGamma = 2.4f;
    const float gamma = conversion.sourceColors.curve == programs::TransferFunction::Sdr
                            ? kVideoGamma
                            : GetOutputGamma(device_);
    KernelLaunch launch(device_, curve ? KernelName::ScaleHdrWithCurve : KernelName::ScaleHdr);
    launch.IntegerImage(*FindPlane(*picture, 0), compute::ChannelOrder::R)
        .Image(*FindPlane(*picture, 1), compute::ChannelOrder::RG)
        .Data(weights_)
        .Data(FlatRows(MakeDecodingRows(source, conversion.sourceColors, conversion.controls)))
        .Set(WholeCorners(from), WholeCorners(to), ratio, gamma, sharedBytes, kLinesPerItem,
             /*sourceLines=*/ratio[1] * 64 + 3, factor, static_cast<int32_t>(conversion.sourceColors.curve))
        .Local(sharedBytes + 256)
        .Image(*FindPlane(target, 0), OrderOfRgb(target.GetFormat()))
        .Set(int32_t{mapsTones || curve}, toneRange);
    if (curve) launch.Buffer(*curve->MainPlane());
    const auto whole = [](float items, uint64_t unit) {
        return AlignUp(static_cast<uint64_t>(std::ceil(items)), unit);
    };
    const Status status =
        launch.Run({whole(width, kAcross), whole(height / kLinesPerItem, kDown)}, {kAcross, kDown});
    // Only if developers want debug texts.
    DrawDebugText(target, "P010ToRGBF16 HDR", {.x = 10, .y = 10, .background = 0xFF0000});
    return status;
}

/// Lets the GPU count the picture's luma, find its range, and make a curve that maps this to the display.
Status HdrDynamicToneMapper::BuildAdaptiveCurve(VideoSurface& source, const HdrMetadata& display,
                                                const VideoSurface*& curve) {
    constexpr uint32_t kEntries = 1024;
    constexpr uint32_t kStatisticsRows = 6;  // only the first two numbers are known, see `statistics_`
    constexpr float kDarkestNits = 0.01f, kKneeShare = 0.94f;  // of the display's peak
    Status status = EnsureNumbers(device_, statistics_, kStatisticsRows, CountsRequest(source.IsProtected()));
    if (status == Status::Ok)
        status = EnsureNumbers(device_, curve_, kEntries, PictureRequest(source.IsProtected()));
    if (status == Status::Ok) status = detector_.Measure(source, WholeRect(source), /*isHdr=*/true);
    if (status != Status::Ok) return status;
    const uint32_t hundredth = source.GetWidth() * source.GetHeight() / 100;
    // Leave out the darkest and the brightest hundredth of all pixels.
    status = KernelLaunch(device_, KernelName::AnalyzeHistogram)
                 .Buffer(*detector_.Histograms())
                 .Buffer(*detector_.Result())
                 .Buffer(*statistics_->MainPlane())
                 .Set(/*black=*/hundredth, /*white=*/99 * hundredth,
                      /*difference=*/static_cast<float>(hundredth) / 2)
                 .Run(/*size=*/{256, 1}, /*group=*/{256, 1});
    if (status != Status::Ok) return status;
    status = KernelLaunch(device_, KernelName::MakeToneCurve)
                 .Buffer(*curve_->MainPlane())
                 .Buffer(*statistics_->MainPlane())
                 .Set(PqOfNits(kDarkestNits), PqOfNits(kKneeShare * display.range.most),
                      PqOfNits(display.range.most))
                 .Run(/*size=*/{kEntries, 1}, /*group=*/{64, 1});
    constexpr uint32_t kShowsCurve = 88;  // value of the setting
    if (status == Status::Ok && SettingsOf(device_).GetValue(Setting::EnableVisualizer) == kShowsCurve)
        status = ShowCurve(source);
    if (status == Status::Ok) curve = curve_.get();
    return status;
}

/// Draws the histogram and the curve into the picture, for developers.
Status HdrDynamicToneMapper::ShowCurve(VideoSurface& picture) {
    std::array<float, 2> levels{0, 255};
    {
        const SurfaceLock lock(*statistics_, VideoSurface::kReadOnly);
        ReadRecord(lock.Bytes(), levels);  // the statistics begin with the darkest and the brightest luma
    }
    const HwSurface *const luma = FindPlane(picture, 0), *const chroma = FindPlane(picture, 1);
    if (!chroma) return Status::Failed;
    const compute::ChannelType type = picture.GetFormat() == SurfaceFormat::P010
                                          ? compute::ChannelType::UnsignedInt16
                                          : compute::ChannelType::UnsignedInt8;
    const Status status = KernelLaunch(device_, KernelName::DrawHistogram)
                              .Image(*luma, compute::ChannelOrder::R, type)
                              .Image(*chroma, compute::ChannelOrder::RG, type)
                              .Buffer(*detector_.Histograms())
                              .Buffer(*detector_.Result())
                              .Set(SceneChangeDetector::kZones, static_cast<int32_t>(levels[0]),
                                   static_cast<int32_t>(levels[1]), /*threshold=*/0, /*left=*/16, /*top=*/64)
                              .Run(/*size=*/{256, 1}, /*group=*/{256, 1});
    if (status != Status::Ok) return status;
    return KernelLaunch(device_, KernelName::DrawToneCurve)
        .Image(*luma, compute::ChannelOrder::R, type)
        .Image(*chroma, compute::ChannelOrder::RG, type)
        .Buffer(*curve_->MainPlane())
        .Set(/*entries=*/1024u, /*values=*/256u, /*darkest=*/0, /*brightest=*/255, /*left=*/0, /*top=*/768)
        .Run(/*size=*/{1024, 1}, /*group=*/{256, 1});
}

/// Maps linear light to the luminance and gamut of the display, and encodes it for the target.
Status HdrDynamicToneMapper::RunToneMapping(const HdrConversion& light) {
    constexpr uint32_t kGroup = 8;
    constexpr float kSmallest = 0.01f, kUsualPeak = 4000, kMostBlack = 0.05f, kSdrWhite = 80;  // nits
    constexpr float kMapsGamut = 1, kUnchanged = 1;  // the latter for brightness, contrast and saturation
    const HwSurface *const target = FindPlane(*light.target, 0), *const source = FindPlane(*light.source, 0);
    if (!target || !source) return Status::Failed;
    const LuminanceRange &stream = light.stream.range, &display = light.display.range;
    const float brightest = light.keepsTones           ? kSdrWhite
                            : stream.most >= kSmallest ? stream.most
                                                       : kUsualPeak;
    const bool keepsTones = light.keepsTones || display.most + 0.5f >= brightest;  // within half a nit
    const DisplayMatrices matrices(device_, light.sourceColors.ToColorimetry().gamut, light.display.primaries,
                                   light.targetColors.ToColorimetry().gamut);
    const bool isSdr = light.targetColors.curve == programs::TransferFunction::Sdr;  // else linear
    return KernelLaunch(device_, KernelName::MapTones)
        .Image(*source, compute::ChannelOrder::RGBA)
        .Set(WholeCorners(light.from), WholeCorners(light.to))
        .Image(*target, OrderOfRgb(light.target->GetFormat()))
        .Data(FlatRows(matrices.fromXyz))
        .Set(display.most, std::min(display.least, kMostBlack), kMapsGamut, /*output=*/isSdr ? 1 : 2,
             int32_t{keepsTones}, kUnchanged, kUnchanged, kUnchanged, brightest)
        .Data(FlatRows(matrices.toTarget))
        .Run(static_cast<uint64_t>(light.to.right - light.to.left),
             static_cast<uint64_t>(light.to.bottom - light.to.top), kGroup, /*dimensions=*/2);
}

}  // namespace mmd
