#include "videoproc/features/hdr/hdr_combined_filter.h"

#include <algorithm>
#include <cmath>
#include <span>
#include <string_view>

#include "gpu/surface_lock.h"
#include "kernels/library/kernel_library.h"
#include "module/device_base.h"
#include "programs/kernels/hdr.h"
#include "services/bytes.h"
#include "videoproc/common/ensure_surface.h"
#include "videoproc/common/filter_weights.h"
#include "videoproc/common/output_gamma.h"
#include "videoproc/common/rect_bands.h"
#include "videoproc/features/hdr/hdr_matrices.h"
#include "videoproc/passes/kernel_launch.h"
#include "videoproc/passes/plane_blit.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd {
namespace {

using programs::LightControl;
using programs::TransferFunction;
using enum SurfaceFormat;

/// Source pixels for one of the target in either direction, up to which kernels with four taps are used.
constexpr float kMostRatio = 10;

/// The corners of the smallest rectangle of whole pixels around the source rectangle.
std::array<int32_t, 4> SourceCorners(const SurfaceRect& rect) {
    return WholeCorners({rect.left, rect.top, std::ceil(rect.right), std::ceil(rect.bottom)});
}

uint32_t RoundUpTo(uint32_t unit, float value) { return AlignUp(static_cast<uint32_t>(value), unit); }

bool IsHdr(TransferFunction curve) { return curve != TransferFunction::Sdr; }

/// The luminance range from which tones are mapped.
LuminanceRange SourceRange(const HdrConversion& conversion) {
    const TransferFunction curve = conversion.sourceColors.curve;
    const bool isVideo = IsTwoPlane420(conversion.source->GetFormat());
    if (curve == TransferFunction::Hlg && isVideo) return kHlgRange;
    const LuminanceRange& told = conversion.stream.range;
    constexpr float kSmallest = 0.01f;  // nits; below it, the peak isn't known, and a usual one counts
    const float most = told.most >= kSmallest ? told.most : IsHdr(curve) ? 4000.0f : 80.0f;
    // Videos may be brighter than their metadata says, so nothing is cut that the display can show.
    return {told.least, std::max(most, conversion.display.range.most)};
}

uint32_t NumberOf(TransferFunction curve) { return static_cast<uint32_t>(curve); }

void SetTable(KernelLaunch& launch, const VideoSurface& table) {
    launch.Image(*table.MainPlane(), compute::ChannelOrder::R, compute::ChannelType::Float);
}

/// Weights of four lines of chroma, to interpolate one at 32 positions between the middle two: a filter with
/// the weights 1/4, 1/2 and 1/4, whose centre moves from the second line (`t` is 0) to the third (1).
std::array<float, 128> ChromaWeights() {
    constexpr size_t kPlaces = 32;
    std::array<float, 4 * kPlaces> weights;
    for (size_t i = 0; i < kPlaces; ++i) {
        const float t = static_cast<float>(i) / (kPlaces - 1), rest = 1 - t;
        const std::array place{rest / 4, rest / 2 + t / 4, t / 2 + rest / 4, t / 4};
        std::ranges::copy(place, weights.begin() + 4 * i);
    }
    return weights;
}

/// Writes a curve into a surface that kernels read, and makes that first if it is null.
Status WriteCurve(GpuDevice& device, OwnedSurface& surface, const CurveTable& curve) {
    Status status = Status::Ok;
    if (!surface)
        status =
            CreateSurface(device, surface, static_cast<uint32_t>(curve.size()), 1, ARGB8888, kWrittenByCpu);
    return status == Status::Ok ? WriteBytes(*surface, std::as_bytes(std::span(curve))) : status;
}

}  // namespace

