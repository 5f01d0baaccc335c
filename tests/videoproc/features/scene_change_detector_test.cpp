/*
 * Runs a fixed row of pictures through one detector for each chip, where each measurement depends
 * on the picture measured just before it. The order of the calls therefore matters: Measure takes
 * the picture, GetValue then reads how much it changed.
 */
#include "videoproc/features/enhance/scene_change_detector.h"

#include <gtest/gtest.h>
#include <optional>

#include "videoproc/scaling/picture_bed.h"

namespace mmd::scene_change_detector_test {
namespace {

TEST(SceneChangeDetector, Reports1ForAnotherSceneAnd0ForARepeatedPicture) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip141}) {
        PictureBed bed(chip);
        SceneChangeDetector detector(bed.device);
        const OwnedSurface scene = bed.MakeNv12(192, 96), other = bed.Make(192, 96, SurfaceFormat::NV12),
                           small = bed.Make(96, 48, SurfaceFormat::NV12);
        // Returns how much the scene has changed since the last picture, 0 to 1.
        const auto measure = [&](VideoSurface& picture, std::optional<SurfaceRect> area = {}) {
            EXPECT_EQ(detector.Measure(picture, area.value_or(WholeRect(picture))), Status::Ok);
            // Starts outside the range of 0 to 1, so that a GetValue which returned Ok without
            // writing would fail the expectations.
            float value = -1;
            EXPECT_EQ(detector.GetValue(value), Status::Ok);
            return value;
        };
        EXPECT_EQ(measure(*scene), 0);  // the first picture has none to compare with
        EXPECT_EQ(measure(*scene), 0);
        EXPECT_EQ(measure(*other), 1);
        EXPECT_EQ(measure(*small), 0) << "the last picture had another size";
        // The size changes again, from 96x48 back to 192x96, so 0 is expected here too.
        EXPECT_EQ(measure(*other), 0);
        EXPECT_EQ(measure(*scene), 1);
        EXPECT_EQ(measure(*scene, SurfaceRect{0, 0, 8, 48}), 0) << "too small an area to compare";
    }
}

}  // namespace
}  // namespace mmd::scene_change_detector_test
