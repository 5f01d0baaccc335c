#include <algorithm>
#include <array>
#include <compare>
#include <gtest/gtest.h>
#include <map>
#include <optional>
#include <set>
#include <vector>

#include "encode/analysis/analysis_properties.h"
#include "encode/h264second/h264_properties.h"
#include "encode/hevc/hevc_enc_properties.h"
#include "encode/hevc/kel_hevc_properties.h"
#include "simulator/host/testbed.h"
#include "simulator/player/property_encoder.h"
#include "support/packet_list.h"

namespace mmd::encoder_properties_test {
namespace {

using sim::PropertyEncoder;
using sim::Testbed;
using Status = PropertyEncoder::Status;
using H264 = H264Property;
using Kel = KelHevcProperty;
using Own = HevcEncProperty;
using Analysis = AnalysisProperty;

/// What an application sets before a picture, counted from 1; 0: before the session starts.
struct Step {
    uint32_t picture, id;
    uint64_t value;
};
using Steps = std::vector<Step>;

/// An interface, and what the tests need to know about its properties.
struct Subject {
    const char* name;
    PropertyEncoder::Interface interface;
    sim::Chip chip;
    size_t readable;                 ///< properties; those that hold surfaces can't be read
    std::optional<uint32_t> silent;  ///< tells the application something and can't be set
    std::vector<uint32_t> surfaces;  ///< that each picture needs
    Steps size;
    std::set<uint32_t> tied;              ///< to others, besides their own bounds
    std::optional<uint32_t> layerSelect;  ///< says whose values others are
    std::set<uint32_t> unread;            ///< which nobody asks for
    /// What has to be set for a property to matter.
    std::map<uint32_t, Steps> needs;
};

const Subject kSubjects[] = {
    {.name = "H.264",
     .interface = PropertyEncoder::Interface::KelH264,
     .chip = sim::kChip146,
     .readable = 104,
     .silent = H264::kFeedbackRingSize108,
     .surfaces = {H264::kInputSurface},
     .size = {{0, H264::kWidth, 192}, {0, H264::kHeight, 128}, {0, H264::kNumRefFrames, 16}},
     .tied = {H264::kWidth, H264::kHeight, H264::kLevelIdc, H264::kNumRefFrames, H264::kTemporalLayerCount,
              H264::kLongTermRefCount},
     .layerSelect = H264::kLayerSelect,
     .unread = {H264::kSequenceOption17, H264::kOption39, H264::kChromaQpOffset, H264::kSecondChromaQpOffset,
                H264::kPictureFlag95, H264::kLayerSetupOption125, H264::kLayerSetupFlag126},
     .needs = {{H264::kIdrFrameNumberPeriod,
                {{0, H264::kIdrPeriodMode, 1},
                 {0, H264::kIdrFrameNumberPeriod, 9},
                 {3, H264::kInputFrameNumber, 2}}},
               {H264::kInputFrameNumber,
                {{0, H264::kIdrPeriodMode, 1},
                 {0, H264::kIdrFrameNumberPeriod, 2},
                 {3, H264::kInputFrameNumber, 2}}},
               {H264::kHeaderRepeatMode, {{3, H264::kPictureTypeRequest, 1}}},
               {H264::kMarkLongTermRef, {{0, H264::kLongTermRefCount, 2}}},
               {H264::kLongTermRefIndex, {{0, H264::kLongTermRefCount, 2}, {2, H264::kMarkLongTermRef, 1}}},
               {H264::kLongTermRefMask,
                {{0, H264::kLongTermRefCount, 2},
                 {2, H264::kMarkLongTermRef, 1},
                 {4, H264::kMarkLongTermRef, 0},
                 {5, H264::kDropReferences, 1}}},
               {H264::kLongTermRefMode,
                {{0, H264::kLongTermRefCount, 2},
                 {2, H264::kMarkLongTermRef, 1},
                 {3, H264::kMarkLongTermRef, 0},
                 {4, H264::kDropReferences, 1},
                 {5, H264::kLongTermRefMask, 1}}},
               {H264::kIntraRefreshPeriod, {{0, H264::kIntraRefreshMode, 2}}},
               {H264::kRateControlOption122, {{0, H264::kRateControlOption50, 1}}},
               {H264::kPictureFlag90, {{0, H264::kFieldCoding, 1}}},
               {H264::kPictureBuffer106, {{0, H264::kPictureOption107, 1}}},
               {H264::kPictureBuffer129, {{0, H264::kPictureOption130, 1}}}}},
    {.name = "HEVC",
     .interface = PropertyEncoder::Interface::KelHevc,
     .chip = sim::kChip146,
     .readable = 117,
     .silent = Kel::kEngineInfoWord,
     .surfaces = {Kel::kInputPicture},
     .size = {{0, Kel::kPictureWidth, 256}, {0, Kel::kPictureHeight, 144}},
     .tied = {},
     .layerSelect = Kel::kLayerSelect,
     .unread = {Kel::kReserved6, Kel::kReserved19, Kel::kReserved23, Kel::kReserved24, Kel::kReserved46,
                Kel::kPictureFlag99},
     .needs =
         {{Kel::kFrameNumberPeriod,
           {{0, Kel::kIntraByFrameNumber, 1}, {0, Kel::kFrameNumberPeriod, 9}, {3, Kel::kFrameNumber, 2}}},
          {Kel::kFrameNumber,
           {{0, Kel::kIntraByFrameNumber, 1}, {0, Kel::kFrameNumberPeriod, 2}, {3, Kel::kFrameNumber, 2}}},
          {Kel::kHeaderRepeatMode, {{3, Kel::kPictureTypeRequest, 1}}},
          {Kel::kActiveTemporalLayers, {{0, Kel::kTemporalLayerCount, 2}}},
          {Kel::kMarkLongTerm, {{0, Kel::kLongTermSlotCount, 2}}},
          {Kel::kLongTermSlotIndex,
           {{0, Kel::kLongTermSlotCount, 2}, {2, Kel::kMarkLongTerm, 1}, {3, Kel::kLongTermSlotIndex, 1}}},
          {Kel::kLongTermReferenceMask,
           {{0, Kel::kLongTermSlotCount, 2},
            {2, Kel::kMarkLongTerm, 1},
            {4, Kel::kMarkLongTerm, 0},
            {5, Kel::kUseLongTermReference, 1}}},
          {Kel::kLongTermMode,
           {{0, Kel::kLongTermSlotCount, 2},
            {2, Kel::kMarkLongTerm, 1},
            {3, Kel::kMarkLongTerm, 0},
            {4, Kel::kUseLongTermReference, 1},
            {5, Kel::kLongTermReferenceMask, 1}}},
          {Kel::kRefreshPeriod, {{0, Kel::kRefreshMode, 2}}},
          {Kel::kAdaptiveQpStrength, {{0, Kel::kAdaptiveQp, 1}}},
          {Kel::kQpMapBuffer, {{0, Kel::kQpMapMode, 1}}},
          {Kel::kPictureHandle129, {{0, Kel::kPictureFlag130, 1}}}}},
    {.name = "HEVC, decode engine's own interface",
     .interface = PropertyEncoder::Interface::DecodeEngineHevc,
     .chip = sim::kChip141,
     .readable = 98,
     .silent = {},
     .surfaces = {Own::kInputPicture},
     .size = {{0, Own::kPictureWidth, 256}, {0, Own::kPictureHeight, 144}},
     .tied = {},
     .layerSelect = Own::kLayerSelect,
     .unread = {Own::kReserved6, Own::kReserved18, Own::kReserved22, Own::kReserved23, Own::kPictureFlag95},
     .needs =
         {{Own::kIntraPeriodTime,
           {{0, Own::kIntraPeriodByTime, 1}, {0, Own::kIntraPeriodTime, 9}, {3, Own::kPictureTimestamp, 2}}},
          {Own::kPictureTimestamp,
           {{0, Own::kIntraPeriodByTime, 1}, {0, Own::kIntraPeriodTime, 2}, {3, Own::kPictureTimestamp, 2}}},
          {Own::kHeaderInsertionMode, {{3, Own::kPictureTypeRequest, 1}}},
          {Own::kActiveTemporalLayers, {{0, Own::kTemporalLayerCount, 2}}},
          {Own::kMarkLongTerm, {{0, Own::kLongTermSlotCount, 2}}},
          {Own::kLongTermSlotIndex,
           {{0, Own::kLongTermSlotCount, 2}, {2, Own::kMarkLongTerm, 1}, {3, Own::kLongTermSlotIndex, 1}}},
          {Own::kLongTermKeepMask,
           {{0, Own::kLongTermSlotCount, 2},
            {2, Own::kMarkLongTerm, 1},
            {4, Own::kMarkLongTerm, 0},
            {5, Own::kApplyLongTermKeepMask, 1}}},
          {Own::kRefreshPeriod, {{0, Own::kRefreshMode, 2}}},
          {Own::kFrameRateDenominator, {{0, Own::kFrameRateDenominator, 2}}}}},
    {.name = "analysis",
     .interface = PropertyEncoder::Interface::Analysis,
     .chip = sim::kChip146,
     .readable = 52,
     .silent = {},
     .surfaces = {Analysis::kInputPicture, Analysis::kSecondPicture, Analysis::kOutputBuffer},
     .size = {{0, Analysis::kWidth, 256}, {0, Analysis::kHeight, 144}},
     .tied = {},
     .layerSelect = {},
     .unread = {35, 36},
     .needs = {{Analysis::kSessionFlag13, {{0, Analysis::kStandard, Analysis::kHevc}}},
               {Analysis::kSessionFlag14, {{0, Analysis::kStandard, Analysis::kHevc}}}}},
};
constexpr uint32_t kIds = 133;

/// The bounds or the choices of a property, as an application learns them.
struct Allowed {
    bool isRange = false;
    std::vector<uint64_t> values;  ///< minimum and maximum, or all choices
};

Allowed Ask(PropertyEncoder& encoder, uint32_t id, bool fixed) {
    constexpr uint32_t kGetRange = 6, kGetChoices = 7;
    struct {
        uint32_t id, fixed;
        void* first;
        void* second;
    } arguments{id, fixed, nullptr, nullptr};
    std::array<PropertyEncoder::Value, 16> values{};
    arguments.first = &values[0];
    arguments.second = &values[1];
    if (encoder.Command(kGetRange, arguments) == 0) {
        const auto& [least, most] =
            std::minmax(values[0].value, values[1].value, [&](uint64_t a, uint64_t b) {
                const bool isSigned = values[0].type == 1;
                return isSigned ? static_cast<int32_t>(a) < static_cast<int32_t>(b) : a < b;
            });
        return {true, {least, most}};
    }
    uint32_t count = values.size();
    arguments.first = &count;
    arguments.second = &values[0];
    Allowed allowed;
    if (encoder.Command(kGetChoices, arguments) != 0) return allowed;
    for (uint32_t i = 0; i < count; ++i) allowed.values.push_back(values[i].value);
    return allowed;
}

struct Bed {
    explicit Bed(const Subject& of)
        : subject(of),
          bed({.chip = of.chip, .settings = {{"HevcEncEnable", "1"}, {"KelEnableAsw", "1"}}}),
          dx9(bed.OpenDx9()),
          surface(dx9.CreateSurface({.width = 512, .height = 512})) {}

