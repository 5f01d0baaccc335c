#include <gtest/gtest.h>
#include <iostream>
#include <mutex>
#include <string>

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

}  // namespace

int main(int argc, char** argv) {
    testing::InitGoogleTest(&argc, argv);
    sim::Testbed::reportProblem = [](const std::string& problem) { ADD_FAILURE() << problem; };
    sim::useManyCores = false;
    sim::reportDamage = DamageNotes::Add;
    testing::UnitTest::GetInstance()->listeners().Append(new DamageNotes);
    HeedThreadlessTests();
    return RUN_ALL_TESTS();
}
