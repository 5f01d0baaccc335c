#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "mmd/dxx_interface.h"
#include "mmd/dxx_records.h"
#include "mmd/mpeg2_records.h"
#include "platform/clock.h"
#include "player/film.h"
#include "simulator/gpu/command/skipped_programs.h"
#include "simulator/gpu/engines/macroblock_records.h"
#include "simulator/gpu/engines/test_picture.h"
#include "simulator/player/macroblock_clip.h"
#include "simulator/player/stream_composer.h"
#include "simulator/player/video_blitter.h"
#include "support/driver_clocks.h"

namespace mmd::films_test {
namespace {

using sim::Testbed;

/// Buffers of a picture whose bitstream the application has parsed. The first one has the parameters.
constexpr size_t kMacroblocks = 1, kCoefficients = 2;

/// GPUs whose decode engines read messages in different layouts. The last one gets its buffers in a table.
constexpr sim::Chip kForms[] = {sim::kChip110, sim::kChip130, sim::kChip143, sim::kChip146};

TEST(VideoDecoding, ReturnsTheSameFramesAsReferenceDecoders) {
    for (const char* name : {"h264_baseline.h264",   "h264_main.h264",
                             "h264_high.h264",       "h264_cavlc.h264",
                             "h264_references.h264", "h264_sizes.h264",
                             "h264_interlaced.h264", "hevc_main.hevc",
                             "hevc_lists.hevc",      "hevc_default_lists.hevc",
                             "hevc_references.hevc", "hevc_main10.hevc",
                             "jpeg_420.mjpeg",       "jpeg_422.mjpeg",
                             "mpeg2_main.m2v",       "mpeg2_interlaced.m2v",
                             "mpeg2_mixture.m2v",    "mpeg2_sizes.m2v",
                             "mpeg4_main.m4v",       "mpeg4_quarter.m4v",
                             "mpeg4_interlaced.m4v", "vc1_blocks.vc1",
                             "vp9_main.vp9",         "vp9_segments.vp9",
                             "vp9_sizes.vp9",        "vp9_resilient.vp9",
                             "vp9_ten_bits.vp9",     "av1_main.av1",
                             "av1_grain.av1",        "av1_super_resolution.av1",
                             "av1_matrices.av1",     "av1_ten_bits.av1",
                             "av1_monochrome.av1",   "av1_tile_groups.av1",
                             "av1_still.av1",        "jpeg_422_rows.mjpeg",
                             "mpeg4_packed.m4v",     "vc1_fields.vc1",
                             "h264_entries.h264",    "h264_interlaced_sizes.h264",
                             "h264_grey.h264",       "av1_wide.av1"}) {
        const TestVideo& video = TestVideo::Get(name);
        bool wasOnDx11 = false;
        for (const sim::Chip& chip : kForms) {
            SCOPED_TRACE(std::string(name) + " on " + std::to_string(chip.family));
            Testbed bed({.chip = chip});
            sim::Dx9Device& device = bed.OpenDx9();
            if (!sim::IsOffered(device, video.clip.stream)) continue;
            ExpectCorrectPlayback(device, video);
            // Below the two host interfaces the code is the same, so one GPU is enough for Direct3D 11.
            if (!std::exchange(wasOnDx11, true)) ExpectCorrectPlayback(bed.OpenDx11(), video);
        }
    }
}

/// The library requests clocks when a picture is decoded. During a pause of two seconds, it takes this
/// request back, so that the clocks are 0.
TEST(VideoDecoding, RaisesTheGpuClocksForTheNextPictureAfterAPause) {
    constexpr DriverClocks kPlaying{30'000, 70'000};  // 300 and 700 MHz, in units of 10 kHz
    const auto play = [&](Testbed& bed, platform::ManualClock& clock, auto& device) {
        const auto clocks = WatchClocks(bed);
        CheckedPlayback playback(device, TestVideo::Get("h264_main.h264"));
        for (int i = 0; i < 3; ++i) {
            ASSERT_TRUE(playback.Next());
            EXPECT_EQ(*clocks, kPlaying) << i;
            clock.Advance(std::chrono::seconds(2));
            EXPECT_EQ(*clocks, DriverClocks{}) << i;
        }
    };
    platform::ManualClock clock;
    Testbed bed({.chip = sim::ChipFor(130, 110)});
    play(bed, clock, bed.OpenDx9());
    play(bed, clock, bed.OpenDx11());
}

constexpr uint32_t kWide = 3840, kHigh = 2160;  // pictures of 4K
constexpr HostRect kWindow{0, 0, 640, 360};

/// Opens a video processor. Each call of the returned function scales a picture into a window.
std::function<void()> OpenProcessor(sim::Dx9Device& device) {
    constexpr uint32_t kXrgb = 22;
    const sim::SurfaceHandle picture = device.CreateSurface({.width = kWide, .height = kHigh});
    const HostVideoSample sample{.endTime = 400,  // any time after the start
                                 .format = static_cast<uint32_t>(HostSampleFormat::Progressive),
                                 .resource = picture.resource,
                                 .subresource = picture.subresource,
                                 .source = {0, 0, kWide, kHigh},
                                 .destination = kWindow};
    const auto blitter = std::make_shared<sim::VideoBlitter>(
        device, device.CreateSurface({.width = 640, .height = 360, .format = kXrgb}));
    return [=] { EXPECT_EQ(blitter->Blit({sample}, {.target = kWindow}), 0u); };
}
std::function<void()> OpenProcessor(sim::Dx11Device& device) {
    const auto composer = std::make_shared<sim::StreamComposer>(
        device, DxxProcessorContent{.inputWidth = kWide, .inputHeight = kHigh});
    composer->Set(&DxxFunctionTable::SetAutoProcessing, 0u, 1);
    const auto make = [&](uint32_t width, uint32_t height, uint32_t format) {
        return device.CreateSurface({.width = width, .height = height, .format = format});
    };
    return [composer, output = composer->Output(make(640, 360, sim::kArgb8888)),
            input = composer->Input(make(kWide, kHigh, sim::kNv12))] {
        EXPECT_EQ(composer->Blit(output, {input}), 0u);
    };
}

/// Uncompressed pictures, as of a camera, take other clocks than a decoded video of the same size, and codecs
/// differ, too. A video that was played before must not change the clocks of the next one.
TEST(VideoDecoding, DoesNotAffectTheGpuClocksOfTheNextVideo) {
    const platform::ManualClock clock;
    const sim::SkippedPrograms onlyClocks;  // shaders needn't run, as no picture is read
    // Returns the clocks while the video `next` plays, or uncompressed pictures are shown if that is null.
    const auto watch = [](auto open, const char* next, bool isAfterVideo) {
        Testbed bed({.chip = sim::ChipFor(135, 1)});
        auto& device = open(bed);
        const auto clocks = WatchClocks(bed);
        const auto show = OpenProcessor(device);
        // Begins to decode a video, and shows an uncompressed picture meanwhile.
        const auto play = [&](const char* name, const std::function<void()>& showPicture) {
            sim::VideoDecoder video(device, TestVideo::Get(name).clip.stream, kWide, kHigh);
            const sim::SurfaceHandle target =
                device.CreateSurface({.width = kWide, .height = kHigh, .use = sim::Use::DecodeTarget});
            EXPECT_EQ(video.Begin(target), 0u);
            showPicture();
        };
        // If uncompressed pictures are tested, the video before them is shown with another processor.
        if (isAfterVideo) play("jpeg_420.mjpeg", next ? show : OpenProcessor(device));
        next ? play(next, show) : show();
        return *clocks;
    };
    const auto openDx9 = [](Testbed& bed) -> sim::Dx9Device& { return bed.OpenDx9(); };
    const auto openDx11 = [](Testbed& bed) -> sim::Dx11Device& { return bed.OpenDx11(); };
    for (const char* const next : {static_cast<const char*>(nullptr), "h264_main.h264"}) {
        EXPECT_EQ(watch(openDx9, next, /*isAfterVideo=*/true), watch(openDx9, next, /*isAfterVideo=*/false));
        EXPECT_EQ(watch(openDx11, next, /*isAfterVideo=*/true),
                  watch(openDx11, next, /*isAfterVideo=*/false));
    }
}

/// Between pictures the computer sleeps for weeks, and its time of day is set forward and back.
TEST(VideoDecoding, ContinuesAfterTheComputerSleeps) {
    platform::ManualClock clock;
    for (const sim::Chip& chip : kForms) {
        SCOPED_TRACE(chip.family);
        Testbed bed({.chip = chip});
        CheckedPlayback playback(bed.OpenDx9(), TestVideo::Get("h264_main.h264"));
        // The time of day moves by 1, -2, 4, -8 minutes and so on.
        std::chrono::minutes leap(1);
        do {
            clock.Suspend(std::chrono::hours(49 * 24));
            clock.ChangeTimeOfDay(leap);
            leap *= -2;
        } while (playback.Next());
        EXPECT_FALSE(playback.player.HasNext());
    }
}

/// If the engine's memory for references isn't protected as the target is, the simulated engine reports a
/// fault, by which the test bed makes the test fail when it closes.
TEST(VideoDecoding, ReturnsTheSamePicturesInProtectedMemory) {
    // A setting ("1") forbids that the memory gets another size, but it still has to become protected.
    for (const auto& [name, keepsMemory] : {std::pair("h264_main.h264", "0"),
                                            {"hevc_main.hevc", "0"},
                                            {"mpeg2_main.m2v", "0"},
                                            {"hevc_main.hevc", "1"}}) {
        SCOPED_TRACE(testing::Message() << name << ", keeps its memory: " << keepsMemory);
        const sim::Clip& clip = TestVideo::Get(name).clip;
        // Decode two pictures into plain and into protected targets.
        std::vector<std::vector<std::byte>> pictures[2];
        for (const bool isProtected : {false, true}) {
            Testbed bed({.chip = sim::kChip143, .settings = {{"HWWim_DisableMemSizeChange", keepsMemory}}});
            sim::Dx11Device& device = bed.OpenDx11();
            const sim::Clip::Picture& first = clip.pictures[0];
            sim::VideoDecoder decoder(device, clip.stream, first.shownWidth, first.shownHeight);
            for (size_t i = 0; i < 2; ++i) {
                const sim::SurfaceHandle target = device.CreateSurface({.width = first.shownWidth,
                                                                        .height = first.shownHeight,
                                                                        .use = sim::Use::DecodeTarget,
                                                                        .isProtected = isProtected});
                EXPECT_EQ(decoder.Decode(target, clip.pictures[i].buffers), 0U);
                const std::span<const std::byte> bytes = device.View(target).bytes;
                pictures[isProtected].emplace_back(bytes.begin(), bytes.end());
            }
        }
        EXPECT_TRUE(pictures[0] == pictures[1]);
    }
}

TEST(VideoDecoding, DownscalesPicturesToHalfSizeOnRequest) {
    for (const char* name : {"h264_references.h264", "hevc_main.hevc", "h264_1080p.h264"}) {
        SCOPED_TRACE(name);
        const TestVideo& video = TestVideo::Get(name);
        const sim::Clip::Picture& picture = video.clip.pictures[0];
        const uint32_t width = picture.shownWidth / 2, height = picture.shownHeight / 2;
        Testbed bed({.chip = sim::kChip143});
        sim::Dx11Device& device = bed.OpenDx11();
        sim::VideoDecoder decoder(device, video.clip.stream, picture.shownWidth, picture.shownHeight);
        const Ticket ticket{decoder.Handle()};
        const DxxOutputDescription half{
            .width = width, .height = height, .format = sim::DxgiFormatOf(video.clip.stream.format)};
        EXPECT_EQ(device.Call(&DxxFunctionTable::SetDecoderOutputFormat, &ticket, nullptr, &half, 0U), 0U);
        const sim::SurfaceHandle target =
            device.CreateSurface({.width = width, .height = height, .use = sim::Use::DecodeTarget});
        EXPECT_EQ(decoder.Decode(target, picture.buffers), 0U);

        // Each sample must be the mean of four samples of the coded picture.
        const sim::Frame& whole = video.frames[0];
        const sim::Frame shown = sim::ReadFrame(device.View(target), width, height);
        for (const size_t plane : {0, 1, 2}) {
            const size_t columns = plane == 0 ? width : width / 2, pitch = 2 * columns;
            for (size_t i = 0; i < shown.planes[plane].size(); ++i) {
                const uint16_t* const from = &whole.planes[plane][i / columns * 2 * pitch + i % columns * 2];
                const int mean = (from[0] + from[1] + from[pitch] + from[pitch + 1]) / 4;
                ASSERT_NEAR(shown.planes[plane][i], mean, /*rounding*/ 1) << plane;
            }
        }
        EXPECT_THAT(bed.gpu.TakeFaults(), testing::IsEmpty());
    }
}

/// An application that is late skips a reference picture.
TEST(VideoDecoding, IsCorrectFromTheNextKeyFrameAfterASkippedPicture) {
    for (const auto& [name, chip] : kVideosWithKeyFrames) {
        SCOPED_TRACE(name);
        const TestVideo& video = TestVideo::Get(name);
        Testbed bed({.chip = chip});
        sim::ClipPlayer player(bed.OpenDx9(), video.clip);
        std::vector<sim::Frame> frames;
        for (size_t i = 0; player.HasNext(); ++i) {
            // The second picture isn't sent to the decoder.
            const std::span<const sim::PictureBuffers> nothing;
            EXPECT_EQ(i == 1 ? player.DecodeNext(nothing) : player.DecodeNext(), 0u);
            for (sim::Frame& frame : player.Show()) frames.push_back(std::move(frame));
        }
        ASSERT_EQ(frames.size(), video.frames.size());
        EXPECT_TRUE(video.Matches(frames.front(), 0));
        EXPECT_FALSE(video.Matches(frames[2], 2)) << "the skipped picture, or one that depends on it";
        EXPECT_TRUE(video.Matches(frames.back(), frames.size() - 1)) << "this picture follows a key frame";
    }
}

TEST(Mpeg4Decoding, AcceptsPrivatePictureParameters) {
    for (const char* name : {"mpeg4_main.m4v", "mpeg4_quarter.m4v", "mpeg4_interlaced.m4v"}) {
        TestVideo video = TestVideo::Get(name);
        video.clip = sim::OpenPrivateMpeg4Clip(name);
        for (const sim::Chip& chip : {sim::kChip130, sim::kChip142}) {
            SCOPED_TRACE(std::string(name) + " on " + std::to_string(chip.family));
            Testbed bed({.chip = chip});
            ExpectCorrectPlayback(bed.OpenDx9(), video);
        }
    }
}

/// Pads the data to whole bytes, as MPEG-4 does before a start code.
void EndMpeg4Unit(sim::BitWriter& out) {
    out.Flag(false);
    while (out.Position() % 8 != 0) out.Flag(true);
}

/// An MPEG-4 key frame with quantiser matrices, whose blocks have only a DC coefficient, with a mean of
/// 127.5.
sim::ByteList CodeGrayMpeg4(uint32_t side) {
    constexpr uint32_t kLayer = 0x120, kPicture = 0x1B6, kAdvancedSimple = 17, kRate = 25, kQuantizer = 6;
    sim::BitWriter out;
    out.Bits(kLayer, 32);
    out.Bits(kAdvancedSimple, 9);
    out.Bits(1 << 3, 8);  // square samples, a rectangular shape
    out.Bits(1, 1);       // a marker
    out.Bits(kRate, 16);
    out.Bits(0b101, 3);  // fixed_vop_rate between two markers
    for (int i = 0; i < 2; ++i) {
        out.Bits(side, 13);
        out.Flag(true);
    }
    out.Bits(0b0100100, 7);  // quantiser matrices, with the standard's defaults
    out.Bits(0b1100, 4);     // no complexity estimation, resync markers, data partitioning or scalability
    EndMpeg4Unit(out);
    out.Bits(kPicture, 32);
    out.Bits(0b0001, 4);   // an intra picture
    out.Bits(0, 5);        // vop_time_increment
    out.Bits(0b11000, 5);  // vop_coded, intra_dc_vlc_thr 0
    out.Bits(kQuantizer, 5);
    for (uint32_t i = 0; i < side / 16 * (side / 16); ++i) {
        out.Bits(0b100011, 6);  // no AC coefficients
        for (int luma = 0; luma < 4; ++luma) out.Bits(0b011, 3);
        for (int chroma = 0; chroma < 2; ++chroma) out.Bits(0b11, 2);
    }
    EndMpeg4Unit(out);
    return out.Bytes();
}

/// Where the sum of a block's coefficients is even, the last coefficient changes by one. This shows in the
/// middle of a block, whose mean is 127.5.
TEST(Mpeg4Decoding, AppliesMismatchControlWithQuantizerMatrices) {
    const sim::Clip clip = sim::OpenClip("gray.m4v", CodeGrayMpeg4(64));
    Testbed bed;
    const std::vector<sim::Frame> frames = sim::ClipPlayer(bed.OpenDx9(), clip).Play();
    ASSERT_EQ(frames.size(), 1u);
    const auto at = [&](size_t x, size_t y) { return frames[0].planes[0][y * 64 + x]; };
    EXPECT_THAT((std::array{at(3, 3), at(4, 3), at(3, 4), at(4, 4)}),
                testing::ElementsAre(128, 127, 127, 128));
}

/// The application parses the bitstream itself, and passes macroblocks with their coefficients. These are
/// quantised, so decoded samples differ a little from the source.
TEST(MacroblockDecoding, DiffersFromTheSourceByFourStepsAtMost) {
    constexpr size_t kFrames = 7;
    std::vector<sim::Frame> frames = TestVideo::Get("mpeg2_mixture.m2v").frames;
    frames.resize(kFrames);
    const sim::Clip clip = sim::MakeMacroblockClip(frames);
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip142}) {
        // Coefficients are collected in a pool of buffers (2) or in a ring (0).
        for (const char* usesPool : {"2", "0"}) {
            SCOPED_TRACE(chip.family);
            Testbed bed({.chip = chip, .settings = {{"HWWim_BitstreamBufferType", usesPool}}});
            sim::ClipPlayer player(bed.OpenDx9(), clip);
            const std::vector<sim::Frame> played = player.Play();
            ASSERT_EQ(played.size(), kFrames);
            for (size_t i = 0; i < kFrames; ++i) {
                EXPECT_LE(GetLargestDifference(played[i], frames[i]), 4) << "picture " << i;
            }
        }
    }
}

