#include <functional>
#include <gtest/gtest.h>

#include "addressing/swizzled_fixture.h"

namespace mmd::swizzled_choice_test {
namespace {

using Status = AddressingStatus;

struct ChoiceCase {
    const char* surface;
    std::function<void(SwizzleModeRequest&)> change;
    uint32_t mode;
    Status status = Status::Success;
};

/// Each case changes one property of a plane with 1,000 x 1,000 elements of 32 bits.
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

TEST(SwizzleModeChoice143, SuitsTheSurface) {
    const auto volume = [](auto& r) {
        r.kind = ResourceKind::Volume;
        r.width = r.height = 200;
        r.slices = 100;
    };
    ExpectChoices(
        {.family = 143},
        {
            {"texture", [](auto&) {}, 26},
            {"colour target", [](auto& r) { r.flags.colorTarget = true; }, 27},
            {"colour target that stays on its pipe", [](auto& r) { r.flags.colorTarget = r.noXor = true; },
             10},
            {"four samples", [](auto& r) { r.samples = 4; }, 27},
            {"depth with four samples", [](auto& r) { r.samples = 4, r.flags.depth = true; }, 24},
            {"partly resident", [](auto& r) { r.flags.partiallyResident = true; }, 18},
            {"partly resident in standard order",
             [](auto& r) { r.flags.partiallyResident = true, r.allowedTypes = kTypeS; }, 17},
            {"partly resident depth", [](auto& r) { r.flags.partiallyResident = r.flags.depth = true; }, 0,
             Status::NotSupported},
            {"standard order without XOR", [](auto& r) { r.noXor = true, r.allowedTypes = kTypeS; }, 9},
            {"type that it can't have", [](auto& r) { r.allowedTypes = kTypeZ; }, 26},
            {"one-dimensional", [](auto& r) { r.kind = ResourceKind::Line, r.forbiddenBlocks = 7; }, 0},
            {"icon", [](auto& r) { r.width = 8, r.height = 8; }, 2},
            {"small", [](auto& r) { r.width = r.height = 41; }, 22},
            {"small with tight padding", [](auto& r) { r.width = r.height = 41, r.tightPadding = true; }, 2},
            {"small blocks wanted", [](auto& r) { r.sizeLimit = 4096; }, 22},
            {"no block left", [](auto& r) { r.forbiddenBlocks = 7; }, 0},
            {"depth without a block", [](auto& r) { r.forbiddenBlocks = 4, r.flags.depth = true; }, 0,
             Status::NotSupported},
            {"compressed format", [](auto& r) { r.format = 50, r.allowedTypes = kTypeS; }, 26},
            {"volume", volume, 25},
            {"volume as colour target", [&](auto& r) { volume(r), r.flags.colorTarget = true; }, 24},
            {"compressed volume", [&](auto& r) { volume(r), r.format = 50; }, 26},
            {"compressed volume in small blocks",
             [&](auto& r) { volume(r), r.format = 50, r.sizeLimit = 4096; }, 21},
            {"fragment mask", [](auto& r) { r.samples = 8, r.fragments = 4, r.flags.fragmentMask = true; },
             24},
            {"256-bit elements", [](auto& r) { r.bitsPerElement = 256; }, 0, Status::InvalidParameter},
            {"three components wider than any surface",
             [](auto& r) { r.format = 47, r.width = 0x60000000, r.height = 1; }, 0, Status::NotSupported},
        });
}

TEST(SwizzleModeChoice141, SuitsTheSurface) {
    const auto volume = [](auto& r) {
        r.kind = ResourceKind::Volume;
        r.width = r.height = 200;
        r.slices = 100;
    };
    ExpectChoices(
        {.family = 141},
        {
            {"texture", [](auto&) {}, 25},
            {"texture of wide elements", [](auto& r) { r.bitsPerElement = 128; }, 26},
            {"without XOR", [](auto& r) { r.noXor = true; }, 9},
            {"partly resident", [](auto& r) { r.flags.partiallyResident = true; }, 17},
            {"stereo", [](auto& r) { r.flags.stereo = true; }, 17},
            {"depth", [](auto& r) { r.flags.depth = true; }, 24},
            {"deep pixels that mustn't be spread",
             [](auto& r) { r.flags.depth = r.strictBlocks = true, r.samples = 2; }, 8},
            {"icon", [](auto& r) { r.width = 8, r.height = 8; }, 1},
            {"wasteful 64 KiB blocks", [](auto& r) { r.width = r.height = 60; }, 21},
            {"smallest size", [](auto& r) { r.width = r.height = 160, r.smallestSize = true; }, 21},
            {"two thirds more padding", [](auto& r) { r.width = r.height = 192, r.tightPadding = true; }, 21},
            {"type that it can't have", [](auto& r) { r.allowedTypes = kTypeZ; }, 0,
             Status::InvalidParameter},
            {"one-dimensional", [](auto& r) { r.kind = ResourceKind::Line; }, 0},
            {"tiny elements", [](auto& r) { r.bitsPerElement = 4; }, 0, Status::InvalidParameter},
            {"compressed format", [](auto& r) { r.format = 50; }, 26},
            {"compressed format in no block", [](auto& r) { r.format = 50, r.forbiddenBlocks = 6; }, 0},
            {"volume", volume, 24},
            {"volume of wide elements in standard order",
             [&](auto& r) { volume(r), r.bitsPerElement = 128, r.allowedTypes = kTypeS; }, 0,
             Status::InvalidParameter},
            {"display of a late revision", [](auto& r) { r.flags.display = true; }, 0, Status::NotSupported},
        });
    const auto display = [](auto& r) { r.flags.display = true; };
    const auto rotated = [](auto& r) { r.flags.rotatedDisplay = true; };
    ExpectChoices({.family = 141, .revision = 1},
                  {{"display", display, 26}, {"rotated display", rotated, 27}});
    ExpectChoices(
        {.family = 142, .revision = 1},
        {{"display", display, 25},
         {"display of 64 bits", [](auto& r) { r.flags.display = true, r.bitsPerElement = 64; }, 26}});
}

}  // namespace
}  // namespace mmd::swizzled_choice_test
