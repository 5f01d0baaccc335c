#include <array>
#include <map>
#include <memory>
#include <vector>

#include "capability/quality_manager.h"
#include "module/device_services.h"
#include "videoproc/blit/video_process.h"
#include "videoproc/features/blit_record.h"
#include "videoproc/passes/kernel_launch.h"
#include "videoproc/scaling/film_picture.h"

namespace mmd::film_blits_test {
namespace {

using enum SurfaceFormat;

constexpr uint32_t kBlackYuv = 0xFF108080;  ///< alpha, Y, U, V

constexpr uint32_t kWidth = 480, kHeight = 270;

/// One way to show the test picture.
struct Blit {
    const char* name;
    SurfaceRect to{0, 0, kWidth, kHeight};
    bool isUnscaled = false;  ///< shows a part of 320 x 160 pixels in its own size, else the whole picture
    bool isAdjusted = false;  ///< by colour controls
    bool hasOverlay = false;
    HostSampleFormat fields = HostSampleFormat::Progressive;
    SurfaceFormat video = NV12;  ///< the format of the source
};
constexpr SurfaceRect kPart{20, 20, 20 + 320, 20 + 160};
constexpr Blit kBlits[] = {
    {.name = "scaled"},
    {.name = "unscaled", .to = kPart, .isUnscaled = true},
    {.name = "adjusted", .to = kPart, .isUnscaled = true, .isAdjusted = true},
    {.name = "letterboxed", .to = {0, 30, kWidth, kHeight - 30}},
    {.name = "with an overlay", .to = kPart, .isUnscaled = true, .hasOverlay = true},
    {.name = "interlaced", .to = kPart, .isUnscaled = true, .fields = HostSampleFormat::EvenFieldFirst},
};

/// Draws the test picture in this way, and returns the target's bytes.
std::vector<std::byte> Show(VideoPictureBed& bed, SurfaceFormat format, const Blit& blit) {
    const OwnedSurface target = bed.Make(kWidth, kHeight + kHeight % 2, format),
                       overlay = bed.Make(64, 32, AYUV8888);
    for (uint32_t y = 0; y < 32; ++y) std::ranges::fill(bed.Row(*overlay, 0, y), std::byte{200});
    // Convert the picture to the format that this blit begins with.
    OwnedSurface other;
    if (blit.video != NV12) {
        other = bed.Make(bed.picture->GetWidth(), bed.picture->GetHeight(), blit.video);
        EXPECT_EQ(BlitSurface(*other, *bed.picture), Status::Ok);
    }
    VideoSurface& video = other ? *other : *bed.picture;
    BlitParams params{.target = {0, 0, kWidth, kHeight}, .background = kBlackYuv};
    if (blit.isAdjusted) params.colors = {.brightness = 10, .contrast = 1.2f, .hue = 30, .saturation = 0.8f};
    const SurfaceRect from =
        blit.isUnscaled ? SurfaceRect{40, 30, 40 + 320, 30 + 160} : WholeRect(*bed.picture);
    std::vector<BlitSample> samples{
        {.start = 400, .end = 800, .surface = &video, .source = from, .destination = blit.to}};
    samples[0].format.fields = blit.fields;
    if (blit.hasOverlay) {
        samples.push_back(
            {.surface = overlay.get(), .source = {0, 0, 64, 32}, .destination = {60, 60, 124, 92}});
        samples[1].format.fields = HostSampleFormat::Overlay;
    }
    AddSamples(params, samples);
    // Mark the picture as the result of an earlier blit, so that no feature changes it.
    RecordBlit(video, params);
    EXPECT_EQ(VideoProcess(bed.device).Blit(*target, params), Status::Ok);
    bed.device.MainWriter()->SubmitCommitted();
    // Collect the visible bytes of all planes.
    std::vector<std::byte> bytes;
    for (size_t plane = 0; plane < (IsTwoPlane420(format) ? 2u : 1u); ++plane)
        for (uint32_t y = 0; y < kHeight / (plane + 1); ++y) {
            const auto row = bed.Row(*target, plane, y);
            const uint32_t pixelBytes = format == XRGB8888 ? 4 : format == NV12 ? 1 : 2;
            for (size_t x = 0; x < kWidth * pixelBytes; ++x) {
                // Of ten-bit samples, only the upper byte, as eight-bit videos have nothing in the lower one.
                if (format == P010 && x % 2 == 0) continue;
                bytes.push_back(row[x]);
            }
        }
    return bytes;
}

double MeanDistance(const std::vector<std::byte>& a, const std::vector<std::byte>& b) {
    EXPECT_EQ(a.size(), b.size());
    double sum = 0;
    for (size_t i = 0; i < std::min(a.size(), b.size()); ++i)
        sum += std::abs(std::to_integer<int>(a[i]) - std::to_integer<int>(b[i]));
    return sum / static_cast<double>(a.size());
}

int CountChanges(const std::vector<std::byte>& a, const std::vector<std::byte>& b) {
    int count = 0;
    for (size_t i = 0; i < std::min(a.size(), b.size()); ++i) count += a[i] != b[i];
    return count;
}

/// A video with an overlay takes other programs than one without. Still, only bytes of the overlay's pixels
/// may differ between both.
TEST(VideoBlits, ChangeOnlyTheCoveredPixelsWhenAnOverlayIsAdded) {
    constexpr Blit kVideos[] = {
        {.name = "unscaled", .to = kPart, .isUnscaled = true},
        {.name = "adjusted", .to = kPart, .isUnscaled = true, .isAdjusted = true},
        {.name = "letterboxed", .to = {0, 30, kWidth, kHeight - 30}},
        {.name = "scaled, adjusted", .isAdjusted = true},
        {.name = "interlaced", .fields = HostSampleFormat::EvenFieldFirst},
        {.name = "ten bits", .video = P010},
        {.name = "packed", .video = YUY2},
    };
    constexpr int kOverlayPixels = 64 * 32;
    for (const sim::Chip& chip : sim::kChipOfEachFamily) {
        VideoPictureBed bed(chip);
        for (const SurfaceFormat format : {XRGB8888, NV12, P010, YUY2})
            for (const Blit& video : kVideos) {
                if (format != XRGB8888 && !video.isUnscaled) continue;  // YUV targets: unscaled videos only
                SCOPED_TRACE(testing::Message()
                             << chip.family << ' ' << video.name << " to " << GetSurfaceFormatName(format));
                Blit withOverlay = video;
                withOverlay.hasOverlay = true;
                const int changes = CountChanges(Show(bed, format, video), Show(bed, format, withOverlay));
                // Some covered bytes have the same value with the overlay.
                EXPECT_GT(changes, kOverlayPixels / 2);
                // The bytes that two pixels have in the target, with their share of chroma.
                const int bytesOfTwo = format == XRGB8888 ? 6 : format == YUY2 ? 4 : 3;
                EXPECT_LE(changes, kOverlayPixels / 2 * bytesOfTwo);
            }
    }
}

/// `Show` fails the test if the blit isn't possible.
TEST(VideoBlits, BlendAnOverlayOntoRgbForYuy2Targets) {
    for (const sim::Chip& chip : sim::kChipOfEachFamily) {
        SCOPED_TRACE(chip.family);
        VideoPictureBed bed(chip);
        const Blit blit{.name = "of RGB", .hasOverlay = true, .video = XRGB8888};
        Show(bed, YUY2, blit);
    }
}

TEST(VideoBlits, LookIdenticalOnGpusWithTheSameFilters) {
    std::vector<std::unique_ptr<VideoPictureBed>> beds;
    for (const sim::Chip& chip : sim::kChipOfEachFamily)
        beds.push_back(std::make_unique<VideoPictureBed>(chip));
    for (const SurfaceFormat format : {XRGB8888, NV12, P010})
        for (const Blit& blit : kBlits) {
            SCOPED_TRACE(testing::Message() << blit.name << " to " << GetSurfaceFormatName(format));
            // Pictures must be identical on GPUs that use the same programs. Which these are depends on four
            // values: whether the GPU uses compute kernels; and for scaled videos, the scaling filter of the
            // GPU's class, whether it has the new programs, and whether it has the kernel for chroma.
            using Programs = std::array<uint32_t, 4>;
            std::map<Programs, std::vector<std::byte>> shown;  // the first picture made by each
            for (const auto& bed : beds) {
                const QualityManager& features = QualityOf(bed->device);
                Programs programs{UsesKernels(bed->device)};
                if (!blit.isUnscaled)
                    programs = {programs[0], features.QueryCurrent(VqFeature::Scaling),
                                features.HasNewPrograms(),
                                KernelsOf(bed->device).Find(KernelName::ScaleChroma) != nullptr};
                const std::vector<std::byte> bytes = Show(*bed, format, blit);
                const auto [first, isNew] = shown.try_emplace(programs, bytes);
                EXPECT_TRUE(isNew || first->second == bytes) << programs[1] << ' ' << programs[2];
            }
            // With other programs, they may differ slightly.
            for (const auto& [programs, bytes] : shown)
                EXPECT_LT(MeanDistance(shown.begin()->second, bytes), 1.5)
                    << programs[0] << ' ' << programs[1];
        }
}

}  // namespace
}  // namespace mmd::film_blits_test
