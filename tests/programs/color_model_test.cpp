#include "programs/color_model.h"

#include <cmath>
#include <gtest/gtest.h>

namespace programs {
namespace {

/// In 400 pictures, skin gets redder and redder. Its hue falls from bin 112 to bin 102 of the histogram,
/// while the model searches for skin only from bin 105 on. Then the model's hue must stay near this edge,
/// which it may miss by up to 3 bins, and never rise again.
TEST(SkinColorModel, StaysAtTheEdgeOfItsHueRangeWhenSkinGetsRedder) {
    ColorModel model;
    float last = 0;
    for (int picture = 0; picture < 400; ++picture) {
        const float hue = 112 - float(picture) / 40;
        ColorHistogram hues{}, saturations{};
        for (int i = 0; i < int(kColorBins); ++i) {
            // Bell curves around the hue, and around a saturation of 40.
            const float fromHue = float(i) - hue, fromSaturation = float(i) - 40;
            hues[size_t(i)] = 900 * std::exp(-fromHue * fromHue / 64);
            saturations[size_t(i)] = 900 * std::exp(-fromSaturation * fromSaturation / 64);
        }
        model.Learn(hues, saturations, /*meanLuma=*/120);
        if (picture > 0) {
            EXPECT_LE(model.hue.centre, last + 0.1f) << picture;
        }
        last = model.hue.centre;
    }
    EXPECT_LT(last, 108);
}

}  // namespace
}  // namespace programs
