#include <algorithm>
#include <gtest/gtest.h>
#include <list>
#include <ranges>
#include <set>
#include <thread>

#include "mmd/h264_records.h"
#include "platform/clock.h"
#include "player/film.h"
#include "simulator/bitstream/h264_syntax.h"
#include "simulator/bitstream/nal_units.h"
#include "simulator/gpu/engines/message_view.h"
#include "simulator/gpu/engines/test_picture.h"
#include "simulator/player/clip_file.h"
#include "simulator/player/h264_memory.h"
#include "simulator/player/split_calls.h"

namespace mmd::streams_test {
namespace {

using mmd::HostH264Matrices;
using mmd::HostH264Parameters;
using mmd::HostShortSlice;
using sim::BufferKind;
using sim::ByteList;
using sim::ByteView;
using sim::ClipPlayer;
using sim::PictureBuffers;
using sim::Testbed;
using sim::TestPicture;

/// The data of a picture's buffer.
const ByteList& DataOf(const PictureBuffers& buffers, BufferKind kind) {
    return std::ranges::find(buffers, kind, &sim::PictureBuffer::kind)->data;
}

/// Applications may pass the lists in the zigzag order of the stream, or row by row. The clip has the first
/// form.
TEST(H264Decoding, AcceptsScalingListsThatAreSortedByRows) {
    const auto toRows = [](auto& lists, const auto& scan) {
        for (auto& list : lists) {
            const auto coded = list;
            for (size_t i = 0; i < list.size(); ++i) list[scan[i]] = coded[i];
        }
    };
    Testbed bed;
    CheckedPlayback playback(bed.OpenDx9(), TestVideo::Get("h264_high.h264"));
    while (playback.player.HasNext() && !HasFailure()) {
        PictureBuffers buffers = playback.player.Next().buffers;
        Change<HostH264Parameters>(buffers, BufferKind::Parameters,
                                   [](auto& record) { record.zigZagLists = 0; });
        Change<HostH264Matrices>(buffers, BufferKind::Matrices, [&](auto& record) {
            toRows(record.lists4x4, sim::h264::kZigZag4x4);
            toRows(record.lists8x8, sim::h264::kZigZag8x8);
        });
        playback.Next({&buffers, 1});
    }
}

TEST(H264Decoding, AcceptsEachSliceInASeparateCall) {
    Testbed bed;
    CheckedPlayback playback(bed.OpenDx9(), TestVideo::Get("h264_main.h264"));
    while (playback.player.HasNext() && !HasFailure()) {
        const PictureBuffers& buffers = playback.player.Next().buffers;
        const ByteView bitstream = DataOf(buffers, BufferKind::Bitstream);
        const ByteList& control = DataOf(buffers, BufferKind::SliceControl);
        ASSERT_GT(control.size(), sizeof(HostShortSlice));

        // The first call has the parameters and matrices, each further one a slice, which begins at offset 0.
        std::vector<PictureBuffers> calls{{/*parameters*/ buffers[0], /*matrices*/ buffers[1]}};
        for (size_t at = 0; at < control.size(); at += sizeof(HostShortSlice)) {
            HostShortSlice slice;
            std::memcpy(&slice, &control[at], sizeof(slice));
            const ByteView data = bitstream.subspan(slice.location, slice.bytes);
            slice.location = 0;
            const ByteView record = std::as_bytes(std::span(&slice, 1));
            calls.push_back({{BufferKind::SliceControl, {record.begin(), record.end()}},
                             {BufferKind::Bitstream, {data.begin(), data.end()}}});
        }
        playback.Next(calls);
    }
}

/// Applications whose buffers are too small for a picture split its bitstream, also in the middle of a slice.
TEST(VideoDecoding, AcceptsPicturesThatAreSplitIntoSeveralCalls) {
    for (const char* name : {"h264_main.h264", "hevc_main.hevc"}) {
        Testbed bed;
        CheckedPlayback playback(bed.OpenDx9(), TestVideo::Get(name));
        while (playback.player.HasNext() && !HasFailure()) {
            constexpr size_t kMostBytes = 900, kMostSlices = 2;  // in a call
            playback.Next(sim::SplitCalls(playback.player.Next().buffers, kMostBytes, kMostSlices));
        }
    }
}

/// The test picture that the engine draws for data that it can't decode.
TestPicture TestPictureOf(const sim::Chip& chip, uint32_t number, ByteList bitstream) {
    constexpr size_t kPadding = 128;
    bitstream.resize((bitstream.size() + kPadding - 1) / kPadding * kPadding);
    const auto codec = chip.family == 110 ? sim::Codec::H264 : sim::Codec::H264Next;
    return {static_cast<uint8_t>(codec), number, sim::Crc32(bitstream)};
}

/// Reads the test picture from all lines of a surface, or from those of one field.
TestPicture ReadTestPicture(const sim::SurfaceView& surface, uint32_t first, uint32_t step) {
    const uint32_t pitch = surface.layout.Pitch();
    return TestPicture::Read(surface.bytes.subspan(first * pitch), step * pitch, surface.layout.width);
}

/// A slice of a field with a valid header and invalid data.
ByteList MakeFieldSlice(const HostH264Parameters& stream, bool isBottom) {
    constexpr uint32_t kNotForReference = 0x01, kIntra = 7;
    sim::BitWriter out;
    out.Bits(1, 24);  // start code
    out.Bits(kNotForReference, 8);
    out.Unsigned(0);  // first_mb_in_slice
    out.Unsigned(kIntra);
    out.Unsigned(0);                                      // pic_parameter_set_id
    out.Bits(1, stream.log2MaxFrameNumMinus4 + 4U);       // frame_num
    out.Flag(true);                                       // field_pic_flag
    out.Flag(isBottom);                                   // bottom_field_flag
    out.Bits(1, stream.log2MaxOrderCountLsbMinus4 + 4U);  // pic_order_cnt_lsb
    out.Bits(0x5A5A5A, 24);                               // invalid data
    out.Close();
    return out.Bytes();
}

/// The simulated engine can't decode these fields, and draws a test picture into the lines of each.
TEST(H264Decoding, DecodesEachFieldIntoItsOwnLines) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip143, sim::kChip146}) {
        Testbed bed({.chip = chip});
        sim::Dx9Device& device = bed.OpenDx9();
        const sim::Clip clip = sim::OpenClip("h264_interlaced.h264");
        ClipPlayer player(device, clip);
        const sim::SurfaceHandle target = player.NextTarget();
        PictureBuffers buffers = player.Next().buffers;
        std::array<ByteList, 2> slices;
        for (const bool isBottom : {false, true}) {
            ByteList& slice = slices[isBottom];
            Change<HostH264Parameters>(buffers, BufferKind::Parameters, [&](HostH264Parameters& record) {
                slice = MakeFieldSlice(record, isBottom);
                record.flags.fieldPicture = 1;
                record.heightInMbsMinus1 = 192 / 32 - 1;  // some applications pass the height of a field
                record.picture.mark = isBottom;
                record.feedbackNumber = 100 + isBottom;
                record.frameNum = 1;  // this and the order counts are those of the slice header
                record.orderCounts = {1, 1};
            });
            Change<HostShortSlice>(buffers, BufferKind::SliceControl, [&](HostShortSlice& record) {
                record.bytes = static_cast<uint32_t>(slice.size());
            });
            std::ranges::find(buffers, BufferKind::Bitstream, &sim::PictureBuffer::kind)->data = slice;
            ASSERT_EQ(player.Decoder().Decode(target, buffers), 0u);
        }
        // Every second line from line 0 on, and from line 1 on.
        EXPECT_EQ(ReadTestPicture(device.View(target), 0, 2), TestPictureOf(chip, 100, slices[0]));
        EXPECT_EQ(ReadTestPicture(device.View(target), 1, 2), TestPictureOf(chip, 101, slices[1]));
    }
}

