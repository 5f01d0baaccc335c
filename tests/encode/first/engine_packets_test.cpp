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

constexpr size_t kFlags = 4;  // offset in all records of applications, after the size

constexpr uint32_t kNone = 0xFFFFFFFF;  // a buffer that the picture doesn't have

/// Two pictures with the session's first settings. Comments name the values that tests or applications have
/// an influence on, each by its index. The others are what engines expect.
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
        // In the order of the standard, from aspect_ratio_info_present_flag on. 7 to 12: video format and
        // colours, all unspecified, 16 to 19: timing (30 frames per second), 22 to 56: bit rate and buffer
        // size with their units, 120 to 123: lengths of HRD fields, 127 to 131: bitstream restriction
        {kVui, {{{7, 5},    {10, 2},   {11, 2},  {12, 2},    {16, 1},    {17, 1},   {18, 60},
                 {19, 1},   {22, 4},   {23, 6},  {24, 9764}, {56, 9764}, {120, 23}, {121, 23},
                 {122, 23}, {123, 24}, {127, 1}, {128, 2},   {129, 1},   {130, 16}, {131, 16}}}},
        // 1: pictures between two messages, 3 and 35: delays in 1/90,000 s
        {kBufferTiming, {{{1, 60}, {3, 67'500}, {35, 22'500}}}},
        // 1: duration of a picture in 1/90,000 s
        {kPictureTiming, {{{1, 3000}, {4, 1}, {7, 0x100}}}},
        // 4: number of regions, minus 1, 8 and 9: right edges, 14 and 15: bottom edges, in macroblocks
        {kRegions, {{{4, 1}, {8, 20}, {9, 20}, {14, 15}, {15, 15}}}},
        // An IDR picture and a P picture. 0: headers before it, 2: bytes of space for the output, 11: row at
        // which chroma begins, 12 and 13: pitches, 14: tiling, 16: type, 17: IDR, 20: reference, 54 to 58:
        // reference picture, 71 and 72: where the reconstructed picture is stored, 78 to 80: number,
        // frame_num and picture order count, 81 and 82: upcoming I and P pictures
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

/// A field of an application's settings that the engine gets. Each has a different value, so that it can be
/// found in the packet.
struct Field {
    const char* name;  ///< "word": passed on, and only the engine knows its meaning
    size_t offset;     ///< in the application's record, in bytes
    size_t index;      ///< of the 32-bit value in the packet, or `kUnsent`
    uint32_t value;
};
using Fields = std::vector<Field>;
constexpr size_t kUnsent = SIZE_MAX;  ///< the library uses the field itself

const Fields kPictureFields{{"word 0", 8, 0, 101},
                            {"CABAC", 12, 1, 102},
                            {"word 2", 16, 2, 103},
                            {"refresh without overlap", 20, 3, 104},
                            {"word 4", 24, 4, 105},
                            {"word 5", 28, 5, 106},
                            {"IDR period", 32, kUnsent, 107},
                            {"I period", 36, kUnsent, 108},
                            {"header period", 40, kUnsent, 109},
                            {"crop left", 44, 6, 10},
                            {"crop right", 48, 7, 11},
                            {"crop top", 52, 8, 12},
                            {"crop bottom", 56, 9, 13},
                            {"macroblocks in a slice", 60, 10, 114},
                            {"word 16", 72, 13, 115},
                            {"word 21", 88, 16, 16},
                            {"word 22", 92, 17, 117},
                            {"constraint flags", 100, 18, 120},
                            {"macroblocks in a refresh", 108, 11, 118},
                            {"B frames", 112, 19, 3},
                            {"non-reference B frames", 116, kUnsent, 1},
                            {"word 30", 120, 20, 119},
                            {"B frame switch", 124, 25, 1},
                            {"word 32", 128, 26, 121}};