/// One run of one of the six kernels, whose orders of arguments differ: `kArguments` sets each by its name.
struct HdrCombinedFilter::Launch {
    const HdrCombinedFilter& filter;
    const HdrConversion& conversion;
    VideoSurface& picture;            ///< the source, in a depth that kernels read
    const float factor;               ///< multiplies linear light, which has 10,000 nits at 1
    std::array<float, 2> ratio{};     ///< source pixels for one of the target, across and down
    KernelName kernel{};              ///< `None` if there is none for these formats
    const MatrixRows decode, encode;  ///< from the source to RGB, and from RGB to the target
    const DisplayMatrices matrices;   ///< map the gamut to the display's
    uint32_t linesPerItem = 1;        ///< of the target, that a work item writes
    float sourceLines = 0;            ///< that a group reads
    uint32_t sharedBytes = 0;         ///< of memory that a group shares
    std::array<uint64_t, 3> size{1, 1}, group{8, 8};  ///< work items of the whole run, and of a group

    Launch(const HdrCombinedFilter& owner, const HdrConversion& wanted, VideoSurface& source,
           float lightFactor);
    Status Run(GpuDevice& device) const;

private:
    struct Argument {
        std::string_view name;
        void (*set)(const Launch&, KernelLaunch&);
    };
    static const std::array<Argument, 47> kArguments;

    KernelName ChooseKernel() const;
    void ChooseSizes();
    /// Whether the scaling filter is bilinear, as in kernels named `...Linear`; else it has four taps.
    bool ScalesBilinearly() const {
        return kernel == KernelName::HdrToRgbLinear || kernel == KernelName::HdrToYuvLinear;
    }
    bool HasRgbSource() const { return !IsTwoPlane420(conversion.source->GetFormat()); }
    bool TellsStudioRange() const;
    uint32_t Control() const;

    const HwSurface& Source(size_t plane) const { return *FindPlane(picture, plane); }
    const HwSurface& Target(size_t plane) const { return *FindPlane(*conversion.target, plane); }
    void SetCurve(KernelLaunch& launch, TransferCurve curve) const {
        SetTable(launch, *filter.curves_[static_cast<size_t>(curve)]);
    }
    float Gamma() const;
    float ChromaOffset() const;
};

