#include "encode/first/settings/encode_params.h"

#include <algorithm>

#include "encode/first/pictures/picture_order.h"
#include "encode/first/settings/encode_queries.h"
#include "encode/framework/h264_levels.h"
#include "services/bytes.h"

namespace mmd::first {
namespace {

/// A group that goes to the engine as it is.
struct PlainGroup {
    uint32_t group;
    uint16_t offset, bytes;
    uint8_t slot;
};
constexpr PlainGroup kPlainGroups[] = {
    {kMotionGroup, 1032, 96, kMotionSlot},  {kSecondMotionGroup, 1128, 52, kSecondMotionSlot},
    {kToolGroup, 1180, 4, kToolSlot},       {kVuiGroup, 1184, 536, kVuiSlot},
    {kHrdGroup, 1720, 268, kHrdSlot},       {kTimingGroup, 1988, 64, kTimingSlot},
    {kRegionGroup, 2052, 72, kRegionSlot},  {kLastGroup, 2124, 8, kLastGroupSlot},
    {kExtraGroup, 2136, 4, kExtraWordSlot},
};
constexpr PlainGroup kPictureRow{kPictureGroup, 4, 132, kPictureGroupSlot};
constexpr PlainGroup kLayerRow{kLayerGroup, 136, 64, kLayerGroupSlot};
constexpr uint16_t kRateBlockBytes = 104;

constexpr uint32_t RateGroupOf(uint32_t block) { return uint32_t{kRateGroup} << block; }

}  // namespace

bool EncodeParams::Validate(const ParamContext& context) {
    const bool isDisplay = context.mode == EncodeMode::Display;
    if (Changed() & kPictureGroup &&
        !(isDisplay ? ValidateDisplayPicture(context) : ValidatePicture(context))) {
        return false;
    }
    if (context.mode == EncodeMode::Layers && Changed() & kLayerGroup &&
        // Only streams with layers of quality have base pictures to mark.
        (Get(kHighestQualityParam) > 0 || Get(kBaseMarkParam) != 0 ||
         Get(kHighestLayerParam) >= context.mostLayers)) {
        return false;
    }
    for (uint32_t block = 0; block < kRateBlocks; ++block) {
        if (Changed() & RateGroupOf(block) && !ValidateRate(context, block)) return false;
    }
    if (Changed() & kMotionGroup && !isDisplay) CorrectSearch(context);
    if (Changed() & kSecondMotionGroup && context.isWireless) Set(kSecondMotionParam + 48, 0);
    if (Changed() & kVuiGroup) {
        if (!isDisplay) Set(kBufferCountParam, 0);
        if (!IsUsable(context)) return false;
    }
    return true;
}

void EncodeParams::CorrectSearch(const ParamContext& context) {
    const uint64_t columns = DivideUp(context.width, 16);
    if (columns == 3 || columns == 6 || context.height / 16 == 4) Set(kMotionParam + 20, 1);
    constexpr size_t kTools = kMotionParam + 52;
    if (context.isWireless) Set(kTools, Get(kTools) & ~0x80u);
}

/// Whether the standard has what players are told. Some show nothing where it doesn't.
bool EncodeParams::IsUsable(const ParamContext& context) const {
    constexpr uint32_t kLastAspect = 16, kOwnAspect = 255;
    struct Limit {
        size_t offset;
        uint32_t most;
    };
    constexpr Limit kLimits[] = {{1212, 7},
                                 {kPrimariesParam, 255},
                                 {kTransferParam, 255},
                                 {kMatrixParam, 255},
                                 {1240, 5},
                                 {1244, 5},
                                 {1696, 16},
                                 {1700, 16},
                                 {1704, 16},
                                 {1708, 16}};
    if (Get(kHasRestrictionParam) != 0) {
        const auto frame = static_cast<uint32_t>(DivideUp(context.width, 16) * DivideUp(context.height, 16));
        const uint32_t most = MostStoredFrames(LimitsOfLevel(context.level), frame);
        if (std::max(Get(kReorderedParam), Get(kDecodedBufferParam)) > most) return false;
    }
    if (Get(kHasTimingParam) != 0 && Get(kTimeScaleParam) == 0) return false;
    const uint32_t aspect = Get(kVuiParam + 4);
    return Get(kUnitsParam) != 0 && (aspect <= kLastAspect || aspect == kOwnAspect) &&
           std::ranges::all_of(kLimits, [&](const Limit& limit) { return Get(limit.offset) <= limit.most; });
}

/// Decoders that are told how much they have to keep need room for all references, and for a picture that
/// comes before those that are shown first. Whether anything was missing.
bool EncodeParams::CorrectRestriction(const ParamContext& context) {
    if (Get(kHasRestrictionParam) == 0) return false;
    const uint32_t buffered = Get(kDecodedBufferParam), reordered = Get(kReorderedParam);
    Set(kReorderedParam, std::max(reordered, uint32_t{Get(kBFramesParam) != 0}));
    Set(kDecodedBufferParam, std::max({buffered, context.references, Get(kReorderedParam)}));
    return buffered != Get(kDecodedBufferParam) || reordered != Get(kReorderedParam);
}

bool EncodeParams::ValidatePicture(const ParamContext& context) {
    const bool hasLayers = context.mode == EncodeMode::Layers;
    if (context.profile == kH264Baseline) {
        Set(kEntropyParam, 0);
        Set(kBFramesParam, 0);
    }
    if (Get(kSliceParam) > context.macroblocks) {
        if (hasLayers) return false;
        Set(kSliceParam, context.macroblocks);
    }
    if (!hasLayers && Get(kBSwitchParam) == 2) Set(kBFramesParam, 0);
    const uint32_t bFrames = Get(kBFramesParam), refreshMode = Get(kRefreshModeParam);
    const uint32_t refresh = Get(kRefreshParam), order = Get(kOrderParam);
    constexpr size_t kPictureWord21 = 88;
    const bool refreshes = refreshMode != 0;
    return bFrames <= (context.allowsB ? PictureOrder::kMaxQueue : 0) &&
           !(bFrames != 0 && (refreshes || context.keepsLongTerm || order == 2)) &&
           refreshMode <= (hasLayers ? 0 : 2) &&
           !(refreshes && (refresh == 0 || refresh > context.macroblocks)) && (order == 0 || order == 2) &&
           Get(kPictureWord21) <= 31 && Get(kAlignmentParam) % 4 == 0;
}

bool EncodeParams::ValidateDisplayPicture(const ParamContext& context) const {
    const uint32_t refresh = Get(kRefreshParam);
    const bool refreshes = Get(kRefreshModeParam) == 1;
    return Get(kSliceParam) <= context.macroblocks && Get(kBFramesParam) == 0 &&
           !(refreshes && (refresh == 0 || refresh > context.macroblocks));
}

bool EncodeParams::ValidateRate(const ParamContext& context, uint32_t block) {
    const auto get = [&](size_t offset) { return Get(RateBlock(block) + offset); };
    const auto set = [&](size_t offset, uint32_t value) { Set(RateBlock(block) + offset, value); };
    const bool isFull = context.mode == EncodeMode::Full, isDisplay = context.mode == EncodeMode::Display;
    const size_t methods = context.mode == EncodeMode::Layers ? kLayerMethodsCaps : kMethodsCaps;
    if (!IsListed(*context.caps, methods, get(kMethodRate))) return false;
    set(kFullnessRate, std::min(get(kFullnessRate), 64u));
    if (context.isWireless && get(kNumeratorRate) != 0) {
        const double frames = 5.0 * get(kDenominatorRate) / get(kNumeratorRate);
        set(kBufferRate, static_cast<uint32_t>(std::min(frames * get(kBitrate), 4e9)));
    }
    if (isFull) {
        for (const size_t offset : {kQpOffsetRate + 0, kQpOffsetRate + 4}) {
            constexpr auto kLimit = static_cast<int32_t>(kHighestQp);
            set(offset,
                static_cast<uint32_t>(std::clamp(static_cast<int32_t>(get(offset)), -kLimit, kLimit)));
        }
    }
    if (get(kMethodRate) == kFixedQp) {
        for (size_t i = 0; i < (isDisplay ? 2 : 3); ++i) {
            set(kQpRate + 4 * i, std::min(get(kQpRate + 4 * i), kHighestQp));
        }
        return true;
    }
    CorrectRates(context, block);
    return get(kBitrate) <= At<uint32_t>(*context.caps, kMaxBitrateCaps) &&
           (get(kKeepsTargetRate) != 1 || context.wasSent) && get(kDenominatorRate) != 0 &&
           get(kDenominatorRate) <= get(kNumeratorRate);
}

/// Brings the bit rates and the period of a block into what its method makes of them.
void EncodeParams::CorrectRates(const ParamContext& context, uint32_t block) {
    const auto get = [&](size_t offset) { return Get(RateBlock(block) + offset); };
    const auto set = [&](size_t offset, uint32_t value) { Set(RateBlock(block) + offset, value); };
    const bool isFull = context.mode == EncodeMode::Full;
    switch (get(kMethodRate)) {
        case kOldConstant:
        case kConstant:
        case kOtherConstant:
            if (get(kMethodRate) == kOldConstant) set(kMethodRate, kConstant);
            set(kPeakRate, get(kBitrate));
            break;
        default:
            if (get(kMethodRate) == kOldVariable) set(kMethodRate, kVariable);
            set(kPeakRate, std::max(get(kPeakRate), get(kBitrate)));
            if (context.isWireless) set(kSmoothingRate, 20);
            break;
    }
    if (isFull && get(kMethodRate) == kOtherVariable &&
        uint64_t{get(kBitrate)} * 11 > uint64_t{get(kPeakRate)} * 10) {
        set(kBitrate, static_cast<uint32_t>(uint64_t{get(kPeakRate)} * 10 / 11));
    }
    if (get(kPeriodRate) == 0 && context.mode != EncodeMode::Display) {
        set(kPeriodRate, isFull ? 1024 : block < 2 ? 128 : 128u << (block / 2 - 1));
    }
}

/// The groups that change with the first block of rate control.
uint32_t EncodeParams::DeriveFromRate(const EncodeParams& before, const ParamContext& context) {
    if (Rate(kMethodRate) == 0 || Rate(kKeepsTargetRate) == 1) return 0;
    uint32_t changed = kVuiGroup;
    ComputeVui();
    if (context.mode == EncodeMode::Full) {
        Set(kHrdPeriodParam, std::min(Get(kHrdPeriodParam), Rate(kPeriodRate)));
        ComputeDelays();
        changed |= kHrdGroup;
    }
    if (Rate(kNumeratorRate) == before.Rate(kNumeratorRate) &&
        Rate(kDenominatorRate) == before.Rate(kDenominatorRate)) {
        return changed;
    }
    ComputeTimingFlags();
    return changed | kTimingGroup;
}

void EncodeParams::Merge(const EncodeParams& given, const ParamContext& context) {
    const EncodeParams before = *this;
    uint32_t changed = Changed();
    const auto take = [&](uint32_t group, size_t offset, size_t bytes) {
        if (!(given.Changed() & group)) return false;
        std::ranges::copy(given.Bytes(offset, bytes), Bytes(offset, bytes).begin());
        changed |= group;
        return true;
    };
    const bool isFull = context.mode == EncodeMode::Full;
    if (take(kPictureRow.group, kPictureRow.offset, kPictureRow.bytes) &&
        Get(kIdrPeriodParam) != before.Get(kIdrPeriodParam)) {
        changed |= kRateGroup;
        if (isFull) {
            changed |= kHrdGroup;
            Set(kHrdPeriodParam, Get(kIdrPeriodParam));
        }
    }
    if (context.mode == EncodeMode::Layers && take(kLayerRow.group, kLayerRow.offset, kLayerRow.bytes) &&
        Get(kHighestLayerParam) != before.Get(kHighestLayerParam)) {
        for (uint32_t layer = 0; layer <= Get(kHighestLayerParam); ++layer) changed |= RateGroupOf(2 * layer);
    }
    for (uint32_t block = 0; block < kRateBlocks; ++block) {
        if (!take(RateGroupOf(block), RateBlock(block), kRateBlockBytes)) continue;
        ComputeTargets(block);
        if (block == 0) changed |= DeriveFromRate(before, context);
    }
    for (const PlainGroup& group : kPlainGroups) {
        if (take(group.group, group.offset, group.bytes) && group.group == kVuiGroup && isFull &&
            Get(kBufferCountParam) != before.Get(kBufferCountParam)) {
            changed |= kHrdGroup;
            ComputeDelays();
        }
    }
    take(kAudioGroup, kAudioParam, 4);
    if (CorrectRestriction(context)) changed |= kVuiGroup;
    SetChanged(changed);
}

void EncodeParams::TakeLayers(const EncodeParams& given) {
    std::ranges::copy(given.Bytes(kLayerRow.offset, kLayerRow.bytes),
                      Bytes(kLayerRow.offset, kLayerRow.bytes).begin());
}

bool EncodeParams::WritePictureGroup(TaskBlocks& blocks, const ParamContext& context) const {
    constexpr uint32_t kRefreshCodes[] = {0, 6, 7};
    const uint32_t refreshMode = Get(kRefreshModeParam), bFrames = Get(kBFramesParam);
    if (refreshMode > 2 || (refreshMode == 2 && (*context.caps)[kRefreshCaps] == std::byte{0})) return false;
    // Where the engine's words come from; those without a place of their own are put in below.
    constexpr std::array<uint8_t, 27> kPlaces{4,  8, 12, 16, 20, 24,  40,  44, 48, 52, 56, 60,  0,  68,
                                              84, 0, 88, 92, 96, 100, 124, 0,  0,  0,  0,  128, 132};
    std::array<uint32_t, kPlaces.size()> words{};
    std::ranges::transform(kPlaces, words.begin(), [this](size_t place) { return Get(place); });
    words[12] = kRefreshCodes[refreshMode];
    words[15] = PictureOrder::OrderBitsMinus4(bFrames);
    words[21] = bFrames != 0 ? 2 : 1;
    words[22] = context.references;
    words[23] = words[24] = 1;
    blocks.Set(kPictureGroupSlot, words);
    if (context.mode == EncodeMode::Display) {
        constexpr size_t kDisplayWord = 80;
        blocks.Set(kDisplayGroupSlot, std::array{Get(kIdrPeriodParam), Get(kDisplayWord)});
    }
    return true;
}

bool EncodeParams::Write(TaskBlocks& blocks, const ParamContext& context) const {
    if (Changed() & kPictureGroup && !WritePictureGroup(blocks, context)) return false;
    if (Changed() & kLayerGroup) {
        constexpr size_t kLayerBytes = 172, kLayerWord = 192;
        std::array<uint32_t, 11> layers{};
        std::copy_n(words_.begin() + kLayerRow.offset / 4, 9, layers.begin());
        for (size_t i = 0; i < 4; ++i) layers[9] |= (Get(kLayerBytes + 4 * i) & 0xFF) << 8 * i;
        layers[10] = Get(kLayerWord);
        blocks.Set(kLayerRow.slot, layers);
    }
    for (uint32_t block = 0; block < kRateBlocks; ++block) {
        if (!(Changed() & RateGroupOf(block))) continue;
        blocks.Set(static_cast<uint8_t>(kRateControlSlot + block), Bytes(RateBlock(block), kRateBlockBytes));
    }
    for (const PlainGroup& group : kPlainGroups) {
        if (!(Changed() & group.group)) continue;
        if (group.group == kSecondMotionGroup) {
            std::array<uint32_t, 17> motion{};
            std::copy_n(words_.begin() + kSecondMotionParam / 4, 13, motion.begin());
            std::ranges::copy(std::array<uint32_t, 4>{1, 4, 5, 5}, motion.begin() + 13);
            blocks.Set(group.slot, motion);
        } else if (group.group == kTimingGroup) {
            std::array<uint32_t, 16> timing{};
            std::copy_n(words_.begin() + kTimingParam / 4, timing.size(), timing.begin());
            for (size_t i = 7; i < 10; ++i) timing[i] &= (1u << 22) - 1;
            for (size_t i = 10; i < 13; ++i) timing[i] &= (1u << 17) - 1;
            blocks.Set(group.slot, timing);
        } else {
            blocks.Set(group.slot, Bytes(group.offset, group.bytes));
        }
    }
    return true;
}

GopConfig EncodeParams::MakeGopConfig(const ParamContext& context) const {
    GopConfig config{.codesInOrder = Get(kOrderParam) == 2,
                     .bFrames = Get(kBFramesParam),
                     .bReferences = (Get(kBOptionParam) & 0xFF) == 0,
                     .idrPeriod = Get(kIdrPeriodParam),
                     .iPeriod = Get(kIPeriodParam),
                     .headerPeriod = Get(kHeaderPeriodParam),
                     .countingPeriods = {Rate(kPeriodRate), Get(RateBlock(2) + kPeriodRate),
                                         Get(RateBlock(4) + kPeriodRate), Get(RateBlock(6) + kPeriodRate)},
                     .counts = Rate(kMethodRate) != 0,
                     .refreshOverlaps = Get(kOverlapParam) == 0,
                     .layers = Get(kHighestLayerParam) + 1,
                     .wholeUnits = (Get(kWholeUnitsParam) & 0xFF) != 0};
    if (Get(kRefreshModeParam) != 0) {
        const uint64_t width = DivideUp(context.width, 16);
        // Of a field where fields are coded.
        const uint64_t columns = DivideUp(Get(kRefreshParam), context.macroblocks / width);
        config.refreshUnits = static_cast<uint32_t>(columns);
        config.refreshPeriod = static_cast<uint32_t>(DivideUp(width, columns));
        // Without periods to begin with, the waves follow each other.
        const bool hasPeriods = config.idrPeriod != 0 || config.iPeriod != 0;
        if (!hasPeriods && config.refreshPeriod > 1) config.iPeriod = config.refreshPeriod;
    }
    return config;
}

bool EncodeParams::HasSameHeaders(const EncodeParams& other) const {
    const auto isSame = [&](size_t first, size_t end) {
        return std::ranges::equal(Bytes(first, end - first), other.Bytes(first, end - first));
    };
    return isSame(kVuiParam, kUnitsParam) && isSame(kHasBufferModelParam, kBufferCountParam) &&
           isSame(kBufferModelEndParam, kHrdParam) &&
           (Get(kHasTimingParam) == 0 || isSame(kUnitsParam, kHasBufferModelParam)) &&
           (Get(kHasBufferModelParam) == 0 || isSame(kBufferCountParam, kBufferModelEndParam));
}

}  // namespace mmd::first
