#pragma once

#include <cstddef>
#include <optional>
#include <span>
#include <vector>

#include "videoproc/compositor/compose_step.h"

namespace mmd {

/// What layers are drawn onto.
struct ComposeOutput {
    VideoSurface& target;
    TargetColors colors{};
};

/// Layers that are drawn at once, the lowest first. Null stands for what the target holds.
using StepLayers = std::span<const FrameLayer* const>;

/// The steps of a frame. Those of the next frame take their memory.
class ComposeSteps {
public:
    void Clear() { count_ = 0; }
    ComposeStep& Add(ComposeStep step);
    /// Steps take the places of those behind them that draw the same pictures.
    void Join();
    std::span<ComposeStep> All() { return std::span(steps_).first(count_); }

private:
    std::vector<ComposeStep> steps_;
    size_t count_ = 0;
};

/// What programs learn of a layer's picture, and of what the target holds.
ComposeInput DescribePicture(const FrameLayer& layer);
ComposeInput DescribeTarget(const ComposeOutput& output);

/// Tells programs how to draw layers.
class StepMaker {
public:
    StepMaker(const ComposeOutput& output, const Compositor& compositor, ComposeSteps& steps)
        : output_(output), compositor_(compositor), steps_(steps) {}

    const ComposeOutput& Output() const { return output_; }
    /// How to draw them at once, wherever it will be. Empty when no program does.
    std::optional<ComposeStep> Describe(StepLayers layers) const;
    void Add(ComposeStep step, StepLayers layers, std::span<const PixelRect> areas);
    /// Has a step draw these layers instead, in the same places. They must be known.
    void Change(size_t step, StepLayers layers);
    /// Copies a picture whose codes mean the same on the target, and lie in the same places there. False if
    /// they don't.
    bool AddCopy(const FrameLayer& layer, std::span<const PixelRect> areas);
    /// Draws a single layer with nothing below. False if no program does.
    bool AddAlone(const FrameLayer& layer, std::span<const PixelRect> areas);
    /// Whether the target holds it already.
    bool IsOnTarget(const FrameLayer& layer) const;

private:
    bool IsCopy(const FrameLayer& layer, std::span<const PixelRect> areas) const;

    const ComposeOutput& output_;
    const Compositor& compositor_;
    ComposeSteps& steps_;
};

}  // namespace mmd
