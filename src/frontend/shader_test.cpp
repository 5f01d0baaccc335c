#include "frontend/shader_test.h"

#include <array>
#include <cstdio>
#include <cstring>
#include <vector>

#include "capability/queue_pause.h"
#include "gpu/instruments/perf_monitor.h"
#include "module/adapter_core.h"
#include "module/device_base.h"
#include "platform/files.h"
#include "services/bytes.h"
#include "services/settings.h"
#include "videoproc/jobs/job_executor.h"

namespace mmd {
namespace {

/// For tools that compare programs: how long the last submission took.
void WriteTime(const GpuDevice& device) {
    if (device.Adapter().GetSettings().GetValue(Setting::SubmitOnDraw) != 1) return;
    auto file = platform::File::Open(
        platform::PathOf(platform::Place::ShaderResults) + "ShaderTestResults.txt", platform::Mode::Append);
    if (!file) return;
    std::array<char, 32> text{};
    const double milliseconds = device.GetPerfMonitor().LastSubmissionSeconds() * 1000;
    std::snprintf(text.data(), text.size(), "%6f ms\n", milliseconds);
    file->Write(std::as_bytes(std::span(text.data(), std::strlen(text.data()))));
}

/// What a job gets of the application's block: whole words, unless it needs less than one.
size_t CountBytes(GpuDevice& device, uint32_t job, size_t surfaces, const void* data,
                  std::optional<size_t> dataBytes) {
    if (!data) return 0;
    const size_t least = ShortBlockBytes(job);
    if (!dataBytes) return least != 0 ? least : CountJobWords(device, job, surfaces, data) * sizeof(uint32_t);
    return least != 0 && *dataBytes >= least ? *dataBytes : *dataBytes - *dataBytes % sizeof(uint32_t);
}

}  // namespace

bool RunShaderTest(GpuDevice& device, uint32_t job, std::span<VideoSurface* const> surfaces, void* data,
                   std::optional<size_t> dataBytes, uint32_t repeats) {
    const QueuePause pause(device);
    const size_t bytes = CountBytes(device, job, surfaces.size(), data, dataBytes);
    // The application's words may lie at any address.
    std::vector<uint32_t> words(DivideUp(bytes, sizeof(uint32_t)));
    if (bytes != 0) std::memcpy(words.data(), data, bytes);
    std::vector<uint32_t> results = words;
    bool isDone = true;
    for (uint32_t i = 0; i < repeats && isDone; ++i) {
        results = words;  // some jobs write over them
        isDone =
            ExecuteJob({.device = device, .id = job, .surfaces = surfaces, .words = results}) == Status::Ok;
    }
    if (bytes != 0) std::memcpy(data, results.data(), bytes);
    WriteTime(device);
    return isDone;
}

}  // namespace mmd
