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

/// The steps of a frame. The next frame uses their memory again.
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

/// Describe a layer's picture, and what the target holds, for programs.
ComposeInput DescribePicture(const FrameLayer& layer);
ComposeInput DescribeTarget(const ComposeOutput& output);
/// Lets programs read an RGB picture as a video: its first component as luma, the second as V and the third
/// as U. A matrix makes these the same colours again, `gain` times as bright.
void ReadRgbAsVideo(ComposeInput& rgb, bool isRedFirst, float gain = 1);

/// Makes the steps that draw layers.
class StepMaker {
public:
    StepMaker(const ComposeOutput& output, const Compositor& compositor, ComposeSteps& steps)
        : output_(output), compositor_(compositor), steps_(steps) {}

    const ComposeOutput& Output() const { return output_; }
    /// A step that draws the layers at once, still without regions. Empty if no program can.
    std::optional<ComposeStep> Describe(StepLayers layers) const;
    void Add(ComposeStep step, StepLayers layers, std::span<const PixelRect> areas);
    /// Makes a step draw these layers in the same regions. `Describe` must have succeeded for them.
    void Change(size_t step, StepLayers layers);
    /// Adds a plain copy of a picture that needs neither conversion nor scaling. False for others.
    bool AddCopy(const FrameLayer& layer, std::span<const PixelRect> areas);
    /// Draws a single layer with nothing below. False if no program can.
    bool AddSingle(const FrameLayer& layer, std::span<const PixelRect> areas);
    /// Whether the target already holds the layer.
    bool IsOnTarget(const FrameLayer& layer) const;

private:
    bool IsCopy(const FrameLayer& layer, std::span<const PixelRect> areas) const;

    const ComposeOutput& output_;
    const Compositor& compositor_;
    ComposeSteps& steps_;
};

}  // namespace mmd
