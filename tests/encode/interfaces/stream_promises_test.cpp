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

// The parameter sets and messages of the newer encoders must match what their streams contain, as the
// standards demand.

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
enum UsabilityPart : uint64_t { kAspectRatio = 0, kSignal = 2, kChromaLocation = 3, kH264Timing = 4 };

void ExpectNone(const strict::Faults& faults) {
    for (const std::string& fault : faults) ADD_FAILURE() << fault;
}

template <size_t kWords>
uint32_t SetUsability(PropertyEncoder& encoder, uint32_t command, uint64_t part,
                      const std::array<uint32_t, kWords>& values) {
    struct {
        uint64_t part;
        const void* values;
    } const arguments{part, values.data()};
    return encoder.Command(command, arguments);
}

uint32_t SetContentLight(PropertyEncoder& encoder, bool onlyAtEntries) {
    const std::array<uint32_t, 2> light{1000, 400};
    const struct {
        uint64_t kind;
        const void* values;
        uint64_t onlyAtEntries;
    } metadata{1, light.data(), onlyAtEntries};
    return encoder.Command(kSetDisplayMetadata, metadata);
}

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

struct Case {
    const char* name;
    std::vector<std::pair<uint32_t, uint32_t>> settings;
    uint32_t level;
    double rate;
};

/// The number of decoded pictures that players may hold before they show one. Without a restriction in the
/// VUI, they wait for all references.
uint32_t HeldBack(const strict::h264::SequenceSet& set) {
    const auto& restriction = set.usability->restriction;
    return restriction ? restriction->reordered : set.referenceFrames;
}
uint32_t HeldBack(const strict::hevc::SequenceSet& set) { return set.heldBack; }

void ExpectPromises(PropertyEncoder::Interface interface, uint32_t writeSet, std::span<const Case> cases,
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
        EXPECT_EQ(HeldBack(set), 0u) << "what is recorded is seen at once";
    }
}

TEST(StreamPromises, OfH264AreKept) {
    using P = H264;
    const Case cases[] = {
        {"usual", {}, 41, 30},
        {"fast", {{P::kFrameRateNumerator, 60}}, 42, 60},
        {"not quite as fast",
         {{P::kFrameRateNumerator, 30000}, {P::kFrameRateDenominator, 1001}},
         41,
         30 / 1.001},
        {"very fast", {{P::kFrameRateNumerator, 240}}, 52, 240},
        {"fast with its upper layer",
         {{P::kTemporalLayerCount, 2}, {P::kLayerSelect, 1}, {P::kFrameRateNumerator, 60}},
         42,
         60},
        {"without the fast layer any more",
         {{P::kTemporalLayerCount, 2},
          {P::kLayerSelect, 1},
          {P::kFrameRateNumerator, 60},
          {P::kLayerSelect, 0},
          {P::kTemporalLayerCount, 1}},
         41,
         30},
        {"with more bits", {{P::kRateControlMethod, 1}, {P::kPeakBitrate, 60'000'000}}, 50, 30},
        {"with bits for which the high profile has room",
         {{P::kProfile, 100}, {P::kRateControlMethod, 1}, {P::kPeakBitrate, 60'000'000}},
         41,
         30},
        {"wide", {{P::kHeight, 112}, {P::kWidth, 4096}, {P::kLevel, 32}}, 40, 30},
        {"baseline", {{P::kProfile, 66}}, 41, 30},
        {"with many pictures to keep", {{P::kNumRefFrames, 8}, {P::kLongTermCount, 7}}, 50, 30},
        {"with all promises", {{P::kProfile, 100}, {P::kConstraintFlags, 255}}, 41, 30},
        {"fields",
         {{P::kHeight, 544}, {P::kLevel, 32}, {P::kFieldCoding, 1}, {P::kFrameRateNumerator, 50}},
         40,
         25},
        {"small fields with all promises",
         {{P::kWidth, 320}, {P::kHeight, 112}, {P::kConstraintFlags, 255}, {P::kFieldCoding, 1}},
         41,
         15},
    };
    ExpectPromises(PropertyEncoder::Interface::H264, kWriteH264Set, cases, strict::h264::ReadSequenceSet);
}

