/*
 * Checks the properties of the H.264 interface from an application's side: which values they
 * report and accept, how they limit each other, and whether they change what the engine gets.
 * `Ask` fetches the allowed values of a property, which the tests compare with the results of
 * `Set`. `PacketsWith` runs a whole short session with one property changed, and its packets are
 * compared with those of an unchanged session. Sessions on the same `Bed` share one journal of
 * submissions, so each must remember where its own begin.
 */
#include "encode/h264second/h264_properties.h"

#include <algorithm>
#include <array>
#include <gtest/gtest.h>
#include <set>
#include <vector>

#include "encode/framework/kel_encode_config.h"
#include "simulator/host/testbed.h"
#include "simulator/player/property_encoder.h"
#include "support/packet_list.h"

namespace mmd::h264_properties_test {
namespace {

using sim::PropertyEncoder;
using sim::Testbed;
using Status = PropertyEncoder::Status;

constexpr auto kInterface = PropertyEncoder::Interface::KelH264;
constexpr uint32_t kIds = 133;

/// The bounds or the choices of a property, as an application learns them.
struct Allowed {
    bool isRange = false;
    std::vector<uint64_t> values;  ///< maximum and minimum, or all choices
};

// Tries the command for a range first, and the one for choices if that is refused. A property that
// has neither gives an empty list, which callers take as a sign to skip it.
Allowed Ask(PropertyEncoder& encoder, uint32_t id, bool fixed) {
    // Both commands take this layout. For a range, the pointers receive the two limits; for
    // choices, they are the address of the count and that of the list.
    struct {
        uint32_t id, fixed;
        void* first;
        void* second;
    } arguments{id, fixed, nullptr, nullptr};
    std::array<PropertyEncoder::Value, 16> values{};
    arguments.first = &values[0];
    arguments.second = &values[1];
    constexpr uint32_t kGetRange = 6, kGetChoices = 7;
    if (encoder.Command(kGetRange, arguments) == 0) return {true, {values[0].value, values[1].value}};
    uint32_t length = 0;
    arguments.first = &length;
    // Without a list, the command only tells the number of choices. The second call must report
    // the same number.
    arguments.second = nullptr;
    Allowed allowed;
    if (encoder.Command(kGetChoices, arguments) != 0) return allowed;
    // On the way in, the count is the room in the list, 16 values; on the way out, it is the
    // number of choices written.
    uint32_t count = values.size();
    arguments.first = &count;
    arguments.second = &values[0];
    EXPECT_EQ(encoder.Command(kGetChoices, arguments), 0u);
    EXPECT_EQ(count, length) << "told without a list";
    for (uint32_t i = 0; i < count; ++i) allowed.values.push_back(values[i].value);
    return allowed;
}

struct Bed {
    explicit Bed(const sim::Chip& chip = sim::kChip146) : bed({.chip = chip}), dx9(bed.OpenDx9()) {}

