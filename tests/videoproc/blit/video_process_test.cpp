#include "videoproc/blit/video_process.h"

#include <algorithm>
#include <array>
#include <vector>

#include "gpu/picture_flags.h"
#include "platform/clock.h"
#include "support/raw_programs.h"
#include "support/tweak_tool.h"
#include "videoproc/features/blit_record.h"
#include "videoproc/scaling/debug_text.h"
#include "videoproc/scaling/picture_bed.h"

namespace mmd::video_process_test {
namespace {

// `tool.Set(entry, name, value)` writes an entry of the tweak tool's list of tuning values. The library only
// reads them if the setting `TPActive` is on.

using enum SurfaceFormat;

constexpr uint32_t kBlackYuv = 0xFF108080;  ///< alpha, Y, U, V

using Color = std::array<int, 3>;

constexpr std::array kPicture{120, 90, 200}, kOverlay{60, 150, 100};  // Y, U, V
constexpr ColorControls kAdjusted{.brightness = 10, .contrast = 1.2f, .hue = 30, .saturation = 0.8f};

int ByteOf(float value) { return static_cast<int>(std::lround(std::clamp(value, 0.0f, 255.0f))); }

/// Returns a colour as it should be with these colour controls.
Color Adjust(const Color& yuv, const ColorControls& by) {
    const float angle = by.hue * std::numbers::pi_v<float> / 180, strength = by.contrast * by.saturation;
    const float u = static_cast<float>(yuv[1]) - 128, v = static_cast<float>(yuv[2]) - 128;
    return {ByteOf((static_cast<float>(yuv[0]) - 16 + by.brightness) * by.contrast + 16),
            ByteOf((std::cos(angle) * u + std::sin(angle) * v) * strength + 128),
            ByteOf((std::cos(angle) * v - std::sin(angle) * u) * strength + 128)};
}
/// Converts by BT.601, with blue first.
Color ToRgb(const Color& yuv) {
    const float y = 1.164f * (static_cast<float>(yuv[0]) - 16);
    const float u = static_cast<float>(yuv[1]) - 128, v = static_cast<float>(yuv[2]) - 128;
    return {ByteOf(y + 2.017f * u), ByteOf(y - 0.392f * u - 0.813f * v), ByteOf(y + 1.596f * v)};
}

struct BlitBed : PictureBed {
    using PictureBed::PictureBed;

    /// The plane of each component, and its offset in the line, for a pixel in an even column.
    static std::array<std::array<uint32_t, 2>, 3> PartsOf(SurfaceFormat format, uint32_t x) {
        switch (format) {
            case NV12: return {{{0, x}, {1, x}, {1, x + 1}}};
            case P010: return {{{0, 2 * x + 1}, {1, 2 * x + 1}, {1, 2 * x + 3}}};
            case YUY2: return {{{0, 2 * x}, {0, 2 * x + 1}, {0, 2 * x + 3}}};
            case UYVY: return {{{0, 2 * x + 1}, {0, 2 * x}, {0, 2 * x + 2}}};
            default: return {{{0, 4 * x}, {0, 4 * x + 1}, {0, 4 * x + 2}}};
        }
    }
    Color PixelAt(const VideoSurface& surface, uint32_t x, uint32_t y) {
        Color color{};
        for (size_t i = 0; i < 3; ++i) {
            const auto [plane, byte] = PartsOf(surface.GetFormat(), x)[i];
            color[i] = At(surface, plane, byte, plane == 0 ? y : y / 2);
        }
        return color;
    }
    /// Makes a video of one colour: Y, U, V.
    OwnedSurface Paint(SurfaceFormat format, const Color& color) {
        OwnedSurface surface = Make(kWidth, kHeight, format);
        for (uint32_t y = 0; y < kHeight; ++y)
            for (uint32_t x = 0; x < kWidth; x += 2) {
                const auto parts = PartsOf(format, x);
                for (size_t i = 0; i < 3; ++i)
                    if (parts[i][0] == 0 || y % 2 == 0)
                        Row(*surface, parts[i][0], parts[i][0] == 0 ? y : y / 2)[parts[i][1]] =
                            std::byte(color[i]);
                // The next pixel shares chroma with this one, and has its own luma: one byte further in NV12,
                // two bytes further in the other formats.
                const uint32_t nextLuma = parts[0][1] + (format == NV12 ? 1 : 2);
                Row(*surface, 0, y)[nextLuma] = std::byte(color[0]);
            }
        return surface;
    }
    /// A graphics layer that is opaque in its left half.
    OwnedSurface MakeOverlay() {
        OwnedSurface overlay = Make(kWidth, kHeight, AYUV8888);
        for (uint32_t y = 0; y < kHeight; ++y) {
            const auto row = Row(*overlay, 0, y);
            const std::array pixel{kOverlay[2], kOverlay[1], kOverlay[0], 255};
            for (size_t i = 0; i < row.size() / 2; ++i) row[i] = std::byte(pixel[i % 4]);
        }
        return overlay;
    }

