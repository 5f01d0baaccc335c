#include <array>

#include "videoproc/blit/video_process.h"
#include "videoproc/features/blit_record.h"
#include "videoproc/scaling/picture_bed.h"

namespace mmd::odd_films_test {
namespace {

// `bed.At` waits for the GPU, and returns a byte of a surface: its plane, offset in the line, and line are
// given.

using enum SurfaceFormat;

constexpr uint32_t kBlackYuv = 0xFF108080;  ///< alpha, Y, U, V

using Color = std::array<int, 3>;

constexpr Color kVideo{120, 90, 200}, kOverlay{60, 150, 100};  // Y, U, V

/// The value of a byte in a plane of a picture with this colour. P010 has the lower byte first, which is 0
/// here.
int ValueIn(SurfaceFormat format, size_t plane, size_t byte, const Color& color) {
    if (format == AYUV8888) return std::array{color[2], color[1], color[0], 255}[byte % 4];
    if (format == YUY2) return byte % 2 == 0 ? color[0] : color[1 + byte / 2 % 2];
    const size_t value = format == P010 ? byte / 2 : byte;
    if (format == P010 && byte % 2 == 0) return 0;
    return plane == 0 ? color[0] : color[1 + value % 2];
}

struct VideoBed : PictureBed {
    using PictureBed::PictureBed;

    /// Makes a picture of one colour. The last chroma samples of odd sizes have it, too.
    OwnedSurface Paint(uint32_t width, uint32_t height, SurfaceFormat format, const Color& color) {
        OwnedSurface picture = Make(width, height, format);
        for (size_t plane = 0; FindPlane(*picture, plane); ++plane)
            for (uint32_t y = 0; y < FindPlane(*picture, plane)->height; ++y) {
                const auto row = Row(*picture, plane, y);
                for (size_t i = 0; i < row.size(); ++i) row[i] = std::byte(ValueIn(format, plane, i, color));
            }
        return picture;
    }
};

/// Each column of the video has another ten-bit luma. Below a translucent overlay and next to it, these must
/// not be rounded to eight bits.
TEST(VideoProcessing, KeepsTenBitPrecisionBelowOverlays) {
    constexpr uint32_t kWidth = 64, kHeight = 32;
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip143, sim::kChip146}) {
        VideoBed bed(chip);
        const OwnedSurface layer = bed.Make(kWidth, kHeight, AYUV8888),
                           video = bed.Make(kWidth, kHeight, P010), target = bed.Make(kWidth, kHeight, P010);
        for (uint32_t y = 0; y < kHeight; ++y) {
            const std::span<std::byte> overlay = bed.Row(*layer, 0, y), luma = bed.Row(*video, 0, y);
            for (uint32_t x = 0; x < kWidth; ++x) {
                overlay[4 * x + 2] = std::byte{240};
                overlay[4 * x + 3] = std::byte(x < 16 ? 0 : 51);  // an alpha of a fifth
                const uint32_t value = (200 + x) << 6;            // P010 has its ten bits at the top of 16
                luma[2 * x] = std::byte(value);
                luma[2 * x + 1] = std::byte(value >> 8);
            }
        }
        const SurfaceRect all = WholeRect(*target);
        BlitParams params{.target = all};
        // The layer is moved by three columns to the right and one line down.
        std::vector<BlitSample> samples{
            {.surface = video.get(), .source = all, .destination = all},
            {.surface = layer.get(), .source = {4, 2, 29, 11}, .destination = {7, 3, 32, 12}}};
        samples[0].format.fields = HostSampleFormat::Progressive;
        samples[1].format.fields = HostSampleFormat::Overlay;
        AddSamples(params, samples);
        RecordBlit(*video, params);  // no feature improves it
        ASSERT_EQ(VideoProcess(bed.device).Blit(*target, params), Status::Ok);
        bed.device.MainWriter()->SubmitCommitted();
        // The layer covers the columns 7 to 31 and the lines 3 to 11, and is transparent up to column 18.
        // Below it, four fifths of the video's luma are left, and a fifth of the layer's 240 is added.
        for (const uint32_t y : {2u, 5u, 12u})
            for (uint32_t x = 0; x < kWidth; ++x) {
                const int got = bed.At(*target, 0, 2 * x + 1, y) << 8 | bed.At(*target, 0, 2 * x, y);
                constexpr int kTenBitStep = 64;  // in 16 bits; an eight-bit step is 256
                const int videoLuma = static_cast<int>(200 + x) * kTenBitStep;
                const bool isBelow = y == 5 && x >= 19 && x < 32;
                EXPECT_NEAR(got, isBelow ? (videoLuma * 4 + 240 * 256) / 5 : videoLuma,
                            isBelow ? kTenBitStep : kTenBitStep / 8)
                    << chip.family << ": " << x << ", " << y;
            }
    }
}

