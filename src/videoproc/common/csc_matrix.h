#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "capability/control_panel.h"
#include "mmd/color_conversion.h"

namespace mmd {

class GpuDevice;
class VideoSurface;

/// From one colour model into the other. Unless a name says "full", YUV has its usual range, and RGB the full
/// one.
enum class ColorConversion : uint8_t {
    Bt601ToRgb,
    Bt601ToStudioRgb,
    Bt709ToRgb,
    Bt709ToStudioRgb,
    Bt2020ToRgb,
    FullBt2020ToRgb,
    OtherToRgb,
    OtherToStudioRgb,
    Bt601ToDimmedRgb,  ///< white is 235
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
    YuvAsRgb,  ///< Y, U and V keep their values in the places of red, green and blue
    RgbAsYuv,
};

bool IsToRgb(ColorConversion conversion);
/// Whether YUV has its white at the last code, whose number isn't four times as large among ten bits.
bool IsFullRange(ColorConversion conversion);

/// The way back; conversions without one are their own.
ColorConversion InverseOf(ColorConversion conversion);

/// The same for RGB of the full range, if `CscMatrix` has chosen the conversion for a surface.
ColorConversion ToFullRgb(ColorConversion conversion);
/// The same for YUV that begins with 0 and ends with 255.
ColorConversion FromFullYuv(ColorConversion conversion);

/// Full is 0 to 255, Studio 16 to 235, and Narrow, which only video has, 48 to 208.
enum class RgbRange : uint8_t { Unspecified, Full, Studio, From48To208 };
/// Of videos, if the user has chosen one.
std::optional<RgbRange> UsersRange(const GpuDevice& device);
/// The range that the user chose, or else the wanted one.
RgbRange RangeFor(const GpuDevice& device, RgbRange wanted);

/// As streams name the matrix that their pictures were made with.
enum class TransferMatrix : uint8_t { Unspecified = 0, Bt709 = 1, Bt601 = 2, Bt2020 = 4 };

/// Whose colours a matrix adjusts pictures to.
struct ColorAdjustment {
    const ColorControls* application = nullptr;
    bool usesUserColors = false;  ///< if the user has some
    bool ignoresUser = false;     ///< the application's hold whatever he chose
};

/// The adjustments that hold.
ColorControls ColorsOf(const GpuDevice& device, const ColorAdjustment& adjustment);

/// Lives while a frame is drawn: for its thread the user's colours stay as they were when it began, since he
/// may change them between two streams of the frame.
class UserColorsOfFrame {
public:
    explicit UserColorsOfFrame(const GpuDevice& device);
    UserColorsOfFrame(const UserColorsOfFrame&) = delete;
    UserColorsOfFrame& operator=(const UserColorsOfFrame&) = delete;
    ~UserColorsOfFrame();

    /// Those of the frame that the thread draws, else the latest.
    static std::optional<ColorControls> Find(const GpuDevice& device);

private:
    const ControlPanel& panel_;
    const std::optional<ColorControls> colors_;
    const UserColorsOfFrame* const outer_;
};

/// Converts colours.
class CscMatrix {
public:
    /// Three factors and what is added, for one part of the new colour.
    using Row = std::array<float, 4>;

    /// `Bt601ToRgb` without adjustment.
    CscMatrix();
    explicit CscMatrix(ColorConversion conversion, const ColorControls& colors = {});
    CscMatrix(const GpuDevice& device, ColorConversion conversion, const ColorAdjustment& adjustment = {});
    /// What turns the surface's pictures into RGB; small ones count as standard definition.
    CscMatrix(const VideoSurface& source, const ColorAdjustment& adjustment, RgbRange range = {},
              TransferMatrix matrix = {});
    /// As passes do that know nothing about their pictures.
    explicit CscMatrix(const VideoSurface& source) : CscMatrix(source, {.usesUserColors = true}) {}
    /// Leaves Y, U and V in place of red, green and blue.
    static CscMatrix KeepingYuv();
    /// From RGB of the full range to RGB from 16 to 235.
    static CscMatrix ToStudioRgb();
    /// The way back.
    static CscMatrix FromStudioRgb();
    /// Mixes parts of colours by these rows.
    static CscMatrix Of(const std::array<Row, 3>& rows);
    /// Makes all colours the same grey, from 0 to 1.
    static CscMatrix ToGrey(float grey);

    ColorConversion Conversion() const { return conversion_; }
    /// For red, green and blue of a YUV colour, or Y, U and V of an RGB colour; all colours from 0 to 1.
    const std::array<Row, 3>& Rows() const { return rows_; }

    /// The same for YUV that begins with 0 and ends with 255, to RGB.
    CscMatrix FromFullYuv() const;
    /// The same for YUV as the surface holds it: 1 isn't the same code in eight and in ten bits.
    CscMatrix For(const VideoSurface& surface) const;
    /// To RGB as the target holds it, which may begin with red.
    CscMatrix InOrderOf(const VideoSurface& target) const;
    /// From YUV as the surface holds it to such RGB.
    CscMatrix For(const VideoSurface& surface, const VideoSurface& target) const;
    /// As the host wants to know it for its own copies of YUV.
    HostColorConversion ForHost() const;

    /// 0 to 1.
    std::array<float, 3> Convert(const std::array<float, 3>& color) const;
    /// Colours of eight bits, the first one in bits 16 to 23. Bits 24 to 31 stay.
    uint32_t ConvertPacked(uint32_t color) const;

    bool operator==(const CscMatrix&) const = default;

private:
    ColorConversion conversion_;
    std::array<float, 3> offsets_{};  ///< added to the parts of the old colour, in steps of 1/255
    std::array<Row, 3> rows_{};
};

}  // namespace mmd
