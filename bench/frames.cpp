/*
 * Builds playback, composition and subtitle scenes on simulated Direct3D 9 and 11 devices, and
 * times one frame of each with `OwnTime::MeasureCalls`. Surfaces, streams and fixed settings are
 * prepared before the measured lambda, so a frame consists of small updates and the calls that
 * show it. `ChipFor`, `MakeStreams` and `PlaceOf` turn a row's arguments into the same scene for
 * both composition benchmarks, which makes their rows comparable. Frame counters live outside the
 * lambdas and keep running through the warm-up, the counted picture and the timed ones.
 */
#include <array>
#include <benchmark/benchmark.h>
#include <cstring>
#include <span>
#include <vector>

#include "bench/own_time.h"
#include "frontend/d3d9/composition_command.h"
#include "mmd/extension_records.h"
#include "simulator/host/testbed.h"
#include "simulator/player/stream_composer.h"
#include "simulator/player/video_blitter.h"

// Measures the library's CPU time for whole frames, through the same calls that applications make.

namespace {

using namespace mmd;

constexpr int32_t kScreenWidth = 1920, kScreenHeight = 1080, kPlane = 480, kStep = 80;
constexpr HostRect kAll{0, 0, kScreenWidth, kScreenHeight};

// Reads the row's second argument, "kernels": 0 selects kChip130 and other values kChip146. A
// benchmark that calls this must be registered with two arguments.
const sim::Chip& ChipFor(const benchmark::State& state) {
    return state.range(1) != 0 ? sim::kChip146 : sim::kChip130;
}

/// A video with overlapping planes above it.
template <typename Device>
std::vector<sim::SurfaceHandle> MakeStreams(Device& device, const benchmark::State& state) {
    std::vector streams{device.CreateSurface({.width = kScreenWidth, .height = kScreenHeight})};
    // The first argument includes the video: 3 gives the video and two planes, and 1 gives the
    // video alone.
    while (std::ssize(streams) < state.range(0))
        streams.push_back(
            device.CreateSurface({.width = kPlane, .height = kPlane, .format = sim::kArgb8888}));
    return streams;
}
// Stream 0 fills the screen, and each later one moves 80 pixels right and down, so neighbors
// overlap. Stream 7, the last in the rows below, covers 560 to 1040 and still fits the height of
// 1080; a stream 8 would end at 1120.
HostRect PlaceOf(size_t stream) {
    const int32_t start = kStep * static_cast<int32_t>(stream);
    return stream == 0 ? kAll : HostRect{start, start, start + kPlane, start + kPlane};
}

/// A video in a window. Its decoder writes to three surfaces in turn.
void OwnTimeToBlitOnDirect3D9(benchmark::State& state, const sim::Chip& chip, const HostRect& place = kAll) {
    sim::Testbed bed({.chip = chip});
    sim::Dx9Device& device = bed.OpenDx9();
    const sim::SurfaceHandle window =
        device.CreateSurface({.width = kScreenWidth, .height = kScreenHeight, .format = sim::kXrgb8888});
    std::array<sim::SurfaceHandle, 3> pictures;
    for (sim::SurfaceHandle& picture : pictures)
        picture = device.CreateSurface({.width = kScreenWidth, .height = kScreenHeight});
    sim::VideoBlitter blitter(device, window);
    std::vector<HostVideoSample> samples{{.format = static_cast<uint32_t>(HostSampleFormat::Progressive),
                                          .source = kAll,
                                          .destination = place}};
    int64_t shown = 0;
    OwnTime(state, bed).MeasureCalls([&] {
        constexpr int64_t kFrame = 333'667;
        HostVideoSample& sample = samples[0];
        // Choose the surface before the next line increments `shown`. With `shown` at 4, this
        // takes surface 1, and the sample lasts from 1334668 to 1668335, where the next one
        // starts.
        sample.resource = pictures[shown % 3].resource;
        sample.startTime = kFrame * shown++;
        sample.endTime = sample.startTime + kFrame;
        return blitter.Blit(samples, {.targetTime = sample.startTime, .target = place});
    });
}
// "Draws" stands for kChip130 and "Kernels" for kChip146, the same pairing that `ChipFor` makes
// from 0 and 1.
BENCHMARK_CAPTURE(OwnTimeToBlitOnDirect3D9, Draws, sim::kChip130)->Apply(MeasurePictures);
BENCHMARK_CAPTURE(OwnTimeToBlitOnDirect3D9, Kernels, sim::kChip146)->Apply(MeasurePictures);
// A window of 240x135. The source rectangle stays the whole picture, so these rows also shrink the
// video.
constexpr HostRect kEighth{0, 0, kScreenWidth / 8, kScreenHeight / 8};
BENCHMARK_CAPTURE(OwnTimeToBlitOnDirect3D9, DrawsSmall, sim::kChip130, kEighth)->Apply(MeasurePictures);
BENCHMARK_CAPTURE(OwnTimeToBlitOnDirect3D9, KernelsSmall, sim::kChip146, kEighth)->Apply(MeasurePictures);

// Composes through an extension device. The opening call is sent once; then each frame sends the
// output, the streams and the blit in that order, and stops at the first call that fails.
void OwnTimeToComposeOnDirect3D9(benchmark::State& state) {
    using enum CompositionFunction;
    sim::Testbed bed({.chip = ChipFor(state)});
    sim::Dx9Device& device = bed.OpenDx9();
    HostExtensionRequest request{.guid = &CompositionCommand::kGuid};
    device.Call<DeviceEntry::CreateExtensionDevice>(request);
    // Success has two parts: the entry point returns 0, and the record that it was given reports
    // Ok. The call isn't const because its result is read back from it. `request.extension` is
    // read at each call, so the device must have been created before.
    const auto send = [&](CompositionCall& call, std::span<const HostVideoSample> surfaces) {
        HostExtensionBlit blit{.extension = request.extension, .data = &call};
        blit.samples = surfaces.data();
        blit.sampleCount = static_cast<uint32_t>(surfaces.size());
        return device.Call<DeviceEntry::ExtensionExecute>(blit) == 0 && call.result == CompositionResult::Ok;
    };
    // The bytes are copied as they are, so a record must be trivially copyable and no larger than
    // `record`.
    const auto make = [](CompositionFunction function, const auto& record) {
        CompositionCall call{.function = function};
        std::memcpy(call.record.data(), &record, sizeof(record));
        return call;
    };
    const auto toRecord = [](const HostRect& rect) {
        return CompositionRect{rect.left, rect.top, rect.right, rect.bottom};
    };
    // Both parts travel as one record, the request first and a zeroed `CompositionOpened` behind
    // it.
    const struct {
        CompositionOpening opening{.flags = CompositionOpening::kDrawsToHostSurfaces};
        CompositionOpened opened{};
    } open;
    CompositionCall opening = make(Open, open);
    send(opening, {});

    const sim::SurfaceHandle screen =
        device.CreateSurface({.width = kScreenWidth, .height = kScreenHeight, .format = sim::kXrgb8888});
    const std::array output{HostVideoSample{.resource = screen.resource}};
    std::vector<HostVideoSample> surfaces;
    CompositionStreams streams;
    for (const sim::SurfaceHandle surface : MakeStreams(device, state)) {
        CompositionStream& stream = streams.views[0][streams.count];
        const HostRect place = PlaceOf(streams.count);
        // A braced list is evaluated from left to right, so `kind` still sees the old count, and
        // `surface` then increments it. The first stream becomes the main video with surface 1:
        // surface numbers are positions in `surfaces`, counted from one. Both lists must therefore
        // grow in the same order. The source has the size of the destination, so nothing is
        // scaled.
        stream = {.kind = streams.count == 0 ? CompositionStream::kMainVideo : CompositionStream::kPlane,
                  .surface = ++streams.count,
                  .source = {0, 0, place.right - place.left, place.bottom - place.top},
                  .destination = toRecord(place)};
        surfaces.push_back({.resource = surface.resource});
    }
    // Made once and sent again for each frame, so filling the records isn't measured. Surface 1 is
    // the single entry of `output`.
    CompositionCall setOutput = make(SetOutput, CompositionOutput{.target = toRecord(kAll), .surface = 1}),
                    setStreams = make(SetStreams, streams), blit = make(Blt, CompositionRequest{});
    OwnTime(state, bed).MeasureCalls([&] {
        return send(setOutput, output) && send(setStreams, surfaces) && send(blit, {});
    });
}

void OwnTimeToComposeOnDirect3D11(benchmark::State& state) {
    using Table = sim::StreamComposer::Table;
    sim::Testbed bed({.chip = ChipFor(state)});
    sim::Dx11Device& device = bed.OpenDx11();
    sim::StreamComposer composer(device, {.inputWidth = kScreenWidth, .inputHeight = kScreenHeight});
    const Ticket* const output = composer.Output(
        device.CreateSurface({.width = kScreenWidth, .height = kScreenHeight, .format = sim::kArgb8888}));
    std::vector<DxxProcessorStream> streams;
    for (const sim::SurfaceHandle surface : MakeStreams(device, state)) {
        const HostRect place = PlaceOf(streams.size());
        // The size before `push_back` is the index that the new stream will get.
        composer.Set(&Table::SetDestinationRect, static_cast<uint32_t>(streams.size()), 1, &place);
        streams.push_back({.isEnabled = 1, .input = composer.Input(surface)});
    }
    uint32_t frame = 0;
    OwnTime(state, bed).MeasureCalls([&] {
        // All streams carry the same number that `Blit` receives; it increases only after being
        // passed.
        for (DxxProcessorStream& stream : streams) stream.outputIndex = frame;
        return composer.Blit(output, streams, frame++);
    });
}

/// Subtitle pictures that were made for a larger display.
struct Texts {
    // The text pictures above the film. `kManySmall` fills these fields by position, so their
    // order matters. By default a single text is halved in each direction, from 3840x2160 to the
    // full screen.
    int32_t count = 1;
    int32_t width = 3840, height = 2160;
    int32_t shownWidth = kScreenWidth, shownHeight = kScreenHeight;
};

/// Shrinks subtitle pictures, which takes extra steps to keep their edges smooth.
void OwnTimeToScaleText(benchmark::State& state, const sim::Chip& chip, const Texts& texts = {}) {
    using Table = sim::StreamComposer::Table;
    sim::Testbed bed({.chip = chip});
    sim::Dx11Device& device = bed.OpenDx11();
    sim::StreamComposer composer(device, {.inputWidth = kScreenWidth, .inputHeight = kScreenHeight});
    const auto make = [&](int32_t width, int32_t height, uint32_t format) {
        // Braces don't allow a signed variable to narrow to an unsigned field, hence the casts.
        return device.CreateSurface({.width = static_cast<uint32_t>(width),
                                     .height = static_cast<uint32_t>(height),
                                     .format = format});
    };
    const Ticket* const output = composer.Output(make(kScreenWidth, kScreenHeight, sim::kArgb8888));
    std::vector<DxxProcessorStream> streams{
        {.isEnabled = 1, .input = composer.Input(make(kScreenWidth, kScreenHeight, sim::kNv12))}};
    for (int32_t i = 0; i < texts.count; ++i) {
        const auto stream = static_cast<uint32_t>(streams.size());
        // Texts run diagonally, two pixels right for each one down. The last of twelve small ones
        // starts at 1100, 550 and ends at 1200, 650, on the screen. At the default size, a second
        // text would start at 1920, outside it.
        const int32_t left = i * texts.shownWidth, top = left / 2;
        const HostRect place{left, top, left + texts.shownWidth, top + texts.shownHeight};
        composer.Set(&Table::SetAlpha, stream, 1, 1.0f);
        composer.Set(&Table::SetDestinationRect, stream, 1, &place);
        streams.push_back(
            {.isEnabled = 1, .input = composer.Input(make(texts.width, texts.height, sim::kArgb8888))});
    }
    uint32_t frame = 0;
    OwnTime(state, bed).MeasureCalls([&] {
        for (DxxProcessorStream& stream : streams) stream.outputIndex = frame;
        return composer.Blit(output, streams, frame++);
    });
}
BENCHMARK_CAPTURE(OwnTimeToScaleText, Draws, sim::kChip130)->Apply(MeasurePictures);
BENCHMARK_CAPTURE(OwnTimeToScaleText, Kernels, sim::kChip146)->Apply(MeasurePictures);
constexpr Texts kManySmall{12, 500, 500, 100, 100};
BENCHMARK_CAPTURE(OwnTimeToScaleText, DrawsManySmall, sim::kChip130, kManySmall)->Apply(MeasurePictures);
BENCHMARK_CAPTURE(OwnTimeToScaleText, KernelsManySmall, sim::kChip146, kManySmall)->Apply(MeasurePictures);

/// A film with many small text pictures over it, composed to NV12 as for screen recording.
void OwnTimeToLayTextsOnPlanes(benchmark::State& state) {
    constexpr int32_t kSize = 64, kNext = 71;
    using Table = sim::StreamComposer::Table;
    sim::Testbed bed({.chip = ChipFor(state)});
    sim::Dx11Device& device = bed.OpenDx11();
    sim::StreamComposer composer(device, {.inputWidth = kScreenWidth, .inputHeight = kScreenHeight});
    const Ticket* const output =
        composer.Output(device.CreateSurface({.width = kScreenWidth, .height = kScreenHeight}));
    std::vector<DxxProcessorStream> streams{
        {.isEnabled = 1,
         .input = composer.Input(device.CreateSurface({.width = kScreenWidth, .height = kScreenHeight}))}};
    for (int32_t i = 0; i < state.range(0); ++i) {
        const auto stream = static_cast<uint32_t>(streams.size());
        // Texts are 71 pixels apart, which leaves gaps of 7. The remainder keeps `left` at 1855 or
        // less, so a text ends by 1919. Text 14 is at 994, 0; text 25 begins the next line at
        // 1775, 71, and text 27 wraps around to 61, 71.
        const int32_t left = i * kNext % (kScreenWidth - kSize), top = i / 25 * kNext;
        const HostRect place{left, top, left + kSize, top + kSize};
        composer.Set(&Table::SetAlpha, stream, 1, 1.0f);
        composer.Set(&Table::SetDestinationRect, stream, 1, &place);
        streams.push_back({.isEnabled = 1,
                           .input = composer.Input(device.CreateSurface(
                               {.width = kSize, .height = kSize, .format = sim::kArgb8888}))});
    }
    constexpr uint32_t kUsualFilm = 8;  // BT.709, with chroma at the left pixels
    composer.Set(&Table::SetOutputColorSpace, kUsualFilm);
    uint32_t frame = 0;
    OwnTime(state, bed).MeasureCalls([&] {
        for (DxxProcessorStream& stream : streams) stream.outputIndex = frame;
        return composer.Blit(output, streams, frame++);
    });
}
BENCHMARK(OwnTimeToLayTextsOnPlanes)
    ->ArgNames({"texts", "kernels"})
    ->ArgsProduct({{1, 15}, {0, 1}})
    ->Apply(MeasurePictures);

// Gives both composition benchmarks the same six rows. The names and values follow the order in
// which `range(0)` and `range(1)` are read.
void MeasureFrames(benchmark::internal::Benchmark* rows) {
    rows->ArgNames({"streams", "kernels"})->ArgsProduct({{1, 3, 8}, {0, 1}})->Apply(MeasurePictures);
}
BENCHMARK(OwnTimeToComposeOnDirect3D9)->Apply(MeasureFrames);
BENCHMARK(OwnTimeToComposeOnDirect3D11)->Apply(MeasureFrames);

}  // namespace
