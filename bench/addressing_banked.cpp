// Measures how much longer it takes to compute the addresses of a tiled 4K surface, and to copy to it, than
// to copy a linear one. The counters in `slowest` name the slowest tile mode.

#include <algorithm>
#include <benchmark/benchmark.h>
#include <chrono>
#include <cstddef>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <vector>

#include "addressing/tile_mode_addressing.h"
#include "bench/picture_size.h"

namespace mmd {
namespace {

/// Uses addressing engine 8, which chooses the tile parameters itself. Engine 10 lays out rows in the same
/// way.
std::unique_ptr<SurfaceAddressingLib> MakeLibrary() {
    const SurfaceAddressingClient client{
        .allocate = [](const AddressingMemRequest& request) { return std::calloc(1, request.byteCount); },
        .release = [](const AddressingMemRequest& request) { std::free(request.memory); }};
    SurfaceAddressingCreateOutput output;
    CreateSurfaceAddressing(
        {.engine = 8, .familyId = 100, .client = client, .configWord = 3 | 1 << 28, .bankCode = 2}, output);
    return std::move(output.library);
}

/// A 4K surface in one tile mode, and a linear one of the same size for comparison.
template <class Element>
class Surface {
public:
    Surface(const TileModeAddressing& engine, TileMode mode) {
        SurfaceLayoutOutput layout;
        if (ComputeSurfaceLayout(
                engine, {.tileMode = mode, .bpp = sizeof(Element) * 8, .width = kWidth, .height = kHeight},
                layout) != AddressingStatus::Success) {
            return;
        }
        map_ = engine.OpenTiledSurface({.bpp = layout.bpp,
                                        .pitch = layout.pitch,
                                        .height = layout.height,
                                        .numSlices = layout.depth,
                                        .tileMode = layout.tileMode,
                                        .tileType = layout.tileType,
                                        .tileInfo = layout.tileInfo});
        tiled_.resize(layout.surfSize);
        linear_.resize(size_t{kWidth} * kHeight);
        columns_.resize(kWidth);
    }

    bool IsTiled() const { return map_.has_value(); }

    void CopyLinearly() {
        std::memcpy(tiled_.data(), linear_.data(), linear_.size() * sizeof(Element));
        benchmark::ClobberMemory();
    }

    void ComputeAddresses() {
        map_->FillColumns(columns_);
        uint64_t sum = 0;
        for (uint32_t y = 0; y < kHeight; ++y) {
            const TiledSurface::Row row = map_->GetRow(y, 0, 0);
            for (const uint32_t column : columns_) sum += row.base + (column ^ row.flip);
        }
        benchmark::DoNotOptimize(sum);
    }

    /// Neighbouring columns that are contiguous in the tiled surface, too, are copied at once.
    void CopyTiled() {
        map_->FillColumns(columns_);
        size_t run = 1;
        while (run < 4 && columns_[run] == run * sizeof(Element)) run *= 2;
        if (run == 1) CopyRuns<1>();
        if (run == 2) CopyRuns<2>();
        if (run == 4) CopyRuns<4>();
        benchmark::ClobberMemory();
    }

private:
    template <size_t Run>
    void CopyRuns() {
        for (uint32_t y = 0; y < kHeight; ++y) {
            const TiledSurface::Row row = map_->GetRow(y, 0, 0);
            const Element* source = linear_.data() + size_t{y} * kWidth;
            std::byte* target = tiled_.data() + row.base;
            for (uint32_t x = 0; x < kWidth; x += Run) {
                std::memcpy(target + (columns_[x] ^ row.flip), source + x, Run * sizeof(Element));
            }
        }
    }

    std::optional<TiledSurface> map_;
    std::vector<std::byte> tiled_;
    std::vector<Element> linear_;
    std::vector<uint32_t> columns_;
};

/// Runs `work` several times and returns the shortest time in seconds.
template <class Run>
double Measure(const Run& run) {
    double best = 1e9;
    for (int i = 0; i < 7; ++i) {
        const auto start = std::chrono::steady_clock::now();
        run();
        best =
            std::min(best, std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
    }
    return best;
}

template <class Element>
void SlowestTileMode(benchmark::State& state) {
    const auto library = MakeLibrary();
    const auto& engine = dynamic_cast<const TileModeAddressing&>(*library);
    double addresses = 0;
    double tiledCopy = 0;
    for (auto _ : state) {
        for (uint32_t mode = 2; mode < 25; ++mode) {
            Surface<Element> surface(engine, static_cast<TileMode>(mode));
            if (!surface.IsTiled()) continue;
            const double linear = Measure([&] { surface.CopyLinearly(); });
            addresses = std::max(addresses, Measure([&] { surface.ComputeAddresses(); }) / linear);
            tiledCopy = std::max(tiledCopy, Measure([&] { surface.CopyTiled(); }) / linear);
        }
    }
    state.counters["addresses/linear_copy"] = addresses;
    state.counters["tiled_copy/linear_copy"] = tiledCopy;
}

BENCHMARK(SlowestTileMode<uint8_t>)->Iterations(1)->Unit(benchmark::kMillisecond);
BENCHMARK(SlowestTileMode<uint32_t>)->Iterations(1)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace mmd
