#include <array>
#include <gtest/gtest.h>
#include <string>
#include <tuple>
#include <utility>
#include <vector>

#include "encode/film.h"
#include "encode/newer/settings/hevc_properties.h"
#include "simulator/bitstream/hevc_syntax.h"
#include "simulator/bitstream/nal_units.h"
#include "simulator/gpu/engines/packet_encode_engine.h"
#include "simulator/host/testbed.h"
#include "simulator/player/plain_decode.h"
#include "simulator/player/property_encoder.h"
#include "simulator/player/video_encoder.h"

namespace mmd::hevc_session_test {
namespace {

using sim::PropertyEncoder;
using sim::Testbed;
using Hevc102 = Hevc102Property;
using Hevc106 = Hevc106Property;

/// The property ids of the different interfaces.
struct Ids {
    PropertyEncoder::Interface interface;
    uint32_t width, height, layers, activeLayers, longTermSlots;
    uint32_t idrInterval, intraPeriod, refreshMode, refreshPeriod, cabacInitMode, maxMergeCandidates;
    uint32_t constrainedIntra, rateMethod;
    uint32_t input, type, marksLongTerm, longTermIndex, longTermMask, usesLongTerm;
};
template <class Property>
constexpr Ids IdsOf(PropertyEncoder::Interface interface) {
    return {.interface = interface,
            .width = Property::kWidth,
            .height = Property::kHeight,
            .layers = Property::kTemporalLayerCount,
            .activeLayers = Property::kActiveTemporalLayers,
            .longTermSlots = Property::kLongTermCount,
            .idrInterval = Property::kIdrInterval,
            .intraPeriod = Property::kKeyPeriod,
            .refreshMode = Property::kRefreshMode,
            .refreshPeriod = Property::kRefreshPeriod,
            .cabacInitMode = Property::kCabacInitMode,
            .maxMergeCandidates = Property::kMaxMergeCandidates,
            .constrainedIntra = Property::kConstrainedIntraPred,
            .rateMethod = Property::kRateControlMethod,
            .input = Property::kInputPicture,
            .type = Property::kPictureTypeRequest,
            .marksLongTerm = Property::kMarkLongTerm,
            .longTermIndex = Property::kLongTermIndex,
            .longTermMask = Property::kLongTermMask,
            .usesLongTerm = Property::kUseLongTermOnly};
}
constexpr Ids kHevc102Ids = IdsOf<Hevc102>(PropertyEncoder::Interface::Hevc);
constexpr Ids kHevc106Ids = IdsOf<Hevc106>(PropertyEncoder::Interface::DecodeEngineHevc);

/// An application that encodes HEVC with properties.
class Film : public encode_test::PropertyFilm {
public:
    template <typename Device>
    Film(Device& device, const Ids& ids, bool hasTenBits = false)
        : PropertyFilm(device, {ids.interface, ids.width, ids.height, ids.input, sim::DecodeHevc},
                       {.hasTenBits = hasTenBits}) {}
};

struct Engine {
    const char* name;
    const Ids* ids;
    sim::Chip chip;
    decltype(sim::HostDescription::settings) settings{};
};
const Engine kEngines[] = {
    {"first encode engine", &kHevc102Ids, sim::ChipFor(142, 1)},
    {"second encode engine", &kHevc102Ids, sim::kChip143},
    {"third encode engine", &kHevc102Ids, sim::kChip146},
    {"decode engine", &kHevc102Ids, sim::kChip141},
    {"decode engine's own interface", &kHevc106Ids, sim::kChip141, {{"HevcEncEnable", "1"}}},
};

TEST(HevcSession, GivesThePicturesBack) {
    for (const auto& [name, ids, chip, settings] : kEngines) {
        SCOPED_TRACE(name);
        Testbed bed({.chip = chip, .settings = settings});
        Film film(bed.OpenDx9(), *ids);
        ASSERT_TRUE(film.encoder) << std::hex << film.encoder.Result();
        ASSERT_EQ(film.encoder.SetState(PropertyEncoder::kRunning), 0u);
        for (int i = 0; i < 12; ++i) ASSERT_EQ(film.Add(), 0u) << i;
        EXPECT_TRUE(film.ShowsAll());
    }
}

TEST(HevcSession, CodesTenBits) {
    constexpr uint32_t kAsTheyAre = 0, kCopied = 1;
    for (const auto& [chip, format] : {std::pair{sim::kChip143, kAsTheyAre},
                                       {sim::kChip146, kAsTheyAre},
                                       {sim::ChipFor(142, 145), kCopied}}) {
        SCOPED_TRACE(chip.family);
        Testbed bed({.chip = chip});
        Film film(bed.OpenDx9(), kHevc102Ids, true);
        ASSERT_EQ(film.encoder.Set(Hevc102::kInputKind, format), 0u);
        ASSERT_EQ(film.encoder.Set(Hevc102::kHasTenBits, 1), 0u);
        ASSERT_EQ(film.encoder.SetState(PropertyEncoder::kRunning), 0u);
        for (int i = 0; i < 8; ++i) ASSERT_EQ(film.Add(), 0u) << i;
        EXPECT_TRUE(film.ShowsAll());
    }
}

/// Either the engine converts RGB, or the library does.
TEST(HevcSession, CodesRgb) {
    constexpr uint32_t kAsTheyAre = 0, kCopied = 1;
    for (const auto& [chip, format, hasTenBits] : {std::tuple{sim::kChip143, kAsTheyAre, false},
                                                   {sim::kChip146, kAsTheyAre, true},
                                                   {sim::ChipFor(142, 145), kCopied, false},
                                                   {sim::ChipFor(142, 145), kCopied, true}}) {
        SCOPED_TRACE(testing::Message() << chip.family << ", " << hasTenBits);
        Testbed bed({.chip = chip});
        sim::Dx9Device& dx9 = bed.OpenDx9();
        const sim::SurfaceHandle picture = dx9.CreateSurface(
            {.width = encode_test::kWidth, .height = encode_test::kHeight, .format = sim::kArgb8888});
        encode_test::DrawTwoColors(dx9.View(picture));
        Film film(dx9, kHevc102Ids);
        ASSERT_EQ(film.encoder.Set(Hevc102::kInputKind, format), 0u);
        ASSERT_EQ(film.encoder.Set(Hevc102::kHasTenBits, hasTenBits), 0u);
        ASSERT_EQ(film.encoder.SetState(PropertyEncoder::kRunning), 0u);
        ASSERT_EQ(film.encoder.SetSurface(Hevc102::kInputPicture, picture), 0u);
        ASSERT_EQ(film.encoder.Encode(), 0u);
        film.Collect();
        EXPECT_TRUE(encode_test::ShowsTwoColors(sim::DecodeHevc(film.stream), hasTenBits));
    }
}

/// The application declares that its pictures have another bit depth than the stream.
TEST(HevcSession, CodesEightBitsForTen) {
    Testbed bed({.chip = sim::kChip146});
    sim::Dx9Device& dx9 = bed.OpenDx9();
    encode_test::PropertyFilm film(dx9, {PropertyEncoder::Interface::Hevc, Hevc102::kWidth, Hevc102::kHeight,
                                         Hevc102::kInputPicture, sim::DecodeHevc});
    for (const auto& [id, value] : {std::pair(Hevc102::kHasTenBits, 1u), {Hevc102::kInputKind, 4}})
        ASSERT_EQ(film.encoder.Set(id, value), 0u) << id;
    ASSERT_EQ(film.encoder.SetState(sim::PropertyEncoder::kRunning), 0u);
    ASSERT_EQ(film.Add(), 0u);
    film.Collect();
    sim::Frame expected = encode_test::DrawPicture(0);
    for (std::vector<uint16_t>& plane : expected.planes)
        for (uint16_t& sample : plane) sample *= 4;
    EXPECT_EQ(sim::DecodeHevc(film.stream), std::vector{expected});
}

/// Applications can get the reconstructed pictures without a decoder.
TEST(HevcSession, GivesCodedPictures) {
    constexpr uint32_t kPictures = 3;
    for (const auto& [name, ids, chip, settings] : kEngines) {
        const bool hasTenBits = chip.family == 143 || chip.family == 146;
        SCOPED_TRACE(name);
        Testbed bed({.chip = chip, .settings = settings});
        sim::Dx9Device& dx9 = bed.OpenDx9();
        Film film(dx9, *ids, hasTenBits);
        if (hasTenBits) {
            ASSERT_EQ(film.encoder.Set(Hevc102::kHasTenBits, 1), 0u);
        }
        const sim::SurfaceHandle coded = dx9.CreateSurface({.width = encode_test::kWidth,
                                                            .height = encode_test::kHeight,
                                                            .format = hasTenBits ? sim::kP010 : sim::kNv12});
        const uint32_t property =
            ids == &kHevc102Ids ? Hevc102::kReconstructed + 0u : Hevc106::kReconstructed + 0u;
        ASSERT_EQ(film.encoder.SetSurface(property, coded), 0u);
        ASSERT_EQ(film.encoder.SetState(PropertyEncoder::kRunning), 0u);
        for (uint32_t i = 0; i < kPictures; ++i) ASSERT_EQ(film.Add(), 0u);
        EXPECT_EQ(
            sim::ReadFrame(dx9.View(coded), encode_test::kWidth, encode_test::kHeight),
            encode_test::DrawPicture(kPictures - 1, encode_test::kWidth, encode_test::kHeight, hasTenBits));
        for (const uint32_t format : {hasTenBits ? sim::kNv12 : sim::kP010, sim::kYv12}) {
            const sim::SurfaceHandle other = dx9.CreateSurface(
                {.width = encode_test::kWidth, .height = encode_test::kHeight, .format = format});
            ASSERT_EQ(film.encoder.SetSurface(property, other), 0u);
            EXPECT_EQ(film.Add(), PropertyEncoder::kFailed) << "other samples";
        }
    }
}

/// A session with random values for everything that affects references, also between pictures.
class RandomSession : encode_test::Dice {
public:
    RandomSession(uint32_t seed, const Ids& ids) : Dice(seed), ids_(ids) {}