    static constexpr uint32_t kWidth = 64, kHeight = 32;
};

struct FormatPair {
    SurfaceFormat from;
    SurfaceFormat to;
};
constexpr FormatPair kFormatPairs[] = {{NV12, XRGB8888}, {NV12, NV12}, {NV12, P010}, {YUY2, XRGB8888},
                                       {YUY2, YUY2},     {YUY2, NV12}, {P010, P010}, {P010, XRGB8888},
                                       {UYVY, XRGB8888}, {UYVY, UYVY}};

/// Zoomed videos show nothing from outside their source rectangle, such as black bars.
TEST(VideoProcessing, ReadsNothingOutsideTheSourceRectangle) {
    constexpr Color kBars{16, 128, 128};
    constexpr uint32_t kTop = 6, kBottom = 26;  // of the picture between the bars
    for (const sim::Chip& chip :
         {sim::kChip110, sim::kChip130, sim::kChip142, sim::kChip143, sim::kChip146}) {
        BlitBed bed(chip);
        const OwnedSurface video = bed.Paint(NV12, kPicture), bars = bed.Paint(NV12, kBars),
                           overlay = bed.MakeOverlay();
        // Put bars above and below the picture.
        for (size_t plane = 0; plane < 2; ++plane)
            for (uint32_t y = 0; y < BlitBed::kHeight >> plane; ++y)
                if (y < kTop >> plane || y >= kBottom >> plane)
                    std::ranges::copy(bed.Row(*bars, plane, y), bed.Row(*video, plane, y).begin());
        for (const SurfaceFormat format : {XRGB8888, NV12})
            for (const bool hasOverlay : {false, true}) {
                SCOPED_TRACE(testing::Message() << chip.family << ' ' << GetSurfaceFormatName(format)
                                                << (hasOverlay ? ", with an overlay" : ""));
                // Enlarge the part between the bars to the whole target, with or without an overlay.
                const OwnedSurface target = bed.Make(2 * BlitBed::kWidth, 2 * BlitBed::kHeight, format);
                BlitParams params{.target = WholeRect(*target)};
                std::vector<BlitSample> samples{{.surface = video.get(),
                                                 .source = {0, kTop, BlitBed::kWidth, kBottom},
                                                 .destination = WholeRect(*target)}};
                samples[0].format.fields = HostSampleFormat::Progressive;
                if (hasOverlay)
                    samples.push_back(
                        {.surface = overlay.get(), .source = {0, 0, 8, 8}, .destination = {8, 8, 16, 16}});
                samples.back().format.fields =
                    hasOverlay ? HostSampleFormat::Overlay : HostSampleFormat::Progressive;
                AddSamples(params, samples);
                VideoProcess process(bed.device);
                ASSERT_EQ(process.Blit(*target, params), Status::Ok);
                // Lines next to the bars must have the picture's colour.
                const Color wanted = IsRgb(format) ? ToRgb(kPicture) : kPicture;
                for (const uint32_t y : {0u, 2u, 60u, 62u, 63u}) {
                    const Color got = bed.PixelAt(*target, 40, y);
                    for (size_t i = 0; i < 3; ++i) EXPECT_NEAR(got[i], wanted[i], 3) << y << " part " << i;
                }
            }
    }
}

/// For colour controls, RGB is converted to NV12, where pixels share chroma samples. The blue source
/// rectangle in the red desktop must stay blue up to its corner.
TEST(VideoProcessing, AdjustedRgbHasNoChromaFromOutsideTheSourceRectangle) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip142}) {
        BlitBed bed(chip);
        const OwnedSurface desktop = bed.Make(BlitBed::kWidth, BlitBed::kHeight, XRGB8888),
                           target = bed.Make(BlitBed::kWidth, BlitBed::kHeight, AYUV8888);
        constexpr uint32_t kRed = 0xFF0000, kBlue = 0x0000FF;
        ASSERT_EQ(FillSurface(*desktop, kRed), Status::Ok);
        ASSERT_EQ(FillSurfaceRect(*desktop, {8, 8, 40, 24}, kBlue), Status::Ok);
        BlitParams params{.target = {0, 0, 32, 16}, .colors = kAdjusted};
        AddSamples(params,
                   {{.surface = desktop.get(), .source = {8, 8, 40, 24}, .destination = params.target}});
        ASSERT_EQ(VideoProcess(bed.device).Blit(*target, params), Status::Ok);
        // The corner must be like the middle.
        EXPECT_EQ(bed.PixelAt(*target, 0, 0), bed.PixelAt(*target, 16, 8)) << chip.family;
    }
}

/// Large videos are BT.709 by default, small ones BT.601. The target's size must decide, not that of a small
/// photo, also if the photo is partly outside, or is converted to YUV first for colour controls.
TEST(VideoProcessing, ConvertsRgbWithTheColorSpaceOfTheTargetsSize) {
    constexpr uint32_t kGreenRgb = 0x20C040;
    constexpr Color kGreen{144, 88, 63};  // the same colour in BT.709: Y, U, V
    constexpr float kWidth = 64, kHeight = 32;
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip146}) {
        BlitBed bed(chip);
        const OwnedSurface photo = bed.Make(64, 32, XRGB8888);
        ASSERT_EQ(FillSurface(*photo, kGreenRgb), Status::Ok);
        for (const SurfaceFormat format : {NV12, YUY2, UYVY})
            for (const float left : {0.0f, -8.0f})
                for (const bool isAdjusted : {false, true}) {
                    if (format == UYVY && chip.family >= 143) continue;  // left to the host
                    SCOPED_TRACE(testing::Message() << chip.family << ", " << GetSurfaceFormatName(format)
                                                    << ", at " << left << (isAdjusted ? ", adjusted" : ""));
                    const OwnedSurface target = bed.Make(1280, 720, format);
                    BlitParams params{.target = {0, 0, kWidth, kHeight}};
                    if (isAdjusted) params.colors = {.brightness = 0.1f};  // too little to be seen
                    AddSamples(params, {{.surface = photo.get(),
                                         .source = {0, 0, kWidth, kHeight},
                                         .destination = {left, 0, left + kWidth, kHeight}}});
                    ASSERT_EQ(VideoProcess(bed.device).Blit(*target, params), Status::Ok);
                    const Color shown = bed.PixelAt(*target, 16, 8);
                    for (size_t i = 0; i < 3; ++i) EXPECT_NEAR(shown[i], kGreen[i], 1) << i;
                }
    }
}

