/*
 * Plays pictures through a simulated GPU and the library's Direct3D 9 or 11 driver interface, and
 * reads back the window's luma. `Show` writes a picture into a ring of surfaces, calls the
 * subclass's `Blit` for the frame or for both fields in turn, and copies the window after each
 * call, before the next one draws over it. `Play` sends a whole film through `Show`, finds out by
 * how many pictures the results lag, and pairs them with the correct frames.
 */
#include "application.h"

#include <algorithm>
#include <array>
#include <optional>
#include <stdexcept>

#include "bench/quality/likeness.h"
#include "bench/quality/use_cases.h"
#include "frontend/d3d11/dxx_device.h"
#include "mmd/extension_records.h"
#include "mmd/host_records.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "services/thread_pool.h"
#include "simulator/host/testbed.h"
#include "simulator/player/stream_composer.h"
#include "simulator/player/video_blitter.h"

namespace quality {

using namespace mmd;

namespace {

// A picture lasts 1001/30000 s, which is 333,667 units of 100 ns. `Application11` gives the same
// rate as a fraction.
constexpr int64_t kDuration = 333'667;

/// Waits until the library has decided in the background which features the shown streams may use, so that
/// the next picture is shown with them.
void Settle(GpuDevice& device) { PoolOf(device)->Flush(WorkerKind::CapabilityRequests, &device); }

/// Writes a picture to a surface in the given format. RGB surfaces get its luma as grey.
void WriteAs(uint32_t format, const sim::Frame& picture, const sim::SurfaceView& view) {
    if (format == sim::kNv12) return Write(picture, view);
    const auto& [luma, u, v] = picture.planes;
    for (uint32_t y = 0; y < picture.height; ++y) {
        const auto row = view.Row(0, y);
        for (uint32_t x = 0; x < picture.width; ++x) {
            const uint16_t light = luma[size_t{y} * picture.width + x];
            if (format == sim::kYuy2) {
                row[2 * x] = std::byte(light);
                // The frame has one chroma sample for two by two pixels, so pairs of rows share
                // theirs. The pixel at x = 5, y = 3 has its luma in byte 10 and, as x is odd, V
                // from row 1, column 2 in byte 11.
                row[2 * x + 1] = std::byte((x % 2 == 0 ? u : v)[size_t{y / 2} * (picture.width / 2) + x / 2]);
                continue;
            }
            // Stretches video luma from 16 (black) to 235 (white) to the full range: 126 becomes
            // 128. Values beyond are clamped, as they wouldn't fit in a byte.
            const double grey = std::clamp((light - 16) * 255 / 219.0, 0.0, 255.0);
            for (uint32_t part = 0; part < 3; ++part) row[4 * x + part] = std::byte(std::lround(grey));
            row[4 * x + 3] = std::byte{255};
        }
    }
}

class Application9 : public Application {
public:
    Application9(const sim::Chip& chip, const Settings& settings, Screening::Size film,
                 Screening::Size window, bool hasFields, uint32_t format)
        : Application(window, hasFields, format), film_(film), bed_(useCases_.Describe(chip, settings)) {
        for (size_t i = 0; i < kPictures; ++i)
            surfaces_.push_back(
                dx9_.CreateSurface({.width = film.width, .height = film.height, .format = format}));
        // The window must come after the film's surfaces: this gives it index `kPictures`, where
        // `Show` reads it.
        surfaces_.push_back(
            dx9_.CreateSurface({.width = window.width, .height = window.height, .format = sim::kXrgb8888}));

        HostExtensionRequest request;
        request.video.width = film.width;
        request.video.height = film.height;
        request.video.extendedFormat = static_cast<uint32_t>(Fields());
        request.video.format = format;
        request.targetFormat = sim::kXrgb8888;
        const sim::OfferedProcessor offered(dx9_, request);
        // `offered` is local: `Blit` needs the capabilities later, so they are copied, and the
        // blitter is built while the GUID that the request points to still exists.
        caps_ = offered.caps;
        request.guid = &offered.guid;
        blitter_.emplace(dx9_, surfaces_.back(), request);
    }

private:
    HostSampleFormat Fields() const {
        return hasFields_ ? HostSampleFormat::EvenFieldFirst : HostSampleFormat::Progressive;
    }
    sim::SurfaceView View(size_t surface) override { return dx9_.View(surfaces_[surface]); }
    void Blit(int64_t picture, bool isSecondField) override {
        const auto rectOf = [](Screening::Size size) {
            return HostRect{0, 0, static_cast<int32_t>(size.width), static_cast<int32_t>(size.height)};
        };
        // The newest picture serves as the last future sample. With one future and two past
        // samples, picture 10 shows picture 9 and passes 7 to 10; picture 0 is passed alone, as
        // there is nothing before it.
        const int64_t present = std::max<int64_t>(picture - caps_.futureSamples, 0);
        std::vector<HostVideoSample> samples;
        // Past, present and future samples together must not exceed `kPictures`, or two of them
        // would name the same surface of the ring.
        for (int64_t i = std::max<int64_t>(present - caps_.pastSamples, 0); i <= picture; ++i)
            samples.push_back({.startTime = (i + 1) * kDuration,
                               .endTime = (i + 2) * kDuration,
                               .format = static_cast<uint32_t>(Fields()),
                               .resource = surfaces_[static_cast<size_t>(i) % kPictures].resource,
                               .source = rectOf(film_),
                               .destination = rectOf(window_)});
        // The time must lie within the present sample's interval. The second field comes half a
        // picture later: picture 9 is shown at 3,336,670 and 3,503,503.
        const int64_t time = (present + 1) * kDuration + (isSecondField ? kDuration / 2 : 0);
        if (blitter_->Blit(samples, {.targetTime = time, .target = rectOf(window_)}) != 0)
            throw std::runtime_error("a picture can't be shown");
        Settle(*dx9_.Library());
    }

