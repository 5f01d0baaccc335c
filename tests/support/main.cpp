#include <csignal>
#include <cstdlib>
#include <ctime>
#include <gtest/gtest.h>
#include <iostream>
#include <mutex>
#include <string>
#include <unistd.h>

#include "simulator/gpu/engines/complaints.h"
#include "simulator/gpu/shading/dispatch.h"
#include "simulator/host/testbed.h"
#include "support/threadless_tests.h"

namespace {

/// Collects the reasons why videos couldn't be decoded, and prints them for failed tests only, as many tests
/// decode damaged videos on purpose.
class DamageNotes : public testing::EmptyTestEventListener {
public:
    static void Add(const std::string& reason) {
        constexpr size_t kMost = 2000;
        const std::scoped_lock guard(lock);
        if (notes.size() < kMost) notes += "simulated GPU: " + reason + '\n';
    }

private:
    void OnTestStart(const testing::TestInfo&) override { notes.clear(); }
    void OnTestEnd(const testing::TestInfo& info) override {
        if (info.result()->Failed()) std::cout << notes;
    }

    static inline std::mutex lock;
    // never freed, as threads may still write when the process ends
    static inline std::string& notes = *new std::string;
};

/// Prints the name of a test that hangs or aborts, which --gtest_brief hides.
class UnfinishedTest : public testing::EmptyTestEventListener {
public:
    UnfinishedTest() {
        std::signal(SIGABRT, PrintAndAbort);
        // The thread sanitizer delays most signals until the thread's next system call, but not SIGABRT.
        sigevent event{};
        event.sigev_notify = SIGEV_SIGNAL;
        event.sigev_signo = SIGABRT;
        timer_t timer{};
        timer_create(CLOCK_MONOTONIC, &event, &timer);
        const itimerspec limit{{}, {.tv_sec = 1750, .tv_nsec = 0}};  // CTest kills the program after 1800 s
        timer_settime(timer, 0, &limit, nullptr);
    }

private:
    void OnTestStart(const testing::TestInfo& info) override {
        message =
            std::string("The program was aborted in ") + info.test_suite_name() + '.' + info.name() + '\n';
    }
    static void PrintAndAbort(int) {
        std::signal(SIGABRT, SIG_DFL);
        static_cast<void>(!write(STDERR_FILENO, message.data(), message.size()));
        std::abort();
    }

    // never freed, as the program may also hang when it ends
    static inline std::string& message = *new std::string;
};

}  // namespace

int main(int argc, char** argv) {
    testing::InitGoogleTest(&argc, argv);
    sim::Testbed::reportProblem = [](const std::string& problem) { ADD_FAILURE() << problem; };
    sim::useManyCores = false;
    sim::reportDamage = DamageNotes::Add;
    testing::UnitTest::GetInstance()->listeners().Append(new DamageNotes);
    if (GTEST_FLAG_GET(brief)) testing::UnitTest::GetInstance()->listeners().Append(new UnfinishedTest);
    SkipThreadlessTests();
    return RUN_ALL_TESTS();
}
