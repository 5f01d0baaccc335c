#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace mmd::platform {

enum class Severity { Error, Warning, Information };

/// An entry of the event log.
struct LogEvent {
    std::string source{};
    Severity severity = Severity::Error;
    uint16_t category = 0;
    uint32_t id = 0;
    std::string text{};
    std::vector<std::byte> data{};
};

/// The system's event log. Events that can't be written are lost.
class EventLog {
public:
    static std::unique_ptr<EventLog> Open(std::string source);
    /// Writes an event. Its source becomes that of the log.
    void Report(LogEvent event);

private:
    explicit EventLog(std::string source) : source_(std::move(source)) {}

    std::string source_;
};

/// Shows a line in the debugger. The caller adds the line end.
void DebugOutput(std::string_view line);

}  // namespace mmd::platform
