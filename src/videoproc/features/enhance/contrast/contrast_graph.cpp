/*
 * Draws tone curves and histograms over a video picture. Curves and histograms each get a small
 * NV12 picture that the CPU fills with rectangles and then blits to the target, so the video below
 * is hidden there. A curve without a background skips that picture and fills its points straight
 * on the target. Both ways share the code that turns curve values into points, which only hands
 * rectangles to a callback.
 */
#include "videoproc/features/enhance/contrast/contrast_graph.h"

#include <algorithm>
#include <optional>

#include "gpu/blit_module.h"
#include "gpu/surface_lock.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd {
namespace {

struct GraphColor {
    uint8_t y, u, v;
};
// U and V are 0x80 in all four, which is neutral chroma, so only the brightness differs.
constexpr GraphColor kGrey{0x80, 0x80, 0x80}, kBright{0xC0, 0x80, 0x80}, kWhite{0xFF, 0x80, 0x80},
    kDark{0x40, 0x80, 0x80};

/// A small NV12 picture that the CPU draws. Without memory for it nothing is drawn.
class Canvas {
public:
    Canvas(GpuDevice& device, uint32_t width, uint32_t height) {
        // If this fails, `lock_` stays empty, so `Fill` does nothing and `ShowOn` returns
        // `Failed`.
        if (CreateSurface(device, picture_, width, height, SurfaceFormat::NV12, kWrittenByCpu) == Status::Ok)
            lock_.emplace(*picture_, VideoSurface::kDiscard);
        Fill(0, 0, width, height, kGrey);
    }

    void Fill(uint32_t left, uint32_t top, uint32_t right, uint32_t bottom, const GraphColor& color) {
        if (!lock_ || lock_->Result() != Status::Ok) return;
        // Callers may pass rectangles that reach past the picture. The loops then stop at its
        // edge, or don't run at all.
        right = std::min(right, picture_->GetWidth());
        bottom = std::min(bottom, picture_->GetHeight());
        const HwSurface &luma = *FindPlane(*picture_, 0), &chroma = *FindPlane(*picture_, 1);
        for (uint32_t y = top; y < bottom; ++y)
            for (uint32_t x = left; x < right; ++x) {
                luma.cpuAddress[size_t{luma.pitch} * luma.bytesPerElement * y + x] = std::byte{color.y};
                // Two by two pixels share one pair of U and V bytes: x = 5 and y = 3 lead to bytes
                // 4 and 5 of chroma row 1.
                std::byte* const pair =
                    &chroma.cpuAddress[size_t{chroma.pitch} * chroma.bytesPerElement * (y / 2) + x / 2 * 2];
                pair[0] = std::byte{color.u};
                pair[1] = std::byte{color.v};
            }
    }

