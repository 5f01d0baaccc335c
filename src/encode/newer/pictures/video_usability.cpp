#include "encode/newer/pictures/video_usability.h"

#include "encode/framework/rgb_matrix.h"

namespace mmd {
namespace {

constexpr uint32_t kOwnRatio = 255;  // Extended_SAR: width and height follow

/// Whether a stream may signal that code for its primaries, transfer function or matrix. 3 is reserved in all
/// of them, and so is 0, except as a matrix: there it means RGB, which these streams never have.
constexpr bool IsColorCode(uint32_t code, uint32_t last) { return code != 0 && code != 3 && code <= last; }

}  // namespace

bool VideoUsability::IsKnown(const AspectRatio& ratio) {
    constexpr uint32_t kLastRatio = 16;
    if (ratio.code != kOwnRatio) return ratio.code <= kLastRatio;
    return ratio.width != 0 && ratio.height != 0 && (ratio.width | ratio.height) <= 0xFFFF;
}

bool VideoUsability::IsKnown(const EncodeSignal& signal) {
    // The last codes that the standards define. Primaries have a gap between 12 and 22.
    constexpr uint32_t kLastFormat = 5, kLastPrimaries = 12, kFurtherPrimaries = 22;
    constexpr uint32_t kLastTransfer = 18, kLastMatrix = 14;
    if (signal.format > kLastFormat) return false;
    return signal.hasColors == 0 ||
           ((IsColorCode(signal.primaries, kLastPrimaries) || signal.primaries == kFurtherPrimaries) &&
            IsColorCode(signal.transfer, kLastTransfer) && IsColorCode(signal.matrix, kLastMatrix));
}

bool VideoUsability::IsKnown(const ChromaLocation& location) {
    constexpr uint32_t kLastPlace = 5;  // chroma_sample_loc_type: six places around the luma samples
    return location.topField <= kLastPlace && location.bottomField <= kLastPlace;
}

/// The matrix_coefficients to which RGB is converted: those that the application wants, if the library has
/// them. Otherwise it is what players assume: BT.601 for small pictures, and BT.709 for large ones.
uint32_t VideoUsability::MatrixForRgb(uint32_t width, uint32_t height) const {
    const bool hasMatrix = signal && signal->hasColors != 0;
    return MatrixOfRgb(hasMatrix ? signal->matrix : kUnspecifiedMatrix, width, height);
}

ColorConversion VideoUsability::ConversionFromRgb(uint32_t width, uint32_t height) const {
    const bool hasFullRange = signal && (signal->isFullRange & 1) != 0;
    return ConversionOfRgb(MatrixForRgb(width, height), hasFullRange);
}

EncodeSignal VideoUsability::SignalForRgb(uint32_t width, uint32_t height) const {
    EncodeSignal converted = signal.value_or(EncodeSignal{.hasColors = 0});
    if (converted.hasColors == 0) converted.primaries = converted.transfer = kUnspecifiedMatrix;
    converted.hasColors = 1;
    converted.matrix = MatrixForRgb(width, height);
    return converted;
}

// The comment after a value is the name of the syntax element.
void VideoUsability::WriteSignal(HeaderBits& out) const {
    out.Flag(aspectRatio.has_value());  // aspect_ratio_info_present_flag
    if (aspectRatio) {
        out.Bits(aspectRatio->code, 8);  // aspect_ratio_idc
        if (aspectRatio->code == kOwnRatio) {
            out.Bits(aspectRatio->width, 16);   // sar_width
            out.Bits(aspectRatio->height, 16);  // sar_height
        }
    }
    out.Flag(overscan.has_value());  // overscan_info_present_flag
    if (overscan) out.Bits(*overscan, 1);
    out.Flag(signal.has_value());  // video_signal_type_present_flag
    if (signal) {
        out.Bits(signal->format, 3);       // video_format
        out.Bits(signal->isFullRange, 1);  // video_full_range_flag
        out.Flag(signal->hasColors != 0);  // colour_description_present_flag
        if (signal->hasColors != 0) {
            out.Bits(signal->primaries, 8);  // colour_primaries
            out.Bits(signal->transfer, 8);   // transfer_characteristics
            out.Bits(signal->matrix, 8);     // matrix_coefficients
        }
    }
    out.Flag(chromaLocation.has_value());  // chroma_loc_info_present_flag
    if (chromaLocation) {
        out.Unsigned(chromaLocation->topField);     // chroma_sample_loc_type_top_field
        out.Unsigned(chromaLocation->bottomField);  // chroma_sample_loc_type_bottom_field
    }
}

}  // namespace mmd
