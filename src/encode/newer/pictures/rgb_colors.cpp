#include "encode/newer/pictures/rgb_colors.h"

#include "encode/framework/rgb_matrix.h"

namespace mmd {
namespace {

/// The matrix of the conversion, as matrix_coefficients.
uint32_t MatrixFor(const VideoUsability& usability, uint32_t width, uint32_t height) {
    const bool hasMatrix = usability.signal && usability.signal->hasColors != 0;
    return MatrixOfRgb(hasMatrix ? usability.signal->matrix : kUnspecifiedMatrix, width, height);
}

}  // namespace

/// The conversion that gives pictures the matrix and range that the stream signals.
ColorConversion ConversionOfRgb(const VideoUsability& usability, uint32_t width, uint32_t height) {
    const bool hasFullRange = usability.signal && (usability.signal->isFullRange & 1) != 0;
    return ConversionOfRgb(MatrixFor(usability, width, height), hasFullRange);
}

/// The colours that a stream with converted pictures signals: always the matrix of the conversion.
EncodeSignal SignalOfRgb(const VideoUsability& usability, uint32_t width, uint32_t height) {
    EncodeSignal signal = usability.signal.value_or(EncodeSignal{.hasColors = 0});
    if (signal.hasColors == 0) signal.primaries = signal.transfer = kUnspecifiedMatrix;
    signal.hasColors = 1;
    signal.matrix = MatrixFor(usability, width, height);
    return signal;
}

}  // namespace mmd
