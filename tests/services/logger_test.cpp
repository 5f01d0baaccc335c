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

struct Entry {
    uint32_t marker;
    uint32_t version;
    uint32_t file;
    uint32_t line;
};

std::vector<Entry> EntriesOf(const platform::LogEvent& event) {
    EXPECT_EQ(event.data.size() % sizeof(Entry), 0u);
    std::vector<Entry> entries(event.data.size() / sizeof(Entry));
    std::memcpy(entries.data(), event.data.data(), event.data.size());
    return entries;
}

class LoggerTest : public testing::Test {
protected:
    LoggerTest() {
        machine_->onEvent = [this](const platform::LogEvent& event) {
            const std::scoped_lock lock(lock_);
            events_.push_back(event);
        };
    }

    std::mutex lock_;
    std::vector<platform::LogEvent> events_;
    platform::ScopedMachine machine_{platform::Machine()};
};

TEST_F(LoggerTest, ReportsThePlacesOfTracePointsAtTheEnd) {
    const std::string thread = std::to_string(platform::CurrentThreadId());
    uint32_t line = 0;
    {
        Logger logger;
        TraceFailure(TraceCategory::Threads);  // no category is on yet
        logger.ApplySettings(
            LoadedSettings({{"DebugLogLevels", "FFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFFF"}}));
        line = __LINE__ + 1;
        TraceFailure(TraceCategory::Threads);
        TraceFailure(static_cast<TraceCategory>(30));  // this category can't be switched on
        logger.Log(7, 70000);
        EXPECT_TRUE(events_.empty());
    }
    TraceFailure(TraceCategory::Threads);

    ASSERT_EQ(events_.size(), 1u);
    const platform::LogEvent& event = events_[0];
    EXPECT_EQ(event.source, "MMD" + thread);
    EXPECT_EQ(event.severity, platform::Severity::Information);
    EXPECT_EQ(event.category, 1u);
    EXPECT_EQ(event.id, 1440u);
    EXPECT_EQ(event.text, "MmdInfo");
    const auto entries = EntriesOf(event);
    ASSERT_EQ(entries.size(), 2u);
    EXPECT_EQ(entries[0].marker, 0xDEADBEEFu);
    EXPECT_EQ(entries[0].version, 0x02EB0001u);
    EXPECT_EQ(entries[0].file, SourceFileId("tests/services/logger_test.cpp"));
    EXPECT_EQ(entries[0].line, line);
    EXPECT_EQ(entries[1].file, 7u);
    EXPECT_EQ(entries[1].line, 70000u & 0xFFFF);
}

TEST_F(LoggerTest, AnEmptyLoggerReportsNothing) {
    { const Logger logger; }
    EXPECT_TRUE(events_.empty());
}

TEST_F(LoggerTest, LevelsSwitchGroupsOfCategories) {
    const struct {
        const char* levels;
        uint32_t category;
        bool recorded;
    } kCases[] = {
        {"01", 99, true},
        {"01", 56, false},
        {"FE", 99, false},                  // contains only levels without trace points
        {"00000000000000000001", 0, true},  // the tenth group
        {"00000000000000000001", 22, true},
        {"00000000000000000001", 23, false},
        {"000000000000000001", 38, true},  // belongs to two groups
        {"00000000000000000000000001", 38, true},
        {"000000000000000000000000000000000000000001", 103, true},
        {"00000000000000000000000000000000000000000001", 104, true},
        {"0 1", 99, false},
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
        EXPECT_EQ(events_.size(), recorded ? 1u : 0u) << levels << " " << category;
    }
}

TEST_F(LoggerTest, WhenFullTheOldestRecordGoes) {
    {
        Logger logger;
        for (uint32_t line = 0; line <= Logger::kCapacity; ++line) logger.Log(1, line);
        EXPECT_TRUE(events_.empty());
    }
    ASSERT_EQ(events_.size(), 1u);
    const auto entries = EntriesOf(events_[0]);
    ASSERT_EQ(entries.size(), Logger::kCapacity);
    EXPECT_EQ(entries.front().line, 1u);
    EXPECT_EQ(entries.back().line, Logger::kCapacity);
}

TEST_F(LoggerTest, WhenFullAllRecordsAreReportedIfTheSettingsSaySo) {
    constexpr uint32_t kThreads = 4;
    constexpr uint32_t kEach = 3000;
    {
        Logger logger;
        logger.ApplySettings(LoadedSettings({{"EmptyLogQueueOnFull", "1"}}));
        std::vector<std::jthread> threads;
        for (uint32_t thread = 0; thread < kThreads; ++thread) {
            threads.emplace_back([&logger, thread] {
                for (uint32_t line = 0; line < kEach; ++line) logger.Log(thread, line);
            });
        }
    }
    std::vector<uint32_t> counts(kThreads);
    for (const platform::LogEvent& event : events_) {
        const auto entries = EntriesOf(event);
        EXPECT_LE(entries.size(), Logger::kCapacity);
        for (const Entry& entry : entries) ++counts.at(entry.file);
    }
    EXPECT_EQ(counts, std::vector<uint32_t>(kThreads, kEach));
    EXPECT_EQ(events_.size(), kThreads * kEach / Logger::kCapacity + 1);
}

TEST_F(LoggerTest, EventsCarryTheTextOfTheirLevel) {
    const auto log = platform::EventLog::Open("test");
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