/// The user's brightness must have the same effect on targets with red first and with blue first.
TEST(VideoProcessing, AppliesTheUsersBrightnessToHdrVideo) {
    constexpr uint32_t kCustomPreset = 1 << 7, kVideoSettings = 2;  // an option of the panel, and an event
    BlitBed bed(sim::kChip142);
    const OwnedSurface video = bed.Paint(P010, kPicture);
    const auto show = [&](SurfaceFormat format) {
        const OwnedSurface target = bed.Make(BlitBed::kWidth, BlitBed::kHeight, format);
        BlitParams params{.target = WholeRect(*target), .background = kBlackYuv};
        params.hdr.source = {PictureColors::Matrix::Bt2020, /*isStudio=*/true,
                             programs::TransferFunction::Pq};
        params.hdr.target = {PictureColors::Matrix::Bt709};
        BlitSample sample{
            .surface = video.get(), .source = params.target, .destination = {0, 8, BlitBed::kWidth, 24}};
        sample.format.fields = HostSampleFormat::Progressive;
        AddSamples(params, {sample});
        EXPECT_EQ(VideoProcess(bed.device).Blit(*target, params), Status::Ok);
        // Green in the video, and in the black bar above it.
        return std::array{bed.PixelAt(*target, 10, 12)[1], bed.PixelAt(*target, 10, 2)[1]};
    };
    const auto [usual, bars] = show(ABGR8888);
    EXPECT_EQ(bars, 0);  // black
    // The user chooses a custom preset with more brightness, and the control panel posts an event.
    bed.bed.driver.Choose("Brightness", {.value = 500});
    bed.bed.driver.Choose("Preset", {.option = kCustomPreset});
    const std::array<std::byte, 128> nothing{};
    bed.bed.Entries().PostEvent(&bed.device, kVideoSettings, nothing.data());
    EXPECT_GT(show(ABGR8888)[0], usual + 10);
    EXPECT_EQ(show(ABGR8888), show(ARGB8888));
}

/// Fine chroma patterns must look the same whether the target has blue or red first.
TEST(VideoProcessing, DownscalesHdrVideoEquallyForRgbAndBgrTargets) {
    constexpr uint32_t kWidth = 480, kHeight = 288, kTimes = 6;
    BlitBed bed(sim::kChip130);
    const OwnedSurface video = bed.Make(kWidth, kHeight, P010);
    ASSERT_EQ(FillSurface(*video, 0x788080), Status::Ok);  // grey: Y, U, V
    // U and V change together every seven samples.
    for (uint32_t y = 0; y < kHeight / 2; ++y)
        for (uint32_t x = 0; x < kWidth; ++x)
            bed.Row(*video, 1, y)[2 * x + 1] = std::byte(x % 28 < 14 ? 90 : 160);
    const auto show = [&](SurfaceFormat format) {
        OwnedSurface target = bed.Make(kWidth / kTimes, kHeight / kTimes, format);
        BlitParams params{.target = WholeRect(*target)};
        params.hdr.source = {PictureColors::Matrix::Bt2020, /*isStudio=*/true,
                             programs::TransferFunction::Pq};
        params.hdr.target = {PictureColors::Matrix::Bt709};
        BlitSample sample{
            .surface = video.get(), .source = WholeRect(*video), .destination = WholeRect(*target)};
        sample.format.fields = HostSampleFormat::Progressive;
        AddSamples(params, {sample});
        EXPECT_EQ(VideoProcess(bed.device).Blit(*target, params), Status::Ok);
        return target;
    };
    const OwnedSurface usual = show(ARGB8888), other = show(ABGR8888);
    for (uint32_t x = 0; x < kWidth / kTimes; ++x) {
        const auto [blue, green, red] = bed.PixelAt(*usual, x, 20);
        EXPECT_EQ(bed.PixelAt(*other, x, 20), (Color{red, green, blue})) << x;
    }
}