    const Subject& subject;
    Testbed bed;
    sim::Dx9Device& dx9;
    const sim::SurfaceHandle surface;
};

TEST(EncoderProperties, TakeWhatTheyAllowAndNothingElse) {
    for (const Subject& subject : kSubjects) {
        SCOPED_TRACE(subject.name);
        Bed bed(subject);
        PropertyEncoder encoder(bed.dx9, subject.interface);
        ASSERT_TRUE(encoder);
        for (const auto& [picture, id, value] : subject.size) EXPECT_EQ(encoder.Set(id, value), 0u);
        size_t readable = 0;
        for (uint32_t id = 0; id < kIds; ++id) {
            SCOPED_TRACE(id);
            PropertyEncoder::Value initial;
            if (encoder.Get(id, initial) != 0) continue;
            const Allowed allowed = Ask(encoder, id, false);
            if (allowed.values.empty()) continue;  // the last output's
            ++readable;
            std::vector<uint64_t> wrong;
            if (allowed.isRange) {
                const auto& [least, most] = std::array{allowed.values[0], allowed.values[1]};
                if (most != UINT32_MAX) wrong.push_back(static_cast<uint32_t>(most + 1));
                if (least != 0) wrong.push_back(static_cast<uint32_t>(least - 1));
            } else {
                wrong.push_back(255);
            }
            const Status refusal = id == subject.silent ? Status::kNotAllowed : Status::kInvalid;
            for (const uint64_t value : wrong) EXPECT_EQ(encoder.Set(id, value), refusal) << value;
            PropertyEncoder::Value present, otherType = initial;
            otherType.type = PropertyEncoder::kHandle + 1;
            EXPECT_EQ(encoder.Set(id, otherType), refusal);
            EXPECT_EQ(encoder.Get(id, present), 0u);
            EXPECT_EQ(present.value, initial.value);
            if (id == subject.silent || subject.tied.contains(id)) continue;
            for (const uint64_t value : allowed.values) EXPECT_EQ(encoder.Set(id, value), 0u) << value;
            EXPECT_EQ(encoder.Set(id, initial), 0u);
        }
        EXPECT_EQ(readable, subject.readable);
    }
}

/// What the engine gets, and what the application.
struct Outcome {
    PacketList packets;
    size_t addresses = 0;
    sim::ByteList stream;
    bool operator==(const Outcome&) const = default;
};

/// Gives the property another value than it has.
bool Change(Bed& bed, PropertyEncoder& encoder, uint32_t id) {
    PropertyEncoder::Value value;
    if (encoder.Get(id, value) == Status::kNotAllowed) return encoder.SetSurface(id, bed.surface) == 0;
    const Allowed allowed = Ask(encoder, id, false);
    std::vector<uint64_t> others = allowed.values;
    if (allowed.isRange) others = {allowed.values[0], static_cast<uint32_t>(allowed.values[0] + 1)};
    return std::ranges::any_of(
        others, [&](uint64_t other) { return other != value.value && encoder.Set(id, other) == 0; });
}

/// A short film. Empty when the session can't be. `changed` has another value than usually.
std::optional<Outcome> Record(Bed& bed, const Steps& needs, std::optional<uint32_t> changed) {
    constexpr uint32_t kPictures = 6, kAnalyse = 11;
    const Subject& subject = bed.subject;
    const size_t first = bed.bed.journal.submissions.size();
    PropertyEncoder encoder(bed.dx9, subject.interface);
    const auto set = [&](const Steps& steps, uint32_t picture) {
        for (const Step& step : steps) {
            if (step.picture != picture || (picture != 0 && step.id == changed)) continue;
            EXPECT_EQ(encoder.Set(step.id, step.value), 0u) << step.id;
        }
    };
    set(subject.size, 0);
    set(needs, 0);
    if (changed && !Change(bed, encoder, *changed)) ADD_FAILURE() << "refuses all other values";
    if (encoder.SetState(PropertyEncoder::kRunning) != 0) return {};
    Outcome outcome;
    for (uint32_t picture = 1; picture <= kPictures; ++picture) {
        set(needs, picture);
        for (const uint32_t id : subject.surfaces) encoder.SetSurface(id, bed.surface);
        if (subject.interface == PropertyEncoder::Interface::Analysis) {
            EXPECT_EQ(encoder.Command(kAnalyse), 0u);
            continue;
        }
        EXPECT_EQ(encoder.Encode(), 0u);
        while (const auto output = encoder.Poll())
            outcome.stream.insert(outcome.stream.end(), output->data.begin(), output->data.end());
    }
    encoder.SetState(PropertyEncoder::kIdle);
    outcome.packets = PacketsOf(bed.bed.journal.submissions, first);
    for (const sim::SentWork& work : std::span(bed.bed.journal.submissions).subspan(first))
        outcome.addresses += work.references.size();
    constexpr uint32_t kSessionPacket = 1;  // which may tell the sessions apart
    outcome.packets.erase(kSessionPacket);
    return outcome;
}

/// What an application sets reaches the engine or the stream, apart from some properties that nobody reads.
TEST(EncoderProperties, HaveAnEffect) {
    for (const Subject& subject : kSubjects) {
        SCOPED_TRACE(subject.name);
        Bed bed(subject);
        const std::optional<Outcome> plain = Record(bed, {}, {});
        ASSERT_TRUE(plain);
        PropertyEncoder idle(bed.dx9, subject.interface);
        for (uint32_t id = 0; id < kIds; ++id) {
            SCOPED_TRACE(id);
            PropertyEncoder::Value value;
            const uint32_t status = idle.Get(id, value);
            const Allowed allowed = Ask(idle, id, true);
            const bool holdsSurface = status == Status::kNotAllowed;
            const bool canChange = allowed.values.size() > 1 && allowed.values[0] != allowed.values[1];
            if (!holdsSurface && (status != 0 || !canChange)) continue;
            if (id == subject.layerSelect ||
                std::ranges::find(subject.surfaces, id) != subject.surfaces.end())
                continue;
            const auto needs = subject.needs.find(id);
            const bool isPlain = needs == subject.needs.end();
            const std::optional<Outcome> usual = isPlain ? plain : Record(bed, needs->second, {});
            ASSERT_TRUE(usual);
            const std::optional<Outcome> other = Record(bed, isPlain ? Steps{} : needs->second, id);
            EXPECT_EQ(other != usual, !subject.unread.contains(id));
        }
    }
}

TEST(EncoderProperties, LimitEachOther) {
    using enum H264Property::Id;
    Bed bed(kSubjects[0]);
    PropertyEncoder encoder(bed.dx9, PropertyEncoder::Interface::KelH264);
    EXPECT_EQ(Ask(encoder, kLevelIdc, false).values, (std::vector<uint64_t>{40, 41, 42, 50, 51, 52}));
    EXPECT_EQ(Ask(encoder, kWidth, false).values, (std::vector<uint64_t>{112, 1920}));
    EXPECT_EQ(encoder.Set(kWidth, 2048), Status::kInvalid);
    EXPECT_EQ(encoder.Set(kLevelIdc, 31), Status::kInvalid);
    EXPECT_EQ(Ask(encoder, kNumRefFrames, false).values, (std::vector<uint64_t>{1, 4}));
    EXPECT_EQ(encoder.Set(kTemporalLayerCount, 3), Status::kInvalid) << "too few references";
    EXPECT_EQ(encoder.Set(kNumRefFrames, 3), 0u);
    EXPECT_EQ(encoder.Set(kTemporalLayerCount, 3), 0u);
    EXPECT_EQ(encoder.Set(kLongTermRefCount, 1), 0u);
    EXPECT_EQ(Ask(encoder, kNumRefFrames, false).values, (std::vector<uint64_t>{3, 4}));
    EXPECT_EQ(encoder.Set(kLevelIdc, 51), 0u);
    EXPECT_EQ(encoder.Set(kWidth, 4096), 0u);
}

TEST(EncoderProperties, BelongToTheSelectedLayer) {
    using enum H264Property::Id;
    Bed bed(kSubjects[0]);
    PropertyEncoder encoder(bed.dx9, PropertyEncoder::Interface::KelH264);
    ASSERT_EQ(encoder.Set(kLayerSelect, 2), 0u);
    EXPECT_EQ(encoder.Set(kTargetBitrate, 5'000'000), 0u);
    PropertyEncoder::Value value;
    EXPECT_EQ(encoder.Get(kWidth, value), Status::kUnknown);
    ASSERT_EQ(encoder.Set(kLayerSelect, 0), 0u);
    EXPECT_EQ(encoder.Get(kTargetBitrate, value), 0u);
    EXPECT_EQ(value.value, 10'000'000u);
}

TEST(EncoderProperties, TellAboutTheLastOutput) {
    constexpr uint32_t kPictureNumber = 96, kPictureKind = 104, kIntra = 1;
    Bed bed(kSubjects[0]);
    PropertyEncoder encoder(bed.dx9, PropertyEncoder::Interface::KelH264);
    PropertyEncoder::Value value;
    EXPECT_EQ(encoder.Get(kPictureNumber, value), Status::kNothingYet);
    EXPECT_EQ(encoder.Get(kPictureKind, value), 0u);
    EXPECT_EQ(encoder.Set(kPictureNumber, PropertyEncoder::Value{.type = 2}), Status::kNotAllowed);
    for (const auto& [when, id, size] : kSubjects[0].size) encoder.Set(id, size);
    ASSERT_EQ(encoder.SetState(PropertyEncoder::kRunning), 0u);
    encoder.SetSurface(H264::kInputSurface, bed.surface);
    ASSERT_EQ(encoder.Set(H264::kPictureTypeRequest, 2), 0u);
    uint32_t last = 0;
    for (int i = 0; i < 2; ++i) {
        ASSERT_EQ(encoder.Encode(&last), 0u);
        while (encoder.Poll()) {
        }
    }
    EXPECT_EQ(encoder.Get(kPictureNumber, value), 0u);
    EXPECT_EQ(value.value, last);
    ASSERT_EQ(encoder.SetState(PropertyEncoder::kIdle), 0u);
    EXPECT_EQ(encoder.Get(kPictureNumber, value), Status::kNothingYet);
    EXPECT_EQ(encoder.Get(kPictureKind, value), 0u);
    EXPECT_EQ(value.value, kIntra) << "is told for ever";
}

TEST(EncoderProperties, WantAPlaceForTheirChoices) {
    constexpr uint32_t kGetChoices = 7;
    Bed bed(kSubjects[0]);
    PropertyEncoder encoder(bed.dx9, PropertyEncoder::Interface::KelH264);
    uint32_t count = 16;
    struct {
        uint32_t id = H264::kProfileIdc, fixed = 0;
        void* count;
        void* choices = nullptr;
    } arguments{.count = &count};
    EXPECT_EQ(encoder.Command(kGetChoices, arguments), Status::kInvalid);
    std::array<PropertyEncoder::Value, 3> choices{};
    arguments.choices = choices.data();
    count = 2;
    EXPECT_EQ(encoder.Command(kGetChoices, arguments), 0u);
    EXPECT_EQ(count, 2u);
    EXPECT_EQ(choices[1].value, 77u);
    EXPECT_EQ(choices[2].value, 0u) << "more than there is room for";
}

/// Applications may ask about the engine before they have a session.
TEST(EncoderInterface, TellsAboutTheEngineWithoutASession) {
    constexpr int32_t kNoMode = 9;
    for (const auto& [interface, command] : {std::pair{PropertyEncoder::Interface::KelH264, 17u},
                                             std::pair{PropertyEncoder::Interface::KelHevc, 19u}}) {
        Bed bed(kSubjects[0]);
        PropertyEncoder encoder(bed.dx9, interface, kNoMode);
        ASSERT_FALSE(encoder);
        std::array<uint32_t, 2> words{};
        EXPECT_EQ(encoder.Command(command, words.data()), 0u);
        EXPECT_EQ(encoder.Command(command), Status::kInvalid) << "without a place for the answer";
    }
}

}  // namespace
}  // namespace mmd::encoder_properties_test