TEST(StreamPromises, OfHevcAreKept) {
    using P = Hevc102;
    const Case cases[] = {
        {"usual", {}, 120, 30},
        {"fast", {{P::kFrameRateNumerator, 60}}, 123, 60},
        {"fast with its upper layer",
         {{P::kTemporalLayerCount, 2}, {P::kLayerSelect, 1}, {P::kFrameRateNumerator, 60}},
         123,
         60},
        {"without the fast layer any more",
         {{P::kTemporalLayerCount, 2},
          {P::kLayerSelect, 1},
          {P::kFrameRateNumerator, 60},
          {P::kLayerSelect, 0},
          {P::kTemporalLayerCount, 1}},
         120,
         30},
        {"small", {{P::kWidth, 640}, {P::kHeight, 360}}, 63, 30},
        {"with more bits", {{P::kRateControlMethod, 1}, {P::kPeakBitrate, 15'000'000}}, 123, 30},
        {"in the high tier", {{P::kTier, 1}, {P::kWidth, 640}, {P::kHeight, 360}}, 120, 30},
        {"chosen", {{P::kLevel, 153}}, 153, 30},
        {"chosen, for pictures that grow when they are coded",
         {{P::kWidth, 1360}, {P::kHeight, 720}, {P::kLevel, 93}},
         120,
         30},
        {"chosen, with many pictures to keep",
         {{P::kWidth, 1280}, {P::kHeight, 704}, {P::kLevel, 93}, {P::kLongTermCount, 8}},
         120,
         30},
    };
    ExpectPromises(PropertyEncoder::Interface::Hevc, kWriteHevcSet, cases, strict::hevc::ReadSequenceSet);
}

TEST(StreamPromises, AreRefusedWherePlayersDoNotKnowThem) {
    sim::Testbed bed({.chip = sim::kChip146});
    PropertyEncoder encoder(bed.OpenDx9(), PropertyEncoder::Interface::H264);
    const auto set = [&](uint64_t part, const std::array<uint32_t, 6>& values) {
        return SetUsability(encoder, kSetH264Usability, part, values);
    };
    EXPECT_EQ(set(kAspectRatio, {99}), PropertyEncoder::kInvalid);
    EXPECT_EQ(set(kAspectRatio, {255, 0, 1}), PropertyEncoder::kInvalid);
    EXPECT_EQ(set(kAspectRatio, {255, 4, 3}), 0u);
    EXPECT_EQ(set(kSignal, {6}), PropertyEncoder::kInvalid);
    EXPECT_EQ(set(kSignal, {5, 0, 1, 3, 1, 1}), PropertyEncoder::kInvalid);
    EXPECT_EQ(set(kSignal, {5, 0, 1, 9, 16, 9}), 0u);
    EXPECT_EQ(set(kChromaLocation, {6, 0}), PropertyEncoder::kInvalid);
    EXPECT_EQ(set(kH264Timing, {0, 60}), PropertyEncoder::kInvalid);
    const sim::ByteList unit = WriteSet(encoder, kWriteH264Set);
    strict::Faults faults;
    const auto sequence = strict::h264::ReadSequenceSet(sim::SplitUnits(unit).at(0), faults);
    ExpectNone(faults);
    EXPECT_EQ(sequence.usability->aspectRatio.width, 4u) << "what was refused changes nothing";
    EXPECT_EQ(sequence.usability->event.transfer, 16u);

    ASSERT_EQ(encoder.Set(H264::kProfile, 66), 0u);
    ASSERT_EQ(encoder.Set(H264::kCabacEntropyCoding, 1), 0u);
    EXPECT_EQ(encoder.SetState(PropertyEncoder::kRunning), PropertyEncoder::kFailed) << "no such Baseline";

    constexpr uint64_t kWindow = 4;
    HevcFilm hevc(bed.OpenDx9());
    for (const uint32_t right : {kWidth / 2, 4u}) {
        const std::array<uint32_t, 4> window{0, right, 0, 0};
        ASSERT_EQ(SetUsability(hevc.encoder, kSetHevcUsability, kWindow, window), 0u);
        EXPECT_EQ(hevc.encoder.SetState(PropertyEncoder::kRunning) == 0, right == 4) << "nothing to show";
    }
}

