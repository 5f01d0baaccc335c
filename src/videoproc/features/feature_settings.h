#pragma once

#include <cstdint>
#include <initializer_list>
#include <string_view>

#include "capability/control_panel.h"
#include "capability/engine/vq_feature.h"
#include "programs/shaders/names.h"
#include "services/tweak_parameters.h"

namespace programs {
enum class KernelName : uint32_t;
}

namespace mmd {

using programs::KernelName;
using programs::Shader;

class GpuDevice;

/// Converts a strength that the user has chosen, from 1 to 100, to 0 to 1. 0 stays 0.
constexpr float ToFraction(float strength) { return strength > 1 ? (strength - 1) / 99 : 0; }

/// All settings of the features for one picture: which modes run now, what the user has chosen, and what
/// developers' tools override. Each feature has a function that reads its own settings from this.
class FeatureSettings {
public:
    explicit FeatureSettings(GpuDevice& device);

    uint32_t Modes(VqFeature feature) const;  ///< the feature's modes that run now; 0 while it is off
    bool IsOn(VqFeature feature, uint32_t modes = 1) const { return (Modes(feature) & modes) != 0; }
    /// The modes of sharpening that run now: those of `DetailEnhance`, or else, while super resolution is on,
    /// only `DetailModes::kAfterScaling`, as that feature sharpens pictures after it has scaled them.
    uint32_t DetailModes() const;
    /// Features whose strength may follow the pictures instead of the user's choice.
    enum class Adaptive : uint32_t { MosquitoNoise = 1, Denoise = 2, Deblocking = 4 };
    bool AdaptsItself(Adaptive feature) const;
    const UserChoices& Choices() const { return choices_; }
    const FeatureStrengths& Strengths() const { return strengths_; }

    /// Whether any mode of these features runs.
    bool HasAnyOf(std::initializer_list<VqFeature> features) const;
    bool HasNewPrograms() const;        ///< whether the GPU runs the newer versions of programs
    bool UsesCombinedEnhancer() const;  ///< whether `CombinedEnhancer` runs: denoising, sharpening, contrast
    bool WatchesForShake() const;       ///< whether videos are only stabilised once they shake
    bool UsesComputeShaders() const;    ///< whether kernels are preferred where a feature could draw

    // Return the value that a developer's tool has set for a name, or else `fallback`.
    bool TweakOr(std::string_view name, bool fallback) const { return tweaks_.GetBool(name, fallback); }
    uint32_t TweakOr(std::string_view name, uint32_t fallback) const {
        return tweaks_.GetUInt(name, fallback);
    }
    float TweakOr(std::string_view name, float fallback) const { return tweaks_.GetFloat(name, fallback); }

    // Whether the GPU has all of these programs. Features without them are off.
    bool HasKernels(std::initializer_list<KernelName> kernels) const;
    bool HasShaders(std::initializer_list<Shader> shaders) const;

private:
    GpuDevice& device_;
    const TweakParameters& tweaks_;
    const UserChoices choices_;
    const FeatureStrengths strengths_;
};

}  // namespace mmd
