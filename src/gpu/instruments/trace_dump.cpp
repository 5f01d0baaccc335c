#include "gpu/instruments/trace_dump.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <span>

#include "platform/clock.h"
#include "platform/files.h"
#include "platform/socket.h"

namespace mmd {
namespace {

/// Time of the last dump, in ms.
constinit std::atomic<int64_t> lastDumpTime = 0;

/// Returns the time of day in ms or, if a dump has that time already, the first later one. So each dump has a
/// time of its own, also if several threads ask at once.
int64_t TakeDumpTime() {
    const int64_t now = platform::TimeOfDayMs();
    int64_t last = lastDumpTime;
    while (!lastDumpTime.compare_exchange_weak(last, std::max(now, last + 1))) {
    }
    return std::max(now, last + 1);
}

}  // namespace

/// Returns the header and the engines' records, with the sizes and offsets that follow from the data.
std::vector<std::byte> TraceDump::MakeHeader() const {
    std::vector<std::byte> bytes(sizeof(TraceFileHeader) + engines.size() * sizeof(TraceFileEngine));
    TraceFileHeader file = header;
    file.size = static_cast<uint32_t>(bytes.size());
    file.engines = static_cast<uint32_t>(engines.size());
    std::memcpy(bytes.data(), &file, sizeof(file));
    TraceFileEngine entry{.offset = file.size, .targetUnit = targetUnit, .targetArray = targetArray};
    size_t at = sizeof(file);
    for (const auto& data : engines) {
        entry.bytes = static_cast<uint32_t>(data.size());
        std::memcpy(&bytes[at], &entry, sizeof(entry));
        entry.offset += entry.bytes;
        at += sizeof(entry);
    }
    return bytes;
}

bool TraceDump::Save(const std::string& path) const {
    auto file = platform::File::Open(path, platform::Mode::Create);
    if (!file) return false;
    const bool isWhole = file->Write(MakeHeader()) &&
                         std::ranges::all_of(engines, [&](const auto& data) { return file->Write(data); });
    if (!isWhole) platform::RemoveFile(path);  // the disk is full
    return isWhole;
}

/// Sends the number of bytes, and then all of them.
bool TraceDump::Send(platform::Connection& traceHost) const {
    const std::vector<std::byte> head = MakeHeader();
    size_t bytes = head.size();
    for (const auto& data : engines) bytes += data.size();
    const auto total = static_cast<uint32_t>(bytes);
    const auto send = [&](std::span<const std::byte> data) { return traceHost.Send(data) == data.size(); };
    return send(std::as_bytes(std::span(&total, 1))) && send(head) && std::ranges::all_of(engines, send);
}

std::string MakeTraceFileName(uint32_t frame, std::optional<uint32_t> job) {
    std::string name = job ? "mmd_separate_tt" : "mmd_solid_tt";  // "tt": thread trace
    name += "_frame=" + std::to_string(static_cast<int32_t>(frame));
    if (job) name += "_sid=" + std::to_string(*job);
    return name + "_time=" + std::to_string(static_cast<uint32_t>(TakeDumpTime())) + ".ttmm";
}

}  // namespace mmd