/// The second picture has only motion vectors: its top field copies the bottom field of the first picture,
/// from half a sample further right, and its bottom field copies the new top field.
TEST(MacroblockDecoding, PredictsFieldsFromEarlierFields) {
    using sim::MacroblockRecord;
    const sim::Frame source = TestVideo::Get("mpeg2_mixture.m2v").frames[0];
    sim::Clip clip = sim::MakeMacroblockClip({source});
    // Add the two fields of the second picture to a clip with the first one.
    constexpr uint8_t kTopField = 1, kBottomField = 2;
    for (const uint8_t structure : {kTopField, kBottomField}) {
        sim::Clip::Picture field = clip.pictures[0];
        field.shown = field.surface = 1;
        const bool isBottom = structure == kBottomField;
        const uint32_t columns = source.width / 16, rows = (source.height / 2 + 15) / 16;
        Change<HostMpeg2Parameters>(field.buffers, sim::BufferKind::Parameters, [&](auto& record) {
            record.picture = 1;
            record.forwardReference = 0;
            record.heightInMacroblocksMinus1 = static_cast<uint16_t>(rows - 1);
            record.structure = structure;
            record.isSecondField = isBottom;
            record.isIntra = 0;
        });
        std::vector<MacroblockRecord> records(columns * rows);
        for (size_t i = 0; i < records.size(); ++i) {
            records[i].address = static_cast<uint16_t>(i);
            records[i].type = MacroblockRecord::kForward | MacroblockRecord::kInParts;
            if (isBottom) continue;
            records[i].type |= 1 << MacroblockRecord::kFirstFieldSelect;
            records[i].vectors[0].x = 1;  // in half samples
        }
        const sim::ByteView bytes = std::as_bytes(std::span(records));
        field.buffers[kMacroblocks] = {
            sim::BufferKind::Macroblocks, {bytes.begin(), bytes.end()}, columns * rows};
        field.buffers[kCoefficients].data.clear();
        clip.pictures.push_back(std::move(field));
    }
    clip.order.push_back(2);  // the second frame is complete with picture 2, its last field
    // Both fields of the second picture must have the mean of two neighbouring samples of the first one's
    // bottom field.
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip142}) {
        Testbed bed({.chip = chip});
        const std::vector<sim::Frame> played = sim::ClipPlayer(bed.OpenDx9(), clip).Play();
        ASSERT_EQ(played.size(), 2u);
        const std::vector<uint16_t>&first = played[0].planes[0], &second = played[1].planes[0];
        for (size_t i = 0; i < first.size(); ++i) {
            // `lower` is the start of the line of the bottom field that belongs to sample i: its own line, if
            // that is odd, or the next one. The last column has no neighbour.
            const size_t x = i % source.width, lower = (i / source.width | 1) * source.width;
            if (x + 1 == source.width) continue;
            ASSERT_EQ(second[i], (first[lower + x] + first[lower + x + 1] + 1) / 2) << i;
        }
        EXPECT_THAT(bed.gpu.TakeFaults(), testing::IsEmpty());
    }
}