/// Plays the rest of a video. Returns nothing if it has no key frame.
std::vector<sim::Frame> PlayRest(sim::Dx9Device& device, const std::string& name, const ByteList& rest) try {
    const sim::Clip clip = sim::OpenClip(name, rest);
    return ClipPlayer(device, clip).Play();
} catch (const std::runtime_error&) {
    return {};
}

/// The test plays the stream from each of its pictures on. The player must start at the next random access
/// point, and must then show all pictures correctly, although some earlier ones are missing to which headers
/// still refer.
TEST(VideoDecoding, StartsAtTheNextRandomAccessPoint) {
    struct Case {
        const char* name;
        size_t headers;  ///< units with headers, which every viewer gets
        size_t mark;     ///< the byte after a unit's header: bit 7 is set in a picture's first slice
        std::set<size_t> entries;  ///< random access points: the pictures shown first, in output order
    };
    for (const Case& test :
         {Case{"h264_entries.h264", 2, 1, {0, 8, 16, 24}}, Case{"hevc_main.hevc", 3, 2, {0, 12, 20}}}) {
        SCOPED_TRACE(test.name);
        const TestVideo& video = TestVideo::Get(test.name);
        const ByteList stream = sim::LoadClip(test.name);
        const std::vector<ByteView> units = sim::SplitUnits(stream);
        // The place of a unit with its start code of three bytes.
        const auto placeOf = [&](ByteView unit) { return unit.data() - stream.data() - 3; };
        Testbed bed;
        sim::Dx9Device& device = bed.OpenDx9();
        std::set<size_t> entries;
        for (const ByteView unit : std::span(units).subspan(test.headers)) {
            if ((unit[test.mark] & std::byte{0x80}) == std::byte{}) continue;
            // The stream has the headers, and all units from this picture on.
            ByteList rest(stream.begin(), stream.begin() + placeOf(units[test.headers]));
            rest.insert(rest.end(), stream.begin() + placeOf(unit), stream.end());
            const std::vector<sim::Frame> frames = PlayRest(device, test.name, rest);
            const size_t first = video.frames.size() - frames.size();
            for (size_t i = 0; i < frames.size(); ++i)
                EXPECT_TRUE(video.Matches(frames[i], first + i)) << first;
            entries.insert(first);
        }
        EXPECT_EQ(entries, test.entries);
    }
}

