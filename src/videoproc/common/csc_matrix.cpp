#include "videoproc/common/csc_matrix.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <utility>

#include "capability/quality_manager.h"
#include "gpu/video_surface.h"
#include "module/device_services.h"
#include "services/setting_overrides.h"
#include "services/settings.h"
#include "videoproc/common/picture_colors.h"

namespace mmd {
namespace {

using enum ColorConversion;

/// The coefficients of a `ColorConversion`. Conversions to RGB and from RGB are stored differently.
struct Conversion {
    /// What is added to Y, U and V: to RGB, before the factors, in 8-bit steps; from RGB, after them, 0 to 1.
    std::array<float, 3> offsets;
    /// To RGB, rows are red, green and blue; from RGB, blue, green and red. Columns are Y, U and V.
    std::array<std::array<float, 3>, 3> factors;
};

constexpr float kBlack = 16, kWhite = 235;  ///< black and white of studio range RGB

/// Added to red, green and blue, so that a grey halfway between two 8-bit values is rounded up in all three,
/// and stays grey. It is larger than rounding errors, and far smaller than an 8-bit step.
constexpr double kUpwards = 5e-6;

constexpr float kTenBits = 255.0f / 1023;  ///< converts ten-bit offsets to 8-bit steps

/// Makes a conversion to RGB. Red doesn't depend on U, nor blue on V.
constexpr Conversion ToRgb(float lumaOffset, float chromaOffset, float y, float redV, float greenU,
                           float greenV, float blueU) {
    return {{lumaOffset, chromaOffset, chromaOffset}, {{{y, 0, redV}, {y, greenU, greenV}, {y, blueU, 0}}}};
}

/// Makes a conversion from RGB: what is added to Y, and to U and V; the factors of blue, green and red.
constexpr Conversion FromRgb(float luma, float chroma, const std::array<float, 3>& blue,
                             const std::array<float, 3>& green, const std::array<float, 3>& red) {
    return {{luma, chroma, chroma}, {{blue, green, red}}};
}

/// By `ColorConversion`. Between studio YUV and studio RGB, Y has no offset, as both have black at 16.
/// Between full-range YUV and studio RGB, the offset moves black from 0 to 16, or back: 18.63 is 16 over the
/// factor of Y, which is applied after the offset, and -0.0731 is -16 / 219.
constexpr std::array<Conversion, 25> kConversions{{
    // Offsets of Y and of both U and V; factors of Y, of V for red, of U and V for green, and of U for blue.
    ToRgb(-16, -128, 1.1643835f, 1.5960271f, -0.3917616f, -0.812968f, 2.017231f),      // Bt601ToRgb
    ToRgb(0, -128, 1.0000002f, 1.3709998f, -0.33600074f, -0.69799876f, 1.7320008f),    // Bt601ToStudioRgb
    ToRgb(-16, -128, 1.1643835f, 1.7929994f, -0.21299896f, -0.53299844f, 2.1119993f),  // Bt709ToRgb
    ToRgb(0, -128, 1.0000002f, 1.540001f, -0.18300074f, -0.45800042f, 1.8140012f),     // Bt709ToStudioRgb
    // Bt2020ToRgb
    ToRgb(-64 * kTenBits, -512 * kTenBits, 1.1678082f, 1.6836114f, -0.18787692f, -0.6523372f, 2.1480718f),
    ToRgb(0, -128, 0.9999978f, 1.4745988f, -0.16455151f, -0.571353f, 1.8813977f),     // FullBt2020ToRgb
    ToRgb(-16, -128, 1.1643835f, 1.7910001f, -0.1689987f, -0.5229999f, 2.1600006f),   // OtherToRgb
    ToRgb(0, -128, 1.0000002f, 1.5379993f, -0.14500065f, -0.45000103f, 1.8429998f),   // OtherToStudioRgb
    ToRgb(-16, -128, 1.0730579f, 1.4708502f, -0.3610341f, -0.74920535f, 1.8590163f),  // Bt601ToDimmedRgb
    ToRgb(0, -128, 1.0000002f, 1.402f, -0.34414035f, -0.71414f, 1.7720001f),          // FullBt601ToRgb
    ToRgb(18.63f, -128, 0.858824f, 1.204071f, -0.295552f, -0.613317f, 1.521835f),     // FullBt601ToStudioRgb
    // RgbToBt709
    FromRgb(0.062f, 0.5f, {0.062f, 0.439f, -0.04f}, {0.614f, -0.338f, -0.399f}, {0.183f, -0.101f, 0.439f}),
    // RgbToBt601
    FromRgb(0.062f, 0.5f, {0.098f, 0.439f, -0.071f}, {0.504f, -0.291f, -0.368f}, {0.257f, -0.148f, 0.439f}),
    // StudioRgbToBt709
    FromRgb(0, 0.5f, {0.072f, 0.511f, -0.047f}, {0.715f, -0.394f, -0.464f}, {0.213f, -0.117f, 0.511f}),
    // StudioRgbToBt601
    FromRgb(0, 0.5f, {0.114f, 0.511f, -0.083f}, {0.587f, -0.339f, -0.428f}, {0.299f, -0.172f, 0.511f}),
    // RgbToBt2020
    FromRgb(64.0f / 1023, 512.0f / 1023, {0.050778884f, 0.43792766f, -0.035221647f},
            {0.58057475f, -0.315632f, -0.40270603f}, {0.22494131f, -0.12229568f, 0.43792766f}),
    // RgbToFullBt2020
    FromRgb(0, 0.5f, {0.0593f, 0.5f, -0.040214f}, {0.678f, -0.36037f, -0.459786f},
            {0.2627f, -0.13963f, 0.5f}),
    // RgbToFullBt601
    FromRgb(0, 0.5f, {0.114f, 0.5f, -0.0813f}, {0.587f, -0.3313f, -0.4187f}, {0.299f, -0.1687f, 0.5f}),
    // StudioRgbToFullBt601
    FromRgb(-0.0731f, 0.5f, {0.1327f, 0.5822f, -0.0947f}, {0.6835f, -0.3858f, -0.4875f},
            {0.3482f, -0.1964f, 0.5822f}),
    // RgbToFullBt709
    FromRgb(0, 0.5f, {0.0722f, 0.5f, -0.0458f}, {0.7152f, -0.3854f, -0.4542f}, {0.2126f, -0.1146f, 0.5f}),
    ToRgb(0, -128, 1, 1.5748f, -0.187324f, -0.468124f, 1.8556f),                   // FullBt709ToRgb
    ToRgb(18.63f, -128, 0.858824f, 1.352475f, -0.160878f, -0.402036f, 1.593633f),  // FullBt709ToStudioRgb
    // StudioRgbToFullBt709
    FromRgb(-0.0731f, 0.5f, {0.084068f, 0.582192f, -0.053384f}, {0.832767f, -0.448786f, -0.528808f},
            {0.247548f, -0.133406f, 0.582192f}),
    {{0, 0, 0}, {{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}}},  // YuvAsRgb
    {{0, 0, 0}, {{{0, 0, 1}, {0, 1, 0}, {1, 0, 0}}}},  // RgbAsYuv
}};

constexpr bool HasStudioRgb(ColorConversion conversion) {
    constexpr std::array kAll{Bt601ToStudioRgb,     Bt709ToStudioRgb,     OtherToStudioRgb,
                              FullBt601ToStudioRgb, FullBt709ToStudioRgb, StudioRgbToBt709,
                              StudioRgbToBt601,     StudioRgbToFullBt601, StudioRgbToFullBt709};
    return std::ranges::find(kAll, conversion) != kAll.end();
}

/// The conversion of full-range YUV doesn't change the range, so it converts studio YUV to studio RGB.
constexpr ColorConversion kBt2020ToStudioRgb = FullBt2020ToRgb;

/// Chooses the conversion to RGB by `matrix` or the surface's size, and by the user's range or `range`.
ColorConversion ConversionFor(const VideoSurface& source, RgbRange range, TransferMatrix matrix) {
    const GpuDevice& device = source.Device();
    const bool isSmall = PictureColors::UsualFor(source).matrix == PictureColors::Matrix::Bt601;
    // The setting chooses the range of RGB for BT.601: 1 is full range, all else studio range.
    const auto forced = OverrideOf(SettingsOf(device), Setting::UseBT601CSC);
    if (forced && isSmall && (matrix == TransferMatrix::Unspecified || matrix == TransferMatrix::Bt601))
        return forced == 1 ? Bt601ToRgb : Bt601ToStudioRgb;
    const bool isStudio = RangeFor(device, range) == RgbRange::Studio;
    if (matrix == TransferMatrix::Bt2020) return isStudio ? kBt2020ToStudioRgb : Bt2020ToRgb;
    const bool is601 = matrix == TransferMatrix::Bt601 || (matrix != TransferMatrix::Bt709 && isSmall);
    if (is601) return isStudio ? Bt601ToStudioRgb : Bt601ToRgb;
    return isStudio ? Bt709ToStudioRgb : Bt709ToRgb;
}

/// The innermost object that lives on this thread; null outside of frames.
constinit thread_local const UserColorsOfFrame* colorsOfFrame = nullptr;

}  // namespace

UserColorsOfFrame::UserColorsOfFrame(const GpuDevice& device)
    : panel_(PanelOf(device)), colors_(Find(device)), outer_(std::exchange(colorsOfFrame, this)) {}

UserColorsOfFrame::~UserColorsOfFrame() { colorsOfFrame = outer_; }

std::optional<ColorControls> UserColorsOfFrame::Find(const GpuDevice& device) {
    const ControlPanel& panel = PanelOf(device);
    const bool isInFrame = colorsOfFrame && &colorsOfFrame->panel_ == &panel;
    return isInFrame ? colorsOfFrame->colors_ : panel.GetUserColors();
}

/// Returns the user's controls if these are wanted and set, or else the application's, if it has any.
ColorControls ColorsOf(const GpuDevice& device, const ColorAdjustment& adjustment) {
    // Demo modes override the quality to show the original picture, which gets no colour controls, either.
    if (QualityOf(device).IsOverridden()) return {};
    const auto user = UserColorsOfFrame::Find(device);
    if (user && adjustment.usesUserColors) return *user;
    // Callers that have nothing to adjust pass zeros, although a contrast and saturation of 1 change nothing.
    constexpr ColorControls kNone{.contrast = 0, .saturation = 0};
    return adjustment.application && *adjustment.application != kNone ? *adjustment.application
                                                                      : ColorControls{};
}

std::optional<RgbRange> UsersRange(const GpuDevice& device) {
    const uint32_t chosen = PanelOf(device).GetDynamicRange();  // 0: nothing, 1: studio, 2: full
    if (chosen == 0 || !QualityOf(device).IsOn(VqFeature::ColorRange)) return {};
    return chosen == 1 ? RgbRange::Studio : RgbRange::Full;
}

RgbRange RangeFor(const GpuDevice& device, RgbRange wanted) {
    return UsersRange(device).value_or(wanted == RgbRange::Unspecified ? RgbRange::Full : wanted);
}

bool IsFullRange(ColorConversion conversion) {
    return conversion == FullBt2020ToRgb || conversion == RgbToFullBt2020 || conversion == FullBt601ToRgb ||
           conversion == RgbToFullBt601 || conversion == FullBt709ToRgb || conversion == RgbToFullBt709;
}

bool IsToRgb(ColorConversion conversion) {
    return conversion < RgbToBt709 || conversion == FullBt709ToRgb || conversion == FullBt709ToStudioRgb ||
           conversion == YuvAsRgb;
}

ColorConversion InverseOf(ColorConversion conversion) {
    constexpr std::array<std::array<ColorConversion, 2>, 11> kPairs{
        {{Bt601ToRgb, RgbToBt601},
         {Bt601ToStudioRgb, StudioRgbToBt601},
         {Bt709ToRgb, RgbToBt709},
         {Bt709ToStudioRgb, StudioRgbToBt709},
         {Bt2020ToRgb, RgbToBt2020},
         {FullBt2020ToRgb, RgbToFullBt2020},
         {FullBt601ToRgb, RgbToFullBt601},
         {FullBt601ToStudioRgb, StudioRgbToFullBt601},
         {FullBt709ToRgb, RgbToFullBt709},
         {FullBt709ToStudioRgb, StudioRgbToFullBt709},
         {YuvAsRgb, RgbAsYuv}}};
    for (const auto& [toRgb, fromRgb] : kPairs) {
        if (conversion == toRgb) return fromRgb;
        if (conversion == fromRgb) return toRgb;
    }
    return conversion;
}

ColorConversion ToFullRgb(ColorConversion conversion) {
    if (conversion == Bt601ToStudioRgb) return Bt601ToRgb;
    if (conversion == Bt709ToStudioRgb) return Bt709ToRgb;
    return conversion == kBt2020ToStudioRgb ? Bt2020ToRgb : conversion;
}

ColorConversion FromFullYuv(ColorConversion conversion) {
    if (conversion == Bt601ToRgb) return FullBt601ToRgb;
    if (conversion == Bt709ToRgb) return FullBt709ToRgb;
    return conversion == Bt2020ToRgb ? FullBt2020ToRgb : conversion;
}

CscMatrix::CscMatrix() {
    static const CscMatrix usual(ColorConversion::Bt601ToRgb);
    *this = usual;
}

/// Hue rotates U and V, saturation scales them, contrast scales all three, and brightness is added to Y.
CscMatrix::CscMatrix(ColorConversion conversion, const ColorControls& colors) : conversion_(conversion) {
    const auto& [offsets, factors] = kConversions[static_cast<size_t>(conversion)];
    const float angle = colors.hue * std::numbers::pi_v<float> / 180;
    const float sine = std::sin(angle);
    const float cosine = std::cos(angle);
    const float color = colors.saturation * colors.contrast;
    offsets_ = {offsets[0] + colors.brightness, offsets[1], offsets[2]};
    std::array<std::array<float, 3>, 3> adjusted;
    for (size_t i = 0; i < adjusted.size(); ++i) {
        const auto& [y, u, v] = factors[i];
        adjusted[i] = {colors.contrast * y, (cosine * u - sine * v) * color, (cosine * v + sine * u) * color};
    }
    // In studio RGB, contrast would move black away from 16. This brings it back, in 8-bit steps of RGB.
    const float lift = colors.contrast != 1 && HasStudioRgb(conversion) ? kBlack * (1 - colors.contrast) : 0;
    if (!IsToRgb(conversion)) {
        // What Y grows by if red, green and blue all grow by 1.
        const float lumaOfGreyStep = factors[0][0] + factors[1][0] + factors[2][0];
        // The factors are stored as rows for blue, green and red, and `rows_` are for Y, U and V.
        for (size_t row = 0; row < rows_.size(); ++row)
            rows_[row] = {adjusted[2][row], adjusted[1][row], adjusted[0][row], offsets[row]};
        rows_[0][3] += (colors.brightness + lift * lumaOfGreyStep) / 255;
        return;
    }
    for (size_t row = 0; row < rows_.size(); ++row) {
        const auto& [y, u, v] = adjusted[row];
        const double sum = double{u} * offsets_[1] + double{y} * offsets_[0] + double{v} * offsets_[2];
        rows_[row] = {y, u, v, static_cast<float>((sum + lift) / 255 + kUpwards)};
    }
    // The host driver adds to Y instead, before the factors, so `lift` has to be divided by Y's factor.
    if (adjusted[0][0] != 0) offsets_[0] += lift / adjusted[0][0];
}

CscMatrix::CscMatrix(const GpuDevice& device, ColorConversion conversion, const ColorAdjustment& adjustment)
    : CscMatrix(conversion, ColorsOf(device, adjustment)) {}

CscMatrix::CscMatrix(const VideoSurface& source, const ColorAdjustment& adjustment, RgbRange range,
                     TransferMatrix matrix)
    : CscMatrix(source.Device(), ConversionFor(source, range, matrix), adjustment) {}

CscMatrix CscMatrix::Of(const std::array<Row, 3>& rows) {
    CscMatrix matrix;
    matrix.rows_ = rows;
    return matrix;
}

CscMatrix CscMatrix::KeepingYuv() { return Of({{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}}}); }

