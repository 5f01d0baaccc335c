/*
 * Keeps one table row for each video-quality feature, and converts the user's choices and settings
 * to modes and limits. `ModesOf` walks the rows for the plain switches, then sets the features
 * whose choice is a number or depends on another one. `TurnedOffTrace` stores its state under the
 * same index as the table: after a restart, `Follow` is called after each rule with the modes that
 * are left, and `Log` comes last, since it reads what `Follow` has recorded. The remaining
 * functions decide whether features may run at all, and how far.
 */
#include "capability/engine/vq_feature_rules.h"

#include <algorithm>
#include <iterator>

#include "capability/engine/deinterlacing.h"
#include "capability/quality_manager.h"
#include "module/adapter_core.h"
#include "services/settings.h"
#include "services/trace.h"

namespace mmd {
namespace {

/// The bit of the deinterlacing method that the user has chosen; empty if the library chooses automatically.
std::optional<uint32_t> MethodOf(const UserChoices& choices) {
    // The number is an index into `kDeintBits`, so one past the end must not reach the lookup. It
    // counts as no choice.
    if (choices.isDeinterlaceAutomatic || choices.deinterlaceMethod >= kDeintBits.size()) return {};
    return kDeintBits[choices.deinterlaceMethod];
}

using enum VqFeature;
constexpr uint32_t kOn = 1;                   // the only mode of most features
constexpr uint32_t kAnySuperRes = 1 | 2 | 4;  // three modes that do the same

}  // namespace

// Each row has the members of `VqFeatureRule` in their order: the feature, its field in use cases, the
// settings for supported and for running modes, the user's switch, and the modes that may run if it is on.
constexpr std::array<VqFeatureRule, kVqFeatureCount> kVqFeatureRules{{
    {Decode1stStream, &FeaturePart::decode, Setting::CmSupp_Decode1stStream, Setting::CmMode_Decode1stStream},
    {Decode2ndStream, &FeaturePart::decodeSecond, Setting::CmSupp_Decode2ndStream,
     Setting::CmMode_Decode2ndStream},
    {Deinterlace, &FeaturePart::deinterlace, Setting::CmSupp_Deinterlace, Setting::CmMode_Deinterlace},
    {Denoise, &FeaturePart::denoise, Setting::CmSupp_Denoise, Setting::CmMode_Denoise, &UserChoices::denoise,
     DenoiseModes::kAll},
    {Pulldown, &FeaturePart::pulldown, Setting::CmSupp_Pulldown, Setting::CmMode_Pulldown},
    {Scaling, &FeaturePart::scaling, Setting::CmSupp_Scaling, Setting::CmMode_Scaling},
    {DetailEnhance, &FeaturePart::detailEnhance, Setting::CmSupp_DetailEnhance, Setting::CmMode_DetailEnhance,
     &UserChoices::detail, DetailModes::kAllBeforeScaling},
    {ColorVibrance, &FeaturePart::colorVibrance, Setting::CmSupp_ColorVibrance, Setting::CmMode_ColorVibrance,
     &UserChoices::colorVibrance, kOn},
    {DynamicContrast, &FeaturePart::dynamicContrast, Setting::CmSupp_DynamicContrast,
     Setting::CmMode_DynamicContrast, &UserChoices::dynamicContrast, ContrastModes::kAll},
    {FleshtoneEnhance, &FeaturePart::fleshtoneEnhance, Setting::CmSupp_FleshtoneEnhance,
     Setting::CmMode_FleshtoneEnhance, &UserChoices::fleshtone, kOn},
    {TrueWhite, &FeaturePart::trueWhite, Setting::CmSupp_TrueWhite, Setting::CmMode_TrueWhite},
    {YUY2ToNV12, &FeaturePart::yuy2ToNV12, Setting::CmSupp_YUY2ToNV12, Setting::CmMode_YUY2ToNV12},
    {ComprArtifRemov, &FeaturePart::comprArtifRemov, Setting::CmSupp_ComprArtifRemov,
     Setting::CmMode_ComprArtifRemov, &UserChoices::comprArtifRemov, kOn},
    {LCDOverdrive, &FeaturePart::lcdOverdrive, Setting::CmSupp_LCDOverdrive, Setting::CmMode_LCDOverdrive,
     &UserChoices::lcdOverdrive, kOn},
    {FrameRateConv, &FeaturePart::frameRateConv, Setting::CmSupp_FrameRateConv, Setting::CmMode_FrameRateConv,
     &UserChoices::frameRateConv, FrameRateModes::kGlobalMotion},
    {MCOM, &FeaturePart::mcom, Setting::CmSupp_MCOM, Setting::CmMode_MCOM},
    {YuvPcomShaders, &FeaturePart::yuvPcomShaders, Setting::CmSupp_YuvPcomShaders,
     Setting::CmMode_YuvPcomShaders},
    {BlueStretch, &FeaturePart::blueStretch, Setting::CmSupp_BlueStretch, Setting::CmMode_BlueStretch,
     &UserChoices::blueStretch, kOn},
    {StaticGamma, &FeaturePart::staticGamma, Setting::CmSupp_StaticGamma, Setting::CmMode_StaticGamma,
     &UserChoices::staticGamma, kOn},
    {ColorRange, &FeaturePart::dynamicRange, Setting::CmSupp_ColorRange, Setting::CmMode_ColorRange},
    {Smrhd, &FeaturePart::smrhd, Setting::CmSupp_Smrhd, Setting::CmMode_Smrhd},
    {DemoMode, &FeaturePart::demoMode, Setting::CmSupp_DemoMode, Setting::CmMode_DemoMode},
    {MosquitoNR, &FeaturePart::mosquitoNR, Setting::CmSupp_MosquitoNR, Setting::CmMode_MosquitoNR,
     &UserChoices::mosquitoNoise, ArtefactModes::kAll},
    {DeBlock, &FeaturePart::deblock, Setting::CmSupp_DeBlock, Setting::CmMode_DeBlock,
     &UserChoices::deblocking, kOn},
    {DecodeTile, &FeaturePart::decodeTile},
    {CameraShake, &FeaturePart::cameraShake, Setting::CmSupp_CameraShake, Setting::CmMode_CameraShake},
    {ShakeDetection, nullptr, {}, Setting::CmMode_ShakeDetection, &UserChoices::shakeDetection, kOn},
    {FalseContour, &FeaturePart::falseContour, Setting::CmSupp_FalseContour, Setting::CmMode_FalseContour,
     &UserChoices::falseContour, ArtefactModes::kAll},
    {SuperRes, &FeaturePart::superRes, Setting::CmSupp_SuperRes, Setting::CmMode_SuperRes,
     &UserChoices::superResolution, kAnySuperRes},
    {HolisticAdapt, &FeaturePart::holisticAdapt, Setting::CmSupp_HolisticAdapt, Setting::CmMode_HolisticAdapt,
     &UserChoices::holisticAdapt, kOn},
    {ColorStretch, &FeaturePart::colorStretch, Setting::CmSupp_ColorStretch, Setting::CmMode_ColorStretch,
     &UserChoices::colorStretch, kOn},
}};

// A feature's number is its index in the table.
static_assert([] {
    // Checked at compile time because `RuleOf` and `TurnedOffTrace` use the number as an index
    // without a search. A row in the wrong place fails the build, and so does a missing one: the
    // empty row left at the end would have feature 0.
    for (size_t i = 0; i < kVqFeatureCount; ++i) {
        if (kVqFeatureRules[i].feature != static_cast<VqFeature>(i)) return false;
    }
    return true;
}());

// `rule` defaults to the place of the call, so the call itself identifies the rule. Without a call
// after some rule, the next call would be blamed for what that rule turned off.
void TurnedOffTrace::Follow(const FeatureModes& left, const std::source_location& rule) {
    for (size_t i = 0; i < kVqFeatureCount; ++i) {
        if (left[static_cast<VqFeature>(i)] != 0) {
            rules_[i] = {};  // a later rule may turn on what an earlier one has turned off
        } else if (rules_[i].line() == 0) {
            // Only the first rule that leaves the feature off is kept. If two rules in a row leave
            // `Denoise` at 0, the second finds a line other than 0 and changes nothing.
            rules_[i] = rule;
        }
    }
}

// `loggedLines_` outlives `Restart`, which only clears `rules_`. That is why a rule isn't logged
// again for the same improvement in later decisions.
void TurnedOffTrace::Log(const FeatureModes& wanted, const FeatureModes& supported) {
    // The log only has lines of source, so the line of each call names the improvement.
    const auto log = [&](VqFeature feature,
                         const std::source_location& name = std::source_location::current()) {
        const auto i = static_cast<size_t>(feature);
        const uint_least32_t line = rules_[i].line();
        if (line == 0 || wanted[feature] == 0 || supported[feature] == 0) return;
        // Finds the rule or, if it wasn't logged yet, the first free entry.
        const auto entry = std::ranges::find_if(
            loggedLines_[i], [line](uint_least32_t logged) { return logged == line || logged == 0; });
        if (entry == loggedLines_[i].end() || *entry == line) return;
        *entry = line;
        // The messages form a pair: first the line of the call below that names the improvement,
        // then the rule that turned it off.
        TraceFailure(TraceCategory::CapabilityEngine, name);
        TraceFailure(TraceCategory::CapabilityEngine, rules_[i]);
    };
    // Each call needs a source line of its own, or the log couldn't tell two improvements apart.
    log(Denoise);
    log(MosquitoNR);
    log(DeBlock);
    log(FalseContour);
    log(DynamicContrast);
    log(CameraShake);
    log(FrameRateConv);
    log(ColorVibrance);
    log(FleshtoneEnhance);
    log(BlueStretch);
    log(ColorStretch);
    log(StaticGamma);
    log(ComprArtifRemov);
    // Super resolution that is still on makes up for missing detail enhancement, so the latter is
    // only reported if both are off.
    const bool hasSuperRes = rules_[static_cast<size_t>(SuperRes)].line() == 0;  // enhances details, too
    if (!hasSuperRes) log(DetailEnhance);
}

// Each limit is replaced on its own; one whose setting isn't on keeps the value that the caller
// passed in.
void OverrideLimits(const Settings& settings, FeatureModes::ComposingLimits& limits) {
    const auto replace = [&](uint32_t& limit, Setting setting) {
        if (settings.IsOn(setting)) limit = settings.GetValue(setting);
    };
    replace(limits.width, Setting::CmMode_MaximumPCOMResolutionWidth);
    replace(limits.height, Setting::CmMode_MaximumPCOMResolutionHeight);
    replace(limits.depth, Setting::CmMode_MaximumPCOMResolutionDepth);
    replace(limits.frameRate, Setting::CmMode_MaximumPCOMFrameRate);
}

// The comparison is signed, so a value with the highest bit set, such as 0xFFFFFFFF, is read as -1
// and doesn't forbid anything.
bool IsVideoQualityForbidden(const AdapterCore& adapter) {
    return static_cast<int32_t>(adapter.GetSettings().GetValue(Setting::Cm_DisableVQOnDX11)) > 0;
}

// The prohibition is tested first and therefore beats any permission. After that, one reason is
// enough: no permission is needed, the setting is exactly 1, or the user agrees.
bool AllowsVideoQuality(const AdapterCore& adapter, bool needsPermission) {
    if (IsVideoQualityForbidden(adapter)) return false;
    return !needsPermission || adapter.GetSettings().GetValue(Setting::Cm_EnableCMOnDX11) == 1 ||
           adapter.Quality().GetUserChoices().direct3D11;  // the user's permission for Direct3D 11
}

uint32_t DeinterlacingFor(uint32_t method, const UserChoices& choices) {
    // Methods are compared by their bits, where the lower one is the simpler. If 8 is wanted and
    // the user chose 4, the result is 4; if 1 is wanted, it stays 1. Without a choice, `method` is
    // compared with itself and returned.
    return std::min(method, MethodOf(choices).value_or(method));
}

FeatureModes ModesOf(const UserChoices& choices) {
    FeatureModes modes;
    for (const VqFeatureRule& rule : kVqFeatureRules) {
        // A switch that is off still sets the feature, to 0. This differs from leaving it unset,
        // which `ApplyModeOverrides` tests with `IsSet`. For example, `detail` gives 1 | 2 | 4 |
        // 16 = 23 when on, without `kAfterScaling`.
        if (rule.choice) modes.Set(rule.feature, choices.*rule.choice ? rule.modesWhenOn : 0);
    }
    const auto method = MethodOf(choices);
    // Left unset without a method, so that `ApplyModeOverrides` can add all the methods that the
    // settings support.
    if (method) modes.Set(Deinterlace, *method);
    // Pulldown can only be detected by motion-adaptive deinterlacing.
    const bool isAdaptive = method ? (*method & kAdaptiveDeinterlacing) != 0 : choices.isDeinterlaceAutomatic;
    // If the method's number is out of range and the automatic choice is off, `isAdaptive` is
    // false, and pulldown is set to 0.
    modes.Set(Pulldown, choices.pulldown && isAdaptive);
    modes.Set(ColorRange, choices.dynamicRange != 0);

    // By `UserChoices::demoMode`, which numbers its demonstrations 1 and 3.
    constexpr uint32_t kDemonstrations[] = {0, DemoModes::kHalf, 0, DemoModes::kWhole};
    // Number 1 gives `kHalf`, which is 2, and number 3 gives `kWhole`, which is 1. Numbers 0 and 2
    // turn the demonstration off, and those from 4 on leave it unset.
    if (choices.demoMode < std::size(kDemonstrations)) modes.Set(DemoMode, kDemonstrations[choices.demoMode]);
    return modes;
}

}  // namespace mmd
