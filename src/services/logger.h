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

/// Collects the trace points that the settings have switched on, and writes them to the system's event log in
/// batches. Trace points use the process's logger, and do nothing without one.
class Logger {
public:
    /// How many records can wait for the event log. If there is one more, the oldest is dropped or, if a
    /// setting says so, all are reported at once.
    static constexpr size_t kCapacity = 2048;

    /// Opens the event log. If that fails, all records are dropped.
    Logger();
    /// Reports the records that are still waiting.
    ~Logger();
    Logger(const Logger&) = delete;
    Logger& operator=(const Logger&) = delete;

    /// Switches the trace points of each category on or off, if the settings contain `DebugLogLevels`.
    void ApplySettings(const Settings& settings);

    /// Records where a trace point is.
    void Log(uint32_t fileId, uint32_t line) noexcept;
    /// Reports all records that are waiting.
    void Flush() noexcept;

private:
    /// A trace point that was reached.
    struct Record {
        uint32_t fileId;  ///< see `SourceFileId`
        uint32_t line;
    };

    std::vector<std::byte> PackRecords();
    void Report(std::vector<std::byte> batch);

    const std::unique_ptr<platform::EventLog> eventLog_;
    platform::Mutex lock_;
    bool emptyOnFull_ = false;  ///< report all records when they are full, instead of dropping the oldest
    std::array<Record, kCapacity> records_{};  ///< a ring, from `first_` on
    size_t first_ = 0;
    size_t count_ = 0;
};

/// The attached library's logger, or null if there is none.
Logger* GetLogger();

/// The severity of an event in the system's log.
enum class LogEventLevel : uint32_t { Error = 0, Warning = 1, Information = 2 };
void ReportLogEvent(platform::EventLog& log, LogEventLevel level, std::vector<std::byte> data);

}  // namespace mmd