CscMatrix CscMatrix::ToStudioRgb() {
    constexpr float kPart = (kWhite - kBlack) / 255, kAdded = kBlack / 255;
    return Of({{{kPart, 0, 0, kAdded}, {0, kPart, 0, kAdded}, {0, 0, kPart, kAdded}}});
}

CscMatrix CscMatrix::FromStudioRgb() {
    constexpr float kFactor = 255 / (kWhite - kBlack), kAdded = -kBlack / (kWhite - kBlack);
    return Of({{{kFactor, 0, 0, kAdded}, {0, kFactor, 0, kAdded}, {0, 0, kFactor, kAdded}}});
}

CscMatrix CscMatrix::ToGrey(float grey) {
    CscMatrix matrix;
    matrix.rows_.fill({0, 0, 0, grey});
    return matrix;
}

/// This matrix is for studio YUV. The new one first converts full-range YUV to studio range: Y * 219 / 255 +
/// 16, and (U - 128) * 224 / 255 + 128, also for V. These factors go into its columns, the rest into offsets.
CscMatrix CscMatrix::FromFullYuv() const {
    constexpr float kBlack = 16, kGrey = 128, kLuma = 219.0f / 255, kChroma = 224.0f / 255;
    CscMatrix full = *this;
    for (Row& row : full.rows_) {
        row[3] += (row[0] * kBlack + (row[1] + row[2]) * kGrey * (1 - kChroma)) / 255;
        row[0] *= kLuma;
        row[1] *= kChroma;
        row[2] *= kChroma;
    }
    full.offsets_[0] = (offsets_[0] + kBlack) / kLuma;  // the host driver adds it before the factors
    return full;
}