/// Draws a picture of one colour between bars, in its own size and enlarged, with and without colour controls
/// and overlays. Each of these cases takes other programs.
TEST(VideoProcessing, ShowsEqualColorsForAllFormatsSizesAndOverlays) {
    const SurfaceRect all{0, 0, BlitBed::kWidth, BlitBed::kHeight};
    for (const sim::Chip& chip : sim::kChipOfEachFamily) {
        BlitBed bed(chip);
        const OwnedSurface overlay = bed.MakeOverlay();
        for (const auto& [from, to] : kFormatPairs) {
            if (from == P010 && to == XRGB8888 && chip.family < 141) continue;
            const OwnedSurface picture = bed.Paint(from, kPicture);
            const OwnedSurface target = bed.Make(128, 96, to);
            VideoProcess process(bed.device);
            for (const SurfaceRect& place : {SurfaceRect{32, 32, 96, 64}, SurfaceRect{16, 16, 112, 80}})
                for (const bool isAdjusted : {false, true})
                    for (const size_t overlays : {0u, 1u, 2u}) {
                        SCOPED_TRACE(testing::Message()
                                     << chip.family << ' ' << GetSurfaceFormatName(from) << " to "
                                     << GetSurfaceFormatName(to) << " at " << place.left
                                     << (isAdjusted ? ", adjusted, " : ", ") << overlays << " overlays");
                        BlitParams params{.target = {0, 0, 128, 96}, .background = kBlackYuv};
                        if (isAdjusted) params.colors = kAdjusted;
                        std::vector<BlitSample> samples{
                            {.surface = picture.get(), .source = all, .destination = place}};
                        samples.back().format.fields = HostSampleFormat::Progressive;
                        for (size_t i = 0; i < overlays; ++i) {
                            samples.push_back(
                                {.surface = overlay.get(), .source = all, .destination = {48, 60, 112, 92}});
                            samples.back().format.fields = HostSampleFormat::Overlay;
                        }
                        AddSamples(params, samples);
                        // New GPUs can't read this layout.
                        if (from == UYVY && chip.family >= 143 && (to != UYVY || overlays != 0)) continue;
                        const Status status = process.Blit(*target, params);
                        EXPECT_EQ(status, Status::Ok);
                        if (status != Status::Ok) continue;
                        const auto expectColor = [&](uint32_t x, uint32_t y, Color wanted) {
                            if (IsRgb(to)) wanted = ToRgb(wanted);
                            const Color got = bed.PixelAt(*target, x, y);
                            for (size_t i = 0; i < 3; ++i)
                                EXPECT_NEAR(got[i], wanted[i], 3) << x << ' ' << y << " part " << i;
                        };
                        const Color video = isAdjusted ? Adjust(kPicture, kAdjusted) : kPicture;
                        // Two pixels that the picture covers in both sizes. The second one also lies below
                        // the overlay's right half, which is transparent.
                        expectColor(40, 40, video);
                        expectColor(90, 60, video);
                        // The bars are black, also if the picture is adjusted.
                        expectColor(4, 4, {16, 128, 128});
                        if (overlays != 0) expectColor(56, 70, kOverlay);  // its opaque left half
                    }
        }
    }
}

constexpr Color kBackground{0x50, 0x90, 0x40};  // Y, U, V

struct VideoBed : BlitBed {
    using BlitBed::BlitBed;

    /// Describes a blit of this picture, or of none, to a target of 128 x 96 pixels with the background
    /// above.
    BlitParams Show(VideoSurface* picture, const SurfaceRect& from, const SurfaceRect& to) {
        BlitParams params{.target = {0, 0, 128, 96}, .background = 0xFF509040};
        std::vector<BlitSample> samples;
        if (picture)
            samples.push_back(
                {.start = 40, .end = 80, .surface = picture, .source = from, .destination = to});
        for (BlitSample& sample : samples) sample.format.fields = HostSampleFormat::Progressive;
        AddSamples(params, samples);
        return params;
    }
};

/// HDR conversion runs as one kernel or as several. This GPU has only the combined one, and must use it
/// whatever the setting says.
TEST(VideoProcessing, ConvertsHdrWithOneKernelIfSeparateOnesAreMissing) {
    const auto show = [](const char* wantsOneKernel) {
        VideoBed bed(sim::HostDescription{.chip = sim::kChip143,
                                          .settings = {{"HDREnableCombinedFilter", wantsOneKernel}}});
        const OwnedSurface picture = bed.Paint(P010, kPicture), target = bed.Make(128, 96, XRGB8888);
        BlitParams params = bed.Show(picture.get(), {0, 0, 64, 32}, {0, 0, 128, 96});
        params.hdr.source = {PictureColors::Matrix::Bt601, /*isStudio=*/false,
                             programs::TransferFunction::Pq};
        params.hdr.target = {PictureColors::Matrix::Bt709};
        EXPECT_EQ(VideoProcess(bed.device).Blit(*target, params), Status::Ok);
        return bed.PixelAt(*target, 64, 48);
    };
    EXPECT_EQ(show("0"), show("1"));
    EXPECT_NE(show("0"), ToRgb(kPicture)) << "not converted from HDR";
}

TEST(VideoProcessing, DownscalesHighBitDepthRgbToThumbnails) {
    for (const SurfaceFormat format : {RGB2101010, R16G16B16A16F}) {
        VideoBed bed(sim::kChip143);
        const OwnedSurface picture = bed.Make(3840, 64, format), target = bed.Make(64, 16, NV12);
        // White in either format: all bits set, or half floats of 1 (0x3C00).
        for (uint32_t y = 0; y < 64; ++y) {
            const auto row = bed.Row(*picture, 0, y);
            for (size_t i = 0; i < row.size(); ++i)
                row[i] = std::byte(format == RGB2101010 ? 0xFF : i % 2 == 0 ? 0 : 0x3C);
        }
        BlitParams params = bed.Show(picture.get(), {0, 0, 3840, 64}, {0, 0, 64, 16});
        params.target = {0, 0, 64, 16};
        ASSERT_EQ(VideoProcess(bed.device).Blit(*target, params), Status::Ok);
        constexpr int kWhite = 235;  // in studio range
        EXPECT_NEAR(bed.PixelAt(*target, 30, 8)[0], kWhite, 2) << uint32_t(format);
    }
}