    const Screening::Size film_;
    // The order of these members matters: `useCases_` describes `bed_`, which opens `dx9_`, which
    // the surfaces and the blitter use. Destruction runs in reverse, so users go first.
    const UseCases useCases_;
    sim::Testbed bed_;
    sim::Dx9Device& dx9_ = bed_.OpenDx9();
    std::vector<sim::SurfaceHandle> surfaces_;
    HostProcessorCaps caps_;
    std::optional<sim::VideoBlitter> blitter_;
};

class Application11 : public Application {
public:
    Application11(const sim::Chip& chip, const Settings& settings, Screening::Size film,
                  Screening::Size window, bool hasFields, uint32_t format)
        : Application(window, hasFields, format),
          bed_(useCases_.Describe(chip, settings)),
          composer_(device_, {.frameFormat = hasFields,
                              .inputRate = {30000, 1001},
                              .inputWidth = film.width,
                              .inputHeight = film.height,
                              .outputRate = {30000, 1001},
                              .outputWidth = window.width,
                              .outputHeight = window.height}) {
        for (size_t i = 0; i < kPictures; ++i) {
            surfaces_.push_back(
                device_.CreateSurface({.width = film.width, .height = film.height, .format = format}));
            inputs_.push_back(composer_.Input(surfaces_.back()));
        }
        surfaces_.push_back(device_.CreateSurface(
            {.width = window.width, .height = window.height, .format = sim::kArgb8888}));
        output_ = composer_.Output(surfaces_.back());
        // Asks how many past and future frames the processor wants; `Blit` derives its delay from
        // the answer.
        device_.Call(&DxxFunctionTable::GetRateConversion, &composer_.enumerator, 0u, &wanted_);
        // The flag doubles as the number of the frame format: 0 is progressive, 1 is interlaced
        // with the top field first.
        composer_.Set(&DxxFunctionTable::SetFrameFormat, 0u, uint32_t{hasFields});
        composer_.Set(&DxxFunctionTable::SetAutoProcessing, 0u, 1);
    }

private:
    sim::SurfaceView View(size_t surface) override { return device_.View(surfaces_[surface]); }
    /// Pictures are shown with a delay, as the processor needs some future ones.
    void Blit(int64_t picture, bool isSecondField) override {
        const int64_t present = std::max<int64_t>(picture - wanted_.futureFrames, 0);
        const auto inputsOf = [&](int64_t first, int64_t end) {
            std::vector<const Ticket*> inputs;
            for (int64_t i = std::max<int64_t>(first, 0); i < end; ++i)
                inputs.push_back(inputs_[static_cast<size_t>(i) % kPictures]);
            return inputs;
        };
        // If two past frames and one future frame are wanted, picture 10 gives present 9, past 7
        // and 8, and future 10. At the start the lists are shorter than wanted, so the stream
        // takes its counts from them. It also points into them, so they must live until the blit
        // returns.
        const std::vector<const Ticket*> past = inputsOf(present - wanted_.pastFrames, present),
                                         future = inputsOf(present + 1, picture + 1);
        const DxxProcessorStream stream{.isEnabled = 1,
                                        .outputIndex = isSecondField,
                                        .inputIndex = static_cast<uint32_t>(present),
                                        .pastFrames = static_cast<uint32_t>(past.size()),
                                        .futureFrames = static_cast<uint32_t>(future.size()),
                                        .past = past.data(),
                                        .input = inputs_[static_cast<size_t>(present) % kPictures],
                                        .future = future.data()};
        // Interlaced output is counted in fields: picture 9 gives 18 and 19, or just 9 in a
        // progressive film. While the first future pictures are awaited, `present` stays 0 and the
        // numbers repeat.
        const auto frame = static_cast<uint32_t>(hasFields_ ? 2 * present + isSecondField : present);
        if (composer_.Blit(output_, std::span(&stream, 1), frame) != 0)
            throw std::runtime_error("a picture can't be shown");
        Settle(*device_.Library());
    }

