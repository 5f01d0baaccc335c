#include "videoproc/features/enhance/gamma_corrector.h"

#include "videoproc/common/csc_matrix.h"
#include "videoproc/features/enhance/feature_bed.h"

namespace mmd::gamma_corrector_test {
namespace {

constexpr size_t kLumaPlane = 0, kChromaPlane = 1;  // of NV12 pictures

TEST(GammaCorrector, RaisesRedGreenAndBlueToThePowerOfGamma) {
    FeatureBed bed(sim::kChip130);
    constexpr uint32_t kLastV = FeatureBed::kWidth - 1;  // in the last row of chroma
    const CscMatrix toRgb(ColorConversion::Bt709ToRgb);
    for (const auto& [y, u, v] : {std::array{64, 128, 128}, std::array{126, 110, 150}}) {
        const OwnedSurface picture = bed.Paint([&](uint32_t, uint32_t) { return y; },
                                               [&](uint32_t, uint32_t) {
                                                   return std::pair{u, v};
                                               });
        // Expected: the colour as RGB from 0 to 1, raised to the power, and converted back.
        auto color = toRgb.Convert({float(y) / 255, float(u) / 255, float(v) / 255});
        for (float& component : color) component = std::sqrt(component);  // the power of 0.5
        const auto wanted = CscMatrix(ColorConversion::RgbToBt709).Convert(color);
        ASSERT_EQ(CorrectGamma(*picture, *picture, toRgb, /*gamma=*/0.5f), Status::Ok);
        EXPECT_NEAR(bed.At(*picture, kLumaPlane, 30, 30), 255 * wanted[0], 1);
        EXPECT_NEAR(bed.At(*picture, kChromaPlane, 30, 30), 255 * wanted[1], 1);
        EXPECT_NEAR(bed.At(*picture, kChromaPlane, kLastV, 95), 255 * wanted[2], 1);
    }
}

}  // namespace
}  // namespace mmd::gamma_corrector_test