/// Videos and layers that end at the edge of the target fill it, and keep their positions.
TEST(VideoProcessing, BlendsOverlaysOntoVideosOfOddSizes) {
    struct Case {
        SurfaceFormat from, to;   // of the video and the target
        bool isAdjusted = false;  // by colour controls, which take another way
    };
    constexpr Case kCases[] = {
        {NV12, NV12}, {P010, P010}, {P010, NV12}, {YUY2, YUY2}, {YUY2, YUY2, /*isAdjusted=*/true}};
    constexpr uint32_t kLeft = 14, kTop = 12;  // of the layer
    for (const sim::Chip& chip :
         {sim::kChip110, sim::kChip120, sim::kChip130, sim::kChip142, sim::kChip143, sim::kChip146})
        for (const auto& [width, height] : {std::pair{31u, 25u}, {59u, 30u}, {44u, 29u}})
            for (const auto& [from, to, isAdjusted] : kCases) {
                SCOPED_TRACE(testing::Message() << chip.family << ' ' << GetSurfaceFormatName(from) << " to "
                                                << GetSurfaceFormatName(to) << ' ' << width << " x " << height
                                                << (isAdjusted ? ", adjusted" : ""));
                VideoBed bed(chip);
                const OwnedSurface video = bed.Paint(width, height, from, kVideo),
                                   overlay = bed.Paint(width - kLeft, height - kTop, AYUV8888, kOverlay),
                                   target = bed.Make(width, height, to);
                const SurfaceRect all = WholeRect(*target);
                BlitParams params{.target = all};
                if (isAdjusted) params.colors = {.contrast = 1, .saturation = 1.001f};  // hardly visible
                std::vector<BlitSample> samples{{.surface = video.get(), .source = all, .destination = all},
                                                {.surface = overlay.get(),
                                                 .source = WholeRect(*overlay),
                                                 .destination = {kLeft, kTop, all.right, all.bottom}}};
                samples[0].format.fields = HostSampleFormat::Progressive;
                samples[1].format.fields = HostSampleFormat::Overlay;
                AddSamples(params, samples);
                ASSERT_EQ(VideoProcess(bed.device).Blit(*target, params), Status::Ok);
                bed.device.MainWriter()->SubmitCommitted();
                for (size_t plane = 0; FindPlane(*target, plane); ++plane) {
                    const HwSurface& shown = *FindPlane(*target, plane);
                    const uint32_t pixelBytes = shown.bytesPerElement / shown.columnsOfPixels;
                    for (uint32_t y = 0; y < shown.height; ++y)
                        for (uint32_t i = 0; i < width * pixelBytes; ++i) {
                            const bool isOverlay = i / pixelBytes >= kLeft && y * shown.rowsOfPixels >= kTop;
                            if (to == P010 && i % 2 == 0) continue;  // the lower byte
                            ASSERT_NEAR(std::to_integer<int>(bed.Row(*target, plane, y)[i]),
                                        ValueIn(to, plane, i, isOverlay ? kOverlay : kVideo), 2)
                                << "plane " << plane << ", byte " << i << " of line " << y;
                        }
                }
            }
}

