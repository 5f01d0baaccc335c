/*
 * Passes the features' questions about modes, options and programs on to the device's services at
 * each call, while the user's choices and strengths are copied once, on construction, and stay the
 * same for the object's life.
 */
#include "videoproc/features/feature_settings.h"

#include <algorithm>

#include "capability/quality_manager.h"
#include "kernels/library/kernel_library.h"
#include "kernels/shader/shader_library.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "services/settings.h"

namespace mmd {

FeatureSettings::FeatureSettings(GpuDevice& device)
    : device_(device),
      tweaks_(TweaksOf(device)),
      choices_(PanelOf(device).GetUserChoices()),
      strengths_(PanelOf(device).GetStrengths()) {}

uint32_t FeatureSettings::Modes(VqFeature feature) const { return QualityOf(device_).QueryCurrent(feature); }

uint32_t FeatureSettings::DetailModes() const { return QualityOf(device_).QueryDetail(); }

// Needs both mode 1 of `HolisticAdapt` to run now and the feature's own bit in the options.
// Options of 5, for example, include `MosquitoNoise` (1) and `Deblocking` (4), but not `Denoise`
// (2).
bool FeatureSettings::AdaptsItself(Adaptive feature) const {
    const uint32_t options = QualityOf(device_).GetHolisticAdaptOptions();
    return IsOn(VqFeature::HolisticAdapt) && (options & static_cast<uint32_t>(feature)) != 0;
}

// Counts any mode, unlike `IsOn`, which tests only bit 1 by default: a feature whose modes are 2
// counts here, but not there. An empty list gives false.
bool FeatureSettings::HasAnyOf(std::initializer_list<VqFeature> features) const {
    return std::ranges::any_of(features, [this](VqFeature feature) { return Modes(feature) != 0; });
}

bool FeatureSettings::HasNewPrograms() const { return QualityOf(device_).HasNewPrograms(); }
bool FeatureSettings::UsesCombinedEnhancer() const { return QualityOf(device_).UsesCombinedEnhancer(); }
bool FeatureSettings::WatchesForShake() const { return QualityOf(device_).WatchesForShake(); }
bool FeatureSettings::UsesComputeShaders() const {
    return SettingsOf(device_).IsOn(Setting::EnableComputeShaders);
}

// A single missing kernel gives false, but an empty list gives true.
bool FeatureSettings::HasKernels(std::initializer_list<KernelName> kernels) const {
    const KernelSet& available = KernelsOf(device_);
    return std::ranges::all_of(kernels, [&](KernelName kernel) { return available.Find(kernel) != nullptr; });
}

bool FeatureSettings::HasShaders(std::initializer_list<Shader> shaders) const {
    const ShaderLibrary& library = device_.Get<ShaderLibrary>();
    return std::ranges::all_of(shaders, [&](Shader shader) { return library.HasProgram(shader); });
}

}  // namespace mmd