/// What to set for each argument, by its name in the kernels.
const std::array<HdrCombinedFilter::Launch::Argument, 47> HdrCombinedFilter::Launch::kArguments{{
    {"srcImageY", [](auto& a, auto& launch) { launch.IntegerImage(a.Source(0), compute::ChannelOrder::R); }},
    {"srcImageUV", [](auto& a, auto& launch) { launch.Image(a.Source(1), compute::ChannelOrder::RG); }},
    {"inputRGB", [](auto& a, auto& launch) { launch.Image(a.Source(0), OrderOfRgb(a.picture.GetFormat())); }},
    {"dstImageY", [](auto& a, auto& launch) { launch.Image(a.Target(0), compute::ChannelOrder::R); }},
    {"dstImageUV", [](auto& a, auto& launch) { launch.Image(a.Target(1), compute::ChannelOrder::RG); }},
    {"dstImageRGB",
     [](auto& a, auto& launch) { launch.Image(a.Target(0), OrderOfRgb(a.conversion.target->GetFormat())); }},

    {"DePQLUT", [](auto& a, auto& launch) { a.SetCurve(launch, TransferCurve::PqToLight); }},
    {"PQLUT", [](auto& a, auto& launch) { a.SetCurve(launch, TransferCurve::LightToPq); }},
    {"ToneLUT", [](auto& a, auto& launch) { SetTable(launch, *a.filter.tones_); }},
    {"DeGammaLUT",
     [](auto& a, auto& launch) {
         a.SetCurve(launch,
                    a.conversion.isDesktop ? TransferCurve::DesktopToLight : TransferCurve::GammaToLight);
     }},
    {"GammaLUT",
     [](auto& a, auto& launch) {
         a.SetCurve(launch,
                    a.conversion.isDesktop ? TransferCurve::LightToDesktop : TransferCurve::LightToGamma);
     }},
    {"InvHLGLUT", [](auto& a, auto& launch) { a.SetCurve(launch, TransferCurve::HlgToLight); }},
    {"HLGLUT", [](auto& a, auto& launch) { a.SetCurve(launch, TransferCurve::LightToHlg); }},

    {"pCscMatrixBuf", [](auto& a, auto& launch) { launch.Data(FlatRows(a.decode)); }},
    {"pCscOutMatrixBuf", [](auto& a, auto& launch) { launch.Data(FlatRows(a.encode)); }},
    {"pCSCOutMatrix", [](auto& a, auto& launch) { launch.Data(FlatRows(a.encode)); }},
    // Kernels for RGB sources convert to full-range BT.2020 YUV to scale the picture, and back.
    {"pCSCMatrix",
     [](auto&, auto& launch) { launch.Data(FlatRows(CscMatrix(ColorConversion::FullBt2020ToRgb).Rows())); }},
    {"pCSCOut1Matrix",
     [](auto&, auto& launch) { launch.Data(FlatRows(CscMatrix(ColorConversion::RgbToFullBt2020).Rows())); }},
    {"pCSCRGBtoYUV2Matrix",
     [](auto&, auto& launch) { launch.Data(FlatRows(CscMatrix(ColorConversion::RgbToFullBt2020).Rows())); }},
    {"pGamutMapMatrix", [](auto& a, auto& launch) { launch.Data(FlatRows(a.matrices.fromXyz)); }},
    {"pQMXSorTwistMatrix", [](auto& a, auto& launch) { launch.Data(FlatRows(a.matrices.toTarget)); }},
    {"pRgbTwistMatrix", [](auto& a, auto& launch) { launch.Data(FlatRows(a.matrices.toTarget)); }},
    {"pRGBTwistMatrixBuf", [](auto& a, auto& launch) { launch.Data(FlatRows(a.matrices.toTarget)); }},
    {"bufferTwistMatrix", [](auto& a, auto& launch) { launch.Data(FlatRows(a.matrices.toTarget)); }},
    {"bufferTwist1Matrix", [](auto&, auto& launch) { launch.Data(FlatRows(Bt709ToBt2020Columns())); }},
    {"pScalingCoefBuf", [](auto& a, auto& launch) { launch.Data(a.filter.weights_); }},
    {"pScalingCoefUVBuf", [](auto&, auto& launch) { launch.Data(ChromaWeights()); }},

    {"rectSrc", [](auto& a, auto& launch) { launch.Set(SourceCorners(a.conversion.from)); }},
    {"rectDst", [](auto& a, auto& launch) { launch.Set(WholeCorners(a.conversion.to)); }},
    {"scalingRatio", [](auto& a, auto& launch) { launch.Set(a.ratio); }},
    {"deltaSrcY", [](auto& a, auto& launch) { launch.Set(a.sourceLines); }},
    {"deltaDstY", [](auto& a, auto& launch) { launch.Set(a.linesPerItem); }},
    {"ldsSizeY", [](auto& a, auto& launch) { launch.Set(a.sharedBytes); }},
    {"pDataTemp", [](auto& a, auto& launch) { launch.Local(a.sharedBytes); }},
    {"pDataTempY", [](auto& a, auto& launch) { launch.Local(a.sharedBytes); }},
    {"pDataTempU", [](auto& a, auto& launch) { launch.Local(a.sharedBytes); }},
    {"pDataTempV", [](auto& a, auto& launch) { launch.Local(a.sharedBytes); }},

    {"gamma", [](auto& a, auto& launch) { launch.Set(a.Gamma()); }},
    {"normFactor", [](auto& a, auto& launch) { launch.Set(a.factor); }},
    {"lumaOffset", [](auto&, auto& launch) { launch.Set(0.0f); }},  // the matrix subtracts black
    {"displayMaxLuminance", [](auto& a, auto& launch) { launch.Set(a.conversion.display.range.most); }},
    {"displayMinLuminance", [](auto& a, auto& launch) { launch.Set(a.conversion.display.range.least); }},
    {"nonLinearType", [](auto& a, auto& launch) { launch.Set(NumberOf(a.conversion.sourceColors.curve)); }},
    {"outputGammaType", [](auto& a, auto& launch) { launch.Set(NumberOf(a.conversion.targetColors.curve)); }},
    {"chromaCositing", [](auto& a, auto& launch) { launch.Set(a.ChromaOffset()); }},
    {"dstFormat", [](auto&, auto& launch) { launch.Set(0); }},  // kernels read it from "kernelControlFlags"
    {"kernelControlFlags", [](auto& a, auto& launch) { launch.Set(a.Control()); }},
}};