/// frame_num counts from 0 to 15 and starts again, while the picture with the same number is still a
/// long-term reference. The new picture then replaces the old one as the long-term reference of index 0.
/// (Tests the player's own DPB.)
TEST(H264ReferencePictures, ReplaceLongTermReferencesOfTheSameFrameNumber) {
    constexpr uint32_t kNumbers = 16, kPlace = 0;  // of frame_num; LongTermFrameIdx
    sim::h264::SequenceSet sequence;
    sequence.referenceFrames = 4;
    sim::H264Memory memory;
    for (uint32_t frame = 0; frame < 2 * kNumbers; ++frame) {
        sim::h264::SliceHeader slice;
        slice.frameNum = frame % kNumbers;
        // The picture before this one becomes a long-term reference: picture 2, and in the second round 18.
        if (slice.frameNum == 3) slice.marking = {{sim::h264::MarkingCommand::kKeep, 0, kPlace}};
        memory.Take({frame, /*idr=*/frame == 0, /*both fields*/ 3, {}}, slice, sequence);
        const auto kept = std::ranges::find(memory.References(), true, &sim::H264Memory::Reference::longTerm);
        if (frame < 3) continue;
        ASSERT_NE(kept, memory.References().end());
        EXPECT_EQ(kept->picture, frame < kNumbers + 3 ? 2 : kNumbers + 2) << frame;
        EXPECT_EQ(kept->frameNum, kPlace);
    }
}

