#include <algorithm>
#include <array>
#include <atomic>
#include <cstdlib>
#include <cstring>

#include "simulator/gpu/programs/byte_rows.h"
#include "simulator/gpu/programs/program_lists.h"

// Pulldown detection: finds the neighbouring field that belongs to the same film picture.

namespace sim {
namespace film_fields {
namespace {

/// Counts the pixels of a field that are combed with both neighbours, those where the neighbours differ, and
/// those that are only combed with the next one. Fine horizontal lines look combed with both. `isOddField` is
/// the parity of the neighbours.
void CompareFields(const Dispatch& dispatch) {
    const Arguments a(dispatch);
    const ByteRows previous(a["prev_"]), current(a["curr_"]), next(a["next_"]);
    const uint32_t width = std::min({uint32_t(std::max(int32_t(a["width"]), 0)), previous.Width(),
                                     current.Width(), next.Width()}),
                   lines = uint32_t(std::max(int32_t(a["height"]), 0));
    const int64_t parity = uint32_t(a["isOddField"]) != 0 ? 0 : 1;
    const Buffer output = a["output"];
    std::array<uint32_t, 3> counts;
    if (!a.AreValid() || output.memory.size() < sizeof(counts)) return;

    std::array<std::atomic<uint32_t>, 3> found{};
    ForEachBand(lines, width, [&](uint32_t begin, uint32_t end) {
        std::array<uint32_t, 3> sums{};
        for (int64_t y = 2 * int64_t{begin} + parity; y < 2 * int64_t{end}; y += 2) {
            if (!previous.Has(y - 1) || !previous.Has(y + 1)) continue;
            const auto isCombed = [&](const ByteRows& other, uint32_t x) {
                constexpr int kComb = 400;
                const int pixel = current[y][x];
                return (pixel - other[y - 1][x]) * (pixel - other[y + 1][x]) > kComb;
            };
            constexpr uint32_t kPlace = 4;
            for (uint32_t left = 0; left + kPlace <= width; left += kPlace) {
                constexpr int kLarge = 20;
                bool isWithPrevious = false, isWithNext = false, differ = false;
                for (uint32_t x = left; x < left + kPlace; ++x) {
                    isWithPrevious |= isCombed(previous, x);
                    isWithNext |= isCombed(next, x);
                    differ |= std::abs(previous[y - 1][x] - next[y - 1][x]) > kLarge;
                }
                sums[0] += isWithPrevious && isWithNext && differ;
                sums[1] += differ;
                sums[2] += isWithNext && !isWithPrevious;
            }
        }
        for (size_t i = 0; i < sums.size(); ++i) found[i] += sums[i];
    });
    std::memcpy(counts.data(), output.memory.data(), sizeof(counts));
    for (size_t i = 0; i < counts.size(); ++i) counts[i] += found[i];
    std::memcpy(output.memory.data(), counts.data(), sizeof(counts));
}

constexpr ComputeProgram kPrograms[] = {{KernelName::CompareFields, CompareFields}};

}  // namespace
}  // namespace film_fields

const std::span<const ComputeProgram> kFilmKernels = film_fields::kPrograms;

}  // namespace sim
