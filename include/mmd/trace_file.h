#pragma once

#include <cstdint>

/// Thread traces, in files that end in ".ttmm" and on the way to a trace host: the header, an entry for each
/// shader engine, then the data of the first engine, the second and so on. A trace host gets the size of all
/// that first, in 32 bits, at its port 4321.
namespace mmd {

inline constexpr uint16_t kTraceHostPort = 4321;

struct TraceFileHeader {
    uint32_t magic = 0x4D4D5454;  ///< "TTMM"
    uint32_t size = 0;            ///< with the entries
    uint32_t headerVersion = 28;
    uint32_t word12 = 1;
    uint32_t engines = 0;
    uint32_t entrySize = 16;
    uint32_t formatVersion = 747;
    uint32_t family = 0;
    uint32_t frame = 0;
};
static_assert(sizeof(TraceFileHeader) == 36);

struct TraceFileEngine {
    uint32_t offset = 0;  ///< of the data, from the start of the file
    uint32_t bytes = 0;
    uint32_t targetUnit = 0;
    uint32_t targetArray = 0;
};
static_assert(sizeof(TraceFileEngine) == 16);

/// What the markers in the data stand for. A marker has its kind in the upper four bits.
enum class TraceMarker : uint32_t {
    SubmissionBegin = 0,  ///< these two carry the event
    SubmissionEnd = 1,
    SectionBegin = 2,  ///< these two the section
    SectionEnd = 3,
    EngineClock = 4,
    Flush = 5,
    BlitBegin = 6,
    BlitEnd = 7,
};

constexpr uint32_t MakeTraceMarker(TraceMarker kind, uint32_t value) {
    return static_cast<uint32_t>(kind) << 28 | (value & 0x0FFFFFFF);
}

}  // namespace mmd
