#include "videoproc/features/enhance/detail_enhancer.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <string>
#include <utility>

#include "gpu/instruments/perf_scope.h"
#include "services/trace.h"
#include "videoproc/common/ensure_surface.h"
#include "videoproc/features/enhance/whole_words.h"
#include "videoproc/passes/kernel_launch.h"
#include "videoproc/passes/plane_blit.h"
#include "videoproc/scaling/debug_text.h"

// Two kernels sharpen luma: the first one measures each pixel's surroundings, the second one raises its
// difference to them, within limits that depend on the strength and on how much the picture is enlarged.

namespace mmd {
namespace {

/// The width in words of four pixels, of which a work item does one.
uint32_t WordsOf(const HwSurface& luma) { return luma.GetWidthInFormat(HwFormat::R8G8B8A8); }

/// The rows to work on. Luma may have more than the maps, if its last ones aren't shown.
TextureSize RowsOf(const HwSurface& luma, const DetailMaps& maps) {
    return {.height = std::min(luma.height, maps.differences.height)};
}

/// Sets the first four arguments, which are the same for all detail kernels.
void SetPictures(KernelLaunch& launch, const HwSurface& luma, const DetailMaps& maps,
                 compute::ChannelType lumaType) {
    launch.Image(luma, compute::ChannelOrder::RGBA, lumaType, RowsOf(luma, maps))
        .Image(maps.differences, compute::ChannelOrder::RGBA, compute::ChannelType::SnormInt8)
        .Image(maps.most, compute::ChannelOrder::RGBA, compute::ChannelType::UnormInt8)
        .Image(maps.least, compute::ChannelOrder::RGBA, compute::ChannelType::UnormInt8);
}

/// Sets the last arguments, the size in words and rows, and runs the kernel in groups of `group` by `group`.
Status LaunchDetail(KernelLaunch& launch, const HwSurface& luma, const DetailMaps& maps, uint32_t group,
                    const std::source_location& place = std::source_location::current()) {
    const uint32_t words = WordsOf(luma), rows = RowsOf(luma, maps).height;
    return launch.Set(static_cast<int32_t>(words), static_cast<int32_t>(rows))
        .Run(words, rows, group, /*dimensions=*/3, place);
}

/// The area of a rectangle, of whole pixels.
double AreaOf(const SurfaceRect& rect) {
    const auto whole = [](float size) { return std::trunc(double{std::max(0.0f, size)}); };
    return whole(rect.right - rect.left) * whole(rect.bottom - rect.top);
}

}  // namespace

/// Finds how strongly to sharpen: by the user's `level`, the other features, and the enlargement.
DetailLimits FindDetailLimits(float level, const FeatureSettings& settings, const SurfaceRect& to,
                              const SurfaceRect& from) {
    using enum VqFeature;
    constexpr float kLowest = 0.1f, kHalved = 0.09f;  // levels below `kHalved` get half of the low gain
    // Levels of 0.1 and 1 have the low and the high values; others lie on the line through both.
    const float part = (level - 1) / (1 - kLowest);
    const auto between = [&](float low, float high) { return high + part * (high - low); };
    const float lowGain = settings.TweakOr("DetailGainLow", 3.0f) * (level < kHalved ? 0.5f : 1);
    const float highOvershoot =
        settings.TweakOr("OvershootHigh", 0.95f);  // unless a developer's tool sets it
    DetailLimits limits{.zeroCrossing = between(settings.TweakOr("ZeroCrossingLow", 10.0f / 255),
                                                settings.TweakOr("ZeroCrossingHigh", 25.0f / 255)),
                        .edgeStrength = between(settings.TweakOr("EdgeStrengthLow", 40.0f / 255),
                                                settings.TweakOr("EdgeStrengthHigh", 1.0f / 3)),
                        // The lowest levels have half of the highest value. With less above them, 20 on the
                        // slider would sharpen less than 10.
                        .overshoot = std::max(between(settings.TweakOr("OvershootLow", 0.1f), highOvershoot),
                                              highOvershoot / 2),
                        .gain = between(lowGain, settings.TweakOr("DetailGainHigh", 6.0f))};

    // Features that remove noise and artefacts also blur, so detail gets more gain with them.
    if (settings.IsOn(Denoise, DenoiseModes::kPlain | DenoiseModes::kMotionCompensated))
        limits.gain *= settings.TweakOr("GainWithDenoise", 1.1f);
    if (settings.IsOn(MosquitoNR, ArtefactModes::kByContent))
        limits.gain *= settings.TweakOr("GainWithMosquitoNoise", 1.05f);
    if (settings.IsOn(DeBlock)) limits.gain *= settings.TweakOr("GainWithDeblocking", 1.05f);
    if (settings.IsOn(FalseContour, ArtefactModes::kByContent))
        limits.gain *= settings.TweakOr("GainWithFalseContours", 1.05f);
    if (settings.Modes(DynamicContrast) != 0)
        limits.overshoot *= settings.TweakOr("OvershootWithContrast", 0.75f);

    // Enlarged pictures get less, as their details are larger.
    constexpr float kLargestRatio = 6;
    const float width = std::max(from.right - from.left, 1.0f),
                height = std::max(from.bottom - from.top, 1.0f);
    const float ratio = std::max({(to.right - to.left) / width, (to.bottom - to.top) / height, 1.0f});
    const float enlarged = (ratio - 1) / std::min(ratio, kLargestRatio);
    limits.gain *= std::max(1 - 0.6f * enlarged, 0.0f);
    limits.overshoot *= std::max(1 - 0.55f * enlarged, 0.0f);

    // Pictures of standard definition get less still. If they are shown larger than full HD, also smaller
    // changes of luma count as edges.
    constexpr double kStandard = 768 * 576, kHigh = 1920 * 1088, kHighest = 4096 * 4096;
    const double source = AreaOf(from), target = AreaOf(to);
    if (source >= 1 && source <= kStandard) {
        limits.gain *= settings.TweakOr("GainOfSmallPictures", 0.65f);
        if (target > kHigh && target <= kHighest)
            limits.edgeStrength *= settings.TweakOr("EdgesOfEnlargedPictures", 0.55f);
    }
    return {settings.TweakOr("ZeroCrossing", limits.zeroCrossing),
            settings.TweakOr("EdgeStrength", limits.edgeStrength),
            settings.TweakOr("Overshoot", limits.overshoot), settings.TweakOr("DetailGain", limits.gain)};
}

/// Samples a Laplacian of Gaussian. The mean is subtracted, so that even areas give 0.
LaplacianFilter BuildLaplacianFilter(float sigma) {
    constexpr int kReach = kLaplacianFilterSide / 2;
    const double square = double{sigma} * sigma;
    LaplacianFilter filter;
    size_t next = 0;
    for (int y = -kReach; y <= kReach; ++y)
        for (int x = -kReach; x <= kReach; ++x) {
            const double distance = x * x + y * y;
            filter[next++] = static_cast<float>((distance - 2 * square) / (square * square) *
                                                std::exp(-distance / (2 * square)));
        }
    const float mean =
        std::accumulate(filter.begin(), filter.end(), 0.0f) / static_cast<float>(filter.size());
    float size = 0;
    for (float& weight : filter) {
        weight -= mean;
        size += std::fabs(weight);
    }
    for (float& weight : filter) weight /= size;
    return filter;
}

Status FindDetail(GpuDevice& device, const HwSurface& luma, const DetailMaps& maps,
                  const LaplacianFilter* filter, bool isSmallPicture) {
    // The kernels that apply a filter read luma as integers, and run in larger groups.
    const KernelName further =
        isSmallPicture ? KernelName::FindDetailFurtherSmall : KernelName::FindDetailFurther;
    KernelLaunch launch(device, filter ? further : KernelName::FindDetail);
    SetPictures(launch, luma, maps,
                filter ? compute::ChannelType::UnsignedInt8 : compute::ChannelType::UnormInt8);
    if (filter) launch.Data(*filter);
    return LaunchDetail(launch, luma, maps, /*group=*/filter ? 16 : 8);
}

Status AddDetail(GpuDevice& device, const HwSurface& target, const HwSurface& luma, const DetailMaps& maps,
                 const DetailLimits& limits) {
    KernelLaunch launch(device, KernelName::AddDetail);
    SetPictures(launch, luma, maps, compute::ChannelType::UnormInt8);
    launch.Image(target, compute::ChannelOrder::RGBA, compute::ChannelType::UnormInt8).Set(limits);
    return LaunchDetail(launch, luma, maps, /*group=*/8);
}

/// Reads how to sharpen. Returns false if this stage isn't chosen, or the GPU lacks its kernels.
bool DetailEnhancer::Prepare(const EnhancementRequest& request) {
    const FeatureSettings& settings = request.settings;
    const uint32_t modes = settings.DetailModes();
    if (!request.choice.enhancesDetail || !request.choice.enhancesDetailByKernels ||
        !settings.HasKernels({KernelName::FindDetail, KernelName::FindDetailFurther, KernelName::AddDetail,
                              KernelName::FindDetailFurtherSmall}))
        return false;
    const PicturePlace shown = request.blit.ShownPlace();
    const float level = ToFraction(settings.Strengths().detail);
    Use({.limits = FindDetailLimits(level, settings, shown.destination, shown.source),
         .hasWideFilter = settings.TweakOr("DetailLooksFurther", (modes & DetailModes::kByWideKernels) != 0),
         .isSmallPicture = settings.TweakOr("DetailOfSmallPictures", false),
         .sigma = settings.TweakOr("DetailSigma", DetailSettings{}.sigma),
         .showsLimits = settings.TweakOr("ShowDetailLimits", false)});
    // Logs kernels that aren't among the modes, which only a developer's tool can choose.
    if (!settings_.hasWideFilter && (modes & DetailModes::kByKernels) == 0)
        TraceFailure(TraceCategory::VideoProcessing);
    return true;
}

void DetailEnhancer::Use(const DetailSettings& settings) {
    settings_ = settings;
    if (std::exchange(sigma_, settings.sigma) != settings.sigma) filter_ = BuildLaplacianFilter(sigma_);
}

/// Measures the details of luma, and writes luma with stronger ones into `step.to`.
Status DetailEnhancer::Run(const EnhancementStep& step) {
    const PerfScope section(device_, perf_section::kDetail);
    const HwSurface &target = *FindPlane(step.to, 0), *source = FindPlane(step.from, 0);
    // Around the shown `part` (empty: all), and up to whole words, the kernels get copies of its edge.
    std::optional<SurfaceRect> part = step.part;
    const uint32_t rows = RowsToRead(*source, part);
    Status status = FillWords(device_, filled_, source, part);
    if (status != Status::Ok) return status;
    const HwSurface& luma = *source;
    for (OwnedSurface& map : maps_) {
        status = EnsureScratch(device_, map, luma.width, rows, SurfaceFormat::X8,
                               WorkspaceRequest(luma.IsProtected()));
        if (status != Status::Ok) return status;
    }
    const DetailMaps maps{*maps_[0]->MainPlane(), *maps_[1]->MainPlane(), *maps_[2]->MainPlane()};
    status = FindDetail(device_, luma, maps, settings_.hasWideFilter ? &filter_ : nullptr,
                        settings_.isSmallPicture);
    if (status != Status::Ok) return status;
    status = AddDetail(device_, target, luma, maps, settings_.limits);
    if (status == Status::Ok) status = ExtendPicture(target, target.width, rows);
    if (settings_.showsLimits) ShowLimits(step.to);
    if (ShowsDebugText(device_)) {
        const char* const title = !settings_.hasWideFilter   ? "Detail Enhancement Ver2 Simple"
                                  : settings_.isSmallPicture ? "Detail Enhancement Ver2 Advanced SD"
                                                             : "Detail Enhancement Ver2 Advanced";
        DrawDebugText(step.to, title, {10, 10, /*foreground=*/0xFA8072, /*background=*/0xB0E0E6});
    }
    return status;
}

/// Writes the limits into the lower left corner, a line each.
void DetailEnhancer::ShowLimits(VideoSurface& picture) const {
    const auto& [zeroCrossing, edgeStrength, overshoot, gain] = settings_.limits;
    const std::pair<const char*, float> lines[] = {{"ZeroCrossing: ", zeroCrossing},
                                                   {"EdgeStrength: ", edgeStrength},
                                                   {"OvershootGain: ", overshoot},
                                                   {"Gain: ", gain}};
    uint32_t above = 100;
    for (const auto& [name, value] : lines) {
        const uint32_t row = picture.GetHeight() > above ? picture.GetHeight() - above : 0;
        DrawDebugTextOnPlane(device_, *FindPlane(picture, 0), std::string(name) + ' ' + std::to_string(value),
                             {10, row, /*foreground=*/0, /*background=*/255});
        above -= 25;
    }
}

}  // namespace mmd
