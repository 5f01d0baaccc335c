#include <algorithm>
#include <array>
#include <gtest/gtest.h>
#include <optional>
#include <utility>
#include <vector>

#include "encode/interfaces/subjects.h"
#include "support/packet_list.h"

namespace mmd::encoder_properties_test {
namespace {

using encode_test::Bed;
using encode_test::kSubjects;
using encode_test::Step;
using encode_test::Steps;
using encode_test::Subject;
using sim::PropertyEncoder;
using Status = PropertyEncoder::Status;
using H264 = H264Property;

constexpr uint32_t kIds = 133;

/// The limits or the choices of a property, as the library reports them to applications.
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
            if (allowed.values.empty()) continue;  // a property of the last output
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

/// The packets that the engine got, and the output of the application.
struct Outcome {
    PacketList packets;
    size_t addresses = 0;
    sim::ByteList stream;
    bool operator==(const Outcome&) const = default;
};

/// Sets the property to another value than it has.
bool Change(Bed& bed, PropertyEncoder& encoder, uint32_t id) {
    PropertyEncoder::Value value;
    if (encoder.Get(id, value) == Status::kNotAllowed) return encoder.SetSurface(id, bed.surface) == 0;
    const auto telling = bed.subject.telling.find(id);
    if (telling != bed.subject.telling.end()) return encoder.Set(id, telling->second) == 0;
    const Allowed allowed = Ask(encoder, id, false);
    std::vector<uint64_t> others = allowed.values;
    if (allowed.isRange) others = {allowed.values[0], static_cast<uint32_t>(allowed.values[0] + 1)};
    return std::ranges::any_of(
        others, [&](uint64_t other) { return other != value.value && encoder.Set(id, other) == 0; });
}

/// Records a short video with another value of the property `changed`. Returns nothing if there is no such
/// session.
std::optional<Outcome> Record(Bed& bed, const Steps& needs, std::optional<uint32_t> changed) {
    constexpr uint32_t kPictures = 6, kAnalyze = 11;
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
            EXPECT_EQ(encoder.Command(kAnalyze), 0u);
            continue;
        }
        EXPECT_EQ(encoder.Encode(), 0u);
        encoder.Collect(outcome.stream);
    }
    encoder.SetState(PropertyEncoder::kIdle);
    outcome.packets = PacketsOf(bed.bed.journal.submissions, first);
    for (const sim::SentWork& work : std::span(bed.bed.journal.submissions).subspan(first))
        outcome.addresses += work.references.size();
    constexpr uint32_t kSessionPacket = 1;  // may contain the session's id
    outcome.packets.erase(kSessionPacket);
    return outcome;
}

/// A property must have an effect on the engine's packets or on the stream, except for some that are never
/// read.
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

/// The motion search keeps its tuning in later sessions.
TEST(EncoderProperties, OutliveSessions) {
    constexpr std::pair<size_t, uint32_t> kTunings[] = {{0, H264::kTuning63},
                                                        {1, encode_test::Hevc102::kTuning75}};
    for (const auto& [subject, tuning] : kTunings) {
        SCOPED_TRACE(kSubjects[subject].name);
        Bed bed(kSubjects[subject]);
        PropertyEncoder encoder(bed.dx9, bed.subject.interface);
        for (const auto& [picture, id, value] : bed.subject.size) EXPECT_EQ(encoder.Set(id, value), 0u);
        ASSERT_TRUE(Change(bed, encoder, tuning));
        std::array<std::vector<uint32_t>, 2> types;
        for (std::vector<uint32_t>& each : types) {
            const size_t first = bed.bed.journal.submissions.size();
            ASSERT_EQ(encoder.SetState(PropertyEncoder::kRunning), 0u);
            ASSERT_EQ(encoder.SetState(PropertyEncoder::kIdle), 0u);
            for (const auto& [type, packets] : PacketsOf(bed.bed.journal.submissions, first))
                each.push_back(type);
        }
        EXPECT_EQ(types[0], types[1]);
    }
}

TEST(EncoderProperties, LimitEachOther) {
    using enum H264Property::Id;
    Bed bed(kSubjects[0]);
    PropertyEncoder encoder(bed.dx9, PropertyEncoder::Interface::H264);
    EXPECT_EQ(Ask(encoder, kLevel, false).values, (std::vector<uint64_t>{40, 41, 42, 50, 51, 52}));
    EXPECT_EQ(Ask(encoder, kWidth, false).values, (std::vector<uint64_t>{112, 1920}));
    EXPECT_EQ(encoder.Set(kWidth, 2048), Status::kInvalid);
    EXPECT_EQ(encoder.Set(kLevel, 31), Status::kInvalid);
    EXPECT_EQ(Ask(encoder, kNumRefFrames, false).values, (std::vector<uint64_t>{1, 16})) << "at any level";
    EXPECT_EQ(encoder.Set(kLevel, 41), 0u);
    EXPECT_EQ(Ask(encoder, kNumRefFrames, false).values, (std::vector<uint64_t>{1, 4}));
    EXPECT_EQ(encoder.Set(kTemporalLayerCount, 3), Status::kInvalid) << "too few references";
    EXPECT_EQ(encoder.Set(kNumRefFrames, 3), 0u);
    EXPECT_EQ(encoder.Set(kTemporalLayerCount, 3), 0u);
    EXPECT_EQ(encoder.Set(kLongTermCount, 1), 0u);
    EXPECT_EQ(Ask(encoder, kNumRefFrames, false).values, (std::vector<uint64_t>{3, 4}));
    EXPECT_EQ(encoder.Set(kLevel, 51), 0u);
    EXPECT_EQ(encoder.Set(kWidth, 4096), 0u);
}

/// A setting makes a GPU use the packets of an older engine, which has fewer rate control methods.
TEST(EncoderProperties, AllowWhatTheEngineKnows) {
    sim::Testbed bed({.chip = sim::kChip143, .settings = {{"KelEnableZam", "1"}}});
    PropertyEncoder encoder(bed.OpenDx9(), PropertyEncoder::Interface::H264);
    for (const auto& [id, most] : {std::pair{H264::kRateControlMethod, 3u}, {H264::kAdaptiveQp, 1u}}) {
        EXPECT_EQ(encoder.Set(id, most), 0u);
        EXPECT_EQ(encoder.Set(id, most + 1), Status::kInvalid);
    }
}

TEST(EncoderProperties, BelongToTheSelectedLayer) {
    using enum H264Property::Id;
    Bed bed(kSubjects[0]);
    PropertyEncoder encoder(bed.dx9, PropertyEncoder::Interface::H264);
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
    PropertyEncoder encoder(bed.dx9, PropertyEncoder::Interface::H264);
    PropertyEncoder::Value value;
    EXPECT_EQ(encoder.Get(kPictureNumber, value), Status::kNothingYet);
    EXPECT_EQ(encoder.Get(kPictureKind, value), 0u);
    EXPECT_EQ(encoder.Set(kPictureNumber, PropertyEncoder::Value{.type = 2}), Status::kNotAllowed);
    for (const auto& [when, id, size] : kSubjects[0].size) encoder.Set(id, size);
    ASSERT_EQ(encoder.SetState(PropertyEncoder::kRunning), 0u);
    encoder.SetSurface(H264::kInputPicture, bed.surface);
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
    PropertyEncoder encoder(bed.dx9, PropertyEncoder::Interface::H264);
    uint32_t count = 16;
    struct {
        uint32_t id = H264::kProfile, fixed = 0;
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

}  // namespace
}  // namespace mmd::encoder_properties_test
