#include <algorithm>
#include <utility>
#include <vector>

#include "videoproc/blit/video_process.h"
#include "videoproc/scaling/picture_bed.h"

namespace mmd::zoomed_films_test {
namespace {

using enum SurfaceFormat;

constexpr uint32_t kBlackYuv = 0xFF108080;  ///< alpha, Y, U, V

constexpr uint32_t kWidth = 160, kHeight = 90;

/// Shows a picture and an overlay in a window, while both the zoom and the window's size change.
struct ZoomBed : PictureBed {
    explicit ZoomBed(const sim::Chip& chip) : PictureBed(chip) {
        const OwnedSurface waves = MakeNv12(kWidth, kHeight);
        for (const SurfaceFormat format : {NV12, YUY2, P010, XRGB8888}) {
            pictures.push_back(Make(kWidth, kHeight, format));
            EXPECT_EQ(BlitSurface(*pictures.back(), *waves), Status::Ok);
        }
        overlay = Make(64, 32, AYUV8888);
        for (uint32_t y = 0; y < 32; ++y) std::ranges::fill(Row(*overlay, 0, y), std::byte{200});
    }
    /// Zooms in and out again, while the picture moves.
    static SurfaceRect PartAt(int frame) {
        const auto zoomed = static_cast<float>(frame < 25 ? frame : 50 - frame);
        return {2 + 2 * zoomed, 3 + zoomed, kWidth - 2 * zoomed, kHeight - 1.5f * zoomed};
    }
    /// The window grows and shrinks, too.
    std::vector<std::byte> Show(VideoProcess& process, VideoSurface& target, VideoSurface& picture, int frame,
                                const ColorControls& colors) {
        const auto smaller = static_cast<float>(frame < 25 ? 25 - frame : frame - 25);
        const SurfaceRect window{0, 0, 200 - 3 * smaller, 120 - smaller};
        BlitParams params{.target = window, .background = kBlackYuv, .colors = colors};
        std::vector<BlitSample> samples{{0, 400, &picture, PartAt(frame), window},
                                        {0, 0, overlay.get(), {0, 0, 64, 32}, {20, 20, 84, 52}}};
        samples[1].format.fields = HostSampleFormat::Overlay;
        AddSamples(params, samples);
        EXPECT_EQ(process.Blit(target, params), Status::Ok);
        device.MainWriter()->SubmitCommitted();
        const auto bytes = Look(target).bytes;
        return {bytes.begin(), bytes.end()};
    }

    std::vector<OwnedSurface> pictures;
    OwnedSurface overlay;
};

/// While the user zooms, each frame has another source rectangle. Surfaces that are created for each size
/// would cost time. The reused ones must not show anything of the frames before.
TEST(ZoomedVideos, ReuseTheirSurfacesWhenTheSizeChanges) {
    // Each intermediate surface grows a few times.
    constexpr std::ptrdiff_t kFew = 20;
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip143}) {
        ZoomBed bed(chip), fresh(chip);
        for (size_t i = 0; i < bed.pictures.size(); ++i)
            for (const auto& [format, colors] : {std::pair{XRGB8888, ColorControls{}},
                                                 {NV12, ColorControls{}},
                                                 {NV12, ColorControls{.contrast = 1.2f}}}) {
                SCOPED_TRACE(testing::Message()
                             << GetSurfaceFormatName(bed.pictures[i]->GetFormat()) << " to "
                             << GetSurfaceFormatName(format) << " on " << chip.family);
                const OwnedSurface target = bed.Make(200, 120, format), other = fresh.Make(200, 120, format);
                VideoProcess process(bed.device);
                const auto& calls = bed.bed.journal.calls;
                std::ptrdiff_t made = 0;
                for (int frame = 0; frame < 50; ++frame) {
                    const size_t begin = calls.size();
                    const auto shown = bed.Show(process, *target, *bed.pictures[i], frame, colors);
                    made += bed.bed.journal.Count(sim::Callback::CreateResource, begin);
                    if (frame % 12 != 11) continue;
                    // Compare with a new processor on another device, which has no surfaces of other frames.
                    VideoProcess alone(fresh.device);  // releases all memory when it's destroyed
                    std::ranges::copy(shown, fresh.Look(*other).bytes.begin());
                    EXPECT_TRUE(fresh.Show(alone, *other, *fresh.pictures[i], frame, colors) == shown)
                        << "frame " << frame;
                }
                EXPECT_LE(made, kFew);
            }
    }
}

}  // namespace
}  // namespace mmd::zoomed_films_test
