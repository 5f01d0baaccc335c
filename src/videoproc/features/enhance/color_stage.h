/*
 * Adapts `ColorEnhancer` to the pipeline: `Prepare` keeps the settings for a picture and `Run`
 * hands them to `Process`, so `Prepare` has to come first.
 */
#pragma once

#include "videoproc/features/enhance/color_enhancer.h"
#include "videoproc/features/enhancement_pipeline.h"

namespace mmd {

/// Colours, each by its hue.
class ColorStage : public EnhancementStage {
public:
    explicit ColorStage(GpuDevice& device) : enhancer_(device) {}

    static bool IsWanted(const FeatureSettings& settings) {
        return settings.HasAnyOf({VqFeature::ColorVibrance, VqFeature::FleshtoneEnhance, VqFeature::TrueWhite,
                                  VqFeature::BlueStretch, VqFeature::ColorStretch});
    }
    bool Prepare(const EnhancementRequest& request) override {
        // Drops the last picture's settings, so that `IsOn` returns false below if the choice
        // leaves colours alone.
        settings_ = {};
        isRepeated_ = request.isRepeated;
        if (request.choice.enhancesColor) settings_ = ReadColorEnhancerSettings(request.settings);
        return settings_.IsOn();
    }
    Status Run(const EnhancementStep& step) override {
        // With `skin` above 0, a repeated picture takes `FindAgain` rather than `FindSkin`, if the
        // last one was learnt from.
        return enhancer_.Process(step.to, step.from, step.area, settings_, isRepeated_);
    }
    void Restart() override { enhancer_.Restart(); }
    void Follow(const FilmStep& film) override {
        // Clears `hasLearnt_` too, so even a repeated picture goes through `FindSkin` next.
        if (film.isElsewhere) Restart();
    }

private:
    ColorEnhancer enhancer_;
    ColorEnhancerSettings settings_;
    bool isRepeated_ = false;
};

}  // namespace mmd
