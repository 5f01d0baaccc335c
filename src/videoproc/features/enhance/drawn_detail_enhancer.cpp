#include "videoproc/features/enhance/drawn_detail_enhancer.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "gpu/instruments/perf_scope.h"
#include "gpu/packet_writer.h"
#include "gpu/pass_tags.h"
#include "kernels/shader/shader_library.h"
#include "module/device_base.h"
#include "videoproc/common/ensure_surface.h"
#include "videoproc/features/enhance/whole_words.h"
#include "videoproc/passes/pass_rows.h"
#include "videoproc/passes/plane_blit.h"
#include "videoproc/scaling/debug_text.h"

// Artefacts are removed first, if the settings say so: luma is downscaled, smoothed there, and mixed with the
// large picture around edges and between blocks. Then another pass sharpens it.

namespace mmd {
namespace {

/// The size of a texel in texture coordinates, by which shaders find neighbours.
std::array<float, 4> TexelOf(const HwSurface& plane) {
    return {1 / static_cast<float>(plane.width), 1 / static_cast<float>(plane.height)};
}

/// How `DrawAll` draws the whole first image: scaled to the target's size, or unscaled.
enum class Fit : uint8_t { Scaled, Unscaled };
Status DrawAll(GpuDevice& device, const ShaderPass& pass, const HwSurface& target,
               const PassList<const HwSurface*>& images, std::span<const ConstantRegister> constants,
               Fit fit = Fit::Scaled) {
    return RunPass(device, pass,
                   {.targets = {&target},
                    .images = images,
                    .to = WholeRect(fit == Fit::Scaled ? target : *images[0]),
                    .from = WholeRect(*images[0]),
                    .constants = constants});
}

/// Returns weights for differences of 0 to 31 8-bit steps. They fall from 1 to 0, the more slowly the larger
/// `width` is. If it isn't above `leastWidth`, all of them are 0.
std::array<float, 32> DifferenceCurve(float leastWidth, float width) {
    std::array<float, 32> curve{};
    if (leastWidth >= width) return curve;
    const auto at = [width](size_t step) { return std::exp(-static_cast<float>(step) / 255 / width); };
    const float end = at(curve.size() - 1);
    for (size_t i = 0; i < curve.size(); ++i) curve[i] = (at(i) - end) / (1 - end);
    return curve;
}

}  // namespace

/// Turns the strengths against ringing and blocking into the shaders' constants.
ArtefactWeights FindArtefactWeights(const ArtefactSettings& settings) {
    // Each half of the slider has a line of its own for every weight; they meet in the middle.
    const bool isStrong = settings.ringing > 0.5f;
    const float part = isStrong ? 2 * (settings.ringing - 0.5f) : 2 * settings.ringing;
    ArtefactWeights weights{.blockLimit = 0.2f * settings.blocks,
                            .ringingPart = settings.removesRinging ? 1.0f : 0,
                            .blockPart = settings.removesBlocks ? 1.0f : 0};
    weights.width = isStrong ? 0.04f + 0.05f * part : 0.005f + 0.035f * part;
    weights.edge = isStrong ? 0.21f - 0.11f * part : 0.27f - 0.06f * part;
    weights.ringing = isStrong ? 0.03f + 0.02f * part : 0.01f + 0.02f * part;
    weights.sharpness = isStrong ? 0 : 3 - 3 * part;
    return weights;
}

Status HalveLuma(GpuDevice& device, const HwSurface& target, const HwSurface& source, float edge,
                 float ringing) {
    return DrawAll(device, passes::kHalveLuma, target, {&source},
                   FloatConstants({TexelOf(source), {edge, ringing}}));
}

Status SmoothHalfLuma(GpuDevice& device, const HwSurface& target, const HwSurface& source, float sharpness,
                      float smoothing) {
    return DrawAll(device, passes::kSmoothHalfLuma, target, {&source},
                   FloatConstants({TexelOf(source), {sharpness, smoothing}}), Fit::Unscaled);
}

Status FindBlockSteps(GpuDevice& device, const HwSurface& target, const HwSurface& source) {
    return DrawAll(device, passes::kFindBlockEdges, target, {&source}, FloatConstants({TexelOf(source)}));
}

Status LimitBlockSteps(GpuDevice& device, const HwSurface& target, const HwSurface& steps, float limit) {
    return DrawAll(device, passes::kLimitBlockEdges, target, {&steps},
                   FloatConstants({TexelOf(steps), {limit}}));
}

Status JoinSmallLuma(GpuDevice& device, const HwSurface& target, const SmallLuma& planes,
                     const SmallLumaWeights& weights) {
    const auto& [leastWidth, width, ringingPart, ringingOffset, unused, blockPart, blockOffset] = weights;
    const std::array<float, 32> curve = DifferenceCurve(leastWidth, width);
    FixedList<ConstantRegister, 3 + curve.size()> constants;
    for (const ConstantRegister& constant : FloatConstants(
             {TexelOf(planes.source), {ringingPart, ringingOffset, 1}, {blockPart, blockOffset, unused}}))
        constants.push_back(constant);
    for (const float part : curve) {  // the shader has a constant for each difference
        const auto index = static_cast<uint32_t>(constants.size());
        constants.push_back({index, {std::bit_cast<uint32_t>(part)}});
    }
    if (!device.Get<ShaderLibrary>().HasProgram(passes::kAddHalfLumaAndSteps.shader)) return Status::Failed;
    if (ringingPart != 0) device.MainWriter()->TagPass(pass_tag::kRinging);
    if (blockPart != 0) device.MainWriter()->TagPass(pass_tag::kBlockEdges);
    return DrawAll(device, passes::kAddHalfLumaAndSteps, target,
                   {&planes.source, &planes.half, &planes.blockLimits}, constants, Fit::Unscaled);
}

Status DrawDetail(GpuDevice& device, const HwSurface& target, const HwSurface& source,
                  const SurfaceRect& area, float strength, bool isOldProgram) {
    // Video is always drawn with the old shader. Only tools also run its successor, which does the same.
    // Changes of luma below `kNoise` may be noise, those above `kEdge` are edges. Both are sharpened less.
    constexpr float kNoise = 10.0f / 255, kEdge = 25.0f / 255;
    const auto all = [](float value) { return std::array{value, value, value, value}; };
    const float width = 1 / static_cast<float>(source.GetWidthInFormat(HwFormat::R8G8B8A8));
    const float height = 1 / static_cast<float>(source.height);
    ConstantList constants = FloatConstants({all(kNoise), all(strength / 4), all(kEdge)});
    if (isOldProgram)
        constants.push_back({3, {std::bit_cast<uint32_t>(width), std::bit_cast<uint32_t>(height)}});
    // The pass counts words of four pixels. If both planes have as many, but other widths in pixels, this
    // keeps the words in their columns.
    SurfaceRect from = area;
    if (source.GetWidthInFormat(HwFormat::R8G8B8A8) == target.GetWidthInFormat(HwFormat::R8G8B8A8)) {
        const auto own = static_cast<float>(source.width), other = static_cast<float>(target.width);
        from = {area.left * own / other, area.top, area.right * own / other, area.bottom};
    }
    return RunPass(device, isOldProgram ? passes::kEnhanceDetailOld : passes::kEnhanceDetail,
                   {.targets = {&target},
                    .images = {&source},
                    .to = area,
                    .from = from,
                    .constants = constants,
                    .step = {{-width, width, -height, height}}});
}

namespace {

/// Lets a developer's tool replace single weights.
ArtefactWeights TuneWeights(const FeatureSettings& settings, const ArtefactWeights& usual) {
    const auto tweakOr = [&](const char* name, float value) { return settings.TweakOr(name, value); };
    // What the user has switched off stays off.
    const auto part = [&](const char* name, float value) { return value != 0 ? tweakOr(name, value) : 0; };
    return {.width = tweakOr("ArtefactWidth", usual.width),
            .edge = tweakOr("ArtefactEdge", usual.edge),
            .ringing = tweakOr("ArtefactRinging", usual.ringing),
            .sharpness = tweakOr("ArtefactSharpness", usual.sharpness),
            .smoothing = tweakOr("ArtefactSmoothing", usual.smoothing),
            .blockLimit = tweakOr("ArtefactBlockLimit", usual.blockLimit),
            .ringingPart = part("ArtefactRingingPart", usual.ringingPart),
            .blockPart = part("ArtefactBlockPart", usual.blockPart),
            .ringingOffset = tweakOr("ArtefactRingingOffset", usual.ringingOffset),
            .blockOffset = tweakOr("ArtefactBlockOffset", usual.blockOffset)};
}

}  // namespace

/// Reads how much to sharpen, and which artefacts to remove before. Returns false if there is nothing to do.
bool DrawnDetailEnhancer::Prepare(const EnhancementRequest& request) {
    const FeatureSettings& settings = request.settings;
    const EnhancementChoice& choice = request.choice;
    const bool enhances = settings.IsOn(VqFeature::DetailEnhance, DetailModes::kDrawn);
    const bool hasDetail = settings.HasShaders({passes::kEnhanceDetailOld.shader});
    const bool cleans = settings.HasShaders({Shader::JoinSmallLuma, Shader::HalveLuma,
                                             Shader::SmoothSmallLuma, Shader::FindSteps, Shader::LimitSteps});
    if (!choice.enhancesDetail || choice.enhancesDetailByKernels) return false;
    std::optional<float> detail;
    if (hasDetail && settings.TweakOr("LegacyDetail", enhances))
        detail = settings.TweakOr("LegacyDetailLevel", ToFraction(settings.Strengths().detail));
    Use(detail,
        {.removesRinging = cleans && choice.removesMosquitoNoiseFirst,
         .removesBlocks = cleans && choice.removesBlocksFirst,
         .ringing = settings.TweakOr("MosquitoNoiseLevel", ToFraction(settings.Strengths().mosquitoNoise)),
         .blocks = ToFraction(settings.Strengths().deblocking)});
    weights_ = TuneWeights(settings, weights_);
    return detail_ || artefacts_.removesRinging || artefacts_.removesBlocks;
}

void DrawnDetailEnhancer::Use(std::optional<float> detail, const ArtefactSettings& artefacts) {
    detail_ = detail;
    artefacts_ = artefacts;
    weights_ = FindArtefactWeights(artefacts);
}

/// Removes artefacts from luma and then sharpens it, or does only one of both, as `Prepare` has chosen.
Status DrawnDetailEnhancer::Run(const EnhancementStep& step) {
    constexpr float kStrongest = 4;  // the strength for `DrawDetail` if `detail_` is 1
    const PerfScope section(device_, perf_section::kDrawnDetail);
    const HwSurface &target = *FindPlane(step.to, 0), &source = *FindPlane(step.from, 0);
    const bool cleans = artefacts_.removesRinging || artefacts_.removesBlocks;
    if (!detail_) return cleans ? Clean(target, source) : Status::Failed;

    const HwSurface* luma = &source;
    if (cleans) {
        Status status = EnsureSurface(device_, clean_, source.width, source.height, SurfaceFormat::X8,
                                      source.IsProtected());
        if (status == Status::Ok) status = Clean(*clean_->MainPlane(), source);
        if (status != Status::Ok) return status;
        luma = clean_->MainPlane();
    }
    const PerfScope inner(device_, perf_section::kDrawnEdges);
    // Around the shown `part` (empty: all), and up to whole words, the shader gets copies of its edge.
    std::optional<SurfaceRect> part = step.part;
    const uint32_t rows = RowsToRead(*luma, part);
    Status status = FillWords(device_, filled_, luma, part);
    HwSurface upper = *luma;  // without the last rows, if these aren't shown
    upper.height = rows;
    if (status == Status::Ok)
        status =
            DrawDetail(device_, target, upper, target.ScaleRectToSurface(step.area), kStrongest * *detail_);
    if (ShowsDebugText(device_))
        DrawDebugText(step.to, "Legacy Detail Enhancement", {10, 10, 0xFA8072, /*background=*/0xFFFFFFFF});
    return status;
}

/// Draws luma without the artefacts that the settings name. The last pass also gets the maps of a kind that
/// isn't removed, which it ignores: its weight is 0 then.
Status DrawnDetailEnhancer::Clean(const HwSurface& target, const HwSurface& source) {
    const uint32_t halfWidth = source.width / 2, halfHeight = source.height / 2;
    const uint32_t across = std::max(source.width / 8, 1u), down = std::max(source.height / 8, 1u);
    Status status = EnsureSurfaces(device_,
                                   {{half_, halfWidth, halfHeight},
                                    {smoothHalf_, halfWidth, halfHeight},
                                    {blockSteps_, across, down, SurfaceFormat::XRGB8888},
                                    {blockLimits_, across, down}},
                                   PictureRequest(source.IsProtected()));
    if (status != Status::Ok) return status;

    const HwSurface &half = *half_->MainPlane(), &smoothHalf = *smoothHalf_->MainPlane();
    const HwSurface &steps = *blockSteps_->MainPlane(), &limits = *blockLimits_->MainPlane();
    const ArtefactWeights& w = weights_;
    if (artefacts_.removesRinging) {
        status = HalveLuma(device_, half, source, w.edge, w.ringing);
        if (status == Status::Ok)
            status = SmoothHalfLuma(device_, smoothHalf, half, w.sharpness, w.smoothing);
    }
    if (artefacts_.removesBlocks && status == Status::Ok) {
        status = FindBlockSteps(device_, steps, source);
        if (status == Status::Ok) status = LimitBlockSteps(device_, limits, steps, w.blockLimit);
    }
    if (status != Status::Ok) return status;
    constexpr float kLeastWidth = 0.005f;  // the width for the strength 0, which so changes nothing
    return JoinSmallLuma(
        device_, target, {source, smoothHalf, limits},
        {kLeastWidth, w.width, w.ringingPart, w.ringingOffset, /*unused=*/0, w.blockPart, w.blockOffset});
}

}  // namespace mmd
