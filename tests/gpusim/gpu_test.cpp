#include "simulator/gpu/gpu.h"

#include <gtest/gtest.h>

namespace sim {
namespace {

TEST(Gpu, HeldWorkRunsInOrderWhenAsked) {
    Gpu gpu({});
    std::vector<int> ran;
    const auto submit = [&](int tag) {
        Submission work;
        work.done = [&ran, tag] { ran.push_back(tag); };
        return gpu.Submit(std::move(work));
    };
    EXPECT_TRUE(gpu.IsDone(submit(0)));

    gpu.Hold();
    const uint64_t first = submit(1), second = submit(2), third = submit(3);
    submit(4);
    EXPECT_FALSE(gpu.IsDone(first));
    EXPECT_TRUE(gpu.RunNext());
    EXPECT_TRUE(gpu.IsDone(first));
    EXPECT_FALSE(gpu.IsDone(second));
    gpu.Wait(third);
    EXPECT_EQ(ran, (std::vector{0, 1, 2, 3}));

    gpu.Release();
    EXPECT_FALSE(gpu.RunNext());
    EXPECT_TRUE(gpu.IsDone(submit(5)));
    EXPECT_EQ(ran, (std::vector{0, 1, 2, 3, 4, 5}));
}

}  // namespace
}  // namespace sim