const Fields kRateFields{{"method", 8, 0, 4},
                         {"bit rate", 12, 1, 1'000'000},
                         {"peak bit rate", 16, 2, 2'000'000},
                         {"frame rate numerator", 20, 3, 25},
                         {"frame rate denominator", 24, 9, 1},
                         {"period", 28, 4, 106},
                         {"quantiser of I", 32, 5, 7},
                         {"quantiser of P", 36, 6, 8},
                         {"quantiser of B", 40, 7, 9},
                         {"buffer size", 44, 8, 3'000'000},
                         {"word 11", 48, 11, 111},
                         {"buffer fullness", 52, 10, 12},
                         {"word 16", 56, 16, 113},
                         {"highest quantiser", 60, 17, 14},
                         {"word 18", 64, 18, 115},
                         {"word 19", 68, 19, 116},
                         {"limit by the buffer", 72, 20, 117},
                         {"first quantiser offset", 76, 21, 18},
                         {"second quantiser offset", 80, 22, 19},
                         {"word 24", 88, 24, 120},
                         {"word 25", 92, 25, 121}};
const Fields kSearchFields{{"word 0", 8, 0, 101},
                           {"word 5", 28, 5, 106},
                           {"word 19", 84, 19, 120},
                           {"word 20", 88, 20, 121},
                           {"word 23", 100, 23, 124}};
const Fields kSecondSearchFields{{"word 0", 8, 0, 101},    {"word 3", 20, 3, 104},   {"word 10", 24, 10, 111},
                                 {"word 11", 28, 11, 112}, {"byte 12", 32, 12, 113}, {"word 4", 36, 4, 105},
                                 {"word 9", 56, 9, 110}};
const Fields kBufferTimingFields{{"switch", 8, 0, 1},
                                 {"period", 12, 1, 101},
                                 {"word 2", 16, 2, 102},
                                 {"first delay", 20, 3, 103},
                                 {"last delay", 144, 34, 134},
                                 {"first delay offset", 148, 35, 135},
                                 {"last delay offset", 272, 66, 166}};
const Fields kPictureTimingFields{{"switch", 8, 0, 1},
                                  {"duration", 12, 1, 101},
                                  {"dpb_output_delay", 16, 2, 102},
                                  {"pic_struct", 20, 3, 103},
                                  {"first clock_timestamp_flag", 24, 4, 1},
                                  {"last clock_timestamp_flag", 32, 6, 1},
                                  {"first clock", 36, 7, 106},
                                  {"last clock", 44, 9, 108},
                                  {"first time", 48, 10, 109},
                                  {"last time", 56, 12, 111},
                                  {"first time_offset", 60, 13, 112},
                                  {"last time_offset", 68, 15, 114}};
const Fields kRegionFields{{"switch", 8, 0, 1},
                           {"word 1", 12, 1, 101},
                           {"number of regions, minus 1", 24, 4, 1},
                           {"first left edge", 28, 5, 105},
                           {"first right edge", 40, 8, 108},
                           {"first top edge", 52, 11, 111},
                           {"first bottom edge", 64, 14, 114},
                           {"word 17", 76, 17, 117}};
const Fields kSwitchFields{{"first", 8, 0, 1}, {"second", 12, 1, 101}};
const Fields kExtraFields{{"value", 8, 0, 101}};

