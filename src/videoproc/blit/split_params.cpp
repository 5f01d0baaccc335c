#include "videoproc/blit/split_params.h"

#include <cmath>

namespace mmd {
namespace {

/// Clips a picture to its half of the target. Its source is cropped at whole pixels, and for the right half,
/// where features run, at every fourth one, as they read four at once.
void Cut(BlitSample& sample, const SurfaceRect& half, bool isRight) {
    SurfaceRect &from = sample.source, &to = sample.destination;
    const auto sourceAt = [&](float edge) {
        return std::floor((from.right - from.left) / (to.right - to.left) * (edge - to.left) + from.left);
    };
    const bool isOutside = isRight ? to.right < half.left : to.left >= half.right;
    if (isOutside) {
        from = to = {};
    } else if (isRight && half.left > to.left) {
        from.left = 4 * std::ceil(sourceAt(half.left) / 4);
        to.left = half.left;
    } else if (!isRight && to.right > half.right) {
        from.right = sourceAt(half.right);
        to.right = half.right;
    }
}

/// Sets source and destination of a picture so that its half of the target shows what the layout wants there.
void Place(BlitSample& sample, const SurfaceRect& half, const SplitPass& pass) {
    SurfaceRect &from = sample.source, &to = sample.destination;
    const float width = from.right - from.left;
    switch (pass.layout) {
        case SplitLayout::LeftHalves:
            if (!pass.isRight) return Cut(sample, half, pass.isRight);
            from.right = std::floor(width / 2 + from.left);
            break;
        case SplitLayout::RightHalves:
            if (pass.isRight) return Cut(sample, half, pass.isRight);
            from.left = std::floor(width / 2 + from.left);
            break;
        case SplitLayout::Middles:
            from.left = std::floor(width / 4 + from.left);
            from.right = std::floor(width / 2 + from.left);
            break;
        default: return Cut(sample, half, pass.isRight);
    }
    (pass.isRight ? to.left : to.right) = std::floor((to.left + to.right) / 2);
}

}  // namespace

void ApplyDemoSplit(BlitParams& params, const SplitPass& pass) {
    SurfaceRect& half = params.target;
    const float middle = std::floor((half.right - half.left) / 2 + half.left);
    (pass.isRight ? half.left : half.right) = middle;
    for (std::vector<BlitSample>* const samples : {&params.pictures, &params.overlays})
        for (BlitSample& sample : *samples) Place(sample, half, pass);
}

}  // namespace mmd
