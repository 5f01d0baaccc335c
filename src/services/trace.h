#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <source_location>
#include <string_view>

namespace mmd {

/// What a trace point is about. Settings switch on groups of categories, which are ranges of these numbers
/// (log_levels.cpp). So a number never changes, and new ones are only logged if a group has them.
enum class TraceCategory : uint8_t {
    VideoProcessing = 1,
    Motion = 5,  ///< the search for motion, and arguments that a kernel refuses
    Jobs = 16,   ///< jobs of tools, and frame rate conversion
    Compute = 18,
    Decoding = 24,
    JpegDecoding = 25,
    Queuing = 27,  ///< there was no memory to queue an event
    Encoding = 28,
    ProcessorFrames = 34,  ///< frames of Direct3D 11 video processors
    DisplayPlanes = 38,
    Underlay = 39,        ///< video below the desktop's picture
    Commands = 41,        ///< command writer, job context and packet writer
    ConstantBlocks = 47,  ///< blocks of GPU memory for programs' constants
    HostObjects = 48,     ///< synchronisation objects of the host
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
    Tables = 67,  ///< not used by any trace point
    DemoLogo = 75,
    Bindings = 76,  ///< surfaces and buffers that GPU programs use
    Performance = 77,
    CommandScopes = 79,
    Encoders = 82,  ///< requests of applications to encoders
    Surfaces = 95,
    Objects = 99,
    Arguments = 100,  ///< invalid arguments and counts, and the device framework
    Policies = 101,   ///< a surface that the host has filled wasn't found
    FeatureTables = 103,
    CapabilityRequests = 104,
};

inline constexpr uint32_t kTraceCategoryCount = 105;

/// The number of a source file in the event log: a hash of its path, relative to the project's root.
constexpr uint32_t SourceFileId(std::string_view path) {
    uint32_t hash = 2166136261;
    for (const char letter : path) hash = (hash ^ static_cast<uint8_t>(letter)) * 16777619;
    return hash;
}

namespace detail {
/// Whether errors of a category are switched on. Set when settings are read.
extern constinit std::array<std::atomic<bool>, kTraceCategoryCount> traceEnabled;
void RecordTrace(const std::source_location& place) noexcept;
}  // namespace detail

/// Whether trace points of this category are switched on.
inline bool IsTraced(TraceCategory category) noexcept {
    return detail::traceEnabled[static_cast<size_t>(category)].load(std::memory_order_relaxed);
}

/// Logs that something failed or was unexpected here, if the category is switched on. The system's event log
/// gets the source file and line, and no text.
inline void TraceFailure(TraceCategory category,
                         const std::source_location& place = std::source_location::current()) noexcept {
    if (IsTraced(category)) [[unlikely]] {
        detail::RecordTrace(place);
    }
}

}  // namespace mmd