/// Parameter sets and messages are requested for each picture, also for those that are dropped, and key
/// pictures for some.
TEST(StreamPromises, HoldWithoutUpperLayers) {
    constexpr uint32_t kPictures = 34;
    sim::Testbed bed({.chip = sim::kChip146});
    H264Film h264(bed.OpenDx9());
    ASSERT_EQ(h264.encoder.Set(H264::kNumRefFrames, 4), 0u);
    HevcFilm hevc(bed.OpenDx9());
    ASSERT_EQ(SetContentLight(hevc.encoder, false), 0u);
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
    for (uint32_t i = 0; i < kPictures; ++i) {
        SCOPED_TRACE(i);
        const bool isKey = i == 0 || i == 5 || i == 6 || i == 21;
        EXPECT_EQ(h264Pictures[i].isIdr, isKey) << "at once";
        EXPECT_EQ(hevcPictures[i].type == strict::hevc::kIdr, isKey) << "at once";
        EXPECT_EQ(h264Pictures[i].isIntra, isKey) << "others refer to it";
        EXPECT_EQ(hevcPictures[i].isIntra, isKey) << "others refer to it";
    }
    for (uint32_t layer = 0; layer < 4; ++layer) {
        SCOPED_TRACE(layer);
        const auto isKept = [layer](const auto& picture) { return picture.layer <= layer; };
        const sim::ByteList less264 = strict::h264::DropLayers(h264.stream, layer),
                            lessHevc = strict::hevc::DropLayers(hevc.stream, layer);
        ExpectNone(strict::h264::Read(less264).faults);
        ExpectNone(strict::hevc::Read(lessHevc).faults);
        EXPECT_EQ(std::ssize(sim::DecodeH264(less264)), std::ranges::count_if(h264Pictures, isKept));
        EXPECT_EQ(std::ssize(sim::DecodeHevc(lessHevc)), std::ranges::count_if(hevcPictures, isKept));
    }
}

/// A viewer that joins a stream at an intra refresh cycle sees correct pictures after its end. Pictures of
/// another video stand for the references that the viewer lacks.
template <typename Film>
void JoinAtWave(uint32_t mode, uint32_t length, uint32_t layerCount, uint32_t activeLayers,
                const auto& findWaves) {
    constexpr uint32_t kWave = 4;  // pictures of the lowest layer
    const sim::Chip chips[] = {sim::ChipFor(142, 1), sim::kChip143, sim::kChip146};
    for (const auto& [layers, step] : {std::pair(1u, 1u), {3u, 4u}}) {
        const sim::Chip& chip = chips[layers % std::size(chips)];
        SCOPED_TRACE(std::to_string(layers) + " layers on " + std::to_string(chip.family));
        sim::Testbed bed({.chip = chip});
        sim::Dx9Device& dx9 = bed.OpenDx9();
        Film film(dx9), other(dx9);
        for (Film* const each : {&other, &film}) {
            if (layerCount == H264::kTemporalLayerCount) each->encoder.Set(H264::kNumRefFrames, 4);
            ASSERT_EQ(each->encoder.Set(mode, 2), 0u);
            ASSERT_EQ(each->encoder.Set(length, kWave), 0u);
            ASSERT_EQ(each->encoder.Set(layerCount, layers), 0u);
            ASSERT_EQ(each->encoder.Set(activeLayers, layers), 0u);
            ASSERT_EQ(each->encoder.SetState(PropertyEncoder::kRunning), 0u);
        }
        for (uint32_t i = 0; i < 77; ++i) other.Skip();  // so that its pictures differ
        const uint32_t begin = kWave * step, whole = (2 * kWave - 1) * step, end = 3 * kWave * step;
        for (uint32_t i = 0; i < begin; ++i) ASSERT_EQ(other.Add(), 0u);
        sim::ByteList joined = other.stream;
        size_t joinedAt = 0;
        for (uint32_t i = 0; i < end; ++i) {
            ASSERT_EQ(film.Add(), 0u);
            if (i + 1 == begin) joinedAt = film.stream.size();
        }
        EXPECT_EQ(findWaves(film.stream, layers), (std::vector<uint32_t>{begin, 2 * begin}));
        joined.insert(joined.end(), film.stream.begin() + static_cast<std::ptrdiff_t>(joinedAt),
                      film.stream.end());
        const std::vector<sim::Frame> shown = film.Decode(joined), expected = film.Decode(film.stream);
        ASSERT_EQ(shown.size(), end);
        EXPECT_NE(shown[begin], expected[begin]) << "or the test shows nothing";
        for (size_t i = whole; i < end; ++i) EXPECT_EQ(shown[i], expected[i]) << i;
    }
}

