#include "support/threadless_tests.h"

#include <atomic>
#include <cstdlib>
#include <dlfcn.h>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <iterator>
#include <pthread.h>
#include <string>

#include "platform/callback_thread.h"

namespace {

/// The file of this test program's results; empty if MMD_THREADLESS isn't set.
[[maybe_unused]] std::string NotesPath() {
    const char* const folder = std::getenv("MMD_THREADLESS");
    return folder && *folder ? std::string(folder) + '/' + program_invocation_short_name : "";
}

}  // namespace

#if defined(__SANITIZE_THREAD__)

void SkipThreadlessTests() {
    std::ifstream notes(NotesPath());
    const std::string names{std::istreambuf_iterator(notes), {}};
    if (names.empty()) return;
    std::string filter = GTEST_FLAG_GET(filter);
    filter += filter.find('-') == std::string::npos ? "-" : ":";
    GTEST_FLAG_SET(filter, filter + names);
}

#elif defined(__SANITIZE_ADDRESS__)

void SkipThreadlessTests() {}

#else

namespace {

std::atomic<uint32_t> startedThreads = 0;

/// Records which tests start no threads. The build with the thread sanitizer then leaves them out, and
/// compiles no source file in which all tests are like that.
class ThreadlessTests : public testing::EmptyTestEventListener {
    /// Threads that were started, without those on which the platform layer makes callbacks.
    static uint32_t StartedOthers() { return startedThreads - mmd::platform::startedCallbackThreads; }

    void OnTestStart(const testing::TestInfo&) override {
        using Threads = std::filesystem::directory_iterator;
        // Threads of earlier tests may still run.
        isAlone_ = std::distance(Threads("/proc/self/task"), Threads()) == 1;
        startedBefore_ = StartedOthers();
    }
    void OnTestEnd(const testing::TestInfo& test) override {
        if (isAlone_ && StartedOthers() == startedBefore_) {
            names_ += std::string(test.test_suite_name()) + '.' + test.name() + ':';
        } else {
            sources_ += std::filesystem::path(test.file()).filename().string() + ';';
        }
    }
    /// Several processes of the same program append to one file.
    void OnTestProgramEnd(const testing::UnitTest&) override {
        std::ofstream(NotesPath(), std::ios::app) << names_;
        if (!sources_.empty()) std::ofstream(NotesPath() + ".has_threads", std::ios::app) << sources_;
    }

    std::string names_, sources_;  ///< names of tests without threads; source files of the others
    uint32_t startedBefore_ = 0;
    bool isAlone_ = false;
};

}  // namespace

/// Replaces the system's function, to count the threads that the tests start.
extern "C" __attribute__((visibility("default"))) int pthread_create(pthread_t* thread,
                                                                     const pthread_attr_t* attributes,
                                                                     void* (*run)(void*),
                                                                     void* argument) noexcept {
    static const auto start = reinterpret_cast<decltype(&pthread_create)>(dlsym(RTLD_NEXT, "pthread_create"));
    ++startedThreads;
    return start(thread, attributes, run, argument);
}

void SkipThreadlessTests() {
    if (!NotesPath().empty()) testing::UnitTest::GetInstance()->listeners().Append(new ThreadlessTests);
}

#endif