/// The simulated engine can't decode these macroblocks, but draws a test picture with the codec and a
/// checksum of the coefficients that arrived.
TEST(MacroblockDecoding, PassesVc1CoefficientsToTheEngine) {
    constexpr uint8_t kCodec = 6;  // the engine's number for VC-1 in macroblocks
    const sim::Clip clip =
        sim::ForVc1(sim::MakeMacroblockClip({TestVideo::Get("mpeg2_mixture.m2v").frames[0]}));
    for (const sim::Chip& chip : {sim::kChip120, sim::ChipFor(130, 0)}) {
        SCOPED_TRACE(chip.family);
        Testbed bed({.chip = chip});
        sim::Dx9Device& device = bed.OpenDx9();
        sim::ClipPlayer player(device, clip);
        const sim::SurfaceHandle target = player.NextTarget();
        const sim::ByteList coefficients = player.Next().buffers[kCoefficients].data;
        EXPECT_EQ(player.DecodeNext(), 0u);
        const sim::SurfaceView shown = device.View(target);
        EXPECT_EQ(sim::TestPicture::Read(shown.bytes, shown.layout.Pitch(), shown.layout.width),
                  (sim::TestPicture{kCodec, 0, sim::Crc32(coefficients)}));
    }
}

/// The two fields together then have one line more than the frame. The targets get 199 of the video's 200
/// lines (`height`), and the test compares the upper 198 (`shownHeight`), for which chroma is complete.
TEST(Mpeg2Decoding, IsCorrectForFieldsOfFramesWithOddHeight) {
    TestVideo video = TestVideo::Get("mpeg2_mixture.m2v");
    for (sim::Clip::Picture& picture : video.clip.pictures) {
        picture.height = picture.shownHeight - 1;
        picture.shownHeight -= 2;
    }
    for (sim::Frame& frame : video.frames) {
        frame.height -= 2;
        for (size_t i = 0; i < frame.planes.size(); ++i)
            frame.planes[i].resize(frame.width * frame.height / (i == 0 ? 1 : 4));
    }
    Testbed bed;
    ExpectCorrectPlayback(bed.OpenDx9(), video);
    EXPECT_THAT(bed.gpu.TakeFaults(), testing::IsEmpty());
}