    const UseCases useCases_;
    sim::Testbed bed_;
    sim::Dx11Device& device_ = bed_.OpenDx11();
    // Built in the initialiser list from `device_`, so it must be declared after it.
    sim::StreamComposer composer_;
    std::vector<sim::SurfaceHandle> surfaces_;
    std::vector<const Ticket*> inputs_;
    const Ticket* output_ = nullptr;
    DxxRateConversion wanted_;
};

}  // namespace

std::unique_ptr<Application> Application::Open(FrontEnd frontEnd, const sim::Chip& chip,
                                               const Settings& settings, Screening::Size film,
                                               Screening::Size window, bool hasFields, uint32_t format) {
    if (frontEnd == FrontEnd::Direct3D9)
        return std::make_unique<Application9>(chip, settings, film, window, hasFields, format);
    return std::make_unique<Application11>(chip, settings, film, window, hasFields, format);
}

std::vector<sim::Frame> Application::Show(const sim::Frame& picture) {
    // Must precede `Blit`, which already passes this picture on as the present or a future one.
    // Picture 8 replaces picture 0 in the ring.
    WriteAs(format_, picture, View(static_cast<size_t>(count_) % kPictures));
    std::vector<sim::Frame> shown;
    for (int field = 0; field < (hasFields_ ? 2 : 1); ++field) {
        Blit(count_, field != 0);
        shown.push_back(ReadWindow(View(kPictures), window_));
    }
    ++count_;
    return shown;
}

std::vector<Seen> Play(Application& application, const PlayedFilm& film, size_t first) {
    constexpr size_t kMostLate = 2;  // pictures
    const size_t perPicture = film.hasFields ? 2 : 1;
    std::vector<sim::Frame> frames;
    for (const sim::Frame& picture : film.pictures)
        for (sim::Frame& frame : application.Show(picture)) frames.push_back(std::move(frame));
    std::array<double, kMostLate + 1> sums{};
    // A delay longer than `first` would reach before the first truth, so it isn't tried and its
    // sum stays 0. In an interlaced film with `first` = 8, a delay of 1 compares frame 16 with
    // truth 14.
    for (size_t late = 0; late <= std::min(kMostLate, first); ++late)
        for (size_t i = first * perPicture; i < frames.size(); ++i)
            sums[late] += Likeness(frames[i], film.truths[i - late * perPicture]);
    // One delay applies to the whole film. If sums are equal, the shortest wins, as the first
    // maximum is returned.
    const auto late = static_cast<size_t>(std::ranges::max_element(sums) - sums.begin());
    std::vector<Seen> seen;
    for (size_t i = first * perPicture; i < frames.size(); ++i)
        seen.push_back({std::move(frames[i]), &film.truths[i - late * perPicture]});
    return seen;
}

}  // namespace quality