/// `decode` is for full-range YUV if the kernel converts studio range itself (see `TellsStudioRange`).
HdrCombinedFilter::Launch::Launch(const HdrCombinedFilter& owner, const HdrConversion& wanted,
                                  VideoSurface& source, float lightFactor)
    : filter(owner),
      conversion(wanted),
      picture(source),
      factor(lightFactor),
      ratio(RatiosOf(wanted.to, wanted.from)),
      kernel(ChooseKernel()),
      decode((TellsStudioRange() ? MakeFullDecodingRows : MakeDecodingRows)(
          *wanted.source, wanted.sourceColors, wanted.controls)),
      encode(MakeFullEncodingRows(*wanted.target, wanted.targetColors)),
      matrices(filter.device_, wanted.sourceColors.ToColorimetry().gamut, wanted.display.primaries,
               wanted.targetColors.ToColorimetry().gamut,
               kernel == KernelName::HdrLightToYuvByTables ? Gamut::Bt709 : Gamut::Bt2020) {
    ChooseSizes();
}

/// Chooses the kernel by the formats, and by how much the picture shrinks. `None`: there is none for these.
KernelName HdrCombinedFilter::Launch::ChooseKernel() const {
    const SurfaceFormat had = conversion.source->GetFormat(), wanted = conversion.target->GetFormat();
    const bool shrinksMuch = std::max(ratio[0], ratio[1]) > kMostRatio;
    const bool toPlanes = IsNv12OrP010(wanted);
    if (had == P010 || had == NV12) {
        if (toPlanes) return shrinksMuch ? KernelName::HdrToYuvLinear : KernelName::HdrToYuvByTables;
        const bool isRgb = IsWindowRgb(wanted) || wanted == R16G16B16A16F;
        // There is no HLG in RGB.
        if (!isRgb || conversion.targetColors.curve == TransferFunction::Hlg) return KernelName::None;
        return shrinksMuch ? KernelName::HdrToRgbLinear : KernelName::HdrToRgbByTables;
    }
    if (!toPlanes || !(IsWindowRgb(had) || had == R16G16B16A16F)) return KernelName::None;
    // The kernel for half floats only takes linear light.
    return had == R16G16B16A16F && conversion.sourceColors.curve == TransferFunction::Linear
               ? KernelName::HdrLightToYuvByTables
               : KernelName::HdrTenBitsToYuvByTables;
}

/// Computes the work items, and the memory that a group shares for its source pixels.
void HdrCombinedFilter::Launch::ChooseSizes() {
    const float width = conversion.to.right - conversion.to.left,
                height = conversion.to.bottom - conversion.to.top;
    linesPerItem = ScalesBilinearly() ? 1 : 4;
    group = {8, ScalesBilinearly() || HasRgbSource() ? 8u : 16u};
    const float lines = std::ceil(height / static_cast<float>(linesPerItem));
    size = {RoundUpTo(8, std::ceil(width)), RoundUpTo(static_cast<uint32_t>(group[1]), lines)};
    // The scaling filter reads three lines more than a group writes.
    sourceLines = static_cast<float>(group[1] * linesPerItem) * ratio[1] + 3;
    // In bytes, by the formulas with which the kernels divide this memory.
    sharedBytes = HasRgbSource() ? (static_cast<uint32_t>(std::max(1.0f, ratio[0]) * 64) + 12) * 32
                                 : static_cast<uint32_t>(std::ceil(sourceLines)) * 32;
}

