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
    const HwSurface& table;
    const HwSurface& luma;
};
/// `program` changes colours by the table, gives bright greys a touch of blue, or does both. Rectangles count
/// elements of the chroma planes.
Status RemapChroma(GpuDevice& device, Shader program, const ChromaPlanes& planes, const SurfaceRect& area,
                   const std::array<float, 5>& blueWhites = {0.5859375f, 0.75f, 0.2f, 0.6f, 0.7f});

struct ChromaRemapSettings {
    Shader program{};
    ChromaChange change{};
    std::array<float, 5> blueWhites{};
};

/// Makes colours more vivid on GPUs that have no programs to do it by hue. A table that a thread of its own
/// works out tells what becomes of each colour.
class ChromaRemapper final : public EnhancementStage {
public:
    explicit ChromaRemapper(GpuDevice& device) : device_(device) {}
    ~ChromaRemapper() override;

    bool Prepare(const EnhancementRequest& request) override;
    void Use(const ChromaRemapSettings& settings);
    Status Run(const EnhancementStep& step) override;
    EnhancedPlanes Writes() const override { return EnhancedPlanes::Chroma; }

private:
    /// A table that is being worked out, or ready.
    struct Table {
        std::array<std::byte, kChromaTableBytes> bytes{};
        std::atomic<bool> isStopped = false;
        std::atomic<bool> isReady = false;
    };

    void StartTable();
    /// Until the first one is ready colours stay as they are.
    Status LoadTable();

    GpuDevice& device_;
    ChromaRemapSettings settings_;
    std::shared_ptr<Table> next_;  ///< until the GPU has it
    std::unique_ptr<platform::NativeThread> worker_;
    OwnedSurface table_;
};

}  // namespace mmd
