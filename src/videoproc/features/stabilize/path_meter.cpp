#include "videoproc/features/stabilize/path_meter.h"

#include <algorithm>
#include <vector>

#include "gpu/blit_module.h"
#include "videoproc/features/feature_settings.h"

namespace mmd {
namespace {

enum Shade : uint8_t { kBlack = 0, kDark = 0x44, kGrey = 0x88, kWhite = 0xFF };

/// A rectangle. All positions count pixels from the right or the lower edge of the picture.
struct Bar {
    uint32_t left, top, right, bottom;
    Shade shade;
};

constexpr uint32_t kBarWidth = 4, kBarDistance = 5, kLowerEdge = 9;
constexpr uint32_t kAboveHighBars = 78, kAboveLowBars = 48;  ///< upper edges of marks

/// Collects the rectangles of a meter. Its columns count from the right, from 0 on.
class Bars {
public:
    /// Adds the background, which begins at `left`.
    void AddPanel(uint32_t left) { bars_.push_back({left, /*top=*/79, /*right=*/8, /*bottom=*/8, kBlack}); }
    /// A column that is filled from below.
    void AddLevel(uint32_t column, uint32_t height, uint32_t filled, Shade shade = kWhite) {
        const uint32_t left = LeftOf(column);
        bars_.push_back({left, height + kLowerEdge, left - kBarWidth, kLowerEdge, kGrey});
        if (filled != 0) bars_.push_back({left, filled + kLowerEdge, left - kBarWidth, kLowerEdge, shade});
    }
    void AddMark(bool isSet, uint32_t column, uint32_t top) {
        const uint32_t left = LeftOf(column);
        if (isSet) bars_.push_back({left, top, left - kBarWidth, top - kBarWidth, kWhite});
    }
    const std::vector<Bar>& All() const { return bars_; }

private:
    static uint32_t LeftOf(uint32_t column) { return 13 + kBarDistance * column; }
    std::vector<Bar> bars_;
};

/// Shows the motion of separate parts, each with a model. Columns from the right: strength of stabilisation,
/// its fading, blocks without a model, then those of each model. `code` has, from the lowest bit: strength
/// and fading (4 bits each); for two models the share of blocks (3) and whether it is large (1); the share of
/// all others (3), and whether the path covers too few (1). `flags`: 1: a gap in the path, 2: a still camera.
Bars ShowParts(uint32_t code, uint32_t flags, uint32_t models) {
    Bars bars;
    bars.AddPanel(kBarDistance * models + 24);  // three bars, one for each model, and the edges
    bars.AddLevel(0, /*height=*/64, 64 * (code & 15) / 15);
    bars.AddLevel(1, /*height=*/64, 64 * (code >> 4 & 15) / 15);
    for (uint32_t k = 0; k < models; ++k) {
        const uint32_t column = 2 + models - k, field = 8 + 4 * k;  // the third has the others' share
        bars.AddLevel(column, /*height=*/34, 32 * (code >> field & 7) / 7);
        bars.AddMark((code >> (field + 3) & 1) != 0, column, kAboveLowBars);
    }
    bars.AddLevel(2, /*height=*/34, 32 * (code >> 16 & 7) / 7, kDark);
    bars.AddMark((code >> 19 & 1) != 0, 2, kAboveLowBars);
    bars.AddMark((flags & 1) != 0, 0, kAboveHighBars);
    bars.AddMark((flags & 2) != 0, 1, kAboveHighBars);
    return bars;
}

/// Shows a shared motion: how far scale, angle, across and down are stabilised (4 bits of `code` each), and
/// `flags`: a gap, no strong model, a gap in spite of one, a restart, a still camera, each strong model.
Bars ShowShared(uint32_t code, uint32_t flags, uint32_t models) {
    constexpr uint32_t kFlagColumns[] = {3, 2, 1, 0, 4};
    Bars bars;
    bars.AddPanel(34);  // five bars and the edges
    for (uint32_t k = 0; k < 4; ++k) bars.AddLevel(3 - k, /*height=*/64, 64 * (code >> (4 * k) & 15) / 15);
    for (uint32_t i = 0; i < std::size(kFlagColumns); ++i)
        bars.AddMark((flags >> i & 1) != 0, kFlagColumns[i], kAboveHighBars);
    // The last column has a mark for each strong model. Its bar stays empty, as nothing sets these bits.
    bars.AddLevel(4, /*height=*/44, 44 * (code >> 16 & 15) / 15, kDark);
    for (uint32_t k = 0; k < models; ++k) bars.AddMark((flags >> (5 + k) & 1) != 0, 4, 73 - kBarDistance * k);
    return bars;
}

/// The colour of a shade of grey, for `FillSurfaceRect`: RGB, or YUV in studio range.
uint32_t PackShade(Shade shade, SurfaceFormat format) {
    if (IsRgb(format)) return 0x010101u * shade;
    return (16 + shade * 219u / 255) << 16 | 0x8080;
}

}  // namespace

/// Draws how the camera's path was found for this frame, for developers, by their `ShakeMeter...` settings.
Status DrawPathMeter(VideoSurface& target, const FrameCorrection& newest, const FeatureSettings& features) {
    constexpr uint32_t kShownModels = 4, kParts = 1, kShared = 2, kHeight = 79;
    if (!features.TweakOr("ShakeMeter", false)) return Status::Ok;
    const uint32_t models = std::min(features.TweakOr("ShakeMeterBars", kShownModels), kShownModels);
    const uint32_t style = features.TweakOr("ShakeMeterStyle", kShared);
    const uint32_t width = target.GetWidth(), height = target.GetHeight();
    const uint32_t needed = style == kParts ? kBarDistance * models + 24 : 34;  // the panel's
    if ((style != kParts && style != kShared) || height <= kHeight || width <= needed) return Status::Ok;
    const Bars bars = style == kParts ? ShowParts(newest.code, newest.flags, models)
                                      : ShowShared(newest.code, newest.flags, models);
    for (const auto& [left, top, right, bottom, shade] : bars.All()) {
        const auto from = [](uint32_t size, uint32_t distance) {
            return static_cast<float>(size - distance);
        };
        const Status status = FillSurfaceRect(
            target, {from(width, left), from(height, top), from(width, right), from(height, bottom)},
            PackShade(shade, target.GetFormat()));
        if (status != Status::Ok) return status;
    }
    return Status::Ok;
}

}  // namespace mmd
