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

// GPUs of the families 142, 143 and 146 have the first, second and third generation of the newer encode
// engines. Family 141 encodes HEVC on its decode engine. That also has an interface of its own, which the
// setting "HevcEncEnable" switches on. `ChipFor(142, 145)` is a later GPU of family 142, which has the
// second generation, too.

// `PropertyFilm::Add` encodes the next picture, and `ShowsAll` expects all accepted ones in the decoded
// stream, unchanged: the simulated engines code such plain pictures without loss.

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

/// An engine that encodes HEVC, and how applications use it.
struct Engine {
    const char* name;
    const Ids* ids;  ///< of the interface's properties
    sim::Chip chip;
    decltype(sim::HostDescription::settings) settings{};  ///< that switch the interface on
};
const Engine kEngines[] = {
    {"first encode engine", &kHevc102Ids, sim::kChip142},
    {"second encode engine", &kHevc102Ids, sim::kChip143},
    {"third encode engine", &kHevc102Ids, sim::kChip146},
    {"decode engine", &kHevc102Ids, sim::kChip141},
    {"decode engine's own interface", &kHevc106Ids, sim::kChip141, {{"HevcEncEnable", "1"}}},
};
const Engine &kFirstEngine = kEngines[0], &kSecondEngine = kEngines[1], &kThirdEngine = kEngines[2],
             &kDecodeEngine = kEngines[3], &kOwnInterface = kEngines[4];

/// What applications say about the format of their pictures. If it is another one than the stream's, engines
/// of family 142 only read copies in the stream's format, which the library makes.
enum InputKind : uint32_t { kLikeStream = 0, kOtherFormat = 1 };

