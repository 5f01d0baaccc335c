#include <benchmark/benchmark.h>
#include <cstring>
#include <memory>

#include "bench/own_time.h"
#include "simulator/gpu/engines/message_view.h"
#include "simulator/gpu/engines/streams.h"
#include "simulator/gpu/engines/video_engine.h"
#include "simulator/host/testbed.h"
#include "simulator/player/clip.h"

namespace {

/// A decode engine that only reports each picture as decoded. Real decoding would evict the library's data
/// from the CPU's caches, and the benchmark would mostly measure cache misses.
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

/// A whole picture, from the call that begins it to the one that ends it.
void OwnTimeToDecode(benchmark::State& state, const char* name, const sim::Chip& chip) {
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
    mmd::OwnTime(state, bed).MeasureCalls(decode);
}
BENCHMARK_CAPTURE(OwnTimeToDecode, H264, "h264_1080p.h264", sim::kChip130)->Apply(mmd::MeasurePictures);
BENCHMARK_CAPTURE(OwnTimeToDecode, Vp9, "vp9_main.vp9", sim::kChip146)->Apply(mmd::MeasurePictures);
BENCHMARK_CAPTURE(OwnTimeToDecode, Av1, "av1_main.av1", sim::kChip146)->Apply(mmd::MeasurePictures);
/// The library generates new film grain for each picture.
BENCHMARK_CAPTURE(OwnTimeToDecode, Av1WithGrain, "av1_grain.av1", sim::kChip146)->Apply(mmd::MeasurePictures);

}  // namespace
