#include <array>
#include <gtest/gtest.h>
#include <vector>

#include "encode/newer/settings/analysis_properties.h"
#include "simulator/host/testbed.h"
#include "simulator/player/property_encoder.h"
#include "support/failing_heap.h"
#include "support/packet_list.h"

// GPUs of the families 142, 143 and 146 have the first, second and third generation of the newer encode
// engines.

namespace mmd::analysis_test {
namespace {

using sim::PropertyEncoder;
using sim::Testbed;
using enum AnalysisProperty::Id;

enum Command : uint32_t { kRestoreDefaults = 9, kDescribeOutput = 10, kRun = 11 };
/// Packets for the engine, by the settings that they carry.
enum PacketType : uint32_t {
    kQuantizerPacket = 8,
    kDefaultsPacket = 0x1000009,
    kRunPacket = 0x100000A,
    kModePacket = 0x10000002,
    kH264Packet = 0x10200001,
    kHevcPacket = 0x10100001,
};

/// An application that analyses pictures without encoding them.
struct Bed {
    explicit Bed(const sim::Chip& chip = sim::kChip146, const char* further = "")
        : bed({.chip = chip, .settings = {{"KelEnableAsw", "1"}, {further, "1"}}}),
          dx9(bed.OpenDx9()),
          analysis(dx9, PropertyEncoder::Interface::Analysis) {
        for (const uint32_t property : {kInputPicture, kSecondPicture, kOutputBuffer}) {
            analysis.SetSurface(property, dx9.CreateSurface({.width = 1920, .height = 1088}));
        }
    }
    /// The packets that the engine gets during the call.
    template <typename Call>
    PacketList Packets(Call call) {
        const size_t first = bed.journal.submissions.size();
        EXPECT_EQ(call(), 0u);
        return PacketsOf(bed.journal.submissions, first);
    }

