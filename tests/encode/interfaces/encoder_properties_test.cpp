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
using encode_test::kH264Subject;
using encode_test::kSubjects;
using encode_test::Step;
using encode_test::Steps;
using encode_test::Subject;
using sim::PropertyEncoder;
using Status = PropertyEncoder::Status;
using H264 = H264Property;

constexpr uint32_t kIds = 133;  // ids of properties are below this

/// The limits or the choices of a property, as the library reports them to applications.
struct Allowed {
    bool isRange = false;
    std::vector<uint64_t> values;  ///< minimum and maximum, or all choices
};

/// Asks which values a property may have: with the present values of the others, or with any (`isAlone`).
Allowed GetAllowed(PropertyEncoder& encoder, uint32_t id, bool isAlone) {
    constexpr uint32_t kGetRange = 6, kGetChoices = 7;  // commands
    struct {
        uint32_t id, isAlone;
        void* first;
        void* second;
    } arguments{id, isAlone, nullptr, nullptr};
    // A property has either a range, whose limits may come in any order, or choices.
    std::array<PropertyEncoder::Value, 16> values{};
    arguments.first = &values[0];
    arguments.second = &values[1];
    if (encoder.Command(kGetRange, arguments) == 0) {
        const auto& [least, most] =
            std::minmax(values[0].value, values[1].value, [&](uint64_t a, uint64_t b) {
                constexpr uint32_t kSigned = 1;
                const bool isSigned = values[0].type == kSigned;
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

/// Applications ask for the range or the choices of a property to show them to their users. `Subject` says
/// which properties are exceptions.
TEST(EncoderProperties, AcceptExactlyTheValuesThatTheyReportAsAllowed) {
    for (const Subject& subject : kSubjects) {
        SCOPED_TRACE(subject.name);
        Bed bed(subject);
        PropertyEncoder encoder(bed.dx9, subject.interface);
        ASSERT_TRUE(encoder);
        for (const auto& [picture, id, value] : subject.size) EXPECT_EQ(encoder.Set(id, value), 0u);
        size_t readable = 0;
        for (uint32_t id = 0; id < kIds; ++id) {
            SCOPED_TRACE(testing::Message() << "property " << id);
            PropertyEncoder::Value initial;
            if (encoder.Get(id, initial) != 0) continue;
            const Allowed allowed = GetAllowed(encoder, id, /*isAlone=*/false);
            if (allowed.values.empty()) continue;  // a property of the last output
            ++readable;
            // Values outside of the range or the choices must be refused, as must another type.
            std::vector<uint64_t> wrong;
            if (allowed.isRange) {
                const auto& [least, most] = std::array{allowed.values[0], allowed.values[1]};
                if (most != UINT32_MAX) wrong.push_back(static_cast<uint32_t>(most + 1));
                if (least != 0) wrong.push_back(static_cast<uint32_t>(least - 1));
            } else {
                wrong.push_back(255);  // no property has this choice
            }
            const Status refusal = id == subject.readOnly ? Status::kNotAllowed : Status::kInvalid;
            for (const uint64_t value : wrong) EXPECT_EQ(encoder.Set(id, value), refusal) << value;
            PropertyEncoder::Value present, otherType = initial;
            otherType.type = PropertyEncoder::kHandle + 1;  // a type that none of these properties has
            EXPECT_EQ(encoder.Set(id, otherType), refusal);
            EXPECT_EQ(encoder.Get(id, present), 0u);
            EXPECT_EQ(present.value, initial.value);
            // Allowed values must be accepted.
            if (id == subject.readOnly || subject.limitedByOthers.contains(id)) continue;
            for (const uint64_t value : allowed.values) EXPECT_EQ(encoder.Set(id, value), 0u) << value;
            EXPECT_EQ(encoder.Set(id, initial), 0u);
        }
        EXPECT_EQ(readable, subject.readable) << "the number of properties that report allowed values";
    }
}

/// The packets that the engine got, and the output of the application.
struct Outcome {
    PacketList packets;
    size_t addresses = 0;  ///< number of addresses in the packets
    sim::ByteList stream;
    bool operator==(const Outcome&) const = default;
};

/// Sets the property to another value than it has. Returns false if all are refused.
bool Change(Bed& bed, PropertyEncoder& encoder, uint32_t id) {
    PropertyEncoder::Value value;
    if (encoder.Get(id, value) == Status::kNotAllowed) return encoder.SetSurface(id, bed.surface) == 0;
    const auto testValue = bed.subject.testValues.find(id);
    if (testValue != bed.subject.testValues.end()) return encoder.Set(id, testValue->second) == 0;
    const Allowed allowed = GetAllowed(encoder, id, /*isAlone=*/false);
    std::vector<uint64_t> others = allowed.values;
    if (allowed.isRange) others = {allowed.values[0], static_cast<uint32_t>(allowed.values[0] + 1)};
    return std::ranges::any_of(
        others, [&](uint64_t other) { return other != value.value && encoder.Set(id, other) == 0; });
}

/// Records a short video with the properties `needs`, and with another value of the property `changed`.
/// Returns nothing if the session can't start.
std::optional<Outcome> Record(Bed& bed, const Steps& needs, std::optional<uint32_t> changed) {
    constexpr uint32_t kPictures = 6, kAnalyze = 11;
    const Subject& subject = bed.subject;
    const size_t first = bed.bed.journal.submissions.size();
    PropertyEncoder encoder(bed.dx9, subject.interface);
    // Sets the properties that are due before a picture; 0: before the start of the session.
    const auto set = [&](const Steps& steps, uint32_t picture) {
        for (const Step& step : steps) {
            if (step.picture != picture || (picture != 0 && step.id == changed)) continue;
            EXPECT_EQ(encoder.Set(step.id, step.value), 0u) << step.id;
        }
    };
    set(subject.size, 0);
    set(needs, 0);
    if (changed && !Change(bed, encoder, *changed)) ADD_FAILURE() << "the property can't be changed";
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
    // Collect the packets that the engine got since `first`.
    encoder.SetState(PropertyEncoder::kIdle);
    outcome.packets = PacketsOf(bed.bed.journal.submissions, first);
    for (const sim::SentWork& work : std::span(bed.bed.journal.submissions).subspan(first))
        outcome.addresses += work.references.size();
    constexpr uint32_t kSessionPacket = 1;  // may contain the session's id
    outcome.packets.erase(kSessionPacket);
    return outcome;
}

/// Records a video twice, with two values of a property. The engine's packets or the streams must differ,
/// except for properties that are known to have no effect.
TEST(EncoderProperties, ChangeTheEnginePacketsOrTheStream) {
    for (const Subject& subject : kSubjects) {
        SCOPED_TRACE(subject.name);
        Bed bed(subject);
        const std::optional<Outcome> plain = Record(bed, {}, {});  // with the first values of all properties
        ASSERT_TRUE(plain);
        PropertyEncoder idle(bed.dx9, subject.interface);
        for (uint32_t id = 0; id < kIds; ++id) {
            SCOPED_TRACE(testing::Message() << "property " << id);
            PropertyEncoder::Value value;
            const uint32_t status = idle.Get(id, value);
            const Allowed allowed = GetAllowed(idle, id, /*isAlone=*/true);
            // Skip numbers without a property, properties with a single value, and those that each picture
            // needs.
            const bool holdsSurface = status == Status::kNotAllowed;
            const bool canChange = allowed.values.size() > 1 && allowed.values[0] != allowed.values[1];
            if (!holdsSurface && (status != 0 || !canChange)) continue;
            if (id == subject.layerSelect ||
                std::ranges::find(subject.surfaces, id) != subject.surfaces.end())
                continue;
            // Some properties only have an effect together with others.
            const auto needs = subject.needs.find(id);
            const bool isPlain = needs == subject.needs.end();
            const std::optional<Outcome> usual = isPlain ? plain : Record(bed, needs->second, {});
            ASSERT_TRUE(usual);
            const std::optional<Outcome> other = Record(bed, isPlain ? Steps{} : needs->second, id);
            EXPECT_EQ(other != usual, !subject.withoutEffect.contains(id));
        }
    }
}

/// After a property of the motion search was changed, the second start of the session must send the same
/// packets as the first.
TEST(EncoderProperties, KeepTheMotionSearchTuningAfterARestart) {
    // Properties of the motion search.
    const std::pair<const Subject*, uint32_t> tunings[] = {
        {&kH264Subject, H264::kTuning63}, {&encode_test::kHevcSubject, encode_test::Hevc102::kTuning75}};
    for (const auto& [subject, tuning] : tunings) {
        SCOPED_TRACE(subject->name);
        Bed bed(*subject);
        PropertyEncoder encoder(bed.dx9, bed.subject.interface);
        for (const auto& [picture, id, value] : bed.subject.size) EXPECT_EQ(encoder.Set(id, value), 0u);
        ASSERT_TRUE(Change(bed, encoder, tuning));
        std::array<std::vector<uint32_t>, 2> types;  // of the packets after each start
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

/// The DPB of a level holds a certain number of macroblocks: fewer references of larger pictures. In levels 4
/// and 4.1 these are 32,768 macroblocks, which is 4 pictures with 1920 x 1088 pixels. The values are those of
/// H.264, table A-1.
TEST(EncoderProperties, LimitWidthReferencesAndLayersByTheLevel) {
    using enum H264Property::Id;
    Bed bed(kH264Subject);
    PropertyEncoder encoder(bed.dx9, PropertyEncoder::Interface::H264);
    // A session begins with 1920 x 1088 pixels and level 4.1. That allows 8192 macroblocks, which with 68
    // rows are 120 columns: 1920 pixels. The size needs level 4 at least.
    EXPECT_EQ(GetAllowed(encoder, kLevel, /*isAlone=*/false).values,
              (std::vector<uint64_t>{40, 41, 42, 50, 51, 52}));
    EXPECT_EQ(GetAllowed(encoder, kWidth, /*isAlone=*/false).values, (std::vector<uint64_t>{112, 1920}));
    EXPECT_EQ(encoder.Set(kWidth, 2048), Status::kInvalid);
    EXPECT_EQ(encoder.Set(kLevel, 31), Status::kInvalid);
    // Until the application chooses a level, the stream signals the one that the references need, so there
    // may be as many as the highest level allows.
    EXPECT_EQ(GetAllowed(encoder, kNumRefFrames, /*isAlone=*/false).values, (std::vector<uint64_t>{1, 16}));
    EXPECT_EQ(encoder.Set(kLevel, 41), 0u);
    EXPECT_EQ(GetAllowed(encoder, kNumRefFrames, /*isAlone=*/false).values, (std::vector<uint64_t>{1, 4}));
    EXPECT_EQ(encoder.Set(kTemporalLayerCount, 3), Status::kInvalid) << "too few references";
    // Three layers need two references, and the long-term reference one more, so that at least three stay.
    EXPECT_EQ(encoder.Set(kNumRefFrames, 3), 0u);
    EXPECT_EQ(encoder.Set(kTemporalLayerCount, 3), 0u);
    EXPECT_EQ(encoder.Set(kLongTermCount, 1), 0u);
    EXPECT_EQ(GetAllowed(encoder, kNumRefFrames, /*isAlone=*/false).values, (std::vector<uint64_t>{3, 4}));
    // A higher level allows larger pictures.
    EXPECT_EQ(encoder.Set(kLevel, 51), 0u);
    EXPECT_EQ(encoder.Set(kWidth, 4096), 0u);
}

/// A setting makes a GPU use the packets of an older engine, which has fewer rate control methods.
TEST(EncoderProperties, AllowOnlyRateControlMethodsOfTheEngine) {
    sim::Testbed bed({.chip = sim::kChip143, .settings = {{"KelEnableZam", "1"}}});
    PropertyEncoder encoder(bed.OpenDx9(), PropertyEncoder::Interface::H264);
    // The highest value that this engine has of each property.
    for (const auto& [id, most] : {std::pair{H264::kRateControlMethod, 3u}, {H264::kAdaptiveQp, 1u}}) {
        EXPECT_EQ(encoder.Set(id, most), 0u);
        EXPECT_EQ(encoder.Set(id, most + 1), Status::kInvalid);
    }
}

/// `kLayerSelect` chooses the layer whose bit rate is read and written. The size belongs to the whole stream.
TEST(EncoderProperties, ApplyToTheSelectedTemporalLayer) {
    using enum H264Property::Id;
    Bed bed(kH264Subject);
    PropertyEncoder encoder(bed.dx9, PropertyEncoder::Interface::H264);
    ASSERT_EQ(encoder.Set(kLayerSelect, 2), 0u);
    EXPECT_EQ(encoder.Set(kTargetBitrate, 5'000'000), 0u);
    PropertyEncoder::Value value;
    EXPECT_EQ(encoder.Get(kWidth, value), Status::kUnknown) << "the width belongs to the whole stream";
    ASSERT_EQ(encoder.Set(kLayerSelect, 0), 0u);
    EXPECT_EQ(encoder.Get(kTargetBitrate, value), 0u);
    EXPECT_EQ(value.value, 10'000'000u) << "the lowest layer must keep its bit rate";
}

/// After each poll, an application reads properties of the output.
TEST(EncoderProperties, ReturnNumberAndTypeOfTheLastOutput) {
    constexpr uint32_t kPictureNumber = 96, kPictureKind = 104;  // properties
    constexpr uint32_t kIntra = 1, kAskForIntra = 2;  // values of the kind, and of the requested type
    Bed bed(kH264Subject);
    PropertyEncoder encoder(bed.dx9, PropertyEncoder::Interface::H264);
    // Before the first output, there is no number. Applications can never set it, not even with a value of
    // the right type.
    constexpr uint32_t kUnsigned = 2;
    PropertyEncoder::Value value;
    EXPECT_EQ(encoder.Get(kPictureNumber, value), Status::kNothingYet);
    EXPECT_EQ(encoder.Get(kPictureKind, value), 0u);
    EXPECT_EQ(encoder.Set(kPictureNumber, PropertyEncoder::Value{.type = kUnsigned}), Status::kNotAllowed);
    for (const auto& [when, id, size] : kH264Subject.size) encoder.Set(id, size);
    ASSERT_EQ(encoder.SetState(PropertyEncoder::kRunning), 0u);
    encoder.SetSurface(H264::kInputPicture, bed.surface);
    ASSERT_EQ(encoder.Set(H264::kPictureTypeRequest, kAskForIntra), 0u);
    // Encode two intra pictures, and fetch their outputs.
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
    EXPECT_EQ(value.value, kIntra) << "the type stays readable after the session was stopped";
}

/// There are three profiles, and the application has space for two.
TEST(EncoderProperties, ListNoMoreChoicesThanTheApplicationHasRoomFor) {
    constexpr uint32_t kGetChoices = 7;  // a command
    Bed bed(kH264Subject);
    PropertyEncoder encoder(bed.dx9, PropertyEncoder::Interface::H264);
    uint32_t count = 16;  // in: choices that the application has space for, out: those that were listed
    struct {
        uint32_t id = H264::kProfile, isAlone = 0;
        void* count;
        void* choices = nullptr;
    } arguments{.count = &count};
    EXPECT_EQ(encoder.Command(kGetChoices, arguments), Status::kInvalid) << "no address for the choices";
    std::array<PropertyEncoder::Value, 3> choices{};
    arguments.choices = choices.data();
    count = 2;
    EXPECT_EQ(encoder.Command(kGetChoices, arguments), 0u);
    EXPECT_EQ(count, 2u);
    EXPECT_EQ(choices[1].value, 77u) << "Main profile";
    EXPECT_EQ(choices[2].value, 0u) << "written after the end";
}

}  // namespace
}  // namespace mmd::encoder_properties_test
