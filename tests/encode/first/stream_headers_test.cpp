#include <algorithm>
#include <gtest/gtest.h>
#include <span>
#include <vector>

#include "encode/film.h"
#include "encode/first/record_fields.h"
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
using namespace encode_test::record_fields;
using sim::ApplicationRecord;
using sim::VideoEncoder;

// An `ApplicationRecord` has a size in bytes, and 32-bit values at byte offsets.

constexpr auto kUsability = static_cast<VideoEncoder::ParameterItem>(5);  // VUI parameters, as settings
constexpr uint32_t kUsabilityBytes = 544;
/// Byte offsets in the application's record of VUI parameters. Fields that end in "Info" say whether others
/// are valid.
enum UsabilityField : size_t {
    kAspectInfo = 8,   // aspect_ratio_info_present_flag
    kAspect = 12,      // aspect_ratio_idc
    kSignalInfo = 32,  // video_signal_type_present_flag
    kFullRange = 40,
    kColorInfo = 44,  // colour_description_present_flag
    kPrimaries = 48,
    kMatrix = 56,
    kTimingInfo = 72,  // timing_info_present_flag
    kTimeScale = 80,
    kBufferInfo = 88,        // nal_hrd_parameters_present_flag
    kRateScale = 96,         // bit_rate_scale: unit of the bit rate, 64 << scale bits per second
    kSizeScale = 100,        // cpb_size_scale: unit of the buffer size, 16 << scale bits
    kBufferSize = 232,       // cpb_size_value_minus1
    kLengths = 488,          // initial_cpb_removal_delay_length_minus1 and the three lengths after it
    kStructureInfo = 508,    // pic_struct_present_flag: pictures have timing messages
    kRestrictionInfo = 512,  // bitstream_restriction_flag
    kLongestVector = 528,    // log2_max_mv_length_horizontal
    kReordered = 536,        // max_num_reorder_frames
    kBuffered = 540,         // max_dec_frame_buffering
};

/// An application that encodes pictures, and chooses the stream's VUI parameters and SEI messages.
class HeaderFilm {
public:
    explicit HeaderFilm(const VideoEncoder::Properties& properties = {.width = kWidth, .height = kHeight})
        : encoder(dx9_, properties), properties_(properties) {
        surface_ = dx9_.CreateSurface({.width = properties.width, .height = properties.height});
    }