/// The gamma that kernels get: for HDR sources that of the user's display correction, else that of videos.
float HdrCombinedFilter::Launch::Gamma() const {
    constexpr float kVideoGamma = 2.4f;
    return IsHdr(conversion.sourceColors.curve) ? GetOutputGamma(filter.device_) : kVideoGamma;
}

/// How far right of its first luma pixel a chroma sample lies, in the picture that has subsampled chroma.
float HdrCombinedFilter::Launch::ChromaOffset() const {
    const bool hasChroma = IsTwoPlane420(conversion.source->GetFormat());
    const VideoSurface& sited = hasChroma ? *conversion.source : *conversion.target;
    return sited.GetChromaSiting().right;
}

/// Whether the kernel converts studio range itself, by `LightControl::kStudioSource`; else the matrix does.
/// For RGB targets, the kernel only does so if the description says "studio".
bool HdrCombinedFilter::Launch::TellsStudioRange() const {
    const PictureColors& had = conversion.sourceColors;
    return !had.HasFullYuv() && (had.isStudio || IsTwoPlane420(conversion.target->GetFormat()));
}

/// Returns the flags that tell kernels the formats and transfer functions, and what to map (`LightControl`).
uint32_t HdrCombinedFilter::Launch::Control() const {
    const PictureColors &had = conversion.sourceColors, &wanted = conversion.targetColors;
    const SurfaceFormat format = conversion.target->GetFormat();
    uint32_t control = conversion.fitsColors ? LightControl::kFitsColors : 0;
    // Kernels for RGB sources convert these to BT.2020 first. Other RGB targets need no flag.
    const Gamut scaledGamut = HasRgbSource() ? Gamut::Bt2020 : had.ToColorimetry().gamut;
    if (scaledGamut != wanted.ToColorimetry().gamut && (IsTwoPlane420(format) || format == RGB2101010))
        control |= LightControl::kOtherGamut;
    if (!HasRgbSource()) {
        control |= NumberOf(had.curve) << LightControl::kSourceShift;
        if (TellsStudioRange()) control |= LightControl::kStudioSource;
    }
    if (IsTwoPlane420(format)) {
        if (format != P010) control |= LightControl::kEightBits;
        if (!wanted.HasFullYuv()) control |= LightControl::kStudioTarget;
        return control;
    }
    constexpr uint32_t kSdrOutput = 1, kLightOrPqOutput = 2;  // in `LightControl::kOutputMask`
    control |=
        wanted.curve == TransferFunction::Sdr || IsRgbOfEightBits(format) ? kSdrOutput : kLightOrPqOutput;
    if (conversion.keepsTones) control |= LightControl::kKeepsTones;
    if (format == RGB2101010) control |= LightControl::kTenBits;
    return control;
}

/// Sets the arguments in the kernel's order, in which `Next` returns their names, and runs the kernel.
Status HdrCombinedFilter::Launch::Run(GpuDevice& device) const {
    KernelLaunch launch(device, kernel);
    for (std::string_view name = launch.Next(); !name.empty();) {
        const auto argument = std::ranges::find(kArguments, name, &Argument::name);
        if (argument == kArguments.end()) return Status::Failed;
        argument->set(*this, launch);
        const std::string_view next = launch.Next();
        if (next == name) return Status::Failed;  // the kernel has refused the argument
        name = next;
    }
    return launch.Run(size, group);
}

compute::ChannelOrder OrderOfRgb(SurfaceFormat format) {
    return IsRgbOfEightBits(format) && !IsAbgr(format) ? compute::ChannelOrder::BGRA
                                                       : compute::ChannelOrder::RGBA;
}

