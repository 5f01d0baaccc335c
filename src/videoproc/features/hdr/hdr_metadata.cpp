#include "videoproc/features/hdr/hdr_metadata.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>

#include "services/settings.h"

namespace mmd {
namespace {

using enum SurfaceFormat;

/// Typical displays, by the value of the setting `DisplayColorimetryType`. Ranges are in nits.
constexpr std::array<HdrMetadata, 6> kDisplays{{
    {kBt709Primaries, {0, 80}},
    {kBt709Primaries, {0, 500}},
    {kBt2020Primaries, {0, 500}},
    {kBt2020Primaries, {0, 10000}},
    {{{0.68f, 0.32f}, {0.265f, 0.69f}, {0.15f, 0.06f}, kDaylight}, {0, 500}},  // P3, as in cinemas
    {{{0.64f, 0.33f}, {0.21f, 0.71f}, {0.15f, 0.06f}, kDaylight}, {0, 500}},   // for photographs
}};

/// Replaces impossible luminances by the usual ones: host drivers may pass zeros or random values.
LuminanceRange PossibleRange(const LuminanceRange& told, const LuminanceRange& usual) {
    constexpr float kPeak = 10'000;                      // nits of the highest PQ value
    constexpr float kDimmest = 10, kLeastContrast = 50;  // nits and contrast of a projector in daylight
    const float most = told.most >= kDimmest ? std::min(told.most, kPeak) : usual.most;
    const bool isBlack = told.least >= 0 && told.least * kLeastContrast <= most;
    return {isBlack ? told.least : usual.least, most};
}

/// Whether the primaries are possible, with a white point near D65. Real displays have no other.
bool HasDaylight(const ColorPrimaries& primaries) {
    constexpr float kNear = 0.06f;
    const auto& [x, y] = primaries.white;
    return RgbToXyz(primaries) && std::abs(x - kDaylight[0]) < kNear && std::abs(y - kDaylight[1]) < kNear;
}

/// Whether pictures are HDR: by their transfer function, or by their format if that isn't known.
bool IsHdr(SurfaceFormat format, const std::optional<PictureColors>& colors) {
    if (colors) return colors->curve != programs::TransferFunction::Sdr;
    return format == P010 || format == R16G16B16A16F || format == RGB2101010;
}

/// The metadata for a display that isn't described: 80 nits for SDR, 500 for HDR.
HdrMetadata UsualDisplay(SurfaceFormat target, const std::optional<PictureColors>& colors) {
    if (colors)
        return {PrimariesOf(colors->ToColorimetry().gamut), kDisplays[IsHdr(target, colors) ? 1 : 0].range};
    if (target == R16G16B16A16F) return kDisplays[1];
    return kDisplays[target == P010 || target == RGB2101010 ? 2 : 0];
}

/// Replaces a value by that of a setting, which is a whole number, `unit` times as large. -1: it isn't set.
void Replace(const Settings& settings, Setting setting, float unit, float& value) {
    const auto wanted = static_cast<int32_t>(settings.GetValue(setting));
    if (wanted != -1) value = static_cast<float>(wanted) / unit;
}

}  // namespace

/// Whether transfer function, gamut or luminance have to be converted. False without both descriptions.
bool HdrDescriptions::NeedsHdrConversion() const {
    using programs::TransferFunction;
    constexpr float kTolerance = 0.5f;  // nits
    if (!source || !target) return false;
    if (!source->ToColorimetry().IsLike(target->ToColorimetry())) return true;
    // Only BT.2020 is mapped to smaller gamuts, not BT.709 for displays that lack some of its colours.
    const bool isWide = source->IsBt2020();
    if (isWide && display && !HasColorsOf(Gamut::Bt2020, display->primaries)) return true;
    if (source->curve == TransferFunction::Sdr || !stream || !display) return false;
    const float most = source->curve == TransferFunction::Hlg ? kHlgRange.most : stream->range.most;
    return most > display->range.most + kTolerance;
}

HdrMetadata ChooseStreamMetadata(const Settings& settings, const HdrMetadata* given, SurfaceFormat source,
                                 const std::optional<PictureColors>& colors) {
    const LuminanceRange usual{0, IsHdr(source, colors) ? 4000.0f : 80.0f};
    // The range is checked before and after the settings, which may replace only one of its values.
    HdrMetadata metadata = given ? *given : HdrMetadata{};
    metadata.range = PossibleRange(metadata.range, usual);
    Replace(settings, Setting::SourceMaxMasteringLuminance, 1, metadata.range.most);
    Replace(settings, Setting::SourceMinMasteringLuminance, 10000, metadata.range.least);
    metadata.range = PossibleRange(metadata.range, usual);
    return metadata;
}

/// Takes the given metadata, or the typical display of a setting, and then the settings for single values.
HdrMetadata ChooseDisplayMetadata(const Settings& settings, const HdrMetadata* given, SurfaceFormat target,
                                  const std::optional<PictureColors>& colors) {
    const auto type = static_cast<int32_t>(settings.GetValue(Setting::DisplayColorimetryType));
    const HdrMetadata usual =
        type >= 0 ? kDisplays[std::min<size_t>(static_cast<size_t>(type), kDisplays.size() - 1)]
                  : UsualDisplay(target, colors);
    HdrMetadata metadata = type < 0 && given ? *given : usual;
    metadata.range = PossibleRange(metadata.range, usual.range);
    if (!HasDaylight(metadata.primaries)) metadata.primaries = usual.primaries;
    // Displays show RGB white as their own white point. Mapping to that would only tint the brightest greys.
    metadata.primaries.white = usual.primaries.white;
    Replace(settings, Setting::DisplayMaxLuminance, 1, metadata.range.most);
    Replace(settings, Setting::DisplayMinLuminance, 10000, metadata.range.least);
    const bool isHlg = colors && colors->curve == programs::TransferFunction::Hlg;
    if (isHlg)
        metadata.range.most = std::min(metadata.range.most, kHlgRange.most);  // HLG has no brighter values
    metadata.range = PossibleRange(metadata.range, usual.range);
    constexpr float kUnit = 10000;
    auto& [red, green, blue, white] = metadata.primaries;
    Replace(settings, Setting::DisplayRedPrimaryX, kUnit, red[0]);
    Replace(settings, Setting::DisplayRedPrimaryY, kUnit, red[1]);
    Replace(settings, Setting::DisplayGreenPrimaryX, kUnit, green[0]);
    Replace(settings, Setting::DisplayGreenPrimaryY, kUnit, green[1]);
    Replace(settings, Setting::DisplayBluePrimaryX, kUnit, blue[0]);
    Replace(settings, Setting::DisplayBluePrimaryY, kUnit, blue[1]);
    Replace(settings, Setting::DisplayWhitePrimaryX, kUnit, white[0]);
    Replace(settings, Setting::DisplayWhitePrimaryY, kUnit, white[1]);
    if (!RgbToXyz(metadata.primaries)) metadata.primaries = usual.primaries;
    return metadata;
}

}  // namespace mmd
