#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <source_location>
#include <string_view>

namespace mmd {

/// What a trace point is about. Levels are switched on for groups of categories.
enum class TraceCategory : uint8_t {
    VideoProcessing = 1,
    Motion = 5,  ///< the search for it, and arguments that a kernel refuses
    Jobs = 16,   ///< also the frame rate's
    Compute = 18,
    Decoding = 24,
    JpegDecoding = 25,
    Queuing = 27,  ///< allocation failures while queuing events
    Encoding = 28,
    ProcessorFrames = 34,  ///< of Direct3D 11
    DisplayPlanes = 38,
    Underlay = 39,
    Commands = 41,  ///< command writer, job context and packet writer
    ConstantBlocks = 47,
    HostObjects = 48,  ///< synchronisation objects of the host
    CapabilityEvents = 49,
    CapabilityValues = 51,  ///< modes that a provider doesn't know, and limits of streams
    CapabilityModel = 52,
    CapabilityEngine = 55,
    Threads = 56,  ///< queues, threads and events
    System = 57,   ///< sockets, files and the software-counter timer
    Settings = 58,
    Json = 60,
    AdapterQueries = 61,
    Events = 65,
    Tables = 67,
    DemoLogo = 75,
    Bindings = 76,
    Performance = 77,
    CommandScopes = 79,
    Encoders = 82,  ///< what applications ask of encoders
    Surfaces = 95,
    Objects = 99,
    Arguments = 100,  ///< bad arguments and counts, and the device framework
    Policies = 101,
    FeatureTables = 103,
    CapabilityRequests = 104,
};

inline constexpr uint32_t kTraceCategoryCount = 105;

/// How the event log names a source file: a hash of its path from the project's root.
constexpr uint32_t SourceFileId(std::string_view path) {
    uint32_t hash = 2166136261;
    for (const char letter : path) hash = (hash ^ static_cast<uint8_t>(letter)) * 16777619;
    return hash;
}

namespace detail {
/// Whether a category's error level is switched on; worked out when settings are applied.
extern constinit std::array<std::atomic<bool>, kTraceCategoryCount> traceEnabled;
void RecordTrace(const std::source_location& place) noexcept;
}  // namespace detail

/// Notes that something failed or was not as expected. The event log gets the source file and line, no text.
inline void TracePoint(TraceCategory category,
                       const std::source_location& place = std::source_location::current()) noexcept {
    if (detail::traceEnabled[static_cast<size_t>(category)].load(std::memory_order_relaxed)) [[unlikely]] {
        detail::RecordTrace(place);
    }
}

}  // namespace mmd