    Testbed bed;
    sim::Dx9Device& dx9;
    PropertyEncoder analysis;
};

/// The engine compares two pictures without encoding them, by settings that it remembers.
TEST(PictureAnalysis, SendsOnlyChangedSettingsToTheEngine) {
    for (const sim::Chip& chip : {sim::kChip143, sim::kChip146}) {
        SCOPED_TRACE(testing::Message() << "GPU family " << chip.family);
        Bed bed(chip);
        ASSERT_TRUE(bed.analysis);
        // The first start sends defaults and the quantiser, and a run only what has changed since.
        const auto start = [&] { return bed.analysis.SetState(PropertyEncoder::kRunning); };
        const auto run = [&] { return bed.analysis.Command(kRun); };

        PacketList packets = bed.Packets(start);
        EXPECT_TRUE(packets.contains(kDefaultsPacket));
        EXPECT_FALSE(packets.contains(kModePacket));
        EXPECT_EQ(packets[kQuantizerPacket][0][0], 26u) << "the default";
        EXPECT_FALSE(packets.contains(kRunPacket));

        packets = bed.Packets(run);
        EXPECT_TRUE(packets.contains(kRunPacket));
        EXPECT_FALSE(packets.contains(kQuantizerPacket));
        EXPECT_EQ(bed.analysis.Set(kQp, 30), 0u);
        packets = bed.Packets(run);
        EXPECT_EQ(packets[kQuantizerPacket][0][0], 30u);

        // The tuning of H.264 replaces the engine's defaults from the next start on.
        EXPECT_EQ(bed.analysis.Set(kWidth, 1280), PropertyEncoder::kNotAllowed) << "while the session runs";
        EXPECT_EQ(bed.analysis.SetState(PropertyEncoder::kIdle), 0u);
        EXPECT_EQ(bed.analysis.Set(kH264Tuning39, 9), 0u);
        packets = bed.Packets(start);
        EXPECT_FALSE(packets.contains(kDefaultsPacket));
        EXPECT_EQ(packets[kModePacket][0][0], 5u) << "the default mode of H.264";
        EXPECT_EQ(packets[kH264Packet][0][0], 9u);
        EXPECT_EQ(bed.analysis.SetState(PropertyEncoder::kIdle), 0u);
        EXPECT_TRUE(bed.Packets(start).contains(kH264Packet)) << "the tuning is still set";
        EXPECT_EQ(bed.analysis.SetState(PropertyEncoder::kIdle), 0u);

        // HEVC has a tuning of its own, until the application restores the defaults.
        EXPECT_EQ(bed.analysis.Set(kStandard, AnalysisProperty::kHevc), 0u);
        EXPECT_EQ(bed.analysis.Set(kMode, 5), PropertyEncoder::kInvalid) << "only for H.264";
        EXPECT_EQ(bed.analysis.Set(kHevcTuning19, 7), 0u);
        packets = bed.Packets(start);
        EXPECT_EQ(packets[kHevcPacket][0][0], 7u);
        EXPECT_EQ(bed.analysis.SetState(PropertyEncoder::kIdle), 0u);
        EXPECT_EQ(bed.analysis.Set(kHevcTuning19, 4), 0u);
        EXPECT_EQ(bed.analysis.Command(kRestoreDefaults), 0u);
        EXPECT_TRUE(bed.Packets(start).contains(kDefaultsPacket));
    }
}

/// A picture of 1920 x 1088 pixels has 8160 macroblocks, for each of which the outputs have one, four or
/// eight bytes, as standard and granularity demand. The last kind of output always has a single byte.
TEST(PictureAnalysis, ReportsOffsetsAndSizesOfItsOutputs) {
    /// A part of the output buffer.
    struct Part {
        uint32_t kind, offset, bytes;
        std::array<uint32_t, 29> rest;

        bool operator==(const Part&) const = default;
    };
    struct Case {
        uint32_t standard, granularity;
        uint32_t parts;  ///< a bit for each kind; 0: a single part with everything
        std::vector<Part> expected;
    };
    // Of each expected part: its kind, offset and size. With everything in a single part, that has eight
    // bytes for each macroblock. Separate parts have four bytes each, or one with granularity 2.
    constexpr uint32_t kEight = 65280, kFour = 32640, kOne = 8160;  // so many bytes for all macroblocks
    const Case cases[] = {
        {AnalysisProperty::kH264, 1, 0, {{0, 0, kEight, {}}}},
        {AnalysisProperty::kH264, 1, 7, {{1, 0, kFour, {}}, {2, kFour, kFour, {}}, {4, kEight, 1, {}}}},
        {AnalysisProperty::kHevc, 2, 5, {{1, 0, kOne, {}}, {4, kOne, 1, {}}}},
    };
    for (const Case& c : cases) {
        Bed bed;
        std::array<Part, 3> parts{};
        uint32_t count = 0;
        const std::array<void*, 2> arguments{&parts, &count};
        EXPECT_EQ(bed.analysis.Command(kDescribeOutput, arguments), PropertyEncoder::kFailed)
            << "before the start";
        EXPECT_EQ(bed.analysis.Set(kStandard, c.standard), 0u);
        EXPECT_EQ(bed.analysis.Set(kGranularity, c.granularity), 0u);
        EXPECT_EQ(bed.analysis.Set(kOutputParts, c.parts), 0u);
        EXPECT_EQ(bed.analysis.SetState(PropertyEncoder::kRunning), 0u);
        EXPECT_EQ(bed.analysis.Command(kDescribeOutput, arguments), 0u);
        EXPECT_EQ(std::vector(parts.begin(), parts.begin() + count), c.expected);
    }
}

/// The changed quantiser was part of a submission that never reached the engine.
TEST(PictureAnalysis, SendsSettingsAgainAfterAnAllocationFails) {
    Testbed bed({.chip = sim::kChip146});
    sim::Dx11Device& dx11 = bed.OpenDx11();
    PropertyEncoder analysis(dx11, PropertyEncoder::Interface::Analysis);
    for (const uint32_t property : {kInputPicture, kSecondPicture, kOutputBuffer}) {
        analysis.SetSurface(property, dx11.CreateSurface({.width = 1920, .height = 1088}));
    }
    ASSERT_EQ(analysis.SetState(PropertyEncoder::kRunning), 0u);
    ASSERT_EQ(analysis.Set(kQp, 30), 0u);
    {
        const sim::HostScope application;
        const FailingHeap heap(1);  // the first allocation fails
        EXPECT_NE(analysis.Command(kRun), 0u);
    }
    const size_t first = bed.journal.submissions.size();
    ASSERT_EQ(analysis.Command(kRun), 0u);
    EXPECT_TRUE(PacketsOf(bed.journal.submissions, first).contains(kQuantizerPacket));
}

/// The engine would write after the end of a buffer that is too small.
TEST(PictureAnalysis, RefusesMissingPicturesAndUnsuitableOutputBuffers) {
    // Before the start, and with a command that only an idle session accepts.
    Bed bed;
    EXPECT_EQ(bed.analysis.Command(kRun), PropertyEncoder::kNotAllowed);
    EXPECT_EQ(bed.analysis.SetState(PropertyEncoder::kHeld), PropertyEncoder::kNotAllowed);
    ASSERT_EQ(bed.analysis.SetState(PropertyEncoder::kRunning), 0u);
    EXPECT_EQ(bed.analysis.Command(kRestoreDefaults), PropertyEncoder::kNotAllowed);
    bed.analysis.SetSurface(kSecondPicture, {});
    EXPECT_EQ(bed.analysis.Command(kRun), PropertyEncoder::kFailed) << "without a second picture";

    // The output buffer must be linear and large enough, but isn't needed at all. Eight bytes for each of the
    // 8160 macroblocks are 65,280 bytes. NV12 surfaces have 1.5 bytes per pixel: 24,576 and 76,800 bytes
    // here.
    Bed tight;
    ASSERT_EQ(tight.analysis.SetState(PropertyEncoder::kRunning), 0u);
    tight.analysis.SetSurface(kOutputBuffer, tight.dx9.CreateSurface({.width = 256, .height = 64}));
    EXPECT_EQ(tight.analysis.Command(kRun), PropertyEncoder::kFailed) << "the buffer is too small";
    tight.analysis.SetSurface(kOutputBuffer, tight.dx9.CreateSurface({.width = 256, .height = 200}));
    EXPECT_EQ(tight.analysis.Command(kRun), 0u) << "both planes of the surface together are large enough";
    tight.analysis.SetSurface(kOutputBuffer,
                              tight.dx9.CreateSurface({.width = 256, .height = 200, .tiling = 9}));
    EXPECT_EQ(tight.analysis.Command(kRun), PropertyEncoder::kFailed) << "the buffer is tiled";
    tight.analysis.SetSurface(kOutputBuffer, {});
    EXPECT_EQ(tight.analysis.Command(kRun), 0u) << "without an output buffer";

    Bed oldest(sim::kChip142);
    EXPECT_NE(oldest.analysis.SetState(PropertyEncoder::kRunning), 0u)
        << "the first encode engine can't analyse";
}

/// The engine reads whole blocks. With 1080 rows, the memory must have 1088.
TEST(PictureAnalysis, AcceptsPicturesWhoseMemoryIsPaddedToWholeBlocks) {
    Bed bed;
    ASSERT_EQ(bed.analysis.SetState(PropertyEncoder::kRunning), 0u);
    for (const auto& [rowStep, result] :
         {std::pair<uint32_t, uint32_t>{2, PropertyEncoder::kFailed}, {16, 0}}) {
        const sim::SurfaceDescription picture{.width = 1920, .height = 1080, .rowStep = rowStep};
        for (const uint32_t property : {kInputPicture, kSecondPicture})
            bed.analysis.SetSurface(property, bed.dx9.CreateSurface(picture));
        EXPECT_EQ(bed.analysis.Command(kRun), result) << "rows are a multiple of " << rowStep;
    }
}

TEST(PictureAnalysis, WorksAlsoWhenASettingSelectsTheFirstEncodeEngine) {
    for (const sim::Chip& chip : {sim::kChip143, sim::kChip146}) {
        Bed bed(chip, "KelEnableZam");  // selects the first encode engine, which can't analyse
        EXPECT_EQ(bed.analysis.SetState(PropertyEncoder::kRunning), 0u) << chip.family;
        EXPECT_EQ(bed.analysis.Command(kRun), 0u) << chip.family;
    }
}

}  // namespace
}  // namespace mmd::analysis_test
