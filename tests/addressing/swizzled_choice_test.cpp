#include <functional>
#include <gtest/gtest.h>

#include "addressing/swizzled_fixture.h"

namespace mmd::swizzled_choice_test {
namespace {

// These GPUs cut surfaces into blocks, and a swizzle mode says how the elements of a block are scattered:
// each bit of an element's offset is the XOR of some bits of its coordinates. Blocks may also be spread over
// the parallel parts of GPU memory, its pipes (channels) and their banks. A GPU's `config` has the number of
// each, as base-2 logarithms.
//
// The name of a mode has the size of its blocks and the order of elements in them: `kMode64kSX` has 64 KiB in
// standard order (S). Z is for depth, D for displays, and R for render targets or rotated displays. Modes
// with X are spread over pipes and banks, and those with T are, too, but only within each block.

using Status = AddressingStatus;

/// A surface, and the mode that the library chooses for it: with the largest blocks that don't waste much
/// space, and spread over pipes and banks (X) unless something forbids that.
struct ChoiceCase {
    const char* surface;
    std::function<void(SwizzleModeRequest&)> change;
    uint32_t mode;  ///< the expected choice; 0 if there is none
    Status status = Status::Success;
};

/// Expects the modes of `cases`, each of which changes something of a plane with 1,000 x 1,000 elements of 32
/// bits. Format 50 has compressed blocks, and 47 three components. Forbidden blocks are a sum of 1 for 256
/// bytes, 2 for 4 KiB and 4 for 64 KiB.
void ExpectChoices(const SwizzledGpu& gpu, std::initializer_list<ChoiceCase> cases) {
    const auto library = CreateSwizzled(gpu);
    for (const ChoiceCase& entry : cases) {
        SwizzleModeRequest request{.bitsPerElement = 32, .width = 1000, .height = 1000};
        entry.change(request);
        SwizzleModeChoice choice;
        EXPECT_EQ(library->ChooseSwizzleMode(request, choice), entry.status) << entry.surface;
        if (entry.status != Status::Success) continue;
        EXPECT_EQ(choice.swizzleMode, entry.mode) << entry.surface;
    }
}

TEST(SwizzleModeChoiceOnGpuFamily143, DependsOnUseSizeAndFormatOfTheSurface) {
    const auto volume = [](auto& r) {
        r.kind = ResourceKind::Volume;
        r.width = r.height = 200;
        r.slices = 100;
    };
    ExpectChoices(
        {.family = 143},
        {
            {"texture", [](auto&) {}, kMode64kDX},
            {"colour target", [](auto& r) { r.flags.colorTarget = true; }, kMode64kRX},
            {"colour target that stays on its pipe", [](auto& r) { r.flags.colorTarget = r.noXor = true; },
             kMode64kD},
            {"four samples", [](auto& r) { r.samples = 4; }, kMode64kRX},
            {"depth with four samples", [](auto& r) { r.samples = 4, r.flags.depth = true; }, kMode64kZX},
            {"partly resident", [](auto& r) { r.flags.partiallyResident = true; }, kMode64kDT},
            {"partly resident in standard order",
             [](auto& r) { r.flags.partiallyResident = true, r.allowedTypes = kTypeS; }, kMode64kST},
            {"partly resident depth", [](auto& r) { r.flags.partiallyResident = r.flags.depth = true; }, 0,
             Status::NotSupported},
            {"standard order without XOR", [](auto& r) { r.noXor = true, r.allowedTypes = kTypeS; },
             kMode64kS},
            {"type that it can't have", [](auto& r) { r.allowedTypes = kTypeZ; }, kMode64kDX},
            {"one-dimensional", [](auto& r) { r.kind = ResourceKind::Line, r.forbiddenBlocks = 7; },
             kModeLinear},
            {"icon", [](auto& r) { r.width = 8, r.height = 8; }, kMode256D},
            {"small", [](auto& r) { r.width = r.height = 41; }, kMode4kDX},
            {"small with tight padding", [](auto& r) { r.width = r.height = 41, r.tightPadding = true; },
             kMode256D},
            {"small blocks wanted", [](auto& r) { r.sizeLimit = 4096; }, kMode4kDX},
            {"no block left", [](auto& r) { r.forbiddenBlocks = 7; }, kModeLinear},
            {"depth without a block", [](auto& r) { r.forbiddenBlocks = 4, r.flags.depth = true; }, 0,
             Status::NotSupported},
            {"compressed format", [](auto& r) { r.format = 50, r.allowedTypes = kTypeS; }, kMode64kDX},
            {"volume", volume, kMode64kSX},
            {"volume as colour target", [&](auto& r) { volume(r), r.flags.colorTarget = true; }, kMode64kZX},
            {"compressed volume", [&](auto& r) { volume(r), r.format = 50; }, kMode64kDX},
            {"compressed volume in small blocks",
             [&](auto& r) { volume(r), r.format = 50, r.sizeLimit = 4096; }, kMode4kSX},
            {"fragment mask", [](auto& r) { r.samples = 8, r.fragments = 4, r.flags.fragmentMask = true; },
             kMode64kZX},
            {"256-bit elements", [](auto& r) { r.bitsPerElement = 256; }, 0, Status::InvalidParameter},
            {"three components wider than any surface",
             [](auto& r) { r.format = 47, r.width = 0x60000000, r.height = 1; }, 0, Status::NotSupported},
        });
}

TEST(SwizzleModeChoiceOnGpuFamily141, DependsOnUseSizeAndFormatOfTheSurface) {
    const auto volume = [](auto& r) {
        r.kind = ResourceKind::Volume;
        r.width = r.height = 200;
        r.slices = 100;
    };
    ExpectChoices(
        {.family = 141},
        {
            {"texture", [](auto&) {}, kMode64kSX},
            {"texture of wide elements", [](auto& r) { r.bitsPerElement = 128; }, kMode64kDX},
            {"without XOR", [](auto& r) { r.noXor = true; }, kMode64kS},
            {"partly resident", [](auto& r) { r.flags.partiallyResident = true; }, kMode64kST},
            {"stereo", [](auto& r) { r.flags.stereo = true; }, kMode64kST},
            {"depth", [](auto& r) { r.flags.depth = true; }, kMode64kZX},
            {"deep pixels that mustn't be spread",
             [](auto& r) { r.flags.depth = r.strictBlocks = true, r.samples = 2; }, kMode64kZ},
            {"icon", [](auto& r) { r.width = 8, r.height = 8; }, kMode256S},
            {"wasteful 64 KiB blocks", [](auto& r) { r.width = r.height = 60; }, kMode4kSX},
            {"smallest size", [](auto& r) { r.width = r.height = 160, r.smallestSize = true; }, kMode4kSX},
            {"two thirds more padding", [](auto& r) { r.width = r.height = 192, r.tightPadding = true; },
             kMode4kSX},
            {"type that it can't have", [](auto& r) { r.allowedTypes = kTypeZ; }, 0,
             Status::InvalidParameter},
            {"one-dimensional", [](auto& r) { r.kind = ResourceKind::Line; }, kModeLinear},
            {"tiny elements", [](auto& r) { r.bitsPerElement = 4; }, 0, Status::InvalidParameter},
            {"compressed format", [](auto& r) { r.format = 50; }, kMode64kDX},
            {"compressed format in no block", [](auto& r) { r.format = 50, r.forbiddenBlocks = 6; },
             kModeLinear},
            {"volume", volume, kMode64kZX},
            {"volume of wide elements in standard order",
             [&](auto& r) { volume(r), r.bitsPerElement = 128, r.allowedTypes = kTypeS; }, 0,
             Status::InvalidParameter},
            {"display of a late revision", [](auto& r) { r.flags.display = true; }, 0, Status::NotSupported},
        });
    const auto display = [](auto& r) { r.flags.display = true; };
    const auto rotated = [](auto& r) { r.flags.rotatedDisplay = true; };
    ExpectChoices({.family = 141, .revision = 1},
                  {{"display", display, kMode64kDX}, {"rotated display", rotated, kMode64kRX}});
    ExpectChoices(
        {.family = 142, .revision = 1},
        {{"display", display, kMode64kSX},
         {"display of 64 bits", [](auto& r) { r.flags.display = true, r.bitsPerElement = 64; }, kMode64kDX}});
}

}  // namespace
}  // namespace mmd::swizzled_choice_test