template <typename Pictures, typename Point>
std::vector<uint32_t> WavesIn(const Pictures& pictures, Point point, uint32_t length) {
    std::vector<uint32_t> waves;
    for (uint32_t i = 0; i < pictures.size(); ++i) {
        if (!(pictures[i].*point)) continue;
        EXPECT_EQ(static_cast<uint32_t>(*(pictures[i].*point)), length) << "until the wave's last picture";
        waves.push_back(i);
    }
    return waves;
}

TEST(StreamPromises, LetPlayersJoinH264AtWaves) {
    const auto find = [](const sim::ByteList& stream, uint32_t layers) {
        const auto [pictures, faults] = strict::h264::Read(stream);
        ExpectNone(faults);
        return WavesIn(pictures, &strict::h264::Picture::recoveryFrames, layers == 1 ? 3 : 6);
    };
    JoinAtWave<H264Film>(H264::kRefreshMode, H264::kRefreshPeriod, H264::kTemporalLayerCount,
                         H264::kActiveTemporalLayers, find);
}

/// Switches intra refresh on, with new headers before each cycle.
template <typename Properties, typename Film>
void AskForWaves(Film& film, uint32_t pictures) {
    EXPECT_EQ(film.encoder.Set(Properties::kRefreshMode, 2), 0u);
    EXPECT_EQ(film.encoder.Set(Properties::kRefreshPeriod, pictures), 0u);
    EXPECT_EQ(film.encoder.Set(Properties::kHeaderRepeatMode, 1), 0u);
}

/// Viewers can join at any cycle, although decoders can't begin with every frame number. The GPU's decoder
/// gets only what an application parses from the stream.
template <typename Properties, typename Film>
void BeginWithAnyWave(const std::string& name) {
    constexpr uint32_t kWave = 4, kPictures = 5 * kWave;
    SCOPED_TRACE(name);
    sim::Testbed bed({.chip = sim::kChip146});
    sim::Dx9Device& device = bed.OpenDx9();
    Film film(device);
    AskForWaves<Properties>(film, kWave);
    ASSERT_EQ(film.encoder.SetState(PropertyEncoder::kRunning), 0u);
    std::vector<size_t> starts;
    for (uint32_t i = 0; i < kPictures; ++i) {
        starts.push_back(film.stream.size());
        ASSERT_EQ(film.Add(), 0u);
    }
    const std::vector<sim::Frame> all = film.Decode(film.stream);
    for (uint32_t first = 0; first < kPictures; first += kWave) {
        SCOPED_TRACE(first);
        const sim::ByteView rest = sim::ByteView(film.stream).subspan(starts[first]);
        const sim::Clip clip = sim::OpenClip(name, rest);
        const uint32_t whole = kPictures - first - kWave + 1;  // from the last picture of the cycle on
        for (const std::vector<sim::Frame>& shown :
             {film.Decode(rest), sim::ClipPlayer(device, clip).Play()}) {
            ASSERT_GE(shown.size(), whole);
            for (uint32_t i = 1; i <= whole; ++i) EXPECT_EQ(shown[shown.size() - i], all[kPictures - i]) << i;
        }
    }
}

TEST(StreamPromises, LetPlayersBeginWithAnyWave) {
    BeginWithAnyWave<H264, H264Film>("waves.h264");
    BeginWithAnyWave<Hevc102, HevcFilm>("waves.hevc");
}

