#include "encode/newer/settings/h264_properties.h"

#include <algorithm>
#include <array>

#include "encode/framework/h264_levels.h"
#include "encode/newer/pictures/h264_references.h"
#include "encode/newer/settings/encode_properties.h"
#include "services/bytes.h"

namespace mmd {
namespace {

/// All properties of a session: those that other interfaces have as well, and `kOwn`. Its rows have the
/// number, when the property can be set, its initial value, and either its choices or its minimum and
/// maximum. They say what the newest GPUs offer; `Limit` removes what others lack. Only the engine knows what
/// flags and tuning values do. Reserved properties have no effect.
constexpr auto kH264Properties = [] {
    using enum H264Property::Id;
    constexpr Settable kAlways = Settable::Always, kIdle = Settable::WhileIdle, kNever = Settable::Never;
    constexpr std::array kOwn{
        Choice(kInputKind, kIdle, 0, {0, 1, 2, 3, 4, 5, 6, 7, 8}),
        Choice(kFieldCoding, kIdle, 0, {0, 1}),
        Range(kWidth, kIdle, 1920, 112, 4096),
        Range(kHeight, kIdle, 1088, 16, 4096),
        Choice(kProfile, kIdle, 77, {66, 77, 100}),  // Baseline, Main, High
        Choice(kLevel, kIdle, 41, {10, 11, 12, 13, 20, 21, 22, 30, 31, 32, 40, 41, 42, 50, 51, 52}),
        Range(kConstraintFlags, kIdle, 4, 4, 255),
        Range(kNumRefFrames, kIdle, 1, 1, 16),
        Choice(kPocType, kIdle, 0, {0, 2}),
        Range(kMacroblocksPerSlice, kAlways, 8160, 1, 34816),
        Range(kOutputsPerPicture, kIdle, 1, 1, 256),
        Range(kReserved17, kIdle, 16, 1, 0xfffffffe),
        Flag(kCabacEntropyCoding, kIdle, false),
        Choice(kCabacInitIdc, kIdle, 0, {0, 1, 2}),
        Choice(kRateControlMethod, kIdle, 0, {0, 1, 2, 3, 4}),
        Range(kReserved39, kIdle, 0, 0, 51),
        PerLayer(Flag(kLayerRateOption, kAlways, false)),
        Choice(kAdaptiveQp, kIdle, 0, {0, 1, 2}),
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
        Flag(kIsBottomField, kAlways, false),
        Choice(kPictureTypeRequest, kAlways, 0, {0, 1, 2, 3, 4, 5}),
        Flag(kReserved95, kAlways, false),
        Range(kFeedbackRingSize, kNever, 0, 0, 0),
        Range(kBPictureCount, kIdle, 0, 0, 0xfffffffe),
        Range(kReserved125, kAlways, 0, 0, 0xfffffffe),
        Flag(kReserved126, kAlways, false, {1, 0}),
        Choice(kWeightedBipredMode, kIdle, 0, {0, 2}),
    };
    return Join(CommonProperties<H264Property>(), EncodeEngineProperties<H264Property>(), kOwn);
}();

/// How many macroblocks the picture has along `side`, which is `kWidth` or `kHeight`.
uint32_t MacroblocksOf(const SessionProperties& session, H264Property::Id side) {
    return static_cast<uint32_t>(DivideUp(session.Value(side), 16));
}

/// Limits the width or the height: the level allows only so many macroblocks, and the other side,
/// `kOtherSide`, is given.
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

/// Limits the number of reference frames. The maximum is what the DPB holds at the level that the application
/// has chosen, or else at the highest level, as the stream then signals the one that it needs. Temporal
/// layers, long-term references and B pictures need a minimum. False if the DPB can't hold a single frame.
bool BoundReferences(const SessionProperties& session, int64_t& minimum, int64_t& maximum) {
    constexpr uint32_t kHighestLevel = 52, kForBPictures = 2;
    const bool isChosen = session.IsChosen(H264Property::kLevel);
    const LevelLimits level = LimitsOfLevel(isChosen ? session.Value(H264Property::kLevel) : kHighestLevel);
    const int64_t most = level.storedMacroblocks / PictureMacroblocks(session);
    if (most == 0) return false;
    const uint32_t layers = session.Value(H264Property::kTemporalLayerCount);
    const uint32_t longTerm = session.Value(H264Property::kLongTermCount);
    if (layers > 1 || longTerm != 0) {
        const H264ReferenceSettings settings{.temporalLayers = layers, .longTermCount = longTerm};
        const uint32_t references = H264Frames::PlacesFor(settings) - 1;  // without the current frame
        minimum = std::max(minimum, std::min<int64_t>(references, most));
    } else if (session.Value(H264Property::kBPictureCount) != 0) {
        minimum = kForBPictures;
    }
    maximum = std::min(maximum, most);
    return true;
}

/// Allows pre-encoding (any choice but 0) only for pictures below 3840 x 2160, as some GPUs need it.
bool AllowsPreEncoding(const SessionProperties& session, uint32_t choice) {
    return choice == 0 || session.Value(H264Property::kWidth) < 3840 ||
           session.Value(H264Property::kHeight) < 2160;
}

/// How properties limit each other. `Describe` leaves out the last rule where the GPU doesn't need it.
constexpr PropertyRule kH264Rules[] = {
    {.id = H264Property::kWidth, .bounds = BoundSide<H264Property::kHeight>},
    {.id = H264Property::kHeight, .bounds = BoundSide<H264Property::kWidth>},
    {.id = H264Property::kLevel, .allows = FitsLevel},
    {.id = H264Property::kNumRefFrames, .bounds = BoundReferences},
    {.id = H264Property::kPreEncodeMode, .allows = AllowsPreEncoding},
};

}  // namespace

SessionProperties::Description H264Property::Describe(const EncodeConfig& config, bool usesLastEngine) {
    const bool limitsPreEncoding = usesLastEngine && !config.preEncodesUhd;
    const size_t rules = limitsPreEncoding ? std::size(kH264Rules) : std::size(kH264Rules) - 1;
    return {.properties = kH264Properties,
            .rules = std::span(kH264Rules).first(rules),
            .layerSelect = kLayerSelect};
}

/// Removes the choices and values that the GPU doesn't have.
void H264Property::Limit(SessionProperties& session, const EncodeConfig& config) {
    if (!config.readsOtherFormats) {
        session.LimitChoices(kInputKind, /*count=*/2);
        for (const Id id : {kInputOption, kInputFlagB, kInputDepth, kOutputOption}) {
            session.LimitChoices(id, /*count=*/1);
        }
    }
    // Settings can run a newer engine as generation B, which has neither the last method nor the last mode.
    if (!config.rateMethod4 || config.generationB) session.LimitChoices(kRateControlMethod, /*count=*/4);
    if (!config.adaptiveQpMode2 || config.generationB) session.LimitChoices(kAdaptiveQp, /*count=*/2);
    if (!config.multiSlice) session.LimitRange(kOutputsPerPicture, 1, 1);
    if (!config.generationD) {
        session.LimitRange(kBPictureCount, 0, 0);
        session.LimitRange(kReserved125, 0, 0);
    }
    session.Fix(kFeedbackRingSize, config.feedbackRingSize);
}

}  // namespace mmd