/// Replaces an NV12 picture by a P010 copy in `deep`, as the kernels read 16-bit samples.
Status Deepen(VideoSurface*& picture, OwnedSurface& deep, const VideoSurface& target) {
    if (picture->GetFormat() != NV12) return Status::Ok;
    Status status = EnsureScratch(deep, *picture, picture->GetWidth(), picture->GetHeight(), P010,
                                  NeedsProtection(target, *picture));
    if (status != Status::Ok) return status;
    status = BlitSurface(*deep, *picture);
    picture = deep.get();
    return status;
}

bool HdrCombinedFilter::IsAvailable(GpuDevice& device) {
    return KernelsOf(device).Find(KernelName::HdrToRgbByTables);
}

/// Brings all tables up to date, and runs the kernel for these formats.
Status HdrCombinedFilter::Run(const HdrConversion& conversion, float factor) {
    if (IsEmpty(conversion.to) || IsEmpty(conversion.from)) return Status::Failed;
    const auto hasPlanes = [](VideoSurface& surface) {
        return FindPlane(surface, 0) && (!IsTwoPlane420(surface.GetFormat()) || FindPlane(surface, 1));
    };
    const bool haveBothPlanes = hasPlanes(*conversion.source) && hasPlanes(*conversion.target);
    VideoSurface* picture = conversion.source;
    Status status = haveBothPlanes ? Deepen(picture, deep_, *conversion.target) : Status::Ok;
    if (status != Status::Ok) return status;
    const Launch launch(*this, conversion, *picture, factor);
    // Check the formats before the planes, as callers convert in another way after `NotSupported`.
    if (launch.kernel == KernelName::None) return Status::NotSupported;
    if (!haveBothPlanes) return Status::Failed;
    status = UpdateCurves();
    constexpr LuminanceRange kAll{0, 10'000};
    if (status == Status::Ok)
        status = conversion.isDesktop ? UpdateTones(kAll, kAll)
                                      : UpdateTones(SourceRange(conversion), conversion.display.range);
    if (status != Status::Ok) return status;
    UpdateWeights(conversion.isDesktop ? 0 : launch.ratio[0]);  // 0: graphics stay sharp
    return launch.Run(device_);
}

/// Writes the tables of all transfer functions, once.
Status HdrCombinedFilter::UpdateCurves() {
    for (size_t i = 0; i < curves_.size(); ++i) {
        if (curves_[i]) continue;
        const Status status = WriteCurve(device_, curves_[i], MakeCurve(static_cast<TransferCurve>(i)));
        if (status == Status::Ok) continue;
        curves_[i].reset();
        return status;
    }
    return Status::Ok;
}

/// Writes the table that maps tones from the range `source` to `target`, unless it already does.
Status HdrCombinedFilter::UpdateTones(const LuminanceRange& source, const LuminanceRange& target) {
    const std::array wanted{source, target};
    if (toneRanges_ == wanted) return Status::Ok;
    toneRanges_.reset();
    const Status status = WriteCurve(device_, tones_, MakeToneCurve(source, target));
    if (status == Status::Ok) toneRanges_ = wanted;
    return status;
}

/// Makes the scaling filter's weights, four a phase, for `ratio` source pixels to one. 0: the nearest pixel.
void HdrCombinedFilter::UpdateWeights(float ratio) {
    constexpr uint32_t kTaps = 4, kPhases = 128;
    if (ratio == ratio_ && !weights_.empty()) return;
    ratio_ = ratio;
    if (ratio != 0) {
        weights_ = ScalerTaps({.response = SelectFourTapResponse(1 / ratio),
                               .taps = kTaps,
                               .phases = kPhases,
                               .window = FilterWindow::GrowsWithTaps});
        return;
    }
    // All weight is on the nearer one of the two middle taps. Halfway between them, each gets half.
    weights_.assign(kTaps * kPhases, 0);
    for (uint32_t phase = 0; phase < kPhases; ++phase) {
        weights_[kTaps * phase + 1] = phase < kPhases / 2 ? 1 : phase == kPhases / 2 ? 0.5f : 0;
        weights_[kTaps * phase + 2] = 1 - weights_[kTaps * phase + 1];
    }
}

}  // namespace mmd