/// Codes an H.264 stream with pic_order_cnt_type 1: two grey pictures and a B picture between them, blended
/// by implicit weights at a quarter of the distance. The picture order counts follow from the parameter set
/// alone (0, 8 and 2), or also from the slice headers if `slicesTell` (0, 12 and 3).
ByteList CodeInCycles(bool slicesTell) {
    constexpr uint32_t kBlocks = 16, kMain = 77, kLevel10 = 10, kStored = 25, kStoredInP = 30;
    ByteList stream;
    sim::BitWriter out;
    const auto close = [&] {
        out.Close();
        sim::AppendUnit(stream, out.Bytes());
        out = {};
    };
    // The sequence parameter set.
    out.Bits(0x67 << 24 | kMain << 16 | kLevel10, 32);
    // seq_parameter_set_id, log2_max_frame_num_minus4 and pic_order_cnt_type
    for (const uint32_t value : {0, 0, 1}) out.Unsigned(value);
    out.Flag(!slicesTell);                                 // delta_pic_order_always_zero_flag
    out.Signed(-6);                                        // offset_for_non_ref_pic
    out.Signed(0);                                         // offset_for_top_to_bottom_field
    out.Unsigned(1);                                       // num_ref_frames_in_pic_order_cnt_cycle
    out.Signed(8);                                         // offset_for_ref_frame
    out.Unsigned(2);                                       // max_num_ref_frames
    out.Flag(false);                                       // gaps_in_frame_num_value_allowed_flag
    for (int side = 0; side < 2; ++side) out.Unsigned(3);  // four macroblocks wide and high
    out.Bits(0b1100, 4);  // frame_mbs_only_flag, direct_8x8_inference_flag; no cropping, no VUI
    close();
    // The picture parameter set.
    out.Bits(0x68, 8);
    out.Bits(0b1100'1110, 8);   // CAVLC, one slice group, one reference in each list
    out.Bits(0b10'111'000, 8);  // weighted_bipred_idc 2: implicit weights
    close();

    // Writes the beginning of a slice. `unit` is the NAL unit's header, `type` is slice_type (7 is I, 5 is P,
    // 6 is B), and `difference` is delta_pic_order_cnt.
    const auto begin = [&](uint32_t unit, uint32_t type, uint32_t frameNum, int32_t difference) {
        out.Bits(unit, 8);
        // first_mb_in_slice, slice_type and pic_parameter_set_id
        for (const uint32_t value : {0u, type, 0u}) out.Unsigned(value);
        out.Bits(frameNum, 4);
        if (frameNum == 0) out.Unsigned(0);  // idr_pic_id
        if (slicesTell) out.Signed(difference);
    };
    // Codes all macroblocks as plain samples.
    const auto store = [&](uint32_t type, uint32_t luma) {
        for (uint32_t block = 0; block < kBlocks; ++block) {
            if (type == kStoredInP) out.Unsigned(0);
            out.Unsigned(type);
            while (out.Position() % 8 != 0) out.Flag(false);
            for (int i = 0; i < 256; ++i) out.Bits(luma, 8);
            for (int i = 0; i < 128; ++i) out.Bits(128, 8);
        }
        close();
    };
    // In coding order: an IDR picture, a predicted picture, and a B picture between them, which isn't a
    // reference. The bits after each beginning leave reference lists, marking and quantiser at their
    // defaults.
    begin(0x65, 7, 0, 0);
    out.Bits(0b001, 3);
    store(kStored, 50);
    begin(0x61, 5, 1, 4);
    out.Bits(0b0001, 4);
    store(kStoredInP, 210);
    begin(0x01, 6, 2, 1);
    out.Bits(0b10001, 5);
    out.Unsigned(kBlocks);  // all macroblocks are skipped, and so predicted from both pictures
    close();
    return stream;
}

TEST(H264Decoding, SupportsPicOrderCntType1) {
    for (const bool slicesTell : {false, true}) {
        const sim::Clip clip = sim::OpenClip("cycles.h264", CodeInCycles(slicesTell));
        Testbed bed;
        const std::vector<sim::Frame> frames = ClipPlayer(bed.OpenDx9(), clip).Play();
        ASSERT_EQ(frames.size(), 3u);
        EXPECT_EQ(frames[0].planes[0][0], 50);
        EXPECT_EQ(frames[1].planes[0][0], 90) << "50 + (210 - 50) / 4";
        EXPECT_EQ(frames[2].planes[0][0], 210);
    }
}

/// Video conferences send each picture in several sizes in one packet (a superframe), which ends with a list
/// of the frames' lengths. Players show the last frame.
TEST(Vp9Decoding, ShowsOnlyTheLastFrameOfASuperframe) {
    constexpr const char* kName = "vp9_sizes.vp9";
    constexpr std::byte kTwoFramesWithWords{0xD9};  // marks a list of two lengths of four bytes
    const TestVideo& video = TestVideo::Get(kName);
    const ByteList single = sim::LoadClip(kName);
    const std::vector<ByteView> packets = sim::SplitPackets(single);
    ASSERT_EQ(packets.size(), video.frames.size());
    ByteList stream;
    const auto append = [&stream](ByteView bytes) {
        stream.insert(stream.end(), bytes.begin(), bytes.end());
    };
    const auto appendWord = [&append](size_t value) {
        const auto word = static_cast<uint32_t>(value);
        append(std::as_bytes(std::span(&word, 1)));
    };
    // Put two frames at a time into a packet: its length, the frames, and the list of their lengths, which
    // has a mark of one byte before and after the two lengths.
    for (size_t i = 0; i + 1 < packets.size(); i += 2) {
        const ByteView first = packets[i], second = packets[i + 1];
        appendWord(first.size() + second.size() + 2 + 2 * sizeof(uint32_t));
        append(first);
        append(second);
        stream.push_back(kTwoFramesWithWords);
        appendWord(first.size());
        appendWord(second.size());
        stream.push_back(kTwoFramesWithWords);
    }
    Testbed bed({.chip = sim::kChip143});
    const sim::Clip clip = sim::OpenClip(kName, stream);
    const std::vector<sim::Frame> frames = ClipPlayer(bed.OpenDx9(), clip).Play();
    ASSERT_EQ(frames.size(), packets.size() / 2);
    for (size_t i = 0; i < frames.size(); ++i) EXPECT_TRUE(video.Matches(frames[i], 2 * i + 1)) << i;
}

/// Video conferences drop upper temporal layers for slow connections. The sequence header lists the layers.
TEST(Av1Decoding, AcceptsStreamsWithTemporalLayers) {
    constexpr const char* kName = "av1_main.av1";
    // The byte with the first bits of operating_point_idc, which has a bit for each layer. Before it are the
    // packet's length, a temporal delimiter, the OBU header and 12 bits.
    constexpr size_t kLayers = 9;
    const TestVideo& video = TestVideo::Get(kName);
    ByteList stream = sim::LoadClip(kName);
    stream[kLayers] |= std::byte{1};
    stream[kLayers + 1] = std::byte{1};
    Testbed bed({.chip = sim::kChip146});
    const sim::Clip clip = sim::OpenClip(kName, stream);
    EXPECT_EQ(ClipPlayer(bed.OpenDx9(), clip).Play(), video.frames);
}

TEST(VideoDecoding, AlternatesBetweenStreamsOnOneDevice) {
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip146}) {
        Testbed bed({.chip = chip});
        sim::Dx9Device& device = bed.OpenDx9();
        std::list<CheckedPlayback> playbacks;
        for (const char* name : {"h264_main.h264", "hevc_main.hevc", "h264_sizes.h264", "hevc_main10.hevc",
                                 "jpeg_420.mjpeg", "mpeg2_mixture.m2v", "mpeg4_main.m4v", "vc1_blocks.vc1",
                                 "vp9_sizes.vp9", "av1_main.av1", "h264_main.h264"}) {
            const TestVideo& video = TestVideo::Get(name);
            if (sim::IsOffered(device, video.clip.stream)) playbacks.emplace_back(device, video);
        }
        while (!playbacks.empty()) {
            std::erase_if(playbacks, [](CheckedPlayback& playback) { return !playback.Next(); });
        }
    }
}

