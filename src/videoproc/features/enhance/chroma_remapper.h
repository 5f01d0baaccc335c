#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <memory>

#include "gpu/video_surface.h"
#include "platform/thread.h"
#include "services/status.h"
#include "videoproc/features/enhance/chroma_table.h"
#include "videoproc/features/enhancement_pipeline.h"

namespace mmd {

struct ChromaPlanes {
    const HwSurface& target;
    const HwSurface& source;
    const HwSurface& table;  ///< the new U and V for each pair of U and V
    const HwSurface& luma;
};
/// Draws chroma with `program`: `RemapChroma` replaces it by the table's, `TouchWhites` gives bright greys a
/// touch of blue, and `RemapChromaAndWhites` does both. `area` counts elements of the chroma planes, a U and
/// a V each. `blueWhites` are, from 0 to 1: the luma where the blue begins and where it is full, the
/// saturation where it ends, and how much U rises and V falls.
Status RemapChroma(GpuDevice& device, Shader program, const ChromaPlanes& planes, const SurfaceRect& area,
                   const std::array<float, 5>& blueWhites = {0.5859375f, 0.75f, 0.2f, 0.6f, 0.7f});

struct ChromaRemapSettings {
    Shader program{};  ///< one of those that `RemapChroma` takes
    ChromaChange change{};
    std::array<float, 5> blueWhites{};  ///< which whites get bluer, and by how much: see `RemapChroma`
};

/// Makes colours more vivid, and those near skin more alike, on GPUs without the programs of `ColorEnhancer`.
/// A table has the new chroma for each pair of U and V. It takes long to compute, so a thread of its own does
/// that while pictures keep the colours of the last table.
class ChromaRemapper final : public EnhancementStage {
public:
    explicit ChromaRemapper(GpuDevice& device) : device_(device) {}
    ~ChromaRemapper() override;

    bool Prepare(const EnhancementRequest& request) override;
    /// Sets how `Run` changes colours, and starts a new table if that needs another one.
    void Use(const ChromaRemapSettings& settings);
    Status Run(const EnhancementStep& step) override;
    EnhancedPlanes Writes() const override { return EnhancedPlanes::Chroma; }

private:
    /// A table that the thread computes. Both threads own it.
    struct Table {
        std::array<std::byte, kChromaTableBytes> bytes{};
        std::atomic<bool> isStopped = false;  ///< tells the thread to give up
        std::atomic<bool> isReady = false;
    };

    void StartTable(const ChromaChange& change);
    Status LoadTable();

    GpuDevice& device_;
    ChromaRemapSettings settings_;
    std::shared_ptr<Table> next_;  ///< not yet copied to `table_`; null if there is no newer one
    std::unique_ptr<platform::NativeThread> worker_;
    OwnedSurface table_;  ///< what the GPU reads
};

}  // namespace mmd