/// The frames have 200 lines. In targets of 202 lines (`height`), a field has 101, and the 101 lines of
/// chroma can't be divided evenly between the fields.
TEST(Mpeg2Decoding, IsCorrectForTargetsWithAnOddNumberOfFieldLines) {
    TestVideo video = TestVideo::Get("mpeg2_mixture.m2v");
    for (sim::Clip::Picture& picture : video.clip.pictures) picture.height += 2;
    Testbed bed;
    ExpectCorrectPlayback(bed.OpenDx9(), video);
}

TEST(VideoDecoding, PlaysTwoVideosInSuccessionWithOneDecoder) {
    TestVideo videos = TestVideo::Get("h264_references.h264");
    const TestVideo& next = TestVideo::Get("h264_cavlc.h264");
    videos.clip.stream.report = {};  // don't read reports, whose numbers restart with the second clip
    for (const size_t picture : next.clip.order) {
        videos.clip.order.push_back(videos.clip.pictures.size() + picture);
    }
    videos.clip.pictures.insert(videos.clip.pictures.end(), next.clip.pictures.begin(),
                                next.clip.pictures.end());
    videos.frames.insert(videos.frames.end(), next.frames.begin(), next.frames.end());
    Testbed bed;
    ExpectCorrectPlayback(bed.OpenDx9(), videos);
}

