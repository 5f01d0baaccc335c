#include "encode/newer/pictures/rgb_colors.h"

#include "encode/framework/rgb_matrix.h"

namespace mmd {
namespace {

uint32_t MatrixFor(const VideoUsability& usability, uint32_t width, uint32_t height) {
    const bool hasMatrix = usability.signal && usability.signal->hasColors != 0;
    return MatrixOfRgb(hasMatrix ? usability.signal->matrix : kUnspecifiedMatrix, width, height);
}

}  // namespace

ColorConversion ConversionOfRgb(const VideoUsability& usability, uint32_t width, uint32_t height) {
    const bool hasFullRange = usability.signal && (usability.signal->fullRange & 1) != 0;
    return ConversionOfRgb(MatrixFor(usability, width, height), hasFullRange);
}

VideoUsability::Signal SignalOfRgb(const VideoUsability& usability, uint32_t width, uint32_t height) {
    constexpr uint32_t kUnspecified = 2, kUnspecifiedFormat = 5;
    VideoUsability::Signal signal{};
    signal.format = kUnspecifiedFormat;
    if (usability.signal) signal = *usability.signal;
    if (signal.hasColors == 0) signal.primaries = signal.transfer = kUnspecified;
    signal.hasColors = 1;
    signal.matrix = MatrixFor(usability, width, height);
    return signal;
}

}  // namespace mmd
