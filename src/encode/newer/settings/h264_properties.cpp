#include "encode/newer/settings/h264_properties.h"

#include <algorithm>
#include <array>

#include "encode/framework/h264_levels.h"
#include "services/bytes.h"

namespace mmd {
namespace {

constexpr auto kH264Properties = [] {
    using enum H264Property::Id;
    constexpr Settable kAlways = Settable::Always, kIdle = Settable::WhileIdle, kNever = Settable::Never;
    return std::array{
        Choice(kUsageMode, kIdle, 0, {0, 1, 2, 3, 4, 5, 6, 7, 8}),
        Choice(kFieldCoding, kIdle, 0, {0, 1}),
        Range(kWidth, kIdle, 1920, 112, 4096),
        Range(kHeight, kIdle, 1088, 16, 4096),
        Choice(kProfileIdc, kIdle, 77, {66, 77, 100}),
        Choice(kLevelIdc, kIdle, 41, {10, 11, 12, 13, 20, 21, 22, 30, 31, 32, 40, 41, 42, 50, 51, 52}),
        Range(kConstraintFlags, kIdle, 4, 4, 255),
        Range(kNumRefFrames, kIdle, 1, 1, 16),
        Choice(kPocType, kIdle, 0, {0, 2}),
        Choice(kFrameOption9, kIdle, 0, {0, 1, 2, 4}),
        Flag(kFrameFlag10, kIdle, false, {1, 0}),
        Choice(kSliceMode, kIdle, 0, {0}),
        Range(kSliceMbCount, kAlways, 8160, 1, 34816),
        Range(kSequenceOption13, kIdle, 1, 1, 256),
        Choice(kIdrPeriodMode, kIdle, 0, {0, 1}),
        Range(kIdrPicturePeriod, kIdle, 0, 0, 0xfffffffe),
        Range(kIdrFrameNumberPeriod, kIdle, 0, 0, 0xfffffffe),
        Range(kSequenceOption17, kIdle, 16, 1, 0xfffffffe),
        Choice(kHeaderRepeatMode, kIdle, 0, {0, 1, 2}),
        Range(kTemporalLayerCount, kIdle, 1, 1, 4),
        Range(kActiveTemporalLayers, kAlways, 1, 1, 4),
        Range(kLayerSelect, kAlways, 0, 0, 3),
        Range(kLongTermRefCount, kIdle, 0, 0, 16),
        Flag(kMarkLongTermRef, kAlways, false, {1, 0}),
        Range(kLongTermRefIndex, kAlways, 0, 0, 15),
        Range(kLongTermRefMask, kAlways, 0, 0, 65535),
        Flag(kDropReferences, kAlways, false, {1, 0}),
        Choice(kIntraRefreshMode, kIdle, 0, {0, 1, 2}),
        Range(kIntraRefreshPeriod, kIdle, 8, 1, 65535),
        Flag(kConstrainedIntraPred, kIdle, false),
        Flag(kCabacEntropyCoding, kIdle, false),
        Choice(kCabacInitIdc, kIdle, 0, {0, 1, 2}),
        Choice(kRateControlMethod, kIdle, 0, {0, 1, 2, 3, 4}),
        PerLayer(Range(kFrameRateNum, kAlways, 30, 1, 65535)),
        PerLayer(Range(kFrameRateDen, kAlways, 1, 1, 65535)),
        PerLayer(Range(kTargetBitrate, kAlways, 10000000, 1, 2147483647)),
        PerLayer(Range(kPeakBitrate, kAlways, 10000000, 1, 2147483647)),
        PerLayer(Range(kLayerRateOption37, kAlways, 0, 0, 2147483647)),
        Range(kRateControlOption38, kIdle, 0, 0, 100000000),
        Range(kOption39, kIdle, 0, 0, 51),
        PerLayer(Range(kLayerQpOption40, kAlways, 0, 0, 2147483647)),
        PerLayer(Range(kMaxQpIntra, kAlways, 51, 0, 51)),
        PerLayer(Range(kMinQpIntra, kAlways, 0, 0, 51)),
        PerLayer(Range(kQpIntra, kAlways, 26, 0, 51)),
        PerLayer(Range(kMaxQpInter, kAlways, 51, 0, 51)),
        PerLayer(Range(kMinQpInter, kAlways, 0, 0, 51)),
        PerLayer(Range(kQpInter, kAlways, 26, 0, 51)),
        PerLayer(Flag(kLayerFlag47, kAlways, false)),
        PerLayer(Flag(kLayerFlag48, kAlways, false)),
        PerLayer(Flag(kLayerFlag49, kAlways, true)),
        Choice(kRateControlOption50, kIdle, 0, {0, 1, 2}),
        Range(kRateControlOption51, kIdle, 0, 0, 100),
        Range(kRateControlOption52, kIdle, 0, 0, 51),
        Flag(kDisableDeblocking, kIdle, false),
        SignedRange(kDeblockingAlphaOffsetDiv2, -6, 6),
        SignedRange(kDeblockingBetaOffsetDiv2, -6, 6),
        SignedRange(kChromaQpOffset, -12, 12),
        SignedRange(kSecondChromaQpOffset, -12, 12),
        Choice(kEncodeParam58, kIdle, 1, {0, 1, 2, 3, 4, 5}),
        Flag(kStreamFlag60, kIdle, true),
        Flag(kStreamFlag61, kIdle, true),
        Range(kEncodeParam63, kIdle, 4, 1, 0xffffffff),
        Range(kEncodeParam64, kIdle, 4, 1, 0xffffffff),
        Range(kEncodeParam65, kIdle, 16, 1, 0xffffffff),
        Range(kEncodeParam66, kIdle, 16, 1, 0xffffffff),
        Range(kEncodeParam67, kIdle, 4, 1, 0xffffffff),
        Range(kEncodeParam68, kIdle, 4, 1, 0xffffffff),
        Range(kEncodeParam69, kIdle, 16, 1, 0xffffffff),
        Range(kEncodeParam70, kIdle, 16, 1, 0xffffffff),
        Range(kEncodeParam71, kIdle, 0, 0, 65536),
        Flag(kEncodeParam80, kIdle, false),
        Flag(kEncodeParam82, kIdle, false),
        Range(kEncodeParam83, kIdle, 0, 0, 3),
        Flag(kEncodeParam84, kIdle, false),
        Flag(kEncodeParam85, kIdle, false),
        SignedRange(kEncodeParam86, -512, 511),
        SignedRange(kEncodeParam87, -512, 511),
        Flag(kEncodeParam88, kIdle, false),
        HandleOf(kInputSurface),
        Flag(kPictureFlag90, kAlways, false),
        Range(kInputFrameNumber, kAlways, 0, 0, 0xffffffff),
        HandleOf(kPictureBuffer92),
        Choice(kPictureTypeRequest, kAlways, 0, {0, 1, 2, 3, 4, 5}),
        Flag(kPictureFlag94, kAlways, false),
        Flag(kPictureFlag95, kAlways, false),
        HandleOf(kPictureBuffer105),
        HandleOf(kPictureBuffer106),
        Choice(kPictureOption107, kAlways, 0, {0, 1, 2, 3, 4}),
        Range(kFeedbackRingSize108, kNever, 0, 0, 0),
        Choice(kTableOption109, kIdle, 0, {0, 1, 2, 3, 4}),
        Choice(kSequenceFlag110, kIdle, 0, {0, 1}),
        Choice(kSequenceFlag111, kIdle, 0, {0, 1}),
        Choice(kTableOption112, kIdle, 0, {0, 1, 2}),
        Choice(kSequenceFlag113, kIdle, 0, {0, 1}),
        Choice(kSequenceOption114, kIdle, 0, {0, 1, 2, 3, 4}),
        Choice(kSequenceFlag115, kIdle, 0, {0, 1}),
        Choice(kSequenceFlag116, kIdle, 0, {0, 1}),
        Range(kOption120, kIdle, 0, 0, 0xffffffff),
        Choice(kRateControlOption121, kIdle, 0, {0, 1, 15}),
        Range(kRateControlOption122, kIdle, 6, 0, 10),
        Flag(kInsertAud, kAlways, true),
        Range(kBPictureCount, kIdle, 0, 0, 0xfffffffe),
        Range(kLayerSetupOption125, kAlways, 0, 0, 0xfffffffe),
        Flag(kLayerSetupFlag126, kAlways, false, {1, 0}),
        Choice(kWeightedBipredMode, kIdle, 0, {0, 2}),
        Choice(kPictureFlag128, kAlways, 0, {0, 1}),
        HandleOf(kPictureBuffer129),
        Choice(kPictureOption130, kAlways, 0, {0, 1}),
        HandleOf(kPictureBuffer131),
        Choice(kLongTermRefMode, kIdle, 0, {0, 1}),
    };
}();

uint32_t MacroblocksOf(const SessionProperties& session, H264Property::Id side) {
    return static_cast<uint32_t>(DivideUp(session.Value(side), 16));
}

/// A side of the picture may grow until the level's macroblocks are used up.
template <H264Property::Id kOtherSide>
bool BoundSide(const SessionProperties& session, int64_t&, int64_t& maximum) {
    const LevelLimits level = LimitsOfLevel(session.Value(H264Property::kLevelIdc));
    maximum = std::min<int64_t>(maximum, level.frameMacroblocks / MacroblocksOf(session, kOtherSide) * 16);
    return true;
}

uint32_t PictureMacroblocks(const SessionProperties& session) {
    return MacroblocksOf(session, H264Property::kWidth) * MacroblocksOf(session, H264Property::kHeight);
}

bool FitsLevel(const SessionProperties& session, uint32_t level) {
    return LimitsOfLevel(level).frameMacroblocks >= PictureMacroblocks(session);
}

/// Temporal layers and long-term pictures need references, and the level says how many there can be.
bool BoundReferences(const SessionProperties& session, int64_t& minimum, int64_t& maximum) {
    constexpr std::array<uint32_t, 5> kOfLayers{0, 1, 1, 2, 4};
    const LevelLimits level = LimitsOfLevel(session.Value(H264Property::kLevelIdc));
    const int64_t most = level.storedMacroblocks / PictureMacroblocks(session);
    if (most == 0) return false;
    const uint32_t layers = session.Value(H264Property::kTemporalLayerCount);
    const uint32_t longTerm = session.Value(H264Property::kLongTermRefCount);
    if (layers > 1 || longTerm != 0) {
        minimum = std::max(minimum, std::min<int64_t>(kOfLayers[layers] + longTerm, most));
    } else if (session.Value(H264Property::kBPictureCount) != 0) {
        minimum = 2;
    }
    maximum = std::min(maximum, most);
    return true;
}

bool AllowsPreEncoding(const SessionProperties& session, uint32_t choice) {
    return choice == 0 || session.Value(H264Property::kWidth) < 3840 ||
           session.Value(H264Property::kHeight) < 2160;
}

/// The last one is for some GPUs only.
constexpr PropertyRule kH264Rules[] = {
    {.id = H264Property::kWidth, .bounds = BoundSide<H264Property::kHeight>},
    {.id = H264Property::kHeight, .bounds = BoundSide<H264Property::kWidth>},
    {.id = H264Property::kLevelIdc, .allows = FitsLevel},
    {.id = H264Property::kNumRefFrames, .bounds = BoundReferences},
    {.id = H264Property::kRateControlOption121, .allows = AllowsPreEncoding},
};

}  // namespace

SessionProperties::Description H264Property::Describe(const EncodeConfig& config, bool isSecondInstance) {
    const bool limitsPreEncoding = isSecondInstance && !config.uhdOption121;
    const size_t rules = std::size(kH264Rules) - (limitsPreEncoding ? 0 : 1);
    return {.properties = kH264Properties,
            .rules = std::span(kH264Rules).first(rules),
            .layerSelect = kLayerSelect};
}

void H264Property::Limit(SessionProperties& session, const EncodeConfig& config) {
    if (!config.extendedModes) {
        session.LimitChoices(kUsageMode, 2);
        for (const Id id : {kTableOption109, kSequenceFlag110, kTableOption112, kSequenceOption114}) {
            session.LimitChoices(id, 1);
        }
    }
    if (!config.rateControlMode4 || config.generationB) session.LimitChoices(kRateControlMethod, 4);
    if (!config.rateOption50Mode2 || config.generationB) session.LimitChoices(kRateControlOption50, 2);
    if (!config.multiSlice) session.LimitRange(kSequenceOption13, 1, 1);
    if (!config.generationD) {
        session.LimitRange(kBPictureCount, 0, 0);
        session.LimitRange(kLayerSetupOption125, 0, 0);
    }
    session.Fix(kFeedbackRingSize108, config.feedbackRingSize);
}

}  // namespace mmd
