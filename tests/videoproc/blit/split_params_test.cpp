#include "videoproc/blit/split_params.h"

#include <gtest/gtest.h>

namespace mmd::split_params_test {
namespace {

/// The demo draws a picture in two passes, one for each half of the target. `from` and `to` are the picture's
/// source and destination before the clipping, `newFrom` and `newTo` after it.
TEST(SideBySideDemo, ClipsEachPassToItsHalfOfTheTarget) {
    using enum SplitLayout;
    constexpr SurfaceRect kNothing{}, kSource{0, 0, 714, 400}, kWhole{0, 0, 1024, 576};
    // Destinations in one half of the target, and a source and a destination that leave out both sides.
    constexpr SurfaceRect kLeft{0, 0, 500, 576}, kRight{600, 0, 1024, 576};
    constexpr SurfaceRect kPart{64, 0, 464, 400}, kMiddle{112, 0, 912, 576};
    constexpr bool kLeftHalf = false, kRightHalf = true;
    const struct {
        /// Which half it draws, and what both halves show: each its own part of the picture (`Parts`), or
        /// both the same part, such as the picture's left half.
        SplitPass pass;
        SurfaceRect from;     ///< source rectangle
        SurfaceRect to;       ///< destination rectangle
        SurfaceRect newFrom;  ///< expected: the part of the source that this half shows
        SurfaceRect newTo;    ///< expected: the destination, clipped to this half
        // The target's halves meet at column 512. For the right half, the source is cropped at a multiple of
        // four pixels, as features read four at once: at 360 instead of 357.
    } cases[] = {
        {{kRightHalf, Parts}, kSource, kWhole, {360, 0, 714, 400}, {512, 0, 1024, 576}},
        {{kLeftHalf, Parts}, kSource, kWhole, {0, 0, 357, 400}, {0, 0, 512, 576}},
        {{kRightHalf, Parts}, kSource, kRight, kSource, kRight},
        {{kLeftHalf, Parts}, kSource, kRight, kNothing, kNothing},
        {{kRightHalf, Parts}, kSource, kLeft, kNothing, kNothing},
        {{kLeftHalf, Parts}, kSource, kLeft, kSource, kLeft},
        {{kLeftHalf, Parts}, kSource, {0, 0, 512, 576}, kSource, {0, 0, 512, 576}},
        {{kRightHalf, LeftHalves}, kSource, kWhole, {0, 0, 357, 400}, {512, 0, 1024, 576}},
        {{kLeftHalf, LeftHalves}, kSource, kWhole, {0, 0, 357, 400}, {0, 0, 512, 576}},
        {{kLeftHalf, RightHalves}, kSource, kWhole, {357, 0, 714, 400}, {0, 0, 512, 576}},
        {{kRightHalf, RightHalves}, kSource, kWhole, {360, 0, 714, 400}, {512, 0, 1024, 576}},
        {{kRightHalf, Middles}, {0, 0, 1280, 720}, kWhole, {320, 0, 960, 720}, {512, 0, 1024, 576}},
        {{kLeftHalf, Middles}, {0, 0, 1280, 720}, kWhole, {320, 0, 960, 720}, {0, 0, 512, 576}},
        {{kRightHalf, LeftHalves}, kPart, kMiddle, {64, 0, 264, 400}, {512, 0, 912, 576}},
        {{kLeftHalf, RightHalves}, kPart, kMiddle, {264, 0, 464, 400}, {112, 0, 512, 576}},
        {{kLeftHalf, Middles}, kPart, kMiddle, {164, 0, 364, 400}, {112, 0, 512, 576}},
    };
    for (const auto& [pass, from, to, newFrom, newTo] : cases) {
        SCOPED_TRACE(testing::Message()
                     << (pass.isRight ? "right" : "left") << " half, layout "
                     << static_cast<uint32_t>(pass.layout) << " to " << to.left << ".." << to.right);
        // The video and the overlay must be clipped alike.
        const BlitSample sample{.source = from, .destination = to};
        BlitParams params{.target = kWhole, .pictures = {sample}, .overlays = {sample}};
        ApplyDemoSplit(params, pass);
        EXPECT_EQ(params.target,
                  (pass.isRight ? SurfaceRect{512, 0, 1024, 576} : SurfaceRect{0, 0, 512, 576}));
        for (const BlitSample& changed : {params.pictures[0], params.overlays[0]}) {
            EXPECT_EQ(changed.source, newFrom);
            EXPECT_EQ(changed.destination, newTo);
        }
    }
}

}  // namespace
}  // namespace mmd::split_params_test
