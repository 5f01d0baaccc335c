#include <cstdint>
#include <gtest/gtest.h>
#include <span>

#include "decode/codecs/av1_probabilities.h"
#include "decode/codecs/vp9_records.h"

namespace mmd::starting_probabilities_test {
namespace {

/// The FNV-1a hash of the bytes.
uint64_t Hash(std::span<const std::byte> bytes) {
    uint64_t sum = 14695981039346656037u;
    for (const std::byte byte : bytes) sum = (sum ^ std::to_integer<uint64_t>(byte)) * 1099511628211u;
    return sum;
}

/// The simulated engine doesn't read these tables. Each number was compared with those of software decoders,
/// and the hashes protect them from changes.
TEST(DefaultCodingProbabilities, MatchTheAv1AndVp9Standards) {
    EXPECT_EQ(Hash(MakeDefaultAv1Probabilities()), 9008860103355780232u);
    EXPECT_EQ(Hash(std::as_bytes(std::span(&kDefaultVp9Probabilities, 1))), 883121443319028627u);
}

}  // namespace
}  // namespace mmd::starting_probabilities_test
