#include "gpu/chip_quirks.h"

#include <gtest/gtest.h>

#include "module/adapter_hw_record.h"
#include "module/adapter_info.h"

namespace mmd::chip_quirks_test {
namespace {

/// Most chips analyse a smaller copy of UHD pictures before they encode them. These don't:
/// - variant 142b: device 0x1636 of the revisions 225 to 227, and 0x1638 of 225 and 226;
/// - variants 143b, 143c and 146: revisions 50 to 59 and 200 to 207.
/// Of the latter variants, the revisions 40 to 59 and 192 to 207 buffer coded pictures. Device 0x686C only
/// counts among the variants 141a and 141b.
TEST(EncoderTraitsOfChips, DependOnPciDeviceIdAndRevision) {
    using enum GpuVariant;
    struct Case {
        GpuVariant variant;
        uint32_t device, revision;
        bool is686C;         // whether the device counts as 0x686C
        bool preEncodesUhd;  // analyses a smaller copy of UHD pictures first
        bool buffersCodedPictures;
    };
    const Case cases[] = {
        // GPU, PCI device id and revision; the expected traits.
        {Gpu130c, 0x686C, 50, false, true, false},   {Gpu141a, 0x686C, 0, true, true, false},
        {Gpu141b, 0x686D, 0, false, true, false},    {Gpu142b, 0x1636, 227, false, false, false},
        {Gpu142b, 0x1638, 226, false, false, false}, {Gpu142b, 0x1638, 227, false, true, false},
        {Gpu143b, 0x1636, 225, false, true, false},  {Gpu143b, 0, 40, false, true, true},
        {Gpu143b, 0, 50, false, false, true},        {Gpu146, 0, 192, false, true, true},
        {Gpu146, 0, 207, false, false, true},        {Gpu143c, 0, 60, false, false, false},
    };
    for (const Case& chip : cases) {
        SCOPED_TRACE(testing::Message()
                     << "device " << std::hex << chip.device << std::dec << ", revision " << chip.revision);
        ChipQuirks quirks(chip.variant);
        quirks.Init(
            AdapterInfo({.deviceIds = 0xABCD0000 | chip.device, .pciRevision = chip.revision}, {}, {}));
        EXPECT_EQ(quirks.Has(ChipTrait::Chip686C), chip.is686C);
        EXPECT_EQ(quirks.Has(ChipTrait::PreEncodesUhd), chip.preEncodesUhd);
        EXPECT_EQ(quirks.Has(ChipTrait::BuffersCodedPictures), chip.buffersCodedPictures);
    }
}

TEST(EncoderTraitsOfChips, SelectTheFirstDisplayPipeThatCanBeEncoded) {
    constexpr uint32_t kNoEncoder = DisplayPipe::kEncoder;
    // Only pipes of type 3 with a second word of 1 count. The third one lacks an encoder, so the last one,
    // which lacks a decoder, is selected.
    const DisplayPipe pipes[] = {{.type = 2, .words = {0, 1}},
                                 {.type = 3, .words = {1, 0}},
                                 {.type = 3, .words = {0, 1}, .missing = kNoEncoder},
                                 {.type = 3, .words = {0, 1}, .missing = DisplayPipe::kDecoder}};
    ChipQuirks capturing(GpuVariant::Gpu143b);
    capturing.SelectDisplayPipe(pipes);
    EXPECT_EQ(capturing.GetSelectedDisplayPipe(), 3u);
    // If no pipe will do, the selection stays.
    capturing.SelectDisplayPipe(std::span(pipes).first(3));
    EXPECT_EQ(capturing.GetSelectedDisplayPipe(), 3u);

    // This chip can't encode the pictures of a display pipe.
    ChipQuirks older(GpuVariant::Gpu143a);
    older.SelectDisplayPipe(pipes);
    EXPECT_EQ(older.GetSelectedDisplayPipe(), 0u);
}

}  // namespace
}  // namespace mmd::chip_quirks_test