/// The frame is composed in 4:2:0, where two lines share chroma. The target rectangle may end between them.
TEST(VideoProcessing, WritesChromaUpToTheLastLineOfYuy2TargetRectangles) {
    constexpr uint32_t kWidth = 64, kHeight = 48, kBegin = 8;
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip143})
        for (const uint32_t end : {22u, 23u}) {
            VideoBed bed(chip);
            // The overlay lies outside of the target rectangle, but a video with one takes other programs.
            const OwnedSurface video = bed.Paint(32, 24, NV12, kVideo),
                               overlay = bed.Paint(8, 8, AYUV8888, kOverlay),
                               target = bed.Make(kWidth, kHeight, YUY2);
            const SurfaceRect all = WholeRect(*target);
            BlitParams params{.target = {kBegin, kBegin, kWidth, static_cast<float>(end)}};
            std::vector<BlitSample> samples{
                {.surface = video.get(), .source = WholeRect(*video), .destination = all},
                {.surface = overlay.get(),
                 .source = WholeRect(*overlay),
                 .destination = WholeRect(*overlay)}};
            samples[0].format.fields = HostSampleFormat::Progressive;
            samples[1].format.fields = HostSampleFormat::Overlay;
            AddSamples(params, samples);
            ASSERT_EQ(VideoProcess(bed.device).Blit(*target, params), Status::Ok);
            bed.device.MainWriter()->SubmitCommitted();
            // Everything in the rectangle must have the video's colour.
            for (uint32_t y = kBegin; y < end; ++y)
                for (uint32_t i = 2 * kBegin; i < 2 * kWidth; ++i)
                    ASSERT_NEAR(std::to_integer<int>(bed.Row(*target, 0, y)[i]), ValueIn(YUY2, 0, i, kVideo),
                                2)
                        << chip.family << ", byte " << i << " of line " << y;
        }
}

/// The last pixel of an odd width has a chroma sample of its own.
TEST(VideoProcessing, WritesTheLastChromaSampleOfOddWidthYuy2Targets) {
    constexpr uint32_t kWidth = 45, kHeight = 32;
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip143})
        for (const uint32_t left : {0u, 7u}) {
            VideoBed bed(chip);
            const OwnedSurface video = bed.Paint(32, 24, NV12, kVideo),
                               target = bed.Make(kWidth, kHeight, YUY2);
            const SurfaceRect to{static_cast<float>(left), 0, kWidth, kHeight};
            BlitParams params{.target = to};
            std::vector<BlitSample> samples{
                {.surface = video.get(), .source = WholeRect(*video), .destination = to}};
            samples[0].format.fields = HostSampleFormat::Progressive;
            AddSamples(params, samples);
            ASSERT_EQ(VideoProcess(bed.device).Blit(*target, params), Status::Ok);
            bed.device.MainWriter()->SubmitCommitted();
            // YUY2 has four bytes for two pixels, so the last pixel's V is beyond its own two bytes. The
            // first pixel isn't compared, as it may share chroma with one outside.
            for (uint32_t i = 2 * left + 2; i < 2 * kWidth + 2; ++i) {
                if (i == 2 * kWidth) continue;  // luma of no pixel
                ASSERT_NEAR(bed.At(*target, 0, i, 9), ValueIn(YUY2, 0, i, kVideo), 2)
                    << chip.family << ", byte " << i << " of a video from column " << left;
            }
        }
}

/// At odd positions in the target, other pixels share a chroma sample than in the video, so chroma is
/// resampled.
TEST(VideoProcessing, DoesNotShiftChromaOfAdjustedVideosAtOddPositions) {
    constexpr uint32_t kWidth = 96, kHeight = 64;
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip143})
        for (const auto& [left, top, width] : {std::array{4u, 2u, kWidth}, {5u, 3u, kWidth}, {4u, 2u, 91u}}) {
            VideoBed bed(chip);
            const OwnedSurface video = bed.MakeNv12(kWidth, kHeight),
                               target = bed.Make(kWidth + 8, kHeight + 8, NV12);
            const auto x = static_cast<float>(left), y = static_cast<float>(top);
            BlitParams params{.target = WholeRect(*target), .background = kBlackYuv};
            params.colors = {.brightness = 1};  // changes luma only, but takes other programs
            AddSamples(params, {{.surface = video.get(),
                                 .source = {0, 0, static_cast<float>(width), kHeight},
                                 .destination = {x, y, x + static_cast<float>(width), y + kHeight},
                                 .format = PictureFormat(/*formatWord=*/2)}});  // progressive
            ASSERT_EQ(VideoProcess(bed.device).Blit(*target, params), Status::Ok);
            bed.device.MainWriter()->SubmitCommitted();
            // Each chroma sample must have the wave's value at its position in the video.
            for (uint32_t row = top / 2 + 1; row < (top + kHeight) / 2; ++row)
                for (uint32_t i = left / 2 * 2 + 2; i < (left + width) / 2 * 2; ++i)
                    ASSERT_NEAR(std::to_integer<int>(bed.Row(*target, 1, row)[i]),
                                PictureBed::WaveAt(1 + static_cast<int>(i % 2),
                                                   static_cast<float>(i / 2 * 2) + 0.5f - x,
                                                   static_cast<float>(2 * row) + 0.5f - y),
                                3)
                        << chip.family << ' ' << left << ' ' << width << ": byte " << i << " of line " << row;
        }
}

