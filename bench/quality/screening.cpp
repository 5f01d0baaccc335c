/*
 * Plays a film through the library's video processor on a simulated chip and returns what would be
 * seen. `Add` writes pictures into a ring of surfaces; `Show` and `ShowField` describe the latest
 * of them as timed samples, and `Blit` has them drawn to the target and reads it back. Both need
 * at least one `Add` before them. The state they share is `count_`, the number of pictures so far,
 * from which ring slots and times are derived.
 */
#include "screening.h"

#include <cmath>
#include <stdexcept>

#include "capability/quality_manager.h"
#include "frontend/d3d9/dx9_surface.h"
#include "gpu/packet_writer.h"
#include "gpu/resource_module.h"
#include "module/adapter_core.h"
#include "module/device_base.h"
#include "power/event_dispatcher.h"
#include "services/thread_pool.h"
#include "videoproc/blit/stream_description.h"
#include "videoproc/scaling/surface_blit.h"

namespace quality {

using namespace mmd;

namespace {

// Samples start at multiples of this; a second field is shown half of it later, 166'833 in whole
// numbers.
constexpr int64_t kPictureTime = 333'667;

}  // namespace

Screening::Screening(const sim::Chip& chip, const Settings& settings, Size film, Size shown, bool isWindow)
    : bed_(useCases_.Describe(chip, settings)), shown_(shown), isWindow_(isWindow) {
    const SurfaceRequest visible{.heapType = HeapType::Visible};
    Status status = CreateSurface(device_, target_, shown.width, shown.height,
                                  isWindow ? SurfaceFormat::XRGB8888 : SurfaceFormat::NV12, visible);
    for (OwnedSurface& picture : pictures_)
        if (status == Status::Ok)
            status = CreateSurface(device_, picture, film.width, film.height, SurfaceFormat::NV12, visible);
    if (status != Status::Ok) throw std::runtime_error("the library makes no surfaces");
    // This comes last because a constructor that throws doesn't run the destructor, which takes
    // the registration back.
    device_.Adapter().Quality().AddVideoProcessor();
}

Screening::~Screening() { device_.Adapter().Quality().RemoveVideoProcessor(); }

sim::SurfaceView Screening::View(const VideoSurface& surface) {
    // The cast is unchecked, so `surface` must really be a `Dx9VideoSurface`.
    const auto& own = static_cast<const Dx9VideoSurface&>(surface);
    return dx9_.View({own.Resource(), own.Subresource()});
}

void Screening::Choose(const char* row, const sim::UserChoice& choice) {
    bed_.driver.Choose(row, choice);
    Choose({.size = 0});
}

bool Screening::Offers(const char* row, uint32_t choices) {
    const std::optional<FeatureEntry> entry = bed_.driver.FindFeature(row);
    // All requested bits must be present: asking for 5 where the entry has 1 gives false, as does
    // an unknown row.
    return entry && (entry->flags & FeatureEntry::kOffered) == FeatureEntry::kOffered &&
           (entry->choices & choices) == choices;
}

void Screening::Choose(const HostVideoSettings& choices) {
    bed_.Entries().PostEvent(&device_, HostEvent::VideoSettings, &choices);
    device_.Adapter().Dispatcher().HandleQueuedEvents(device_);
}

void Screening::Add(const sim::Frame& picture) {
    // Picture n goes to slot n modulo the ring's size, as `SampleOf` expects, and overwrites the
    // oldest one.
    Write(picture, View(*pictures_[static_cast<size_t>(count_++) % pictures_.size()]));
}

void Write(const sim::Frame& picture, const sim::SurfaceView& view) {
    const auto& [luma, u, v] = picture.planes;
    for (uint32_t y = 0; y < picture.height; ++y)
        for (uint32_t x = 0; x < picture.width; ++x) {
            view.Row(0, y)[x] = std::byte(luma[y * picture.width + x]);
            // U and V alternate in one plane of half height. In row 2 of a picture 640 wide, x = 5
            // takes V at (640 + 5) / 2 = 322, the third value of the second chroma row. This needs
            // an even width.
            if (y % 2 == 0)
                view.Row(1, y / 2)[x] = std::byte((x % 2 == 0 ? u : v)[(y * picture.width / 2 + x) / 2]);
        }
}

BlitSample Screening::SampleOf(int64_t picture, HostSampleFormat fields) const {
    VideoSurface& surface = *pictures_[static_cast<size_t>(picture) % pictures_.size()];
    // Picture 0 starts at one picture time, not at 0, so after three calls of `Add` the newest
    // starts at 3, the time that `Show` asks for. The sample points into the ring, so its picture
    // must not have been overwritten yet.
    BlitSample sample{.start = (picture + 1) * kPictureTime,
                      .end = (picture + 2) * kPictureTime,
                      .surface = &surface,
                      .source = WholeRect(surface),
                      .destination = WholeRect(*target_)};
    sample.format.fields = fields;
    return sample;
}

sim::Frame Screening::Show(const RateConversion& rates) {
    BlitParams params{.target = WholeRect(*target_), .time = count_ * kPictureTime, .rates = rates};
    AddSamples(params, {SampleOf(count_ - 1, HostSampleFormat::Progressive)});
    return Blit(std::move(params));
}

sim::Frame Screening::ShowField(bool isSecond) {
    // This is the start of the picture before the newest, so that the deinterlacer also has a
    // later one to look at. With three pictures, the time is 2, where picture 1 starts.
    BlitParams params{.target = WholeRect(*target_),
                      .time = (count_ - 1) * kPictureTime + (isSecond ? kPictureTime / 2 : 0),
                      .wantedDeinterlacer = DeintMode::FiveFields};
    std::vector<BlitSample> samples;
    for (int64_t picture = std::max<int64_t>(count_ - 3, 0); picture < count_; ++picture)
        samples.push_back(SampleOf(picture, HostSampleFormat::EvenFieldFirst));
    AddSamples(params, samples, 1);
    return Blit(std::move(params));
}

sim::Frame Screening::Blit(BlitParams params) {
    // Which features may run depends on the streams that are shown.
    AdapterCore& adapter = device_.Adapter();
    // Keep this order: the streams are described before the modes are reported, and capability
    // requests are flushed after both, ahead of the blit.
    adapter.Quality().SetStreamInfoDX9(device_, DescribeStreams(params, *target_));
    adapter.Pool()->Flush(WorkerKind::CapabilityRequests, &device_);
    adapter.Quality().ReportModesToProvider(device_.SerialNumber(), 1);
    adapter.Pool()->Flush(WorkerKind::CapabilityRequests, &device_);
    if (process_.Blit(*target_, params) != Status::Ok) throw std::runtime_error("a picture can't be shown");
    device_.MainWriter()->SubmitCommitted();
    return isWindow_ ? ReadWindow(View(*target_), shown_)
                     : sim::ReadFrame(View(*target_), shown_.width, shown_.height);
}

sim::Frame ReadWindow(const sim::SurfaceView& window, Screening::Size size) {
    sim::Frame frame{.width = size.width, .height = size.height, .planes = {}};
    const auto [width, height] = size;
    frame.planes[0].reserve(size_t{width} * height);
    std::array<std::vector<double>, 2> chroma;
    for (std::vector<double>& plane : chroma) plane.resize(size_t{width / 2} * (height / 2));
    for (uint32_t y = 0; y < height; ++y) {
        const auto row = window.Row(0, y);
        for (uint32_t x = 0; x < width; ++x) {
            const auto part = [&](uint32_t i) { return std::to_integer<int>(row[4 * x + i]); };
            // Bytes are in the order blue, green, red, unused. The weights are those of BT.601,
            // and white gives 16 + 219 = 235.
            const double blue = part(0), red = part(2), luma = 0.114 * blue + 0.587 * part(1) + 0.299 * red;
            frame.planes[0].push_back(static_cast<uint16_t>(std::lround(16 + luma * 219 / 255)));
            // With an odd size, the last column or row has luma but no chroma of its own.
            if (x / 2 >= width / 2 || y / 2 >= height / 2) continue;
            const size_t pair = size_t{y / 2} * (width / 2) + x / 2;
            // A quarter of each of four pixels makes their mean, which is rounded once at the end.
            // Pure blue gives (255 - 29.07) / 1.772 = 127.5, scaled to 112, so U becomes 128 + 112
            // = 240.
            chroma[0][pair] += (blue - luma) / 1.772 * 224 / 255 / 4;
            chroma[1][pair] += (red - luma) / 1.402 * 224 / 255 / 4;
        }
    }
    for (size_t plane = 0; plane < 2; ++plane)
        for (const double value : chroma[plane])
            frame.planes[plane + 1].push_back(static_cast<uint16_t>(std::lround(128 + value)));
    return frame;
}

}  // namespace quality
