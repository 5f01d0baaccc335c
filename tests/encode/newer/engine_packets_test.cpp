#include <algorithm>
#include <cstdint>
#include <gtest/gtest.h>
#include <map>
#include <vector>

#include "encode/interfaces/subjects.h"
#include "simulator/host/testbed.h"
#include "support/packet_list.h"

// The offsets and values in the engines' packets. The library and the simulated engines share the records, so
// only these tests find a number that is wrong in both.

// GPUs of the families 142, 143 and 146 have the first, second and third generation of the newer encode
// engines. Family 141 encodes HEVC on its decode engine. That also has an interface of its own, which the
// setting "HevcEncEnable" switches on.

namespace mmd::engine_packets_test {
namespace {

using encode_test::kDecodeEngineCodec;
using encode_test::kH264Codec;
using encode_test::kHevcCodec;
using encode_test::PropertyFilm;

/// Types of packets. Those of the encode engines are the same for both codecs, but the first engine has other
/// numbers.
enum Packet : uint32_t {
    kSize = 3,  ///< of the pictures, on all engines
    kRateMethod = 6,
    kRates = 7,
    kQuantizers = 8,
    kPictures = 15,
    kReferences = 17,  ///< offsets of the reference pictures in the engine's memory
    kOutput = 18,      ///< the buffer for the stream
    kReports = 21,     ///< the buffer for reports
    kFirstPicture = 11,
    kFirstReferences = 13,
    kFirstOutput = 14,
    kFirstReports = 16,
    // Settings of H.264, then of HEVC.
    kSlices264 = 0x200001,
    kOptions264 = 0x200002,
    kReferences264 = 0x200003,
    kFilter264 = 0x200004,
    kSlices265 = 0x100001,
    kTools265 = 0x100002,
    kFilter265 = 0x100003,
    // Packets of the decode engine, and those that only its own interface has.
    kDecodeSlices = 6,
    kDecodeTools = 7,
    kDecodeRateMethod = 8,
    kDecodeRates = 9,
    kDecodeQuantizers = 10,
    kDecodePicture = 12,
    kDecodeFilter = 14,
    kDecodeReferences = 16,
    kDecodeOutput = 17,
    kDecodeReports = 18,
    kOwnPicture = 13,
    kOwnFilter = 15,
    kOwnOutput = 19,
    kOwnReports = 20,
};

/// The 32-bit values of a packet that aren't 0, by their index: {1, 320} means that the second value is 320.
using Words = std::map<size_t, uint32_t>;
constexpr uint32_t kMinus1 = UINT32_MAX, kMinus4 = UINT32_MAX - 3;  // signed values

struct Engine {
    const char* name;
    const PropertyFilm::Codec& codec;
    sim::Chip chip;
    std::map<uint32_t, Words> packets;  ///< expected packets by type
};

/// Sets properties that all engines get in the same fields, to values that are easy to find there.
template <class Ids>
void Choose(sim::PropertyEncoder& encoder) {
    const std::pair<uint32_t, uint32_t> choices[] = {{Ids::kRateControlMethod, 1},
                                                     {Ids::kInitialBufferLevel, 5},
                                                     {Ids::kTargetBitrate, 1'000'000},
                                                     {Ids::kPeakBitrate, 2'000'000},
                                                     {Ids::kRateBufferSize, 3'000'000},
                                                     {Ids::kFrameRateNumerator, 50},
                                                     {Ids::kFrameRateDenominator, 3},
                                                     {Ids::kQpInter, 27},
                                                     {Ids::kMinQpInter, 11},
                                                     {Ids::kMaxQpInter, 41},
                                                     {Ids::kMaxPictureSize, 90'000},
                                                     {Ids::kConstrainedIntraPred, 1}};
    for (const auto& [id, value] : choices) EXPECT_EQ(encoder.Set(id, value), 0u) << id;
    if constexpr (requires { Ids::kCtbsPerSlice; }) {
        const std::pair<uint32_t, uint32_t> ofHevc[] = {
            {Ids::kCtbsPerSlice, 20},      {Ids::kCtbsPerSliceSegment, 10}, {Ids::kCabacInitMode, 1},
            {Ids::kMaxMergeCandidates, 3}, {Ids::kBetaOffsetDiv2, kMinus1}, {Ids::kTcOffsetDiv2, 2},
            {Ids::kCbQpOffset, 3},         {Ids::kCrQpOffset, kMinus4}};
        for (const auto& [id, value] : ofHevc) EXPECT_EQ(encoder.Set(id, value), 0u) << id;
    } else {
        const std::pair<uint32_t, uint32_t> ofH264[] = {{Ids::kProfile, 100},
                                                        {Ids::kMacroblocksPerSlice, 100},
                                                        {Ids::kCabacInitIdc, 2},
                                                        {Ids::kDeblockingAlphaOffsetDiv2, kMinus1},
                                                        {Ids::kDeblockingBetaOffsetDiv2, 2}};
        for (const auto& [id, value] : ofH264) EXPECT_EQ(encoder.Set(id, value), 0u) << id;
    }
}

// Packets with the properties that `Choose` sets, which several engines have in the same form. Values that it
// doesn't set are defaults.
const Words kMethod{{0, 1}, {1, 5}};  // rate control method, and how full the buffer is at first
// Bits per second, its peak, frame rate, buffer size, and bits per picture.
const Words kRate{{0, 1'000'000}, {1, 2'000'000}, {2, 50}, {3, 3}, {4, 3'000'000}, {5, 60'000}, {6, 120'000}};
// Quantiser, its limits, and most bits of a picture.
const Words kQuantizer{{0, 27}, {1, 11}, {2, 41}, {3, 90'000}, {6, 1}};
const Words kHevcSlices{{1, 20}, {2, 10}};  // blocks in a slice and in a segment
// 3: constrained_intra_pred_flag, 4: initial CABAC tables; the last two are defaults.
const Words kHevcTools{{3, 1}, {4, 1}, {5, 1}, {6, 1}};
const Words kHevcDeblocking{
    {2, kMinus1}, {3, 2}, {4, 3}, {5, kMinus4}};  // offsets of the filter and of chroma
// 0: constrained_intra_pred_flag, 2: cabac_init_idc, 5: profile_idc, 6: ten times the level.
const Words kH264Options{{0, 1}, {2, 2}, {3, 1}, {4, 1}, {5, 100}, {6, 41}};
const Words kH264Deblocking{{1, kMinus1}, {2, 2}};  // slice_alpha_c0_offset_div2, slice_beta_offset_div2

// The second picture: that it is predicted, the most bytes of its output, both pitches, and the index at
// which engines keep it.
const Words kPicture{{0, 1}, {1, 115'200}, {6, 512}, {7, 256}, {10, 1}};

// The first engine's packets are explained; the others have the same values in other places. Sizes follow
// from the picture of 320 x 240 pixels, which has 115,200 bytes. The ring for the stream has space for three
// or four such pictures. Reconstructed pictures lie in a pool with a pitch of 512 bytes: 2 of them, of which
// the first has its chroma at 512 * 240 = 122,880, and the second one begins at 184,320 and has its chroma at
// 307,200. Smaller copies of both have the same pitch. There are 16 or 8 reports.
const Engine kEngines[] = {
    {"first encode engine, H.264",
     kH264Codec,
     sim::kChip142,
     {{kSize, {{0, 1}, {1, 320}, {2, 240}}},  // 0: H.264
      {kRateMethod, kMethod},
      {kRates, kRate},
      {kQuantizers, kQuantizer},
      {kFirstPicture, kPicture},
      // 2: a value that this engine expects, 3 and 4: pitches, 5: number of pictures, 7 to 9: offsets of
      // their planes (the first one is 0), 74 and 75: pitches of the smaller copies
      {kFirstReferences,
       {{2, 1}, {3, 512}, {4, 512}, {5, 2}, {7, 122'880}, {8, 184'320}, {9, 307'200}, {74, 512}, {75, 512}}},
      {kFirstOutput, {{0, 1}, {3, 345'600}}},       // 3: size in bytes
      {kFirstReports, {{0, 1}, {3, 16}, {4, 48}}},  // 3: number of reports, 4: size of each in bytes
      {kSlices264, {{1, 100}}},                     // macroblocks in a slice
      {kOptions264, kH264Options},
      {kFilter264, kH264Deblocking},
      {kReferences264, {{3, kMinus1}}}}},  // 3: there is no second reference
    {"second encode engine, H.264",
     kH264Codec,
     sim::kChip143,
     {{kSize, {{0, 1}, {1, 320}, {2, 240}}},
      {kRateMethod, kMethod},
      {kRates, kRate},
      {kQuantizers, kQuantizer},
      {kPictures, kPicture},
      {kReferences,
       {{3, 512}, {4, 512}, {5, 2}, {7, 122'880}, {8, 184'320}, {9, 307'200}, {74, 512}, {75, 512}}},
      {kOutput, {{0, 1}, {3, 345'600}}},
      {kReports, {{0, 1}, {3, 16}, {4, 48}}},
      {kSlices264, {{1, 100}}},
      {kOptions264, kH264Options},
      {kFilter264, kH264Deblocking},
      {kReferences264, {{3, kMinus1}}}}},
    {"third encode engine, H.264",
     kH264Codec,
     sim::kChip146,
     {{kSize, {{0, 1}, {1, 320}, {2, 240}}},
      {kRateMethod, kMethod},
      {kRates, kRate},
      {kQuantizers, kQuantizer},
      {kPictures, kPicture},
      {kReferences,
       {{3, 512}, {4, 512}, {5, 2}, {7, 122'880}, {8, 184'320}, {9, 307'200}, {75, 512}, {76, 512}}},
      {kOutput, {{0, 1}, {3, 345'600}}},
      {kReports, {{0, 1}, {3, 16}, {4, 48}}},
      {kSlices264, {{1, 100}}},
      {kOptions264, kH264Options},
      {kFilter264, kH264Deblocking},
      // 1: picture order count, 3: the reference is intra-coded, 7 to 13: there are no further references
      {kReferences264, {{1, 2}, {3, 2}, {7, kMinus1}, {8, 2}, {12, kMinus1}, {13, 2}}}}},
    {"first encode engine, HEVC",
     kHevcCodec,
     sim::kChip142,
     {{kSize, {{1, 320}, {2, 240}}},
      {kRateMethod, kMethod},
      {kRates, kRate},
      {kQuantizers, kQuantizer},
      {kFirstPicture, kPicture},
      {kFirstReferences,
       {{2, 1}, {3, 512}, {4, 512}, {5, 2}, {7, 122'880}, {8, 184'320}, {9, 307'200}, {74, 512}, {75, 512}}},
      {kFirstOutput, {{0, 1}, {3, 345'600}}},
      {kFirstReports, {{0, 1}, {3, 16}, {4, 48}}},
      {kSlices265, kHevcSlices},
      {kTools265, kHevcTools},
      {kFilter265, kHevcDeblocking}}},
    {"second encode engine, HEVC",
     kHevcCodec,
     sim::kChip143,
     {{kSize, {{1, 320}, {2, 240}}},
      {kRateMethod, kMethod},
      {kRates, kRate},
      {kQuantizers, kQuantizer},
      {kPictures, kPicture},
      {kReferences,
       {{3, 512}, {4, 512}, {5, 2}, {7, 122'880}, {8, 184'320}, {9, 307'200}, {74, 512}, {75, 512}}},
      {kOutput, {{0, 1}, {3, 345'600}}},
      {kReports, {{0, 1}, {3, 16}, {4, 48}}},
      {kSlices265, kHevcSlices},
      {kTools265, kHevcTools},
      {kFilter265, kHevcDeblocking}}},
    {"third encode engine, HEVC",
     kHevcCodec,
     sim::kChip146,
     {{kSize, {{1, 320}, {2, 240}}},
      {kRateMethod, kMethod},
      {kRates, kRate},
      {kQuantizers, kQuantizer},
      {kPictures, kPicture},
      {kReferences,
       {{3, 512}, {4, 512}, {5, 2}, {7, 122'880}, {8, 184'320}, {9, 307'200}, {75, 512}, {76, 512}}},
      {kOutput, {{0, 1}, {3, 345'600}}},
      {kReports, {{0, 1}, {3, 16}, {4, 48}}},
      {kSlices265, kHevcSlices},
      {kTools265, kHevcTools},
      {kFilter265, kHevcDeblocking}}},
    {"decode engine",
     kHevcCodec,
     sim::kChip141,
     {{kSize, {{0, 320}, {1, 240}}},
      {kDecodeSlices, kHevcSlices},
      {kDecodeTools, kHevcTools},
      {kDecodeRateMethod, kMethod},
      {kDecodeRates, kRate},
      {kDecodeQuantizers, kQuantizer},
      {kDecodeFilter, kHevcDeblocking},
      {kDecodePicture, {{0, 1}, {1, 115'200}, {6, 512}, {7, 512}, {11, 1}}},
      {kDecodeReferences,
       {{4, 512}, {5, 512}, {6, 2}, {8, 122'880}, {9, 184'320}, {10, 307'200}, {75, 512}, {76, 512}}},
      {kDecodeOutput, {{0, 1}, {3, 345'600}}},
      {kDecodeReports, {{0, 1}, {3, 16}, {4, 40}}}}},
    {"decode engine's own interface",
     kDecodeEngineCodec,
     sim::kChip141,
     {{kSize, {{0, 1}, {1, 320}, {2, 240}, {7, 512}, {8, 512}}},
      {kDecodeSlices, kHevcSlices},
      // 1: asymmetric partitions, 3: constrained_intra_pred_flag, 5: initial CABAC tables, 6: five minus the
      // three merge candidates
      {kDecodeTools, {{1, 1}, {3, 1}, {5, 1}, {6, 2}}},
      {kDecodeRateMethod, kMethod},
      {kDecodeRates, kRate},
      {kDecodeQuantizers, kQuantizer},
      {kOwnFilter, kHevcDeblocking},
      // 0: most bytes of its output, 7 and 8: pitches, 11: predicted, 13 to 16: offsets of the reference's
      // chroma and of the reconstructed planes, 17 to 22: no further planes
      {kOwnPicture,
       {{0, 57'600},
        {7, 512},
        {8, 512},
        {11, 1},
        {13, 122'880},
        {14, 184'320},
        {16, 307'200},
        {17, kMinus1},
        {18, kMinus1},
        {19, kMinus1},
        {20, kMinus1},
        {21, kMinus1},
        {22, kMinus1}}},
      {kOwnOutput, {{2, 460'800}}},
      {kOwnReports, {{2, 8}}}}}};

/// Encodes two pictures with settings that differ from the defaults.
TEST(EncodeEnginePackets, HaveEachSettingAtTheOffsetThatTheEngineExpects) {
    for (const auto& [name, codec, chip, expected] : kEngines) {
        SCOPED_TRACE(name);
        sim::Testbed bed({.chip = chip, .settings = {{"HevcEncEnable", "1"}}});
        PropertyFilm film(bed.OpenDx9(), codec);
        if (&codec == &kHevcCodec) Choose<EncodeHevcProperty>(film.encoder);
        if (&codec == &kH264Codec) Choose<EncodeH264Property>(film.encoder);
        if (&codec == &kDecodeEngineCodec) Choose<DecodeEngineHevcProperty>(film.encoder);
        ASSERT_EQ(film.encoder.SetState(sim::PropertyEncoder::kRunning), 0u);
        for (int i = 0; i < 2; ++i) ASSERT_EQ(film.Add(), 0u);
        // Of each type, at least one packet must have exactly the expected values.
        PacketList packets = PacketsOf(bed.journal.submissions);
        for (const auto& [type, words] : expected) {
            std::vector<Words> found;
            for (const std::vector<uint32_t>& payload : packets[type]) {
                Words& values = found.emplace_back();
                for (size_t i = 0; i < payload.size(); ++i) {
                    if (payload[i] != 0) values[i] = payload[i];
                }
            }
            EXPECT_TRUE(std::ranges::count(found, words) != 0)
                << "packet " << std::hex << type << " has " << testing::PrintToString(found);
        }
    }
}

}  // namespace
}  // namespace mmd::engine_packets_test
