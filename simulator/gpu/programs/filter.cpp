/*
 * Resamples planes with separable filters and stores them. `FindTaps` turns an axis into a first
 * texel and weights per output pixel; `FilterPlane` does so once for both directions, then works
 * through bands of output rows, each band with its own cache of horizontally filtered source rows.
 * Results stay floats in a `FilteredPlane` until `StorePlane` writes them in spans. Both
 * directions repeat the edge texels.
 */
#include "simulator/gpu/programs/filter.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "simulator/gpu/shading/dispatch.h"

namespace sim {
namespace {

// No table may have more taps, because `FindTaps` copies all weights of a phase into an array of
// this size.
constexpr uint32_t kMostTaps = 8;

/// The taps for one pixel.
struct Taps {
    // May be negative or too close to the end; `FilterTexels` and `RowOf` limit it.
    int32_t first = 0;
    std::array<float, kMostTaps> weights{};
};

std::vector<Taps> FindTaps(const FilterAxis& axis, const FilterTable& table) {
    constexpr uint32_t kLinearPhases = 32;
    const uint32_t phases = table.weights.empty() ? kLinearPhases : table.Phases();
    std::vector<Taps> all(axis.count);
    for (uint32_t i = 0; i < axis.count; ++i) {
        // From the pixel's middle to a place relative to the middles of texels. When halving
        // (start 0, step 2), pixel 0 is at 0.5: texel 0 and phase 16 of 32, so both weights are
        // 0.5.
        const float place = axis.start + (float(i) + 0.5f) * axis.step - 0.5f;
        float left = std::floor(place);
        Taps& taps = all[i];
        auto phase = uint32_t(std::lround((place - left) * float(phases)));
        // A place just before a texel rounds up to it: 0.99 × 32 gives 32, which is phase 0 of the
        // next texel. The table has no such phase.
        if (phase == phases) {
            phase = 0;
            left += 1;
        }
        if (table.weights.empty()) {
            const float right = float(phase) / float(phases);
            taps = {int32_t(left), {1 - right, right}};
            continue;
        }
        // Half of the taps are at or before `left`: four start at left - 1, eight at left - 3.
        taps.first = int32_t(left) + 1 - int32_t(table.taps / 2);
        std::copy_n(&table.weights[size_t{phase} * table.taps], table.taps, taps.weights.begin());
    }
    return all;
}

// Serves columns, too. There must be at least one, which `FilterPlane` checks first.
uint32_t RowOf(int32_t y, uint32_t height) { return uint32_t(std::clamp(y, 0, int32_t(height) - 1)); }

/// Beyond the edges, the edge texels are repeated.
float FilterTexels(std::span<const float> row, const Taps& taps, uint32_t count) {
    float sum = 0;
    // Away from the edges the texels are read without limiting each index.
    if (taps.first >= 0 && size_t(taps.first) + count <= row.size()) {
        const float* const texels = &row[size_t(taps.first)];
        for (uint32_t k = 0; k < count; ++k) sum += taps.weights[k] * texels[k];
    } else {
        for (uint32_t k = 0; k < count; ++k)
            sum += taps.weights[k] * row[RowOf(taps.first + int32_t(k), uint32_t(row.size()))];
    }
    return sum;
}

}  // namespace

PixelRect ClipToReach(const Dispatch& dispatch, PixelRect to, uint32_t across, uint32_t down) {
    const auto& size = dispatch.block.globalSize;
    // 240 threads that do 8 pixels each reach 1920.
    const auto width = int32_t(size[0] * across), height = int32_t(size[1] * down);
    if (width < to.width || height < to.height)
        dispatch.work.Report(FaultKind::BadArgument, size[0], "the threads reach ", width, " by ", height,
                             " pixels of ", to.width, " by ", to.height);
    return {to.left, to.top, std::clamp(to.width, 0, width), std::clamp(to.height, 0, height)};
}

FilterTable ReadFilterTable(const Buffer& buffer, uint32_t taps, uint32_t phases) {
    const size_t count = size_t{taps} * phases;
    // Too small a buffer gives a table without weights, and so the linear filter.
    if (buffer.memory.size() < count * sizeof(float)) return {};
    // The weights aren't copied: the buffer's memory must outlive the table.
    return {{reinterpret_cast<const float*>(buffer.memory.data()), count}, taps};
}

FilteredPlane FilterPlane(const Texture& source, uint32_t components, const FilterAxis& across,
                          const FilterTable& acrossTaps, const FilterAxis& down,
                          const FilterTable& downTaps) {
    FilteredPlane result{.width = across.count, .components = {}};
    // The components stay empty here, so `StorePlane` finds 0 rows.
    if (source.Width() == 0 || source.Height() == 0) return result;
    // This also sets them to zero, which the sums below start from.
    for (uint32_t c = 0; c < components; ++c) result.components[c].resize(size_t{across.count} * down.count);
    const auto columns = FindTaps(across, acrossTaps);
    const auto rows = FindTaps(down, downTaps);

    ForEachBand(down.count, across.count, [&](uint32_t begin, uint32_t end) {
        std::vector<float> texels(source.Width());
        // The latest source rows after horizontal filtering: as many as there are vertical taps.
        const uint32_t kept = downTaps.taps;
        // The height is no row's number, so nothing counts as filtered at first.
        std::vector<uint32_t> numbers(kept, source.Height());
        std::vector<float> filtered(size_t{kept} * components * across.count);
        const auto rowOf = [&](uint32_t number, uint32_t component) {
            // Consecutive rows fall into different slots, so the taps of one output row don't
            // displace each other.
            return &filtered[(size_t{number % kept} * components + component) * across.count];
        };
        const auto filter = [&](uint32_t number) {
            // Output rows mostly share source rows with the one before, and repeated edge rows
            // share a number; those are filtered once.
            if (std::exchange(numbers[number % kept], number) == number) return;
            for (uint32_t c = 0; c < components; ++c) {
                source.LoadRow(number, c, texels);
                float* out = rowOf(number, c);
                for (const Taps& taps : columns) *out++ = FilterTexels(texels, taps, acrossTaps.taps);
            }
        };
        for (uint32_t y = begin; y < end; ++y)
            for (uint32_t k = 0; k < downTaps.taps; ++k) {
                const float weight = rows[y].weights[k];
                const uint32_t number = RowOf(rows[y].first + int32_t(k), source.Height());
                filter(number);
                for (uint32_t c = 0; c < components; ++c) {
                    float* const out = &result.components[c][size_t{y} * across.count];
                    const float* const in = rowOf(number, c);
                    for (uint32_t x = 0; x < across.count; ++x) out[x] += weight * in[x];
                }
            }
    });
    return result;
}

void StorePlane(const FilteredPlane& plane, uint32_t components, const Texture& target, uint32_t left,
                uint32_t top) {
    if (plane.width == 0) return;
    const auto rows = uint32_t(plane.components[0].size() / plane.width);
    ForEachBand(rows, plane.width, [&](uint32_t begin, uint32_t end) {
        Texels texels{};
        for (uint32_t y = begin; y < end; ++y)
            for (uint32_t x = 0; x < plane.width; x += kSpan) {
                const uint32_t count = std::min(kSpan, plane.width - x);
                std::copy_n(plane.Row(0, y) + x, count, texels.x.begin());
                if (components > 1) std::copy_n(plane.Row(1, y) + x, count, texels.y.begin());
                target.Store({left + x, top + y, count}, texels);
            }
    });
}

}  // namespace sim
