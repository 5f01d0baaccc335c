/*
 * Times address computation and copying for one 4K picture in each swizzle mode that the
 * addressing library accepts for a GPU family. Both benchmarks pass their loop to
 * CompareWithLinearCopy as a callback, which gets the level map of a mode, the linear picture and
 * the surface of that mode. The callbacks let the map fill in one value per column, then combine
 * these with the offset and pattern of each row. The slowest mode is found by comparing the
 * shortest time of each, so a single disturbed run doesn't decide it.
 */
#include <benchmark/benchmark.h>
#include <chrono>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <memory>
#include <vector>

#include "addressing/swizzled_addressing.h"
#include "bench/picture_size.h"

// Copies a 4K picture of 32-bit pixels in every swizzle mode. The counters compare the slowest mode with a
// copy between two linear surfaces.

namespace mmd {
namespace {

std::unique_ptr<SwizzledAddressing> Create(uint32_t family) {
    SurfaceAddressingCreateInput input;
    input.engine = 13;
    input.familyId = family;
    input.revision = 200;
    input.configWord = 3 | 2 << 12 | 1 << 19;  // 8 pipes, 4 banks, 2 engines
    // The two callbacks belong together: what calloc returns here is handed to free below.
    input.client.allocate = [](const AddressingMemRequest& request) {
        return std::calloc(1, request.byteCount);
    };
    input.client.release = [](const AddressingMemRequest& request) { std::free(request.memory); };
    SurfaceAddressingCreateOutput output;
    CreateSurfaceAddressing(input, output);
    // Ownership passes from the output's base class pointer to one of the derived type, whose
    // ComputeSurfaceInfo and MapMipLevel are needed below.
    return std::unique_ptr<SwizzledAddressing>(dynamic_cast<SwizzledAddressing*>(output.library.release()));
}

template <typename Work>
double Seconds(Work work) {
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

/// Runs `work` in each swizzle mode and reports the highest ratio to the time of a linear copy.
template <typename Work>
void CompareWithLinearCopy(benchmark::State& state, Work work) {
    const auto library = Create(static_cast<uint32_t>(state.range(0)));
    const std::vector<uint32_t> picture(size_t{kWidth} * kHeight, 0x12345678);
    std::vector<uint32_t> linear(picture.size());

    struct Mode {
        uint32_t number;
        SwizzledLevelMap map;
        std::vector<uint32_t> surface;
        double best = std::numeric_limits<double>::max();
    };
    std::vector<Mode> modes;
    // Modes that the library refuses for this surface are skipped, so the list can have gaps. The
    // number is therefore kept with each mode.
    for (uint32_t number = 1; number < kSwizzleModeCount; ++number) {
        const SwizzledSurface surface{
            .swizzleMode = number, .bitsPerElement = 32, .width = kWidth, .height = kHeight};
        SwizzledLayout layout;
        Mode mode{.number = number, .map = {}, .surface = {}};
        if (library->ComputeSurfaceInfo(surface, layout) != AddressingStatus::Success) continue;
        library->MapMipLevel(surface, 0, 0, mode.map);
        // The layout gives bytes and the vector counts pixels of 4 bytes: 65536 bytes become 16384
        // elements.
        mode.surface.resize(layout.surfaceSize / 4);
        modes.push_back(std::move(mode));
    }

    double bestCopy = std::numeric_limits<double>::max();
    for (auto _ : state) {
        // ClobberMemory makes the compiler treat the copy as seen, or it could drop it, since
        // nothing reads `linear`.
        bestCopy = std::min(bestCopy, Seconds([&] {
                                std::memcpy(linear.data(), picture.data(), picture.size() * 4);
                                benchmark::ClobberMemory();
                            }));
        // One iteration runs all modes, so the time that the benchmark itself prints is a sum.
        // Only the counters tell modes apart.
        for (Mode& mode : modes) {
            mode.best = std::min(mode.best, Seconds([&] { work(mode.map, picture, mode.surface); }));
        }
    }
    // Needs at least one accepted mode. Of equally slow ones, the lowest number stays, as only a
    // longer time replaces it.
    const Mode* slowest = &modes.front();
    for (const Mode& mode : modes) slowest = mode.best > slowest->best ? &mode : slowest;
    state.counters["slowest_mode"] = slowest->number;
    state.counters["ratio_to_linear_copy"] = slowest->best / bestCopy;
}

void SwizzledAddresses(benchmark::State& state) {
    std::vector<uint64_t> columns(kWidth), row(kWidth);
    CompareWithLinearCopy(state, [&](const SwizzledLevelMap& map, const auto&, const auto&) {
        map.FillColumns(columns);
        for (uint32_t y = 0; y < kHeight; ++y) {
            const auto [offset, pattern] = map.RowAt(y);
            // With offset 0x10000, column value 0x40 and pattern 0x100, the address is 0x10000 +
            // 0x140 = 0x10140.
            for (uint32_t x = 0; x < kWidth; ++x) row[x] = offset + (columns[x] ^ pattern);
            benchmark::DoNotOptimize(row.data());
            benchmark::ClobberMemory();
        }
    });
}
BENCHMARK(SwizzledAddresses)
    ->ArgName("family")
    ->Arg(141)
    ->Arg(143)
    ->Iterations(5)
    ->Unit(benchmark::kMillisecond);

void SwizzledCopy(benchmark::State& state) {
    std::vector<uint64_t> columns(kWidth);
    CompareWithLinearCopy(state, [&](const SwizzledLevelMap& map, const auto& picture, auto& surface) {
        map.FillColumns(columns);
        for (uint32_t y = 0; y < kHeight; ++y) {
            const auto [offset, pattern] = map.RowAt(y);
            const uint32_t* const source = picture.data() + size_t{y} * kWidth;
            const uint64_t* const column = columns.data();
            // Offsets count bytes, hence the char pointer.
            char* const target = reinterpret_cast<char*>(surface.data()) + offset;
            for (uint32_t x = 0; x < kWidth; ++x) {
                std::memcpy(target + (column[x] ^ pattern), &source[x], sizeof source[x]);
            }
        }
        benchmark::ClobberMemory();
    });
}
BENCHMARK(SwizzledCopy)->ArgName("family")->Arg(141)->Arg(143)->Iterations(5)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace mmd