/// The frame has no picture, or one whose destination is empty or reversed, and an overlay.
TEST(VideoProcessing, FillsUncoveredPixelsWithTheBackgroundColor) {
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip143})
        for (const SurfaceFormat format : {XRGB8888, NV12}) {
            VideoBed bed(chip);
            const OwnedSurface picture = bed.Paint(NV12, kPicture), target = bed.Make(128, 96, format);
            const OwnedSurface overlay = bed.MakeOverlay();
            VideoProcess process(bed.device);
            const SurfaceRect all{0, 0, 64, 32};
            for (BlitParams params :
                 {bed.Show(nullptr, {}, {}), bed.Show(picture.get(), all, {10, 10, 10, 20}),
                  bed.Show(picture.get(), all, {20, 20, 10, 10})}) {
                ASSERT_EQ(FillSurface(*target, 0), Status::Ok);
                params.overlays.push_back(
                    {.surface = overlay.get(), .source = all, .destination = {48, 60, 112, 92}});
                ASSERT_EQ(process.Blit(*target, params), Status::Ok);
                const auto wanted = [&](const Color& yuv) { return format == NV12 ? yuv : ToRgb(yuv); };
                for (size_t i = 0; i < 3; ++i) {
                    // A pixel of the background, and one of the overlay.
                    EXPECT_NEAR(bed.PixelAt(*target, 10, 90)[i], wanted(kBackground)[i], 2);
                    EXPECT_NEAR(bed.PixelAt(*target, 56, 70)[i], wanted(kOverlay)[i], 3);
                }
            }
        }
}

/// The video is outside the target. If the overlay was blended in 4:2:0, it would share chroma with the pixel
/// next to it.
TEST(VideoProcessing, OverlaysWithoutVideoBelowCanEndAtOddPixels) {
    constexpr uint32_t kEnd = 37;
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip143}) {
        VideoBed bed(chip);
        const OwnedSurface picture = bed.Paint(NV12, kPicture), target = bed.Make(128, 96, XRGB8888),
                           overlay = bed.MakeOverlay();
        const SurfaceRect part{0, 0, 16, 8};
        // The target has 128 columns, so the video's destination lies to the right of it.
        BlitParams params = bed.Show(picture.get(), {0, 0, 64, 32}, {200, 10, 264, 42});
        params.overlays.push_back(
            {.surface = overlay.get(), .source = part, .destination = {kEnd - 16, 9, kEnd, 17}});
        ASSERT_EQ(VideoProcess(bed.device).Blit(*target, params), Status::Ok);
        for (size_t i = 0; i < 3; ++i) {
            EXPECT_NEAR(bed.PixelAt(*target, kEnd - 1, 16)[i], ToRgb(kOverlay)[i], 3) << chip.family;
            EXPECT_NEAR(bed.PixelAt(*target, kEnd, 16)[i], ToRgb(kBackground)[i], 3) << chip.family;
        }
    }
}

TEST(VideoProcessing, ScalesOverlaysOntoEachTargetFormat) {
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip130, sim::kChip143})
        for (const SurfaceFormat format : {XRGB8888, NV12, YUY2})
            for (const size_t overlays : {1u, 2u}) {
                SCOPED_TRACE(testing::Message()
                             << chip.family << " to " << GetSurfaceFormatName(format) << ' ' << overlays);
                VideoBed bed(chip);
                const OwnedSurface picture = bed.Paint(format == YUY2 ? YUY2 : NV12, kPicture),
                                   target = bed.Make(128, 96, format), overlay = bed.MakeOverlay();
                const SurfaceRect all{0, 0, 64, 32};
                BlitParams params = bed.Show(picture.get(), all, {0, 0, 128, 96});
                params.overlays.assign(
                    overlays, {.surface = overlay.get(), .source = all, .destination = {0, 32, 128, 96}});
                ASSERT_EQ(VideoProcess(bed.device).Blit(*target, params), Status::Ok);
                const auto expectColor = [&](uint32_t x, uint32_t y, const Color& wanted) {
                    for (size_t i = 0; i < 3; ++i)
                        EXPECT_NEAR(bed.PixelAt(*target, x, y)[i],
                                    (IsRgb(format) ? ToRgb(wanted) : wanted)[i], 3)
                            << x << ' ' << y;
                };
                // The overlay is opaque in its left half only, and begins at line 32.
                expectColor(56, 90, kOverlay);
                expectColor(80, 90, kPicture);
                expectColor(56, 20, kPicture);
            }
}

