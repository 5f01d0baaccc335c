#include "frontend/shader_test.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstring>
#include <vector>

#include "capability/queue_pause.h"
#include "gpu/instruments/perf_monitor.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "platform/files.h"
#include "services/bytes.h"
#include "services/settings.h"
#include "videoproc/jobs/job_executor.h"

namespace mmd {
namespace {

/// Appends the GPU time of the job's last command sequence to a file, for tools that compare programs. Only
/// with the setting SubmitOnDraw, which has each sequence submitted and measured on its own.
void WriteTime(const GpuDevice& device) {
    if (SettingsOf(device).GetValue(Setting::SubmitOnDraw) != 1) return;
    auto file = platform::File::Open(
        platform::PathOf(platform::Place::ShaderResults) + "ShaderTestResults.txt", platform::Mode::Append);
    if (!file) return;
    std::array<char, 32> text{};
    const double milliseconds = device.GetPerfMonitor().LastSubmissionSeconds() * 1000;
    std::snprintf(text.data(), text.size(), "%6f ms\n", milliseconds);
    file->Write(std::as_bytes(std::span(text.data(), std::strlen(text.data()))));
}

/// Returns how many bytes of the tool's words the job gets.
size_t CountBytes(uint32_t job, size_t surfaces, const ShaderTestWords& words) {
    if (!words.data) return 0;
    // Some jobs only use the first bytes of a single word, such as two for `Shader::Bob`. For others this is
    // 0.
    const size_t least = CountWordBytes(job);
    // If the tool doesn't say how many it has, the job gets what it needs.
    if (!words.bytes) return least != 0 ? least : CountJobWords(job, surfaces, words.data) * sizeof(uint32_t);
    const bool mayEndInWord = least != 0 && *words.bytes >= least;
    return mayEndInWord ? *words.bytes : *words.bytes - *words.bytes % sizeof(uint32_t);
}

/// Returns the job's words to the tool. Without a place for answers only changed bytes are written back,
/// since the tool's own words may lie in constant memory, and most jobs change none.
void Answer(const ShaderTestWords& words, std::span<const std::byte> given,
            std::span<const std::byte> results) {
    if (!words.answers.empty()) {
        std::ranges::copy(results.first(std::min(results.size(), words.answers.size())),
                          words.answers.begin());
        return;
    }
    auto* const data = static_cast<std::byte*>(const_cast<void*>(words.data));
    for (size_t i = 0; i < results.size(); ++i)
        if (results[i] != given[i]) data[i] = results[i];
}

}  // namespace

bool RepeatVideoJob(GpuDevice& device, uint32_t job, std::span<VideoSurface* const> surfaces,
                    const ShaderTestWords& words, uint32_t repeats) {
    const QueuePause pause(device);
    const size_t bytes = CountBytes(job, surfaces.size(), words);
    // Copied, since the tool's words may be unaligned.
    std::vector<uint32_t> given(DivideUp(bytes, sizeof(uint32_t)));
    if (bytes != 0) std::memcpy(given.data(), words.data, bytes);
    std::vector<uint32_t> results = given;
    bool isDone = true;
    for (uint32_t i = 0; i < repeats && isDone; ++i) {
        results = given;  // some jobs write over them
        isDone =
            ExecuteJob({.device = device, .id = job, .surfaces = surfaces, .words = results}) == Status::Ok;
    }
    Answer(words, std::as_bytes(std::span(given)).first(bytes),
           std::as_bytes(std::span(results)).first(bytes));
    WriteTime(device);
    return isDone;
}

}  // namespace mmd