TEST(StreamPromises, LetPlayersJoinHevcAtWaves) {
    const auto find = [](const sim::ByteList& stream, uint32_t layers) {
        const auto [pictures, faults] = strict::hevc::Read(stream);
        ExpectNone(faults);
        return WavesIn(pictures, &strict::hevc::Picture::recoveryOrders, layers == 1 ? 3 : 12);
    };
    JoinAtWave<HevcFilm>(Hevc102::kRefreshMode, Hevc102::kRefreshPeriod, Hevc102::kTemporalLayerCount,
                         Hevc102::kActiveTemporalLayers, find);
}

/// Also if a cycle is longer than the usual range of picture order counts, on engines that never see the
/// parameter sets.
TEST(StreamPromises, TellWhenLongHevcWavesEnd) {
    constexpr uint32_t kWave = 12;
    struct Encoder {
        const encode_test::PropertyFilm::Codec& codec;
        sim::Chip chip;
        uint32_t mode, period, layers, activeLayers, candidates;
    };
    const Encoder encoders[] = {
        {encode_test::kCodecs[0], sim::kChip146, Hevc102::kRefreshMode, Hevc102::kRefreshPeriod,
         Hevc102::kTemporalLayerCount, Hevc102::kActiveTemporalLayers, Hevc102::kMaxMergeCandidates},
        {encode_test::kCodecs[0], sim::kChip141, Hevc102::kRefreshMode, Hevc102::kRefreshPeriod,
         Hevc102::kTemporalLayerCount, Hevc102::kActiveTemporalLayers, Hevc102::kMaxMergeCandidates},
        {encode_test::kCodecs[2], sim::kChip141, Hevc106::kRefreshMode, Hevc106::kRefreshPeriod,
         Hevc106::kTemporalLayerCount, Hevc106::kActiveTemporalLayers, Hevc106::kMaxMergeCandidates}};
    for (const auto& [codec, chip, mode, period, layerCount, activeLayers, candidates] : encoders) {
        for (const auto& [layers, active] : {std::pair(1u, 1u), {3u, 1u}, {3u, 3u}, {4u, 2u}}) {
            SCOPED_TRACE(testing::Message() << static_cast<uint32_t>(codec.interface) << " on " << chip.family
                                            << ", " << active << " of " << layers << " layers");
            sim::Testbed bed({.chip = chip, .settings = {{"HevcEncEnable", "1"}}});
            encode_test::PropertyFilm film(bed.OpenDx9(), codec);
            for (const auto& [property, value] : {std::pair(mode, 2u),
                                                  {period, kWave},
                                                  {layerCount, layers},
                                                  {activeLayers, active},
                                                  {candidates, 1 + (layers + active) % 5}}) {
                ASSERT_EQ(film.encoder.Set(property, value), 0u);
            }
            ASSERT_EQ(film.encoder.SetState(PropertyEncoder::kRunning), 0u);
            const uint32_t wave = kWave << (active - 1);
            for (uint32_t i = 0; i < 2 * wave; ++i) ASSERT_EQ(film.Add(), 0u);
            ASSERT_EQ(film.encoder.Set(activeLayers, layers), 0u);
            for (uint32_t i = 0; i < 4; ++i) ASSERT_EQ(film.Add(), 0u);
            EXPECT_TRUE(film.ShowsAll());
            const auto [pictures, faults] = strict::hevc::Read(film.stream);
            ExpectNone(faults);
            ASSERT_EQ(pictures.size(), 2 * wave + 4);
            EXPECT_EQ(pictures[wave].recoveryOrders, (kWave - 1) << (layers - 1));
        }
    }
}

