/*
 * Decides which rows of the control panel a GPU can offer and turns the rows' states into the
 * choices and strengths that picture processing uses. Offer first records what the GPU supports,
 * then what is available at present, because the second step reads results of the first.
 * MakeAnswers later combines the rows with block_, which holds the values that no row has. The two
 * battery rows are picked once in Build, and the other methods reach them through batteryAll_ and
 * batteryShake_. The host's setters change this shared state only while they hold work_.
 */
#include "capability/features/vq_feature_table_a.h"

#include <algorithm>
#include <mutex>

#include "capability/cap_manager.h"
#include "capability/system_info.h"
#include "module/adapter_core.h"
#include "module/adapter_info.h"
#include "module/device_base.h"
#include "power/decode_power_queue.h"

namespace mmd {
namespace {

using enum VqRow;

constexpr uint32_t kFirstClassWithPowerRows = 58;

/// The mode that the control panel calls by the number of its highest bit.
uint32_t DeinterlacingSteps(uint32_t modes) {
    // Returns the position of the highest method present, not its bit: modes 15 give 4, modes 79
    // give 5 because bit 64 is fifth in the list, and modes without a listed bit give 0.
    uint32_t steps = 0;
    for (uint32_t step = 1; const uint32_t method : {1u, 2u, 4u, 8u, 64u}) {
        if ((modes & method) != 0) steps = step;
        ++step;
    }
    return steps;
}

}  // namespace

VqFeatureTableA::VqFeatureTableA(const Settings& settings)
    : ListedFeatureTable(settings, SuperResolution, CQProfile4), block_(VqSettingsBlock::From(settings)) {}

Status VqFeatureTableA::Build(AdapterCore& adapter) {
    const auto isClassic =
        static_cast<int32_t>(settings_.GetValue(Setting::CmForceClassicGlobalVqSettings)) >= 1;
    // The battery rows must be settled before any use of batteryAll_ and batteryShake_. From class
    // 58 on the OP rows take the place of the BS rows, unless the classic setting is at least 1.
    // The setting is compared as a signed number, so a value with its top bit set doesn't count as
    // classic.
    if (!isClassic && adapter.GetSystemInfo().GetCapabilityClass() >= kFirstClassWithPowerRows) {
        batteryAll_ = OPAllFeatures;
        batteryShake_ = OPQuorlVidOnly;
    }
    return ListedFeatureTable::Build(adapter);
}

void VqFeatureTableA::SetSettingsBlock(std::span<const std::byte> bytes) {
    VqSettingsBlock block;
    // A record that can't be read, or whose own size field isn't 128, leaves the present block and
    // the answers untouched. This check works on a local copy, so it needs no lock.
    if (!ReadRecord(bytes, block) || block.size != sizeof(block)) return;
    const std::scoped_lock lock(work_);
    block_ = block;
    // Renew runs while work_ is still held, so the new block and what is derived from it change
    // together.
    Renew();
}

void VqFeatureTableA::SetMotionDetectStatus(MmdDeviceBase& device, bool isMoving) {
    // The lock spans both steps, so the state sent to the device is the one just stored and not
    // that of another caller.
    const std::scoped_lock lock(work_);
    rows_.StateOf(CS2MVStatus).enabled = isMoving;
    SendState(device, CS2MVStatus);
}

void VqFeatureTableA::Offer(MmdDeviceBase& device) {
    // Support has to come first: MakeAvailable asks IsSupported to decide between the rows for
    // scaling and the plain ones.
    Support();
    MakeAvailable(device);
    OfferDeinterlacing();
}

void VqFeatureTableA::Support() {
    const CapManager& manager = Adapter().Manager();
    const auto modes = [&](VqFeature feature) { return manager.QuerySupported(feature); };
    const bool adapts = (modes(VqFeature::HolisticAdapt) & 1) != 0;
    const uint32_t denoise = modes(VqFeature::Denoise);
    const uint32_t detail = modes(VqFeature::DetailEnhance);

    SupportShakeRows();
    rows_.Support(FalseContour, FCStrength, modes(VqFeature::FalseContour) != 0);
    rows_.Support(UpscaleArtifact, (modes(VqFeature::ComprArtifRemov) & 1) != 0);
    rows_.Support(ColorStretchAdv, ColStretchGain, (modes(VqFeature::ColorStretch) & 1) != 0);
    rows_.Support(ColorVibrance, CVStrength, (modes(VqFeature::ColorVibrance) & 1) != 0);
    rows_.Support(ChromaCorrector, CCStrength, true);

    // SuperResolution needs some detail mode as well as denoise mode 2. The two lines below read
    // the result back through IsSupported, so this row must be settled before them.
    rows_.Support(SuperResolution, SRDEStrength, detail != 0 && (denoise & 2) != 0);
    // If SuperResolution counts as supported and detail is 7, this becomes false, and FillChoices
    // then reports detail without superResolution. It is true if none of the three lowest detail
    // bits is set, or without SuperResolution.
    scalesWithDetail_ = !rows_.IsSupported(SuperResolution) || (detail & 7) == 0;
    rows_.Support(EdgeEnhancement, EEStrength, detail != 0 && !rows_.IsSupported(SuperResolution));

    // Noise is removed either by the enhancement that also scales, or on its own.
    const bool scales = (denoise & 2) != 0, isPlain = !scales && (denoise & 1) != 0;
    // The two noise rows exclude each other: denoise 3 has both bits, but scales wins and DeNoise
    // stays unsupported. The automatic rows follow the same split and also need holistic
    // adaptation.
    rows_.Support(SRDeNoise, SRDNStrength, scales);
    rows_.Support(DeNoise, DNStrength, isPlain);
    rows_.Support(SRAutomaticDN, scales && adapts);
    rows_.Support(AutomaticDN, isPlain && adapts);
    rows_.Support(MosquitoNoise, MNRStrength, modes(VqFeature::MosquitoNR) != 0);
    rows_.Support(AutomaticMNR, modes(VqFeature::MosquitoNR) != 0 && adapts);
    rows_.Support(DeBlocking, DBStrength, (modes(VqFeature::DeBlock) & 1) != 0);
    rows_.Support(AutomaticDB, (modes(VqFeature::DeBlock) & 1) != 0 && adapts);

    rows_.Support(FrameRateConv, FRCStrength, (modes(VqFeature::FrameRateConv) & 2) != 0);
    rows_.Support(DynamicContrast, modes(VqFeature::DynamicContrast) != 0);
    rows_.Support(DeintAutoDetect, DeintPullDown, (modes(VqFeature::Deinterlace) & 1) != 0);
    rows_.Support(VQOnDX11, true);
    rows_.SupportAnyway(CQSupport);
    rows_.SupportAnyway(CQUpdate);
    rows_.Support(CQProcess0, CQProfile4, true);
}

/// The GPU's use cases tell how pictures could be steadied, whatever holds at present.
void VqFeatureTableA::SupportShakeRows() {
    constexpr uint32_t kStrengthAttribute = 1;
    CapManager& manager = Adapter().Manager();
    // The callback fills this from the engine's summary; 0 stands for no stabilisation at all.
    uint32_t shake = 0;
    manager.WithEngine(
        [&](CapabilityEngine& engine) { shake = engine.GetModelSummary()[VqFeature::CameraShake]; });
    const bool hasOwnPrograms = (shake & 2) != 0;
    const bool isSupported = (manager.QuerySupported(VqFeature::CameraShake) & 7) != 0;
    rows_.Support(CameraShake, CSZoom, isSupported && (shake & 3) != 0);
    rows_.Support(CS2Simple, CS2MvDect, isSupported && hasOwnPrograms);
    // The strength attribute belongs to one of the two places: to CS2Simple if mode 2 is there,
    // else to CSStrength.
    rows_.SetAttribute(CSStrength, CSZoom, kStrengthAttribute, !hasOwnPrograms);
    rows_.SetAttribute(CS2Simple, CS2Simple, kStrengthAttribute, hasOwnPrograms);

    // The condition for keeping stabilisation on battery differs by system: where quality is
    // allowed on battery, mode 2 decides; elsewhere it takes mode 1 and a GPU of the stabilisation
    // class.
    const bool isShakeKept = Adapter().GetSystemInfo().AllowsQualityOnBattery()
                                 ? hasOwnPrograms
                                 : (shake & 1) != 0 && manager.IsStabilizationClass();
    rows_.Support(batteryShake_, isShakeKept);
    rows_.Support(batteryAll_, hasOwnPrograms);
}

void VqFeatureTableA::MakeAvailable(MmdDeviceBase& device) {
    const CapManager& manager = Adapter().Manager();
    const auto modes = [&](VqFeature feature) { return manager.QueryAvailable(feature); };
    const bool adapts = (modes(VqFeature::HolisticAdapt) & 1) != 0;
    const uint32_t denoise = modes(VqFeature::Denoise);
    const bool hasDetail = modes(VqFeature::DetailEnhance) != 0;

    // The battery rows come before the shake rows because BatteryMode, called just below, asks
    // whether they are on.
    rows_.MakeAvailable(batteryShake_, manager.IsStabilizationClass());
    rows_.MakeAvailable(batteryAll_, true);
    // Stabilisation is withheld only if the power event state isn't set for this device and
    // neither battery row is on. The modes then count as 0, so both groups of shake rows become
    // unavailable.
    const bool isSaving = !Adapter().PowerQueue().IsPowerEventStateSet(device) &&
                          BatteryMode() == UserChoices::BatteryMode::None;
    const uint32_t shake = isSaving ? 0 : modes(VqFeature::CameraShake);
    // Mode 1 makes only the first group available and mode 2 makes both, while mode 4 alone makes
    // neither.
    rows_.MakeAvailable(CameraShake, CSZoom, (shake & 3) != 0);
    rows_.MakeAvailable(CS2Simple, CS2MvDect, (shake & 2) != 0);

    rows_.MakeAvailable(FalseContour, FCStrength, modes(VqFeature::FalseContour) != 0);
    rows_.MakeAvailable(UpscaleArtifact, (modes(VqFeature::ComprArtifRemov) & 1) != 0);
    rows_.MakeAvailable(ColorStretchAdv, ColStretchGain, (modes(VqFeature::ColorStretch) & 1) != 0);
    rows_.MakeAvailable(ColorVibrance, CVStrength, (modes(VqFeature::ColorVibrance) & 1) != 0);
    rows_.MakeAvailable(ChromaCorrector, CCStrength, !settings_.IsOn(Setting::ChromaCorrector_NA));

    // What is supported, not what is available now, picks the noise row, so the panel doesn't swap
    // rows when modes drop out. If SRDeNoise is supported and only denoise mode 1 is left,
    // SRDeNoise stays available and DeNoise doesn't.
    const bool scales = rows_.IsSupported(SRDeNoise);
    const bool removesNoise = (denoise & 3) != 0;
    rows_.MakeAvailable(SRDeNoise, SRDNStrength, removesNoise && scales);
    rows_.MakeAvailable(DeNoise, DNStrength, (denoise & 1) != 0 && !scales);
    rows_.MakeAvailable(SRAutomaticDN, removesNoise && scales && adapts);
    rows_.MakeAvailable(AutomaticDN, (denoise & 1) != 0 && !scales && adapts);
    rows_.MakeAvailable(MosquitoNoise, MNRStrength, modes(VqFeature::MosquitoNR) != 0);
    rows_.MakeAvailable(AutomaticMNR, modes(VqFeature::MosquitoNR) != 0 && adapts);
    rows_.MakeAvailable(DeBlocking, DBStrength, (modes(VqFeature::DeBlock) & 1) != 0);
    rows_.MakeAvailable(AutomaticDB, (modes(VqFeature::DeBlock) & 1) != 0 && adapts);

    rows_.MakeAvailable(SuperResolution, SRDEStrength, hasDetail && rows_.IsSupported(SuperResolution));
    rows_.MakeAvailable(EdgeEnhancement, EEStrength, hasDetail && !rows_.IsSupported(SuperResolution));
    rows_.MakeAvailable(DynamicContrast, modes(VqFeature::DynamicContrast) != 0);
    rows_.MakeAvailable(DeintAutoDetect, DeintPullDown, (modes(VqFeature::Deinterlace) & 1) != 0);
    rows_.MakeAvailable(EnforceSmooth, VQOnDX11, true);
    rows_.MakeAvailable(FrameRateConv, FRCStrength, (modes(VqFeature::FrameRateConv) & 2) != 0);
}

void VqFeatureTableA::OfferDeinterlacing() {
    const uint32_t steps = DeinterlacingSteps(Adapter().Manager().QueryAvailable(VqFeature::Deinterlace));
    // The mask has a bit for each number from 0 to steps, and the last argument is the bit of the
    // highest one. With 4 steps these are 31 and 16; with none, both are 1, so only choice 0
    // remains.
    rows_.SetChoices(DeintMethod, (2u << steps) - 1, 1u << steps);
}

UserChoices::BatteryMode VqFeatureTableA::BatteryMode() const {
    using enum UserChoices::BatteryMode;
    // The row for all features wins if both are on.
    if (rows_.IsOn(batteryAll_)) return All;
    return rows_.IsOn(batteryShake_) ? StabilizationOnly : None;
}

float VqFeatureTableA::StrengthOf(std::initializer_list<VqRow> rows, uint32_t otherwise) const {
    // The order of the rows is their precedence. An offered row's value counts even if it is 0;
    // the fallback is used only if no row is offered.
    for (const VqRow row : rows) {
        if (rows_.IsOffered(row)) return rows_.Value(row);
    }
    return static_cast<float>(otherwise);
}

void VqFeatureTableA::FillChoices(UserChoices& choices) const {
    const struct {
        bool UserChoices::*choice;
        VqRow row;
    } switches[] = {
        {&UserChoices::colorVibrance, ColorVibrance},     {&UserChoices::dynamicContrast, DynamicContrast},
        {&UserChoices::mosquitoNoise, MosquitoNoise},     {&UserChoices::deblocking, DeBlocking},
        {&UserChoices::cameraShake, CameraShake},         {&UserChoices::cameraShakeLevel, CameraShake},
        {&UserChoices::shakeDetection, CS2MvDect},        {&UserChoices::falseContour, FalseContour},
        {&UserChoices::comprArtifRemov, UpscaleArtifact}, {&UserChoices::frameRateConv, FrameRateConv},
    };
    // One row may feed several choices: CameraShake sets both cameraShake and cameraShakeLevel.
    for (const auto& [choice, row] : switches) choices.*choice = rows_.IsOn(row);
    // Denoise and detail each have two alternative rows, and either one turns the choice on.
    choices.denoise = rows_.IsOn(DeNoise) || rows_.IsOn(SRDeNoise);
    choices.detail = rows_.IsOn(EdgeEnhancement) || rows_.IsOn(SuperResolution);
    choices.superResolution = rows_.IsOn(SuperResolution) && scalesWithDetail_;
    choices.colorStretch =
        rows_.IsOn(settings_.IsOn(Setting::ColorUseAdvancedControls) ? ColorStretchAdv : ColorStretchStd);
    choices.direct3D11 = rows_.IsEnabled(VQOnDX11) && rows_.IsSupported(VQOnDX11);

    const auto adapts = [&](VqRow feature, VqRow automatic) {
        // An automatic row counts only while the feature it steers is enabled too, so switching
        // off DeNoise also drops the denoise bit from holisticOptions.
        return rows_.IsEnabled(feature) && rows_.IsOn(automatic);
    };
    if (adapts(MosquitoNoise, AutomaticMNR)) choices.holisticOptions |= UserChoices::kMosquitoNoise;
    if (adapts(DeNoise, AutomaticDN) || adapts(SRDeNoise, SRAutomaticDN))
        choices.holisticOptions |= UserChoices::kDenoise;
    if (adapts(DeBlocking, AutomaticDB)) choices.holisticOptions |= UserChoices::kDeblocking;
    choices.holisticAdapt = choices.holisticOptions != 0;
}

FeatureStrengths VqFeatureTableA::MakeStrengths() const {
    constexpr float kDetailSteps = 10;
    // EdgeEnhancement's strength is used as it stands, while the one of SuperResolution is
    // multiplied by 10 to serve as detail, so 0.5 becomes 5. Strengths without a row come straight
    // from block_.
    FeatureStrengths strengths{
        .denoise = StrengthOf({DNStrength, SRDNStrength}, block_.denoiseStrength),
        .detail = rows_.IsOffered(EdgeEnhancement)   ? rows_.Value(EEStrength)
                  : rows_.IsOffered(SuperResolution) ? rows_.Value(SRDEStrength) * kDetailSteps
                                                     : 0,
        .superResolution = rows_.Value(SRDEStrength),
        .colorVibrance = StrengthOf({CVStrength}, block_.vibranceStrength),
        .fleshtone = static_cast<float>(block_.fleshtoneStrength),
        .mosquitoNoise = StrengthOf({MNRStrength}, block_.mosquitoStrength),
        .deblocking = StrengthOf({DBStrength}, block_.deblockStrength),
        .falseContour = rows_.Value(FCStrength),
        .staticGamma = static_cast<float>(block_.staticGamma),
        .shakeStrength = rows_.Value(CSStrength),
        .shakeDelay = rows_.Value(CSDelay),
        .shakeZoom = rows_.Value(CSZoom),
        .showsShakeBesideOriginal = rows_.IsOn(CS2SideBySide),
        .showsShakeLogo = rows_.IsOn(CS2DispLogo),
        .correctsChroma = !settings_.IsOn(Setting::ChromaCorrector_NA) && rows_.IsEnabled(ChromaCorrector),
        .chromaCorrection = rows_.Value(CCStrength),
        .hidesScalingArtifacts = rows_.IsOn(UpscaleArtifact)};

    constexpr float kRates[] = {0.25f, 0.5f, 1};
    // No choice counts as 0 and gives 0.25; choices above 2 are cut to 2 and give 1, which keeps
    // the index inside the table.
    strengths.frameRateConversion = kRates[std::min(rows_.Choice(FRCStrength).value_or(0), 2u)];

    const bool isEachOwn = settings_.IsOn(Setting::ColorUseAdvancedControls);
    // The cast through a signed integer keeps negative angles: a stored 0xFFFFFFF6 becomes -10 and
    // not a huge positive number.
    const auto usualAngle =
        static_cast<float>(static_cast<int32_t>(settings_.GetValue(Setting::ColorStretchAngle_DEF)));
    for (size_t i = 0; i < strengths.colorStretch.size(); ++i) {
        // Angle and gain rows of the colours alternate in VqRow, so colour i lies 2 * i rows after
        // the first: i = 2 reads the rows four places on. Reordering those rows would mix up
        // angles and gains.
        const auto row = [i](VqRow first) { return static_cast<VqRow>(static_cast<size_t>(first) + 2 * i); };
        strengths.colorStretch[i] =
            isEachOwn ? FeatureStrengths::StretchedColor{rows_.Value(row(ColStretchAngl1)),
                                                         rows_.Value(row(ColStretchGain1))}
                      : FeatureStrengths::StretchedColor{usualAngle, rows_.Value(ColStretchGain)};
    }
    return strengths;
}

ListedFeatureTable::Answers VqFeatureTableA::MakeAnswers() const {
    constexpr uint32_t kLastMethod = 5;
    const uint32_t method = rows_.Choice(DeintMethod).value_or(0);
    // Numbers out of range fall back to 0 instead of being passed on: methods above 5, the most
    // that DeinterlacingSteps returns, and likewise dynamic ranges above 2 and demo modes above 3.
    // Colour values are scaled from integers, so a contrast of 100 becomes 1 and a hue of 25
    // becomes 2.5.
    UserChoices choices{.deinterlaceMethod = method <= kLastMethod ? method : 0,
                        .isDeinterlaceAutomatic = rows_.IsEnabled(DeintAutoDetect),
                        .pulldown = rows_.IsEnabled(DeintPullDown),
                        .dynamicRange = block_.dynamicRange <= 2 ? block_.dynamicRange : 0,
                        .demoMode = block_.demoMode <= 3 ? block_.demoMode : 0,
                        .batteryMode = BatteryMode(),
                        .fleshtone = block_.Has(VqSettingsBlock::kFleshtone),
                        .lcdOverdrive = block_.Has(VqSettingsBlock::kLcdOverdrive),
                        .staticGamma = block_.Has(VqSettingsBlock::kStaticGamma),
                        .blueStretch = block_.Has(VqSettingsBlock::kBlueStretch),
                        .trueWhite = block_.Has(VqSettingsBlock::kTrueWhite),
                        .overridesModel = block_.Has(VqSettingsBlock::kOverridesModel),
                        .internetVideo = block_.Has(VqSettingsBlock::kInternetVideo),
                        .isDefaultPreset = false,
                        .profileFlag = block_.profileFlag == 1,
                        .mirrorsOverlays = block_.underlayMode == 1,
                        .lrtcCoefficient = static_cast<float>(block_.lrtcCoefficient),
                        .brightness = static_cast<float>(block_.brightness),
                        .contrast = static_cast<float>(block_.contrast) / 100,
                        .hue = static_cast<float>(block_.hue) / 10,
                        .saturation = static_cast<float>(block_.saturation) / 100};
    FillChoices(choices);

    std::optional<ColorControls> colors;
    // Colours are handed over only if profileFlag isn't 1; otherwise the optional stays empty,
    // which differs from passing neutral values.
    if (!choices.profileFlag)
        colors = {choices.brightness, choices.contrast, choices.hue, choices.saturation};
    return {choices, MakeStrengths(), colors};
}

/// The driver also keeps a summary in bits. On newer GPUs a feature counts only if its modes are supported,
/// too.
Status VqFeatureTableA::ReportCapabilities(MmdDeviceBase& device) {
    // One bit of the report: a 32-bit word at a byte offset, the bit's place in it, and the mode
    // that sets it. Entries with isChecked false go by availability alone on each class.
    struct Bit {
        size_t offset;
        uint32_t place;
        VqFeature feature;
        uint32_t mode = 1;
        bool isChecked = true;
    };
    constexpr Bit kBits[] = {
        {12, 4, VqFeature::LCDOverdrive, 1, false},
        {12, 6, VqFeature::StaticGamma},
        {16, 0, VqFeature::ColorVibrance, 1, false},
        {16, 1, VqFeature::FleshtoneEnhance},
        {16, 2, VqFeature::TrueWhite},
        {16, 3, VqFeature::BlueStretch},
        {20, 0, VqFeature::ColorRange},
        {52, 1, VqFeature::DemoMode},
        {52, 2, VqFeature::DemoMode, 2},
    };
    EscapeBlock<64> report{64, 0x1E};
    report.Put(24, 1u);
    // This word must be filled before the loop, which only adds bits: if both demo modes are
    // offered, 9 becomes 15.
    report.Put(52, 9u);
    report.Put(56, 15u);

    const CapManager& manager = Adapter().Manager();
    const bool checks = Adapter().GetSystemInfo().GetCapabilityClass() >= kFirstClassWithPowerRows;
    const bool stretches = GetUserChoices().colorStretch;
    for (const Bit& bit : kBits) {
        bool isOffered = (manager.QueryAvailable(bit.feature) & bit.mode) != 0;
        if (bit.isChecked && checks) isOffered &= (manager.QuerySupported(bit.feature) & bit.mode) != 0;
        // TrueWhite is reported only from class 58 on, and ColorVibrance only while colour stretch
        // is off.
        if (bit.feature == VqFeature::TrueWhite) isOffered &= checks;
        if (bit.feature == VqFeature::ColorVibrance) isOffered &= !stretches;
        if (isOffered) report.Put(bit.offset, report.At<uint32_t>(bit.offset) | 1u << bit.place);
    }
    EscapeBlock<32> answer{32};
    device.Escape(VqEscapes::kCapabilities, report.Bytes(), answer.Bytes());
    // The driver gets its bits before the base class makes its own report, whose status is
    // returned.
    return ListedFeatureTable::ReportCapabilities(device);
}

}  // namespace mmd
