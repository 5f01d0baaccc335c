#include <algorithm>
#include <gtest/gtest.h>
#include <span>
#include <vector>

#include "encode/film.h"
#include "encode/first/stream_film.h"
#include "mmd/h264_encoder_records.h"
#include "simulator/host/testbed.h"
#include "simulator/player/plain_decode.h"
#include "simulator/player/video_encoder.h"
#include "support/strict_h264.h"

namespace mmd::first::stream_headers_test {
namespace {

using encode_test::DrawPicture;
using encode_test::kHeight;
using encode_test::kWidth;
using sim::ApplicationRecord;
using sim::VideoEncoder;

constexpr auto kUsability = static_cast<VideoEncoder::ParameterItem>(5);
/// Offsets in the application's record of VUI parameters.
enum UsabilityField : size_t {
    kAspect = 12,
    kSignal = 32,
    kFullRange = 40,
    kColours = 44,
    kPrimaries = 48,
    kMatrix = 56,
    kTiming = 72,
    kTimeScale = 80,
    kBuffer = 88,
    kBufferSize = 232,  // cpb_size_value_minus1
    kLengths = 488,     // four of them
    kStructure = 508,
    kRestriction = 512,
    kLongestVector = 528,
    kReordered = 536,
    kBuffered = 540,
};

/// A stream with VUI parameters and SEI messages.
class TellingFilm {
public:
    explicit TellingFilm(const VideoEncoder::Properties& properties = {.width = kWidth, .height = kHeight})
        : encoder(dx9_, properties), properties_(properties) {
        surface_ = dx9_.CreateSurface({.width = properties.width, .height = properties.height});
    }

    uint32_t Give(const VideoEncoder::Request& request) {
        sim::DrawFrame(dx9_.View(surface_), DrawPicture(next++, properties_.width, properties_.height));
        return encoder.Encode(surface_, request);
    }
    uint32_t GiveRgb() {
        const sim::SurfaceHandle picture = dx9_.CreateSurface(
            {.width = properties_.width, .height = properties_.height, .format = sim::kArgb8888});
        encode_test::DrawTwoColors(dx9_.View(picture));
        return encoder.Encode(picture);
    }
    void Add(uint32_t count, const VideoEncoder::Request& request = {}) {
        for (uint32_t i = 0; i < count; ++i) {
            ASSERT_EQ(Give(request), 0u);
            for (const VideoEncoder::Output& output : encoder.Take()) pictures.push_back(output.data);
        }
    }
    static ApplicationRecord RateRecord(uint32_t numerator, uint32_t denominator, uint32_t target,
                                        uint32_t peak, uint32_t bufferBits = 1'000'000) {
        constexpr uint32_t kVariable = 4;
        return ApplicationRecord(
            100,
            {{8, kVariable}, {12, target}, {16, peak}, {20, numerator}, {24, denominator}, {44, bufferBits}});
    }
    void SetRate(uint32_t numerator, uint32_t denominator, uint32_t target = 1'000'000,
                 uint32_t peak = 2'000'000) {
        const ApplicationRecord rate = RateRecord(numerator, denominator, target, peak);
        ASSERT_EQ(encoder.SetParameters(VideoEncoder::kRate, rate), 0u);
    }
    /// Changes VUI parameters.
    uint32_t Tell(ApplicationRecord::Words words) {
        return encoder.SetParameters(kUsability, ChangedUsability(words));
    }
    /// Changes rate settings and VUI parameters in one call.
    void SetRateAndTell(ApplicationRecord rate, ApplicationRecord::Words words) {
        ApplicationRecord usability = ChangedUsability(words);
        EncodeH264Items::Item items[]{{.kind = kUsability, .record = usability.Address()},
                                      {.kind = VideoEncoder::kRate, .record = rate.Address()}};
        ApplicationRecord in(sizeof(EncodeH264Items), {{8, 2}}), out(24);
        in.Put(offsetof(EncodeH264Items, items), &items[0]);
        ASSERT_EQ(encoder.Command(static_cast<uint32_t>(EncodeH264Command::SetParameters), &in, &out), 0u);
    }
    sim::ByteList Stream() const {
        sim::ByteList stream;
        for (const sim::ByteList& picture : pictures)
            stream.insert(stream.end(), picture.begin(), picture.end());
        return stream;
    }
    strict::h264::Stream Read() const { return strict::h264::Read(Stream()); }
    void ExpectAllShown() const {
        const std::vector<sim::Frame> shown = sim::DecodeH264(Stream());
        ASSERT_EQ(shown.size(), next);
        for (uint32_t i = 0; i < next; ++i) EXPECT_EQ(shown[i], DrawPicture(i)) << i;
    }

private:
    ApplicationRecord ChangedUsability(ApplicationRecord::Words words) {
        constexpr uint32_t kGetUsability = 18;
        ApplicationRecord record(544), in(24), out(24);
        out.Put(8, record.Address());
        EXPECT_EQ(encoder.Command(kGetUsability, &in, &out), 0u);
        for (const auto& [offset, word] : words) record.Put(offset, word);
        return record;
    }