/// Players lose less of a picture with several slices.
TEST(StreamPromises, HaveTheSlicesThatTheApplicationWants) {
    struct Encoder {
        const encode_test::PropertyFilm::Codec& codec;
        sim::Chip chip;
        uint32_t perSlice, perSegment, arithmetic;
    };
    constexpr uint32_t kNone = 0;
    const Encoder encoders[] = {
        {encode_test::kCodecs[1], sim::kChip142, H264::kMacroblocksPerSlice, kNone, kNone},
        {encode_test::kCodecs[1], sim::kChip146, H264::kMacroblocksPerSlice, kNone,
         H264::kCabacEntropyCoding},
        {encode_test::kCodecs[0], sim::kChip146, Hevc102::kCtbsPerSlice, Hevc102::kCtbsPerSliceSegment,
         kNone},
        {encode_test::kCodecs[0], sim::kChip141, Hevc102::kCtbsPerSlice, Hevc102::kCtbsPerSliceSegment,
         kNone},
        {encode_test::kCodecs[2], sim::kChip141, Hevc106::kCtbsPerSlice, Hevc106::kCtbsPerSliceSegment,
         kNone}};
    for (const auto& [codec, chip, perSlice, perSegment, arithmetic] : encoders) {
        SCOPED_TRACE(testing::Message() << static_cast<uint32_t>(codec.interface) << " on " << chip.family);
        sim::Testbed bed({.chip = chip, .settings = {{"HevcEncEnable", "1"}}});
        encode_test::PropertyFilm film(bed.OpenDx9(), codec);
        const bool isH264 = perSegment == kNone;
        const uint32_t blocks = isH264 ? 300 : 20;  // in a picture
        if (!isH264) {
            ASSERT_EQ(film.encoder.Set(perSegment, 3), 0u);
        }
        if (arithmetic != kNone) {
            ASSERT_EQ(film.encoder.Set(arithmetic, 1), 0u);
        }
        ASSERT_EQ(film.encoder.SetState(PropertyEncoder::kRunning), 0u);
        std::vector<ptrdiff_t> wanted;
        for (const uint32_t count : {blocks, blocks / 3, blocks / 4, 11u, blocks / 2 + 1, 2 * blocks}) {
            ASSERT_EQ(film.encoder.Set(perSlice, count), 0u);
            ASSERT_EQ(film.Add(), 0u);
            ptrdiff_t units = 0;
            for (uint32_t first = 0; first < blocks; first += count) {
                const uint32_t inSlice = std::min(count, blocks - first);
                units += isH264 ? 1 : (inSlice + 2) / 3;
            }
            wanted.push_back(units);
        }
        EXPECT_TRUE(film.ShowsAll());
        std::vector<ptrdiff_t> units;
        const auto count = [&](const auto& stream, uint32_t lastSlice) {
            ExpectNone(stream.faults);
            for (const auto& picture : stream.pictures) {
                units.push_back(
                    std::ranges::count_if(picture.units, [&](uint32_t unit) { return unit <= lastSlice; }));
            }
        };
        if (isH264) {
            count(strict::h264::Read(film.stream), 5);
        } else {
            count(strict::hevc::Read(film.stream), 31);
        }
        EXPECT_EQ(units, wanted);
    }
}

/// Viewers that join at a cycle need the headers that otherwise come with key pictures.
TEST(StreamPromises, ComeAgainWithEachWave) {
    constexpr uint32_t kWave = 4, kPictures = 3 * kWave;
    sim::Testbed bed({.chip = sim::kChip146});
    H264Film h264(bed.OpenDx9());
    AskForWaves<H264>(h264, kWave);
    HevcFilm hevc(bed.OpenDx9());
    AskForWaves<Hevc102>(hevc, kWave);
    ASSERT_EQ(SetContentLight(hevc.encoder, true), 0u);
    for (PropertyEncoder* const encoder : {&h264.encoder, &hevc.encoder})
        ASSERT_EQ(encoder->SetState(PropertyEncoder::kRunning), 0u);
    for (uint32_t i = 0; i < kPictures; ++i) {
        ASSERT_EQ(h264.Add(), 0u);
        ASSERT_EQ(hevc.Add(), 0u);
    }
    const auto [h264Pictures, h264Faults] = strict::h264::Read(h264.stream);
    const auto [hevcPictures, hevcFaults] = strict::hevc::Read(hevc.stream);
    ExpectNone(h264Faults);
    ExpectNone(hevcFaults);
    ASSERT_EQ(h264Pictures.size(), kPictures);
    ASSERT_EQ(hevcPictures.size(), kPictures);
    for (uint32_t i = 0; i < kPictures; ++i) {
        SCOPED_TRACE(i);
        constexpr uint32_t kH264SequenceSet = 7;
        const bool isEntry = i % kWave == 0;
        EXPECT_EQ(std::ranges::count(h264Pictures[i].units, kH264SequenceSet), isEntry);
        EXPECT_EQ(std::ranges::count(hevcPictures[i].units, strict::hevc::kSequenceSet), isEntry);
        EXPECT_EQ(
            std::ranges::count(hevcPictures[i].messages, strict::hevc::kContentLight, &strict::Message::type),
            isEntry);
    }
}