/// The clock stands still, so both streams are opened at the same time.
TEST(VideoDecoding, PlaysTwoJpegStreamsThatStartAtTheSameTime) {
    const platform::ManualClock clock;
    const TestVideo& video = TestVideo::Get("jpeg_420.mjpeg");
    Testbed bed({.chip = sim::kChip141});
    sim::Dx9Device& device = bed.OpenDx9();
    CheckedPlayback first(device, video), second(device, video);
    EXPECT_TRUE(first.Next());
    EXPECT_TRUE(second.Next());
}

TEST(VideoDecoding, RunsInParallelOnSeveralDevices) {
    constexpr const char* kVideos[] = {"h264_cavlc.h264", "hevc_default_lists.hevc", "jpeg_422.mjpeg",
                                       "h264_sizes.h264", "mpeg2_sizes.m2v",         "mpeg4_quarter.m4v"};
    for (const char* name : kVideos) TestVideo::Get(name);
    for (const char* createsInBackground : {"0", "1"}) {
        Testbed bed({.settings = {{"EnableDx9MTDecoder", createsInBackground}}});
        bed.OpenAdapter();
        std::vector<std::jthread> threads;
        for (const char* name : kVideos) {
            threads.emplace_back([name, &device = bed.OpenDx9()] {
                for (int round = 0; round < 2; ++round) ExpectCorrectPlayback(device, TestVideo::Get(name));
            });
        }
    }
}

TEST(VideoDecoding, WaitsWhileTheGpuIsBusy) {
    for (const char* name : {"h264_main.h264", "hevc_main.hevc"}) {
        Testbed bed;
        const TestVideo& video = TestVideo::Get(name);
        ClipPlayer player(bed.OpenDx9(), video.clip);
        // Play the video once, and then again while the GPU does nothing.
        while (player.DecodeNext() == 0 && player.HasNext()) {
        }
        bed.gpu.Hold();
        constexpr int kRounds = 3;  // more pictures than a decoder has buffers
        for (int round = 0; round < kRounds; ++round) {
            player.Rewind();
            while (player.HasNext()) ASSERT_EQ(player.DecodeNext(), 0u);
        }
        bed.gpu.Release();

        // All surfaces have the last picture that was decoded into them.
        std::set<uint32_t> surfaces;
        for (const auto& picture : std::views::reverse(video.clip.pictures)) {
            if (!surfaces.insert(picture.surface).second) continue;
            EXPECT_TRUE(video.Matches(player.Read(picture), picture.shown));
        }
        EXPECT_FALSE(player.Decoder().TakeReports().empty());
    }
}

}  // namespace
}  // namespace mmd::streams_test