/// Adapts the matrix to the surface, as 1 stands for different sample values in both. In ten-bit steps:
///
///     surface with 8-bit samples                                           1020  (4 * 255)
///     P010, which has ten bits in the upper ones of 16                     65535 / 64
///     matrix for ten bits, or for full-range YUV whose white is 1023       1023
///     any other matrix                                                     1020
CscMatrix CscMatrix::For(const VideoSurface& surface) const {
    const SurfaceFormat format = surface.GetFormat();
    // AYUV and packed formats get what the conversion makes: 1 is their largest value in any depth.
    if (!IsToRgb(conversion_) && !IsTwoPlane420(format)) return *this;
    const bool isDeep = !surface.HasWhiteAt255();
    const bool hasWhiteAt1023 = isDeep && IsFullRange(conversion_) && !surface.HasWhiteAt1020();
    const bool isForTenBits = conversion_ == Bt2020ToRgb || conversion_ == RgbToBt2020;
    const float oneInMatrix = isForTenBits || hasWhiteAt1023 ? 1023 : 1020;
    const float oneInSurface = isDeep ? 65535.0f / 64 : 1020;
    CscMatrix scaled = *this;
    for (Row& row : scaled.rows_) {
        if (IsToRgb(conversion_)) {
            for (size_t i = 0; i < 3; ++i) row[i] *= oneInSurface / oneInMatrix;
            if (hasWhiteAt1023) row[3] *= 1020 / oneInMatrix;  // offsets count in 8-bit steps
        } else {
            for (size_t i = 0; i < 3; ++i) row[i] *= oneInMatrix / oneInSurface;
            row[3] = std::round(row[3] * 255) * 4 / oneInSurface;  // grey has to stay grey, to the last bit
        }
    }
    return scaled;
}