/// Applications often request a key picture for a new viewer, who needs the parameter sets, too. By default
/// they come with key pictures only.
TEST(StreamPromises, ComeWithKeyPicturesOnRequest) {
    sim::Testbed bed({.chip = sim::kChip146, .settings = {{"HevcEncEnable", "1"}}});
    const uint32_t types[] = {Hevc102::kPictureTypeRequest, H264::kPictureTypeRequest,
                              Hevc106::kPictureTypeRequest};
    for (size_t i = 0; i < std::size(encode_test::kCodecs); ++i) {
        const encode_test::PropertyFilm::Codec& codec = encode_test::kCodecs[i];
        for (const bool codesFields : {false, true}) {
            if (codesFields && codec.interface != encode_test::Interface::H264) continue;
            SCOPED_TRACE(testing::Message() << static_cast<uint32_t>(codec.interface) << codesFields);
            encode_test::PropertyFilm film(bed.OpenDx9(), codec);
            if (codesFields) {
                ASSERT_EQ(film.encoder.Set(H264::kFieldCoding, 1), 0u);
                ASSERT_EQ(film.encoder.Set(H264::kHeight, kHeight / 2), 0u);
            }
            ASSERT_EQ(film.encoder.SetState(PropertyEncoder::kRunning), 0u);
            size_t joined = 0;
            for (uint32_t picture = 0; picture < 8; ++picture) {
                if (codesFields) film.encoder.Set(H264::kIsBottomField, picture % 2);
                film.encoder.Set(types[i], picture == 4);
                if (picture == 4) joined = film.stream.size();
                ASSERT_EQ(film.Add(), 0u);
            }
            EXPECT_EQ(film.Decode(film.stream).size(), codesFields ? 4 : 8u);
            film.stream.erase(film.stream.begin(), film.stream.begin() + static_cast<ptrdiff_t>(joined));
            EXPECT_EQ(film.Decode(film.stream).size(), codesFields ? 2 : 4u);
        }
    }
}

TEST(StreamPromises, OfTheDecodeEnginesOwnInterfaceHaveARate) {
    sim::Testbed bed({.chip = sim::kChip141, .settings = {{"HevcEncEnable", "1"}}});
    encode_test::PropertyFilm film(bed.OpenDx9(), encode_test::kCodecs[2]);
    ASSERT_EQ(film.encoder.SetState(PropertyEncoder::kRunning), 0u);
    ASSERT_EQ(film.Add(), 0u);
    const auto [pictures, faults] = strict::hevc::Read(film.stream);
    ExpectNone(faults);
    EXPECT_EQ(pictures.at(0).sequence.usability->PicturesPerSecond(), 30);
}

/// The recordings have no periodic IDR pictures, and a message with each picture at which players can begin.
TEST(StreamPromises, LetHevcRecordingsFollowEachOther) {
    sim::Testbed bed({.chip = sim::kChip146});
    HevcFilm film(bed.OpenDx9());
    ASSERT_EQ(film.encoder.Set(Hevc102::kIdrInterval, 0), 0u);
    ASSERT_EQ(film.encoder.Set(Hevc102::kKeyPeriod, 4), 0u);
    ASSERT_EQ(SetContentLight(film.encoder, true), 0u);
    for (int recording = 0; recording < 3; ++recording) {
        ASSERT_EQ(film.encoder.SetState(PropertyEncoder::kRunning), 0u);
        for (int i = 0; i < 7; ++i) ASSERT_EQ(film.Add(), 0u);
        ASSERT_EQ(film.encoder.SetState(PropertyEncoder::kIdle), 0u);
    }
    EXPECT_TRUE(film.ShowsAll());
    const auto [pictures, faults] = strict::hevc::Read(film.stream);
    ExpectNone(faults);
    for (const auto& picture : pictures) EXPECT_EQ(picture.messages.size(), picture.IsRandomAccess());
}

