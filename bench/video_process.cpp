/*
 * Measures the CPU time of whole video blits at 1920 x 1080 pixels, in variants that a Blit
 * describes. OwnTimeToBlit sets up the simulated computer, three pictures, a subtitle and a
 * target, and announces the stream. Its callback then builds the parameters for the next picture
 * of the film and passes them to one VideoProcess, which serves all blits.
 */
#include "videoproc/blit/video_process.h"

#include <benchmark/benchmark.h>

#include "bench/own_time.h"
#include "capability/engine/stream_descriptions.h"
#include "capability/quality_manager.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "simulator/host/testbed.h"
#include "videoproc/scaling/surface_blit.h"

namespace {

using namespace mmd;

// The defaults describe a plain blit from NV12 to XRGB8888, so a variant names only what differs
// from it.
struct Blit {
    sim::HostDescription computer{};
    SurfaceFormat source = SurfaceFormat::NV12;
    SurfaceFormat target = SurfaceFormat::XRGB8888;
    bool hasSubtitle = false;
    ChromaSiting siting = ChromaSiting::Middle;
    HdrDescriptions hdr{};
    RateRatio ratio{};
};

/// One blit of a film, as a player requests it. The film's pictures lie on several surfaces in turn.
void OwnTimeToBlit(benchmark::State& state, const Blit& blit) {
    constexpr uint32_t kWidth = 1920, kHeight = 1080;
    sim::Testbed bed(blit.computer);
    GpuDevice& device = *bed.OpenDx9().Library();
    std::array<OwnedSurface, 3> pictures;
    OwnedSurface text, target;
    for (OwnedSurface& picture : pictures) {
        CreateSurface(device, picture, kWidth, kHeight, blit.source, PictureRequest(false));
        picture->SetChromaSiting(blit.siting);
    }
    CreateSurface(device, text, 640, 64, SurfaceFormat::AYUV8888, PictureRequest(false));
    CreateSurface(device, target, kWidth, kHeight, blit.target, PictureRequest(false));
    // Which features run depends on the streams that are shown.
    const StreamDescriptor streams{.main = {kWidth, kHeight, blit.source}, .streamCount = 1};
    // Comes before the first blit, as the choice of features depends on it.
    QualityOf(device).SetStreamInfoDX9(device, streams);
    VideoProcess process(device);
    int64_t shown = 0;
    OwnTime(state, bed).MeasureCalls([&] {
        // Picture n is shown from n * 333667 to (n + 1) * 333667, so the samples follow each other
        // without gaps.
        constexpr int64_t kFrame = 333'667;
        VideoSurface& picture = *pictures[shown % 3];
        BlitParams params{.target = WholeRect(*target), .time = shown * kFrame, .hdr = blit.hdr};
        // The phase alternates between 1 and 2, starting with 1 for the first picture.
        params.rates = {.ratio = blit.ratio, .phase = static_cast<uint32_t>(1 + shown % 2)};
        std::vector<BlitSample> samples{{.start = shown * kFrame,
                                         .end = (shown + 1) * kFrame,
                                         .surface = &picture,
                                         .source = WholeRect(picture),
                                         .destination = WholeRect(*target)}};
        // back() is still the picture here. Once the subtitle is appended, it means the subtitle.
        samples.back().format.fields = HostSampleFormat::Progressive;
        if (blit.hasSubtitle) {
            // The destination is 640 x 64 pixels, just like the text, so the subtitle isn't
            // scaled. With 640 pixels free on either side it is centred.
            samples.push_back(
                {.surface = text.get(), .source = WholeRect(*text), .destination = {640, 960, 1280, 1024}});
            samples.back().format.fields = HostSampleFormat::Overlay;
        }
        AddSamples(params, samples);
        // Opened only now, so the scope covers the blit but not the building of its samples.
        const sim::LibraryScope library(bed.journal);
        // The picture, the times and the phase were already taken from the old count, so this
        // affects only the next call.
        ++shown;
        return process.Blit(*target, params);
    });
}
BENCHMARK_CAPTURE(OwnTimeToBlit, Plain, Blit{})->Apply(MeasurePictures);
BENCHMARK_CAPTURE(OwnTimeToBlit, WithSubtitle, Blit{.hasSubtitle = true})->Apply(MeasurePictures);
BENCHMARK_CAPTURE(OwnTimeToBlit, WithChromaAtLeft, Blit{.siting = ChromaSiting::Left})
    ->Apply(MeasurePictures);
BENCHMARK_CAPTURE(OwnTimeToBlit, ToNv12, Blit{.target = SurfaceFormat::NV12})->Apply(MeasurePictures);
/// HDR on an SDR display, frame interpolation, and image stabilisation.
BENCHMARK_CAPTURE(OwnTimeToBlit, FromBrightLight,
                  Blit{.source = SurfaceFormat::P010,
                       .hdr = {.source = PictureColors{.matrix = PictureColors::Matrix::Bt2020,
                                                       .isStudio = true,
                                                       .curve = programs::TransferFunction::Pq},
                               .target = PictureColors{}}})
    ->Apply(MeasurePictures);
// The settings belong to the simulated computer and are in place before its device opens, while
// the ratio goes along with each blit.
BENCHMARK_CAPTURE(OwnTimeToBlit, AtTwiceTheRate,
                  Blit{.computer = {.settings = {{"QMXNextVideoSettings_NA", "1"},
                                                 {"FrameRateConv_ENABLE_DEF", "1"}}},
                       .ratio = RateRatio::TwoForOne})
    ->Apply(MeasurePictures);
BENCHMARK_CAPTURE(OwnTimeToBlit, Steadied, Blit{.computer = {.settings = {{"CmMode_CameraShake", "2"}}}})
    ->Apply(MeasurePictures);

}  // namespace
