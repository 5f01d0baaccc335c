#pragma once

#include <bitset>
#include <cstdint>
#include <optional>
#include <string_view>

#include "gpu/instruments/perf_events.h"

namespace mmd {

/// Which sections or events a thread trace records, and when it has to be paused and resumed for that.
/// Sections can be nested, also in themselves.
class TraceSelection {
public:
    enum class Of { Sections, Events };

    /// Reads numbers between spaces, commas or semicolons. Nothing if one isn't a section or an event.
    static std::optional<TraceSelection> Parse(std::string_view list, Of what);

    enum class Change { None, Pause, Resume };

    // These say what to do with the trace when work begins or ends.
    Change EnterSection(uint32_t section);
    Change LeaveSection(uint32_t section);
    Change BeginEvent(uint32_t event) const;
    Change EndEvent(uint32_t event) const;

private:
    static constexpr uint32_t kEvents = 357;  ///< their numbers are lower

    std::bitset<kPerfSections> sections_;
    std::bitset<kEvents> events_;
    uint32_t activeSection_ = 0;  ///< the selected section that is being recorded
    uint32_t depth_ = 0;          ///< how often the active section has been entered; 0: none is active
};

}  // namespace mmd