    /// Encodes the next picture. Returns the encoder's status.
    uint32_t Encode(const VideoEncoder::Request& request) {
        sim::DrawFrame(dx9_.View(surface_), DrawPicture(next++, properties_.width, properties_.height));
        return encoder.Encode(surface_, request);
    }
    /// Encodes an RGB picture with two colours.
    uint32_t EncodeRgb() {
        const sim::SurfaceHandle picture = dx9_.CreateSurface(
            {.width = properties_.width, .height = properties_.height, .format = sim::kArgb8888});
        encode_test::DrawTwoColors(dx9_.View(picture));
        return encoder.Encode(picture);
    }
    /// Encodes `count` pictures and fetches their outputs.
    void Add(uint32_t count, const VideoEncoder::Request& request = {}) {
        for (uint32_t i = 0; i < count; ++i) {
            ASSERT_EQ(Encode(request), 0u);
            for (const VideoEncoder::Output& output : encoder.Take()) pictures.push_back(output.data);
        }
    }
    /// Settings of a variable bit rate: the frame rate, bits per second, and the size of the decoder's
    /// buffer.
    static ApplicationRecord RateRecord(uint32_t numerator, uint32_t denominator, uint32_t target,
                                        uint32_t peak, uint32_t bufferBits = 1'000'000) {
        return ApplicationRecord(kLongRateSettingsBytes, {{kMethod, kVariableRate},
                                                          {kBitRate, target},
                                                          {kPeakBitRate, peak},
                                                          {kFrameRateNumerator, numerator},
                                                          {kFrameRateDenominator, denominator},
                                                          {kBufferBits, bufferBits}});
    }
    void SetRate(uint32_t numerator, uint32_t denominator, uint32_t target = 1'000'000,
                 uint32_t peak = 2'000'000) {
        const ApplicationRecord rate = RateRecord(numerator, denominator, target, peak);
        ASSERT_EQ(encoder.SetParameters(VideoEncoder::kRate, rate), 0u);
    }
    /// Changes VUI parameters.
    uint32_t SetVui(ApplicationRecord::Words words) {
        return encoder.SetParameters(kUsability, ChangedUsability(words));
    }
    /// Changes rate settings and VUI parameters in one call.
    void SetRateAndVui(ApplicationRecord rate, ApplicationRecord::Words words) {
        ApplicationRecord usability = ChangedUsability(words);
        EncodeH264Items::Item items[]{{.kind = kUsability, .record = usability.Address()},
                                      {.kind = VideoEncoder::kRate, .record = rate.Address()}};
        ApplicationRecord in(sizeof(EncodeH264Items), {{kCount, 2}}), out(kNumberBytes);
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
    /// Expects that a decoder shows all pictures in their order.
    void ExpectAllShown() const {
        const std::vector<sim::Frame> shown = sim::DecodeH264(Stream());
        ASSERT_EQ(shown.size(), next);
        for (uint32_t i = 0; i < next; ++i) EXPECT_EQ(shown[i], DrawPicture(i)) << i;
    }

private:
    ApplicationRecord ChangedUsability(ApplicationRecord::Words words) {
        constexpr uint32_t kGetUsability = 18;  // a command
        constexpr size_t kAddress = 8;  // offset of the address to which the command writes the parameters
        ApplicationRecord record(kUsabilityBytes), in(kNumberBytes), out(kNumberBytes);
        out.Put(kAddress, record.Address());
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

/// The size isn't a multiple of whole macroblocks, so it needs a crop. Bit rate and buffer size are signalled
/// in units of 1024 bits, unless the application changes that.
TEST(H264Stream, SignalsSizeFrameRateColorsAndBufferSize) {
    for (const uint32_t profile : {66, 77, 100}) {
        SCOPED_TRACE(testing::Message() << "profile_idc " << profile);
        HeaderFilm film({.width = 326, .height = 246, .profile = profile, .level = 21});
        film.SetRate(30'000, 1001);
        constexpr uint32_t kBt709 = 1;
        ASSERT_EQ(
            film.SetVui(
                {{kSignalInfo, 1}, {kFullRange, 1}, {kColorInfo, 1}, {kPrimaries, kBt709}, {kBufferInfo, 1}}),
            0u);
        film.Add(3);

        // Size, profile and level in the SPS, then frame rate, colours and buffer in its VUI.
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
        EXPECT_NEAR(static_cast<double>(buffer.bitRate), 2'000'000, 1024) << "the signalled rate is the peak";
        EXPECT_FALSE(buffer.isConstant);
        const auto& messages = stream.pictures[0].messages;
        const auto first =
            std::ranges::find(messages, strict::h264::kBufferingPeriod, &strict::Message::type);
        ASSERT_NE(first, messages.end());
        // The initial delay and its offset add up to the time in which the buffer fills up.
        sim::BitReader period(first->payload);
        period.Unsigned();  // seq_parameter_set_id
        const double ticks = period.Bits(24) + period.Bits(24);
        EXPECT_NEAR(ticks / 90'000 * static_cast<double>(buffer.bitRate),
                    static_cast<double>(buffer.bufferBits), 2000);  // as both are rounded to their units
    }
}

/// Applications choose the units of rate and buffer size, and then change the rate. The signalled values may
/// differ from the settings by one unit: 64 << scale bits per second, and 16 << scale bits.
TEST(H264Stream, SignalsNewBitRatesInTheUnitsThatTheApplicationChose) {
    for (const uint32_t scale : {0, 4, 8}) {
        SCOPED_TRACE(testing::Message() << "scale " << scale);
        HeaderFilm film;
        ASSERT_EQ(film.SetVui({{kBufferInfo, 1}, {kRateScale, scale}, {kSizeScale, scale}}), 0u);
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
TEST(H264Stream, SignalsTheSameBitRateWhenTheApplicationChangesItsUnits) {
    for (const uint32_t layers : {0, 3}) {
        SCOPED_TRACE(testing::Message() << "layers " << layers);
        HeaderFilm film({.width = kWidth, .height = kHeight, .layers = layers});
        const auto setUnits = [&](uint32_t scale) {
            ASSERT_EQ(film.SetVui({{kBufferInfo, 1}, {kRateScale, scale}, {kSizeScale, scale}}), 0u);
        };
        // Expects these values in the headers of a new IDR picture.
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
        // The units change after the rate, and the rate after the units. The peak is what is signalled.
        film.SetRate(30, 1, /*target=*/5'000'000, /*peak=*/10'000'000);
        setUnits(0);
        expectSignaled(10'000'000, 1'000'000, 0);
        setUnits(8);
        expectSignaled(10'000'000, 1'000'000, 8);
        film.SetRate(30, 1, /*target=*/3'000'000, /*peak=*/6'000'000);
        expectSignaled(6'000'000, 1'000'000, 8);

        // Rate, buffer size and units change in one call.
        film.SetRateAndVui(
            HeaderFilm::RateRecord(30, 1, /*target=*/4'000'000, /*peak=*/8'000'000, /*bufferBits=*/2'000'000),
            {{kRateScale, 2}, {kSizeScale, 2}});
        expectSignaled(8'000'000, 2'000'000, 2);
        // Settings with a fixed quantiser have no bit rate, so the stream still signals the last one.
        ASSERT_EQ(film.encoder.SetParameters(
                      VideoEncoder::kRate, ApplicationRecord(kLongRateSettingsBytes, {{kMethod, kFixedQp}})),
                  0u);
        setUnits(5);
        expectSignaled(8'000'000, 2'000'000, 5);
        // The application may also signal a buffer size of its own: 499 + 1 units of 16 << 6 = 1024 bits.
        ASSERT_EQ(film.SetVui({{kSizeScale, 6}, {kBufferSize, 499}}), 0u);
        expectSignaled(8'000'000, 500 * 1024, 5);
    }
}

/// The stream must signal the colour space to which RGB was converted, also if a copy of the picture is
/// encoded, as with B frames.
TEST(H264Stream, SignalsTheColorSpaceToWhichRgbWasConverted) {
    constexpr uint32_t kBt709 = 1;
    // Y, Cb and Cr of red 200, green 60 and blue 30, in full and in studio range.
    constexpr int kFull[]{88, 97, 199}, kLimited[]{91, 101, 191};
    for (const uint32_t bFrames : {0, 2}) {
        for (const uint32_t fullRange : {0, 1}) {
            SCOPED_TRACE(testing::Message() << bFrames << " B frames, video_full_range_flag " << fullRange);
            HeaderFilm film;
            ASSERT_EQ(film.encoder.SetParameters(VideoEncoder::kPictures,
                                                 encode_test::PictureSettings(/*idrPeriod=*/0, bFrames)),
                      0u);
            ASSERT_EQ(
                film.SetVui({{kSignalInfo, 1}, {kFullRange, fullRange}, {kColorInfo, 1}, {kMatrix, kBt709}}),
                0u);
            ASSERT_EQ(film.EncodeRgb(), 0u);
            const std::vector<VideoEncoder::Output> outputs = film.encoder.Take();
            ASSERT_EQ(outputs.size(), 1u);
            const std::vector<sim::Frame> shown = sim::DecodeH264(outputs[0].data);
            ASSERT_EQ(shown.size(), 1u);
            const auto usability = strict::h264::Read(outputs[0].data).pictures.at(0).sequence.usability;
            EXPECT_EQ(usability->topChroma, 1u) << "chroma is sited between the pixels";
            for (size_t plane = 0; plane < 3; ++plane)
                EXPECT_NEAR(shown[0].planes[plane][0], (fullRange != 0 ? kFull : kLimited)[plane], 2);

            // A changed colour space is signalled before the first picture that has it.
            if (bFrames != 0) continue;
            ASSERT_EQ(
                film.SetVui(
                    {{kSignalInfo, 1}, {kFullRange, 1 - fullRange}, {kColorInfo, 1}, {kMatrix, kBt709}}),
                0u);
            ASSERT_EQ(film.EncodeRgb(), 0u);
            const std::vector<VideoEncoder::Output> next = film.encoder.Take();
            ASSERT_EQ(next.size(), 1u);
            ASSERT_EQ(sim::DecodeH264(next[0].data).size(), 1u);
        }
    }
}

/// The application sets a timecode before each picture. With B frames, pictures are coded in another order.
TEST(H264Stream, CarriesTheTimecodeOfEachPicture) {
    constexpr uint32_t kPictureTiming = 1, kSeconds = 59, kMinutes = 54, kHours = 23;
    for (const uint32_t bFrames : {0, 2}) {
        SCOPED_TRACE(testing::Message() << bFrames << " B frames");
        HeaderFilm film;
        ASSERT_EQ(film.encoder.SetParameters(VideoEncoder::kPictures,
                                             encode_test::PictureSettings(/*idrPeriod=*/0, bFrames)),
                  0u);
        ASSERT_EQ(film.SetVui({{kStructureInfo, 1}}), 0u);
        constexpr uint32_t kPictures = 7;
        for (uint32_t i = 0; i < kPictures; ++i) {
            constexpr auto kTime = static_cast<VideoEncoder::ParameterItem>(EncodeH264Items::kPictureTiming);
            constexpr size_t kIsOn = 8, kHasClock = 24, kClock = 36, kTimes = 48;  // offsets in the record
            constexpr uint32_t kFullTimestamp = 1 << 8, kFrameNumberShift = 11;
            const ApplicationRecord time(72, {{kIsOn, 1},
                                              {kHasClock, 1},
                                              {kClock, kFullTimestamp | i << kFrameNumberShift},
                                              {kTimes, kSeconds | kMinutes << 6 | kHours << 12}});
            ASSERT_EQ(film.encoder.SetParameters(kTime, time), 0u);
            film.Add(1);
        }
        ASSERT_EQ(film.encoder.Finish(), 0u);
        for (const VideoEncoder::Output& output : film.encoder.Take()) film.pictures.push_back(output.data);
        const strict::h264::Stream stream = film.Read();
        EXPECT_EQ(stream.faults, strict::Faults{});
        ASSERT_EQ(stream.pictures.size(), kPictures);
        for (const strict::h264::Picture& picture : stream.pictures) {
            const auto message = std::ranges::find(picture.messages, kPictureTiming, &strict::Message::type);
            ASSERT_NE(message, picture.messages.end());
            sim::BitReader bits(message->payload);
            EXPECT_EQ(bits.Bits(4), 0u) << "pic_struct: a frame";
            ASSERT_TRUE(bits.Flag()) << "clock_timestamp_flag";
            bits.Skip(2 + 1 + 5);  // ct_type, nuit_field_based_flag, counting_type
            EXPECT_TRUE(bits.Flag()) << "full_timestamp_flag";
            bits.Skip(2);  // discontinuity_flag, cnt_dropped_flag
            EXPECT_EQ(bits.Bits(8), picture.order / 2) << "n_frames";
            EXPECT_EQ(bits.Bits(6), kSeconds);
            EXPECT_EQ(bits.Bits(6), kMinutes);
            EXPECT_EQ(bits.Bits(5), kHours);
        }
    }
}

/// Some players show nothing if a value is invalid.
TEST(H264Stream, RefusesHeaderValuesThatTheStandardForbids) {
    HeaderFilm film;
    EXPECT_EQ(film.SetVui({{kAspectInfo, 1}, {kAspect, 99}}), VideoEncoder::kFailed);
    EXPECT_EQ(film.SetVui({{kTimingInfo, 1}, {kTimeScale, 0}}), VideoEncoder::kFailed);
    for (const size_t field : {kLongestVector, kReordered, kBuffered}) {  // 16 at most
        EXPECT_EQ(film.SetVui({{kRestrictionInfo, 1}, {field, 17}}), VideoEncoder::kFailed) << field;
    }
    for (size_t length = kLengths; length < kLengths + 16; length += 4) {  // 31 at most, in five bits
        EXPECT_EQ(film.SetVui({{kBufferInfo, 1}, {length, 32}}), VideoEncoder::kFailed) << length;
    }
    EXPECT_EQ(film.SetVui({{kBufferInfo, 1}, {kBufferSize, UINT32_MAX}}), VideoEncoder::kFailed);
    // Crops in pixel pairs that leave no pixel. The second value completes the first one to the whole width
    // or height, for the largest one by an overflow of 32 bits.
    constexpr uint32_t kPair = 2;
    // The first of two opposite sides as an index of the crop's fields, and the largest crop that leaves a
    // pair.
    for (const auto& [side, most] : {std::pair{0u, kWidth / kPair - 1}, {2u, kHeight / kPair - 1}}) {
        for (const uint32_t first : {0u, most, UINT32_MAX}) {
            const ApplicationRecord crop(
                kPictureSettingsBytes,
                {{kCabac, 1}, {kCropLeft + 4 * side, first}, {kCropLeft + 4 * side + 4, most + 1 - first}});
            EXPECT_EQ(film.encoder.SetParameters(VideoEncoder::kPictures, crop), VideoEncoder::kFailed);
        }
    }
    // If the application declares too small a DPB, the size follows from the pictures.
    ASSERT_EQ(film.SetVui({{kRestrictionInfo, 1}, {kBuffered, 0}}), 0u);
    film.Add(2);
    ASSERT_EQ(film.encoder.SetParameters(VideoEncoder::kPictures,
                                         encode_test::PictureSettings(/*idrPeriod=*/0, /*bFrames=*/2)),
              0u);
    film.Add(4);
    EXPECT_EQ(film.Read().faults, strict::Faults{});
    EXPECT_EQ(film.Read().pictures.back().sequence.usability->restriction->reordered, 1u)
        << "the frame that is coded before its B frames, but shown after them";
}

/// The Baseline profile has neither B pictures nor fields. The settings ask for B frames, which are then
/// ignored.
TEST(H264Stream, HasNoBFramesOrFieldsInBaselineProfile) {
    HeaderFilm film({.width = kWidth, .height = kHeight, .profile = kBaseline});
    ASSERT_EQ(film.encoder.SetParameters(VideoEncoder::kPictures,
                                         encode_test::PictureSettings(/*idrPeriod=*/0, /*bFrames=*/2)),
              0u);
    EXPECT_EQ(film.Encode({.part = VideoEncoder::Part::TopField}), VideoEncoder::kFailed);
    film.Add(6);
    const strict::h264::Stream stream = film.Read();
    EXPECT_EQ(stream.faults, strict::Faults{});
    ASSERT_EQ(stream.pictures.size(), 6u);
    constexpr uint32_t kIsConstrained = 0x40;  // constraint_set1_flag: many players support only that profile
    EXPECT_EQ(stream.pictures[0].sequence.constraints, kIsConstrained);
}

/// Pictures have several slices, so that players lose less of a damaged one.
TEST(H264Stream, HasSlicesWithTheChosenNumberOfMacroblocks) {
    constexpr uint32_t kInSlice = 47, kInPicture = 300;  // macroblocks
    constexpr uint32_t kLastSliceType = 5;               // nal_unit_type of slices: 1 to 5
    HeaderFilm film;
    const ApplicationRecord settings(kPictureSettingsBytes,
                                     {{kCabac, 1}, {kIdrPeriod, 60}, {kMacroblocksPerSlice, kInSlice}});
    ASSERT_EQ(film.encoder.SetParameters(VideoEncoder::kPictures, settings), 0u);
    film.Add(4);
    const strict::h264::Stream stream = film.Read();
    EXPECT_EQ(stream.faults, strict::Faults{});
    for (const strict::h264::Picture& picture : stream.pictures) {
        EXPECT_EQ(std::ranges::count_if(picture.units, [](uint32_t unit) { return unit <= kLastSliceType; }),
                  kInPicture / kInSlice + 1);  // six whole slices and a shorter one
    }
    film.ExpectAllShown();
}

/// The frame rate in the headers changes during the stream. Decoders accept new parameter sets only before an
/// IDR picture.
TEST(H264Stream, ChangesItsParameterSetsOnlyBeforeIdrPictures) {
    for (const uint32_t layers : {0, 3}) {
        for (const bool asks : {false, true}) {
            SCOPED_TRACE(testing::Message()
                         << layers << " layers"
                         << (asks ? ", the application asks for headers" : ", periodic headers"));
            HeaderFilm film({.width = kWidth, .height = kHeight, .layers = layers});
            const ApplicationRecord pattern(kLayerSettingsBytes,
                                            {{kFlags, kHasWholeUnits}, {kHighestLayer, layers - 1}});
            if (layers != 0) {
                ASSERT_EQ(film.encoder.SetParameters(VideoEncoder::kLayers, pattern), 0u);
            }
            const ApplicationRecord settings(kPictureSettingsBytes,
                                             {{kCabac, 1}, {kIdrPeriod, 0}, {kHeaderPeriod, asks ? 0 : 3}});
            ASSERT_EQ(film.encoder.SetParameters(VideoEncoder::kPictures, settings), 0u);
            ASSERT_EQ(film.SetVui({{kTimingInfo, 1}}), 0u);
            film.Add(5);
            // The rate changes to 60 frames per second. Parameter sets follow with the next picture if the
            // application asks for them, else with the next period of three pictures.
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

/// Applications may leave the lengths of the HRD fields undefined if the stream has none of these fields.
TEST(H264Stream, NeedsNoNewIdrPictureWhenUnusedHrdLengthsChange) {
    for (const uint32_t structure : {0, 1}) {  // pic_struct_present_flag
        HeaderFilm film;
        for (const uint32_t length : {0, 23, 0, 9}) {
            // The four lengths are 32-bit values one after the other.
            const ApplicationRecord::Words words{{kStructureInfo, structure},
                                                 {kLengths, length},
                                                 {kLengths + 4, length},
                                                 {kLengths + 8, length},
                                                 {kLengths + 12, length}};
            ASSERT_EQ(film.SetVui(words), 0u);
            film.Add(2);
        }
        const strict::h264::Stream stream = film.Read();
        EXPECT_EQ(stream.faults, strict::Faults{});
        EXPECT_EQ(std::ranges::count(stream.pictures, true, &strict::h264::Picture::isIdr), 1)
            << "only the first picture";
    }
}

/// Two settings change and change back between two pictures. No picture was coded with the changed ones, so
/// no new header is needed.
TEST(H264Stream, NeedsNoNewIdrPictureWhenSettingsAreChangedAndRestored) {
    HeaderFilm film;
    film.Add(2);
    for (const uint32_t isOther : {1, 0}) {  // other values, then the first ones
        const ApplicationRecord settings(
            kPictureSettingsBytes,
            {{kFlags, kHasPicOrderCntType}, {kCabac, !isOther}, {kPicOrderCntType, 2 * isOther}});
        ASSERT_EQ(film.encoder.SetParameters(VideoEncoder::kPictures, settings), 0u);
        ASSERT_EQ(film.SetVui({{kStructureInfo, isOther}, {kBufferInfo, isOther}}), 0u);
    }
    film.Add(2);
    const strict::h264::Stream stream = film.Read();
    EXPECT_EQ(stream.faults, strict::Faults{});
    EXPECT_EQ(std::ranges::count(stream.pictures, true, &strict::h264::Picture::isIdr), 1)
        << "only the first picture";
}

/// A setting changes, the only picture after that is refused, and the setting changes back.
TEST(H264Stream, NeedsNoNewIdrPictureWhenSettingsAreRestoredAfterARefusedPicture) {
    HeaderFilm film({.width = kWidth, .height = kHeight, .layers = 3});
    film.Add(2);
    ASSERT_EQ(film.SetVui({{kStructureInfo, 1}}), 0u);
    EXPECT_EQ(film.Encode({.part = VideoEncoder::Part::TopField}), VideoEncoder::kFailed);
    ASSERT_EQ(film.SetVui({{kStructureInfo, 0}}), 0u);
    film.Add(2);
    const strict::h264::Stream stream = film.Read();
    EXPECT_EQ(stream.faults, strict::Faults{});
    EXPECT_EQ(std::ranges::count(stream.pictures, true, &strict::h264::Picture::isIdr), 1)
        << "only the first picture";
}

/// Crop and colours change and change back between two pictures. No header was written with the changed
/// values, so no new one is needed.
TEST(H264Stream, NeedsNoNewIdrPictureWhenCropAndColorsAreChangedAndRestored) {
    HeaderFilm film;
    film.Add(2);
    for (const uint32_t isOther : {1, 0}) {  // other values, then the first ones
        const ApplicationRecord settings(kPictureSettingsBytes,
                                         {{kCabac, 1}, {kHeaderPeriod, 2}, {kCropLeft, isOther}});
        ASSERT_EQ(film.encoder.SetParameters(VideoEncoder::kPictures, settings), 0u);
        ASSERT_EQ(film.SetVui({{kSignalInfo, isOther}}), 0u);
    }
    film.Add(5);
    const strict::h264::Stream stream = film.Read();
    EXPECT_EQ(stream.faults, strict::Faults{});
    EXPECT_EQ(std::ranges::count(stream.pictures, true, &strict::h264::Picture::isIdr), 1)
        << "only the first picture";
}

/// Only streams whose VUI promises the number of reordered frames need another header for B frames. The
/// changed crop is signalled with the next parameter sets, which don't come here.
TEST(H264Stream, NeedsNoNewIdrPictureWhenBFramesAreSwitchedOn) {
    HeaderFilm film;
    film.Add(2);
    const ApplicationRecord settings(kPictureSettingsBytes,
                                     {{kFlags, kHasBFrames}, {kCabac, 1}, {kCropLeft, 2}, {kBFrames, 1}});
    ASSERT_EQ(film.encoder.SetParameters(VideoEncoder::kPictures, settings), 0u);
    film.Add(5);
    const strict::h264::Stream stream = film.Read();
    EXPECT_EQ(stream.faults, strict::Faults{});
    EXPECT_EQ(std::ranges::count(stream.pictures, true, &strict::h264::Picture::isIdr), 1)
        << "only the first picture";
}

/// With several temporal layers, the SPS signals that frame numbers may have gaps. When the number of layers
/// changes, that flag may only change with an IDR picture, also where the application asks for headers.
TEST(H264Stream, StaysValidWhenTheNumberOfTemporalLayersChanges) {
    HeaderFilm film({.width = kWidth, .height = kHeight, .layers = 3});
    film.Add(6);
    for (const uint32_t highest : {0, 2}) {  // one layer, then three again
        const ApplicationRecord pattern(kLayerSettingsBytes,
                                        {{kFlags, kHasWholeUnits}, {kHighestLayer, highest}});
        ASSERT_EQ(film.encoder.SetParameters(VideoEncoder::kLayers, pattern), 0u);
        film.Add(5);
        film.Add(1, {.insertsHeaders = true});
    }
    EXPECT_EQ(film.Read().faults, strict::Faults{});
}

/// A viewer that drops the upper layers, as this test does, sees gaps in the frame numbers.
TEST(H264Stream, SignalsFrameNumberGapsWhenTemporalLayersStartLater) {
    HeaderFilm film({.width = kWidth, .height = kHeight, .layers = 4});
    ASSERT_EQ(film.encoder.SetParameters(VideoEncoder::kPictures,
                                         encode_test::PictureSettings(/*idrPeriod=*/0, /*bFrames=*/0)),
              0u);
    for (const uint32_t highest : {0, 1, 3, 0, 2}) {
        ASSERT_EQ(
            film.encoder.SetParameters(VideoEncoder::kLayers,
                                       ApplicationRecord(kLayerSettingsBytes, {{kHighestLayer, highest}})),
            0u);
        for (int pattern = 0; pattern < 3; ++pattern) {
            // Only the lowest layer, the first picture of each pattern, remains.
            film.Add(1u << highest);
            film.pictures.resize(film.pictures.size() - (1u << highest) + 1);
        }
    }
    const strict::h264::Stream stream = film.Read();
    EXPECT_EQ(stream.faults, strict::Faults{});
    EXPECT_EQ(std::ranges::count(stream.pictures, true, &strict::h264::Picture::isIdr), 2)
        << "the first picture, and the one that allows gaps";
}

/// New layers and new headers that are set before the same picture need one IDR picture, not two.
TEST(H264Stream, NeedsOnlyOneIdrPictureWhenLayersAndHeadersChangeTogether) {
    HeaderFilm film({.width = kWidth, .height = kHeight, .layers = 4});
    ASSERT_EQ(film.encoder.SetParameters(VideoEncoder::kPictures,
                                         encode_test::PictureSettings(/*idrPeriod=*/0, /*bFrames=*/0)),
              0u);
    const auto setLayers = [&](uint32_t highest) {
        const ApplicationRecord pattern(
            kLayerSettingsBytes, {{kFlags, kHasWholeUnits}, {kHighestLayer, highest}, {kWholeUnits, 1}});
        ASSERT_EQ(film.encoder.SetParameters(VideoEncoder::kLayers, pattern), 0u);
    };
    // A single layer, then three layers and new headers together. Frame numbers have gaps for viewers without
    // the upper layers, which the SPS has to allow, and `kStructureInfo` changes the SPS as well.
    setLayers(0);
    film.Add(3);
    ASSERT_EQ(film.SetVui({{kStructureInfo, 1}}), 0u);
    setLayers(2);
    film.Add(16);
    const strict::h264::Stream stream = film.Read();
    EXPECT_EQ(stream.faults, strict::Faults{});
    EXPECT_EQ(std::ranges::count(stream.pictures, true, &strict::h264::Picture::isIdr), 2)
        << "the first picture, and the one with the changes";
}

/// A player joins a stream at the start of an intra refresh cycle, with pictures of another stream in its
/// DPB. After the cycle it must show the right pictures.
TEST(H264Stream, IsDecodableFromTheStartOfAnIntraRefreshCycle) {
    constexpr uint32_t kPeriod = 9;
    constexpr uint32_t kBlocks = 45;  // three of 20 columns of macroblocks with each picture,
    constexpr uint32_t kCycle = 7;    // so that a cycle has seven pictures
    // The first half of a stream with other pictures, and the second half of the expected one.
    sim::ByteList spliced, rest;
    for (const uint32_t first : {100u, 0u}) {
        HeaderFilm film;
        const ApplicationRecord settings(kPictureSettingsBytes, {{kFlags, kHasRefreshedMacroblocks},
                                                                 {kCabac, 1},
                                                                 {kIdrPeriod, kPeriod},
                                                                 {kRefreshMode, kIntraRefresh},
                                                                 {kRefreshedMacroblocks, kBlocks}});
        ASSERT_EQ(film.encoder.SetParameters(VideoEncoder::kPictures, settings), 0u);
        film.next = first;  // with another first picture, all pictures of the stream differ
        film.Add(2 * kPeriod);
        const auto begin = film.pictures.begin() + (first == 0 ? kPeriod : 0);
        for (auto picture = begin; picture != begin + kPeriod; ++picture) {
            spliced.insert(spliced.end(), picture->begin(), picture->end());
            if (first == 0) rest.insert(rest.end(), picture->begin(), picture->end());
        }
    }
    // The second half is a valid stream, whose recovery point signals the cycle's last picture.
    const strict::h264::Stream joined = strict::h264::Read(rest);
    EXPECT_EQ(joined.faults, strict::Faults{});
    EXPECT_EQ(joined.pictures.at(0).recoveryFrames, kCycle - 1);
    const std::vector<sim::Frame> shown = sim::DecodeH264(spliced);
    ASSERT_EQ(shown.size(), 2 * kPeriod);
    EXPECT_NE(shown[kPeriod], DrawPicture(kPeriod)) << "the first picture of a cycle can't be complete";
    for (uint32_t i = kPeriod + kCycle - 1; i < 2 * kPeriod; ++i) EXPECT_EQ(shown[i], DrawPicture(i)) << i;
}

/// An intra refresh cycle that begins during the last one is as complete as any other, also if the frame rate
/// changes in between.
TEST(H264Stream, IsDecodableFromAnIntraRefreshCycleThatOverlapsAnother) {
    // Cycles begin with each 7th and each 5th picture. The frame rate changes before picture 16.
    constexpr uint32_t kFirstPeriod = 7, kSecondPeriod = 5, kChange = 16, kPictures = 20;
    for (const uint32_t cycle : {2u, 3u}) {
        SCOPED_TRACE(testing::Message() << cycle << " pictures in a cycle");
        const uint32_t blocks = cycle == 2 ? 165 : 105;  // 11 or 7 of 20 columns with each picture
        // The periods begin with pictures 14 and 15, and the second cycle when the first one has ended.
        const uint32_t joined = 14 + cycle;
        // Another stream up to picture `joined`, and the expected one from there on.
        sim::ByteList spliced;
        for (const uint32_t first : {100u, 0u}) {
            HeaderFilm film;
            const ApplicationRecord settings(kPictureSettingsBytes, {{kFlags, kHasRefreshedMacroblocks},
                                                                     {kCabac, 1},
                                                                     {kIdrPeriod, kFirstPeriod},
                                                                     {kIPeriod, kSecondPeriod},
                                                                     {kRefreshMode, kIntraRefresh},
                                                                     {kRefreshedMacroblocks, blocks}});
            ASSERT_EQ(film.encoder.SetParameters(VideoEncoder::kPictures, settings), 0u);
            film.SetRate(30, 1);
            film.next = first;  // with another first picture, all pictures of the stream differ
            film.Add(kChange);
            film.SetRate(30, 1, /*target=*/900'000);
            film.Add(kPictures - kChange);
            const std::span all(film.pictures);
            for (const sim::ByteList& picture : first == 0 ? all.subspan(joined) : all.first(joined))
                spliced.insert(spliced.end(), picture.begin(), picture.end());
            if (first == 0) {
                constexpr uint32_t kSequenceSet = 7;  // nal_unit_type of an SPS
                const strict::h264::Picture picture = film.Read().pictures.at(joined);
                EXPECT_EQ(picture.recoveryFrames, cycle - 1);
                EXPECT_EQ(std::ranges::count(picture.units, kSequenceSet), 1)
                    << "players that join need the headers";
            }
        }
        const std::vector<sim::Frame> shown = sim::DecodeH264(spliced);
        ASSERT_EQ(shown.size(), kPictures);
        for (uint32_t i = joined + cycle - 1; i < kPictures; ++i) EXPECT_EQ(shown[i], DrawPicture(i)) << i;
    }
}

/// Without periods, as in streams to displays, intra refresh never pauses.
TEST(H264Stream, HasARecoveryPointAtEachContinuousIntraRefreshCycle) {
    constexpr uint32_t kBlocks = 45, kCycle = 7;  // three of 20 columns with each picture, seven pictures
    HeaderFilm film;
    const ApplicationRecord settings(kPictureSettingsBytes, {{kFlags, kHasRefreshedMacroblocks},
                                                             {kCabac, 1},
                                                             {kIdrPeriod, 0},
                                                             {kRefreshMode, kIntraRefresh},
                                                             {kRefreshedMacroblocks, kBlocks}});
    ASSERT_EQ(film.encoder.SetParameters(VideoEncoder::kPictures, settings), 0u);
    film.Add(4 * kCycle);
    const strict::h264::Stream stream = film.Read();
    EXPECT_EQ(stream.faults, strict::Faults{});
    for (size_t i = 1; i < stream.pictures.size(); ++i)
        EXPECT_EQ(stream.pictures[i].recoveryFrames.has_value(), i % kCycle == 0) << i;
}

/// For a new viewer, the application may request a key picture also during intra refresh.
TEST(H264Stream, HasRequestedIntraPicturesAlsoDuringIntraRefresh) {
    constexpr uint32_t kBlocks = 45, kCycle = 7;  // three of 20 columns with each picture, seven pictures
    constexpr uint32_t kAsked = 3 * kCycle + 3;   // number of the requested picture, in the fourth cycle
    for (const auto type : {VideoEncoder::Type::Idr, VideoEncoder::Type::I}) {
        SCOPED_TRACE(type == VideoEncoder::Type::Idr ? "IDR picture" : "I picture");
        HeaderFilm film;
        const ApplicationRecord settings(kPictureSettingsBytes, {{kFlags, kHasRefreshedMacroblocks},
                                                                 {kCabac, 1},
                                                                 {kIdrPeriod, 0},
                                                                 {kRefreshMode, kIntraRefresh},
                                                                 {kRefreshedMacroblocks, kBlocks}});
        ASSERT_EQ(film.encoder.SetParameters(VideoEncoder::kPictures, settings), 0u);
        film.Add(kAsked);
        film.Add(1, {.type = type, .insertsHeaders = true});
        film.Add(3 * kCycle);
        const strict::h264::Stream stream = film.Read();
        EXPECT_EQ(stream.faults, strict::Faults{});
        // The requested picture has its type, and the cycles go on as if there had been no request.
        ASSERT_EQ(stream.pictures.size(), film.pictures.size());
        EXPECT_TRUE(stream.pictures[kAsked].isIntra);
        EXPECT_EQ(stream.pictures[kAsked].isIdr, type == VideoEncoder::Type::Idr);
        for (size_t i = 1; i < stream.pictures.size(); ++i)
            EXPECT_EQ(stream.pictures[i].recoveryFrames.has_value(), i % kCycle == 0) << i;
        // A viewer that joins with the IDR picture sees all pictures from there on.
        sim::ByteList seen;
        for (size_t i = kAsked; i < film.pictures.size(); ++i)
            seen.insert(seen.end(), film.pictures[i].begin(), film.pictures[i].end());
        if (type != VideoEncoder::Type::Idr) continue;
        const std::vector<sim::Frame> shown = sim::DecodeH264(seen);
        ASSERT_EQ(shown.size(), 1 + 3 * kCycle);
        for (uint32_t i = 0; i < shown.size(); ++i) EXPECT_EQ(shown[i], DrawPicture(kAsked + i)) << i;
    }
}

/// Unless the VUI signals max_num_reorder_frames 0, players delay the output by as many pictures as the level
/// allows.
TEST(H264Stream, SignalsThatNoFramesAreReorderedInLowLatencyMode) {
    for (const uint32_t layers : {0, 3}) {
        HeaderFilm film({.width = kWidth, .height = kHeight, .layers = layers, .hasLowLatency = true});
        film.Add(3);
        const strict::h264::Stream stream = film.Read();
        EXPECT_EQ(stream.faults, strict::Faults{});
        const auto& usability = stream.pictures.at(0).sequence.usability;
        ASSERT_TRUE(usability && usability->restriction);
        EXPECT_EQ(usability->restriction->reordered, 0u);
        // The DPB holds references only, and no picture that waits to be shown.
        EXPECT_EQ(usability->restriction->buffered, stream.pictures[0].sequence.referenceFrames);
    }
}

/// With type 2, the picture order count follows from frame_num, so decoders needn't wait for later pictures.
TEST(H264Stream, HasThePicOrderCntTypeThatTheApplicationChose) {
    for (const uint32_t order : {0, 2}) {
        for (const uint32_t layers : {0, 3}) {
            SCOPED_TRACE(testing::Message() << "pic_order_cnt_type " << order << ", " << layers << " layers");
            HeaderFilm film({.width = kWidth, .height = kHeight, .layers = layers});
            const ApplicationRecord settings(
                kPictureSettingsBytes,
                {{kFlags, kHasPicOrderCntType}, {kCabac, 1}, {kPicOrderCntType, order}});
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
