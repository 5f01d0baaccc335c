#include "programs/color_model.h"

#include <cmath>
#include <gtest/gtest.h>

namespace programs {
namespace {

/// Skin in light that gets redder and redder, until its hue is outside the searched range.
TEST(ColorModel, LosesNoSkinAtTheEdgeOfItsHues) {
    ColorModel model;
    float last = 0;
    for (int picture = 0; picture < 400; ++picture) {
        const float hue = 112 - float(picture) / 40;
        ColorHistogram hues{}, saturations{};
        for (int i = 0; i < int(kColorBins); ++i) {
            const float fromHue = float(i) - hue, fromSaturation = float(i) - 40;
            hues[size_t(i)] = 900 * std::exp(-fromHue * fromHue / 64);
            saturations[size_t(i)] = 900 * std::exp(-fromSaturation * fromSaturation / 64);
        }
        model.Learn(hues, saturations, 120);
        if (picture > 0) {
            EXPECT_LE(model.hue.centre, last + 0.1f) << picture;
        }
        last = model.hue.centre;
    }
    EXPECT_LT(last, 108);
}

}  // namespace
}  // namespace programs
