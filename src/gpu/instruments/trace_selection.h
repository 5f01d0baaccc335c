#pragma once

#include <bitset>
#include <cstdint>
#include <optional>
#include <string_view>

#include "gpu/instruments/perf_events.h"

namespace mmd {

/// What thread traces record: the sections or the events of a list. A section may contain others and itself.
class TraceSelection {
public:
    enum class Of { Sections, Events };

    /// Numbers between spaces, commas or semicolons. Empty when one of them is no section or event.
    static std::optional<TraceSelection> Parse(std::string_view list, Of what);

    enum class Change { None, Pause, Resume };

    // What to do with the trace when work begins and ends.
    Change EnterSection(uint32_t section);
    Change LeaveSection(uint32_t section);
    Change BeginEvent(uint32_t event) const;
    Change EndEvent(uint32_t event) const;

private:
    static constexpr uint32_t kEvents = 357;

    std::bitset<kPerfSections> sections_;
    std::bitset<kEvents> events_;
    uint32_t activeSection_ = 0;
    uint32_t depth_ = 0;  ///< how often the active section has been entered; 0: none is active
};

}  // namespace mmd
