#include "platform/event_log.h"

#include <array>
#include <ctime>
#include <span>
#include <unistd.h>

#include "platform/clock.h"
#include "platform/files.h"
#include "platform/machine.h"
#include "platform/no_throw.h"

extern const unsigned mmdSourcesChecksum;  // generated: src/CMakeLists.txt

namespace mmd::platform {

namespace {

std::string_view NameOf(Severity severity) {
    switch (severity) {
        case Severity::Warning: return "warning";
        case Severity::Information: return "information";
        case Severity::Error: break;
    }
    return "error";
}

/// Formats an event as a line of text, with its data in hexadecimal and the checksum of the library's
/// sources.
std::string LineOf(const LogEvent& event) {
    const std::time_t seconds = TimeOfDayMs() / 1000;
    std::tm utc{};
    gmtime_r(&seconds, &utc);
    std::array<char, 32> time{};
    std::strftime(time.data(), time.size(), "%Y-%m-%dT%H:%M:%SZ", &utc);

    std::string line = time.data();
    line.append(" ").append(event.source).append(" ").append(NameOf(event.severity));
    line += " category=" + std::to_string(event.category) + " id=" + std::to_string(event.id);
    line.append(" \"").append(event.text).append("\" ");
    constexpr std::string_view kDigits = "0123456789abcdef";
    for (const std::byte value : event.data) {
        line += kDigits[std::to_integer<size_t>(value >> 4)];
        line += kDigits[std::to_integer<size_t>(value & std::byte{15})];
    }
    return line += ' ' + std::to_string(mmdSourcesChecksum) + '\n';
}

}  // namespace

std::unique_ptr<EventLog> EventLog::Open(std::string source) {
    return OrNothing([&] { return std::unique_ptr<EventLog>(new EventLog(std::move(source))); });
}

/// Reports an event to the function in the machine's description (machine.h), or else appends it to a file in
/// the temporary folder.
void EventLog::Report(LogEvent event) {
    OrNothing([&] {
        event.source = source_;
        if (const auto listener = MachineInForce()->onEvent) return listener(event);
        // Each event is written at once at the end of the file, so several processes can share it.
        const std::string line = LineOf(event);
        if (auto file = File::Open(PathOf(Place::Temporary) + "mmd-events.log", Mode::Join))
            file->Write(std::as_bytes(std::span(line)));
    });
}

/// Prints a line to the function in the machine's description, or else to stderr.
void DebugOutput(std::string_view line) {
    OrNothing([&] {
        if (const auto listener = MachineInForce()->onDebugOutput) return listener(line);
        [[maybe_unused]] const ssize_t written = write(STDERR_FILENO, line.data(), line.size());
    });
}

}  // namespace mmd::platform
