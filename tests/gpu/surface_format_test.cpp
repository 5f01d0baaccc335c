#include "gpu/surface_format.h"

#include <gtest/gtest.h>
#include <set>

namespace mmd::surface_format_test {
namespace {

TEST(SurfaceFormat, HasANameForEachFormatAndSwizzleMode) {
    EXPECT_EQ(GetSurfaceFormatName(SurfaceFormat::R32), "R32");
    EXPECT_EQ(GetSurfaceFormatName(SurfaceFormat::P010), "P010");
    EXPECT_EQ(GetSurfaceFormatName(SurfaceFormat{36}), "Invalid") << "the last format is 35";
    EXPECT_EQ(GetSurfaceFormatName(SurfaceFormat{~0u}), "Invalid");
    EXPECT_EQ(GetSwizzleModeName(31), "SwizzleModeVarRX");
    EXPECT_EQ(GetSwizzleModeName(32), "SwizzleModeLinear") << "the last mode is 31; others count as linear";
}

TEST(SurfaceFormat, ConvertsToDirect3dFormatsAndBack) {
    std::set<uint32_t> numbers;
    for (uint32_t code = 1; code <= 40; ++code) {  // all formats, and a few codes after the last
        const SurfaceFormat format{code};
        const uint32_t number = SurfaceFormatToD3dFormat(format);
        if (number == 0) continue;  // Direct3D lacks the format
        EXPECT_EQ(SurfaceFormatFromD3dFormat(number), format);
        EXPECT_TRUE(numbers.insert(number).second) << "two formats have the same number";
    }
    EXPECT_EQ(numbers.size(), 23u) << "Direct3D lacks the other formats";
    // Some Direct3D formats have no format of their own here, but that of a similar one.
    constexpr uint32_t kRgb888 = 20, kXrgb1555 = 24, kAbgr2101010 = 31, kArgb32F = 116;
    EXPECT_EQ(SurfaceFormatFromD3dFormat(kRgb888), SurfaceFormat::XRGB8888);
    EXPECT_EQ(SurfaceFormatFromD3dFormat(kXrgb1555), SurfaceFormat::ARGB1555);
    EXPECT_EQ(SurfaceFormatFromD3dFormat(kAbgr2101010), SurfaceFormat::RGB2101010);
    EXPECT_EQ(SurfaceFormatFromD3dFormat(kArgb32F), SurfaceFormat::X32B32G32R32F);
    EXPECT_EQ(SurfaceFormatFromD3dFormat(Fourcc("NV11")), SurfaceFormat::Invalid);
}

TEST(HardwareFormat, ConvertsElementCountsBetweenElementSizes) {
    // How many elements of the first format have the bytes of 7 elements of the second one, rounded up. A
    // format that doesn't exist, such as 2, has none.
    EXPECT_EQ(ConvertCountBetweenFormats(7, HwFormat::R8G8B8A8, HwFormat::R8), 2u);
    EXPECT_EQ(ConvertCountBetweenFormats(7, HwFormat::R8, HwFormat::R8G8B8A8), 28u);
    EXPECT_EQ(ConvertCountBetweenFormats(7, HwFormat::None, HwFormat::R8), 0u);
    EXPECT_EQ(ConvertCountBetweenFormats(7, HwFormat::R8, HwFormat{2}), 0u);
    EXPECT_EQ(GetFormatComponentBits(HwFormat::R5G6B5), 6u) << "the largest component counts";
    EXPECT_EQ(GetFormatComponentBits(HwFormat{2}), 0u);
}

}  // namespace
}  // namespace mmd::surface_format_test
