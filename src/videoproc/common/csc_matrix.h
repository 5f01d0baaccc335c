#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "capability/control_panel.h"
#include "mmd/color_conversion.h"

namespace mmd {

class GpuDevice;
class VideoSurface;

/// Conversions between YUV and RGB. Unless the name says otherwise, YUV has studio range, and RGB full range.
/// The host (the driver that loads this library) knows the numbers up to `StudioRgbToFullBt601`.
enum class ColorConversion : uint8_t {
    Bt601ToRgb,
    Bt601ToStudioRgb,
    Bt709ToRgb,
    Bt709ToStudioRgb,
    Bt2020ToRgb,
    FullBt2020ToRgb,
    OtherToRgb,  ///< with a matrix of unknown origin, close to BT.709
    OtherToStudioRgb,
    Bt601ToDimmedRgb,  ///< to RGB from 0 to 235
    FullBt601ToRgb,
    FullBt601ToStudioRgb,
    RgbToBt709,
    RgbToBt601,
    StudioRgbToBt709,
    StudioRgbToBt601,
    RgbToBt2020,
    RgbToFullBt2020,
    RgbToFullBt601,
    StudioRgbToFullBt601,
    RgbToFullBt709,
    FullBt709ToRgb,
    FullBt709ToStudioRgb,
    StudioRgbToFullBt709,
    YuvAsRgb,  ///< writes Y, U and V unchanged to red, green and blue
    RgbAsYuv,  ///< and back
};

bool IsToRgb(ColorConversion conversion);
/// Whether the conversion's YUV has full range, whose white is 255 in eight bits and 1023 in ten.
bool IsFullRange(ColorConversion conversion);

ColorConversion InverseOf(ColorConversion conversion);  ///< the same one if there is no opposite

/// Replaces the conversions to studio RGB that `CscMatrix` chooses for surfaces by those to full-range RGB.
ColorConversion ToFullRgb(ColorConversion conversion);
/// Replaces the conversions from studio YUV to full-range RGB by those from full-range YUV.
ColorConversion FromFullYuv(ColorConversion conversion);

/// The range of 8-bit RGB: full is 0 to 255, studio 16 to 235. Only videos can have 48 to 208.
enum class RgbRange : uint8_t { Unspecified, Full, Studio, From48To208 };
/// Returns the range that the user has chosen for videos in the control panel, if any.
std::optional<RgbRange> UsersRange(const GpuDevice& device);
/// Returns the range that the user has chosen, or else `wanted`; full range if that is unspecified.
RgbRange RangeFor(const GpuDevice& device, RgbRange wanted);

/// The matrix with which a stream's pictures were converted to YUV, by the numbers that applications give it.
enum class TransferMatrix : uint8_t { Unspecified = 0, Bt709 = 1, Bt601 = 2, Bt2020 = 4 };

/// Which brightness, contrast, hue and saturation a matrix applies.
struct ColorAdjustment {
    const ColorControls* application = nullptr;  ///< the application's; null if it has none
    bool usesUserColors = false;                 ///< applies the user's instead, if the user has any
};
ColorControls ColorsOf(const GpuDevice& device, const ColorAdjustment& adjustment);

/// Gives all streams of a thread's frame the same colour controls, though the user may change them meanwhile.
class UserColorsOfFrame {
public:
    explicit UserColorsOfFrame(const GpuDevice& device);
    UserColorsOfFrame(const UserColorsOfFrame&) = delete;
    UserColorsOfFrame& operator=(const UserColorsOfFrame&) = delete;
    ~UserColorsOfFrame();

    /// Returns the controls of this thread's frame, or else the current ones. Empty if the user has none.
    static std::optional<ColorControls> Find(const GpuDevice& device);

private:
    const ControlPanel& panel_;
    const std::optional<ColorControls> colors_;
    const UserColorsOfFrame* const outer_;  ///< the thread's previous object; null without one
};

/// Converts colours between YUV and RGB or within one, with colour controls. Shaders get the matrix' rows.
class CscMatrix {
public:
    /// One component of the result: the factors of the three old components, and what is added.
    using Row = std::array<float, 4>;

    CscMatrix();  ///< `Bt601ToRgb` without adjustment
    explicit CscMatrix(ColorConversion conversion, const ColorControls& colors = {});
    CscMatrix(const GpuDevice& device, ColorConversion conversion, const ColorAdjustment& adjustment = {});
    /// Converts the surface's pictures to RGB. Without a `matrix`, their size tells BT.601 from BT.709.
    CscMatrix(const VideoSurface& source, const ColorAdjustment& adjustment, RgbRange range = {},
              TransferMatrix matrix = {});
    /// The same for passes that know nothing about their pictures: with the user's colour controls.
    explicit CscMatrix(const VideoSurface& source) : CscMatrix(source, {.usesUserColors = true}) {}
    static CscMatrix KeepingYuv();     ///< writes Y, U and V unchanged to red, green and blue
    static CscMatrix ToStudioRgb();    ///< converts RGB from full to studio range
    static CscMatrix FromStudioRgb();  ///< and back
    static CscMatrix Of(const std::array<Row, 3>& rows);
    static CscMatrix ToGrey(float grey);  ///< makes all pixels grey, from 0 (black) to 1

    ColorConversion Conversion() const { return conversion_; }
    /// The rows for red, green and blue, or for Y, U and V. All components are from 0 to 1.
    const std::array<Row, 3>& Rows() const { return rows_; }

    CscMatrix FromFullYuv() const;  ///< converts full-range YUV, if the matrix is for studio YUV to RGB
    /// Adapts the matrix to the surface's YUV: shaders get 8- and 10-bit white as different fractions of 1.
    CscMatrix For(const VideoSurface& surface) const;
    /// Exchanges the rows for red and blue if the RGB target has red first in memory.
    CscMatrix InOrderOf(const VideoSurface& target) const;
    CscMatrix For(const VideoSurface& surface, const VideoSurface& target) const;  ///< and `InOrderOf`
    HostColorConversion ForHost() const;  ///< for the host driver, which copies some YUV to RGB itself

    std::array<float, 3> Convert(const std::array<float, 3>& color) const;  ///< components: 0 to 1
    /// Converts an 8-bit colour, whose first component is in bits 16 to 23. Bits 24 to 31 stay as they are.
    uint32_t ConvertPacked(uint32_t color) const;

    bool operator==(const CscMatrix&) const = default;

private:
    ColorConversion conversion_;
    std::array<float, 3> offsets_{};  ///< for `ForHost`: added to Y, U and V first, in 8-bit steps
    std::array<Row, 3> rows_{};
};

}  // namespace mmd
