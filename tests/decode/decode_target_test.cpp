#include "decode/decode_target.h"

#include <gtest/gtest.h>

#include "decode/decode_bed.h"
#include "decode/decode_message.h"
#include "simulator/gpu/engines/message_view.h"

namespace mmd::decode_target_test {
namespace {

using enum SurfaceFormat;

/// The description of a target in the message to the engine: 32-bit fields in the order of the message.
struct Words {
    uint32_t lumaPitch = 0;
    uint32_t tileMode = 0;     ///< the engine's number for a way of tiling; 0: linear
    uint32_t tiledMark = 0;    ///< 4 if the target is tiled, on GPUs without swizzle modes
    uint32_t stackedMark = 0;  ///< 1 if the top field lies before the bottom field
    // Offsets of the planes in bytes. `other` is the bottom field, if it is stored separately.
    uint32_t lumaOffset = 0, otherLumaOffset = 0, chromaOffset = 0, otherChromaOffset = 0;
    uint32_t lumaTiling = 0, chromaTiling = 0;  ///< codes for the shape of tiles
    uint32_t chromaPitch = 0;
    uint32_t tileInfo = 0;  ///< the swizzle mode, on GPUs that have them
    bool operator==(const Words&) const = default;
};

/// A decode target of 1920 x 1088 pixels. `tiling` is a setting: "-1" leaves the surface as the host made it,
/// "1" tiles it, "2" stores both fields separately.
struct TargetBed : DecodeBed {
    explicit TargetBed(const char* tiling = "-1", const DecodeCaps::Traits& traits = {},
                       const sim::Chip& chip = sim::kChip130, const char* tilePitch = "0")
        : DecodeBed(
              traits, {},
              {.chip = chip, .settings = {{"HWWim_OverrideTiling", tiling}, {"WimTilePitch", tilePitch}}}) {
        EXPECT_EQ(
            CreateSurface(environment.device, target, 1920, 1088, NV12, {.heapType = HeapType::Visible}),
            Status::Ok);
    }

    Words Describe(bool isShort = false) {
        WriteTargetDescription(environment, *target, isShort, message);
        Words words;
        constexpr size_t kTargetDescription = 112;  // offset in the message
        std::memcpy(&words, &message.Bytes()[kTargetDescription], sizeof words);
        return words;
    }
    const HwSurface& Plane(size_t index, PlaneRole view = PlaneRole::Frame) const {
        return *target->GetPlane(view)->GetPlaneResource(index);
    }