CscMatrix CscMatrix::InOrderOf(const VideoSurface& target) const {
    CscMatrix ordered = *this;
    const SurfaceFormat format = target.GetFormat();
    if (format == SurfaceFormat::RGB2101010 ? target.TenBitsBeginWithRed() : IsAbgr(format))
        std::swap(ordered.rows_[0], ordered.rows_[2]);  // those for red and blue
    return ordered;
}

CscMatrix CscMatrix::For(const VideoSurface& surface, const VideoSurface& target) const {
    return For(surface).InOrderOf(target);
}

HostColorConversion CscMatrix::ForHost() const {
    // The host driver only knows the numbers up to this one. The factors say what the conversion really is.
    const ColorConversion known = conversion_ <= StudioRgbToFullBt601 ? conversion_ : OtherToRgb;
    HostColorConversion conversion{.offsets = offsets_, .id = static_cast<uint32_t>(known)};
    for (size_t i = 0; i < rows_.size(); ++i) conversion.factors[i] = {rows_[i][0], rows_[i][1], rows_[i][2]};
    return conversion;
}

std::array<float, 3> CscMatrix::Convert(const std::array<float, 3>& color) const {
    std::array<float, 3> converted;
    for (size_t i = 0; i < converted.size(); ++i) {
        const auto& [first, second, third, added] = rows_[i];
        converted[i] =
            std::clamp(first * color[0] + second * color[1] + third * color[2] + added, 0.0f, 1.0f);
    }
    return converted;
}

uint32_t CscMatrix::ConvertPacked(uint32_t color) const {
    const auto part = [color](uint32_t shift) { return static_cast<float>(color >> shift & 0xFF) / 255; };
    const auto converted = Convert({part(16), part(8), part(0)});
    uint32_t packed = color & 0xFF000000;  // the highest byte stays
    for (size_t i = 0; i < converted.size(); ++i)
        packed |= static_cast<uint32_t>(converted[i] * 255 + 0.5f) << (16 - 8 * i);
    return packed;
}

}  // namespace mmd
