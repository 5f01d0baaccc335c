#include <gtest/gtest.h>

#include "mmd/h264_records.h"
#include "mmd/vp9_records.h"
#include "player/film.h"
#include "simulator/bitstream/nal_units.h"
#include "simulator/player/clip_file.h"
#include "simulator/player/hevc_clip.h"

namespace mmd::damage_test {
namespace {

using sim::ByteList;

/// The stream without some data soon after its start: its second packet, or a tenth of its bytes.
ByteList Cut(const std::string& name, const ByteList& stream) {
    size_t from = stream.size() / 10, size = from;
    if (name.ends_with(".vp9") || name.ends_with(".av1")) {
        const std::vector<sim::ByteView> packets = sim::SplitPackets(stream);
        from = packets[0].size() + sizeof(uint32_t);
        size = packets[1].size() + sizeof(uint32_t);
    }
    ByteList rest = stream;
    const auto start = rest.begin() + static_cast<ptrdiff_t>(from);
    rest.erase(start, start + static_cast<ptrdiff_t>(size));
    return rest;
}

/// Data are missing near the start of the stream. All of these clips have a key frame before their last four
/// pictures.
TEST(LossyStreamDecoding, IsCorrectAgainFromTheNextKeyFrame) {
    for (const auto& [name, chip] : kVideosWithKeyFrames) {
        SCOPED_TRACE(name);
        const TestVideo& video = TestVideo::Get(name);
        const sim::Clip clip = sim::OpenClip(name, Cut(name, sim::LoadClip(name)));
        sim::Testbed bed({.chip = chip});
        sim::ClipPlayer player(bed.OpenDx9(), clip);
        std::vector<sim::Frame> frames;
        while (player.HasNext()) {
            player.DecodeNext();
            for (sim::Frame& frame : player.Show()) frames.push_back(std::move(frame));
        }
        ASSERT_GE(frames.size(), 4u);
        for (size_t i = 1; i <= 4; ++i) {
            EXPECT_TRUE(video.Matches(frames[frames.size() - i], video.frames.size() - i)) << i;
        }
    }
}

/// The simulated GPU's software decoder adapts to habits of a stream's encoder, and mustn't take damage for
/// one.
TEST(LossyStreamDecoding, IsCorrectAgainAfterRewinding) {
    const TestVideo& video = TestVideo::Get("mpeg4_main.m4v");
    // Offsets in the second picture's bitstream, where the test writes a wrong byte. The place decides what
    // the decoder takes it for.
    for (const size_t place : {1569, 2594, 3000}) {
        SCOPED_TRACE(place);
        sim::Testbed bed;
        sim::ClipPlayer player(bed.OpenDx9(), video.clip);
        player.DecodeNext();
        sim::PictureBuffers buffers = player.Next().buffers;
        const auto data = std::ranges::find(buffers, sim::BufferKind::Bitstream, &sim::PictureBuffer::kind);
        data->data.at(place) = std::byte{64};
        player.DecodeNext({&buffers, 1});
        player.Rewind();
        for (size_t shown = 0; shown < 4;) {
            ASSERT_EQ(player.DecodeNext(), 0u);
            for (const sim::Frame& frame : player.Show()) EXPECT_TRUE(video.Matches(frame, shown++));
        }
    }
}

/// Applications need the report, as they may want to repeat the last intact picture instead.
TEST(LossyStreamDecoding, ReportsOnlyTheDamagedPictureAsDamaged) {
    constexpr uint32_t kDamaged = 5;
    // Of the codecs with reports, AV1 is left out: its data can't be wrong, as any data decodes to a picture.
    constexpr ClipOfCodec kVideos[] = {
        {"h264_main.h264"}, {"hevc_main.hevc"}, {"vp9_main.vp9", sim::kChip143}};
    for (const auto& [name, chip] : kVideos) {
        SCOPED_TRACE(name);
        const sim::Clip& clip = TestVideo::Get(name).clip;
        sim::Testbed bed({.chip = chip});
        sim::ClipPlayer player(bed.OpenDx9(), clip);
        // Decode the pictures before it, and this one with zeros as its bitstream.
        while (player.NextNumber() < kDamaged) player.DecodeNext();
        sim::PictureBuffers buffers = player.Next().buffers;
        const auto data = std::ranges::find(buffers, sim::BufferKind::Bitstream, &sim::PictureBuffer::kind);
        std::ranges::fill(data->data, std::byte{0});
        player.DecodeNext({&buffers, 1});
        for (const sim::PictureReport& report : player.Decoder().TakeReports())
            EXPECT_EQ(report.status != 0, report.number == kDamaged) << report.number;
    }
}

/// The test changes the parameters to a coding tool that the GPU lacks: slice groups, or an unknown filter.
TEST(LossyStreamDecoding, ReportsPicturesThatTheGpuCannotDecodeAsDamaged) {
    struct Case {
        ClipOfCodec video;
        size_t place;  ///< offset in the parameters, in bytes
        uint8_t value;
    };
    for (const auto& [video, place, value] :
         {Case{{"h264_main.h264"}, offsetof(HostH264Parameters, sliceGroupsMinus1), 1},
          Case{{"vp9_main.vp9", sim::kChip143}, offsetof(HostVp9Parameters, interpolation), 9}}) {
        SCOPED_TRACE(video.name);
        sim::Testbed bed({.chip = video.chip});
        sim::ClipPlayer player(bed.OpenDx9(), TestVideo::Get(video.name).clip);
        sim::PictureBuffers buffers = player.Next().buffers;
        const auto data = std::ranges::find(buffers, sim::BufferKind::Parameters, &sim::PictureBuffer::kind);
        data->data.at(place) = std::byte{value};
        EXPECT_EQ(player.DecodeNext({&buffers, 1}), 0u);
        const std::vector<sim::PictureReport> reports = player.Decoder().TakeReports();
        ASSERT_EQ(reports.size(), 1u);
        EXPECT_NE(reports[0].status, 0u);
        EXPECT_FALSE(bed.gpu.TakeFaults().empty());
    }
}

/// Cameras may repeat their last second, and viewers seek back a little.
TEST(HevcDecoding, IsCorrectAfterShortSeeksBack) {
    const std::string name = "hevc_main.hevc";
    const TestVideo& video = TestVideo::Get(name);
    const ByteList stream = sim::LoadClip(name);
    const sim::HevcClip pictures(stream);
    const auto key = std::ranges::find_if(pictures.Pictures(),
                                          [](const auto& each) { return each.randomAccess && !each.idr; });
    ASSERT_NE(key, pictures.Pictures().end());
    constexpr ptrdiff_t kStartCode = 3;  // bytes
    const auto startOf = [&](const sim::HevcClip::Picture& picture) {
        return stream.begin() + (picture.slices[0].data() - stream.data() - kStartCode);
    };
    // The stream seeks back to a key frame: from its end, and right after the first reference picture that
    // follows this key frame.
    const auto next = std::find_if(key + 1, pictures.Pictures().end(),
                                   [&](const auto& each) { return each.orderCount > key->orderCount; });
    for (const auto end : {stream.end(), startOf(next[1])}) {
        ByteList twice(stream.begin(), end);
        twice.insert(twice.end(), startOf(*key), stream.end());
        const sim::Clip clip = sim::OpenClip(name, twice);
        sim::Testbed bed;
        for (const sim::Frame& frame : sim::ClipPlayer(bed.OpenDx9(), clip).Play())
            EXPECT_NE(std::ranges::find(video.frames, frame), video.frames.end());
    }
}

/// A network may deliver pictures twice. In H.264 most repeated pictures would push others out of the DPB, so
/// the test repeats only one that doesn't.
TEST(LossyStreamDecoding, IsCorrectWhenPicturesArriveTwice) {
    struct Case {
        const char* name;
        size_t headers;      ///< units before the first picture
        size_t mark;         ///< the byte after a unit's header: bit 7 is set in a picture's first slice
        size_t first, last;  ///< range of pictures that come twice
    };
    for (const Case& test : {Case{"h264_entries.h264", 2, 1, 10, 10}, Case{"hevc_main.hevc", 3, 2, 0, 100}}) {
        SCOPED_TRACE(test.name);
        const TestVideo& video = TestVideo::Get(test.name);
        const ByteList stream = sim::LoadClip(test.name);
        const std::vector<sim::ByteView> units = sim::SplitUnits(stream);
        std::vector<ByteList> pictures(1);  // the headers, then one element for each picture
        for (size_t i = 0; i < units.size(); ++i) {
            const bool begins = i >= test.headers && (units[i][test.mark] & std::byte{0x80}) != std::byte{};
            if (begins) pictures.emplace_back();
            sim::AppendUnit(pictures.back(), sim::Unescape(units[i]));
        }
        ByteList twice = pictures[0];
        for (size_t i = 1; i < pictures.size(); ++i) {
            const size_t picture = i - 1;  // after the headers
            const bool repeats = picture >= test.first && picture <= test.last;
            for (int times = repeats ? 2 : 1; times != 0; --times)
                twice.insert(twice.end(), pictures[i].begin(), pictures[i].end());
        }
        const sim::Clip clip = sim::OpenClip(test.name, twice);
        sim::Testbed bed;
        std::vector<sim::Frame> shown = sim::ClipPlayer(bed.OpenDx9(), clip).Play();
        shown.erase(std::unique(shown.begin(), shown.end()), shown.end());
        EXPECT_TRUE(shown == video.frames);
    }
}

/// Each slice arrives a second time after the next one.
TEST(LossyStreamDecoding, IsCorrectWhenSlicesArriveTwice) {
    for (const char* name : {"h264_main.h264", "hevc_main.hevc"}) {
        SCOPED_TRACE(name);
        const ByteList stream = sim::LoadClip(name);
        const std::vector<sim::ByteView> units = sim::SplitUnits(stream);
        ByteList twice;
        for (size_t i = 0; i < units.size(); ++i) {
            sim::AppendUnit(twice, sim::Unescape(units[i]));
            if (i > 0) sim::AppendUnit(twice, sim::Unescape(units[i - 1]));
        }
        const sim::Clip clip = sim::OpenClip(name, twice);
        sim::Testbed bed;
        EXPECT_TRUE(sim::ClipPlayer(bed.OpenDx9(), clip).Play() == TestVideo::Get(name).frames);
    }
}

/// An error may turn a header into one of another kind, which may be unknown.
TEST(LossyStreamDecoding, IsCorrectForPicturesThatDoNotDependOnADamagedHeader) {
    struct Case {
        const char* name;
        size_t unit, byte;    ///< place of the error: a unit of the stream, and a byte of this unit
        uint8_t error;        ///< flipped bits
        size_t first, count;  ///< range of pictures in output order that don't need the header
    };
    for (const auto& [name, unit, byte, error, first, count] :
         {Case{"hevc_main.hevc", 37, 0, 0x40, 0, 12},     // a slice becomes a parameter set
          Case{"mpeg4_main.m4v", 6, 1, 0x80, 20, 4},      // a picture gets another type
          Case{"mpeg2_sizes.m2v", 1, 1, 0x80, 14, 4}}) {  // the sequence extension becomes another extension
        SCOPED_TRACE(name);
        const TestVideo& video = TestVideo::Get(name);
        ByteList stream = sim::LoadClip(name);
        const bool isMpeg = video.mayDiffer != 0;
        const sim::ByteView wrong = (isMpeg ? sim::SplitMpegUnits(stream) : sim::SplitUnits(stream))[unit];
        stream[static_cast<size_t>(wrong.data() - stream.data()) + byte] ^= std::byte{error};
        const sim::Clip clip = sim::OpenClip(name, stream);
        sim::Testbed bed;
        const std::vector<sim::Frame> frames = sim::ClipPlayer(bed.OpenDx9(), clip).Play();
        for (size_t place = first; place < first + count; ++place) {
            const auto isIt = [&](const sim::Frame& frame) { return video.Matches(frame, place); };
            EXPECT_TRUE(std::ranges::any_of(frames, isIt)) << place;
        }
    }
}

/// Offsets of all units or packets of a stream, including their start codes or lengths, and the stream's end.
std::vector<size_t> FindParts(const std::string& name, const ByteList& stream) {
    const bool isMpeg = name.ends_with(".m2v"), hasPackets = name.ends_with(".vc1") || name.ends_with(".vp9");
    const std::vector<sim::ByteView> parts = hasPackets ? sim::SplitPackets(stream)
                                             : isMpeg   ? sim::SplitMpegUnits(stream)
                                                        : sim::SplitUnits(stream);
    std::vector<size_t> starts;
    for (const sim::ByteView part : parts)
        starts.push_back(static_cast<size_t>(part.data() - stream.data()) - (hasPackets ? 4 : 3));
    starts.front() = 0;
    starts.push_back(stream.size());
    return starts;
}

std::vector<sim::Frame> Play(const std::string& name, const sim::Chip& chip, const ByteList& stream) {
    const sim::Clip clip = sim::OpenClip(name, stream);
    sim::Testbed bed({.chip = chip});
    return sim::ClipPlayer(bed.OpenDx9(), clip).Play();
}

/// This needs no key frame.
TEST(LossyStreamDecoding, IsCorrectAgainWhenNoPictureRefersToTheLostOne) {
    struct Case {
        const char *what, *name;
        size_t end, next;  ///< the stream has the parts before `end`, and then those from `next` on
        size_t right;      ///< pictures at the end of the video that don't depend on the lost data
        sim::Chip chip = sim::kChip130;
    };
    // what happens; name, end, next, right
    for (const Case& test :
         {Case{"a first field is lost", "vc1_fields.vc1", 0, 1, 4},
          {"a second field is lost", "vc1_fields.vc1", 1, 2, 4},
          {"fields are repeated, one of them without its partner", "vc1_fields.vc1", 6, 1, 5},
          {"slices are repeated in the next picture", "mpeg2_interlaced.m2v", 103, 94, 6},
          {"a picture's start is lost", "mpeg2_interlaced.m2v", 88, 89, 6},
          {"the key frame is lost before an intra one", "hevc_lists.hevc", 3, 4, 11},
          {"a picture is lost", "vp9_segments.vp9", 13, 14, 1, sim::kChip143}}) {
        SCOPED_TRACE(test.what);
        const TestVideo& video = TestVideo::Get(test.name);
        const ByteList whole = sim::LoadClip(test.name);
        const std::vector<size_t> starts = FindParts(test.name, whole);
        const auto placeOf = [&](size_t part) {
            return whole.begin() + static_cast<ptrdiff_t>(starts[part]);
        };
        ByteList stream(whole.begin(), placeOf(test.end));
        stream.insert(stream.end(), placeOf(test.next), whole.end());
        const std::vector<sim::Frame> frames = Play(test.name, test.chip, stream);
        for (size_t i = 1; i <= test.right; ++i) {
            EXPECT_TRUE(i <= frames.size() &&
                        video.Matches(frames[frames.size() - i], video.frames.size() - i))
                << i;
        }
    }
}

/// The stream has the first picture, the last one, and then the whole video. Its first key frame mustn't be
/// taken for a picture that arrives twice.
TEST(LossyStreamDecoding, IsCorrectWhenAVideoRestartsAfterTwoPictures) {
    // `key` is the index of the unit with the first picture; headers are before it.
    for (const auto& [name, key] : {std::pair{"hevc_default_lists.hevc", 3}, {"h264_baseline.h264", 3}}) {
        SCOPED_TRACE(name);
        const TestVideo& video = TestVideo::Get(name);
        const ByteList whole = sim::LoadClip(name);
        const std::vector<size_t> starts = FindParts(name, whole);
        const auto placeOf = [&](size_t part) {
            return whole.begin() + static_cast<ptrdiff_t>(starts[part]);
        };
        ByteList stream(whole.begin(), placeOf(static_cast<size_t>(key) + 1));
        stream.insert(stream.end(), placeOf(starts.size() - 2), whole.end());
        stream.insert(stream.end(), whole.begin(), whole.end());
        std::vector<sim::Frame> frames = Play(name, sim::kChip130, stream);
        ASSERT_GE(frames.size(), video.frames.size());
        frames.erase(frames.begin(), frames.end() - std::ssize(video.frames));
        EXPECT_TRUE(frames == video.frames);
    }
}

/// Makes a stream of packets, with the length before each.
ByteList Join(std::span<const sim::ByteView> packets) {
    ByteList stream;
    for (const sim::ByteView packet : packets) {
        const auto length = static_cast<uint32_t>(packet.size());
        const sim::ByteView word = std::as_bytes(std::span(&length, 1));
        stream.insert(stream.end(), word.begin(), word.end());
        stream.insert(stream.end(), packet.begin(), packet.end());
    }
    return stream;
}

/// Networks may deliver packets twice, in the wrong order, or with an error in a header.
TEST(LossyStreamDecoding, IsCorrectForPicturesThatDoNotDependOnADamagedPacket) {
    struct Case {
        const char* name;
        std::vector<size_t> packets;  ///< in the order in which they arrive
        std::vector<size_t> shown;    ///< pictures that don't depend on the damage, in output order
        size_t packet = 0, byte = 0;  ///< position of the error
        uint8_t error = 0;            ///< flipped bits
    };
    constexpr uint8_t kOtherUnit = 0x10,
                      kOtherProfile = 0x20;  // bits that change the type of a unit, or the profile
    const std::vector<size_t> ten{0, 1, 2, 3, 4, 5, 6, 7, 8, 9};
    for (const auto& [name, packets, shown, packet, byte, error] :
         {// packet 8 arrives twice
          Case{"av1_main.av1", {0, 1, 2, 3, 4, 5, 6, 7, 8, 8, 9}, ten},
          // packets 5 and 6 arrive in the wrong order
          Case{"av1_monochrome.av1", {0, 1, 2, 3, 4, 6, 5, 7}, {0, 1, 2, 3, 4, 5, 7}},
          // all packets arrive, but one has an error
          Case{"av1_main.av1", ten, {0, 1, 2, 4, 5, 6, 7, 8, 9}, 3, 2, kOtherUnit},
          Case{"vp9_segments.vp9", ten, ten, 5, 0, kOtherProfile},
          Case{"vp9_resilient.vp9", ten, {0, 1, 2, 3, 4, 5}, 6, 0, kOtherProfile}}) {
        SCOPED_TRACE(name);
        const TestVideo& video = TestVideo::Get(name);
        ByteList stream = sim::LoadClip(name);
        const std::vector<sim::ByteView> all = sim::SplitPackets(stream);
        stream[static_cast<size_t>(all[packet].data() - stream.data()) + byte] ^= std::byte{error};
        std::vector<sim::ByteView> sent;
        for (const size_t number : packets) sent.push_back(all[number]);
        const sim::Clip clip = sim::OpenClip(name, Join(sent));
        sim::Testbed bed({.chip = sim::kChip146});
        const std::vector<sim::Frame> frames = sim::ClipPlayer(bed.OpenDx9(), clip).Play();
        for (const size_t place : shown)
            EXPECT_NE(std::ranges::find(frames, video.frames[place]), frames.end()) << place;
    }
}

}  // namespace
}  // namespace mmd::damage_test
