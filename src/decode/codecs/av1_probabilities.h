#pragma once

#include <cstddef>
#include <vector>

namespace mmd {

/// The engine keeps AV1's probabilities in records of this size. A stream starts from four of them, one for
/// each range of quantisers, which differ in the coefficients.
inline constexpr size_t kAv1ProbabilityRecordBytes = 22'528;

/// The four records, one behind the other, with the standard's values.
std::vector<std::byte> MakeDefaultAv1Probabilities();

}  // namespace mmd
