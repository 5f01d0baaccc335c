#include "gpu/instruments/trace_selection.h"

#include <charconv>

namespace mmd {

/// Reads the numbers in a list. Returns nothing if one of them is too large or isn't a number.
std::optional<TraceSelection> TraceSelection::Parse(std::string_view list, Of what) {
    constexpr std::string_view kSeparators = " ,;";
    TraceSelection selection;
    const uint32_t limit = what == Of::Sections ? kPerfSections : kEvents;
    for (size_t at = 0; (at = list.find_first_not_of(kSeparators, at)) != list.npos;) {
        uint32_t id = limit;
        std::from_chars(list.data() + at, list.data() + list.size(), id);
        if (id >= limit) return {};
        if (what == Of::Sections) {
            selection.sections_.set(id);
        } else {
            selection.events_.set(id);
        }
        at = list.find_first_of(kSeparators, at);
        if (at == list.npos) break;
    }
    return selection;
}

/// Says what to do with the trace when a section begins: a selected one resumes it, and is recorded with all
/// sections in it. Other sections pause it.
TraceSelection::Change TraceSelection::EnterSection(uint32_t section) {
    if (section >= kPerfSections) return Change::None;
    const bool isRecording = depth_ != 0;
    if (!sections_[section]) return isRecording ? Change::None : Change::Pause;
    if (!isRecording) {
        activeSection_ = section;
        depth_ = 1;
        return Change::Resume;
    }
    if (activeSection_ == section) ++depth_;  // it is nested in itself
    return Change::None;
}

/// Says what to do with the trace when a section ends: pause it, unless an outer one is recorded.
TraceSelection::Change TraceSelection::LeaveSection(uint32_t section) {
    if (section >= kPerfSections) return Change::None;
    if (sections_[section]) {
        if (depth_ == 0 || activeSection_ != section) return Change::None;  // it lies in the recorded section
        --depth_;
    }
    return depth_ == 0 ? Change::Pause : Change::None;
}

/// Says what to do with the trace when work begins: selected work resumes it, and other work pauses it. In a
/// recorded section, all work is recorded.
TraceSelection::Change TraceSelection::BeginEvent(uint32_t event) const {
    if (event >= kEvents || depth_ != 0) return Change::None;
    return events_[event] ? Change::Resume : Change::Pause;
}

/// Says what to do with the trace when work ends: pause it, unless a whole section is recorded.
TraceSelection::Change TraceSelection::EndEvent(uint32_t event) const {
    return event < kEvents && depth_ == 0 ? Change::Pause : Change::None;
}

}  // namespace mmd
