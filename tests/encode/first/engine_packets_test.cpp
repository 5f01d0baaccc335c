#include <algorithm>
#include <cstdint>
#include <gtest/gtest.h>
#include <map>
#include <vector>

#include "encode/film.h"
#include "simulator/host/testbed.h"
#include "simulator/player/video_encoder.h"
#include "support/packet_list.h"

// The offsets and values in the engine's packets. The library and the simulated engine share the records, so
// only these tests find a number that is wrong in both.

namespace mmd::first::engine_packets_test {
namespace {

using sim::ApplicationRecord;
using sim::VideoEncoder;

/// Types of packets. `k...Settings` carry what applications set.
enum Packet : uint32_t {
    kSession = 0x1000001,
    kPicture = 0x3000001,
    kPictureSettings = 0x4000002,
    kRateSettings = 0x4000005,
    kSearchSettings = 0x4000007,
    kSecondSearchSettings = 0x4000008,
    kVui = 0x4000009,
    kBufferTiming = 0x400000A,
    kPictureTiming = 0x400000B,
    kRegions = 0x400000C,
    kSwitches = 0x400000D,
    kExtraWord = 0x5000010,
};

/// The 32-bit values of a packet that aren't 0, by their index: {4, 320} means that the fifth value is 320. A
/// failing test prints them in this form, too.
using Words = std::map<size_t, uint32_t>;

Words WordsOf(const std::vector<uint32_t>& payload) {
    Words words;
    for (size_t i = 0; i < payload.size(); ++i) {
        if (payload[i] != 0) words[i] = payload[i];
    }
    return words;
}

constexpr uint32_t kNone = 0xFFFFFFFF;  // a buffer that the picture doesn't have

/// Two pictures with the session's first settings. Comments name the indices of the values that tests or
/// applications have an influence on. The others are what engines expect.
TEST(H264EnginePackets, HaveTheFieldsOfStreamsAndPicturesAtPublishedOffsets) {
    sim::Testbed bed;
    sim::Dx9Device& dx9 = bed.OpenDx9();
    VideoEncoder encoder(dx9, {.width = 320, .height = 244, .profile = 66, .level = 21});
    const sim::SurfaceHandle surface = dx9.CreateSurface({.width = 320, .height = 244});
    for (int i = 0; i < 2; ++i) {
        ASSERT_EQ(encoder.Encode(surface), 0u);
        ASSERT_EQ(encoder.Take().size(), 1u);
    }
    const std::map<uint32_t, std::vector<Words>> expected{
        // 1: profile_idc, 2: level, 4: width, 5: height, 6 and 7: pitches in bytes, 8: rows in whole
        // macroblocks (256), divided by 8, 9: how the reference buffer is tiled, and whether there is a
        // single engine instance
        {kSession,
         {{{0, 1}, {1, 66}, {2, 21}, {4, 320}, {5, 244}, {6, 512}, {7, 512}, {8, 32}, {9, 0x01000201}}}},
        // 10 and 11: macroblocks in a slice and in an intra refresh, 18: constraint_set1_flag, 21: pictures
        // are coded in output order, 22: references
        {kPictureSettings,
         {{{10, 320}, {11, 320}, {15, 12}, {18, 64}, {21, 1}, {22, 2}, {23, 1}, {24, 1}, {25, 1}}}},
        // 0: a variable rate, 1 and 2: bits per second and its peak, 3 / 9: pictures per second, 4: pictures
        // over which the rate is kept, 5 to 7: quantisers, 8: bits in the players' buffer, 10: its first
        // fullness in 64ths, 13 to 15: bits per picture (10,000,000 / 30) and the fraction in 1 / 2^32, 17:
        // highest quantiser
        {kRateSettings,
         {{{0, 4},
           {1, 10'000'000},
           {2, 10'000'000},
           {3, 30},
           {4, 1024},
           {5, 22},
           {6, 22},
           {7, 22},
           {8, 10'000'000},
           {9, 1},
           {10, 48},
           {13, 333'333},
           {14, 333'333},
           {15, 0x55555555},
           {17, 51},
           {21, 4},
           {22, 2}}}},
        // How the engine searches for motion: only it knows what these values mean.
        {kSearchSettings,
         {{{0, 1},
           {1, 1},
           {2, 1},
           {5, 2},
           {6, 16},
           {7, 16},
           {8, 16},
           {9, 16},
           {13, 120},
           {16, 1},
           {17, 1},
           {18, 4},
           {19, 4}}}},
        {kSecondSearchSettings, {{{13, 1}, {14, 4}, {15, 5}, {16, 5}}}},
        // In the order of the standard, from aspect_ratio_info_present_flag on.
        {kVui, {{{7, 5},    {10, 2},   {11, 2},  {12, 2},    {16, 1},    {17, 1},   {18, 60},
                 {19, 1},   {22, 4},   {23, 6},  {24, 9764}, {56, 9764}, {120, 23}, {121, 23},
                 {122, 23}, {123, 24}, {127, 1}, {128, 2},   {129, 1},   {130, 16}, {131, 16}}}},
        // 1: pictures between two messages, 3 and 35: delays in 1/90,000 s
        {kBufferTiming, {{{1, 60}, {3, 67'500}, {35, 22'500}}}},
        // 1: duration of a picture in 1/90,000 s
        {kPictureTiming, {{{1, 3000}, {4, 1}, {7, 0x100}}}},
        {kRegions, {{{4, 1}, {8, 20}, {9, 20}, {14, 15}, {15, 15}}}},
        // An IDR picture and a P picture. 16: type, 17: IDR, 20: reference; 54 to 58: reference picture; 71
        // and 72: where the reconstructed picture is stored; 78 to 80: numbers; 81 and 82: upcoming I and P
        // pictures
        {kPicture,
         {{{0, 17},     {2, 204'800}, {11, 244},   {12, 512},   {13, 512},     {14, 0x01010000},
           {16, 3},     {17, 1},      {20, 1},     {57, kNone}, {58, kNone},   {63, kNone},
           {64, kNone}, {69, kNone},  {70, kNone}, {71, 256},   {72, 131'328}, {74, kNone},
           {75, kNone}, {76, kNone},  {77, kNone}, {81, 18},    {82, 1006}},
          {{2, 204'800}, {11, 244},     {12, 512},     {13, 512},   {14, 0x01010000}, {20, 1},
           {54, 3},      {57, 256},     {58, 131'328}, {63, kNone}, {64, kNone},      {69, kNone},
           {70, kNone},  {71, 196'864}, {72, 327'936}, {74, kNone}, {75, kNone},      {76, kNone},
           {77, kNone},  {78, 1},       {79, 1},       {80, 1},     {81, 17},         {82, 1006}}}}};
    const PacketList packets = PacketsOf(bed.journal.submissions);
    for (const auto& [type, payloads] : expected) {
        const auto found = packets.find(type);
        ASSERT_NE(found, packets.end()) << "packet " << std::hex << type;
        std::vector<Words> words;
        std::ranges::transform(found->second, std::back_inserter(words), WordsOf);
        EXPECT_EQ(words, payloads) << "packet " << std::hex << type;
    }
}

/// Each field of the application's records has a different value in this test, so that it can be found in the
/// packet: {28, 106} in a record and {5, 106} in its packet are the same field. At offset 4 are flags that
/// make the optional fields valid. Values in the packet that the application hasn't set are computed by the
/// library or always the same.
TEST(H264EnginePackets, CarryEachSettingOfTheApplicationAtItsPublishedOffset) {
    struct Case {
        uint32_t item;                    ///< kind of settings, as applications number them
        ApplicationRecord::Words fields;  ///< byte offsets and values in the application's record
        uint32_t packet;                  ///< type of the packet that carries them
        Words words;                      ///< its expected values
    };
    const Case cases[] = {
        // Kind 1: picture types and references. The crop is at 44 to 56, and B frames at 112, for which the
        // engine must reorder pictures (21).
        {1,
         {{4, 0x3D7}, {8, 101},   {12, 102}, {16, 103}, {20, 104},  {24, 105},  {28, 106},
          {32, 107},  {36, 108},  {40, 109}, {44, 10},  {48, 11},   {52, 12},   {56, 13},
          {60, 114},  {72, 115},  {88, 16},  {92, 117}, {100, 120}, {108, 118}, {112, 3},
          {116, 1},   {120, 119}, {124, 1},  {128, 121}},
         kPictureSettings,
         {{0, 101},  {1, 102},  {2, 103},  {3, 104},  {4, 105}, {5, 106}, {6, 10},   {7, 11},   {8, 12},
          {9, 13},   {10, 114}, {11, 118}, {13, 115}, {15, 12}, {16, 16}, {17, 117}, {18, 120}, {19, 3},
          {20, 119}, {21, 2},   {22, 3},   {23, 1},   {24, 1},  {25, 1},  {26, 121}}},
        // Kind 2: rate control. 13 and 14 are the two bit rates, divided by the 25 pictures per second.
        {2,
         {{4, 0xDFF}, {8, 4},    {12, 1'000'000}, {16, 2'000'000}, {20, 25},  {24, 1},   {28, 106}, {32, 7},
          {36, 8},    {40, 9},   {44, 3'000'000}, {48, 111},       {52, 12},  {56, 113}, {60, 14},  {64, 115},
          {68, 116},  {72, 117}, {76, 18},        {80, 19},        {88, 120}, {92, 121}},
         kRateSettings,
         {{0, 4},       {1, 1'000'000}, {2, 2'000'000}, {3, 25},   {4, 106},  {5, 7},
          {6, 8},       {7, 9},         {8, 3'000'000}, {9, 1},    {10, 12},  {11, 111},
          {13, 40'000}, {14, 80'000},   {16, 113},      {17, 14},  {18, 115}, {19, 116},
          {20, 117},    {21, 18},       {22, 19},       {24, 120}, {25, 121}}},
        // Kinds 3 and 4: the search for motion. The second packet ends with four values that engines expect.
        {3,
         {{4, 1}, {8, 101}, {28, 106}, {84, 120}, {88, 121}, {100, 124}},
         kSearchSettings,
         {{0, 101}, {5, 106}, {19, 120}, {20, 121}, {23, 124}}},
        {4,
         {{4, 1}, {8, 101}, {20, 104}, {24, 111}, {28, 112}, {32, 113}, {36, 105}, {56, 110}},
         kSecondSearchSettings,
         {{0, 101},
          {3, 104},
          {4, 105},
          {9, 110},
          {10, 111},
          {11, 112},
          {12, 113},
          {13, 1},
          {14, 4},
          {15, 5},
          {16, 5}}},
        // Kinds 6 and 7: buffering period and picture timing SEI messages. Kind 5 has a test of its own.
        {6,
         {{8, 1}, {12, 101}, {16, 102}, {20, 103}, {144, 134}, {148, 135}, {272, 166}},
         kBufferTiming,
         {{0, 1}, {1, 101}, {2, 102}, {3, 103}, {34, 134}, {35, 135}, {66, 166}}},
        {7,
         {{8, 1},
          {12, 101},
          {16, 102},
          {20, 103},
          {24, 1},
          {32, 1},
          {36, 106},
          {44, 108},
          {48, 109},
          {56, 111},
          {60, 112},
          {68, 114}},
         kPictureTiming,
         {{0, 1},
          {1, 101},
          {2, 102},
          {3, 103},
          {4, 1},
          {6, 1},
          {7, 106},
          {9, 108},
          {10, 109},
          {12, 111},
          {13, 112},
          {15, 114}}},
        // Kind 8: regions of interest. Kinds 9 and 12 are values that only the engine knows.
        {8,
         {{8, 1}, {12, 101}, {24, 1}, {28, 105}, {40, 108}, {52, 111}, {64, 114}, {76, 117}},
         kRegions,
         {{0, 1}, {1, 101}, {4, 1}, {5, 105}, {8, 108}, {11, 111}, {14, 114}, {17, 117}}},
        {9, {{8, 1}, {12, 101}}, kSwitches, {{0, 1}, {1, 101}}},
        {12, {{8, 101}}, kExtraWord, {{0, 101}}},
    };
    for (const auto& [item, fields, packet, words] : cases) {
        SCOPED_TRACE(testing::Message() << "settings of kind " << item);
        sim::Testbed bed;
        VideoEncoder encoder(bed.OpenDx9(), {.width = 320, .height = 240, .references = 3});
        const auto kind = static_cast<VideoEncoder::ParameterItem>(item);
        ASSERT_EQ(encoder.SetParameters(kind, ApplicationRecord(544, fields)), 0u);
        const PacketList packets = PacketsOf(bed.journal.submissions);
        ASSERT_TRUE(packets.contains(packet));
        EXPECT_EQ(WordsOf(packets.at(packet).back()), words);
    }
}

/// In the application's record, VUI fields are in the standard's order, after the size and the flags.
TEST(H264EnginePackets, CarryTheVuiFieldsInTheStandardsOrder) {
    sim::Testbed bed;
    VideoEncoder encoder(bed.OpenDx9(), {.width = 320, .height = 240});
    constexpr size_t kFixedFrameRate = 84;  // an offset, the default is 1
    ApplicationRecord record(544, {{kFixedFrameRate, 1}});
    // The application can't set the rate here. It stays 10 Mbit/s, in units of 512 bits as word 22 says.
    Words words{{19, 1}, {24, 10'000'000 / 512 - 1}};
    const auto put = [&](size_t word, uint32_t value) {
        record.Put(8 + 4 * word, value);
        words[word] = value;
    };
    // Flags can only be 0 or 1. Other fields get values from 1 to 5. Left out are the arrays after their
    // first entry, and the bit rate.
    for (const size_t flag : {0, 4, 6, 9, 13, 16, 20, 125, 126}) put(flag, 1);
    for (const size_t word : {1,  2,  3,  5,   7,   8,   10,  11,  12,  14,  15,  17,  18, 22,
                              23, 56, 88, 120, 123, 124, 127, 128, 129, 130, 131, 132, 133}) {
        put(word, 1 + word % 5);
    }
    words[133] = std::max(words[133], 2u);  // the DPB holds at least as many as the stream needs
    constexpr uint32_t kVuiItem = 5;
    ASSERT_EQ(encoder.SetParameters(static_cast<VideoEncoder::ParameterItem>(kVuiItem), record), 0u);
    EXPECT_EQ(WordsOf(PacketsOf(bed.journal.submissions)[kVui].back()), words);
}

}  // namespace
}  // namespace mmd::first::engine_packets_test
