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

/// A strength that the user chose from 1 to 100, as 0 to 1. 0 stays 0.
constexpr float LevelOf(float strength) { return strength > 1 ? (strength - 1) / 99 : 0; }

/// What the features of a blit are told before they work on a picture: what may run now, how the user wants
/// it, and what developers try out. Each feature has a function that makes plain settings of its own from
/// this; the feature itself never asks. Made once for each picture.
class FeatureSettings {
public:
    explicit FeatureSettings(GpuDevice& device);

    /// The feature's modes that run now; 0 while it is off.
    uint32_t Modes(VqFeature feature) const;
    /// Whether one of these modes runs.
    bool IsOn(VqFeature feature, uint32_t modes = 1) const { return (Modes(feature) & modes) != 0; }
    /// The same for what sharpens. Where small pictures are made larger with care, that comes after scaling.
    uint32_t DetailModes() const;
    /// Whether the pictures decide how strong this is, in place of the user.
    enum class Adaptive : uint32_t { MosquitoNoise = 1, Denoise = 2, Deblocking = 4 };
    bool AdaptsItself(Adaptive part) const;
    const UserChoices& Choices() const { return choices_; }
    const FeatureStrengths& Strengths() const { return strengths_; }

    bool HasAnyOf(std::initializer_list<VqFeature> features) const;
    /// Whether features that exist twice run in their newer form.
    bool HasNewPrograms() const;
    /// Whether fields are made into frames by programs that also clean and sharpen them.
    bool UsesLargePrograms() const;
    /// Whether a film is only steadied once it shakes, so that somebody has to watch it.
    bool WatchesForShake() const;
    /// Whether pictures that could be drawn are computed by kernels.
    bool UsesComputeShaders() const;

    // Values that a tool of the developers may change.
    bool Tuned(std::string_view name, bool fallback) const { return tweaks_.GetBool(name, fallback); }
    uint32_t Tuned(std::string_view name, uint32_t fallback) const { return tweaks_.GetUInt(name, fallback); }
    float Tuned(std::string_view name, float fallback) const { return tweaks_.GetFloat(name, fallback); }

    // A feature counts as off on GPUs that lack one of its programs.
    bool HasKernels(std::initializer_list<KernelName> kernels) const;
    bool HasShaders(std::initializer_list<Shader> shaders) const;

private:
    GpuDevice& device_;
    const TweakParameters& tweaks_;
    const UserChoices choices_;
    const FeatureStrengths strengths_;
};

}  // namespace mmd