/// During three frames, the simulated GPU keeps commands in its queue, and runs them only when the library
/// waits for them. So if it has waited, some are missing from the queue in the end.
TEST(VideoProcessing, DoesNotWaitForTheGpuAfterTheFirstFrame) {
    for (const sim::Chip& chip : sim::kChipOfEachFamily) {
        BlitBed bed(chip);
        const OwnedSurface overlay = bed.MakeOverlay(), picture = bed.Paint(NV12, kPicture);
        for (const SurfaceFormat format : {XRGB8888, NV12})
            for (const size_t overlays : {0u, 1u, 2u}) {
                SCOPED_TRACE(testing::Message()
                             << chip.family << " to " << GetSurfaceFormatName(format) << ' ' << overlays);
                const SurfaceRect all = WholeRect(*picture);
                const OwnedSurface target = bed.Make(128, 96, format);
                BlitParams params{.target = WholeRect(*target), .background = kBlackYuv};
                // The second layer begins at odd positions, so it shares chroma samples with pixels next to
                // it.
                std::vector<BlitSample> samples(
                    1 + overlays,
                    {.surface = overlay.get(), .source = all, .destination = {48, 60, 112, 92}});
                if (overlays == 2) samples[2].destination = {47, 59, 111, 91};
                for (BlitSample& sample : samples) sample.format.fields = HostSampleFormat::Overlay;
                samples[0] = {.surface = picture.get(), .source = all, .destination = WholeRect(*target)};
                samples[0].format.fields = HostSampleFormat::Progressive;
                AddSamples(params, samples);
                VideoProcess process(bed.device);
                EXPECT_EQ(process.Blit(*target, params), Status::Ok);

                sim::Gpu& gpu = bed.bed.gpu;
                gpu.Hold();
                bed.bed.journal.submissions.clear();
                for (int i = 0; i < 3; ++i) EXPECT_EQ(process.Blit(*target, params), Status::Ok);
                // Count the submissions that are still in the GPU's queue. These must be all of the three
                // frames.
                size_t waiting = 0;
                while (gpu.RunNext()) ++waiting;
                gpu.Release();
                EXPECT_EQ(waiting, bed.bed.journal.submissions.size());
            }
    }
}

/// The colour space comes from the video's format, from that of the window, or from the video's size, in this
/// order. The pixels of the debug text are compared with the expected line.
TEST(VideoProcessing, DebugTextNamesTheVideosColorSpace) {
    constexpr uint32_t kWidth = 500, kHeight = 180;
    BlitBed bed({.settings = {{"EnableVisualizer", "1"}}});  // turns on the debug text
    const OwnedSurface video = bed.Make(kWidth, kHeight, NV12), target = bed.Make(kWidth, kHeight, XRGB8888),
                       wanted = bed.Make(kWidth, kHeight, XRGB8888);
    ASSERT_EQ(FillSurface(*video, 0x108080), Status::Ok);
    VideoProcess process(bed.device);
    struct {
        TransferMatrix video, window;  // as the formats of both say; {} if they don't
        const char* name;              // in the debug text
    } const cases[] = {{{}, {}, "BT601"},
                       {TransferMatrix::Bt709, TransferMatrix::Bt601, "BT709"},
                       {{}, TransferMatrix::Bt2020, "BT2020"}};
    for (const auto& [ofVideo, ofWindow, name] : cases) {
        BlitParams params{.target = WholeRect(*target)};
        params.format.matrix = ofWindow;
        BlitSample sample{
            .surface = video.get(), .source = WholeRect(*video), .destination = WholeRect(*target)};
        sample.format.fields = HostSampleFormat::Progressive;
        sample.format.matrix = ofVideo;
        AddSamples(params, {sample});
        ASSERT_EQ(process.Blit(*target, params), Status::Ok);
        // Draw the expected line at the same position of another surface, and compare.
        const std::string line =
            "Source     : (0, 0, 500, 180), NV12, " + std::string(name) + ", Gamma_22, Full";
        ASSERT_EQ(DrawDebugText(*wanted, line, {.x = 10, .y = 145}), Status::Ok);
        for (uint32_t y = 145; y < 156; ++y) {
            const auto textOf = [&](const OwnedSurface& surface) {
                return bed.Row(*surface, 0, y).subspan(4 * 10, 4 * 8 * line.size());
            };
            EXPECT_TRUE(std::ranges::equal(textOf(target), textOf(wanted))) << name << ' ' << y;
        }
    }
}

TEST(VideoProcessing, RecordsHowOftenATargetWasDrawn) {
    VideoBed bed(sim::kChip130);
    const OwnedSurface picture = bed.Paint(NV12, kPicture), target = bed.Make(128, 96, NV12);
    VideoProcess process(bed.device);
    EXPECT_FALSE(ComesFromBlit(*target));
    for (uint32_t blit = 1; blit < 13; ++blit) {
        ASSERT_EQ(process.Blit(*target, bed.Show(picture.get(), {0, 0, 64, 32}, {0, 0, 128, 96})),
                  Status::Ok);
        constexpr uint32_t kHighestCount = 10;  // the record doesn't count further
        EXPECT_EQ(ReadBlitRecord(*target).blits, std::min(blit, kHighestCount));
    }
}

/// The tool chooses filters by their numbers of horizontal and vertical taps, such as 84 for eight by four.
/// 8822 is the adaptive filter, with eight taps for luma and two for chroma. The second number of each pair
/// is that of the shader.
TEST(VideoProcessing, ScalesWithTheFilterSetByTheTweakTool) {
    TweakTool tool;
    VideoBed bed({.chip = sim::kChip130, .settings = {{"TPActive", "1"}}});  // lets the tool set values
    VideoProcess process(bed.device);
    const OwnedSurface picture = bed.Paint(NV12, kPicture), target = bed.Make(128, 96, XRGB8888);
    std::vector<uint32_t> programs;
    const ProgramWatch watch(bed.bed, [&](const RawProgram& got) { programs.push_back(got.Number()); });
    constexpr std::pair<float, uint32_t> kPrograms[]{
        {22, 1177}, {44, 1176}, {84, 1175}, {88, 1174}, {8822, 1173}};
    for (const auto& [filter, program] : kPrograms)
        // Enlarged, downscaled and unscaled.
        for (const SurfaceRect& place : {SurfaceRect{0, 0, 128, 96}, {0, 0, 48, 24}, {0, 0, 64, 32}}) {
            tool.Set(0, "ScalerFilter", filter);
            programs.clear();
            EXPECT_EQ(process.Blit(*target, bed.Show(picture.get(), {0, 0, 64, 32}, place)), Status::Ok);
            bed.device.MainWriter()->SubmitCommitted();
            EXPECT_TRUE(std::ranges::count(programs, program)) << filter << ", " << place.right;
        }
}