/// If two successive IDR pictures have the same idr_pic_id, decoders may drop the second one as a repetition.
TEST(StreamPromises, LetH264RecordingsFollowEachOther) {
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

/// Decoders accept changed parameter sets only before an IDR picture.
TEST(StreamPromises, ChangeWithIdrPictures) {
    sim::Testbed bed({.chip = sim::kChip146});
    HevcFilm film(bed.OpenDx9());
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
    for (const auto& [picture, type, rate, level] : {std::tuple(4u, strict::hevc::kRandomAccess, 30, 93u),
                                                     {8u, strict::hevc::kIdr, 60, 93u},
                                                     {12u, strict::hevc::kIdr, 60, 123u},
                                                     {16u, strict::hevc::kRandomAccess, 60, 123u}}) {
        SCOPED_TRACE(picture);
        EXPECT_EQ(pictures[picture].type, type);
        EXPECT_EQ(pictures[picture].sequence.usability->PicturesPerSecond(), rate);
        EXPECT_EQ(pictures[picture].sequence.level, level);
    }
}

TEST(StreamPromises, OfBaselineHoldWithReorderedPictures) {
    sim::Testbed bed({.chip = sim::kChip146});
    H264Film film(bed.OpenDx9());
    ASSERT_EQ(film.encoder.Set(H264::kProfile, 66), 0u);
    ASSERT_EQ(film.encoder.Set(H264::kNumRefFrames, 2), 0u);
    ASSERT_EQ(film.encoder.Set(H264::kBPictureCount, 1), 0u);
    ASSERT_EQ(film.encoder.Set(H264::kWeightedBipredMode, 2), 0u);
    ASSERT_EQ(film.encoder.SetState(PropertyEncoder::kRunning), 0u);
    ASSERT_EQ(film.Add(), 0u);
    ExpectNone(strict::h264::Read(film.stream).faults);
}

/// Pictures of a single colour must be shown as the VUI says that RGB was converted.
TEST(StreamPromises, OfColoursHoldForRgb) {
    constexpr double kRed = 200, kGreen = 60, kBlue = 30;  // the left colour of `DrawTwoColors`
    struct Colours {
        const char* name;
        std::optional<std::array<uint32_t, 6>> signal;
        double red, blue;
        bool isFull;
        uint32_t matrix;
    };
    const Colours cases[] = {
        {"nothing said", {}, 0.299, 0.114, false, 6},
        {"BT.709", std::array<uint32_t, 6>{5, 0, 1, 1, 1, 1}, 0.2126, 0.0722, false, 1},
        {"BT.709 of full range", std::array<uint32_t, 6>{5, 1, 1, 1, 1, 1}, 0.2126, 0.0722, true, 1},
        {"BT.601 of full range", std::array<uint32_t, 6>{5, 1, 1, 6, 6, 6}, 0.299, 0.114, true, 6},
        {"BT.2020", std::array<uint32_t, 6>{5, 0, 1, 9, 14, 9}, 0.2627, 0.0593, false, 9},
        {"first high definition", std::array<uint32_t, 6>{5, 0, 1, 7, 7, 7}, 0.212, 0.087, false, 7},
        {"what RGB can't become", std::array<uint32_t, 6>{5, 1, 1, 1, 1, 8}, 0.299, 0.114, true, 6},
    };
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
            SCOPED_TRACE(testing::Message() << name << " on " << chip.family << " for usage " << usage);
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
                EXPECT_EQ(pictures[0].sequence.usability->topChroma, 1u) << "between the pixels";
            }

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