TEST(VideoDecoding, PlaysH264In1080p) {
    Testbed bed;
    ExpectCorrectPlayback(bed.OpenDx9(), TestVideo::Get("h264_1080p.h264"));
}

/// GPUs that differ in their decode engines or in how these are controlled.
constexpr sim::Chip kChips[] = {
    sim::kChip110,          sim::ChipFor(110, 20), sim::kChip120,         sim::kChip125,
    sim::ChipFor(130, 0),   sim::ChipFor(130, 40), sim::kChip130,         sim::ChipFor(135, 1),
    sim::ChipFor(135, 33),  sim::kChip135,         sim::kChip141,         sim::kChip142,
    sim::ChipFor(142, 145), sim::kChip143,         sim::ChipFor(143, 40), sim::ChipFor(143, 70),
    sim::kChip146,
};

TEST(VideoDecoding, WorksOnEachGpuThatSupportsTheCodec) {
    // Each clip, and on how many of the 17 GPUs it must play: only these have hardware for the codec.
    const std::pair<const char*, size_t> videos[] = {
        {"h264_baseline.h264", 17}, {"hevc_default_lists.hevc", 12}, {"hevc_main10.hevc", 9},
        {"jpeg_420.mjpeg", 13},     {"mpeg2_mixture.m2v", 15},       {"mpeg4_quarter.m4v", 13},
        {"vc1_blocks.vc1", 15},     {"vp9_segments.vp9", 6},         {"vp9_ten_bits.vp9", 6},
        {"av1_matrices.av1", 2},    {"av1_ten_bits.av1", 2}};
    for (const auto& [name, gpus] : videos) {
        const TestVideo& video = TestVideo::Get(name);
        size_t played = 0;
        for (const sim::Chip& chip : kChips) {
            SCOPED_TRACE(std::string(name) + " on " + std::to_string(chip.family) + ", revision " +
                         std::to_string(chip.revision));
            Testbed bed({.chip = chip});
            sim::Dx9Device& device = bed.OpenDx9();
            if (!sim::IsOffered(device, video.clip.stream)) continue;
            ExpectCorrectPlayback(device, video);
            ++played;
        }
        EXPECT_EQ(played, gpus) << name;
    }
}

