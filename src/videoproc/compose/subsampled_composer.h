#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <span>
#include <vector>

#include "gpu/video_surface.h"
#include "services/status.h"
#include "videoproc/compositor/compose_step.h"
#include "videoproc/compositor/step_maker.h"

namespace mmd {

/// Draws layers on targets with subsampled chroma, where no program blends. Layers that are translucent or
/// end within a chroma sample are blended in RGB with the target's pixels and written back.
class SubsampledComposer {
public:
    SubsampledComposer(GpuDevice& device, bool usesKernels, Compositor& compositor)
        : device_(device), usesKernels_(usesKernels), compositor_(compositor) {}

    /// Draws layers as if no pixels shared their chroma.
    using DrawLayers = std::function<Status(std::span<const FrameLayer> layers, const ComposeOutput& output)>;

    Status Draw(std::span<const FrameLayer> layers, const ComposeOutput& output, const DrawLayers& draw);

private:
    using Offset = std::array<int32_t, 2>;
    /// A part of the target where layers are blended, and its offset on the canvas.
    struct Region {
        PixelRect area{};
        Offset offset{};

        PixelRect OnCanvas(const PixelRect& part) const { return Moved(part, offset); }
    };

    void SplitLayers(std::span<const FrameLayer> layers, const VideoSurface& target);
    Status Blend(std::span<const FrameLayer> layers, const ComposeOutput& output, const DrawLayers& draw);
    static Offset FindChromaShift(std::span<const FrameLayer> layers, const VideoSurface& target);
    PixelRect WithPreceding(const PixelRect& area) const;
    void PackRegions(std::span<const FrameLayer> layers);
    Status PackIntoAtlases(std::span<const FrameLayer> layers, const VideoSurface& target);
    Status DrawCanvas(const ComposeOutput& output, const DrawLayers& draw, bool isSingle);
    Status WriteBack(ComposeStep& step, const Offset& offset, const PixelRect& limits,
                     const ComposeOutput& output);

    GpuDevice& device_;
    const bool usesKernels_;
    Compositor& compositor_;
    // Of the current frame, kept for their memory.
    std::vector<FrameLayer> layers_;
    std::vector<PixelRect> areas_;
    PixelRect bounds_{};         ///< of all layers
    PixelRect chromaAligned_{};  ///< the same, extended to whole chroma samples
    // Of the layers that are blended.
    Offset chromaShift_{};
    const FrameLayer* direct_ = nullptr;  ///< if set, read directly and not from `canvas_`
    std::vector<Region> regions_;
    std::array<uint32_t, 2> regionsSize_{};  ///< of all regions together
    Offset shifted_{};                       ///< offset of the second draw, with moved graphics layers
    std::vector<FrameLayer> canvasLayers_, blended_;  ///< layers, without and with the target
    std::vector<OwnedSurface> atlases_;               ///< shared by graphics layers
    OwnedSurface canvas_;
    ComposeStep writeStep_{.layers = {.graphicsBelow = 1}, .skipsGamma = true};
    ComposeStep chromaStep_{
        .layers = {.videos = 1, .graphicsAbove = 1}, .skipsGamma = true, .isChroma = true};
};

}  // namespace mmd
