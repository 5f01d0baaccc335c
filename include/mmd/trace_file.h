#pragma once

#include <cstdint>

/// Thread traces: records of what the GPU's shader engines do. They are files that end in ".ttmm", or are
/// sent to a trace host: first the header, then an entry for each engine, then the data of each engine. A
/// trace host listens at TCP port 4321, and gets the size of all that first, in 32 bits.
namespace mmd {

inline constexpr uint16_t kTraceHostPort = 4321;

/// The start of a trace.
struct TraceFileHeader {
    uint32_t magic = 0x4D4D5454;  ///< "TTMM"
    uint32_t size = 0;            ///< bytes of the header and all entries
    uint32_t headerVersion = 28;
    uint32_t word12 = 1;
    uint32_t engines = 0;          ///< number of entries
    uint32_t entrySize = 16;       ///< bytes of an entry
    uint32_t formatVersion = 747;  ///< of the engines' data
    uint32_t family = 0;           ///< GPU family
    uint32_t frame = 0;            ///< number of the frame that was traced
};
static_assert(sizeof(TraceFileHeader) == 36);

/// A shader engine, and where its data lie.
struct TraceFileEngine {
    uint32_t offset = 0;  ///< bytes from the start of the trace
    uint32_t bytes = 0;
    uint32_t targetUnit = 0;   ///< shader unit that was traced in detail
    uint32_t targetArray = 0;  ///< shader array of that unit
};
static_assert(sizeof(TraceFileEngine) == 16);

/// Markers that the library writes into the data, so that tools can match it with commands. The upper four
/// bits of a marker are its kind.
enum class TraceMarker : uint32_t {
    SubmissionBegin = 0,  ///< of a submission; value: number of its event
    SubmissionEnd = 1,    ///< the same
    SectionBegin = 2,     ///< of a part of a submission; value: its number
    SectionEnd = 3,       ///< the same
    EngineClock = 4,      ///< value: clock of the shader units
    Flush = 5,
    BlitBegin = 6,
    BlitEnd = 7,
};

/// A marker with the lower 28 bits of `value`.
constexpr uint32_t MakeTraceMarker(TraceMarker kind, uint32_t value) {
    return static_cast<uint32_t>(kind) << 28 | (value & 0x0FFFFFFF);
}

}  // namespace mmd
