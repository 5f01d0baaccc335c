#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace mmd::platform {

enum class Severity { Error, Warning, Information };

struct LogEvent {
    std::string source{};
    Severity severity = Severity::Error;
    uint16_t category = 0;
    uint32_t id = 0;
    std::string text{};
    std::vector<std::byte> data{};
};

/// The system's log of events. What can't be written is dropped.
class EventLog {
public:
    static std::unique_ptr<EventLog> Open(std::string source);
    /// The event's source is that of the log.
    void Report(LogEvent event);

private:
    explicit EventLog(std::string source) : source_(std::move(source)) {}

    std::string source_;
};

/// Shows a line to whoever debugs the process. The text brings its own line end.
void DebugOutput(std::string_view line);

}  // namespace mmd::platform