/// Interlaced videos are read from copies with longer rows. Chroma at the edges must not change by that. The
/// colour space depends on the size, and must be that of the original size.
TEST(VideoProcessing, DeinterlacesOddWidthsWithoutChangingColors) {
    constexpr std::array<int, 4> kShown{44, 78, 236, 255};  // kVideo in BT.601: blue, green, red
    struct Case {
        uint32_t width, height;
        SurfaceFormat from, to;
    };
    constexpr Case kCases[] = {{53, 32, NV12, XRGB8888}, {54, 32, NV12, XRGB8888},   {55, 32, NV12, XRGB8888},
                               {53, 32, YUY2, NV12},     {778, 568, NV12, XRGB8888}, {55, 32, YUY2, NV12}};
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip120, sim::kChip130, sim::kChip141})
        for (const auto& [width, height, from, to] : kCases) {
            VideoBed bed(chip);
            const OwnedSurface video = bed.Paint(width, height, from, kVideo),
                               target = bed.Make(width, height, to);
            const SurfaceRect all = WholeRect(*target);
            BlitParams params{.target = all};
            params.wantedDeinterlacer = DeintMode::Bob;
            BlitSample sample{.surface = video.get(), .source = all, .destination = all};
            sample.format.fields = HostSampleFormat::EvenFieldFirst;
            AddSamples(params, {sample});
            ASSERT_TRUE(params.ShowsField());
            ASSERT_EQ(VideoProcess(bed.device).Blit(*target, params), Status::Ok);
            bed.device.MainWriter()->SubmitCommitted();
            for (size_t plane = 0; FindPlane(*target, plane); ++plane)
                for (uint32_t y = 0; y < FindPlane(*target, plane)->height; ++y) {
                    const auto row = bed.Row(*target, plane, y);
                    for (size_t i = 0; i < row.size(); ++i) {
                        if (to == XRGB8888 && i % 4 == 3) continue;  // unused
                        ASSERT_NEAR(std::to_integer<int>(row[i]),
                                    to == XRGB8888 ? kShown[i % 4] : ValueIn(to, plane, i, kVideo), 3)
                            << chip.family << ' ' << GetSurfaceFormatName(from) << ' ' << width << " x "
                            << height << ", plane " << plane << ", byte " << i << " of line " << y;
                    }
                }
        }
}

/// The deinterlacer reads the pictures before and after the current one. Applications may pass more of them,
/// which must not take GPU memory.
TEST(VideoProcessing, CopiesOnlyThePicturesThatTheDeinterlacerReads) {
    constexpr size_t kShown = 3;
    // The number of memory blocks that a frame needs if the application passes the pictures from `first` to
    // `last`.
    const auto blocksFor = [](size_t first, size_t last) {
        VideoBed bed(sim::kChip130);
        std::vector<OwnedSurface> video;
        for (size_t i = 0; i <= kShown + 2; ++i) video.push_back(bed.Paint(54, 32, NV12, kVideo));
        const OwnedSurface target = bed.Make(54, 32, XRGB8888);
        const SurfaceRect all = WholeRect(*target);
        BlitParams params{.target = all, .time = kShown * 400};  // each picture has a duration of 400
        params.wantedDeinterlacer = DeintMode::MA2;
        std::vector<BlitSample> samples;
        for (size_t i = first; i <= last; ++i) {
            const auto start = static_cast<int64_t>(i) * 400;
            samples.push_back({.start = start,
                               .end = start + 400,
                               .surface = video[i].get(),
                               .source = all,
                               .destination = all});
            samples.back().format.fields = HostSampleFormat::EvenFieldFirst;
        }
        AddSamples(params, samples);
        EXPECT_EQ(params.Current().surface, video[kShown].get());
        VideoProcess process(bed.device);
        EXPECT_EQ(process.Blit(*target, params), Status::Ok);
        return bed.bed.gpu.GetMemory().All().size();
    };
    // All six pictures must take no more memory than the shown one and its neighbours.
    EXPECT_EQ(blocksFor(0, kShown + 2), blocksFor(kShown - 1, kShown + 1));
}

}  // namespace
}  // namespace mmd::odd_films_test
