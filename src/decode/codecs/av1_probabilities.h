#pragma once

#include <cstddef>
#include <vector>

namespace mmd {

/// The size of the records in which the engine keeps the probabilities of AV1's syntax elements. A stream
/// starts from one of four, which differ in the probabilities of coefficients; base_q_idx decides which one.
inline constexpr size_t kAv1ProbabilityRecordBytes = 22'528;

/// Returns the four records, one after the other, with the standard's default values.
std::vector<std::byte> MakeDefaultAv1Probabilities();

}  // namespace mmd
