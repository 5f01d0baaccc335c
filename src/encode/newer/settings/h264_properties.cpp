#include "encode/newer/settings/h264_properties.h"

#include <algorithm>
#include <array>

#include "encode/framework/h264_levels.h"
#include "encode/newer/pictures/h264_references.h"
#include "services/bytes.h"

namespace mmd {
namespace {

/// Number, when it can be set, initial value, and the choices, or minimum and maximum. Applications get the
/// choices in this order, also those of flags with {1, 0}. `Limit` leaves only the first ones on GPUs
/// that lack others. Only engines know what flags, options and tuning values without a telling name do. A
/// `SignedRange` can be set while idle, and is 0 at first; a `HandleOf` a surface can always be set.
constexpr auto kH264Properties = [] {
    using enum H264Property::Id;
    constexpr Settable kAlways = Settable::Always, kIdle = Settable::WhileIdle, kNever = Settable::Never;
    return std::array{
        Choice(kInputKind, kIdle, 0, {0, 1, 2, 3, 4, 5, 6, 7, 8}),
        Choice(kFieldCoding, kIdle, 0, {0, 1}),
        Range(kWidth, kIdle, 1920, 112, 4096),
        Range(kHeight, kIdle, 1088, 16, 4096),
        Choice(kProfile, kIdle, 77, {66, 77, 100}),  // Baseline, Main, High
        Choice(kLevel, kIdle, 41, {10, 11, 12, 13, 20, 21, 22, 30, 31, 32, 40, 41, 42, 50, 51, 52}),
        Range(kConstraintFlags, kIdle, 4, 4, 255),
        Range(kNumRefFrames, kIdle, 1, 1, 16),
        Choice(kPocType, kIdle, 0, {0, 2}),
        Choice(kAnalysisMode, kIdle, 0, {0, 1, 2, 4}),
        Flag(kInitFlag10, kIdle, false, {1, 0}),
        Choice(kSliceMode, kIdle, 0, {0}),
        Range(kMacroblocksPerSlice, kAlways, 8160, 1, 34816),
        Range(kOutputsPerPicture, kIdle, 1, 1, 256),
        Choice(kPeriodsByNumber, kIdle, 0, {0, 1}),
        Range(kKeyPeriod, kIdle, 0, 0, 0xfffffffe),
        Range(kKeyNumberPeriod, kIdle, 0, 0, 0xfffffffe),
        Range(kReserved17, kIdle, 16, 1, 0xfffffffe),
        Choice(kHeaderRepeatMode, kIdle, 0, {0, 1, 2}),
        Range(kTemporalLayerCount, kIdle, 1, 1, 4),
        Range(kActiveTemporalLayers, kAlways, 1, 1, 4),
        Range(kLayerSelect, kAlways, 0, 0, 3),
        Range(kLongTermCount, kIdle, 0, 0, 16),
        Flag(kMarkLongTerm, kAlways, false, {1, 0}),
        Range(kLongTermIndex, kAlways, 0, 0, 15),
        Range(kLongTermMask, kAlways, 0, 0, 65535),
        Flag(kUseLongTermOnly, kAlways, false, {1, 0}),
        Choice(kRefreshMode, kIdle, 0, {0, 1, 2}),
        Range(kRefreshPeriod, kIdle, 8, 1, 65535),
        Flag(kConstrainedIntraPred, kIdle, false),
        Flag(kCabacEntropyCoding, kIdle, false),
        Choice(kCabacInitIdc, kIdle, 0, {0, 1, 2}),
        Choice(kRateControlMethod, kIdle, 0, {0, 1, 2, 3, 4}),
        PerLayer(Range(kFrameRateNumerator, kAlways, 30, 1, 65535)),
        PerLayer(Range(kFrameRateDenominator, kAlways, 1, 1, 65535)),
        PerLayer(Range(kTargetBitrate, kAlways, 10000000, 1, 2147483647)),
        PerLayer(Range(kPeakBitrate, kAlways, 10000000, 1, 2147483647)),
        PerLayer(Range(kRateBufferSize, kAlways, 0, 0, 2147483647)),
        Range(kInitialBufferLevel, kIdle, 0, 0, 100000000),
        Range(kReserved39, kIdle, 0, 0, 51),
        PerLayer(Range(kMaxPictureSize, kAlways, 0, 0, 2147483647)),
        PerLayer(Range(kMaxQpIntra, kAlways, 51, 0, 51)),
        PerLayer(Range(kMinQpIntra, kAlways, 0, 0, 51)),
        PerLayer(Range(kQpIntra, kAlways, 26, 0, 51)),
        PerLayer(Range(kMaxQpInter, kAlways, 51, 0, 51)),
        PerLayer(Range(kMinQpInter, kAlways, 0, 0, 51)),
        PerLayer(Range(kQpInter, kAlways, 26, 0, 51)),
        PerLayer(Flag(kLayerRateOption, kAlways, false)),
        PerLayer(Flag(kLayerRateFlagA, kAlways, false)),
        PerLayer(Flag(kLayerRateFlagB, kAlways, true)),
        Choice(kAdaptiveQp, kIdle, 0, {0, 1, 2}),
        Range(kRatePercentage, kIdle, 0, 0, 100),
        Range(kRateSessionQp, kIdle, 0, 0, 51),
        Flag(kDeblockingDisabled, kIdle, false),
        SignedRange(kDeblockingAlphaOffsetDiv2, -6, 6),
        SignedRange(kDeblockingBetaOffsetDiv2, -6, 6),
        SignedRange(kChromaQpOffset, -12, 12),
        SignedRange(kSecondChromaQpOffset, -12, 12),
        Choice(kTuning58, kIdle, 1, {0, 1, 2, 3, 4, 5}),
        Flag(kCodingToolFlag60, kIdle, true),
        Flag(kCodingToolFlag61, kIdle, true),
        Range(kTuning63, kIdle, 4, 1, 0xffffffff),
        Range(kTuning64, kIdle, 4, 1, 0xffffffff),
        Range(kTuning65, kIdle, 16, 1, 0xffffffff),
        Range(kTuning66, kIdle, 16, 1, 0xffffffff),
        Range(kTuning67, kIdle, 4, 1, 0xffffffff),
        Range(kTuning68, kIdle, 4, 1, 0xffffffff),
        Range(kTuning69, kIdle, 16, 1, 0xffffffff),
        Range(kTuning70, kIdle, 16, 1, 0xffffffff),
        Range(kTuning71, kIdle, 0, 0, 65536),
        Flag(kTuning80, kIdle, false),
        Flag(kTuning82, kIdle, false),
        Range(kTuning83, kIdle, 0, 0, 3),
        Flag(kTuning84, kIdle, false),
        Flag(kTuning85, kIdle, false),
        SignedRange(kTuning86, -512, 511),
        SignedRange(kTuning87, -512, 511),
        Flag(kTuning88, kIdle, false),
        HandleOf(kInputPicture),
        Flag(kIsBottomField, kAlways, false),
        Range(kPictureNumber, kAlways, 0, 0, 0xffffffff),
        HandleOf(kReconstructed),
        Choice(kPictureTypeRequest, kAlways, 0, {0, 1, 2, 3, 4, 5}),
        Flag(kRepeatHeaders, kAlways, false),
        Flag(kReserved95, kAlways, false),
        HandleOf(kReadBuffer),
        HandleOf(kQpMapBuffer),
        Choice(kQpMapMode, kAlways, 0, {0, 1, 2, 3, 4}),
        Range(kFeedbackRingSize, kNever, 0, 0, 0),
        Choice(kInputOption, kIdle, 0, {0, 1, 2, 3, 4}),
        Choice(kInputFlagB, kIdle, 0, {0, 1}),
        Choice(kInputFlagC, kIdle, 0, {0, 1}),
        Choice(kInputDepth, kIdle, 0, {0, 1, 2}),
        Choice(kInputFlagA, kIdle, 0, {0, 1}),
        Choice(kOutputOption, kIdle, 0, {0, 1, 2, 3, 4}),
        Choice(kOutputFlagC, kIdle, 0, {0, 1}),
        Choice(kOutputFlagA, kIdle, 0, {0, 1}),
        Range(kSessionWord, kIdle, 0, 0, 0xffffffff),
        Choice(kPreEncodeMode, kIdle, 0, {0, 1, 15}),
        Range(kAdaptiveQpStrength, kIdle, 6, 0, 10),
        Flag(kInsertDelimiters, kAlways, true),
        Range(kBPictureCount, kIdle, 0, 0, 0xfffffffe),
        Range(kReserved125, kAlways, 0, 0, 0xfffffffe),
        Flag(kReserved126, kAlways, false, {1, 0}),
        Choice(kWeightedBipredMode, kIdle, 0, {0, 2}),
        Choice(kPictureFlag128, kAlways, 0, {0, 1}),
        HandleOf(kWrittenBuffer),
        Choice(kWritesBuffer, kAlways, 0, {0, 1}),
        HandleOf(kReadPicture),
        Choice(kLongTermMode, kIdle, 0, {0, 1}),
    };
}();

/// Macroblocks along a side of the picture, which is `kWidth` or `kHeight`.
uint32_t MacroblocksOf(const SessionProperties& session, H264Property::Id side) {
    return static_cast<uint32_t>(DivideUp(session.Value(side), 16));
}

/// Limits width or height to what the level's macroblocks allow beside the other side.
template <H264Property::Id kOtherSide>
bool BoundSide(const SessionProperties& session, int64_t&, int64_t& maximum) {
    const LevelLimits level = LimitsOfLevel(session.Value(H264Property::kLevel));
    maximum = std::min<int64_t>(maximum, level.frameMacroblocks / MacroblocksOf(session, kOtherSide) * 16);
    return true;
}

uint32_t PictureMacroblocks(const SessionProperties& session) {
    return MacroblocksOf(session, H264Property::kWidth) * MacroblocksOf(session, H264Property::kHeight);
}

bool FitsLevel(const SessionProperties& session, uint32_t level) {
    return LimitsOfLevel(level).frameMacroblocks >= PictureMacroblocks(session);
}

/// Limits the number of reference frames. Temporal layers, long-term references and B pictures need some at
/// least; the level, or the highest one if the application hasn't chosen any, says how many the DPB holds.
bool BoundReferences(const SessionProperties& session, int64_t& minimum, int64_t& maximum) {
    constexpr uint32_t kHighest = 52;
    const bool isChosen = session.IsChosen(H264Property::kLevel);
    const LevelLimits level = LimitsOfLevel(isChosen ? session.Value(H264Property::kLevel) : kHighest);
    const int64_t most = level.storedMacroblocks / PictureMacroblocks(session);
    if (most == 0) return false;
    const uint32_t layers = session.Value(H264Property::kTemporalLayerCount);
    const uint32_t longTerm = session.Value(H264Property::kLongTermCount);
    if (layers > 1 || longTerm != 0) {
        const H264ReferenceSettings settings{.temporalLayers = layers, .longTermCount = longTerm};
        minimum = std::max(minimum, std::min<int64_t>(H264Frames::PlacesFor(settings) - 1, most));
    } else if (session.Value(H264Property::kBPictureCount) != 0) {
        minimum = 2;
    }
    maximum = std::min(maximum, most);
    return true;
}

/// On some GPUs, pre-encoding (any choice but 0) is limited to pictures below 3840 x 2160.
bool AllowsPreEncoding(const SessionProperties& session, uint32_t choice) {
    return choice == 0 || session.Value(H264Property::kWidth) < 3840 ||
           session.Value(H264Property::kHeight) < 2160;
}

/// `Describe` leaves out the last rule, `AllowsPreEncoding`, where the GPU doesn't need it.
constexpr PropertyRule kH264Rules[] = {
    {.id = H264Property::kWidth, .bounds = BoundSide<H264Property::kHeight>},
    {.id = H264Property::kHeight, .bounds = BoundSide<H264Property::kWidth>},
    {.id = H264Property::kLevel, .allows = FitsLevel},
    {.id = H264Property::kNumRefFrames, .bounds = BoundReferences},
    {.id = H264Property::kPreEncodeMode, .allows = AllowsPreEncoding},
};

}  // namespace

/// Describes the properties and the rules between them for this GPU.
SessionProperties::Description H264Property::Describe(const EncodeConfig& config, bool isLastInstance) {
    const bool limitsPreEncoding = isLastInstance && !config.preEncodesUhd;
    const size_t rules = std::size(kH264Rules) - (limitsPreEncoding ? 0 : 1);
    return {.properties = kH264Properties,
            .rules = std::span(kH264Rules).first(rules),
            .layerSelect = kLayerSelect};
}

/// Removes the choices that the GPU doesn't have.
void H264Property::Limit(SessionProperties& session, const EncodeConfig& config) {
    if (!config.readsOtherFormats) {
        session.LimitChoices(kInputKind, 2);
        for (const Id id : {kInputOption, kInputFlagB, kInputDepth, kOutputOption}) {
            session.LimitChoices(id, 1);
        }
    }
    if (!config.rateMethod4 || config.generationB) session.LimitChoices(kRateControlMethod, 4);
    if (!config.adaptiveQpMode2 || config.generationB) session.LimitChoices(kAdaptiveQp, 2);
    if (!config.multiSlice) session.LimitRange(kOutputsPerPicture, 1, 1);
    if (!config.generationD) {
        session.LimitRange(kBPictureCount, 0, 0);
        session.LimitRange(kReserved125, 0, 0);
    }
    session.Fix(kFeedbackRingSize, config.feedbackRingSize);
}

}  // namespace mmd