    /// Copies the picture to the target, at this position.
    Status ShowOn(VideoSurface& target, float left, float top) {
        if (!lock_) return Status::Failed;
        // The lock must end before the blit reads the picture, so all calls of `Fill` come before
        // this one.
        const Status status = lock_->Result() != Status::Ok ? lock_->Result() : lock_->Unlock();
        if (status != Status::Ok) return status;
        const SurfaceRect all = WholeRect(*picture_);
        return BlitSurface(target, *picture_, {left, top, left + all.right, top + all.bottom}, all);
    }

private:
    OwnedSurface picture_;
    // Declared after `picture_`, so that it is destroyed first, while the locked picture still
    // exists.
    std::optional<SurfaceLock> lock_;
};

constexpr uint32_t kCurveSize = 256;

/// By which curves are drawn smaller than their 256 by 256 pixels, on small pictures.
uint32_t CurveDivisor(const VideoSurface& target) { return target.GetHeight() < 720 ? 2 : 1; }

/// Calls `fill(left, top, right, bottom, color)` for each point of the curves and of the neutral diagonal.
template <typename Fill>
void PlotCurves(const ToneCurve& curve, const ToneCurve* plainCurve, uint32_t divisor, const Fill& fill) {
    // At half size a point is still at least one pixel wide: x = 10 gives 5 to 6, and x = 11 gives
    // 5 to 7.
    constexpr uint32_t kPoint = 3;
    const auto point = [&](uint32_t x, uint32_t luma, const GraphColor& color) {
        // Rows count downwards, so bright lumas are near the top: 255 gives row 1, and 0 gives row
        // 256, just below a canvas of full size.
        const uint32_t y = kCurveSize - std::min(luma, kCurveSize);
        fill(x / divisor, y / divisor, (x + kPoint) / divisor, (y + kPoint) / divisor, color);
    };
    for (uint32_t x = 0; x < kCurveSize; ++x) {
        if (x % 8 == 0 || x % 8 == 7) point(x, x, kBright);  // the diagonal, as dots
        point(x, curve[4 * x] / 4, kWhite);                  // curves have ten bits, the graph has eight
        if (plainCurve) point(x, (*plainCurve)[4 * x] / 4, kDark);
    }
}

/// Draws the curves on a striped background.
Status DrawCurves(VideoSurface& target, const ContrastGraph& graph) {
    const uint32_t divisor = CurveDivisor(target);
    Canvas canvas(target.Device(), kCurveSize / divisor, kCurveSize / divisor);
    for (uint32_t x = 0; x < kCurveSize; x += 16)
        canvas.Fill(x / divisor, 0, (x + 8) / divisor, kCurveSize, kBright);
    PlotCurves(*graph.curve, graph.plainCurve, divisor, [&](auto... corners) { canvas.Fill(corners...); });
    return canvas.ShowOn(target, 0, 0);
}

/// Draws both histograms, scaled to the highest bin of the first.
Status DrawHistograms(VideoSurface& target, const ContrastGraph& graph) {
    constexpr uint32_t kWidth = 256, kHeight = 200, kHalf = kHeight / 2, kRightMargin = 1, kBottomMargin = 4;
    Canvas canvas(target.Device(), kWidth, kHeight);
    // At least 1, so that a histogram of zeros doesn't divide by 0.
    const float most = std::max(*std::ranges::max_element(graph.histogram), 1.0f);
    const auto draw = [&](std::span<const float> counts, uint32_t bottom) {
        // 64 bins become bars 4 pixels wide. With more than 256 bins each bar has one pixel, and
        // `Fill` cuts off those beyond the right edge.
        const uint32_t step = std::max<uint32_t>(kWidth / static_cast<uint32_t>(counts.size()), 1);
        for (uint32_t i = 0; i < counts.size(); ++i) {
            const float part = std::clamp(counts[i] / most, 0.0f, 1.0f);
            // Bars grow upwards from `bottom` to at most 98 of the 100 rows, so two rows stay free
            // above the highest.
            canvas.Fill(i * step, bottom - static_cast<uint32_t>((kHalf - 2) * part), (i + 1) * step, bottom,
                        kWhite);
        }
    };
    draw(graph.histogram, kHeight);
    draw(graph.clippedHistogram, kHalf);
    const auto fromEnd = [](uint32_t size, uint32_t distance) {
        // Stops at 0 instead of wrapping around when the target is smaller than the graph. A width
        // of 1920 gives 1920 - 257 = 1663.
        return static_cast<float>(size - std::min(size, distance));
    };
    return canvas.ShowOn(target, fromEnd(target.GetWidth(), kWidth + kRightMargin),
                         fromEnd(target.GetHeight(), kHeight + kBottomMargin));
}

}  // namespace

Status DrawContrastGraph(VideoSurface& target, const ContrastGraph& graph) {
    // A failure here also skips the histograms, while a missing curve doesn't.
    const Status status = graph.curve ? DrawCurves(target, graph) : Status::Ok;
    if (status != Status::Ok || graph.histogram.empty()) return status;
    return DrawHistograms(target, graph);
}

/// Draws the curve point by point, as filled rectangles on the target.
void DrawContrastCurve(VideoSurface& target, const ToneCurve& curve) {
    PlotCurves(curve, /*plainCurve=*/nullptr, CurveDivisor(target),
               [&](uint32_t left, uint32_t top, uint32_t right, uint32_t bottom, const GraphColor& color) {
                   right = std::min(right, target.GetWidth());
                   bottom = std::min(bottom, target.GetHeight());
                   // Clipping can move the right or bottom edge before the left or top one, when a
                   // point lies wholly outside a small target.
                   if (left >= right || top >= bottom) return;
                   FillSurfaceRect(target,
                                   {static_cast<float>(left), static_cast<float>(top),
                                    static_cast<float>(right), static_cast<float>(bottom)},
                                   uint32_t{color.y} << 16 | uint32_t{color.u} << 8 | color.v);
               });
}

}  // namespace mmd
