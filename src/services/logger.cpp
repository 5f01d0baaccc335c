#include "services/logger.h"

#include <atomic>
#include <cstring>
#include <mutex>
#include <string>
#include <utility>

#include "platform/no_throw.h"
#include "platform/process.h"
#include "services/log_levels.h"
#include "services/settings.h"
#include "services/trace.h"

namespace mmd {
namespace {

constinit std::atomic<Logger*> currentLogger = nullptr;

/// Trace points are errors: their categories are on if the levels contain the first bit.
void EnableTracePoints(const LogLevelTable& levels) {
    constexpr uint8_t kErrorLevel = 1;
    for (uint32_t category = 0; category < kTraceCategoryCount; ++category) {
        const bool enabled = (levels.GetLevelBits(category) & kErrorLevel) != 0;
        detail::traceEnabled[category].store(enabled, std::memory_order_relaxed);
    }
}

}  // namespace

Logger* GetLogger() { return currentLogger.load(std::memory_order_acquire); }

Logger::Logger() : eventLog_(platform::EventLog::Open("MMD" + std::to_string(platform::CurrentThreadId()))) {
    currentLogger.store(this, std::memory_order_release);
}

Logger::~Logger() {
    EnableTracePoints({});
    currentLogger.store(nullptr, std::memory_order_release);
    Flush();
}

/// Reads what to do when all records are in use, and which trace points are on.
void Logger::ApplySettings(const Settings& settings) {
    const std::scoped_lock lock(lock_);
    emptyOnFull_ = settings.IsOn(Setting::EmptyLogQueueOnFull);
    if (const auto text = settings.GetText(TextSetting::DebugLogLevels)) {
        LogLevelTable levels;
        ParseHexLevelString(*text, levels.general);
        EnableTracePoints(levels);
    }
}

/// Records a trace point. If all records are in use, reports them or drops the oldest.
void Logger::Log(uint32_t fileId, uint32_t line) noexcept {
    if (!eventLog_) return;
    std::vector<std::byte> batch;
    {
        const std::scoped_lock lock(lock_);
        if (count_ == kCapacity && emptyOnFull_) {
            batch = platform::OrNothing([this] { return PackRecords(); });
        } else if (count_ == kCapacity) {
            first_ = (first_ + 1) % kCapacity;
            --count_;
        }
        records_[(first_ + count_++) % kCapacity] = {fileId, line};
    }
    // Without the lock, as the event log's receiver may have trace points of its own.
    Report(std::move(batch));
}

void Logger::Flush() noexcept {
    std::vector<std::byte> batch;
    {
        const std::scoped_lock lock(lock_);
        batch = platform::OrNothing([this] { return PackRecords(); });
    }
    Report(std::move(batch));
}

/// Takes all records and packs them as the data of an event.
std::vector<std::byte> Logger::PackRecords() {
    // Even if there is no memory for the batch, the records are removed.
    const size_t count = std::exchange(count_, 0);
    std::vector<std::byte> batch(count * sizeof(std::array<uint32_t, 4>));
    for (size_t i = 0; i < count; ++i) {
        const Record& record = records_[(first_ + i) % kCapacity];
        // A marker, a version, the file and the line. The upper half of the last dword is the number of
        // further dwords: none.
        const std::array<uint32_t, 4> entry{0xDEADBEEF, 0x02EB0001, record.fileId, record.line & 0xFFFF};
        std::memcpy(batch.data() + i * sizeof(entry), entry.data(), sizeof(entry));
    }
    return batch;
}

void Logger::Report(std::vector<std::byte> batch) {
    if (!batch.empty()) ReportLogEvent(*eventLog_, LogEventLevel::Information, std::move(batch));
}

/// Writes an event to the system's log, with the severity and the text of its level. Category and id are the
/// same for all of the library's events.
void ReportLogEvent(platform::EventLog& log, LogEventLevel level, std::vector<std::byte> data) {
    platform::LogEvent event{.category = 1, .id = 1440, .data = std::move(data)};
    switch (level) {
        case LogEventLevel::Warning:
            event.severity = platform::Severity::Warning;
            event.text = "MmdWarning";
            break;
        case LogEventLevel::Information:
            event.severity = platform::Severity::Information;
            event.text = "MmdInfo";
            break;
        default:
            event.severity = platform::Severity::Error;
            event.text = "VuzEduzi";  // what it means isn't known, but tools may look for it
    }
    log.Report(std::move(event));
}

}  // namespace mmd
