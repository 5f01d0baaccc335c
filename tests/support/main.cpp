#include <gtest/gtest.h>

#include "simulator/host/testbed.h"

int main(int argc, char** argv) {
    testing::InitGoogleTest(&argc, argv);
    sim::Testbed::reportProblem = [](const std::string& problem) { ADD_FAILURE() << problem; };
    return RUN_ALL_TESTS();
}
