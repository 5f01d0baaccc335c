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

/// Draws a frame's layers for `FrameComposer` on 4:2:0 targets, where no program can blend. Layers that are
/// translucent, or end within a chroma sample, are blended with the target's picture on an RGB canvas, which
/// is written back. The canvas only has the regions of the target where such layers lie, packed together.
/// Programs write chroma for the middle of 2x2 pixels. If the target has it elsewhere, the canvas gets a
/// second draw with moved graphics layers, and chroma becomes the mean of both draws.
class SubsampledComposer {
public:
    SubsampledComposer(GpuDevice& device, bool usesKernels, Compositor& compositor)
        : device_(device), usesKernels_(usesKernels), compositor_(compositor) {}

    /// Draws layers onto the canvas, or those onto the target that needn't be blended.
    using DrawLayers = std::function<Status(std::span<const FrameLayer> layers, const ComposeOutput& output)>;

    /// Draws layers onto the output's target, the lowest first.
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
    void FindAreas(std::span<const FrameLayer> layers);
    void PackRegions(std::span<const FrameLayer> layers);
    Status MakeAtlas(OwnedSurface& atlas, const FrameLayer& layer, const VideoSurface& target) const;
    Status PackIntoAtlases(std::span<const FrameLayer> layers, const VideoSurface& target);
    Status DrawCanvas(const ComposeOutput& output, const DrawLayers& draw, bool isSingle);
    Status WriteBack(ComposeStep& step, const Offset& offset, const PixelRect& limits,
                     const ComposeOutput& output);

    GpuDevice& device_;
    const bool usesKernels_;
    Compositor& compositor_;
    // Of the current frame. The lists are members so that their memory is reused.
    std::vector<FrameLayer> layers_;  ///< the given ones, cut by `SplitLayers`
    std::vector<PixelRect> areas_;    ///< for `SplitLayers` and `FindAreas`
    PixelRect bounds_{};              ///< of all layers
    PixelRect chromaAligned_{};       ///< the same, extended to whole chroma samples
    // Of the layers that `Blend` draws together.
    Offset chromaShift_{};                ///< from `FindChromaShift`
    const FrameLayer* direct_ = nullptr;  ///< the only layer, if it can be written without a canvas
    std::vector<Region> regions_;
    std::array<uint32_t, 2> regionsSize_{};  ///< of all regions together
    Offset secondDraw_{};                    ///< where the canvas has the second draw
    std::vector<FrameLayer> canvasLayers_;   ///< the layers, where the first draw has them on the canvas
    std::vector<FrameLayer> blended_;        ///< all that is drawn on the canvas, with the target's picture
    std::vector<OwnedSurface> atlases_;      ///< with several graphics layers each
    OwnedSurface canvas_;
    /// Converts the canvas to the target's YUV.
    ComposeStep writeStep_{.layers = {.graphicsBelow = 1}, .skipsGamma = true};
    /// Mixes the chroma that the target got so with that of the second draw.
    ComposeStep chromaStep_{
        .layers = {.videos = 1, .graphicsAbove = 1}, .skipsGamma = true, .isChroma = true};
};

}  // namespace mmd
