#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <gtest/gtest.h>
#include <optional>
#include <string>
#include <tuple>
#include <utility>
#include <vector>

#include "encode/film.h"
#include "encode/interfaces/subjects.h"
#include "simulator/bitstream/nal_units.h"
#include "simulator/host/testbed.h"
#include "simulator/player/clip_player.h"
#include "simulator/player/plain_decode.h"
#include "simulator/player/property_encoder.h"
#include "support/strict_h264.h"
#include "support/strict_hevc.h"

// The parameter sets and SEI messages of the newer encoders must match what their streams contain, as the
// standards demand. The readers of `strict` report each violation as a fault.

// GPUs of the families 142, 143 and 146 have the first, second and third generation of the newer encode
// engines. Family 141 encodes HEVC on its decode engine. That also has an interface of its own, which the
// setting "HevcEncEnable" switches on.

// `PropertyFilm::Add` encodes the next picture, and `ShowsAll` expects all accepted ones in the decoded
// stream, unchanged: the simulated engines code such plain pictures without loss.

namespace mmd::stream_promises_test {
namespace {

using encode_test::H264;
using encode_test::Hevc102;
using encode_test::Hevc106;
using encode_test::kHeight;
using encode_test::kWidth;
using sim::PropertyEncoder;

enum H264Command : uint32_t { kWriteH264Set = 11, kSetH264Usability = 16 };
enum HevcCommand : uint32_t { kWriteHevcSet = 12, kSetHevcUsability = 17, kSetDisplayMetadata = 18 };
/// Parts of the VUI, as applications number them.
enum UsabilityPart : uint64_t { kAspectRatio = 0, kSignal = 2, kChromaLocation = 3, kH264Timing = 4 };

constexpr uint32_t kBaseline = 66, kHigh = 100;  // profile_idc of H.264

/// Fails for each violation of the standard.
void ExpectNone(const strict::Faults& faults) {
    for (const std::string& fault : faults) ADD_FAILURE() << fault;
}

/// Has the stream signal this part of the VUI. Returns the command's status.
template <size_t kWords>
uint32_t SetUsability(PropertyEncoder& encoder, uint32_t command, uint64_t part,
                      const std::array<uint32_t, kWords>& values) {
    struct {
        uint64_t part;
        const void* values;
    } const arguments{part, values.data()};
    return encoder.Command(command, arguments);
}

/// Switches SEI messages with the content light level on: for all pictures, or only for random access points.
uint32_t SetContentLight(PropertyEncoder& encoder, bool onlyAtEntries) {
    constexpr uint64_t kContentLight = 1;
    const std::array<uint32_t, 2> light{1000, 400};  // MaxCLL and MaxFALL
    const struct {
        uint64_t kind;
        const void* values;
        uint64_t onlyAtEntries;
    } metadata{kContentLight, light.data(), onlyAtEntries};
    return encoder.Command(kSetDisplayMetadata, metadata);
}

/// Returns the parameter set that `command` writes.
sim::ByteList WriteSet(PropertyEncoder& encoder, uint32_t command) {
    sim::ByteList set(1024);
    auto size = static_cast<uint32_t>(set.size());
    const std::array<void*, 2> arguments{set.data(), &size};
    EXPECT_EQ(encoder.Command(command, arguments), 0u);
    set.resize(size);
    return set;
}

class H264Film : public encode_test::PropertyFilm {
public:
    template <typename Device>
    explicit H264Film(Device& device)
        : PropertyFilm(device, {PropertyEncoder::Interface::H264, H264::kWidth, H264::kHeight,
                                H264::kInputPicture, sim::DecodeH264}) {}
};
class HevcFilm : public encode_test::PropertyFilm {
public:
    template <typename Device>
    explicit HevcFilm(Device& device)
        : PropertyFilm(device, {PropertyEncoder::Interface::Hevc, Hevc102::kWidth, Hevc102::kHeight,
                                Hevc102::kInputPicture, sim::DecodeHevc}) {}
};

/// Settings, and the level and frame rate that the stream must signal then.
struct Case {
    const char* name;
    std::vector<std::pair<uint32_t, uint32_t>> settings;  ///< properties and their values, in this order
    uint32_t level;  ///< that the stream must signal: 10 times the level for H.264, 30 times for HEVC
    double rate;     ///< frames per second
};

/// The number of decoded pictures that players may hold before they show one. Without a restriction in the
/// VUI, they wait for all references.
uint32_t HeldBack(const strict::h264::SequenceSet& set) {
    const auto& restriction = set.usability->restriction;
    return restriction ? restriction->reordered : set.referenceFrames;
}
uint32_t HeldBack(const strict::hevc::SequenceSet& set) { return set.heldBack; }

/// Expects the level and the frame rate of each case in the sequence parameter set.
void ExpectLevelAndRate(PropertyEncoder::Interface interface, uint32_t writeSet, std::span<const Case> cases,
                        auto readSet) {
    sim::Testbed bed({.chip = sim::kChip146});
    sim::Dx9Device& dx9 = bed.OpenDx9();
    for (const auto& [name, settings, level, rate] : cases) {
        SCOPED_TRACE(name);
        PropertyEncoder encoder(dx9, interface);
        for (const auto& [id, value] : settings) ASSERT_EQ(encoder.Set(id, value), 0u) << id;
        const sim::ByteList unit = WriteSet(encoder, writeSet);
        strict::Faults faults;
        const auto set = readSet(sim::SplitUnits(unit).at(0), faults);
        ExpectNone(faults);
        EXPECT_EQ(set.level, level);
        EXPECT_NEAR(set.usability->PicturesPerSecond().value_or(0), rate, 0.001);
        EXPECT_EQ(HeldBack(set), 0u) << "players must show each picture at once";
    }
}

/// A level limits size, macroblocks per second, bit rate and DPB. If the default or the chosen one is too low
/// for the settings, the stream must signal the lowest one that suffices (H.264, table A-1). By default,
/// pictures have 1920 x 1088 pixels, which are 8160 macroblocks, and the level is 4.1. That allows 245,760
/// macroblocks per second, level 4.2 522,240, and level 5.2 2,073,600.
TEST(EncodedStreams, SignalTheH264LevelAndFrameRateThatTheSettingsNeed) {
    using P = H264;
    // Name, properties, level (41 is level 4.1), frames per second. Rate control method 1 has a peak bit
    // rate.
    const Case cases[] = {
        {"defaults", {}, 41, 30},
        {"60 frames per second", {{P::kFrameRateNumerator, 60}}, 42, 60},
        {"29.97 frames per second",
         {{P::kFrameRateNumerator, 30000}, {P::kFrameRateDenominator, 1001}},
         41,
         30 / 1.001},
        {"240 frames per second", {{P::kFrameRateNumerator, 240}}, 52, 240},
        {"60 frames per second with the upper layer",
         {{P::kTemporalLayerCount, 2}, {P::kLayerSelect, 1}, {P::kFrameRateNumerator, 60}},
         42,
         60},
        {"upper layer with 60 frames per second removed again",
         {{P::kTemporalLayerCount, 2},
          {P::kLayerSelect, 1},
          {P::kFrameRateNumerator, 60},
          {P::kLayerSelect, 0},
          {P::kTemporalLayerCount, 1}},
         41,
         30},
        // Level 4.1 allows 50 Mbit/s, in High profile 62.5 Mbit/s.
        {"higher bit rate", {{P::kRateControlMethod, 1}, {P::kPeakBitrate, 60'000'000}}, 50, 30},
        {"higher bit rate, which High profile allows at a lower level",
         {{P::kProfile, kHigh}, {P::kRateControlMethod, 1}, {P::kPeakBitrate, 60'000'000}},
         41,
         30},
        {"wide picture", {{P::kHeight, 112}, {P::kWidth, 4096}, {P::kLevel, 32}}, 40, 30},
        {"baseline", {{P::kProfile, kBaseline}}, 41, 30},
        // The DPB of level 4.1 holds four such pictures.
        {"many long-term references", {{P::kNumRefFrames, 8}, {P::kLongTermCount, 7}}, 50, 30},
        {"all constraint flags", {{P::kProfile, kHigh}, {P::kConstraintFlags, 255}}, 41, 30},
        // Height and rate are those of fields, so the frames have 1088 lines and half the rate.
        {"fields",
         {{P::kHeight, 544}, {P::kLevel, 32}, {P::kFieldCoding, 1}, {P::kFrameRateNumerator, 50}},
         40,
         25},
        {"small fields, all constraint flags",
         {{P::kWidth, 320}, {P::kHeight, 112}, {P::kConstraintFlags, 255}, {P::kFieldCoding, 1}},
         41,
         15},
    };
    ExpectLevelAndRate(PropertyEncoder::Interface::H264, kWriteH264Set, cases, strict::h264::ReadSequenceSet);
}

/// By default the lowest level that suffices for size, frame rate, bit rate and DPB is signalled (HEVC, annex
/// A). A level that the application chooses is raised if it is too low. By default, pictures have 1920 x 1088
/// pixels: 63 million samples of luma per second. Level 4 allows 67 million and 12 Mbit/s, level 4.1 twice as
/// many samples and 20 Mbit/s. Level 4 is also the lowest one with a High tier.
TEST(EncodedStreams, SignalTheHevcLevelAndFrameRateThatTheSettingsNeed) {
    using P = Hevc102;
    // Name, properties, 30 times the level (120 is level 4), frames per second.
    const Case cases[] = {
        {"defaults", {}, 120, 30},
        {"60 frames per second", {{P::kFrameRateNumerator, 60}}, 123, 60},
        {"60 frames per second with the upper layer",
         {{P::kTemporalLayerCount, 2}, {P::kLayerSelect, 1}, {P::kFrameRateNumerator, 60}},
         123,
         60},
        {"upper layer with 60 frames per second removed again",
         {{P::kTemporalLayerCount, 2},
          {P::kLayerSelect, 1},
          {P::kFrameRateNumerator, 60},
          {P::kLayerSelect, 0},
          {P::kTemporalLayerCount, 1}},
         120,
         30},
        {"small picture", {{P::kWidth, 640}, {P::kHeight, 360}}, 63, 30},
        {"higher bit rate", {{P::kRateControlMethod, 1}, {P::kPeakBitrate, 15'000'000}}, 123, 30},
        {"High tier", {{P::kTier, 1}, {P::kWidth, 640}, {P::kHeight, 360}}, 120, 30},
        {"level chosen by the application", {{P::kLevel, 153}}, 153, 30},
        {"chosen level too low for the size in whole blocks",
         {{P::kWidth, 1360}, {P::kHeight, 720}, {P::kLevel, 93}},
         120,
         30},
        {"chosen level too low for the long-term references",
         {{P::kWidth, 1280}, {P::kHeight, 704}, {P::kLevel, 93}, {P::kLongTermCount, 8}},
         120,
         30},
    };
    ExpectLevelAndRate(PropertyEncoder::Interface::Hevc, kWriteHevcSet, cases, strict::hevc::ReadSequenceSet);
}

/// Some players refuse streams with such values. The encoder refuses them when they are set, or when the
/// session starts.
TEST(EncodedStreams, NeverSignalValuesThatTheStandardsForbid) {
    sim::Testbed bed({.chip = sim::kChip146});
    PropertyEncoder encoder(bed.OpenDx9(), PropertyEncoder::Interface::H264);
    const auto set = [&](uint64_t part, const std::array<uint32_t, 6>& values) {
        return SetUsability(encoder, kSetH264Usability, part, values);
    };
    // aspect_ratio_idc; 255: with sar_width and sar_height
    EXPECT_EQ(set(kAspectRatio, {99}), PropertyEncoder::kInvalid) << "a reserved value";
    EXPECT_EQ(set(kAspectRatio, {255, 0, 1}), PropertyEncoder::kInvalid) << "a width of 0";
    EXPECT_EQ(set(kAspectRatio, {255, 4, 3}), 0u);
    // video_format, range, whether there are colours; colour_primaries, transfer_characteristics,
    // matrix_coefficients
    EXPECT_EQ(set(kSignal, {6}), PropertyEncoder::kInvalid) << "a reserved format";
    EXPECT_EQ(set(kSignal, {5, 0, 1, 3, 1, 1}), PropertyEncoder::kInvalid) << "reserved primaries";
    EXPECT_EQ(set(kSignal, {5, 0, 1, 9, 16, 9}), 0u) << "BT.2020 with PQ";
    // chroma_sample_loc_type of both fields, 5 at most; num_units_in_tick, which mustn't be 0, and time_scale
    EXPECT_EQ(set(kChromaLocation, {6, 0}), PropertyEncoder::kInvalid);
    EXPECT_EQ(set(kH264Timing, {0, 60}), PropertyEncoder::kInvalid);
    const sim::ByteList unit = WriteSet(encoder, kWriteH264Set);
    strict::Faults faults;
    const auto sequence = strict::h264::ReadSequenceSet(sim::SplitUnits(unit).at(0), faults);
    ExpectNone(faults);
    EXPECT_EQ(sequence.usability->aspectRatio.width, 4u) << "refused values must change nothing";
    EXPECT_EQ(sequence.usability->event.transfer, 16u) << "PQ";

    // The Baseline profile has no CABAC.
    ASSERT_EQ(encoder.Set(H264::kProfile, kBaseline), 0u);
    ASSERT_EQ(encoder.Set(H264::kCabacEntropyCoding, 1), 0u);
    EXPECT_EQ(encoder.SetState(PropertyEncoder::kRunning), PropertyEncoder::kFailed) << "Baseline with CABAC";

    // A default display window that crops all columns can't be shown. Its offsets are in pixel pairs.
    constexpr uint64_t kWindow = 4;  // the default display window as a part of the VUI
    HevcFilm hevc(bed.OpenDx9());
    for (const uint32_t right : {kWidth / 2, 4u}) {  // all columns, or eight of them
        const std::array<uint32_t, 4> window{0, right, 0, 0};
        ASSERT_EQ(SetUsability(hevc.encoder, kSetHevcUsability, kWindow, window), 0u);
        EXPECT_EQ(hevc.encoder.SetState(PropertyEncoder::kRunning) == 0, right == 4) << right << " pairs";
    }
}

/// The application requests parameter sets and SEI messages for each picture, also for those of dropped
/// layers, and key pictures for some.
TEST(EncodedStreams, StayValidWithoutTheirUpperTemporalLayers) {
    constexpr uint32_t kPictures = 34;
    // Both encoders begin with four temporal layers, for which H.264 needs four references.
    sim::Testbed bed({.chip = sim::kChip146});
    H264Film h264(bed.OpenDx9());
    ASSERT_EQ(h264.encoder.Set(H264::kNumRefFrames, 4), 0u);
    HevcFilm hevc(bed.OpenDx9());
    ASSERT_EQ(SetContentLight(hevc.encoder, /*onlyAtEntries=*/false), 0u);
    for (const auto& [encoder, layers, active] :
         {std::tuple(&h264.encoder, H264::kTemporalLayerCount + 0, H264::kActiveTemporalLayers + 0),
          {&hevc.encoder, Hevc102::kTemporalLayerCount + 0, Hevc102::kActiveTemporalLayers + 0}}) {
        ASSERT_EQ(encoder->Set(static_cast<uint32_t>(layers), 4), 0u);
        ASSERT_EQ(encoder->Set(static_cast<uint32_t>(active), 4), 0u);
        ASSERT_EQ(encoder->SetState(PropertyEncoder::kRunning), 0u);
    }
    for (uint32_t i = 0; i < kPictures; ++i) {
        const bool isKey = i == 5 || i == 6 || i == 21;
        h264.encoder.Set(H264::kRepeatHeaders, 1);  // repeats the parameter sets
        h264.encoder.Set(H264::kPictureTypeRequest, isKey);
        hevc.encoder.Set(Hevc102::kRepeatHeaders, 1);
        hevc.encoder.Set(Hevc102::kPictureTypeRequest, isKey);
        ASSERT_EQ(h264.Add(), 0u);
        ASSERT_EQ(hevc.Add(), 0u);
    }
    EXPECT_TRUE(h264.ShowsAll());
    EXPECT_TRUE(hevc.ShowsAll());
    const auto h264Pictures = strict::h264::Read(h264.stream).pictures;
    const auto hevcPictures = strict::hevc::Read(hevc.stream).pictures;
    ASSERT_EQ(h264Pictures.size(), kPictures);
    ASSERT_EQ(hevcPictures.size(), kPictures);
    // Requested key pictures are coded at once.
    for (uint32_t i = 0; i < kPictures; ++i) {
        SCOPED_TRACE(testing::Message() << "picture " << i);
        const bool isKey = i == 0 || i == 5 || i == 6 || i == 21;
        EXPECT_EQ(h264Pictures[i].isIdr, isKey);
        EXPECT_EQ(hevcPictures[i].type == strict::hevc::kIdr, isKey);
        EXPECT_EQ(h264Pictures[i].isIntra, isKey);
        EXPECT_EQ(hevcPictures[i].isIntra, isKey);
    }
    // The streams without the layers above `layer`.
    for (uint32_t layer = 0; layer < 4; ++layer) {
        SCOPED_TRACE(testing::Message() << "up to layer " << layer);
        const auto isKept = [layer](const auto& picture) { return picture.layer <= layer; };
        const sim::ByteList less264 = strict::h264::DropLayers(h264.stream, layer),
                            lessHevc = strict::hevc::DropLayers(hevc.stream, layer);
        ExpectNone(strict::h264::Read(less264).faults);
        ExpectNone(strict::hevc::Read(lessHevc).faults);
        EXPECT_EQ(std::ssize(sim::DecodeH264(less264)), std::ranges::count_if(h264Pictures, isKept));
        EXPECT_EQ(std::ssize(sim::DecodeHevc(lessHevc)), std::ranges::count_if(hevcPictures, isKept));
    }
}

/// Expects that a viewer that joins a stream at the start of an intra refresh cycle sees correct pictures
/// after its end. Pictures of another stream stand for the references that the viewer lacks. The arguments
/// are ids of properties, and a function that returns the pictures with a recovery point.
template <typename Film>
void ExpectRecoveryAfterJoining(uint32_t mode, uint32_t length, uint32_t layerCount, uint32_t activeLayers,
                                const auto& findCycles) {
    constexpr uint32_t kCycle = 4;  // pictures of the lowest layer
    const sim::Chip chips[] = {sim::kChip142, sim::kChip143, sim::kChip146};
    for (const auto& [layers, step] :
         {std::pair(1u, 1u), {3u, 4u}}) {  // each 4th picture is in the lowest of 3 layers
        const sim::Chip& chip = chips[layers % std::size(chips)];  // another GPU for each number of layers
        SCOPED_TRACE(std::to_string(layers) + " layers on GPU family " + std::to_string(chip.family));
        sim::Testbed bed({.chip = chip});
        sim::Dx9Device& dx9 = bed.OpenDx9();
        Film film(dx9), other(dx9);
        for (Film* const each : {&other, &film}) {
            if (layerCount == H264::kTemporalLayerCount) each->encoder.Set(H264::kNumRefFrames, 4);
            constexpr uint32_t kAlways = 2;  // each cycle follows the last one directly
            ASSERT_EQ(each->encoder.Set(mode, kAlways), 0u);
            ASSERT_EQ(each->encoder.Set(length, kCycle), 0u);
            ASSERT_EQ(each->encoder.Set(layerCount, layers), 0u);
            ASSERT_EQ(each->encoder.Set(activeLayers, layers), 0u);
            ASSERT_EQ(each->encoder.SetState(PropertyEncoder::kRunning), 0u);
        }
        for (uint32_t i = 0; i < 77; ++i) other.Skip();  // any number, so that its pictures differ
        // The viewer sees the first cycle of the other stream, and the next two of this one. Pictures must be
        // correct from the last one of the second cycle on.
        const uint32_t begin = kCycle * step;            // first picture of the second cycle
        const uint32_t whole = (2 * kCycle - 1) * step;  // last picture of that cycle in the lowest layer
        const uint32_t end = 3 * kCycle * step;
        for (uint32_t i = 0; i < begin; ++i) ASSERT_EQ(other.Add(), 0u);
        sim::ByteList joined = other.stream;
        size_t joinedAt = 0;
        for (uint32_t i = 0; i < end; ++i) {
            ASSERT_EQ(film.Add(), 0u);
            if (i + 1 == begin) joinedAt = film.stream.size();
        }
        // The first cycle begins with the IDR picture, and needs no recovery point.
        EXPECT_EQ(findCycles(film.stream, layers), (std::vector<uint32_t>{begin, 2 * begin}));
        joined.insert(joined.end(), film.stream.begin() + static_cast<std::ptrdiff_t>(joinedAt),
                      film.stream.end());
        const std::vector<sim::Frame> shown = film.Decode(joined), expected = film.Decode(film.stream);
        ASSERT_EQ(shown.size(), end);
        EXPECT_NE(shown[begin], expected[begin]) << "the other stream's references must be visible at first";
        for (size_t i = whole; i < end; ++i) EXPECT_EQ(shown[i], expected[i]) << i;
    }
}

/// The pictures with a recovery point, at which intra refresh cycles begin. Expects `length` as the signalled
/// distance to the cycle's last picture.
template <typename Pictures, typename Point>
std::vector<uint32_t> FindRecoveryPoints(const Pictures& pictures, Point point, uint32_t length) {
    std::vector<uint32_t> cycles;
    for (uint32_t i = 0; i < pictures.size(); ++i) {
        if (!(pictures[i].*point)) continue;
        EXPECT_EQ(static_cast<uint32_t>(*(pictures[i].*point)), length);
        cycles.push_back(i);
    }
    return cycles;
}

/// A cycle has four pictures of the lowest layer. recovery_frame_cnt counts reference frames: three to the
/// last picture of the cycle, or six with three layers, whose middle one has references, too.
TEST(EncodedStreams, AreCorrectAfterOneIntraRefreshCycleInH264) {
    const auto find = [](const sim::ByteList& stream, uint32_t layers) {
        const auto [pictures, faults] = strict::h264::Read(stream);
        ExpectNone(faults);
        return FindRecoveryPoints(pictures, &strict::h264::Picture::recoveryFrames, layers == 1 ? 3 : 6);
    };
    ExpectRecoveryAfterJoining<H264Film>(H264::kRefreshMode, H264::kRefreshPeriod, H264::kTemporalLayerCount,
                                         H264::kActiveTemporalLayers, find);
}

/// Switches intra refresh on, with new headers before each cycle of so many pictures.
template <typename Properties, typename Film>
void SwitchIntraRefreshOn(Film& film, uint32_t pictures) {
    constexpr uint32_t kAlways = 2, kEachPeriod = 1;
    EXPECT_EQ(film.encoder.Set(Properties::kRefreshMode, kAlways), 0u);
    EXPECT_EQ(film.encoder.Set(Properties::kRefreshPeriod, pictures), 0u);
    EXPECT_EQ(film.encoder.Set(Properties::kHeaderRepeatMode, kEachPeriod), 0u);
}

/// Decodes the stream from each intra refresh cycle on, in software and with the GPU's decoder, and expects
/// correct pictures after that cycle. Both decoders must accept that the first frame number and picture order
/// count aren't 0 then. `name` is a file name, whose extension tells the player the codec.
template <typename Properties, typename Film>
void DecodeFromEachCycle(const std::string& name) {
    constexpr uint32_t kCycle = 4, kPictures = 5 * kCycle;
    SCOPED_TRACE(name);
    sim::Testbed bed({.chip = sim::kChip146});
    sim::Dx9Device& device = bed.OpenDx9();
    Film film(device);
    SwitchIntraRefreshOn<Properties>(film, kCycle);
    ASSERT_EQ(film.encoder.SetState(PropertyEncoder::kRunning), 0u);
    std::vector<size_t> starts;  // of each picture in the stream
    for (uint32_t i = 0; i < kPictures; ++i) {
        starts.push_back(film.stream.size());
        ASSERT_EQ(film.Add(), 0u);
    }
    const std::vector<sim::Frame> all = film.Decode(film.stream);
    for (uint32_t first = 0; first < kPictures; first += kCycle) {
        SCOPED_TRACE(testing::Message() << "from picture " << first);
        const sim::ByteView rest = sim::ByteView(film.stream).subspan(starts[first]);
        const sim::Clip clip = sim::OpenClip(name, rest);
        const uint32_t whole = kPictures - first - kCycle + 1;  // from the last picture of the cycle on
        // Compare the last pictures, as decoders may also show some of the incomplete first ones.
        for (const std::vector<sim::Frame>& shown :
             {film.Decode(rest), sim::ClipPlayer(device, clip).Play()}) {
            ASSERT_GE(shown.size(), whole);
            for (uint32_t i = 1; i <= whole; ++i) EXPECT_EQ(shown[shown.size() - i], all[kPictures - i]) << i;
        }
    }
}

TEST(EncodedStreams, DecodeFromAnyIntraRefreshCycle) {
    DecodeFromEachCycle<H264, H264Film>("waves.h264");
    DecodeFromEachCycle<Hevc102, HevcFilm>("waves.hevc");
}

/// A cycle has four pictures of the lowest layer. recovery_poc_cnt counts all pictures: three to the last one
/// of the cycle, or 12 with three layers, where each fourth picture is in the lowest one.
TEST(EncodedStreams, AreCorrectAfterOneIntraRefreshCycleInHevc) {
    const auto find = [](const sim::ByteList& stream, uint32_t layers) {
        const auto [pictures, faults] = strict::hevc::Read(stream);
        ExpectNone(faults);
        return FindRecoveryPoints(pictures, &strict::hevc::Picture::recoveryOrders, layers == 1 ? 3 : 12);
    };
    ExpectRecoveryAfterJoining<HevcFilm>(Hevc102::kRefreshMode, Hevc102::kRefreshPeriod,
                                         Hevc102::kTemporalLayerCount, Hevc102::kActiveTemporalLayers, find);
}

/// A recovery point signals the last picture of its cycle by the picture order count. That must also fit if a
/// cycle is longer than the usual range of these counts, and on engines that never get the parameter sets.
TEST(EncodedStreams, SignalTheEndOfLongIntraRefreshCyclesInHevc) {
    constexpr uint32_t kCycle = 12;  // pictures of the lowest layer
    struct Encoder {
        const encode_test::PropertyFilm::Codec& codec;
        sim::Chip chip;
        uint32_t mode, period, layers, activeLayers, candidates;  // ids of properties
    };
    const Encoder encoders[] = {
        {encode_test::kHevcCodec, sim::kChip146, Hevc102::kRefreshMode, Hevc102::kRefreshPeriod,
         Hevc102::kTemporalLayerCount, Hevc102::kActiveTemporalLayers, Hevc102::kMaxMergeCandidates},
        {encode_test::kHevcCodec, sim::kChip141, Hevc102::kRefreshMode, Hevc102::kRefreshPeriod,
         Hevc102::kTemporalLayerCount, Hevc102::kActiveTemporalLayers, Hevc102::kMaxMergeCandidates},
        {encode_test::kDecodeEngineCodec, sim::kChip141, Hevc106::kRefreshMode, Hevc106::kRefreshPeriod,
         Hevc106::kTemporalLayerCount, Hevc106::kActiveTemporalLayers, Hevc106::kMaxMergeCandidates}};
    for (const auto& [codec, chip, mode, period, layerCount, activeLayers, candidates] : encoders) {
        // Temporal layers of the stream, and how many of them are active at first.
        for (const auto& [layers, active] : {std::pair(1u, 1u), {3u, 1u}, {3u, 3u}, {4u, 2u}}) {
            SCOPED_TRACE(testing::Message() << encode_test::NameOf(codec.interface) << " on " << chip.family
                                            << ", " << active << " of " << layers << " layers");
            sim::Testbed bed({.chip = chip, .settings = {{"HevcEncEnable", "1"}}});
            encode_test::PropertyFilm film(bed.OpenDx9(), codec);
            // The number of merge candidates also changes the slice headers. It may be 1 to 5.
            constexpr uint32_t kAlways = 2;
            for (const auto& [property, value] : {std::pair(mode, kAlways),
                                                  {period, kCycle},
                                                  {layerCount, layers},
                                                  {activeLayers, active},
                                                  {candidates, 1 + (layers + active) % 5}}) {
                ASSERT_EQ(film.encoder.Set(property, value), 0u);
            }
            ASSERT_EQ(film.encoder.SetState(PropertyEncoder::kRunning), 0u);
            // Each layer doubles the number of pictures. Two cycles, then the other layers begin.
            const uint32_t cycle = kCycle << (active - 1);
            for (uint32_t i = 0; i < 2 * cycle; ++i) ASSERT_EQ(film.Add(), 0u);
            ASSERT_EQ(film.encoder.Set(activeLayers, layers), 0u);
            for (uint32_t i = 0; i < 4; ++i) ASSERT_EQ(film.Add(), 0u);
            EXPECT_TRUE(film.ShowsAll());
            const auto [pictures, faults] = strict::hevc::Read(film.stream);
            ExpectNone(faults);
            ASSERT_EQ(pictures.size(), 2 * cycle + 4);
            // The second cycle begins with this picture. Picture order counts leave space for the layers that
            // may still begin, so that each layer doubles the distance to the cycle's last picture.
            EXPECT_EQ(pictures[cycle].recoveryOrders, (kCycle - 1) << (layers - 1));
        }
    }
}

/// The application changes the number of blocks in a slice before each picture. HEVC slices also consist of
/// segments, with three blocks each.
TEST(EncodedStreams, HaveSlicesOfTheSizeThatTheApplicationSets) {
    struct Encoder {
        const encode_test::PropertyFilm::Codec& codec;
        sim::Chip chip;
        uint32_t perSlice, perSegment, cabac;  // ids of properties
    };
    constexpr uint32_t kNone = 0;
    const Encoder encoders[] = {
        {encode_test::kH264Codec, sim::kChip142, H264::kMacroblocksPerSlice, kNone, kNone},
        {encode_test::kH264Codec, sim::kChip146, H264::kMacroblocksPerSlice, kNone,
         H264::kCabacEntropyCoding},
        {encode_test::kHevcCodec, sim::kChip146, Hevc102::kCtbsPerSlice, Hevc102::kCtbsPerSliceSegment,
         kNone},
        {encode_test::kHevcCodec, sim::kChip141, Hevc102::kCtbsPerSlice, Hevc102::kCtbsPerSliceSegment,
         kNone},
        {encode_test::kDecodeEngineCodec, sim::kChip141, Hevc106::kCtbsPerSlice,
         Hevc106::kCtbsPerSliceSegment, kNone}};
    for (const auto& [codec, chip, perSlice, perSegment, cabac] : encoders) {
        SCOPED_TRACE(testing::Message() << encode_test::NameOf(codec.interface) << " on " << chip.family);
        sim::Testbed bed({.chip = chip, .settings = {{"HevcEncEnable", "1"}}});
        encode_test::PropertyFilm film(bed.OpenDx9(), codec);
        const bool isH264 = perSegment == kNone;
        const uint32_t blocks = isH264 ? 300 : 20;  // in a picture: 16 x 16 pixels, or 64 x 64
        if (!isH264) {
            ASSERT_EQ(film.encoder.Set(perSegment, 3), 0u);
        }
        if (cabac != kNone) {
            ASSERT_EQ(film.encoder.Set(cabac, 1), 0u);
        }
        ASSERT_EQ(film.encoder.SetState(PropertyEncoder::kRunning), 0u);
        std::vector<ptrdiff_t> wanted;  // slices or segments of each picture
        for (const uint32_t count : {blocks, blocks / 3, blocks / 4, 11u, blocks / 2 + 1, 2 * blocks}) {
            ASSERT_EQ(film.encoder.Set(perSlice, count), 0u);
            ASSERT_EQ(film.Add(), 0u);
            ptrdiff_t units = 0;  // each slice is one in H.264, and has a segment for three blocks in HEVC
            for (uint32_t first = 0; first < blocks; first += count) {
                const uint32_t inSlice = std::min(count, blocks - first);
                units += isH264 ? 1 : (inSlice + 2) / 3;
            }
            wanted.push_back(units);
        }
        EXPECT_TRUE(film.ShowsAll());
        // Count the slices and segments in the stream.
        std::vector<ptrdiff_t> units;
        const auto count = [&](const auto& stream, uint32_t lastSlice) {
            ExpectNone(stream.faults);
            for (const auto& picture : stream.pictures) {
                units.push_back(
                    std::ranges::count_if(picture.units, [&](uint32_t unit) { return unit <= lastSlice; }));
            }
        };
        constexpr uint32_t kLastH264Slice = 5,
                           kLastHevcSlice = 31;  // nal_unit_type: up to here, units are slices
        if (isH264) {
            count(strict::h264::Read(film.stream), kLastH264Slice);
        } else {
            count(strict::hevc::Read(film.stream), kLastHevcSlice);
        }
        EXPECT_EQ(units, wanted);
    }
}

/// Viewers that join at a cycle need the headers that otherwise come with key pictures.
TEST(EncodedStreams, RepeatTheParameterSetsWithEachIntraRefreshCycle) {
    constexpr uint32_t kCycle = 4, kPictures = 3 * kCycle;
    sim::Testbed bed({.chip = sim::kChip146});
    H264Film h264(bed.OpenDx9());
    SwitchIntraRefreshOn<H264>(h264, kCycle);
    HevcFilm hevc(bed.OpenDx9());
    SwitchIntraRefreshOn<Hevc102>(hevc, kCycle);
    ASSERT_EQ(SetContentLight(hevc.encoder, /*onlyAtEntries=*/true), 0u);
    for (PropertyEncoder* const encoder : {&h264.encoder, &hevc.encoder})
        ASSERT_EQ(encoder->SetState(PropertyEncoder::kRunning), 0u);
    for (uint32_t i = 0; i < kPictures; ++i) {
        ASSERT_EQ(h264.Add(), 0u);
        ASSERT_EQ(hevc.Add(), 0u);
    }
    // Each fourth picture has an SPS, and in HEVC the content light level, which belongs to random access
    // points.
    const auto [h264Pictures, h264Faults] = strict::h264::Read(h264.stream);
    const auto [hevcPictures, hevcFaults] = strict::hevc::Read(hevc.stream);
    ExpectNone(h264Faults);
    ExpectNone(hevcFaults);
    ASSERT_EQ(h264Pictures.size(), kPictures);
    ASSERT_EQ(hevcPictures.size(), kPictures);
    for (uint32_t i = 0; i < kPictures; ++i) {
        SCOPED_TRACE(testing::Message() << "picture " << i);
        constexpr uint32_t kH264SequenceSet = 7;  // nal_unit_type
        const bool isEntry = i % kCycle == 0;
        EXPECT_EQ(std::ranges::count(h264Pictures[i].units, kH264SequenceSet), isEntry);
        EXPECT_EQ(std::ranges::count(hevcPictures[i].units, strict::hevc::kSequenceSet), isEntry);
        EXPECT_EQ(
            std::ranges::count(hevcPictures[i].messages, strict::hevc::kContentLight, &strict::Message::type),
            isEntry);
    }
}

/// Applications often request a key picture for a new viewer, who needs the parameter sets, too. By default
/// they come with key pictures only.
TEST(EncodedStreams, HaveParameterSetsWithEachRequestedKeyPicture) {
    sim::Testbed bed({.chip = sim::kChip146, .settings = {{"HevcEncEnable", "1"}}});
    const uint32_t types[] = {Hevc102::kPictureTypeRequest, H264::kPictureTypeRequest,
                              Hevc106::kPictureTypeRequest};
    for (size_t i = 0; i < std::size(encode_test::kCodecs); ++i) {
        const encode_test::PropertyFilm::Codec& codec = encode_test::kCodecs[i];
        for (const bool codesFields : {false, true}) {
            if (codesFields && codec.interface != encode_test::Interface::H264) continue;
            SCOPED_TRACE(testing::Message()
                         << encode_test::NameOf(codec.interface) << (codesFields ? ", fields" : ", frames"));
            encode_test::PropertyFilm film(bed.OpenDx9(), codec);
            if (codesFields) {  // the height is that of a field then
                ASSERT_EQ(film.encoder.Set(H264::kFieldCoding, 1), 0u);
                ASSERT_EQ(film.encoder.Set(H264::kHeight, kHeight / 2), 0u);
            }
            ASSERT_EQ(film.encoder.SetState(PropertyEncoder::kRunning), 0u);
            // Eight pictures, of which the fifth one is requested as a key picture.
            size_t joined = 0;
            for (uint32_t picture = 0; picture < 8; ++picture) {
                if (codesFields) film.encoder.Set(H264::kIsBottomField, picture % 2);
                film.encoder.Set(types[i], picture == 4);
                if (picture == 4) joined = film.stream.size();
                ASSERT_EQ(film.Add(), 0u);
            }
            EXPECT_EQ(film.Decode(film.stream).size(), codesFields ? 4 : 8u);  // two fields are a frame
            // A new viewer gets the stream from the key picture on.
            film.stream.erase(film.stream.begin(), film.stream.begin() + static_cast<ptrdiff_t>(joined));
            EXPECT_EQ(film.Decode(film.stream).size(), codesFields ? 2 : 4u);
        }
    }
}

TEST(EncodedStreams, SignalTheFrameRateWhenTheDecodeEngineEncodes) {
    sim::Testbed bed({.chip = sim::kChip141, .settings = {{"HevcEncEnable", "1"}}});
    encode_test::PropertyFilm film(bed.OpenDx9(), encode_test::kDecodeEngineCodec);
    ASSERT_EQ(film.encoder.SetState(PropertyEncoder::kRunning), 0u);
    ASSERT_EQ(film.Add(), 0u);
    const auto [pictures, faults] = strict::hevc::Read(film.stream);
    ExpectNone(faults);
    EXPECT_EQ(pictures.at(0).sequence.usability->PicturesPerSecond(), 30);  // the default
}

/// The application stops and starts the session twice. There are no periodic IDR pictures, and an SEI message
/// with each random access point.
TEST(EncodedStreams, StayDecodableWhenAnHevcSessionIsRestarted) {
    sim::Testbed bed({.chip = sim::kChip146});
    HevcFilm film(bed.OpenDx9());
    ASSERT_EQ(film.encoder.Set(Hevc102::kIdrInterval, 0), 0u);
    ASSERT_EQ(film.encoder.Set(Hevc102::kKeyPeriod, 4), 0u);
    ASSERT_EQ(SetContentLight(film.encoder, /*onlyAtEntries=*/true), 0u);
    for (int recording = 0; recording < 3; ++recording) {
        ASSERT_EQ(film.encoder.SetState(PropertyEncoder::kRunning), 0u);
        for (int i = 0; i < 7; ++i) ASSERT_EQ(film.Add(), 0u);
        ASSERT_EQ(film.encoder.SetState(PropertyEncoder::kIdle), 0u);
    }
    EXPECT_TRUE(film.ShowsAll());
    const auto [pictures, faults] = strict::hevc::Read(film.stream);
    ExpectNone(faults);
    // One message with each random access point, and none with other pictures.
    for (const auto& picture : pictures) EXPECT_EQ(picture.messages.size(), picture.IsRandomAccess());
}

/// The application stops and starts the session twice. If two successive IDR pictures had the same
/// idr_pic_id, decoders might drop the second one as a repetition.
TEST(EncodedStreams, StayDecodableWhenAnH264SessionIsRestarted) {
    sim::Testbed bed({.chip = sim::kChip146});
    H264Film film(bed.OpenDx9());
    for (int recording = 0; recording < 3; ++recording) {
        ASSERT_EQ(film.encoder.SetState(PropertyEncoder::kRunning), 0u);
        ASSERT_EQ(film.Add(), 0u);
        ASSERT_EQ(film.encoder.SetState(PropertyEncoder::kIdle), 0u);
    }
    EXPECT_TRUE(film.ShowsAll());
    ExpectNone(strict::h264::Read(film.stream).faults);
}

/// Frame rate and peak bit rate change during the stream. Decoders accept changed parameter sets only before
/// an IDR picture, so the next key picture must be one.
TEST(EncodedStreams, ChangeTheirParameterSetsOnlyWithIdrPictures) {
    sim::Testbed bed({.chip = sim::kChip146});
    HevcFilm film(bed.OpenDx9());
    // Each fourth picture is a key picture, but without need no IDR picture. Rate control has a peak bit
    // rate.
    ASSERT_EQ(film.encoder.Set(Hevc102::kIdrInterval, 0), 0u);
    ASSERT_EQ(film.encoder.Set(Hevc102::kKeyPeriod, 4), 0u);
    ASSERT_EQ(film.encoder.Set(Hevc102::kRateControlMethod, 1), 0u);
    ASSERT_EQ(film.encoder.SetState(PropertyEncoder::kRunning), 0u);
    for (int i = 0; i < 18; ++i) {
        if (i == 6) film.encoder.Set(Hevc102::kFrameRateNumerator, 60);
        if (i == 10) film.encoder.Set(Hevc102::kPeakBitrate, 15'000'000);
        ASSERT_EQ(film.Add(), 0u);
    }
    EXPECT_TRUE(film.ShowsAll());
    const auto [pictures, faults] = strict::hevc::Read(film.stream);
    ExpectNone(faults);
    ASSERT_EQ(pictures.size(), 18u);
    // The types of the key pictures, with the frame rate and 30 times the level that they signal. The new
    // frame rate comes with picture 8, the new bit rate with picture 12: level 3.1 (93) allows 10 Mbit/s,
    // level 4.1 (123) 20 Mbit/s.
    for (const auto& [picture, type, rate, level] : {std::tuple(4u, strict::hevc::kRandomAccess, 30, 93u),
                                                     {8u, strict::hevc::kIdr, 60, 93u},
                                                     {12u, strict::hevc::kIdr, 60, 123u},
                                                     {16u, strict::hevc::kRandomAccess, 60, 123u}}) {
        SCOPED_TRACE(testing::Message() << "picture " << picture);
        EXPECT_EQ(pictures[picture].type, type);
        EXPECT_EQ(pictures[picture].sequence.usability->PicturesPerSecond(), rate);
        EXPECT_EQ(pictures[picture].sequence.level, level);
    }
}

/// The Baseline profile has neither B pictures nor weighted prediction.
TEST(EncodedStreams, StayValidBaselineWhenBPicturesAreRequested) {
    sim::Testbed bed({.chip = sim::kChip146});
    H264Film film(bed.OpenDx9());
    ASSERT_EQ(film.encoder.Set(H264::kProfile, kBaseline), 0u);
    ASSERT_EQ(film.encoder.Set(H264::kNumRefFrames, 2), 0u);  // as many as B pictures need
    ASSERT_EQ(film.encoder.Set(H264::kBPictureCount, 1), 0u);
    ASSERT_EQ(film.encoder.Set(H264::kWeightedBipredMode, 2), 0u);  // weighted_bipred_idc
    ASSERT_EQ(film.encoder.SetState(PropertyEncoder::kRunning), 0u);
    ASSERT_EQ(film.Add(), 0u);
    ExpectNone(strict::h264::Read(film.stream).faults);
}

/// Decoded pictures must have the colours that follow from the VUI. Either the engine converts RGB, or the
/// library does.
TEST(EncodedStreams, SignalTheColorSpaceToWhichRgbWasConverted) {
    constexpr double kRed = 200, kGreen = 60, kBlue = 30;  // the left colour of `DrawTwoColors`
    struct Colours {
        const char* name;
        /// That the application sets: video_format, video_full_range_flag, whether there are colours, and
        /// colour_primaries, transfer_characteristics and matrix_coefficients.
        std::optional<std::array<uint32_t, 6>> signal;
        // What the stream must have.
        double red, blue;  ///< parts of these colours in luma
        bool isFull;
        uint32_t matrix;  ///< matrix_coefficients
    };
    const Colours cases[] = {
        {"default", {}, 0.299, 0.114, false, 6},
        {"BT.709", std::array<uint32_t, 6>{5, 0, 1, 1, 1, 1}, 0.2126, 0.0722, false, 1},
        {"BT.709 of full range", std::array<uint32_t, 6>{5, 1, 1, 1, 1, 1}, 0.2126, 0.0722, true, 1},
        {"BT.601 of full range", std::array<uint32_t, 6>{5, 1, 1, 6, 6, 6}, 0.299, 0.114, true, 6},
        {"BT.2020", std::array<uint32_t, 6>{5, 0, 1, 9, 14, 9}, 0.2627, 0.0593, false, 9},
        {"SMPTE 240M", std::array<uint32_t, 6>{5, 0, 1, 7, 7, 7}, 0.212, 0.087, false, 7},
        // Instead of it, BT.601 is used and signalled.
        {"YCgCo, which isn't supported", std::array<uint32_t, 6>{5, 1, 1, 1, 1, 8}, 0.299, 0.114, true, 6},
    };
    // With input kind 0 the library converts RGB. With 1 the engine does, unless the stream has to signal
    // colours. `tuning` is the property `kInputOption`.
    constexpr uint32_t kWithoutTable = 1;  // other kinds of tuning need a file
    for (const auto& [chip, usage, tuning] : {std::tuple(sim::kChip146, 0u, 0u),
                                              {sim::kChip142, 1u, 0u},
                                              {sim::kChip143, 1u, kWithoutTable},
                                              {sim::kChip146, 1u, kWithoutTable}}) {
        sim::Testbed bed({.chip = chip});
        sim::Dx9Device& dx9 = bed.OpenDx9();
        const sim::SurfaceHandle picture =
            dx9.CreateSurface({.width = kWidth, .height = kHeight, .format = sim::kArgb8888});
        encode_test::DrawTwoColors(dx9.View(picture));
        for (const auto& [name, signal, red, blue, isFull, matrix] : cases) {
            SCOPED_TRACE(testing::Message()
                         << name << " on GPU family " << chip.family << ", input kind " << usage);
            H264Film film(dx9);
            ASSERT_EQ(film.encoder.Set(H264::kInputKind, usage), 0u);
            ASSERT_EQ(film.encoder.Set(H264::kInputOption, tuning), 0u);
            if (signal) {
                ASSERT_EQ(SetUsability(film.encoder, kSetH264Usability, kSignal, *signal), 0u);
            }
            ASSERT_EQ(film.encoder.SetState(PropertyEncoder::kRunning), 0u);
            ASSERT_EQ(film.encoder.SetSurface(H264::kInputPicture, picture), 0u);
            ASSERT_EQ(film.encoder.Encode(), 0u);
            film.Collect();
            const auto [pictures, faults] = strict::h264::Read(film.stream);
            ExpectNone(faults);
            ASSERT_EQ(pictures.size(), 1u);
            EXPECT_EQ(pictures[0].sequence.usability->event.matrix, matrix);
            EXPECT_EQ(pictures[0].sequence.usability->event.isFullRange, isFull);
            if (usage == 0) {
                EXPECT_EQ(pictures[0].sequence.usability->topChroma, 1u)
                    << "chroma is sited between the pixels";
            }

            // Convert the left colour by the standard's formulas: Y' from 16 to 235, or from 0 to 255.
            const double luma = red * kRed + (1 - red - blue) * kGreen + blue * kBlue;
            const double scale = isFull ? 1 : 219.0 / 255, chromaScale = isFull ? 1 : 224.0 / 255;
            const std::vector<sim::Frame> shown = sim::DecodeH264(film.stream);
            ASSERT_EQ(shown.size(), 1u);
            EXPECT_NEAR(shown[0].planes[0][0], (isFull ? 0 : 16) + scale * luma, 2);
            EXPECT_NEAR(shown[0].planes[1][0], 128 + chromaScale * (kBlue - luma) / 2 / (1 - blue), 2);
            EXPECT_NEAR(shown[0].planes[2][0], 128 + chromaScale * (kRed - luma) / 2 / (1 - red), 2);
        }
    }
}

}  // namespace
}  // namespace mmd::stream_promises_test
