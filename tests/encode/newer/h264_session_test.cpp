#include <algorithm>
#include <array>
#include <atomic>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <iterator>
#include <string>
#include <vector>

#include "encode/film.h"
#include "encode/newer/settings/h264_properties.h"
#include "simulator/bitstream/nal_units.h"
#include "simulator/gpu/engines/packet_encode_engine.h"
#include "simulator/host/testbed.h"
#include "simulator/player/plain_decode.h"
#include "simulator/player/property_encoder.h"
#include "simulator/player/video_encoder.h"
#include "support/packet_list.h"
#include "support/strict_h264.h"

// GPUs of the families 142, 143 and 146 have the first, second and third generation of the newer encode
// engines.

// `PropertyFilm::Add` encodes the next picture, and `ShowsAll` expects all accepted ones in the decoded
// stream, unchanged: the simulated engines code such plain pictures without loss.

namespace mmd::h264_session_test {
namespace {

using H264 = H264Property;
using encode_test::kHeight;
using encode_test::kWidth;
using sim::PropertyEncoder;
using sim::Testbed;

/// An application that encodes H.264 with properties.
class Film : public encode_test::PropertyFilm {
public:
    explicit Film(sim::Dx9Device& dx9, const Options& options = {})
        : PropertyFilm(dx9,
                       {PropertyEncoder::Interface::H264, H264::kWidth, H264::kHeight, H264::kInputPicture,
                        sim::DecodeH264},
                       options) {}
};

constexpr std::array kChips{sim::kChip142, sim::kChip143, sim::kChip146};  // one for each engine generation

TEST(H264EncodeSession, OutputDecodesToTheInputOnEachEngine) {
    for (const sim::Chip& chip : kChips) {
        SCOPED_TRACE(testing::Message() << "GPU family " << chip.family);
        Testbed bed({.chip = chip});
        Film film(bed.OpenDx9());
        ASSERT_TRUE(film.encoder) << std::hex << film.encoder.Result();
        ASSERT_EQ(film.encoder.SetState(PropertyEncoder::kRunning), 0u);
        for (int i = 0; i < 12; ++i) ASSERT_EQ(film.Add(), 0u) << i;
        EXPECT_TRUE(film.ShowsAll());
    }
}

/// A session with random values for everything that affects references, also between pictures. `Up(n)` is a
/// random number from 0 to n, and `Chance(p)` is true in p percent of its calls.
struct RandomSession : encode_test::Dice {
    using Dice::Dice;

    /// Sets the number of references first, then what depends on it.
    void Prepare(PropertyEncoder& encoder) {
        layers = 1 + Up(3);
        longTerm = Chance(50) ? Up(4) : 0;
        constexpr std::array<uint32_t, 5> kOfLayers{0, 1, 1, 2, 4};  // references that so many layers need
        EXPECT_EQ(encoder.Set(H264::kNumRefFrames, kOfLayers[layers] + longTerm + Up(8)), 0u);
        EXPECT_EQ(encoder.Set(H264::kTemporalLayerCount, layers), 0u);
        EXPECT_EQ(encoder.Set(H264::kLongTermCount, longTerm), 0u);
        EXPECT_EQ(encoder.Set(H264::kActiveTemporalLayers, 1 + Up(layers - 1)), 0u);
        EXPECT_EQ(encoder.Set(H264::kKeyPeriod, Chance(50) ? 0 : 3 + Up(20)), 0u);
        EXPECT_EQ(encoder.Set(H264::kCabacEntropyCoding, Up(1)), 0u);
        EXPECT_EQ(encoder.Set(H264::kLongTermMode, Up(1)), 0u);
    }
    /// Chooses the next picture's type and long-term references, and sometimes another number of layers.
    void ChoosePicture(PropertyEncoder& encoder) {
        const bool marks = longTerm != 0 && Chance(15);
        encoder.Set(H264::kMarkLongTerm, marks);
        encoder.Set(H264::kLongTermIndex, marks ? Up(longTerm - 1) : 0);
        encoder.Set(H264::kLongTermMask, Up(0xFFFF));
        encoder.Set(H264::kUseLongTermOnly, Chance(10));
        // Requested types. The last two are predicted in another way, and can't become long-term references.
        constexpr uint32_t kAutomatic = 0, kPredicted = 3, kLastType = 5;
        encoder.Set(H264::kPictureTypeRequest, Chance(80) ? kAutomatic : Up(marks ? kPredicted : kLastType));
        if (Chance(10)) encoder.Set(H264::kActiveTemporalLayers, 1 + Up(layers - 1));
    }

