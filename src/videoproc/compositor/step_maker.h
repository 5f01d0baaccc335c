#pragma once

#include <cstddef>
#include <optional>
#include <span>
#include <vector>

#include "videoproc/compositor/compose_step.h"

namespace mmd {

/// The target that layers are drawn onto.
struct ComposeOutput {
    VideoSurface& target;
    TargetColors colors{};
};

/// Layers that are drawn at once, the lowest first. Null is what the target holds.
using StepLayers = std::span<const FrameLayer* const>;

/// The steps of a frame. Their memory is reused for the next one.
class ComposeSteps {
public:
    void Clear() { count_ = 0; }
    ComposeStep& Add(ComposeStep step);
    /// Merges each step into the one before, if they draw the same pictures in different regions.
    void Merge();
    std::span<ComposeStep> All() { return std::span(steps_).first(count_); }

private:
    std::vector<ComposeStep> steps_;
    size_t count_ = 0;
};

/// Return a layer's picture, or what the target holds, as the input of a step.
ComposeInput DescribePicture(const FrameLayer& layer);
ComposeInput DescribeTarget(const ComposeOutput& output);
/// Makes an RGB picture the input of programs for videos: these read its first component as luma, the second
/// as V and the third as U, and get a matrix that turns these into the same colours, `gain` times as bright.
void ReadRgbAsVideo(ComposeInput& rgb, bool isRedFirst, float gain = 1);

/// Makes the steps for `ComposePlan`: finds out which layers a program can draw at once.
class StepMaker {
public:
    StepMaker(const ComposeOutput& output, const Compositor& compositor, ComposeSteps& steps)
        : output_(output), compositor_(compositor), steps_(steps) {}

    const ComposeOutput& Output() const { return output_; }
    /// Returns a step that draws these layers at once, still without regions. Empty if no program can.
    std::optional<ComposeStep> Describe(StepLayers layers) const;
    /// Adds the step, with a region for each area.
    void Add(ComposeStep step, StepLayers layers, std::span<const PixelRect> areas);
    /// Makes number `step` draw these layers in the same regions. `Describe` must have succeeded for them.
    void Change(size_t step, StepLayers layers);
    /// Adds a step that copies a picture. Returns false if the picture has to be converted or scaled.
    bool AddCopy(const FrameLayer& layer, std::span<const PixelRect> areas);
    /// Adds a step that draws a single layer with nothing below. Returns false if no program can.
    bool AddSingle(const FrameLayer& layer, std::span<const PixelRect> areas);
    /// Whether the layer is what the target already shows in that place.
    bool IsOnTarget(const FrameLayer& layer) const;

private:
    bool IsCopy(const FrameLayer& layer, std::span<const PixelRect> areas) const;

    const ComposeOutput& output_;
    const Compositor& compositor_;
    ComposeSteps& steps_;
};

}  // namespace mmd
