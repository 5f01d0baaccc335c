#include <algorithm>
#include <array>
#include <gtest/gtest.h>
#include <span>
#include <tuple>
#include <utility>

#include "encode/interfaces/subjects.h"
#include "encode/newer/pictures/h264_headers.h"
#include "support/failing_heap.h"
#include "support/packet_list.h"

// GPUs of the families 142, 143 and 146 have the first, second and third generation of the newer encode
// engines. Family 141 encodes HEVC on its decode engine. That also has an interface of its own, which the
// setting "HevcEncEnable" switches on.

namespace mmd::encoder_interface_test {
namespace {

using encode_test::Bed;
using encode_test::kH264Subject;
using encode_test::kHevcSubject;
using encode_test::kSubjects;
using encode_test::Subject;
using sim::PropertyEncoder;
using Status = PropertyEncoder::Status;

/// The interfaces that encode streams. The last subject only analyses pictures.
constexpr std::span kCodecs(kSubjects, 3);

/// Commands that return two values about the engine.
constexpr uint32_t kQueryH264Engine = 17, kQueryHevcEngine = 19;

bool IsH264(const Subject& subject) { return subject.interface == PropertyEncoder::Interface::H264; }

void SetSize(PropertyEncoder& encoder, const Subject& subject) {
    for (const auto& [picture, id, value] : subject.size) EXPECT_EQ(encoder.Set(id, value), 0u);
}

/// Applications may query the engine before they create a session. Here they can't create any, as there is no
/// ninth engine instance.
TEST(EncoderInterface, AnswersQueriesAboutTheEngineWithoutASession) {
    constexpr int32_t kNoInstance = 9;
    for (const auto& [interface, command] : {std::pair{PropertyEncoder::Interface::H264, kQueryH264Engine},
                                             std::pair{PropertyEncoder::Interface::Hevc, kQueryHevcEngine}}) {
        Bed bed(kH264Subject);
        PropertyEncoder encoder(bed.dx9, interface, kNoInstance);
        ASSERT_FALSE(encoder);
        std::array<uint32_t, 2> words{};  // gets the answer
        EXPECT_EQ(encoder.Command(command, words.data()), 0u);
        EXPECT_EQ(encoder.Command(command), Status::kInvalid) << "no address for the answer";
    }
}

/// The kernel-mode driver chooses clocks by the number of macroblocks a second.
TEST(EncoderInterface, ReportsTheMacroblocksPerSecondToTheDriver) {
    for (const auto& [interface, width, height, command] :
         {std::tuple{PropertyEncoder::Interface::H264, H264Property::kWidth + 0u, H264Property::kHeight + 0u,
                     kQueryH264Engine},
          std::tuple{PropertyEncoder::Interface::Hevc, Hevc102Property::kWidth + 0u,
                     Hevc102Property::kHeight + 0u, kQueryHevcEngine}}) {
        Bed bed(kH264Subject);
        PropertyEncoder encoder(bed.dx9, interface);
        ASSERT_EQ(encoder.Set(width, 1920), 0u);
        ASSERT_EQ(encoder.Set(height, 1080), 0u);
        ASSERT_EQ(encoder.SetState(PropertyEncoder::kRunning), 0u);
        std::array<uint32_t, 2> words{};
        EXPECT_EQ(encoder.Command(command, words.data()), 0u);
        EXPECT_EQ(words[0], 244'800u) << "1920 x 1088 pixels / 256 * 30 pictures per second";
    }
}

/// This GPU encodes on its decode engine only, which can't encode H.264. A setting offers the interface
/// nevertheless.
TEST(EncoderInterface, RefusesToStartWithoutAnEngineForTheCodec) {
    sim::Testbed bed({.chip = sim::kChip141, .settings = {{"KelEnableH264", "1"}}});
    PropertyEncoder encoder(bed.OpenDx9(), PropertyEncoder::Interface::H264);
    ASSERT_TRUE(encoder);
    EXPECT_EQ(encoder.SetState(PropertyEncoder::kRunning), Status::kFailed);
    EXPECT_EQ(encoder.Set(H264Property::kWidth, 640), 0u) << "the session isn't idle after the refused start";
}

/// A host without the requested engine instance would run the work on the graphics engine. The setting
/// selects the engines of the second display pipe, of which the simulated host lacks the third.
TEST(EncoderInterface, RefusesSessionsOnEngineInstancesThatTheHostLacks) {
    sim::Testbed bed({.chip = sim::kChip146, .settings = {{"KelZam3EncodeInstance", "1"}}});
    sim::Dx9Device& dx9 = bed.OpenDx9();
    constexpr int32_t kThirdEngine = 3;
    for (int32_t instance = 0; instance <= kThirdEngine; ++instance) {  // 0: any instance
        const PropertyEncoder encoder(dx9, PropertyEncoder::Interface::H264, instance);
        EXPECT_EQ(static_cast<bool>(encoder), instance != kThirdEngine) << "instance " << instance;
    }
}

/// An application may fetch the parameter sets, to transmit them separately.
TEST(EncoderInterface, ReturnsTheParameterSetsThatTheStreamWillHave) {
    for (const Subject& subject : kCodecs) {
        SCOPED_TRACE(subject.name);
        Bed bed(subject);
        PropertyEncoder encoder(bed.dx9, subject.interface);
        SetSize(encoder, subject);
        sim::ByteList sets;
        // These commands write the SPS and PPS of H.264, or the VPS, SPS and PPS of HEVC.
        const uint32_t firstCommand = 11, endCommand = IsH264(subject) ? 13 : 14;
        for (uint32_t command = firstCommand; command < endCommand; ++command) {
            uint32_t size = 0;  // in: of the buffer, out: of the parameter set
            struct {
                void* set = nullptr;
                void* size;
            } arguments{.size = &size};
            ASSERT_EQ(encoder.Command(command, arguments), 0u) << "without a buffer, only the size is asked";
            ASSERT_GT(size, 4u);
            sim::ByteList set(size);
            arguments.set = set.data();
            --size;
            EXPECT_EQ(encoder.Command(command, arguments), Status::kFailed)
                << "the buffer is a byte too small";
            EXPECT_EQ(size, set.size() - 1);
            ++size;
            EXPECT_EQ(encoder.Command(command, arguments), 0u);
            sets.insert(sets.end(), set.begin(), set.end());
        }
        // The first picture's output contains the same bytes.
        ASSERT_EQ(encoder.SetState(PropertyEncoder::kRunning), 0u);
        encoder.SetSurface(subject.surfaces[0], bed.surface);
        ASSERT_EQ(encoder.Encode(), 0u);
        sim::ByteList stream;
        encoder.Collect(stream);
        EXPECT_FALSE(std::ranges::search(stream, sets).empty());
    }
}

/// An application sets the parts of the VUI one after the other, and removes each again.
TEST(EncoderInterface, WritesTheVuiThatTheApplicationSets) {
    constexpr uint32_t kWriteSequenceSet = 11, kSetUsability = 16;
    Bed bed(kH264Subject);
    PropertyEncoder encoder(bed.dx9, PropertyEncoder::Interface::H264);
    const auto setPart = [&](uint32_t part, const uint32_t* values) {
        const std::pair<uint64_t, const uint32_t*> arguments{part, values};
        return encoder.Command(kSetUsability, arguments);
    };
    // Expects a sequence parameter set with this VUI.
    const auto expectSet = [&](VideoUsability usability) {
        // Without timing of the application's, the stream signals 30 frames, or 60 fields, per second.
        if (!usability.timing) usability.timing = {.unitsInTick = 1, .timeScale = 60};
        std::array<std::byte, 256> set;
        uint32_t size = set.size();
        const std::array<void*, 2> arguments{set.data(), &size};
        EXPECT_EQ(encoder.Command(kWriteSequenceSet, arguments), 0u);
        // Apart from the VUI, the session has its first settings.
        const NalUnit expected = WriteH264SequenceSet({.constraints = 4,
                                                       .log2MaxOrderCountLsbMinus4 = 1,
                                                       .width = 1920,
                                                       .height = 1088,
                                                       .usability = usability});
        EXPECT_TRUE(std::ranges::equal(std::span(set).first(size), expected.Bytes()));
    };
    // Parts of the VUI by their number. Each takes as many of the values as it has fields, which are valid in
    // all parts, but mean nothing here.
    const std::array<uint32_t, 6> values{5, 1, 2, 4, 5, 6};
    const VideoUsability parts[] = {{.aspectRatio = VideoUsability::AspectRatio{5, 1, 2}},
                                    {.overscan = 5},
                                    {.signal = EncodeSignal{5, 1, 2, 4, 5, 6}},
                                    {.chromaLocation = VideoUsability::ChromaLocation{5, 1}},
                                    {.timing = EncodeTiming{5, 1, 2}}};
    for (uint32_t part = 0; part < std::size(parts); ++part) {
        SCOPED_TRACE(testing::Message() << "part " << part);
        EXPECT_EQ(setPart(part, values.data()), 0u);
        expectSet(parts[part]);
        EXPECT_EQ(setPart(part, nullptr), 0u);
    }
    expectSet({});
    EXPECT_EQ(setPart(std::size(parts), values.data()), Status::kInvalid) << "no such part";
    ASSERT_EQ(encoder.SetState(PropertyEncoder::kRunning), 0u);
    EXPECT_EQ(setPart(0, values.data()), Status::kFailed) << "while the session runs";
}

/// The engine gets either all values of the tuning properties, or one of three presets between speed and
/// quality: what the application has set last. `kTuning83` stands for all tuning properties here.
TEST(EncoderInterface, SendsThePresetOrTuningThatWasSetLast) {
    constexpr uint32_t kSetPreset = 9;  // a command
    // Packets: one for each preset, and one with the values of the tuning properties.
    constexpr uint32_t kGoodPreset = 0x1000006, kUsualPreset = 0x1000007, kFastPreset = 0x1000008,
                       kTuningValues = 0x10000002;
    Bed bed(kH264Subject);
    PropertyEncoder encoder(bed.dx9, PropertyEncoder::Interface::H264);
    // Expects only this one of the packets at the start of a session.
    const auto expectOnly = [&](uint32_t chosen) {
        const size_t first = bed.bed.journal.submissions.size();
        ASSERT_EQ(encoder.SetState(PropertyEncoder::kRunning), 0u);
        const PacketList packets = PacketsOf(bed.bed.journal.submissions, first);
        for (const uint32_t type : {kGoodPreset, kUsualPreset, kFastPreset, kTuningValues})
            EXPECT_EQ(packets.contains(type), type == chosen) << "packet " << std::hex << type;
        EXPECT_EQ(encoder.Command(kSetPreset, 0u), Status::kNotAllowed) << "while the session runs";
        ASSERT_EQ(encoder.SetState(PropertyEncoder::kIdle), 0u);
    };
    expectOnly(kUsualPreset);  // the default
    // A preset replaces the tuning that was set before it. The value of that (here 0 to 2) doesn't matter.
    for (const auto& [level, preset] : {std::pair{0u, kFastPreset}, {5u, kUsualPreset}, {10u, kGoodPreset}}) {
        EXPECT_EQ(encoder.Set(H264Property::kTuning83, level % 3), 0u);
        EXPECT_EQ(encoder.Command(kSetPreset, level), 0u);
        expectOnly(preset);
    }
    EXPECT_EQ(encoder.Command(kSetPreset, 7u), Status::kInvalid) << "no such preset";
    // Tuning replaces the preset.
    EXPECT_EQ(encoder.Set(H264Property::kTuning83, 3), 0u);
    expectOnly(kTuningValues);
}

/// Each waiting picture may need memory for a copy, which must not grow without limit if the application
/// doesn't fetch outputs.
TEST(EncoderInterface, ReturnsBusyIfTheApplicationFetchesNoOutputs) {
    constexpr int kMost = 40;  // pictures after which the encoder must have been busy
    sim::Testbed bed({.chip = sim::kChip146, .settings = {{"HevcEncEnable", "1"}}});
    for (const encode_test::PropertyFilm::Codec& codec : encode_test::kCodecs) {
        SCOPED_TRACE(encode_test::NameOf(codec.interface));
        encode_test::PropertyFilm film(bed.OpenDx9(), codec);
        ASSERT_EQ(film.encoder.SetState(PropertyEncoder::kRunning), 0u);
        film.collects = false;  // the application fetches no outputs for now
        uint32_t status = 0;
        for (int i = 0; i < kMost && status == 0; ++i) status = film.Add();
        EXPECT_EQ(status, PropertyEncoder::kBusy);
        // `ShowsAll` fetches the outputs, after which there is space again.
        EXPECT_TRUE(film.ShowsAll());
        EXPECT_EQ(film.Add(), 0u);
        EXPECT_TRUE(film.ShowsAll());
    }
}

/// The application wants a picture of a type that can't become a long-term reference, so it is refused. The
/// next picture becomes the long-term reference instead, although it isn't marked.
TEST(EncoderInterface, GivesTheLongTermIndexOfARefusedPictureToTheNextOne) {
    struct Case {
        const Subject& subject;
        uint32_t count, marks, index, type;  ///< ids of properties
        uint32_t outputIndex;                ///< id of the property with the output's long-term index
    };
    const Case cases[] = {
        {kH264Subject, encode_test::H264::kLongTermCount, encode_test::H264::kMarkLongTerm,
         encode_test::H264::kLongTermIndex, encode_test::H264::kPictureTypeRequest, 102},
        {kHevcSubject, encode_test::Hevc102::kLongTermCount, encode_test::Hevc102::kMarkLongTerm,
         encode_test::Hevc102::kLongTermIndex, encode_test::Hevc102::kPictureTypeRequest, 106},
    };
    for (const auto& [subject, count, marks, index, type, outputIndex] : cases) {
        SCOPED_TRACE(subject.name);
        Bed bed(subject);
        PropertyEncoder encoder(bed.dx9, subject.interface);
        SetSize(encoder, subject);
        ASSERT_EQ(encoder.Set(count, 2), 0u);
        ASSERT_EQ(encoder.SetState(PropertyEncoder::kRunning), 0u);
        encoder.SetSurface(subject.surfaces[0], bed.surface);
        // Encodes a picture, and returns the long-term index that it got; -1: none.
        const auto encode = [&] {
            EXPECT_EQ(encoder.Encode(), 0u);
            PropertyEncoder::Value keptAs;
            EXPECT_TRUE(encoder.Poll());
            EXPECT_EQ(encoder.Get(outputIndex, keptAs), 0u);
            return static_cast<int32_t>(keptAs.value);
        };
        for (int i = 0; i < 3; ++i) encode();
        // The next picture shall become long-term reference 1, but has a type that can't.
        encoder.Set(marks, 1);
        encoder.Set(index, 1);
        constexpr uint32_t kOtherPredicted = 4, kAutomatic = 0;
        encoder.Set(type, kOtherPredicted);
        EXPECT_EQ(encoder.Encode(), Status::kFailed);
        encoder.Set(marks, 0);
        encoder.Set(type, kAutomatic);
        EXPECT_EQ(encode(), 1) << "the index of the refused picture";
        EXPECT_EQ(encode(), -1) << "only one picture gets the index";
    }
}

/// Allocations would cost time in each picture, and could fail in the middle of a recording.
TEST(EncoderInterface, AllocatesNoHeapMemoryPerPicture) {
    for (const Subject& subject : kCodecs) {
        SCOPED_TRACE(subject.name);
        Bed bed(subject);
        PropertyEncoder encoder(bed.dx9, subject.interface);
        SetSize(encoder, subject);
        ASSERT_EQ(encoder.SetState(PropertyEncoder::kRunning), 0u);
        const auto code = [&] {
            encoder.SetSurface(subject.surfaces[0], bed.surface);
            EXPECT_EQ(encoder.Encode(), 0u);
            int pieces = 0;
            while (encoder.PollStatus() == 0) ++pieces;
            EXPECT_GT(pieces, 0);
        };
        EXPECT_EQ(CountAllocationsAfterWarmUp(code, /*first=*/20, /*rounds=*/5), 0u);
    }
}

}  // namespace
}  // namespace mmd::encoder_interface_test
