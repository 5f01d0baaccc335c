#include <cstdint>
#include <gtest/gtest.h>
#include <span>

#include "decode/codecs/av1_probabilities.h"
#include "decode/codecs/vp9_records.h"

namespace mmd::starting_probabilities_test {
namespace {

uint64_t Sum(std::span<const std::byte> bytes) {
    uint64_t sum = 14695981039346656037u;
    for (const std::byte byte : bytes) sum = (sum ^ std::to_integer<uint64_t>(byte)) * 1099511628211u;
    return sum;
}

/// The simulated engine doesn't read these tables. Each number was compared with those of software decoders,
/// and the check sums protect them from changes.
TEST(StartingProbabilities, AreTheStandards) {
    EXPECT_EQ(Sum(MakeDefaultAv1Probabilities()), 9008860103355780232u);
    EXPECT_EQ(Sum(std::as_bytes(std::span(&kDefaultVp9Probabilities, 1))), 883121443319028627u);
}

}  // namespace
}  // namespace mmd::starting_probabilities_test