    sim::Testbed bed_;
    sim::Dx9Device& dx9_ = bed_.OpenDx9();

public:
    VideoEncoder encoder;
    std::vector<sim::ByteList> pictures;  // each coded picture
    uint32_t next = 0;                    // index of the next source picture

private:
    const VideoEncoder::Properties properties_;
    sim::SurfaceHandle surface_;
};

TEST(StreamHeaders, TellOfSizeTimeColoursAndBuffers) {
    for (const uint32_t profile : {66, 77, 100}) {
        SCOPED_TRACE(profile);
        TellingFilm film({.width = 326, .height = 246, .profile = profile, .level = 21});
        film.SetRate(30'000, 1001);
        constexpr uint32_t kBt709 = 1;
        ASSERT_EQ(
            film.Tell({{kSignal, 1}, {kFullRange, 1}, {kColours, 1}, {kPrimaries, kBt709}, {kBuffer, 1}}),
            0u);
        film.Add(3);

        const strict::h264::Stream stream = film.Read();
        EXPECT_EQ(stream.faults, strict::Faults{});
        ASSERT_EQ(stream.pictures.size(), 3u);
        const strict::h264::SequenceSet& sequence = stream.pictures[0].sequence;
        EXPECT_EQ(sequence.Width(), 326u);
        EXPECT_EQ(sequence.Height(), 246u);
        EXPECT_EQ(sequence.profile, profile);
        EXPECT_EQ(sequence.level, 21u);
        ASSERT_TRUE(sequence.usability && sequence.usability->unitBuffer);
        EXPECT_NEAR(sequence.usability->PicturesPerSecond().value_or(0), 29.97, 0.001);
        EXPECT_TRUE(sequence.usability->event.isFullRange);
        EXPECT_EQ(sequence.usability->event.primaries, kBt709);
        const strict::BufferModel::Schedule& buffer = sequence.usability->unitBuffer->schedules.at(0);
        EXPECT_NEAR(static_cast<double>(buffer.bitRate), 2'000'000, 1024)
            << "some pictures come at the peak rate";
        EXPECT_FALSE(buffer.isConstant);
        const auto& messages = stream.pictures[0].messages;
        const auto first =
            std::ranges::find(messages, strict::h264::kBufferingPeriod, &strict::Message::type);
        ASSERT_NE(first, messages.end());
        sim::BitReader period(first->payload);
        period.Unsigned();
        const double ticks = period.Bits(24) + period.Bits(24);
        EXPECT_NEAR(ticks / 90'000 * static_cast<double>(buffer.bitRate),
                    static_cast<double>(buffer.bufferBits), 2000)
            << "as long as the buffer takes to fill up";
    }
}

/// Applications choose the units of rate and buffer size, and then change the rate.
TEST(StreamHeaders, TellNewRatesInTheApplicationsUnits) {
    constexpr size_t kRateScale = 96, kSizeScale = 100;
    for (const uint32_t scale : {0, 4, 8}) {
        SCOPED_TRACE(scale);
        TellingFilm film;
        ASSERT_EQ(film.Tell({{kBuffer, 1}, {kRateScale, scale}, {kSizeScale, scale}}), 0u);
        film.SetRate(30, 1);  // the peak is 2,000,000, and the buffer has 1,000,000 bits
        film.Add(1);
        const strict::h264::Stream stream = film.Read();
        const auto& usability = stream.pictures.at(0).sequence.usability;
        ASSERT_TRUE(usability && usability->unitBuffer);
        const strict::BufferModel::Schedule& buffer = usability->unitBuffer->schedules.at(0);
        EXPECT_NEAR(static_cast<double>(buffer.bitRate), 2'000'000, 64 << scale);
        EXPECT_NEAR(static_cast<double>(buffer.bufferBits), 1'000'000, 16 << scale);
    }
}

/// An application may choose the units after the rate, together with it, or again during a recording.
TEST(StreamHeaders, SignalTheSetBitRateAfterChangesOfItsUnits) {
    constexpr size_t kRateScale = 96, kSizeScale = 100;
    for (const uint32_t layers : {0, 3}) {
        SCOPED_TRACE(testing::Message() << "layers " << layers);
        TellingFilm film({.width = kWidth, .height = kHeight, .layers = layers});
        const auto setUnits = [&](uint32_t scale) {
            ASSERT_EQ(film.Tell({{kBuffer, 1}, {kRateScale, scale}, {kSizeScale, scale}}), 0u);
        };
        const auto expectSignaled = [&](uint32_t bitRate, uint32_t bufferBits, uint32_t scale) {
            SCOPED_TRACE(testing::Message() << bitRate << " bit/s, scale " << scale);
            film.Add(1, {.type = VideoEncoder::Type::Idr});
            const strict::h264::Stream stream = film.Read();
            const auto& usability = stream.pictures.back().sequence.usability;
            ASSERT_TRUE(usability && usability->unitBuffer);
            const strict::BufferModel::Schedule& buffer = usability->unitBuffer->schedules.at(0);
            EXPECT_NEAR(static_cast<double>(buffer.bitRate), bitRate, 64 << scale);
            EXPECT_NEAR(static_cast<double>(buffer.bufferBits), bufferBits, 16 << scale);
        };
        film.SetRate(30, 1, 5'000'000, 10'000'000);
        setUnits(0);
        expectSignaled(10'000'000, 1'000'000, 0);
        setUnits(8);
        expectSignaled(10'000'000, 1'000'000, 8);
        film.SetRate(30, 1, 3'000'000, 6'000'000);
        expectSignaled(6'000'000, 1'000'000, 8);

        film.SetRateAndTell(TellingFilm::RateRecord(30, 1, 4'000'000, 8'000'000, 2'000'000),
                            {{kRateScale, 2}, {kSizeScale, 2}});
        expectSignaled(8'000'000, 2'000'000, 2);
        // With a fixed quantiser there is no new rate, so the last one stays.
        ASSERT_EQ(film.encoder.SetParameters(VideoEncoder::kRate, ApplicationRecord(100, {{8, 0}})), 0u);
        setUnits(5);
        expectSignaled(8'000'000, 2'000'000, 5);
        // The application may also signal a buffer size of its own.
        ASSERT_EQ(film.Tell({{kSizeScale, 6}, {kBufferSize, 499}}), 0u);
        expectSignaled(8'000'000, 500 * 1024, 5);
    }
}

/// Also if the engine gets a copy of the picture.
TEST(StreamHeaders, TellWhichColoursRgbHas) {
    constexpr uint32_t kBt709 = 1;
    constexpr int kFull[]{88, 97, 199}, kLimited[]{91, 101, 191};  // red 200, green 60, blue 30, converted
    for (const uint32_t bFrames : {0, 2}) {
        for (const uint32_t fullRange : {0, 1}) {
            SCOPED_TRACE(testing::Message() << bFrames << " B frames, range " << fullRange);
            TellingFilm film;
            ASSERT_EQ(
                film.encoder.SetParameters(VideoEncoder::kPictures, encode_test::PictureSettings(0, bFrames)),
                0u);
            ASSERT_EQ(film.Tell({{kSignal, 1}, {kFullRange, fullRange}, {kColours, 1}, {kMatrix, kBt709}}),
                      0u);
            ASSERT_EQ(film.GiveRgb(), 0u);
            const std::vector<VideoEncoder::Output> outputs = film.encoder.Take();
            ASSERT_EQ(outputs.size(), 1u);
            const std::vector<sim::Frame> shown = sim::DecodeH264(outputs[0].data);
            ASSERT_EQ(shown.size(), 1u);
            const auto told = strict::h264::Read(outputs[0].data).pictures.at(0).sequence.usability;
            EXPECT_EQ(told->topChroma, 1u) << "between the pixels";
            for (size_t plane = 0; plane < 3; ++plane)
                EXPECT_NEAR(shown[0].planes[plane][0], (fullRange != 0 ? kFull : kLimited)[plane], 2);

            // A changed colour space is signalled before the first picture that has it.
            if (bFrames != 0) continue;
            ASSERT_EQ(
                film.Tell({{kSignal, 1}, {kFullRange, 1 - fullRange}, {kColours, 1}, {kMatrix, kBt709}}), 0u);
            ASSERT_EQ(film.GiveRgb(), 0u);
            const std::vector<VideoEncoder::Output> next = film.encoder.Take();
            ASSERT_EQ(next.size(), 1u);
            ASSERT_EQ(sim::DecodeH264(next[0].data).size(), 1u);
        }
    }
}

/// Timecodes let people find a second again. With B frames, pictures are coded in another order.
TEST(StreamHeaders, TellTheTimeOfEachPicture) {
    constexpr uint32_t kPictureTiming = 1, kSeconds = 59, kMinutes = 54, kHours = 23;
    for (const uint32_t bFrames : {0, 2}) {
        SCOPED_TRACE(bFrames);
        TellingFilm film;
        ASSERT_EQ(
            film.encoder.SetParameters(VideoEncoder::kPictures, encode_test::PictureSettings(0, bFrames)),
            0u);
        ASSERT_EQ(film.Tell({{kStructure, 1}}), 0u);
        constexpr uint32_t kPictures = 7;
        for (uint32_t i = 0; i < kPictures; ++i) {
            constexpr auto kTime = static_cast<VideoEncoder::ParameterItem>(EncodeH264Items::kPictureTiming);
            const ApplicationRecord time(
                72, {{8, 1}, {24, 1}, {36, 1 << 8 | i << 11}, {48, kSeconds | kMinutes << 6 | kHours << 12}});
            ASSERT_EQ(film.encoder.SetParameters(kTime, time), 0u);
            film.Add(1);
        }
        ASSERT_EQ(film.encoder.Finish(), 0u);
        for (const VideoEncoder::Output& output : film.encoder.Take()) film.pictures.push_back(output.data);
        const strict::h264::Stream stream = film.Read();
        EXPECT_EQ(stream.faults, strict::Faults{});
        ASSERT_EQ(stream.pictures.size(), kPictures);
        for (const strict::h264::Picture& picture : stream.pictures) {
            const auto told = std::ranges::find(picture.messages, kPictureTiming, &strict::Message::type);
            ASSERT_NE(told, picture.messages.end());
            sim::BitReader bits(told->payload);
            EXPECT_EQ(bits.Bits(4), 0u) << "a frame";
            ASSERT_TRUE(bits.Flag()) << "it has a time";
            bits.Skip(2 + 1 + 5);
            EXPECT_TRUE(bits.Flag()) << "a whole one";
            bits.Skip(2);
            EXPECT_EQ(bits.Bits(8), picture.order / 2);
            EXPECT_EQ(bits.Bits(6), kSeconds);
            EXPECT_EQ(bits.Bits(6), kMinutes);
            EXPECT_EQ(bits.Bits(5), kHours);
        }
    }
}

/// Some players show nothing if a value is invalid.
TEST(StreamHeaders, SayNothingThatTheStandardDoesNotKnow) {
    TellingFilm film;
    EXPECT_EQ(film.Tell({{8, 1}, {kAspect, 99}}), VideoEncoder::kFailed);
    EXPECT_EQ(film.Tell({{kTiming, 1}, {kTimeScale, 0}}), VideoEncoder::kFailed);
    for (const size_t field : {kLongestVector, kReordered, kBuffered}) {
        EXPECT_EQ(film.Tell({{kRestriction, 1}, {field, 17}}), VideoEncoder::kFailed) << field;
    }
    for (size_t length = kLengths; length < kLengths + 16; length += 4) {
        EXPECT_EQ(film.Tell({{kBuffer, 1}, {length, 32}}), VideoEncoder::kFailed) << length;
    }
    EXPECT_EQ(film.Tell({{kBuffer, 1}, {kBufferSize, UINT32_MAX}}), VideoEncoder::kFailed);
    constexpr uint32_t kCrop = 44, kPair = 2;
    for (const auto& [side, most] : {std::pair{0u, kWidth / kPair - 1}, {2u, kHeight / kPair - 1}}) {
        for (const uint32_t first : {0u, most, UINT32_MAX}) {
            const ApplicationRecord crop(
                132, {{12, 1}, {kCrop + 4 * side, first}, {kCrop + 4 * side + 4, most + 1 - first}});
            EXPECT_EQ(film.encoder.SetParameters(VideoEncoder::kPictures, crop), VideoEncoder::kFailed);
        }
    }
    // If the application declares too small a DPB, the size follows from the pictures.
    ASSERT_EQ(film.Tell({{kRestriction, 1}, {kBuffered, 0}}), 0u);
    film.Add(2);
    ASSERT_EQ(film.encoder.SetParameters(VideoEncoder::kPictures, encode_test::PictureSettings(0, 2)), 0u);
    film.Add(4);
    EXPECT_EQ(film.Read().faults, strict::Faults{});
    EXPECT_EQ(film.Read().pictures.back().sequence.usability->restriction->reordered, 1u);
}

/// Players expect neither B pictures nor fields in a Baseline stream.
TEST(StreamHeaders, KeepWhatBaselinePromises) {
    TellingFilm film({.width = kWidth, .height = kHeight, .profile = 66});
    ASSERT_EQ(film.encoder.SetParameters(VideoEncoder::kPictures, encode_test::PictureSettings(0, 2)), 0u);
    EXPECT_EQ(film.Give({.part = VideoEncoder::Part::TopField}), VideoEncoder::kFailed);
    film.Add(6);
    const strict::h264::Stream stream = film.Read();
    EXPECT_EQ(stream.faults, strict::Faults{});
    ASSERT_EQ(stream.pictures.size(), 6u);
    constexpr uint32_t kIsConstrained = 0x40;  // many players support only the constrained profile
    EXPECT_EQ(stream.pictures[0].sequence.constraints, kIsConstrained);
}

/// Pictures have several slices, so that players lose less of a damaged one.
TEST(StreamHeaders, TellOfEachSlice) {
    constexpr uint32_t kInSlice = 47, kBlocks = 300;
    TellingFilm film;
    const ApplicationRecord settings(132, {{12, 1}, {32, 60}, {60, kInSlice}});
    ASSERT_EQ(film.encoder.SetParameters(VideoEncoder::kPictures, settings), 0u);
    film.Add(4);
    const strict::h264::Stream stream = film.Read();
    EXPECT_EQ(stream.faults, strict::Faults{});
    for (const strict::h264::Picture& picture : stream.pictures) {
        EXPECT_EQ(std::ranges::count_if(picture.units, [](uint32_t unit) { return unit <= 5; }),
                  kBlocks / kInSlice + 1);
    }
    film.ExpectAllShown();
}

TEST(StreamHeaders, ChangeInFrontOfIdrPicturesAlone) {
    for (const uint32_t layers : {0, 3}) {
        for (const bool asks : {false, true}) {
            SCOPED_TRACE(testing::Message() << layers << " layers" << (asks ? ", asked for" : ""));
            TellingFilm film({.width = kWidth, .height = kHeight, .layers = layers});
            const ApplicationRecord pattern(60, {{4, 1}, {12, layers - 1}});
            if (layers != 0) {
                ASSERT_EQ(film.encoder.SetParameters(VideoEncoder::kLayers, pattern), 0u);
            }
            const ApplicationRecord settings(132, {{12, 1}, {32, 0}, {40, asks ? 0 : 3}});
            ASSERT_EQ(film.encoder.SetParameters(VideoEncoder::kPictures, settings), 0u);
            ASSERT_EQ(film.Tell({{kTiming, 1}}), 0u);
            film.Add(5);
            film.SetRate(60, layers != 0 ? 4 : 1);  // the lowest of three layers has every fourth picture
            film.Add(1, {.insertsHeaders = asks});
            film.Add(8);
            const strict::h264::Stream stream = film.Read();
            EXPECT_EQ(stream.faults, strict::Faults{});
            EXPECT_EQ(stream.pictures.size(), 14u);
            EXPECT_EQ(stream.pictures.back().sequence.usability->PicturesPerSecond(), 60.0);
        }
    }
}

/// Applications may leave the length fields undefined if there are no HRD parameters.
TEST(StreamHeaders, StayWhereOnlyUnusedLengthsChange) {
    for (const uint32_t structure : {0, 1}) {
        TellingFilm film;
        for (const uint32_t length : {0, 23, 0, 9}) {
            const ApplicationRecord::Words words{{kStructure, structure},
                                                 {kLengths, length},
                                                 {kLengths + 4, length},
                                                 {kLengths + 8, length},
                                                 {kLengths + 12, length}};
            ASSERT_EQ(film.Tell(words), 0u);
            film.Add(2);
        }
        const strict::h264::Stream stream = film.Read();
        EXPECT_EQ(stream.faults, strict::Faults{});
        EXPECT_EQ(std::ranges::count(stream.pictures, true, &strict::h264::Picture::isIdr), 1);
    }
}

/// No picture was coded with the changed setting, so no new header is needed.
TEST(StreamHeaders, StayWhereChangesAreTakenBack) {
    TellingFilm film;
    film.Add(2);
    for (const uint32_t isOther : {1, 0}) {
        const ApplicationRecord settings(132, {{4, 1}, {12, !isOther}, {84, 2 * isOther}});
        ASSERT_EQ(film.encoder.SetParameters(VideoEncoder::kPictures, settings), 0u);
        ASSERT_EQ(film.Tell({{kStructure, isOther}, {kBuffer, isOther}}), 0u);
    }
    film.Add(2);
    const strict::h264::Stream stream = film.Read();
    EXPECT_EQ(stream.faults, strict::Faults{});
    EXPECT_EQ(std::ranges::count(stream.pictures, true, &strict::h264::Picture::isIdr), 1);
}

/// The only picture that came with the changed setting was refused.
TEST(StreamHeaders, StayWhereChangesAreTakenBackAfterARefusedPicture) {
    TellingFilm film({.width = kWidth, .height = kHeight, .layers = 3});
    film.Add(2);
    ASSERT_EQ(film.Tell({{kStructure, 1}}), 0u);
    EXPECT_EQ(film.Give({.part = VideoEncoder::Part::TopField}), VideoEncoder::kFailed);
    ASSERT_EQ(film.Tell({{kStructure, 0}}), 0u);
    film.Add(2);
    const strict::h264::Stream stream = film.Read();
    EXPECT_EQ(stream.faults, strict::Faults{});
    EXPECT_EQ(std::ranges::count(stream.pictures, true, &strict::h264::Picture::isIdr), 1);
}

/// No header was written with the changed values, so no new one is needed.
TEST(StreamHeaders, StayWhereWhatTheyTellIsTakenBack) {
    TellingFilm film;
    film.Add(2);
    for (const uint32_t isOther : {1, 0}) {
        constexpr uint32_t kCrop = 44, kHeaderPeriod = 40;
        const ApplicationRecord settings(132, {{12, 1}, {kHeaderPeriod, 2}, {kCrop, isOther}});
        ASSERT_EQ(film.encoder.SetParameters(VideoEncoder::kPictures, settings), 0u);
        ASSERT_EQ(film.Tell({{kSignal, isOther}}), 0u);
    }
    film.Add(5);
    const strict::h264::Stream stream = film.Read();
    EXPECT_EQ(stream.faults, strict::Faults{});
    EXPECT_EQ(std::ranges::count(stream.pictures, true, &strict::h264::Picture::isIdr), 1);
}

/// Only streams that promise the output order need another header for B pictures.
TEST(StreamHeaders, ChangeForNoBPictures) {
    TellingFilm film;
    film.Add(2);
    const ApplicationRecord settings(132, {{4, 1 << 7}, {12, 1}, {44, 2}, {112, 1}});
    ASSERT_EQ(film.encoder.SetParameters(VideoEncoder::kPictures, settings), 0u);
    film.Add(5);
    const strict::h264::Stream stream = film.Read();
    EXPECT_EQ(stream.faults, strict::Faults{});
    EXPECT_EQ(std::ranges::count(stream.pictures, true, &strict::h264::Picture::isIdr), 1);
}

/// The header tells whether frame numbers may have gaps.
TEST(StreamHeaders, ChangeWithTheLayersBehindAnIdrPictureAlone) {
    TellingFilm film({.width = kWidth, .height = kHeight, .layers = 3});
    film.Add(6);
    for (const uint32_t highest : {0, 2}) {
        const ApplicationRecord pattern(60, {{4, 1}, {12, highest}});
        ASSERT_EQ(film.encoder.SetParameters(VideoEncoder::kLayers, pattern), 0u);
        film.Add(5);
        film.Add(1, {.insertsHeaders = true});
    }
    EXPECT_EQ(film.Read().faults, strict::Faults{});
}

/// A viewer that drops the upper layers sees gaps in the frame numbers.
TEST(StreamHeaders, TellOfLayersThatBeginLater) {
    TellingFilm film({.width = kWidth, .height = kHeight, .layers = 4});
    ASSERT_EQ(film.encoder.SetParameters(VideoEncoder::kPictures, encode_test::PictureSettings(0, 0)), 0u);
    for (const uint32_t highest : {0, 1, 3, 0, 2}) {
        ASSERT_EQ(film.encoder.SetParameters(VideoEncoder::kLayers, ApplicationRecord(60, {{12, highest}})),
                  0u);
        for (int pattern = 0; pattern < 3; ++pattern) {
            film.Add(1u << highest);
            film.pictures.resize(film.pictures.size() - (1u << highest) + 1);
        }
    }
    const strict::h264::Stream stream = film.Read();
    EXPECT_EQ(stream.faults, strict::Faults{});
    EXPECT_EQ(std::ranges::count(stream.pictures, true, &strict::h264::Picture::isIdr), 2)
        << "once is enough";
}

/// New layers and new headers that were set before the same picture need one IDR picture, not two.
TEST(StreamHeaders, ChangeOnceForLayersAndHeadersTogether) {
    TellingFilm film({.width = kWidth, .height = kHeight, .layers = 4});
    ASSERT_EQ(film.encoder.SetParameters(VideoEncoder::kPictures, encode_test::PictureSettings(0, 0)), 0u);
    const auto setLayers = [&](uint32_t highest) {
        const ApplicationRecord pattern(60, {{4, 1}, {12, highest}, {52, 1}});
        ASSERT_EQ(film.encoder.SetParameters(VideoEncoder::kLayers, pattern), 0u);
    };
    setLayers(0);
    film.Add(3);
    ASSERT_EQ(film.Tell({{kStructure, 1}}), 0u);
    setLayers(2);
    film.Add(16);
    const strict::h264::Stream stream = film.Read();
    EXPECT_EQ(stream.faults, strict::Faults{});
    EXPECT_EQ(std::ranges::count(stream.pictures, true, &strict::h264::Picture::isIdr), 2);
}

/// Players that join at an intra refresh cycle have other pictures in the DPB, or none.
TEST(StreamHeaders, LetPlayersBeginWithAWave) {
    constexpr uint32_t kPeriod = 9, kBlocks = 45, kWave = 7;  // three of 20 columns with each picture
    sim::ByteList spliced, rest;
    for (const uint32_t first : {100u, 0u}) {
        TellingFilm film;
        const ApplicationRecord settings(132, {{4, 1 << 6}, {12, 1}, {32, kPeriod}, {68, 6}, {108, kBlocks}});
        ASSERT_EQ(film.encoder.SetParameters(VideoEncoder::kPictures, settings), 0u);
        film.next = first;
        film.Add(2 * kPeriod);
        const auto begin = film.pictures.begin() + (first == 0 ? kPeriod : 0);
        for (auto picture = begin; picture != begin + kPeriod; ++picture) {
            spliced.insert(spliced.end(), picture->begin(), picture->end());
            if (first == 0) rest.insert(rest.end(), picture->begin(), picture->end());
        }
    }
    const strict::h264::Stream joined = strict::h264::Read(rest);
    EXPECT_EQ(joined.faults, strict::Faults{});
    EXPECT_EQ(joined.pictures.at(0).recoveryFrames, kWave - 1);
    const std::vector<sim::Frame> shown = sim::DecodeH264(spliced);
    ASSERT_EQ(shown.size(), 2 * kPeriod);
    EXPECT_NE(shown[kPeriod], DrawPicture(kPeriod));
    for (uint32_t i = kPeriod + kWave - 1; i < 2 * kPeriod; ++i) EXPECT_EQ(shown[i], DrawPicture(i)) << i;
}

/// An intra refresh cycle that begins during the last one is as complete as any other, also if the frame rate
/// changes in between.
TEST(StreamHeaders, LetPlayersBeginWhereWavesMeet) {
    constexpr uint32_t kIdrPeriod = 7, kIPeriod = 5, kChange = 16, kPictures = 20;
    for (const uint32_t wave : {2u, 3u}) {
        SCOPED_TRACE(wave);
        const uint32_t blocks = wave == 2 ? 165 : 105;  // 11 or 7 of 20 columns with each picture
        const uint32_t joined = 14 + wave;              // the periods begin with pictures 14 and 15
        sim::ByteList spliced;
        for (const uint32_t first : {100u, 0u}) {
            TellingFilm film;
            const ApplicationRecord settings(
                132, {{4, 1 << 6}, {12, 1}, {32, kIdrPeriod}, {36, kIPeriod}, {68, 6}, {108, blocks}});
            ASSERT_EQ(film.encoder.SetParameters(VideoEncoder::kPictures, settings), 0u);
            film.SetRate(30, 1);
            film.next = first;
            film.Add(kChange);
            film.SetRate(30, 1, 900'000);
            film.Add(kPictures - kChange);
            const std::span all(film.pictures);
            for (const sim::ByteList& picture : first == 0 ? all.subspan(joined) : all.first(joined))
                spliced.insert(spliced.end(), picture.begin(), picture.end());
            if (first == 0) {
                const strict::h264::Picture picture = film.Read().pictures.at(joined);
                EXPECT_EQ(picture.recoveryFrames, wave - 1);
                EXPECT_EQ(std::ranges::count(picture.units, 7u), 1) << "for those who have no headers yet";
            }
        }
        const std::vector<sim::Frame> shown = sim::DecodeH264(spliced);
        ASSERT_EQ(shown.size(), kPictures);
        for (uint32_t i = joined + wave - 1; i < kPictures; ++i) EXPECT_EQ(shown[i], DrawPicture(i)) << i;
    }
}

/// Without periods, as in streams to displays, intra refresh never pauses.
TEST(StreamHeaders, LetPlayersBeginWithEachWave) {
    constexpr uint32_t kBlocks = 45, kWave = 7;  // three of 20 columns with each picture
    TellingFilm film;
    const ApplicationRecord settings(132, {{4, 1 << 6}, {12, 1}, {32, 0}, {68, 6}, {108, kBlocks}});
    ASSERT_EQ(film.encoder.SetParameters(VideoEncoder::kPictures, settings), 0u);
    film.Add(4 * kWave);
    const strict::h264::Stream stream = film.Read();
    EXPECT_EQ(stream.faults, strict::Faults{});
    for (size_t i = 1; i < stream.pictures.size(); ++i)
        EXPECT_EQ(stream.pictures[i].recoveryFrames.has_value(), i % kWave == 0) << i;
}

/// For a new viewer, the application may request a key picture also during intra refresh.
TEST(StreamHeaders, LetApplicationsAskForWholePicturesDuringWaves) {
    constexpr uint32_t kBlocks = 45, kWave = 7,
                       kAsked = 3 * kWave + 3;  // three of 20 columns with each picture
    for (const auto type : {VideoEncoder::Type::Idr, VideoEncoder::Type::I}) {
        SCOPED_TRACE(static_cast<uint32_t>(type));
        TellingFilm film;
        const ApplicationRecord settings(132, {{4, 1 << 6}, {12, 1}, {32, 0}, {68, 6}, {108, kBlocks}});
        ASSERT_EQ(film.encoder.SetParameters(VideoEncoder::kPictures, settings), 0u);
        film.Add(kAsked);
        film.Add(1, {.type = type, .insertsHeaders = true});
        film.Add(3 * kWave);
        const strict::h264::Stream stream = film.Read();
        EXPECT_EQ(stream.faults, strict::Faults{});
        ASSERT_EQ(stream.pictures.size(), film.pictures.size());
        EXPECT_TRUE(stream.pictures[kAsked].isIntra);
        EXPECT_EQ(stream.pictures[kAsked].isIdr, type == VideoEncoder::Type::Idr);
        for (size_t i = 1; i < stream.pictures.size(); ++i)
            EXPECT_EQ(stream.pictures[i].recoveryFrames.has_value(), i % kWave == 0) << i;
        sim::ByteList seen;
        for (size_t i = kAsked; i < film.pictures.size(); ++i)
            seen.insert(seen.end(), film.pictures[i].begin(), film.pictures[i].end());
        if (type != VideoEncoder::Type::Idr) continue;
        const std::vector<sim::Frame> shown = sim::DecodeH264(seen);
        ASSERT_EQ(shown.size(), 1 + 3 * kWave);
        for (uint32_t i = 0; i < shown.size(); ++i) EXPECT_EQ(shown[i], DrawPicture(kAsked + i)) << i;
    }
}

/// Without this promise in the VUI, players delay the output by as many pictures as the level allows.
TEST(StreamHeaders, HavePlayersShowEachPictureAtOnceWhereLatencyIsLow) {
    for (const uint32_t layers : {0, 3}) {
        TellingFilm film({.width = kWidth, .height = kHeight, .layers = layers, .hasLowLatency = true});
        film.Add(3);
        const strict::h264::Stream stream = film.Read();
        EXPECT_EQ(stream.faults, strict::Faults{});
        const auto& usability = stream.pictures.at(0).sequence.usability;
        ASSERT_TRUE(usability && usability->restriction);
        EXPECT_EQ(usability->restriction->reordered, 0u);
        EXPECT_EQ(usability->restriction->buffered, stream.pictures[0].sequence.referenceFrames);
    }
}

/// pic_order_cnt_type 0, and 2, which follows from the frame numbers.
TEST(StreamHeaders, CountPicturesAsTheApplicationWants) {
    for (const uint32_t order : {0, 2}) {
        for (const uint32_t layers : {0, 3}) {
            SCOPED_TRACE(testing::Message() << order << ", layers " << layers);
            TellingFilm film({.width = kWidth, .height = kHeight, .layers = layers});
            const ApplicationRecord settings(132, {{4, 1}, {12, 1}, {84, order}});
            ASSERT_EQ(film.encoder.SetParameters(VideoEncoder::kPictures, settings), 0u);
            film.Add(9);
            const strict::h264::Stream stream = film.Read();
            EXPECT_EQ(stream.faults, strict::Faults{});
            EXPECT_EQ(stream.pictures.at(0).sequence.orderType, order);
            film.ExpectAllShown();
        }
    }
}

}  // namespace
}  // namespace mmd::first::stream_headers_test