TEST(H264EnginePackets, CarryEachSettingOfTheApplicationAtItsPublishedOffset) {
    struct Case {
        const char* name;
        uint32_t item;    ///< kind of settings, as applications number them
        uint32_t flags;   ///< make the optional fields of the application's record valid
        uint32_t packet;  ///< type of the packet that carries the settings
        const Fields& fields;
        Words computed{};  ///< values in the packet that the library adds
    };
    // Kind 5, the VUI, has a test of its own.
    const Case cases[] = {
        // log2_max_pic_order_cnt_lsb_minus4, that B frames need reordering, the number of references, and two
        // values that the engine expects.
        {"picture settings",
         1,
         0x3D7,
         kPictureSettings,
         kPictureFields,
         {{15, 12}, {21, 2}, {22, 3}, {23, 1}, {24, 1}}},
        // Bits per picture: both bit rates, divided by the 25 pictures per second.
        {"rate control", 2, 0xDFF, kRateSettings, kRateFields, {{13, 40'000}, {14, 80'000}}},
        {"motion search", 3, 1, kSearchSettings, kSearchFields},
        // The engine expects these.
        {"further motion search",
         4,
         1,
         kSecondSearchSettings,
         kSecondSearchFields,
         {{13, 1}, {14, 4}, {15, 5}, {16, 5}}},
        {"buffering period SEI messages", 6, 0, kBufferTiming, kBufferTimingFields},
        {"picture timing SEI message", 7, 0, kPictureTiming, kPictureTimingFields},
        {"regions of interest", 8, 0, kRegions, kRegionFields},
        {"two switches", 9, 0, kSwitches, kSwitchFields},
        {"a further value", 12, 0, kExtraWord, kExtraFields},
    };
    for (const auto& [name, item, flags, packet, fields, computed] : cases) {
        SCOPED_TRACE(name);
        ApplicationRecord record(544, {{kFlags, flags}});  // longer than any of them
        Words expected = computed;
        for (const Field& field : fields) {
            record.Put(field.offset, field.value);
            if (field.index != kUnsent) expected[field.index] = field.value;
        }
        sim::Testbed bed;
        VideoEncoder encoder(bed.OpenDx9(), {.width = 320, .height = 240, .references = 3});
        const auto kind = static_cast<VideoEncoder::ParameterItem>(item);
        ASSERT_EQ(encoder.SetParameters(kind, record), 0u);
        const PacketList packets = PacketsOf(bed.journal.submissions);
        ASSERT_TRUE(packets.contains(packet));
        Words sent = WordsOf(packets.at(packet).back());
        EXPECT_EQ(sent, expected);
        for (const Field& field : fields) {
            if (field.index == kUnsent) continue;
            EXPECT_EQ(sent[field.index], field.value) << field.name;
        }
    }
}

/// In the application's record, VUI fields are in the standard's order, after the size and the flags.
TEST(H264EnginePackets, CarryTheVuiFieldsInTheStandardsOrder) {
    sim::Testbed bed;
    VideoEncoder encoder(bed.OpenDx9(), {.width = 320, .height = 240});
    constexpr size_t kFixedFrameRate = 84;  // an offset, the default is 1
    ApplicationRecord record(544, {{kFixedFrameRate, 1}});
    // The application can't set the bit rate here (24). It stays 10 Mbit/s, in units of 512 bits as
    // bit_rate_scale (22) says.
    Words words{{19, 1}, {24, 10'000'000 / 512 - 1}};
    const auto put = [&](size_t word, uint32_t value) {
        record.Put(8 + 4 * word, value);  // after the size and the flags
        words[word] = value;
    };
    // Flags can only be 0 or 1. Other fields get values from 1 to 5. Left out are the arrays after their
    // first entry, and the bit rate.
    for (const size_t flag : {0, 4, 6, 9, 13, 16, 20, 125, 126}) put(flag, 1);
    for (const size_t word : {1,  2,  3,  5,   7,   8,   10,  11,  12,  14,  15,  17,  18, 22,
                              23, 56, 88, 120, 123, 124, 127, 128, 129, 130, 131, 132, 133}) {
        put(word, 1 + word % 5);
    }
    // max_dec_frame_buffering: the DPB holds at least as many as the stream needs.
    words[133] = std::max(words[133], 2u);
    constexpr uint32_t kVuiItem = 5;  // the kind of settings, as applications number them
    ASSERT_EQ(encoder.SetParameters(static_cast<VideoEncoder::ParameterItem>(kVuiItem), record), 0u);
    EXPECT_EQ(WordsOf(PacketsOf(bed.journal.submissions)[kVui].back()), words);
}

}  // namespace
}  // namespace mmd::first::engine_packets_test
