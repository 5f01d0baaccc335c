#include "services/logger.h"

#include <cstring>
#include <gtest/gtest.h>
#include <mutex>
#include <thread>

#include "platform/machine.h"
#include "platform/process.h"
#include "services/trace.h"
#include "support/loaded_settings.h"

namespace mmd::logger_test {
namespace {

/// A trace point in the data of an event: where in the sources a failure was noticed.
struct LoggedPlace {
    uint32_t marker;  ///< the same in each record, like the version
    uint32_t version;
    uint32_t file;  ///< a hash of its path
    uint32_t line;
};

std::vector<LoggedPlace> LoggedPlacesOf(const platform::LogEvent& event) {
    EXPECT_EQ(event.data.size() % sizeof(LoggedPlace), 0u);
    std::vector<LoggedPlace> entries(event.data.size() / sizeof(LoggedPlace));
    std::memcpy(entries.data(), event.data.data(), event.data.size());
    return entries;
}

class EventLogger : public testing::Test {
protected:
    EventLogger() {
        machine_->onEvent = [this](const platform::LogEvent& event) {
            const std::scoped_lock lock(lock_);
            events_.push_back(event);
        };
    }

    std::mutex lock_;
    std::vector<platform::LogEvent> events_;
    platform::ScopedMachine machine_{platform::Machine()};
};

TEST_F(EventLogger, ReportsFilesAndLinesOfFailuresWhenItIsDestroyed) {
    // Failures are only recorded while there is a logger, and if their category is on.
    const std::string thread = std::to_string(platform::CurrentThreadId());
    uint32_t line = 0;
    {
        Logger logger;
        TraceFailure(TraceCategory::Threads);  // no category is on yet
        // All levels of the 22 groups of categories, two digits for each.
        logger.ApplySettings(
            LoadedSettings({{"DebugLogLevels", "FFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFF"}}));
        line = __LINE__ + 1;
        TraceFailure(TraceCategory::Threads);
        TraceFailure(static_cast<TraceCategory>(30));  // this category can't be switched on
        logger.Log(/*fileId=*/7, /*line=*/70000);      // only 16 bits of the line are logged
        EXPECT_TRUE(events_.empty());
    }
    TraceFailure(TraceCategory::Threads);

    // One event has the records of both failures.
    ASSERT_EQ(events_.size(), 1u);
    const platform::LogEvent& event = events_[0];
    EXPECT_EQ(event.source, "MMD" + thread);
    EXPECT_EQ(event.severity, platform::Severity::Information);
    // All of the library's events have this category and id.
    EXPECT_EQ(event.category, 1u);
    EXPECT_EQ(event.id, 1440u);
    EXPECT_EQ(event.text, "MmdInfo");
    const auto entries = LoggedPlacesOf(event);
    ASSERT_EQ(entries.size(), 2u);
    EXPECT_EQ(entries[0].marker, 0xDEADBEEFu);
    EXPECT_EQ(entries[0].version, 0x02EB0001u);
    EXPECT_EQ(entries[0].file, SourceFileId("tests/services/logger_test.cpp"));
    EXPECT_EQ(entries[0].line, line);
    EXPECT_EQ(entries[1].file, 7u);
    EXPECT_EQ(entries[1].line, 70000u & 0xFFFF);
}

TEST_F(EventLogger, ReportsNoEventWithoutFailures) {
    { const Logger logger; }
    EXPECT_TRUE(events_.empty());
}

TEST_F(EventLogger, LogsCategoriesWhoseGroupHasTheErrorLevel) {
    const struct {
        const char* levels;  // two hexadecimal digits for each group; bit 0 is the level of errors
        uint32_t category;   // of the failure
        bool recorded;
    } kCases[] = {
        {"01", 99, true},  // the first group has category 99, but not 56
        {"01", 56, false},
        {"FE", 99, false},                  // all levels except errors
        {"00000000000000000001", 0, true},  // the tenth group
        {"00000000000000000001", 22, true},
        {"00000000000000000001", 23, false},
        {"000000000000000001", 38, true},  // belongs to two groups
        {"00000000000000000000000001", 38, true},
        {"000000000000000000000000000000000000000001", 103, true},
        {"00000000000000000000000000000000000000000001", 104, true},
        {"0 1", 99, false},  // the first two characters are for the first group
    };
    for (const auto& [levels, category, recorded] : kCases) {
        events_.clear();
        {
            Logger logger;
            logger.ApplySettings(LoadedSettings({{"DebugLogLevels", levels}}));
            // An adapter without such settings changes nothing.
            logger.ApplySettings(Settings());
            TraceFailure(static_cast<TraceCategory>(category));
        }
        EXPECT_EQ(events_.size(), recorded ? 1u : 0u) << "levels " << levels << ", category " << category;
    }
}

TEST_F(EventLogger, DropsTheOldestRecordWhenFull) {
    {
        Logger logger;
        for (uint32_t line = 0; line <= Logger::kCapacity; ++line) logger.Log(/*fileId=*/1, line);
        EXPECT_TRUE(events_.empty());
    }
    ASSERT_EQ(events_.size(), 1u);
    const auto entries = LoggedPlacesOf(events_[0]);
    ASSERT_EQ(entries.size(), Logger::kCapacity);
    EXPECT_EQ(entries.front().line, 1u) << "line 0 is missing";
    EXPECT_EQ(entries.back().line, Logger::kCapacity);
}

TEST_F(EventLogger, ReportsAllRecordsWhenFullWithEmptyLogQueueOnFull) {
    constexpr uint32_t kThreads = 4;
    constexpr uint32_t kEach = 3000;  // records of each thread
    {
        Logger logger;
        logger.ApplySettings(LoadedSettings({{"EmptyLogQueueOnFull", "1"}}));
        std::vector<std::jthread> threads;
        for (uint32_t thread = 0; thread < kThreads; ++thread) {
            threads.emplace_back([&logger, thread] {
                for (uint32_t line = 0; line < kEach; ++line) logger.Log(/*fileId=*/thread, line);
            });
        }
    }
    // Each time that the queue is full, an event has its records. The last event has the rest.
    std::vector<uint32_t> counts(kThreads);
    for (const platform::LogEvent& event : events_) {
        const auto entries = LoggedPlacesOf(event);
        EXPECT_LE(entries.size(), Logger::kCapacity);
        for (const LoggedPlace& entry : entries) ++counts.at(entry.file);
    }
    EXPECT_EQ(counts, std::vector<uint32_t>(kThreads, kEach));
    EXPECT_EQ(events_.size(), kThreads * kEach / Logger::kCapacity + 1);
}

TEST_F(EventLogger, GivesEventsTheTextAndSeverityOfTheirLevel) {
    const auto log = platform::EventLog::Open("test");
    // Warning, information, error, and an unknown level, which counts as an error.
    for (const uint32_t level : {1, 2, 0, 3}) ReportLogEvent(*log, static_cast<LogEventLevel>(level), {});
    ASSERT_EQ(events_.size(), 4u);
    EXPECT_EQ(events_[0].text, "MmdWarning");
    EXPECT_EQ(events_[0].severity, platform::Severity::Warning);
    EXPECT_EQ(events_[1].text, "MmdInfo");
    EXPECT_EQ(events_[2].text, "VuzEduzi");
    EXPECT_EQ(events_[3].severity, platform::Severity::Error);
}

}  // namespace
}  // namespace mmd::logger_test
