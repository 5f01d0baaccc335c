#include "capability/features/detailed_panel.h"

#include <algorithm>
#include <mutex>

#include "capability/engine/deinterlacing.h"
#include "capability/features/default_video_settings.h"
#include "capability/quality_manager.h"
#include "capability/system_info.h"
#include "kernels/library/kernel_set.h"
#include "kernels/shader/shader_program.h"
#include "kernels/shader/shader_rules.h"
#include "module/adapter_core.h"
#include "module/device_base.h"
#include "power/computer_state.h"
#include "programs/kernels/kernel_name.h"
#include "services/bytes.h"
#include "services/escape_block.h"
#include "services/settings.h"

namespace mmd {
namespace {

using enum VqRow;

// The panel's rows are its switches and sliders. `vq_rows.inc` lists them and explains their names. From this
// capability class on, GPUs have other rows about features on battery, and stricter reports.
constexpr uint32_t kFirstNewerClass = 58;

bool HasShader(GpuVariant gpu, programs::Shader shader) {
    const auto& programs = kShaderTables[static_cast<size_t>(ShaderRules::Of(gpu).table)];
    return std::ranges::binary_search(programs, shader, {}, &ShaderProgram::shader);
}

/// Whether the GPU has the shader or kernel for the feature of this row. True for rows that need none.
bool HasProgramOf(VqRow row, GpuVariant gpu) {
    using programs::Shader;
    switch (row) {
        case VqRow::ChromaCorrector: return HasShader(gpu, Shader::CorrectChroma);
        case VqRow::CS2DispLogo: return HasShader(gpu, Shader::BlendLogo);
        case VqRow::DeintPullDown: return KernelSet::Of(gpu).Find(KernelName::CompareFields);
        default: return true;
    }
}

/// A bit of the driver's mask of available features.
struct CapabilityBit {
    uint32_t VqCapabilities::*word;
    uint32_t bit;
    VqFeature feature;
    uint32_t mode = 1;
    bool isChecked = true;  ///< on newer GPUs, the feature also has to be supported
};
constexpr CapabilityBit kCapabilityBits[] = {
    {&VqCapabilities::display, VqCapabilities::kLcdOverdrive, VqFeature::LCDOverdrive, 1,
     /*isChecked=*/false},
    {&VqCapabilities::display, VqCapabilities::kStaticGamma, VqFeature::StaticGamma},
    {&VqCapabilities::colors, VqCapabilities::kColorVibrance, VqFeature::ColorVibrance, 1,
     /*isChecked=*/false},
    {&VqCapabilities::colors, VqCapabilities::kFleshtone, VqFeature::FleshtoneEnhance},
    {&VqCapabilities::colors, VqCapabilities::kTrueWhite, VqFeature::TrueWhite},
    {&VqCapabilities::colors, VqCapabilities::kBlueStretch, VqFeature::BlueStretch},
    {&VqCapabilities::range, VqCapabilities::kColorRange, VqFeature::ColorRange},
    {&VqCapabilities::demo, VqCapabilities::kDemoWhole, VqFeature::DemoMode, DemoModes::kWhole},
    {&VqCapabilities::demo, VqCapabilities::kDemoHalf, VqFeature::DemoMode, DemoModes::kHalf},
};

}  // namespace

DetailedPanel::DetailedPanel(const Settings& settings)
    : ListedPanel(settings, SuperResolution, CQProfile4), block_(ReadDefaultVideoSettings(settings)) {}

/// Chooses the rows about features on battery, which depend on the GPU, and makes the first answers.
Status DetailedPanel::Build(AdapterCore& adapter) {
    const auto isClassic =
        static_cast<int32_t>(settings_.GetValue(Setting::CmForceClassicGlobalVqSettings)) >= 1;
    if (!isClassic && adapter.GetSystemInfo().GetCapabilityClass() >= kFirstNewerClass) {
        battery_ = {OPAllFeatures, OPQuorlVidOnly};
    }
    return ListedPanel::Build(adapter);
}

/// Stores the user's choices for features without a row, which the host sends with an event.
void DetailedPanel::TakeSettings(std::span<const std::byte> bytes) {
    HostVideoSettings block;
    if (!ReadRecord(bytes, block) || block.size != sizeof(block)) return;
    const std::scoped_lock lock(work_);
    block_ = block;
    Renew();
}

/// Shows in the panel whether the video is found to be shaky.
void DetailedPanel::SetShakeStatus(GpuDevice& device, bool isShaky) {
    const std::scoped_lock lock(work_);
    rows_.StateOf(CS2MVStatus).enabled = isShaky;
    SendState(device, CS2MVStatus);
}

void DetailedPanel::Offer() {
    Support();
    MakeAvailable();
    OfferDeinterlacing();
}

/// Marks the rows whose features the GPU supports, some only in mode 1. Two rows in a call are a range.
void DetailedPanel::Support() {
    const QualityManager& manager = Adapter().Quality();
    const auto modes = [&](VqFeature feature) { return manager.QuerySupported(feature); };
    const auto has = [&](VqFeature feature) { return (modes(feature) & 1) != 0; };
    const bool adapts = has(VqFeature::HolisticAdapt);
    const uint32_t denoise = modes(VqFeature::Denoise);
    const uint32_t detail = modes(VqFeature::DetailEnhance);
    // GPUs that compensate motion have their own rows for denoising, those of super resolution ("SR").
    const bool usesSrRows = (denoise & DenoiseModes::kMotionCompensated) != 0,
               usesPlainRows = !usesSrRows && (denoise & DenoiseModes::kPlain) != 0;

    SupportShakeRows();
    rows_.Support(FalseContour, FCStrength, modes(VqFeature::FalseContour) != 0);
    rows_.Support(UpscaleArtifact, has(VqFeature::ComprArtifRemov));
    rows_.Support(ColorStretchAdv, ColStretchGain, has(VqFeature::ColorStretch));
    rows_.Support(ColorVibrance, CVStrength, has(VqFeature::ColorVibrance));
    rows_.Support(ChromaCorrector, CCStrength, HasProgramOf(ChromaCorrector, Adapter().Variant()));

    rows_.Support(SuperResolution, SRDEStrength, detail != 0 && usesSrRows);
    // Super resolution enhances details after scaling. It only runs if none of these modes does so before.
    allowsSuperResolution_ =
        (detail & (DetailModes::kDrawn | DetailModes::kByKernels | DetailModes::kByWideKernels)) == 0;
    rows_.Support(EdgeEnhancement, EEStrength, detail != 0 && !rows_.IsSupported(SuperResolution));

    rows_.Support(SRDeNoise, SRDNStrength, usesSrRows);
    rows_.Support(DeNoise, DNStrength, usesPlainRows);
    rows_.Support(SRAutomaticDN, usesSrRows && adapts);
    rows_.Support(AutomaticDN, usesPlainRows && adapts);
    rows_.Support(MosquitoNoise, MNRStrength, modes(VqFeature::MosquitoNR) != 0);
    rows_.Support(AutomaticMNR, modes(VqFeature::MosquitoNR) != 0 && adapts);
    rows_.Support(DeBlocking, DBStrength, has(VqFeature::DeBlock));
    rows_.Support(AutomaticDB, has(VqFeature::DeBlock) && adapts);

    rows_.Support(FrameRateConv, FRCStrength,
                  (modes(VqFeature::FrameRateConv) & FrameRateModes::kGlobalMotion) != 0);
    rows_.Support(DynamicContrast, modes(VqFeature::DynamicContrast) != 0);
    rows_.Support(DeintAutoDetect, DeintPullDown, has(VqFeature::Deinterlace));
    if (!HasProgramOf(DeintPullDown, Adapter().Variant())) rows_.Support(DeintPullDown, false);
    // The permission for Direct3D 11 is only needed for these features.
    rows_.Support(VQOnDX11, denoise != 0 || detail != 0 || modes(VqFeature::DynamicContrast) != 0 ||
                                modes(VqFeature::CameraShake) != 0);
    rows_.SupportAnyway(CQSupport);  // even if the settings hide it. "CQ": profiles of single applications
    rows_.SupportAnyway(CQUpdate);
    rows_.Support(CQProcess0, CQProfile4, true);
}

/// Marks the rows about stabilisation that fit the GPU's kind of it, the older or the newer one. The engine
/// knows the kind even while displays or clocks rule stabilisation out.
void DetailedPanel::SupportShakeRows() {
    constexpr uint32_t kStrengthAttribute = 1;  // lets the user change the row's value
    QualityManager& manager = Adapter().Quality();
    uint32_t shake = 0;
    manager.WithEngine(
        [&](CapabilityEngine& engine) { shake = engine.GetModelSummary()[VqFeature::CameraShake]; });
    const bool isNewerKind = (shake & ShakeModes::kNewer) != 0;
    const bool isSupported =
        (manager.QuerySupported(VqFeature::CameraShake) & (ShakeModes::kOlder | ShakeModes::kAnyNewer)) != 0;
    rows_.Support(CameraShake, CSZoom,
                  isSupported && (shake & (ShakeModes::kOlder | ShakeModes::kNewer)) != 0);
    rows_.Support(CS2Simple, CS2MvDect, isSupported && isNewerKind);
    if (!HasProgramOf(CS2DispLogo, Adapter().Variant())) rows_.Support(CS2DispLogo, false);
    rows_.SetAttribute(CSStrength, CSZoom, kStrengthAttribute, !isNewerKind);
    rows_.SetAttribute(CS2Simple, CS2Simple, kStrengthAttribute, isNewerKind);

    // On battery, stabilisation may stay on: the newer kind on GPUs whose users choose what runs then, the
    // older kind on other GPUs whose capability class allows it.
    const bool isShakeKept = Adapter().GetSystemInfo().AllowsQualityOnBattery()
                                 ? isNewerKind
                                 : (shake & ShakeModes::kOlder) != 0 && manager.CanStabilizeOnBattery();
    rows_.Support(battery_.shake, isShakeKept);
    rows_.Support(battery_.all, isNewerKind);
}

/// Marks the rows whose features can run at present. Two rows in a call stand for all from one to the other.
void DetailedPanel::MakeAvailable() {
    const QualityManager& manager = Adapter().Quality();
    const auto modes = [&](VqFeature feature) { return manager.QueryAvailable(feature); };
    const auto has = [&](VqFeature feature) { return (modes(feature) & 1) != 0; };
    const bool adapts = has(VqFeature::HolisticAdapt);
    const uint32_t denoise = modes(VqFeature::Denoise);
    const bool hasDetail = modes(VqFeature::DetailEnhance) != 0;

    rows_.MakeAvailable(battery_.shake, manager.CanStabilizeOnBattery());
    rows_.MakeAvailable(battery_.all, true);
    const bool isSaving =
        !Adapter().Computer().HasFullPower() && battery_.ModeIn(rows_) == UserChoices::BatteryMode::None;
    const uint32_t shake = isSaving ? 0 : modes(VqFeature::CameraShake);
    rows_.MakeAvailable(CameraShake, CSZoom, (shake & (ShakeModes::kOlder | ShakeModes::kNewer)) != 0);
    rows_.MakeAvailable(CS2Simple, CS2MvDect, (shake & ShakeModes::kNewer) != 0);

    rows_.MakeAvailable(FalseContour, FCStrength, modes(VqFeature::FalseContour) != 0);
    rows_.MakeAvailable(UpscaleArtifact, has(VqFeature::ComprArtifRemov));
    rows_.MakeAvailable(ColorStretchAdv, ColStretchGain, has(VqFeature::ColorStretch));
    rows_.MakeAvailable(ColorVibrance, CVStrength, has(VqFeature::ColorVibrance));
    rows_.MakeAvailable(ChromaCorrector, CCStrength, !settings_.IsOn(Setting::ChromaCorrector_NA));

    const bool usesSrRows = rows_.IsSupported(SRDeNoise);
    const bool usesPlainRows = !usesSrRows && (denoise & DenoiseModes::kPlain) != 0;
    const bool removesNoise = (denoise & (DenoiseModes::kPlain | DenoiseModes::kMotionCompensated)) != 0;
    rows_.MakeAvailable(SRDeNoise, SRDNStrength, removesNoise && usesSrRows);
    rows_.MakeAvailable(DeNoise, DNStrength, usesPlainRows);
    rows_.MakeAvailable(SRAutomaticDN, removesNoise && usesSrRows && adapts);
    rows_.MakeAvailable(AutomaticDN, usesPlainRows && adapts);
    rows_.MakeAvailable(MosquitoNoise, MNRStrength, modes(VqFeature::MosquitoNR) != 0);
    rows_.MakeAvailable(AutomaticMNR, modes(VqFeature::MosquitoNR) != 0 && adapts);
    rows_.MakeAvailable(DeBlocking, DBStrength, has(VqFeature::DeBlock));
    rows_.MakeAvailable(AutomaticDB, has(VqFeature::DeBlock) && adapts);

    rows_.MakeAvailable(SuperResolution, SRDEStrength, hasDetail && rows_.IsSupported(SuperResolution));
    rows_.MakeAvailable(EdgeEnhancement, EEStrength, hasDetail && !rows_.IsSupported(SuperResolution));
    rows_.MakeAvailable(DynamicContrast, modes(VqFeature::DynamicContrast) != 0);
    rows_.MakeAvailable(DeintAutoDetect, DeintPullDown, has(VqFeature::Deinterlace));
    rows_.MakeAvailable(EnforceSmooth, VQOnDX11, true);
    // Stabilisation and frame rate conversion can't run together.
    rows_.MakeAvailable(
        FrameRateConv, FRCStrength,
        (modes(VqFeature::FrameRateConv) & FrameRateModes::kGlobalMotion) != 0 && !rows_.IsOn(CameraShake));
}

/// Offers all methods of deinterlacing up to the best one that is available, which is the default.
void DetailedPanel::OfferDeinterlacing() {
    const uint32_t modes = Adapter().Quality().QueryAvailable(VqFeature::Deinterlace);
    const auto best = static_cast<uint32_t>(BestDeintMode(modes));
    rows_.SetChoices(DeintMethod, /*choices=*/(2u << best) - 1, /*usual=*/1u << best);
}

/// Converts the rows to the user's choices, which the application's own replace.
ListedPanel::Answers DetailedPanel::MakeAnswers(const VideoProfile& profile) const {
    DetailedChoices choices(settings_, rows_, block_);
    choices.Take(profile);
    return choices.MakeAnswers(battery_, allowsSuperResolution_);
}

/// Sends the driver a mask of available features, most of which have no row, then the rows.
Status DetailedPanel::ReportCapabilities(GpuDevice& device) {
    const QualityManager& manager = Adapter().Quality();
    const bool checks = Adapter().GetSystemInfo().GetCapabilityClass() >= kFirstNewerClass;
    const bool stretches = GetUserChoices().colorStretch;
    VqCapabilities report;
    for (const CapabilityBit& bit : kCapabilityBits) {
        bool isOffered = (manager.QueryAvailable(bit.feature) & bit.mode) != 0;
        if (bit.isChecked && checks) isOffered &= (manager.QuerySupported(bit.feature) & bit.mode) != 0;
        if (bit.feature == VqFeature::TrueWhite) isOffered &= checks;  // older GPUs never report it
        // Vibrance isn't offered while colour stretch is on, which adjusts single hues.
        if (bit.feature == VqFeature::ColorVibrance) isOffered &= !stretches;
        if (isOffered) report.*bit.word |= bit.bit;
    }
    EscapeBlock<32> answer{32};  // begins with its size; what the driver answers isn't used
    device.Escape(VqEscapes::kCapabilities, std::as_bytes(std::span(&report, 1)), answer.Bytes());
    return ListedPanel::ReportCapabilities(device);
}

}  // namespace mmd