TEST(HevcEncodeSession, OutputDecodesToTheInputOnEachEngine) {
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

/// Engines of the families 143 and 146 read ten-bit pictures themselves, those of family 142 get copies.
TEST(HevcEncodeSession, EncodesTenBitPictures) {
    for (const auto& [chip, kind] : {std::pair{sim::kChip143, kLikeStream},
                                     {sim::kChip146, kLikeStream},
                                     {sim::ChipFor(142, 145), kOtherFormat}}) {
        SCOPED_TRACE(testing::Message() << "GPU family " << chip.family);
        Testbed bed({.chip = chip});
        Film film(bed.OpenDx9(), kHevc102Ids, /*hasTenBits=*/true);
        ASSERT_EQ(film.encoder.Set(Hevc102::kInputKind, kind), 0u);
        ASSERT_EQ(film.encoder.Set(Hevc102::kHasTenBits, 1), 0u);
        ASSERT_EQ(film.encoder.SetState(PropertyEncoder::kRunning), 0u);
        for (int i = 0; i < 8; ++i) ASSERT_EQ(film.Add(), 0u) << i;
        EXPECT_TRUE(film.ShowsAll());
    }
}

/// The library converts RGB to the stream's format and bit depth.
TEST(HevcEncodeSession, EncodesRgbPictures) {
    for (const auto& [chip, kind, hasTenBits] : {std::tuple{sim::kChip143, kLikeStream, false},
                                                 {sim::kChip146, kLikeStream, true},
                                                 {sim::ChipFor(142, 145), kOtherFormat, false},
                                                 {sim::ChipFor(142, 145), kOtherFormat, true}}) {
        SCOPED_TRACE(testing::Message()
                     << "GPU family " << chip.family << (hasTenBits ? ", ten bits" : ", eight bits"));
        Testbed bed({.chip = chip});
        sim::Dx9Device& dx9 = bed.OpenDx9();
        const sim::SurfaceHandle picture = dx9.CreateSurface(
            {.width = encode_test::kWidth, .height = encode_test::kHeight, .format = sim::kArgb8888});
        encode_test::DrawTwoColors(dx9.View(picture));
        Film film(dx9, kHevc102Ids);
        ASSERT_EQ(film.encoder.Set(Hevc102::kInputKind, kind), 0u);
        ASSERT_EQ(film.encoder.Set(Hevc102::kHasTenBits, hasTenBits), 0u);
        ASSERT_EQ(film.encoder.SetState(PropertyEncoder::kRunning), 0u);
        ASSERT_EQ(film.encoder.SetSurface(Hevc102::kInputPicture, picture), 0u);
        ASSERT_EQ(film.encoder.Encode(), 0u);
        film.Collect();
        EXPECT_TRUE(encode_test::ShowsTwoColors(sim::DecodeHevc(film.stream), hasTenBits));
    }
}

/// The application declares that its pictures have eight bits, while the stream has ten.
TEST(HevcEncodeSession, EncodesEightBitPicturesInATenBitStream) {
    Testbed bed({.chip = sim::kChip146});
    sim::Dx9Device& dx9 = bed.OpenDx9();
    encode_test::PropertyFilm film(dx9, {PropertyEncoder::Interface::Hevc, Hevc102::kWidth, Hevc102::kHeight,
                                         Hevc102::kInputPicture, sim::DecodeHevc});
    constexpr uint32_t kEightBits = 4;  // a further kind of input
    for (const auto& [id, value] : {std::pair(Hevc102::kHasTenBits, 1u), {Hevc102::kInputKind, kEightBits}})
        ASSERT_EQ(film.encoder.Set(id, value), 0u) << id;
    ASSERT_EQ(film.encoder.SetState(sim::PropertyEncoder::kRunning), 0u);
    ASSERT_EQ(film.Add(), 0u);
    film.Collect();
    // Values of eight bits are four times as large with ten.
    sim::Frame expected = encode_test::DrawPicture(0);
    for (std::vector<uint16_t>& plane : expected.planes)
        for (uint16_t& sample : plane) sample *= 4;
    EXPECT_EQ(sim::DecodeHevc(film.stream), std::vector{expected});
}

/// Applications can get the reconstructed pictures without a decoder.
TEST(HevcEncodeSession, WritesReconstructedPicturesToTheApplicationsSurface) {
    constexpr uint32_t kPictures = 3;
    for (const auto& [name, ids, chip, settings] : kEngines) {
        const bool hasTenBits = chip.family == 143 || chip.family == 146;  // these GPUs can encode them
        SCOPED_TRACE(name);
        Testbed bed({.chip = chip, .settings = settings});
        sim::Dx9Device& dx9 = bed.OpenDx9();
        Film film(dx9, *ids, hasTenBits);
        if (hasTenBits) {
            ASSERT_EQ(film.encoder.Set(Hevc102::kHasTenBits, 1), 0u);
        }
        // The surface must have the stream's bit depth. After the last picture, it contains that.
        const sim::SurfaceHandle reconstructed =
            dx9.CreateSurface({.width = encode_test::kWidth,
                               .height = encode_test::kHeight,
                               .format = hasTenBits ? sim::kP010 : sim::kNv12});
        const uint32_t property =
            ids == &kHevc102Ids ? Hevc102::kReconstructed + 0u : Hevc106::kReconstructed + 0u;
        ASSERT_EQ(film.encoder.SetSurface(property, reconstructed), 0u);
        ASSERT_EQ(film.encoder.SetState(PropertyEncoder::kRunning), 0u);
        for (uint32_t i = 0; i < kPictures; ++i) ASSERT_EQ(film.Add(), 0u);
        EXPECT_EQ(
            sim::ReadFrame(dx9.View(reconstructed), encode_test::kWidth, encode_test::kHeight),
            encode_test::DrawPicture(kPictures - 1, encode_test::kWidth, encode_test::kHeight, hasTenBits));
        for (const uint32_t format : {hasTenBits ? sim::kNv12 : sim::kP010, sim::kYv12}) {
            const sim::SurfaceHandle other = dx9.CreateSurface(
                {.width = encode_test::kWidth, .height = encode_test::kHeight, .format = format});
            ASSERT_EQ(film.encoder.SetSurface(property, other), 0u);
            EXPECT_EQ(film.Add(), PropertyEncoder::kFailed) << "a surface of another format";
        }
    }
}

/// A session with random values for everything that affects references, also between pictures. `Up(n)` is a
/// random number from 0 to n, and `Chance(p)` is true in p percent of its calls.
class RandomSession : encode_test::Dice {
public:
    RandomSession(uint32_t seed, const Ids& ids) : Dice(seed), ids_(ids) {}

    /// Sets the properties that can't change while the session runs.
    void Prepare(PropertyEncoder& encoder) {
        layers_ = 1 + Up(3);
        longTerm_ = Chance(50) ? Up(4) : 0;
        EXPECT_EQ(encoder.Set(ids_.layers, layers_), 0u);
        EXPECT_EQ(encoder.Set(ids_.longTermSlots, longTerm_), 0u);
        EXPECT_EQ(encoder.Set(ids_.activeLayers, 1 + Up(layers_ - 1)), 0u);
        EXPECT_EQ(encoder.Set(ids_.idrInterval, Up(3)), 0u);
        EXPECT_EQ(encoder.Set(ids_.intraPeriod, Chance(50) ? 0 : 3 + Up(20)), 0u);
        // No intra refresh, or one cycle in each period, or one cycle after another.
        EXPECT_EQ(encoder.Set(ids_.refreshMode, Chance(70) ? 0 : 1 + Up(1)), 0u);
        EXPECT_EQ(encoder.Set(ids_.refreshPeriod, 1 + Up(10)), 0u);
        EXPECT_EQ(encoder.Set(ids_.cabacInitMode, Up(1)), 0u);
        EXPECT_EQ(encoder.Set(ids_.maxMergeCandidates, 1 + Up(4)), 0u);
        EXPECT_EQ(encoder.Set(ids_.constrainedIntra, Up(1)), 0u);
        EXPECT_EQ(encoder.Set(ids_.rateMethod, Up(3)), 0u);  // fixed quantiser, two variable rates, constant
        if (&ids_ == &kHevc102Ids) {
            EXPECT_EQ(encoder.Set(Hevc102::kLongTermMode, Up(1)), 0u);
        }
    }
    /// Chooses the next picture's type and long-term references, and sometimes another number of layers.
    void ChoosePicture(PropertyEncoder& encoder) {
        const bool marks = longTerm_ != 0 && Chance(15);
        encoder.Set(ids_.marksLongTerm, marks);
        encoder.Set(ids_.longTermIndex, marks ? Up(longTerm_ - 1) : 0);
        encoder.Set(ids_.longTermMask, Up(0xFFFF));
        encoder.Set(ids_.usesLongTerm, Chance(10));
        // Requested types. The last one is predicted in another way, and can't become a long-term reference.
        constexpr uint32_t kAutomatic = 0, kPredicted = 3, kOtherPredicted = 4;
        encoder.Set(ids_.type, Chance(80) ? kAutomatic : Up(marks ? kPredicted : kOtherPredicted));
        if (Chance(10)) encoder.Set(ids_.activeLayers, 1 + Up(layers_ - 1));
    }

private:
    const Ids& ids_;
    uint32_t layers_ = 1, longTerm_ = 0;
};

/// Temporal layers, long-term references and picture types are chosen at random. A wrong reference would show
/// in the decoded pictures.
TEST(HevcEncodeSession, OutputDecodesToTheInputWithRandomReferences) {
    const auto [first, end] = encode_test::RandomSeeds(4);
    for (const auto& [name, ids, chip, settings] : kEngines) {
        SCOPED_TRACE(name);
        Testbed bed({.chip = chip, .settings = settings});
        sim::Dx9Device& dx9 = bed.OpenDx9();
        for (uint32_t seed = first; seed < end && !HasFailure(); ++seed) {
            SCOPED_TRACE(testing::Message() << "seed " << seed);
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
TEST(HevcEncodeSession, LimitsTheActiveTemporalLayersToThoseOfTheStream) {
    for (const auto& [name, ids, chip, settings] : {kThirdEngine, kOwnInterface}) {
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
TEST(HevcEncodeSession, OutputsEachAcceptedPictureWhenADirect3D9CallbackFails) {
    using enum sim::Callback;
    for (const auto& [name, ids, chip, settings] : {kThirdEngine, kOwnInterface}) {
        for (const sim::Callback callback : {AcquireCommandBuffer, DeviceFromHandle, QueryAllocationInfo}) {
            for (int after = 0; after < 6; ++after) {
                SCOPED_TRACE(std::string(name) + sim::NameOf(callback) + " after " + std::to_string(after));
                Testbed bed({.chip = chip, .settings = settings});
                Film film(bed.OpenDx9(), *ids);
                ASSERT_EQ(film.encoder.Set(ids->layers, 3), 0u);
                ASSERT_EQ(film.encoder.Set(ids->activeLayers, 3), 0u);
                ASSERT_EQ(film.encoder.SetState(PropertyEncoder::kRunning), 0u);
                encode_test::EncodeThroughRefusal(film, bed.faults, callback, after, /*pictures=*/8);
                if (HasFailure()) return;
            }
        }
    }
}

/// The callback fails while the application fetches all outputs, or while pictures wait for space in the
/// engine.
TEST(HevcEncodeSession, OutputsEachAcceptedPictureWhenADirect3D11CallbackFails) {
    using enum sim::Callback;
    for (const auto& [name, ids, chip, settings] : {kThirdEngine, kOwnInterface}) {
        for (const sim::Callback callback :
             {DxxGetCommandBuffer, DxxAddAllocationRef, DxxCommitCommandBuffer, DxxReleaseCommandBuffer}) {
            for (const auto& [after, collects] : {std::pair(0, true), {3, true}, {0, false}, {3, false}}) {
                SCOPED_TRACE(std::string(name) + sim::NameOf(callback) + " after " + std::to_string(after));
                Testbed bed({.chip = chip, .settings = settings});
                Film film(bed.OpenDx11(), *ids);
                film.collects = collects;
                ASSERT_EQ(film.encoder.SetState(PropertyEncoder::kRunning), 0u);
                encode_test::EncodeThroughRefusal(film, bed.faults, callback, after, /*pictures=*/8);
                if (HasFailure()) return;
            }
        }
    }
}

/// The engine stops after one more picture, and the application stops the session. Later sessions must work.
TEST(HevcEncodeSession, StopsAndStartsAgainAfterTheEngineHangs) {
    for (const auto& [name, ids, chip, settings] : {kSecondEngine, kOwnInterface}) {
        SCOPED_TRACE(name);
        Testbed bed({.chip = chip, .settings = settings});
        auto& engine = encode_test::ReplaceEngine<sim::PacketEncodeEngine>(bed);
        Film film(bed.OpenDx9(), *ids);
        ASSERT_EQ(film.encoder.SetState(PropertyEncoder::kRunning), 0u);
        ASSERT_EQ(film.Add(), 0u);
        EXPECT_TRUE(film.ShowsAll());
        engine.StopAfter(1);                      // the engine hangs after one more picture
        for (int i = 0; i < 12; ++i) film.Add();  // some may be refused, as there is no more space
        EXPECT_EQ(film.encoder.SetState(PropertyEncoder::kIdle), 0u);
        engine.StopAfter(UINT32_MAX);  // the engine works again
        EXPECT_EQ(film.encoder.SetState(PropertyEncoder::kRunning), 0u);
        Film next(bed.OpenDx9(), *ids);
        ASSERT_EQ(next.encoder.SetState(PropertyEncoder::kRunning), 0u);
        ASSERT_EQ(next.Add(), 0u);
        EXPECT_TRUE(next.ShowsAll());
    }
}

/// The nal_unit_type of all units of the stream.
std::vector<uint32_t> UnitTypes(sim::ByteView stream) {
    std::vector<uint32_t> types;
    for (const sim::ByteView unit : sim::SplitUnits(stream))
        types.push_back(sim::hevc::UnitHeader(unit).type);
    return types;
}

/// The application requests an IDR picture for the third picture. HDR metadata come as an SEI message.
TEST(HevcEncodeSession, WritesParameterSetsAndMetadataBeforeEachIdrPicture) {
    constexpr uint32_t kVideoSet = 32, kSequenceSet = 33, kPictureSet = 34, kDelimiter = 35, kMessage = 39,
                       kTrailing = 1, kIdr = 20;  // nal_unit_type
    constexpr uint32_t kSetDisplayMetadata = 18;
    struct {
        uint32_t kind = 0;  // mastering display
        const void* values;
        uint32_t onlyWithIdr;  // 1: the message comes only with random access points
    } metadata{.values = nullptr, .onlyWithIdr = 1};
    // A P3 display with 0.005 to 1000 nits: x of green, blue and red, then their y, then x and y of white,
    // all in 0.00002, and the luminance range in 0.0001 nit.
    const std::array<uint32_t, 10> display{13250, 7500,  34000, 34500,    3000,
                                           16000, 15635, 16450, 10000000, 50};
    metadata.values = display.data();
    for (const auto& [name, ids, chip, settings] : {kFirstEngine, kThirdEngine, kDecodeEngine}) {
        SCOPED_TRACE(name);
        Testbed bed({.chip = chip, .settings = settings});
        Film film(bed.OpenDx9(), *ids);
        constexpr uint32_t kWithIdr = 2;  // the parameter sets come with each IDR picture
        ASSERT_EQ(film.encoder.Set(Hevc102::kHeaderRepeatMode, kWithIdr), 0u);
        ASSERT_EQ(film.encoder.Command(kSetDisplayMetadata, metadata), 0u);
        ASSERT_EQ(film.encoder.SetState(PropertyEncoder::kRunning), 0u);
        constexpr uint32_t kAutomatic = 0, kKeyPicture = 1;
        for (const uint32_t type : {kAutomatic, kAutomatic, kKeyPicture}) {
            film.encoder.Set(ids->type, type);
            ASSERT_EQ(film.Add(), 0u);
        }
        // The units of the first and the third picture, and between them those of the second one.
        std::vector<uint32_t> start{kDelimiter, kVideoSet, kSequenceSet, kPictureSet};
        if (chip.family != 142) start.push_back(kMessage);  // the engine of family 142 can't write any
        start.push_back(kIdr);
        std::vector<uint32_t> expected = start;
        expected.insert(expected.end(), {kDelimiter, kTrailing});
        expected.insert(expected.end(), start.begin(), start.end());
        EXPECT_EQ(UnitTypes(film.stream), expected);
        EXPECT_TRUE(film.ShowsAll());
    }
}

/// The session must continue after each refused picture.
TEST(HevcEncodeSession, RefusesInvalidLongTermReferencesAndInputFormats) {
    for (const auto& [name, ids, chip, settings] : {kFirstEngine, kDecodeEngine, kOwnInterface}) {
        SCOPED_TRACE(name);
        Testbed bed({.chip = chip, .settings = settings});
        sim::Dx9Device& dx9 = bed.OpenDx9();
        Film film(dx9, *ids);
        ASSERT_EQ(film.encoder.Set(ids->longTermSlots, 16), 0u);
        EXPECT_EQ(film.encoder.SetState(PropertyEncoder::kRunning), PropertyEncoder::kFailed)
            << "more long-term references than the DPB holds";
        ASSERT_EQ(film.encoder.Set(ids->longTermSlots, 2), 0u);
        ASSERT_EQ(film.encoder.SetState(PropertyEncoder::kRunning), 0u);
        ASSERT_EQ(film.Add(), 0u);
        film.encoder.Set(ids->marksLongTerm, 1);
        film.encoder.Set(ids->longTermIndex, 2);
        EXPECT_EQ(film.Add(), PropertyEncoder::kFailed) << "a long-term index that is too high";
        film.encoder.Set(ids->longTermIndex, 1);
        for (const uint32_t format : {sim::kYuy2, sim::kYv12}) {
            const sim::SurfaceHandle picture =
                dx9.CreateSurface({.width = 512, .height = 512, .format = format});
            film.encoder.SetSurface(ids->input, picture);
            EXPECT_EQ(film.encoder.Encode(), PropertyEncoder::kFailed) << "a format that can't be encoded";
        }
        EXPECT_EQ(film.Add(), 0u);
        EXPECT_TRUE(film.ShowsAll());
    }
}

/// Only encode engines convert pictures by tables from a file, and read a second picture. The decode engine
/// must ignore both.
TEST(HevcEncodeSession, NeedsNoConversionTablesOnTheDecodeEngine) {
    const auto& [name, ids, chip, settings] = kDecodeEngine;
    Testbed bed({.chip = chip, .settings = settings});
    sim::Dx9Device& dx9 = bed.OpenDx9();
    Film film(dx9, *ids);
    ASSERT_EQ(film.encoder.Set(Hevc102::kInputKind, kOtherFormat), 0u);
    ASSERT_EQ(film.encoder.SetState(PropertyEncoder::kRunning), 0u);
    const sim::SurfaceHandle rgb = dx9.CreateSurface(
        {.width = encode_test::kWidth, .height = encode_test::kHeight, .format = sim::kArgb8888});
    ASSERT_EQ(film.encoder.SetSurface(Hevc102::kReadPicture, rgb), 0u);
    film.collects = false;  // the application fetches no outputs for now
    for (int i = 0; i < 8; ++i) ASSERT_EQ(film.Add(), 0u) << i;
    EXPECT_TRUE(film.ShowsAll());
}

}  // namespace
}  // namespace mmd::hevc_session_test
