#include "gpu/gpu_variant.h"

#include <gtest/gtest.h>

namespace mmd::gpu_variant_test {
namespace {

/// Each variant has one or two ranges of revisions. Most revisions below lie at the edge of a range, or in a
/// gap between two.
TEST(GpuVariant, IsFoundByGpuFamilyAndRevision) {
    using enum GpuVariant;
    struct Case {
        uint32_t family;
        uint32_t revision;
        std::optional<GpuVariant> variant;  // none: the library doesn't support the GPU
    };
    const Case cases[] = {
        {110, 19, Gpu110a},  {110, 70, {}},       {120, 19, {}},       {125, 64, Gpu125a},
        {125, 65, Gpu125b},  {125, 161, Gpu125a}, {130, 300, Gpu130c}, {135, 0, {}},
        {135, 65, {}},       {135, 97, Gpu135c},  {141, 50, {}},       {142, 131, {}},
        {142, 145, Gpu142b}, {143, 207, Gpu143b}, {143, 208, Gpu143a}, {143, 255, {}},
        {146, 0, {}},        {146, 1, Gpu146},    {115, 1, {}},        {90, 1, {}},
    };
    for (const Case& c : cases)
        EXPECT_EQ(FindGpuVariant(c.family, c.revision), c.variant)
            << "family " << c.family << ", revision " << c.revision;
}

}  // namespace
}  // namespace mmd::gpu_variant_test
