#include <algorithm>
#include <benchmark/benchmark.h>
#include <chrono>
#include <cstring>
#include <memory>

#include "simulator/gpu/engines/message_view.h"
#include "simulator/gpu/engines/streams.h"
#include "simulator/gpu/engines/video_engine.h"
#include "simulator/host/testbed.h"
#include "simulator/player/clip.h"

namespace {

using Clock = std::chrono::steady_clock;

size_t BitstreamBytes(const sim::Clip::Picture& picture) {
    const sim::PictureBuffers& buffers = picture.buffers;
    return std::ranges::find(buffers, sim::BufferKind::Bitstream, &sim::PictureBuffer::kind)->data.size();
}

/// Reports each picture as decoded and leaves it at that: real decoding would empty the processor's caches,
/// and the benchmark would measure how they fill again.
class QuickEngine : public sim::VideoEngine {
public:
    void Run(sim::Work& work) override {
        std::span<std::byte> message, feedback;
        for (const sim::EngineBuffer& buffer : sim::ReadDecodeJob(work)) {
            if (buffer.use == sim::EngineBuffer::Message) message = work.ResolveRest(buffer.address);
            if (buffer.use == sim::EngineBuffer::Feedback) feedback = work.ResolveRest(buffer.address);
        }
        const auto view = sim::MessageView::Open(message);
        if (feedback.empty() || !view) return;
        constexpr uint32_t kItems = 44;  // the other layouts begin with their size
        const uint32_t number = view->FeedbackNumber();
        std::memcpy(&feedback[sim::ReadU32(feedback, 0) == kItems ? 12 : 4], &number, sizeof number);
    }
};

/// What reading the clock takes. Each callback that the host measures costs the library about as much.
std::chrono::duration<double> ClockTime() {
    constexpr int kReadings = 10000;
    const auto start = Clock::now();
    for (int i = 1; i < kReadings; ++i) benchmark::DoNotOptimize(Clock::now());
    return (Clock::now() - start) / double{kReadings};
}

/// The library's part of one steady picture, from begin to end, against a copy of its bitstream. The host's
/// and the GPU's time doesn't count. Both find the processor's caches as the GPU's work leaves them.
void DecodePicture(benchmark::State& state, const char* name, const sim::Chip& chip) {
    const sim::Clip film = sim::OpenClip(name);
    sim::Testbed bed({.chip = chip});
    bed.gpu.SetEngine(sim::Engine::Decode, std::make_unique<QuickEngine>());
    sim::Dx9Device& device = bed.OpenDx9();
    const sim::Clip::Picture& picture = film.pictures[0];  // the largest
    sim::VideoDecoder decoder(device, film.stream, picture.width, picture.height);
    const sim::SurfaceHandle target = device.CreateSurface({.width = picture.width,
                                                            .height = picture.height,
                                                            .format = film.stream.format,
                                                            .use = sim::Use::DecodeTarget});
    const auto descriptions = decoder.Fill(picture.buffers);
    const auto decode = [&] {
        return decoder.Begin(target) == 0 && decoder.Execute(descriptions) == 0 && decoder.End() == 0;
    };
    bed.journal.recording = false;
    constexpr int kUntilSteady = 20;
    for (int i = 0; i < kUntilSteady; ++i) {
        if (!decode()) return state.SkipWithError("The picture was refused");
    }

    bed.journal.calls.clear();
    bed.journal.recording = true;
    decode();
    const auto measuring = ClockTime() * bed.journal.calls.size();
    bed.journal.recording = false;

    std::vector<std::byte> copy(BitstreamBytes(picture));
    const std::vector<std::byte> source(copy.size());
    std::chrono::duration<double> copying{};
    std::chrono::duration<double> decoding{};
    for (auto _ : state) {
        const auto outside = bed.journal.TimeInCallbacks();
        const auto start = Clock::now();
        decode();
        const auto total = Clock::now() - start;
        const std::chrono::duration<double> own =
            total - (bed.journal.TimeInCallbacks() - outside) - measuring;
        state.SetIterationTime(own.count());
        decoding += own;

        const auto copyStart = Clock::now();
        std::memcpy(copy.data(), source.data(), copy.size());
        benchmark::ClobberMemory();
        copying += Clock::now() - copyStart;
    }
    state.counters["bitstream"] = static_cast<double>(copy.size());
    state.counters["copies"] = decoding / copying;
}
void Measure(benchmark::internal::Benchmark* row) {
    row->UseManualTime()->Iterations(20000)->Unit(benchmark::kNanosecond);
}
BENCHMARK_CAPTURE(DecodePicture, H264, "h264_1080p.h264", sim::kChip130)->Apply(Measure);
BENCHMARK_CAPTURE(DecodePicture, Vp9, "vp9_main.vp9", sim::kChip146)->Apply(Measure);
BENCHMARK_CAPTURE(DecodePicture, Av1, "av1_main.av1", sim::kChip146)->Apply(Measure);
/// Its patterns are made anew for each picture.
BENCHMARK_CAPTURE(DecodePicture, Av1WithGrain, "av1_grain.av1", sim::kChip146)->Apply(Measure);

}  // namespace