/// The second target is too large to be sharpened, so the picture is sharpened before scaling. A result that
/// is shown again must not be sharpened a second time.
TEST(VideoProcessing, SharpensEnlargedPicturesOnlyOnce) {
    TweakTool tool;
    VideoBed bed({.chip = sim::kChip130, .settings = {{"TPActive", "1"}}});  // lets the tool set values
    VideoProcess process(bed.device);
    const OwnedSurface video = bed.MakeNv12(64, 32);
    const auto show = [&](VideoSurface& picture, uint32_t width) {
        OwnedSurface target = bed.Make(width, 64, NV12);
        const SurfaceRect all = WholeRect(*target);
        BlitParams params = bed.Show(&picture, WholeRect(picture), all);
        params.target = all;
        EXPECT_EQ(process.Blit(*target, params), Status::Ok);
        bed.device.MainWriter()->SubmitCommitted();
        return target;
    };
    const auto isSame = [&](const VideoSurface& a, const VideoSurface& b) {
        return std::ranges::equal(bed.Row(a, 0, 20), bed.Row(b, 0, 20));
    };
    for (const uint32_t width : {128u, 5600u}) {
        // Without sharpening, then with it, and then the sharpened result once more.
        tool.Set(0, "", 0);  // an empty list
        const OwnedSurface plain = show(*video, width);
        // Turn on sharpening. An empty name ends the list, so its first entry is written last.
        tool.Set(1, "BandStrength1", 4);
        tool.Set(2, "BandFactor1", 0.25f);
        tool.Set(3, "BandThreshold1", 12);
        tool.Set(0, "SharpensEnlarged", 1);
        const OwnedSurface sharp = show(*video, width), again = show(*sharp, width);
        EXPECT_FALSE(isSame(*sharp, *plain)) << "not sharpened at width " << width;
        EXPECT_TRUE(isSame(*again, *sharp)) << "sharpened twice at width " << width;
    }
}

/// Some pictures are read from copies. The application may set the chroma siting only when it shows a
/// picture, after the copy was made for deinterlacing the picture before.
TEST(VideoProcessing, AppliesAChangedChromaSitingToCopiedPictures) {
    VideoBed bed(sim::kChip130);
    const OwnedSurface video = bed.Make(54, 32, NV12), target = bed.Make(108, 64, XRGB8888);
    // Chroma has edges, so another siting shows.
    for (uint32_t y = 0; y < 32; ++y) std::ranges::fill(bed.Row(*video, 0, y), std::byte{120});
    for (uint32_t y = 0; y < 16; ++y)
        for (size_t x = 0; x < 54; ++x) bed.Row(*video, 1, y)[x] = std::byte(x % 8 < 4 ? 90 : 160);
    // Copies of decoded pictures are kept until the decoder reports that it writes to the surface again.
    PictureRecordOf(*video)[kDecodedByte] = std::byte{1};
    const auto show = [&](VideoProcess& process) {
        BlitParams params = bed.Show(video.get(), WholeRect(*video), WholeRect(*target));
        params.target = WholeRect(*target);
        params.wantedDeinterlacer = params.deinterlacer = DeintMode::Bob;
        params.pictures[0].format.fields = HostSampleFormat::EvenFieldFirst;
        EXPECT_EQ(process.Blit(*target, params), Status::Ok);
        bed.device.MainWriter()->SubmitCommitted();
        const auto row = bed.Row(*target, 0, 31);
        return std::vector(row.begin(), row.end());
    };
    VideoProcess process(bed.device), other(bed.device);
    const auto before = show(process);
    video->SetChromaSiting(ChromaSiting::Left);
    const auto shown = show(process);
    // The change must be visible, and look as in a process that has no older copies.
    EXPECT_NE(shown, before);
    EXPECT_EQ(shown, show(other));
}

