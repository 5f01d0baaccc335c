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

namespace mmd::engine_packets_test {
namespace {

using encode_test::kCodecs;
using encode_test::PropertyFilm;

/// The 32-bit values of a packet that aren't 0, by their index: {1, 320} means that the second value is 320.
using Words = std::map<size_t, uint32_t>;
constexpr uint32_t kMinus1 = UINT32_MAX, kMinus4 = UINT32_MAX - 3;  // signed values

struct Engine {
    const char* name;
    const PropertyFilm::Codec& codec;
    sim::Chip chip;
    std::map<uint32_t, Words> packets;  ///< expected packets by type
};

/// Sets properties that all engines get in the same fields.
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

// Packets with these properties, which several engines have.
const Words kMethod{{0, 1}, {1, 5}};
const Words kRate{{0, 1'000'000}, {1, 2'000'000}, {2, 50}, {3, 3}, {4, 3'000'000}, {5, 60'000}, {6, 120'000}};
const Words kQuantizer{{0, 27}, {1, 11}, {2, 41}, {3, 90'000}, {6, 1}};
const Words kHevcSlices{{1, 20}, {2, 10}};
const Words kHevcTools{{3, 1}, {4, 1}, {5, 1}, {6, 1}};
const Words kHevcDeblocking{{2, kMinus1}, {3, 2}, {4, 3}, {5, kMinus4}};
const Words kH264Options{{0, 1}, {2, 2}, {3, 1}, {4, 1}, {5, 100}, {6, 41}};
const Words kH264Deblocking{{1, kMinus1}, {2, 2}};

// The second picture: that it is predicted, its size in bytes, both pitches, and the index at which engines
// keep it.
const Words kPicture{{0, 1}, {1, 115'200}, {6, 512}, {7, 256}, {10, 1}};

// Types of packets: 3 picture size, 6 to 8 rate control and quantisers, from 0x100001 on settings of HEVC,
// from 0x200001 on those of H.264. The first encode engine has 11 picture, 13 reference buffers, 14 output
// buffer, 16 buffer for reports; later ones 15, 17, 18 and 21. The decode engine numbers them in another way:
// 6, 7, 14 or 15 settings of HEVC, 8 to 10 rate control, from 12 on the picture and the buffers.
const Engine kEngines[] = {
    {"first encode engine, H.264",
     kCodecs[1],
     sim::ChipFor(142, 1),
     {{3, {{0, 1}, {1, 320}, {2, 240}}},
      {6, kMethod},
      {7, kRate},
      {8, kQuantizer},
      {11, kPicture},
      {13,
       {{2, 1}, {3, 512}, {4, 512}, {5, 2}, {7, 122'880}, {8, 184'320}, {9, 307'200}, {74, 512}, {75, 512}}},
      {14, {{0, 1}, {3, 345'600}}},
      {16, {{0, 1}, {3, 16}, {4, 48}}},
      {0x200001, {{1, 100}}},
      {0x200002, kH264Options},
      {0x200004, kH264Deblocking},
      {0x200003, {{3, kMinus1}}}}},
    {"second encode engine, H.264",
     kCodecs[1],
     sim::kChip143,
     {{3, {{0, 1}, {1, 320}, {2, 240}}},
      {6, kMethod},
      {7, kRate},
      {8, kQuantizer},
      {15, kPicture},
      {17, {{3, 512}, {4, 512}, {5, 2}, {7, 122'880}, {8, 184'320}, {9, 307'200}, {74, 512}, {75, 512}}},
      {18, {{0, 1}, {3, 345'600}}},
      {21, {{0, 1}, {3, 16}, {4, 48}}},
      {0x200001, {{1, 100}}},
      {0x200002, kH264Options},
      {0x200004, kH264Deblocking},
      {0x200003, {{3, kMinus1}}}}},
    {"third encode engine, H.264",
     kCodecs[1],
     sim::kChip146,
     {{3, {{0, 1}, {1, 320}, {2, 240}}},
      {6, kMethod},
      {7, kRate},
      {8, kQuantizer},
      {15, kPicture},
      {17, {{3, 512}, {4, 512}, {5, 2}, {7, 122'880}, {8, 184'320}, {9, 307'200}, {75, 512}, {76, 512}}},
      {18, {{0, 1}, {3, 345'600}}},
      {21, {{0, 1}, {3, 16}, {4, 48}}},
      {0x200001, {{1, 100}}},
      {0x200002, kH264Options},
      {0x200004, kH264Deblocking},
      {0x200003, {{1, 2}, {3, 2}, {7, kMinus1}, {8, 2}, {12, kMinus1}, {13, 2}}}}},
    {"first encode engine, HEVC",
     kCodecs[0],
     sim::ChipFor(142, 1),
     {{3, {{1, 320}, {2, 240}}},
      {6, kMethod},
      {7, kRate},
      {8, kQuantizer},
      {11, kPicture},
      {13,
       {{2, 1}, {3, 512}, {4, 512}, {5, 2}, {7, 122'880}, {8, 184'320}, {9, 307'200}, {74, 512}, {75, 512}}},
      {14, {{0, 1}, {3, 345'600}}},
      {16, {{0, 1}, {3, 16}, {4, 48}}},
      {0x100001, kHevcSlices},
      {0x100002, kHevcTools},
      {0x100003, kHevcDeblocking}}},
    {"second encode engine, HEVC",
     kCodecs[0],
     sim::kChip143,
     {{3, {{1, 320}, {2, 240}}},
      {6, kMethod},
      {7, kRate},
      {8, kQuantizer},
      {15, kPicture},
      {17, {{3, 512}, {4, 512}, {5, 2}, {7, 122'880}, {8, 184'320}, {9, 307'200}, {74, 512}, {75, 512}}},
      {18, {{0, 1}, {3, 345'600}}},
      {21, {{0, 1}, {3, 16}, {4, 48}}},
      {0x100001, kHevcSlices},
      {0x100002, kHevcTools},
      {0x100003, kHevcDeblocking}}},
    {"third encode engine, HEVC",
     kCodecs[0],
     sim::kChip146,
     {{3, {{1, 320}, {2, 240}}},
      {6, kMethod},
      {7, kRate},
      {8, kQuantizer},
      {15, kPicture},
      {17, {{3, 512}, {4, 512}, {5, 2}, {7, 122'880}, {8, 184'320}, {9, 307'200}, {75, 512}, {76, 512}}},
      {18, {{0, 1}, {3, 345'600}}},
      {21, {{0, 1}, {3, 16}, {4, 48}}},
      {0x100001, kHevcSlices},
      {0x100002, kHevcTools},
      {0x100003, kHevcDeblocking}}},
    {"decode engine",
     kCodecs[0],
     sim::kChip141,
     {{3, {{0, 320}, {1, 240}}},
      {6, kHevcSlices},
      {7, kHevcTools},
      {8, kMethod},
      {9, kRate},
      {10, kQuantizer},
      {14, kHevcDeblocking},
      {12, {{0, 1}, {1, 115'200}, {6, 512}, {7, 512}, {11, 1}}},
      {16, {{4, 512}, {5, 512}, {6, 2}, {8, 122'880}, {9, 184'320}, {10, 307'200}, {75, 512}, {76, 512}}},
      {17, {{0, 1}, {3, 345'600}}},
      {18, {{0, 1}, {3, 16}, {4, 40}}}}},
    {"decode engine's own interface",
     kCodecs[2],
     sim::kChip141,
     {{3, {{0, 1}, {1, 320}, {2, 240}, {7, 512}, {8, 512}}},
      {6, kHevcSlices},
      {7, {{1, 1}, {3, 1}, {5, 1}, {6, 2}}},
      {8, kMethod},
      {9, kRate},
      {10, kQuantizer},
      {15, kHevcDeblocking},
      {13,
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
      {19, {{2, 460'800}}},
      {20, {{2, 8}}}}}};

TEST(EncodeEnginePackets, HaveEachSettingAtTheOffsetThatTheEngineExpects) {
    for (const auto& [name, codec, chip, expected] : kEngines) {
        SCOPED_TRACE(name);
        sim::Testbed bed({.chip = chip, .settings = {{"HevcEncEnable", "1"}}});
        PropertyFilm film(bed.OpenDx9(), codec);
        if (&codec == &kCodecs[0]) Choose<EncodeHevcProperty>(film.encoder);
        if (&codec == &kCodecs[1]) Choose<EncodeH264Property>(film.encoder);
        if (&codec == &kCodecs[2]) Choose<DecodeEngineHevcProperty>(film.encoder);
        ASSERT_EQ(film.encoder.SetState(sim::PropertyEncoder::kRunning), 0u);
        for (int i = 0; i < 2; ++i) ASSERT_EQ(film.Add(), 0u);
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
