#include "videoproc/features/enhance/super_resolution.h"

#include <algorithm>
#include <bit>
#include <string>
#include <tuple>
#include <utility>

#include "gpu/instruments/perf_scope.h"
#include "gpu/pass_tags.h"
#include "services/bytes.h"
#include "videoproc/common/ensure_surface.h"
#include "videoproc/features/feature_settings.h"
#include "videoproc/passes/compute_pass.h"
#include "videoproc/passes/plane_blit.h"

// Each band's program adds its part of the detail to a sum for each pixel, which finally replaces luma. A
// group is four pixels in a row, as a thread does them.

namespace mmd {
namespace {

constexpr uint32_t kStrongest = 10;

/// The strengths of the three bands, a row for each level from 0 to 10. Small pictures that were much
/// enlarged begin with the row of level 10 for their level 0, and go on to the last row.
constexpr std::array<std::array<float, 3>, 2 * kStrongest + 1> kBandStrengths{{
    {0, 0, 0}, {1, 1, 0},       {1.5f, 1, 0},    {2, 1, 0}, {2.2f, 1.2f, 0}, {2.5f, 1.5f, 0}, {2.7f, 1.7f, 0},
    {3, 2, 0}, {3.3f, 2.3f, 0}, {3.6f, 2.6f, 0}, {4, 3, 0}, {2, 2, 2},       {2, 3, 3},       {2, 4, 4},
    {2, 5, 5}, {2, 6, 6},       {2, 7, 7},       {2, 8, 8}, {4, 9, 9},       {6, 10, 10},     {8, 12, 12},
}};

/// The constants that all band shaders have, each from another number, `first`, on: luma's size, and three
/// floats. These are a `DetailBand`, or for `ApplyBands` the lowest and the highest luma.
ConstantList BandConstants(uint32_t first, const HwSurface& luma, float a, float b, float c) {
    const auto groups = static_cast<uint32_t>(DivideUp(luma.width, 4));
    const auto word = [](float value) { return std::bit_cast<uint32_t>(value); };
    return {{first, {luma.width, luma.height, groups, luma.GetPitchInFormat(HwFormat::R32)}},
            {first + 1, {word(a), word(b), word(c)}}};
}

/// Copies half of a plane, from the column at `fromEighth` eighths of the width to that at `toEighth`.
Status CopyPart(VideoSurface& to, VideoSurface& from, size_t plane, uint32_t toEighth, uint32_t fromEighth) {
    const HwSurface &target = *FindPlane(to, plane), &source = *FindPlane(from, plane);
    const auto part = [&](uint32_t eighth) {
        const auto left = static_cast<float>(target.width * eighth / 8);
        return SurfaceRect{left, 0, left + static_cast<float>(target.width / 2),
                           static_cast<float>(target.height)};
    };
    return ScalePlane(target, source, part(toEighth), part(fromEighth));
}

}  // namespace

/// Takes the strengths from the table. Small pictures that were much enlarged also get a higher threshold.
std::array<DetailBand, 3> FindDetailBands(uint32_t level, uint32_t width, float enlargement) {
    constexpr uint32_t kSmallWidth = 720;
    const bool isBoosted = width <= kSmallWidth && enlargement > 2;
    const uint32_t row = std::min(level, kStrongest) + (isBoosted ? kStrongest : 0);
    // The first row adds nothing. Enlarged pictures have higher edges, in 8-bit steps.
    const float factor = row == 0 ? 0 : 0.25f, threshold = row == 0 ? 0 : row <= kStrongest ? 12 : 64;
    std::array<DetailBand, 3> bands;
    for (size_t i = 0; i < bands.size(); ++i)
        bands[i] = {.strength = kBandStrengths[row][i], .factor = factor, .threshold = threshold};
    return bands;
}

SuperResolutionSettings ReadSuperResolution(const FeatureSettings& settings, uint32_t width,
                                            float enlargement, RgbRange range) {
    const auto level = static_cast<uint32_t>(std::clamp(settings.Strengths().superResolution, 0.0f, 10.0f));
    SuperResolutionSettings result{.bandCount = std::min(settings.TweakOr("DetailBands", 3u), 3u),
                                   .bands = FindDetailBands(level, width, enlargement)};
    for (size_t i = 0; i < result.bands.size(); ++i) {
        const std::string number = std::to_string(i + 1);
        DetailBand& band = result.bands[i];  // a developer's tool may replace its numbers
        band = {settings.TweakOr("BandStrength" + number, band.strength),
                settings.TweakOr("BandFactor" + number, band.factor),
                settings.TweakOr("BandThreshold" + number, band.threshold)};
    }
    if (range == RgbRange::Full) std::tie(result.low, result.high) = std::pair{0.0f, 255.0f};
    if (range == RgbRange::From48To208) std::tie(result.low, result.high) = std::pair{48.0f, 208.0f};
    const uint32_t comparison =  // the demo mode compares by itself
        settings.Modes(VqFeature::DemoMode) != 0 ? 0 : settings.TweakOr("DetailComparison", 0u);
    if (comparison <= static_cast<uint32_t>(DetailComparison::MiddleTwice))
        result.comparison = static_cast<DetailComparison>(comparison);
    else
        result.bandCount = 0;  // to compare with the picture as it was
    return result;
}

bool SuperResolution::IsWanted(const FeatureSettings& settings) {
    return settings.TweakOr("SharpensEnlarged", settings.DetailModes() == DetailModes::kAfterScaling) &&
           settings.HasShaders(
               {Shader::ApplyBands, Shader::AddFineBand, Shader::AddMiddleBand, Shader::AddCoarseBand});
}

/// Sharpens luma in place, or shows it beside the original if developers compare.
Status SuperResolution::Enhance(VideoSurface& picture, const SuperResolutionSettings& settings) {
    const PerfScope section(device_, perf_section::kSuperResolution);
    const HwSurface* const luma = FindPlane(picture, 0);
    if (!luma || luma->bytesPerElement != 1) return Status::Failed;
    if (settings.bandCount == 0) return Status::Ok;
    const Status status = AddBands(*luma, settings);
    if (status != Status::Ok) return status;
    return settings.comparison == DetailComparison::None ? Apply(*luma, settings)
                                                         : Compare(picture, settings);
}

/// Makes the memory for the sums, and for what the programs of a band leave for the next one.
Status SuperResolution::MakeSurfaces(const HwSurface& luma) {
    const auto pixels = static_cast<uint32_t>(4 * DivideUp(luma.width, 4) * luma.height);
    const SurfaceRequest request = PictureRequest(luma.IsProtected());
    Status status = EnsureSurface(device_, sums_, pixels, 1, SurfaceFormat::XRGB8888, request);
    for (auto& [words, bytes, moreBytes] : bands_)
        if (status == Status::Ok)
            status = EnsureSurfaces(
                device_, {{words, pixels, 1, SurfaceFormat::XRGB8888}, {bytes, pixels}, {moreBytes, pixels}},
                request);
    return status;
}

/// Writes luma with all bands added into `sums_`.
Status SuperResolution::AddBands(const HwSurface& luma, const SuperResolutionSettings& settings) {
    Status status = MakeSurfaces(luma);
    if (status != Status::Ok) return status;
    const auto groups = static_cast<uint32_t>(DivideUp(luma.width, 4));
    constexpr std::array<uint16_t, 2> kThreads{256, 1};
    // The thread groups for a row. Of their 256 threads, `written` write four pixels each, and the others
    // read those around these; at the ends of a row there are none.
    const auto across = [&](uint32_t written) {
        const uint32_t read = kThreads[0] - written;
        return groups > kThreads[0] ? static_cast<uint32_t>(DivideUp(groups - read, written)) : 1;
    };
    const auto constants = [&](uint32_t first, const DetailBand& band) {
        return BandConstants(first, luma, band.strength, band.factor, band.threshold);
    };
    const auto planes = [](const std::array<OwnedSurface, 3>& band) {
        return std::array<const HwSurface*, 3>{band[0]->MainPlane(), band[1]->MainPlane(),
                                               band[2]->MainPlane()};
    };
    const auto& [near, middle, far] = settings.bands;  // details of 3x3, 7x7 and 15x15 pixels
    const HwSurface& sums = *sums_->MainPlane();
    // What the fine band leaves for the middle one, and that for the coarse one.
    const auto first = planes(bands_[0]), second = planes(bands_[1]);
    status = ComputePass(device_, Shader::AddFineBand, pass_tag::kBands)
                 .Constants(constants(/*first=*/5, near))
                 .Writes(sums)
                 .Writes(*first[0])
                 .Writes(*first[1], /*elementBytes=*/1)
                 .Writes(*first[2], /*elementBytes=*/1)
                 .Reads(luma, /*elementBytes=*/1)
                 .Run({across(254), (luma.height + 1) / 2}, kThreads);  // a group does two rows
    if (status == Status::Ok && settings.bandCount > 1)
        status = ComputePass(device_, Shader::AddMiddleBand, pass_tag::kBands)
                     .Constants(constants(/*first=*/8, middle))
                     .Writes(sums)
                     .Writes(*second[0])
                     .Writes(*second[1], /*elementBytes=*/1)
                     .Writes(*second[2], /*elementBytes=*/1)
                     .Reads(luma, /*elementBytes=*/1)
                     .Reads(*first[0])
                     .Reads(*first[1], /*elementBytes=*/1)
                     .Reads(*first[2], /*elementBytes=*/1)
                     .Run({across(252), luma.height}, kThreads);
    if (status == Status::Ok && settings.bandCount > 2 && far.strength > 0)  // no other band needs it
        status = ComputePass(device_, Shader::AddCoarseBand, pass_tag::kBands)
                     .Constants(constants(/*first=*/5, far))
                     .Writes(sums)
                     .Reads(luma, /*elementBytes=*/1)
                     .Reads(*second[0])
                     .Reads(*second[1], /*elementBytes=*/1)
                     .Reads(*second[2], /*elementBytes=*/1)
                     .Run({across(250), luma.height}, kThreads);
    return status;
}

/// Writes `sums_` into luma, limited to the range of the settings.
Status SuperResolution::Apply(const HwSurface& luma, const SuperResolutionSettings& settings) const {
    constexpr uint16_t kThreads = 256;  // of a group; each writes four pixels
    const auto groups = static_cast<uint32_t>(DivideUp(DivideUp(luma.width, 4) * luma.height, kThreads));
    return ComputePass(device_, Shader::ApplyBands, pass_tag::kBands)
        .Constants(BandConstants(/*first=*/2, luma, settings.low, settings.high, /*unused=*/0))
        .Writes(luma, /*elementBytes=*/1)
        .Reads(*sums_->MainPlane())
        .Run({groups, 1}, {kThreads, 1});
}

/// Shows the original and the sharpened picture as `settings.comparison` says. `Apply` turns whichever
/// surface it gets into the sharpened picture, so the original is moved before or after that.
Status SuperResolution::Compare(VideoSurface& picture, const SuperResolutionSettings& settings) {
    constexpr uint32_t kLeft = 0, kMiddle = 2, kRight = 4;  // where halves begin, in eighths
    Status status = EnsureSurface(device_, copy_, picture, picture.GetFormat());
    if (status != Status::Ok) return status;
    VideoSurface& copy = *copy_;
    const HwSurface &luma = *FindPlane(picture, 0), &copied = *FindPlane(copy, 0);
    const bool hasChroma = FindPlane(picture, 1) != nullptr;
    const auto copyChroma = [&](VideoSurface& to, VideoSurface& from, uint32_t toPart, uint32_t fromPart) {
        if (hasChroma) CopyPart(to, from, /*plane=*/1, toPart, fromPart);
    };
    switch (settings.comparison) {
        case DetailComparison::None: break;
        case DetailComparison::RightHalf:  // the whole picture; only its right half is sharpened
            status = Apply(copied, settings);
            CopyPart(picture, copy, /*plane=*/0, kRight, kRight);
            break;
        case DetailComparison::LeftHalfTwice:  // the left half as it was; beside it, the same sharpened
            status = Apply(copied, settings);
            CopyPart(picture, copy, /*plane=*/0, kRight, kLeft);
            copyChroma(picture, picture, kRight, kLeft);
            break;
        case DetailComparison::RightHalfTwice:  // the right half as it was; beside it, the same sharpened
            CopyPart(copy, picture, /*plane=*/0, kLeft, kRight);
            status = Apply(luma, settings);
            CopyPart(picture, copy, /*plane=*/0, kLeft, kLeft);
            copyChroma(picture, picture, kLeft, kRight);
            break;
        case DetailComparison::MiddleTwice:  // the middle as it was; beside it, the same sharpened
            CopyPart(copy, picture, /*plane=*/0, kLeft, kMiddle);
            copyChroma(copy, picture, kLeft, kMiddle);
            CopyPart(picture, copy, /*plane=*/0, kLeft, kLeft);
            copyChroma(picture, copy, kLeft, kLeft);
            copyChroma(picture, copy, kRight, kLeft);
            status = Apply(copied, settings);
            CopyPart(picture, copy, /*plane=*/0, kRight, kMiddle);
            break;
    }
    return status;
}

}  // namespace mmd