    void Prepare(PropertyEncoder& encoder) {
        layers_ = 1 + Up(3);
        longTerm_ = Chance(50) ? Up(4) : 0;
        EXPECT_EQ(encoder.Set(ids_.layers, layers_), 0u);
        EXPECT_EQ(encoder.Set(ids_.longTermSlots, longTerm_), 0u);
        EXPECT_EQ(encoder.Set(ids_.activeLayers, 1 + Up(layers_ - 1)), 0u);
        EXPECT_EQ(encoder.Set(ids_.idrInterval, Up(3)), 0u);
        EXPECT_EQ(encoder.Set(ids_.intraPeriod, Chance(50) ? 0 : 3 + Up(20)), 0u);
        EXPECT_EQ(encoder.Set(ids_.refreshMode, Chance(70) ? 0 : 1 + Up(1)), 0u);
        EXPECT_EQ(encoder.Set(ids_.refreshPeriod, 1 + Up(10)), 0u);
        EXPECT_EQ(encoder.Set(ids_.cabacInitMode, Up(1)), 0u);
        EXPECT_EQ(encoder.Set(ids_.maxMergeCandidates, 1 + Up(4)), 0u);
        EXPECT_EQ(encoder.Set(ids_.constrainedIntra, Up(1)), 0u);
        EXPECT_EQ(encoder.Set(ids_.rateMethod, Up(3)), 0u);
        if (&ids_ == &kHevc102Ids) {
            EXPECT_EQ(encoder.Set(Hevc102::kLongTermMode, Up(1)), 0u);
        }
    }
    void ChoosePicture(PropertyEncoder& encoder) {
        const bool marks = longTerm_ != 0 && Chance(15);
        encoder.Set(ids_.marksLongTerm, marks);
        encoder.Set(ids_.longTermIndex, marks ? Up(longTerm_ - 1) : 0);
        encoder.Set(ids_.longTermMask, Up(0xFFFF));
        encoder.Set(ids_.usesLongTerm, Chance(10));
        encoder.Set(ids_.type, Chance(80) ? 0 : Up(marks ? 3 : 4));
        if (Chance(10)) encoder.Set(ids_.activeLayers, 1 + Up(layers_ - 1));
    }

private:
    const Ids& ids_;
    uint32_t layers_ = 1, longTerm_ = 0;
};

TEST(HevcSession, KeepsReferencesWhateverIsWanted) {
    const auto [first, end] = encode_test::RandomSeeds(4);
    for (const auto& [name, ids, chip, settings] : kEngines) {
        SCOPED_TRACE(name);
        Testbed bed({.chip = chip, .settings = settings});
        sim::Dx9Device& dx9 = bed.OpenDx9();
        for (uint32_t seed = first; seed < end && !HasFailure(); ++seed) {
            SCOPED_TRACE(seed);
            RandomSession session(seed, *ids);
            Film film(dx9, *ids);
            session.Prepare(film.encoder);
            ASSERT_EQ(film.encoder.SetState(PropertyEncoder::kRunning), 0u);
            for (int i = 0; i < 30; ++i) {
                session.ChoosePicture(film.encoder);
                ASSERT_EQ(film.Add(), 0u) << i;
            }
            EXPECT_TRUE(film.ShowsAll());
        }
    }
}

/// An application may ask for more layers than its stream has, and gets all that there are.
TEST(HevcSession, CodesAsManyLayersAsThereAre) {
    for (const auto& [name, ids, chip, settings] : {kEngines[2], kEngines[4]}) {
        SCOPED_TRACE(name);
        Testbed bed({.chip = chip, .settings = settings});
        Film film(bed.OpenDx9(), *ids);
        ASSERT_EQ(film.encoder.Set(ids->layers, 2), 0u);
        ASSERT_EQ(film.encoder.Set(ids->activeLayers, 4), 0u);
        ASSERT_EQ(film.encoder.SetState(PropertyEncoder::kRunning), 0u);
        for (int i = 0; i < 6; ++i) ASSERT_EQ(film.Add(), 0u) << i;
        EXPECT_TRUE(film.ShowsAll());
    }
}

/// If the host refuses a callback, the picture is either refused as well or encoded correctly.
TEST(HevcSession, SurvivesRefusalsOfTheHost) {
    using enum sim::Callback;
    for (const auto& [name, ids, chip, settings] : {kEngines[2], kEngines[4]}) {
        for (const sim::Callback callback : {AcquireCommandBuffer, DeviceFromHandle, QueryAllocationInfo}) {
            for (int after = 0; after < 6; ++after) {
                SCOPED_TRACE(std::string(name) + sim::NameOf(callback) + " after " + std::to_string(after));
                Testbed bed({.chip = chip, .settings = settings});
                Film film(bed.OpenDx9(), *ids);
                ASSERT_EQ(film.encoder.Set(ids->layers, 3), 0u);
                ASSERT_EQ(film.encoder.Set(ids->activeLayers, 3), 0u);
                ASSERT_EQ(film.encoder.SetState(PropertyEncoder::kRunning), 0u);
                encode_test::EncodeThroughRefusal(film, bed.faults, callback, after, 8);
                if (HasFailure()) return;
            }
        }
    }
}

/// Also if pictures wait for space.
TEST(HevcSession, SurvivesRefusalsOfDirect3D11Hosts) {
    using enum sim::Callback;
    for (const auto& [name, ids, chip, settings] : {kEngines[2], kEngines[4]}) {
        for (const sim::Callback callback :
             {DxxGetCommandBuffer, DxxAddAllocationRef, DxxCommitCommandBuffer, DxxReleaseCommandBuffer}) {
            for (const auto& [after, collects] : {std::pair(0, true), {3, true}, {0, false}, {3, false}}) {
                SCOPED_TRACE(std::string(name) + sim::NameOf(callback) + " after " + std::to_string(after));
                Testbed bed({.chip = chip, .settings = settings});
                Film film(bed.OpenDx11(), *ids);
                film.collects = collects;
                ASSERT_EQ(film.encoder.SetState(PropertyEncoder::kRunning), 0u);
                encode_test::EncodeThroughRefusal(film, bed.faults, callback, after, 8);
                if (HasFailure()) return;
            }
        }
    }
}

TEST(HevcSession, EndsThoughTheEngineHasStopped) {
    for (const auto& [name, ids, chip, settings] : {kEngines[1], kEngines[4]}) {
        SCOPED_TRACE(name);
        Testbed bed({.chip = chip, .settings = settings});
        auto& engine = encode_test::ReplaceEngine<sim::PacketEncodeEngine>(bed);
        Film film(bed.OpenDx9(), *ids);
        ASSERT_EQ(film.encoder.SetState(PropertyEncoder::kRunning), 0u);
        ASSERT_EQ(film.Add(), 0u);
        EXPECT_TRUE(film.ShowsAll());
        engine.StopAfter(1);
        for (int i = 0; i < 12; ++i) film.Add();
        EXPECT_EQ(film.encoder.SetState(PropertyEncoder::kIdle), 0u);
        engine.StopAfter(UINT32_MAX);
        EXPECT_EQ(film.encoder.SetState(PropertyEncoder::kRunning), 0u);
        Film next(bed.OpenDx9(), *ids);
        ASSERT_EQ(next.encoder.SetState(PropertyEncoder::kRunning), 0u);
        ASSERT_EQ(next.Add(), 0u);
        EXPECT_TRUE(next.ShowsAll());
    }
}

std::vector<uint32_t> UnitTypes(sim::ByteView stream) {
    std::vector<uint32_t> types;
    for (const sim::ByteView unit : sim::SplitUnits(stream))
        types.push_back(sim::hevc::UnitHeader(unit).type);
    return types;
}

TEST(HevcSession, PutsHeadersWhereTheyAreWanted) {
    constexpr uint32_t kDelimiter = 35, kMessage = 39, kTrailing = 1, kIdr = 20;
    constexpr uint32_t kSetDisplayMetadata = 18;
    struct {
        uint32_t kind = 0;
        const void* values;
        uint32_t onlyWithIdr;
    } metadata{.values = nullptr, .onlyWithIdr = 1};
    const std::array<uint32_t, 10> display{13250, 7500,  34000, 34500,    3000,
                                           16000, 15635, 16450, 10000000, 50};
    metadata.values = display.data();
    for (const auto& [name, ids, chip, settings] : {kEngines[0], kEngines[2], kEngines[3]}) {
        SCOPED_TRACE(name);
        Testbed bed({.chip = chip, .settings = settings});
        Film film(bed.OpenDx9(), *ids);
        ASSERT_EQ(film.encoder.Set(Hevc102::kHeaderRepeatMode, 2), 0u);
        ASSERT_EQ(film.encoder.Command(kSetDisplayMetadata, metadata), 0u);
        ASSERT_EQ(film.encoder.SetState(PropertyEncoder::kRunning), 0u);
        for (const uint32_t type : {0, 0, 1}) {
            film.encoder.Set(ids->type, type);
            ASSERT_EQ(film.Add(), 0u);
        }
        std::vector<uint32_t> start{kDelimiter, 32, 33, 34};
        if (chip.family != 142) start.push_back(kMessage);  // the engine of family 142 can't write any
        start.push_back(kIdr);
        std::vector<uint32_t> expected = start;
        expected.insert(expected.end(), {kDelimiter, kTrailing});
        expected.insert(expected.end(), start.begin(), start.end());
        EXPECT_EQ(UnitTypes(film.stream), expected);
        EXPECT_TRUE(film.ShowsAll());
    }
}

TEST(HevcSession, RefusesWhatNoStreamCanBe) {
    for (const auto& [name, ids, chip, settings] : {kEngines[0], kEngines[3], kEngines[4]}) {
        SCOPED_TRACE(name);
        Testbed bed({.chip = chip, .settings = settings});
        sim::Dx9Device& dx9 = bed.OpenDx9();
        Film film(dx9, *ids);
        ASSERT_EQ(film.encoder.Set(ids->longTermSlots, 16), 0u);
        EXPECT_EQ(film.encoder.SetState(PropertyEncoder::kRunning), PropertyEncoder::kFailed)
            << "more pictures than decoders keep";
        ASSERT_EQ(film.encoder.Set(ids->longTermSlots, 2), 0u);
        ASSERT_EQ(film.encoder.SetState(PropertyEncoder::kRunning), 0u);
        ASSERT_EQ(film.Add(), 0u);
        film.encoder.Set(ids->marksLongTerm, 1);
        film.encoder.Set(ids->longTermIndex, 2);
        EXPECT_EQ(film.Add(), PropertyEncoder::kFailed) << "no such long-term picture";
        film.encoder.Set(ids->longTermIndex, 1);
        for (const uint32_t format : {sim::kYuy2, sim::kYv12}) {
            const sim::SurfaceHandle picture =
                dx9.CreateSurface({.width = 512, .height = 512, .format = format});
            film.encoder.SetSurface(ids->input, picture);
            EXPECT_EQ(film.encoder.Encode(), PropertyEncoder::kFailed) << "samples of another kind";
        }
        EXPECT_EQ(film.Add(), 0u);
        EXPECT_TRUE(film.ShowsAll());
    }
}

/// Only encode engines are tuned by tables from a file, and read additional surfaces.
TEST(HevcSession, NeedsNoTablesOnTheDecodeEngine) {
    const auto& [name, ids, chip, settings] = kEngines[3];
    Testbed bed({.chip = chip, .settings = settings});
    sim::Dx9Device& dx9 = bed.OpenDx9();
    Film film(dx9, *ids);
    ASSERT_EQ(film.encoder.Set(Hevc102::kInputKind, 1), 0u);
    ASSERT_EQ(film.encoder.SetState(PropertyEncoder::kRunning), 0u);
    const sim::SurfaceHandle rgb = dx9.CreateSurface(
        {.width = encode_test::kWidth, .height = encode_test::kHeight, .format = sim::kArgb8888});
    ASSERT_EQ(film.encoder.SetSurface(Hevc102::kReadPicture, rgb), 0u);
    film.collects = false;
    for (int i = 0; i < 8; ++i) ASSERT_EQ(film.Add(), 0u) << i;
    EXPECT_TRUE(film.ShowsAll());
}

}  // namespace
}  // namespace mmd::hevc_session_test
