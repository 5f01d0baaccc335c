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

/// Draws layers on planes whose pixels share their chroma, where no program blends. What lets others through,
/// or ends between such pixels, meets in RGB with what the target holds there, and then goes back.
class SubsampledComposer {
public:
    SubsampledComposer(GpuDevice& device, bool usesKernels, Compositor& compositor)
        : device_(device), usesKernels_(usesKernels), compositor_(compositor) {}

    /// Draws layers as if nothing were special about the target.
    using DrawLayers = std::function<Status(std::span<const FrameLayer> layers, const ComposeOutput& output)>;

    Status Draw(std::span<const FrameLayer> layers, const ComposeOutput& output, const DrawLayers& draw);

private:
    using Offset = std::array<int32_t, 2>;
    /// A part of the target where layers meet, and how far from there they do.
    struct Place {
        PixelRect area{};
        Offset offset{};

        PixelRect OnPixels(const PixelRect& part) const { return Moved(part, offset); }
    };

    /// Layers without those parts that share their chroma with pixels beside them, and then these.
    void CutLayers(std::span<const FrameLayer> layers, const VideoSurface& target);
    Status Blend(std::span<const FrameLayer> layers, const ComposeOutput& output, const DrawLayers& draw);
    /// Programs take the colours of texts for chroma in the middle of its pixels. Where it lies at their
    /// edge, it gets the mean of these colours and of those with the texts so far away.
    static Offset FindChromaShift(std::span<const FrameLayer> layers, const VideoSurface& target);
    /// With the pixels before it that have a part in its first colours.
    PixelRect Before(const PixelRect& area) const;
    void FindPlaces(std::span<const FrameLayer> layers);
    /// Each text would take programs of its own. Those that lie apart come together first, where there is
    /// memory for it.
    Status PackIntoAtlases(std::span<const FrameLayer> layers, const VideoSurface& target);
    Status DrawPixels(const ComposeOutput& output, const DrawLayers& draw, bool isAlone);
    /// Brings what has met to the target, within these limits, from so much further on the surface.
    Status WriteBack(ComposeStep& step, const Offset& further, const PixelRect& limits,
                     const ComposeOutput& output);

    GpuDevice& device_;
    const bool usesKernels_;
    Compositor& compositor_;
    // Of the frame at hand. The next one takes their memory.
    std::vector<FrameLayer> layers_;
    std::vector<PixelRect> areas_;
    PixelRect all_{};            ///< of all layers
    PixelRect chromaAligned_{};  ///< the same with all pixels that share chroma with them
    // Of layers that meet.
    Offset chromaShift_{};
    const FrameLayer* direct_ = nullptr;  ///< if set, is read in place of `pixels_`
    std::vector<Place> places_;
    std::array<uint32_t, 2> size_{};            ///< of all places together
    Offset shifted_{};                          ///< from there to the same with its texts that far away
    std::vector<FrameLayer> placed_, blended_;  ///< there, without and with what lies below
    std::vector<OwnedSurface> atlases_;         ///< of texts
    OwnedSurface pixels_;
    ComposeStep finishing_{.layers = {.graphicsBelow = 1}, .keepsGamma = true};
    ComposeStep mixing_{.layers = {.videos = 1, .graphicsAbove = 1}, .keepsGamma = true, .isChroma = true};
};

}  // namespace mmd