    uint32_t layers = 1, longTerm = 0;
};

/// Temporal layers, long-term references and picture types are chosen at random. A wrong reference would show
/// in the decoded pictures.
TEST(H264EncodeSession, OutputDecodesToTheInputWithRandomReferences) {
    const auto [first, end] = encode_test::RandomSeeds(12);
    for (uint32_t i = 0; i < kChips.size(); ++i) {
        Testbed bed({.chip = kChips[i]});
        sim::Dx9Device& dx9 = bed.OpenDx9();
        // Each GPU gets every third seed.
        for (uint32_t seed = first + i; seed < end && !HasFailure(); seed += kChips.size()) {
            SCOPED_TRACE(testing::Message() << "seed " << seed);
            RandomSession session(seed);
            Film film(dx9);
            session.Prepare(film.encoder);
            ASSERT_EQ(film.encoder.SetState(PropertyEncoder::kRunning), 0u);
            for (int picture = 0; picture < 40; ++picture) {
                session.ChoosePicture(film.encoder);
                ASSERT_EQ(film.Add(), 0u) << picture;
            }
            EXPECT_TRUE(film.ShowsAll());
        }
    }
}

/// If the host refuses a callback, the picture is either refused as well or encoded correctly.
TEST(H264EncodeSession, OutputsEachAcceptedPictureWhenACallbackFails) {
    using enum sim::Callback;
    for (const sim::Callback callback :
         {AcquireCommandBuffer, AddAllocationRefEx2, DeviceFromHandle, QueryAllocationInfo}) {
        for (int after = 0; after < 12; ++after) {
            SCOPED_TRACE(sim::NameOf(callback) + " after " + std::to_string(after));
            // In each second case the library copies all pictures, and in each third one outputs stay for a
            // while.
            const bool copies = after % 2 != 0;
            Testbed bed({.chip = copies ? sim::kChip142 : sim::kChip146});
            Film film(bed.OpenDx9());
            film.encoder.Set(H264::kInputKind,
                             copies);  // 1: another format, of which this engine needs copies
            film.encoder.Set(H264::kNumRefFrames, 4);
            film.encoder.Set(H264::kTemporalLayerCount, 4);
            film.encoder.Set(H264::kActiveTemporalLayers, 4);
            ASSERT_EQ(film.encoder.SetState(PropertyEncoder::kRunning), 0u);
            film.collects = after % 3 != 0;
            encode_test::EncodeThroughRefusal(film, bed.faults, callback, after, /*pictures=*/10);
            if (HasFailure()) return;
        }
    }
}

/// The application may then set other properties and try again.
TEST(H264EncodeSession, StaysIdleWhenAnAllocationFailsAtTheStart) {
    Testbed bed({.chip = sim::kChip146});
    Film film(bed.OpenDx9());
    // The host refuses the first allocation of memory, then the second, and so on.
    int refused = 0;
    for (int nth = 1; nth < 20; ++nth) {
        bed.faults.FailAllocation(nth);
        if (film.encoder.SetState(PropertyEncoder::kRunning) == 0) break;
        ++refused;
        EXPECT_EQ(film.encoder.Set(H264::kWidth, kWidth), 0u) << "the session isn't idle after the failure";
        EXPECT_EQ(film.encoder.Encode(), PropertyEncoder::kNotAllowed);
    }
    EXPECT_GE(refused, 4) << "a start needs more memory than that";
    bed.faults.FailAllocation(0);  // from now on, none fails
    EXPECT_EQ(film.encoder.Set(H264::kWidth, kWidth), PropertyEncoder::kNotAllowed)
        << "the size is fixed while the session runs";
    EXPECT_EQ(film.Add(), 0u);
    EXPECT_TRUE(film.ShowsAll());
}

TEST(H264EncodeSession, StopsAlthoughTheEngineHangs) {
    Testbed bed({.chip = sim::kChip146});
    auto& engine = encode_test::ReplaceEngine<sim::PacketEncodeEngine>(bed);
    Film film(bed.OpenDx9());
    ASSERT_EQ(film.encoder.SetState(PropertyEncoder::kRunning), 0u);
    ASSERT_EQ(film.Add(), 0u);
    engine.StopAfter(0);  // the engine hangs with the next picture
    for (int i = 0; i < 6; ++i) EXPECT_EQ(film.Add(), 0u) << "pictures wait for the engine";
    EXPECT_EQ(film.encoder.SetState(PropertyEncoder::kIdle), 0u);
}

/// All pictures come on the same surface, which the application draws over while they wait for the engine.
TEST(H264EncodeSession, CopiesPicturesThatWaitForTheEngine) {
    Testbed bed({.chip = sim::kChip146});
    sim::Dx9Device& dx9 = bed.OpenDx9();
    Film film(dx9);
    ASSERT_EQ(film.encoder.SetState(PropertyEncoder::kRunning), 0u);
    film.collects = false;  // the application fetches no outputs for now
    for (int i = 0; i < 8; ++i) ASSERT_EQ(film.Add(), 0u) << i;
    // A surface that doesn't exist any more can't be copied.
    const sim::SurfaceHandle gone = dx9.CreateSurface({.width = kWidth, .height = kHeight});
    film.encoder.SetSurface(H264::kInputPicture, gone);
    dx9.DestroySurface(gone);
    EXPECT_EQ(film.encoder.Encode(), PropertyEncoder::kFailed) << "a destroyed surface";
    EXPECT_TRUE(film.ShowsAll());
}

/// A picture may come in several outputs, but the callback is only for the last one.
TEST(H264EncodeSession, CallsTheApplicationBackOncePerPicture) {
    Testbed bed({.chip = sim::kChip143});
    std::atomic<int> pictures = 0;
    const PropertyEncoder::Callback count{&pictures,
                                          [](void* context) { ++*static_cast<std::atomic<int>*>(context); }};
    Film film(bed.OpenDx9(), {.callback = &count});
    constexpr uint32_t kPieces = 4;  // outputs in which each picture may come
    ASSERT_EQ(film.encoder.Set(H264::kOutputsPerPicture, kPieces), 0u);
    ASSERT_EQ(film.encoder.SetState(PropertyEncoder::kRunning), 0u);
    for (int i = 0; i < 5; ++i) ASSERT_EQ(film.Add(), 0u);
    encode_test::AwaitCount(pictures, 5);
    EXPECT_EQ(pictures, 5);
    EXPECT_TRUE(film.ShowsAll());
}

TEST(H264EncodeSession, WritesALogLineForEachReportOfTheEngine) {
    constexpr int kReports = 3, kPictures = 8;  // reports for each picture
    const std::filesystem::path log = "kelh264_log.txt";
    std::filesystem::remove(log);
    Testbed bed({.chip = sim::kChip143, .settings = {{"KelEnableLogDump", "1"}}});
    Film film(bed.OpenDx9());
    ASSERT_EQ(film.encoder.Set(H264::kOutputsPerPicture, kReports), 0u);
    ASSERT_EQ(film.encoder.SetState(PropertyEncoder::kRunning), 0u);
    for (int i = 0; i < kPictures; ++i) ASSERT_EQ(film.Add(), 0u);
    EXPECT_TRUE(film.ShowsAll());
    std::ifstream file(log);
    EXPECT_EQ(std::count(std::istreambuf_iterator<char>(file), {}, '\n'), kReports * kPictures);
    std::filesystem::remove(log);
}

/// Applications can get the reconstructed pictures without a decoder.
TEST(H264EncodeSession, WritesReconstructedPicturesToTheApplicationsSurface) {
    for (const sim::Chip& chip : kChips) {
        SCOPED_TRACE(testing::Message() << "GPU family " << chip.family);
        Testbed bed({.chip = chip});
        sim::Dx9Device& dx9 = bed.OpenDx9();
        Film film(dx9);
        ASSERT_EQ(film.encoder.SetState(PropertyEncoder::kRunning), 0u);
        // The surface may be larger than the pictures, which fill its top left corner.
        const sim::SurfaceHandle reconstructed =
            dx9.CreateSurface({.width = 2 * kWidth, .height = 2 * kHeight});
        ASSERT_EQ(film.encoder.SetSurface(H264::kReconstructed, reconstructed), 0u);
        for (uint32_t i = 0; i < 3; ++i) {
            ASSERT_EQ(film.Add(), 0u);
            EXPECT_EQ(sim::ReadFrame(dx9.View(reconstructed), kWidth, kHeight), encode_test::DrawPicture(i));
        }
    }
}

/// If the application declares the kind of its pictures, some engines get copies in the stream's format.
/// Others read the pictures themselves, and need tables for the conversion from a file that is missing here.
TEST(H264EncodeSession, NeedsConversionTablesOnlyOnEnginesThatReadPicturesThemselves) {
    constexpr uint32_t kOtherFormat = 1;  // the pictures have another format than the stream
    struct Case {
        const char* name;
        sim::Chip chip;
        int32_t mode;  ///< number of the engine instance; 0: any
        bool copies;
    };
    const Case cases[] = {{"oldest engine", sim::kChip142, 0, true},
                          {"second engine, third instance", sim::kChip143, 3, true},
                          {"second engine, first instance", sim::kChip143, 0, false},
                          {"newest engine", sim::kChip146, 0, false}};
    for (const auto& [name, chip, mode, copies] : cases) {
        SCOPED_TRACE(name);
        Testbed bed({.chip = chip});
        Film film(bed.OpenDx9(), {.mode = mode});
        ASSERT_EQ(film.encoder.Set(H264::kInputKind, kOtherFormat), 0u);
        EXPECT_EQ(film.encoder.SetState(PropertyEncoder::kRunning) == 0, copies)
            << "an engine that reads pictures itself must not start without tables";
        if (!copies) continue;
        for (int i = 0; i < 5; ++i) ASSERT_EQ(film.Add(), 0u) << i;
        EXPECT_TRUE(film.ShowsAll());
    }
}

/// No available decoder shows fields, so only their headers are checked.
TEST(H264EncodeSession, PredictsFieldsFromFieldsOfTheSameParity) {
    Testbed bed({.chip = sim::kChip146});
    Film film(bed.OpenDx9());
    ASSERT_EQ(film.encoder.Set(H264::kFieldCoding, 1), 0u);
    ASSERT_EQ(film.encoder.Set(H264::kHeight, kHeight / 2), 0u);
    ASSERT_EQ(film.encoder.SetState(PropertyEncoder::kRunning), 0u);
    const size_t first = bed.journal.submissions.size();
    for (uint32_t i = 0; i < 6; ++i) {
        film.encoder.Set(H264::kIsBottomField, i % 2);
        ASSERT_EQ(film.Add(), 0u);
    }
    constexpr uint32_t kPicture = 15;                      // the packet that describes a picture
    constexpr uint32_t kTypeWord = 0, kReferenceWord = 9;  // indices of its values
    constexpr uint32_t kIntra = 2, kPredicted = 1;         // types; an intra picture has the reference -1
    PacketList packets = PacketsOf(bed.journal.submissions, first);
    // Type, and the number of the field that it refers to. The second field can only refer to the first one.
    // All others refer to the one before the last, which has their parity.
    std::vector<std::pair<uint32_t, int32_t>> pictures;
    for (const auto& words : packets[kPicture]) {
        pictures.emplace_back(words[kTypeWord], static_cast<int32_t>(words[kReferenceWord]));
    }
    EXPECT_EQ(pictures, (std::vector<std::pair<uint32_t, int32_t>>{{kIntra, -1},
                                                                   {kPredicted, 0},
                                                                   {kPredicted, 0},
                                                                   {kPredicted, 1},
                                                                   {kPredicted, 2},
                                                                   {kPredicted, 3}}));
}

/// Waiting pictures are copied, and on some engines all are. This must also work for fields, whose height
/// can't change during a session.
TEST(H264EncodeSession, EncodesFieldsOfCopiedPictures) {
    for (const bool copiesAll : {false, true}) {
        SCOPED_TRACE(copiesAll ? "all are copied" : "waiting ones are copied");
        Testbed bed({.chip = copiesAll ? sim::kChip142 : sim::kChip146});
        Film film(bed.OpenDx9());
        // 1: the pictures have another format than the stream. The engine of family 142 needs copies then.
        ASSERT_EQ(film.encoder.Set(H264::kInputKind, copiesAll), 0u);
        ASSERT_EQ(film.encoder.Set(H264::kFieldCoding, 1), 0u);
        ASSERT_EQ(film.encoder.Set(H264::kHeight, kHeight / 2), 0u);
        ASSERT_EQ(film.encoder.SetState(PropertyEncoder::kRunning), 0u);
        film.collects = copiesAll;
        for (int i = 0; i < 8; ++i) ASSERT_EQ(film.Add(), 0u) << i;
        EXPECT_EQ(film.encoder.Set(H264::kHeight, kHeight), PropertyEncoder::kNotAllowed);
    }
}

/// A second field may refer to the first one and to the frame before, so decoders need space for both frames.
TEST(H264EncodeSession, SignalsAtLeastTwoReferenceFramesForFields) {
    constexpr uint32_t kWriteSequenceSet = 11;
    Testbed bed({.chip = sim::kChip146});
    Film film(bed.OpenDx9());
    struct Case {
        uint32_t codesFields, chosen, signalled;  ///< the last two: reference frames
    };
    for (const auto& [codesFields, chosen, signalled] : {Case{1, 1, 2}, {1, 2, 2}, {1, 3, 3}, {0, 1, 1}}) {
        EXPECT_EQ(film.encoder.Set(H264::kFieldCoding, codesFields), 0u);
        EXPECT_EQ(film.encoder.Set(H264::kNumRefFrames, chosen), 0u);
        sim::ByteList set(1024);
        auto size = static_cast<uint32_t>(set.size());
        const std::array<void*, 2> arguments{set.data(), &size};
        EXPECT_EQ(film.encoder.Command(kWriteSequenceSet, arguments), 0u);
        set.resize(size);
        strict::Faults faults;
        EXPECT_EQ(strict::h264::ReadSequenceSet(sim::SplitUnits(set).at(0), faults).referenceFrames,
                  signalled);
        EXPECT_EQ(faults, strict::Faults{});
    }
}

/// The second layer isn't active, so there are no pictures with which its settings could be sent.
TEST(H264EncodeSession, SendsChangedQuantizersOfLayersWithoutPictures) {
    constexpr uint32_t kLayerQp = 8, kQpWord = 0;  // a packet, and the index of its quantiser
    constexpr uint32_t kNewQp = 33;                // differs from the default
    Testbed bed({.chip = sim::kChip146});
    Film film(bed.OpenDx9());
    ASSERT_EQ(film.encoder.Set(H264::kTemporalLayerCount, 2), 0u);
    ASSERT_EQ(film.encoder.SetState(PropertyEncoder::kRunning), 0u);
    ASSERT_EQ(film.Add(), 0u);
    // Select the second layer, set its quantiser, and return to the first layer.
    ASSERT_EQ(film.encoder.Set(H264::kLayerSelect, 1), 0u);
    ASSERT_EQ(film.encoder.Set(H264::kQpInter, kNewQp), 0u);
    ASSERT_EQ(film.encoder.Set(H264::kLayerSelect, 0), 0u);
    const size_t first = bed.journal.submissions.size();
    ASSERT_EQ(film.Add(), 0u);
    const auto quantizers = PacketsOf(bed.journal.submissions, first)[kLayerQp];
    ASSERT_EQ(quantizers.size(), 2u) << "one for the changed layer, and one for the picture";
    EXPECT_EQ(quantizers[0][kQpWord], kNewQp);
}

/// The engine would write into memory that belongs to something else. Without such a surface, the session
/// continues.
TEST(H264EncodeSession, RefusesDestroyedOrTooSmallSurfacesForReconstructedPictures) {
    Testbed bed({.chip = sim::kChip146});
    sim::Dx9Device& dx9 = bed.OpenDx9();
    Film film(dx9);
    ASSERT_EQ(film.encoder.SetState(PropertyEncoder::kRunning), 0u);
    const sim::SurfaceHandle reconstructed = dx9.CreateSurface({.width = kWidth, .height = kHeight});
    ASSERT_EQ(film.encoder.SetSurface(H264::kReconstructed, reconstructed), 0u);
    ASSERT_EQ(film.Add(), 0u);
    dx9.DestroySurface(reconstructed);
    EXPECT_EQ(film.Add(), PropertyEncoder::kFailed) << "a destroyed surface";
    const sim::SurfaceHandle small = dx9.CreateSurface({.width = kWidth, .height = kHeight / 2});
    ASSERT_EQ(film.encoder.SetSurface(H264::kReconstructed, small), 0u);
    EXPECT_EQ(film.Add(), PropertyEncoder::kFailed) << "half as many rows as the picture";
    // An empty handle takes the surface away.
    ASSERT_EQ(
        film.encoder.Set(H264::kReconstructed, PropertyEncoder::Value{.type = PropertyEncoder::kHandle}), 0u);
    ASSERT_EQ(film.Add(), 0u);
    EXPECT_TRUE(film.ShowsAll());
}

}  // namespace
}  // namespace mmd::h264_session_test