    // Must stay declared before `dx9`, as members are initialized in this order and the device is
    // opened from the testbed.
    Testbed bed;
    sim::Dx9Device& dx9;
};

TEST(H264Properties, TakeWhatTheyAllowAndNothingElse) {
    Bed bed;
    PropertyEncoder encoder(bed.dx9, kInterface);
    ASSERT_TRUE(encoder);
    int properties = 0;
    for (uint32_t id = 0; id < kIds; ++id) {
        SCOPED_TRACE(id);
        PropertyEncoder::Value initial;
        if (encoder.Get(id, initial) != 0) continue;
        const Allowed allowed = Ask(encoder, id, false);
        if (allowed.values.empty()) continue;  // the last output's
        ++properties;
        std::vector<uint64_t> wrong;
        if (allowed.isRange) {
            const auto& [most, least] = std::array{allowed.values[0], allowed.values[1]};
            // The neighbours of both limits are tried: a range of 112 to 1920 gives 1921 and 111.
            // Where a limit is already the end of the 32-bit range, the neighbour would wrap
            // around to the other end, which may be allowed, so it is left out.
            if (most != UINT32_MAX) wrong.push_back(static_cast<uint32_t>(most + 1));
            if (least != 0) wrong.push_back(static_cast<uint32_t>(least - 1));
        } else {
            wrong.push_back(255);
        }
        // This property can be read but not set, so every attempt gets `kNotAllowed`, whatever is
        // wrong with the value.
        const bool isFixed = id == H264Property::kFeedbackRingSize108;
        for (const uint64_t value : wrong) {
            EXPECT_EQ(encoder.Set(id, value), isFixed ? Status::kNotAllowed : Status::kInvalid) << value;
        }
        PropertyEncoder::Value present, otherType = initial;
        // The value is the present one, so that only the type can be the reason for the refusal.
        otherType.type = PropertyEncoder::kHandle + 1;
        EXPECT_EQ(encoder.Set(id, otherType), isFixed ? Status::kNotAllowed : Status::kInvalid);
        EXPECT_EQ(encoder.Get(id, present), 0u);
        // None of the refused attempts may have changed the value.
        EXPECT_EQ(present.value, initial.value);
        if (!isFixed) {
            EXPECT_EQ(encoder.Set(id, initial), 0u);
        }
    }
    EXPECT_EQ(properties, 110 - 6);  // handles can't be read
}

// The steps build on each other: each accepted value changes what the next ones may be.
TEST(H264Properties, LimitEachOther) {
    using enum H264Property::Id;
    Bed bed;
    PropertyEncoder encoder(bed.dx9, kInterface);
    EXPECT_EQ(Ask(encoder, kLevelIdc, false).values, (std::vector<uint64_t>{40, 41, 42, 50, 51, 52}));
    EXPECT_EQ(Ask(encoder, kWidth, false).values, (std::vector<uint64_t>{1920, 112}));
    EXPECT_EQ(encoder.Set(kWidth, 2048), Status::kInvalid);
    EXPECT_EQ(encoder.Set(kLevelIdc, 31), Status::kInvalid);
    EXPECT_EQ(Ask(encoder, kNumRefFrames, false).values, (std::vector<uint64_t>{4, 1}));
    // Three layers are refused with the first number of references, and accepted once that is set
    // to 3.
    EXPECT_EQ(encoder.Set(kTemporalLayerCount, 3), Status::kInvalid) << "too few references";
    EXPECT_EQ(encoder.Set(kNumRefFrames, 3), 0u);
    EXPECT_EQ(encoder.Set(kTemporalLayerCount, 3), 0u);
    EXPECT_EQ(encoder.Set(kLongTermRefCount, 1), 0u);
    // The minimum has risen from 1 to 3 through the three layers and the long-term reference.
    EXPECT_EQ(Ask(encoder, kNumRefFrames, false).values, (std::vector<uint64_t>{4, 3}));
    // The level has to be raised before the width: 2048 was refused above, while 4096 is accepted
    // now.
    EXPECT_EQ(encoder.Set(kLevelIdc, 51), 0u);
    EXPECT_EQ(encoder.Set(kWidth, 4096), 0u);
}

TEST(H264Properties, BelongToTheSelectedLayer) {
    using enum H264Property::Id;
    Bed bed;
    PropertyEncoder encoder(bed.dx9, kInterface);
    ASSERT_EQ(encoder.Set(kLayerSelect, 2), 0u);
    EXPECT_EQ(encoder.Set(kTargetBitrate, 5'000'000), 0u);
    PropertyEncoder::Value value;
    // The width can't be read while layer 2 is selected, so layer 0 is selected again before the
    // last check.
    EXPECT_EQ(encoder.Get(kWidth, value), Status::kUnknown);
    ASSERT_EQ(encoder.Set(kLayerSelect, 0), 0u);
    EXPECT_EQ(encoder.Get(kTargetBitrate, value), 0u);
    // Layer 0 still has its own bit rate; the 5,000,000 went to layer 2 only.
    EXPECT_EQ(value.value, 10'000'000u);
}

TEST(H264Properties, TellAboutTheLastOutput) {
    constexpr uint32_t kPictureNumber = 96, kPictureKind = 104, kIntra = 1;
    Bed bed;
    PropertyEncoder encoder(bed.dx9, kInterface);
    PropertyEncoder::Value value;
    EXPECT_EQ(encoder.Get(kPictureNumber, value), Status::kNothingYet);
    EXPECT_EQ(encoder.Get(kPictureKind, value), 0u);
    EXPECT_EQ(encoder.Set(kPictureNumber, PropertyEncoder::Value{.type = 2}), Status::kNotAllowed);
    ASSERT_EQ(encoder.SetState(PropertyEncoder::kRunning), 0u);
    encoder.SetSurface(H264Property::kInputSurface, bed.dx9.CreateSurface({.width = 1920, .height = 1088}));
    // The request and the reported kind count differently: 2 asks for an intra picture, which is
    // then reported as 1.
    ASSERT_EQ(encoder.Set(H264Property::kPictureTypeRequest, 2), 0u);
    uint32_t last = 0;
    for (int i = 0; i < 2; ++i) {
        ASSERT_EQ(encoder.Encode(&last), 0u);
        // Fetches outputs until none is left, so that the properties read below describe the
        // picture encoded last.
        while (encoder.Poll()) {
        }
    }
    EXPECT_EQ(encoder.Get(kPictureNumber, value), 0u);
    EXPECT_EQ(value.value, last);
    EXPECT_EQ(encoder.Get(kPictureKind, value), 0u);
    EXPECT_EQ(value.value, kIntra);
    ASSERT_EQ(encoder.SetState(PropertyEncoder::kIdle), 0u);
    // Stopping the session discards the number of the last output.
    EXPECT_EQ(encoder.Get(kPictureNumber, value), Status::kNothingYet);
}

/// The packets of a session with one picture. `id` has another value than usually, unless there is no such
/// property.
PacketList PacketsWith(Bed& bed, uint32_t id) {
    using enum H264Property::Id;
    // The journal also holds the work of earlier sessions on this bed, so only what follows this
    // index is returned.
    const size_t first = bed.bed.journal.submissions.size();
    PropertyEncoder encoder(bed.dx9, kInterface);
    encoder.Set(kWidth, 320);
    encoder.Set(kHeight, 240);
    encoder.Set(kNumRefFrames, 4);
    encoder.Set(kDropReferences, 0);
    PropertyEncoder::Value value;
    if (encoder.Get(id, value) == 0) {
        const Allowed allowed = Ask(encoder, id, false);
        std::vector<uint64_t> others = allowed.values;
        // The maximum comes first, so `values[1]` is the minimum. Of the minimum and the value
        // above it, at most one can be the present value, which leaves another to try.
        if (allowed.isRange) others = {allowed.values[1], allowed.values[1] + 1};
        for (const uint64_t other : others) {
            if (other != value.value && encoder.Set(id, other) == 0) break;
        }
    }
    const sim::SurfaceHandle surface = bed.dx9.CreateSurface({.width = 4096, .height = 512});
    EXPECT_EQ(encoder.SetState(PropertyEncoder::kRunning), 0u) << id;
    encoder.SetSurface(kInputSurface, surface);
    for (int i = 0; i < 3; ++i) EXPECT_EQ(encoder.Encode(), 0u) << id;
    encoder.SetState(PropertyEncoder::kIdle);
    bed.dx9.DestroySurface(surface);
    return PacketsOf(bed.bed.journal.submissions, first);
}

/// What an application sets reaches the engine, apart from some properties that nobody reads.
TEST(H264Properties, ChangeThePackets) {
    using enum H264Property::Id;
    Bed bed;
    // No property has the id `kIds`, so nothing is changed and these packets serve as the
    // reference.
    const PacketList usual = PacketsWith(bed, kIds);
    const std::set<uint32_t> unread{kSliceMode, kOption39, kChromaQpOffset, kSecondChromaQpOffset,
                                    kFeedbackRingSize108};
    // These matter only together with others, or to later pictures.
    const std::set<uint32_t> dependent{kPocType,
                                       kIdrPeriodMode,
                                       kIdrFrameNumberPeriod,
                                       kSequenceOption17,
                                       kHeaderRepeatMode,
                                       kLayerSelect,
                                       kLongTermRefIndex,
                                       kLongTermRefMask,
                                       kIntraRefreshPeriod,
                                       kMarkLongTermRef,
                                       kRateControlOption122,
                                       kInputFrameNumber,
                                       kPictureFlag90,
                                       kPictureFlag95,
                                       kLongTermRefMode,
                                       kLayerSetupOption125,
                                       kLayerSetupFlag126,
                                       kSequenceOption13,
                                       kIdrPicturePeriod,
                                       kFieldCoding};
    for (uint32_t id = 0; id < kIds; ++id) {
        if (id == kUsageMode || dependent.contains(id)) continue;
        PropertyEncoder::Value value;
        if (PropertyEncoder(bed.dx9, kInterface).Get(id, value) != 0 || value.type == 0xFF) continue;
        // Among these ids are the number and the kind of the last output, 96 and 104, which
        // describe results instead of settings.
        if (id >= 96 && id <= 104) continue;
        // This works in both directions: a property in `unread` must leave the packets equal, so
        // the test also fails when one of those begins to have an effect.
        EXPECT_EQ(PacketsWith(bed, id) != usual, !unread.contains(id)) << id;
    }
}

}  // namespace
}  // namespace mmd::h264_properties_test