/// An application may write a YUY2 picture again without a new time, so these are copied for each frame. Only
/// pictures of decoders aren't, as decoders report when they write.
TEST(VideoProcessing, ReusesCopiesOfRepeatedNv12PicturesButNotOfYuy2) {
    TweakTool tool;
    tool.Set(0, "DetiledFormat", 1);  // all pictures are read from copies
    VideoBed bed({.chip = sim::kChip130, .settings = {{"TPActive", "1"}}});  // lets the tool set values
    for (const SurfaceFormat format : {YUY2, NV12}) {
        SCOPED_TRACE(static_cast<int>(format));
        const OwnedSurface picture = bed.Paint(format, kPicture), other = bed.Paint(format, kOverlay);
        SampleCopies copies(bed.device);
        const auto copyOf = [&](VideoSurface& source, int64_t start) {
            BlitParams params = bed.Show(&source, {0, 0, 64, 32}, {0, 0, 128, 96});
            params.pictures[0].start = start;
            EXPECT_EQ(copies.Replace(params, /*wantsNv12=*/true), Status::Ok);
            return bed.PixelAt(*params.pictures[0].surface, 8, 8);
        };
        // Change a pixel of the picture, and see whether the copy has the old or the new value.
        std::byte& luma = bed.Row(*picture, 0, 8)[format == YUY2 ? 16 : 8];
        EXPECT_EQ(copyOf(*picture, 40), kPicture);
        luma = std::byte{55};
        EXPECT_EQ(copyOf(*picture, 40)[0], format == YUY2 ? 55 : kPicture[0]);
        picture->AnnounceUse(VideoSurface::kWriteUse);
        EXPECT_EQ(copyOf(*picture, 40)[0], 55) << "after a seek in a paused video";
        luma = std::byte{50};
        EXPECT_EQ(copyOf(*picture, 80)[0], 50) << "the next picture in this surface";
        EXPECT_EQ(copyOf(*other, 80), kOverlay) << "another surface with the same time";
        // From here on, the picture has no time.
        EXPECT_EQ(copyOf(*picture, 0)[0], 50);
        luma = std::byte{66};
        EXPECT_EQ(copyOf(*picture, 0)[0], 66) << "pictures without a time are copied again";
        PictureRecordOf(*picture)[kDecodedByte] = std::byte{1};  // marks it as a decoder's
        luma = std::byte{70};
        EXPECT_EQ(copyOf(*picture, 0)[0], 66) << "decoders report when they write, and none did";
        picture->AnnounceUse(VideoSurface::kWriteUse);
        EXPECT_EQ(copyOf(*picture, 0)[0], 70);
    }
}

/// Film at 60 frames a second judders: its pictures last for three frames, then for two. The library must
/// detect that, and replace the repeated frames by interpolated ones, so that the picture moves equally far
/// in each frame.
TEST(VideoProcessing, InterpolatesFramesOf24HzFilmAt60Hz) {
    constexpr uint32_t kWide = 512, kHigh = 96, kFrames = 150;
    constexpr uint32_t kStep = 10;          // pixels that the scene moves from one picture to the next
    constexpr int64_t kSixtieth = 166'667;  // of a second, in units of 100 ns
    TweakTool tool;
    platform::ManualClock clock;     // with real time, a busy computer would look like a pause
    tool.Set(0, "FrcWithModel", 1);  // turns on frame rate conversion
    tool.Set(1, "FindFilm24", 1);
    BlitBed bed({.chip = sim::kChip130, .settings = {{"TPActive", "1"}}});  // lets the tool set values
    VideoProcess process(bed.device);
    const auto wave = [](double x) {
        return static_cast<int>(120 + 45 * std::sin(x / 7) + 45 * std::sin(x / 11.3));
    };
    const OwnedSurface target = bed.Make(kWide, kHigh, NV12), window = bed.Make(kWide, kHigh, XRGB8888);
    OwnedSurface picture;
    std::vector<int> places;
    for (uint32_t frame = 0; frame < kFrames; ++frame) {
        // A new picture comes after three and after two frames.
        if (frame % 5 == 0 || frame % 5 == 3) {
            const uint32_t moved = (frame / 5 * 2 + (frame % 5 >= 3 ? 1 : 0)) * kStep;
            picture = bed.Make(kWide, kHigh, NV12);
            for (uint32_t y = 0; y < kHigh; ++y) {
                for (uint32_t x = 0; x < kWide; ++x)
                    bed.Row(*picture, 0, y)[x] = std::byte(wave(x + moved + y / 3.0));
                if (y % 2 == 0) std::ranges::fill(bed.Row(*picture, 1, y / 2), std::byte{128});
            }
        }
        BlitParams params{.target = WholeRect(*target), .time = frame * kSixtieth};
        AddSamples(params, {{params.time, params.time + kSixtieth, picture.get(), WholeRect(*picture),
                             WholeRect(*picture)}});
        for (VideoSurface* const shown : {window.get(), target.get()})
            ASSERT_EQ(process.Blit(*shown, params), Status::Ok);
        // Find out how far the scene has moved in each of the last 15 frames: the shift at which the wave
        // fits a line best. The output is delayed, so the search begins where the scene was 12 frames ago. In
        // line 48, the slanted wave is 16 pixels further.
        if (frame < kFrames - 15) continue;
        bed.device.MainWriter()->SubmitCommitted();
        const auto row = bed.Row(*target, 0, 48);
        std::array<double, 100> errors{};
        const uint32_t first = (frame - 12) * 2 * kStep / 5;
        for (uint32_t shift = 0; shift < errors.size(); ++shift)
            for (uint32_t x = 40; x < kWide - 40; ++x)
                errors[shift] += std::abs(std::to_integer<int>(row[x]) - wave(x + first + shift + 16.0));
        places.push_back(static_cast<int>(
            first + static_cast<uint32_t>(std::ranges::min_element(errors) - errors.begin())));
    }
    // Five frames show two pictures, so in each frame, the scene must move by two fifths of a step.
    for (size_t i = 1; i < places.size(); ++i)
        EXPECT_NEAR(places[i] - places[i - 1], 2.0 * kStep / 5, 1) << "frame " << i;
}

}  // namespace
}  // namespace mmd::video_process_test