    OwnedSurface target;
    DecodeMessage message{DecodeMessage::Form::Block, EngineCodec::H264, {}};
};

TEST(DecodeTarget, DescribesPitchOffsetAndTilingOfEachPlaneToTheGpu) {
    TargetBed bed;
    const uint32_t chromaOffset = static_cast<uint32_t>(bed.Plane(1).offset);
    EXPECT_GE(chromaOffset, 1920u * 1088);
    // A linear target. Its pitch of 2048 is the width of 1920, rounded up; a chroma element has two bytes.
    const Words plain{.lumaPitch = 2048, .chromaOffset = chromaOffset, .chromaPitch = 1024};
    EXPECT_EQ(bed.Describe(), plain);

    // The host may have tiled the surface. The numbers 13 and 9 are the host's for ways of tiling.
    Words tiled = plain;
    tiled.tileMode = 3;
    tiled.tiledMark = 4;
    const_cast<HwSurface&>(bed.Plane(0)).hostTileMode = 13;
    EXPECT_EQ(bed.Describe(), tiled);

    // Newer GPUs get the host's number itself, and no flag.
    TargetBed newer("-1", {.features = {DecodeFeature::SwizzleModes}}, sim::kChip143);
    const_cast<HwSurface&>(newer.Plane(0)).hostSwizzleMode = 9;
    tiled.tiledMark = 0;
    tiled.tileInfo = 9;
    EXPECT_EQ(newer.Describe(), tiled);
}

TEST(DecodeTarget, IsTiledWhenASettingRequestsIt) {
    TargetBed bed("1");
    ASSERT_EQ(bed.target->Lock(0), Status::Ok);
    EXPECT_EQ(bed.Describe().tileMode, 0u) << "it can't change while the CPU has locked it";
    bed.target->Unlock();

    Words tiled = bed.Describe();
    EXPECT_EQ(bed.target->GetFormat(), NV12Tiled);
    EXPECT_EQ(tiled.tileMode, 3u) << "the engine's number for its own tiling";
    EXPECT_EQ(tiled.tiledMark, 4u);
    EXPECT_EQ(tiled.lumaPitch, bed.Plane(0).pitch * bed.Plane(0).bytesPerElement / 4) << "in dwords";
    EXPECT_EQ(tiled.chromaPitch, tiled.lumaPitch);
    EXPECT_EQ(tiled.chromaOffset, bed.Plane(1).offset);
    // Some engines expect the short form, which leaves out the pitch of chroma.
    tiled.chromaPitch = 0;
    constexpr bool kShort = true;
    EXPECT_EQ(bed.Describe(kShort), tiled) << "the short form has no pitch of chroma";

    // The host's description of a plane's tiles, and the same values in the order of the decode engine, which
    // gets only three bits of the tiles' split size.
    // Each pair has a part of the host's value, and what the engine gets for it.
    const std::pair<uint32_t, uint32_t> kTilingWords[] = {
        {0x7, 0xE00},                   // number of banks
        {0x8, 0x1},                     // width of a bank
        {1 << 15 | 1 << 25, 0x100000},  // highest bit of the split size, and type of the tiles
        {0xF00F0000, 0},                // bits that describe something else
        {0x1F00000, 0x1F000}};          // configuration of the memory pipes
    for (const auto& [word, packed] : kTilingWords) {
        const_cast<HwSurface&>(bed.Plane(1)).layoutWordA = word;
        EXPECT_EQ(bed.Describe().chromaTiling, packed);
    }

    // With one tiling for all planes, a setting can choose the pitch.
    TargetBed wide("1", {.tiling = kSharedTiling}, sim::kChip130, "2048");
    tiled = wide.Describe();
    EXPECT_EQ(tiled.lumaPitch, 2048u);
    EXPECT_EQ(tiled.chromaPitch, wide.Plane(1).pitch);
}

TEST(DecodeTarget, StoresBothFieldsSeparatelyWhenASettingRequestsIt) {
    TargetBed bed("2");
    const Words words = bed.Describe();
    EXPECT_EQ(bed.target->GetFormat(), NV12Stacked);
    EXPECT_EQ(words.stackedMark, 1u);
    EXPECT_EQ(words.otherLumaOffset, bed.Plane(0, PlaneRole::BottomField).offset);
    EXPECT_EQ(words.chromaOffset, bed.Plane(1, PlaneRole::TopField).offset);
    EXPECT_EQ(words.otherChromaOffset, bed.Plane(1, PlaneRole::BottomField).offset);
    // The order in memory is luma of both fields, then chroma of both fields.
    EXPECT_GT(words.otherChromaOffset, words.chromaOffset);
    EXPECT_GT(words.chromaOffset, words.otherLumaOffset);
}

TEST(DecodeTarget, RefusesScaledOutputIfItsFieldsAreStoredSeparately) {
    using sim::MessageView;
    // A linear target is described like one that isn't scaled.
    TargetBed plain;
    EXPECT_EQ(WriteScaledTargetDescription(plain.environment, *plain.target, plain.message), Status::Ok);
    sim::PlaneFields planes = MessageView::Open(plain.message.Bytes())->ScaledTarget();
    EXPECT_EQ(planes.lumaPitch, 2048u);
    EXPECT_EQ(planes.chromaPitch, 1024u);
    EXPECT_EQ(planes.chromaOffset, plain.Plane(1).offset);

    // The scaler's targets never have their fields in separate halves.
    TargetBed stacked("2");
    EXPECT_EQ(WriteScaledTargetDescription(stacked.environment, *stacked.target, stacked.message),
              Status::Ok);
    EXPECT_EQ(stacked.target->GetFormat(), NV12);
    // For a picture that isn't scaled, the setting gives the surface separate fields. From then on, the
    // scaler can't write to it.
    WriteTargetDescription(stacked.environment, *stacked.target, /*omitsOneValue=*/false, stacked.message);
    EXPECT_EQ(WriteScaledTargetDescription(stacked.environment, *stacked.target, stacked.message),
              Status::Failed)
        << "the surface has separate fields from an earlier picture";

    // When the engine scales into its own tiling, it expects no pitches.
    TargetBed tiled("1");
    EXPECT_EQ(WriteScaledTargetDescription(tiled.environment, *tiled.target, tiled.message), Status::Ok);
    EXPECT_EQ(tiled.target->GetFormat(), NV12Tiled);
    planes = MessageView::Open(tiled.message.Bytes())->ScaledTarget();
    EXPECT_EQ(planes.lumaPitch, 0u);
    EXPECT_EQ(planes.chromaOffset, tiled.Plane(1).offset);
}

}  // namespace
}  // namespace mmd::decode_target_test
