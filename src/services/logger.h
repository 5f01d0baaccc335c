#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

#include "platform/event_log.h"
#include "platform/sync.h"

namespace mmd {

class Settings;

/// Collects the trace points that the settings switch on and hands them to the system's event log in batches.
/// Trace points find the one that exists; without one they do nothing.
class Logger {
public:
    /// As many records wait for the event log. When one more comes, the oldest goes, or, if the settings say
    /// so, all are reported at once.
    static constexpr size_t kCapacity = 2048;

    /// Opens the event log. If that fails, every record is dropped.
    Logger();
    /// Reports the records that still wait.
    ~Logger();
    Logger(const Logger&) = delete;
    Logger& operator=(const Logger&) = delete;

    /// Switches trace categories on and off, if the settings name any levels.
    void ApplySettings(const Settings& settings);

    /// Records the place of a trace point.
    void Log(uint32_t fileId, uint32_t line) noexcept;
    /// Reports the records that wait.
    void Flush() noexcept;

private:
    struct Record {
        uint32_t fileId;
        uint32_t line;
    };

    std::vector<std::byte> PackRecords();
    void Report(std::vector<std::byte> batch);

    const std::unique_ptr<platform::EventLog> eventLog_;
    platform::Mutex lock_;
    bool emptyOnFull_ = false;
    std::array<Record, kCapacity> records_{};  ///< a ring
    size_t first_ = 0;
    size_t count_ = 0;
};

/// The logger of the attached library; null while there is none.
Logger* GetLogger();

/// What an event in the system's log stands for.
enum class LogEventLevel : uint32_t { Error = 0, Warning = 1, Information = 2 };
void ReportLogEvent(platform::EventLog& log, LogEventLevel level, std::vector<std::byte> data);

}  // namespace mmd