TEST(VideoDecoding, ReturnsTheSameFramesWithOtherBufferSettings) {
    const std::pair<const char*, const char*> cases[] = {
        {"EnableDx9MTDecoder", "1"},            // a helper thread makes the decoder
        {"HWWim_DelayedCreate", "1"},           // the engine's stream is opened with the first picture
        {"HWWim_BitstreamBufferType", "0"},     // a ring of buffers instead of a pool
        {"HWWim_UseIntermediateBuffers", "1"},  // bitstreams are collected in the CPU's memory first
        {"HWWim_DisableRenaming", "1"},         // buffers are used in turn
        {"HWWim_NumInputBuffers", "2"},         // few pictures are decoded at a time
        {"OverrideWimMemcpy", "1"},             // the CPU writes aligned 32-bit values only
        {"HWWim_DisableMemSizeChange", "1"},    // the memory for references keeps its size
        {"HWWim_DPBMemoryRegion", "1"},         // another heap for references
        {"HWWim_BitstreamMemoryRegion", "1"},   // another heap for bitstreams
    };
    for (const auto& [setting, value] : cases) {
        for (const ClipOfCodec& codec : kVideoOfEachCodec) {
            SCOPED_TRACE(std::string(setting) + " in " + codec.name);
            for (const sim::Chip& chip : {sim::kChip130, sim::kChip143}) {
                const TestVideo& video = TestVideo::Get(codec.name);
                Testbed bed({.chip = chip, .settings = {{setting, value}}});
                sim::Dx9Device& device = bed.OpenDx9();
                if (sim::IsOffered(device, video.clip.stream)) ExpectCorrectPlayback(device, video);
            }
        }
    }
}

}  // namespace
}  // namespace mmd::films_test
