#include "encode/h264first/encode_params.h"

#include <algorithm>

#include "encode/h264first/gop_manager.h"
#include "encode/h264first/level_limits.h"
#include "services/bytes.h"

namespace mmd {
namespace {

constexpr uint32_t kHighestQp = 51;
constexpr uint32_t kTicks = 90'000;

/// Where the parts of the VUI and HRD groups lie.
enum VuiOffset : size_t {
    kUnitsVui = 1252,
    kTimeScaleVui = 1256,
    kFixedRateVui = 1260,
    kBufferCountVui = 1268,
    kBitRateVui = 1280,
    kBufferSizeVui = 1408,
    kConstantRateVui = 1536,
    kHrdPeriod = 1724,
    kFirstDelay = 1732,
    kFirstDelayOffset = 1860,
    kTicksPerFrame = 1992,
    kClockEnable = 2004,
    kClockFlags = 2016,
};

/// A group that goes to the engine as it is.
struct PlainGroup {
    uint32_t group;
    uint16_t offset, bytes;
    uint8_t slot;
};
constexpr PlainGroup kPlainGroups[] = {
    {kRateGroup, 200, 104, kRateControlSlot},
    {kMotionGroup, 1032, 96, kMotionSlot},
    {kSecondMotionGroup, 1128, 52, kSecondMotionSlot},
    {kToolGroup, 1180, 4, kToolSlot},
    {kVuiGroup, 1184, 536, kVuiSlot},
    {kHrdGroup, 1720, 268, kHrdSlot},
    {kTimingGroup, 1988, 64, kTimingSlot},
    {kRegionGroup, 2052, 72, kRegionSlot},
    {kLastGroup, 2124, 8, kLastGroupSlot},
    {kExtraGroup, 2136, 4, kExtraWordSlot},
};
constexpr PlainGroup kPictureRow{kPictureGroup, 4, 132, kPictureGroupSlot};

/// Bits of the clock timestamp of pictures at 1,000/1,001 of a whole rate: frames are left out of the count.
constexpr uint32_t kFullTimestamp = 1u << 8;
constexpr uint32_t kDropFrames = 1u << 2 | 4u << 3 | 1u << 9 | 1u << 10;

}  // namespace

void EncodeParams::SetDefaults(const ParamContext& context) {
    words_.fill(0);
    Set(kEntropyParam, context.profile > 66);
    Set(kIdrPeriodParam, 60);
    Set(kSliceParam, context.macroblocks);
    Set(kRefreshParam, context.macroblocks);
    Set(kAlignmentParam, context.profile == 66 ? 64 : 0);
    Set(kBSwitchParam, 1);

    const auto rate = [&](size_t offset, uint32_t value) { SetRate(offset, value); };
    rate(kMethodRate, 4);
    rate(kBitRate, 10'000'000);
    rate(kPeakRate, 10'000'000);
    rate(kNumeratorRate, context.rateNumerator);
    rate(kDenominatorRate, context.rateDenominator);
    rate(kPeriodRate, 1024);
    for (size_t i = 0; i < 3; ++i) rate(kQpRate + 4 * i, 22);
    rate(kBufferRate, context.usage == 1   ? 5'000'000
                      : context.usage == 5 ? 10'000'000
                                           : LimitsOfLevel(context.level).bufferBits);
    rate(kFullnessRate, 48);
    rate(kMaxQpRate, kHighestQp);
    rate(kQpOffsetRate, 4);
    rate(kQpOffsetRate + 4, 2);
    ComputeTargets();

    const bool isBest = context.usage == 10, isNormal = context.usage == 5;
    const uint32_t range = isBest ? 36 : 16;
    const std::array<uint32_t, 24> motion{
        1,     1,     1,        0,        isBest, 2,      range,
        range, range, range,    0,        0,      isBest, isBest ? 0u : isNormal ? 120u : 126u,
        0,     0,     isNormal, isNormal, 4,      4};
    std::ranges::copy(motion, words_.begin() + kMotionParam / 4);

    constexpr std::pair<size_t, uint32_t> kVui[] = {
        {1212, 5},  {1224, 2},  {1228, 2},  {1232, 2}, {kFixedRateVui, 1}, {1272, 4}, {1276, 6},  {1664, 23},
        {1668, 23}, {1672, 23}, {1676, 24}, {1692, 1}, {1696, 2},          {1700, 1}, {1704, 16}, {1708, 16}};
    for (const auto& [offset, value] : kVui) Set(offset, value);
    ComputeVui();

    const uint32_t periods[] = {Get(kIdrPeriodParam), Rate(kPeriodRate)};
    Set(kHrdPeriod, periods[0] != 0 && periods[1] != 0 ? std::min(periods[0], periods[1])
                                                       : std::max(periods[0], periods[1]));
    ComputeDelays();
    Set(kClockEnable, 1);
    Set(kClockFlags, kFullTimestamp);
    ComputeTimingFlags();
    Set(2068, 1);
    for (size_t i = 0; i < 2; ++i) {
        Set(2084 + 4 * i, context.width >> 4);
        Set(2108 + 4 * i, context.height >> 4);
    }
    SetChanged(kAllGroups & ~(kLayerGroup | 0x40000 | 0x3F8));
}

void EncodeParams::ComputeTargets() {
    const uint64_t numerator = Rate(kNumeratorRate), denominator = Rate(kDenominatorRate);
    if (Rate(kKeepsTargetRate) == 1 || numerator == 0 || denominator == 0) return;
    const uint64_t peak = Rate(kPeakRate) * denominator;
    SetRate(kTargetRate, static_cast<uint32_t>(Rate(kBitRate) * denominator / numerator));
    SetRate(kPeakBitsRate, static_cast<uint32_t>(peak / numerator));
    SetRate(kPeakBitsRate + 4, static_cast<uint32_t>((peak % numerator << 32) / numerator));
}

void EncodeParams::ComputeVui() {
    Set(kUnitsVui, Rate(kDenominatorRate));
    Set(kTimeScaleVui, 2 * Rate(kNumeratorRate));
    for (size_t i = 0; i <= std::min(Get(kBufferCountVui), 31u); ++i) {
        Set(kBitRateVui + 4 * i, (Rate(kBitRate) >> 10) - 1);
        Set(kBufferSizeVui + 4 * i, (Rate(kBufferRate) >> 10) - 1);
        Set(kConstantRateVui + 4 * i, Rate(kMethodRate) == 3);
    }
}

void EncodeParams::ComputeDelays() {
    const uint32_t kilobits = Rate(kBitRate) / 1000, buffer = Rate(kBufferRate) / 1000;
    const double unit = kilobits == 0 ? 0 : buffer * double{kTicks} / (uint64_t{kilobits} * 64);
    const uint32_t fullness = std::min(Rate(kFullnessRate), 64u);
    for (size_t i = 0; i <= std::min(Get(kBufferCountVui), 31u); ++i) {
        Set(kFirstDelay + 4 * i, static_cast<uint32_t>(std::min(fullness * unit, 4e9)));
        Set(kFirstDelayOffset + 4 * i, static_cast<uint32_t>(std::min((64 - fullness) * unit, 4e9)));
    }
}

void EncodeParams::ComputeTimingFlags() {
    const uint32_t numerator = Rate(kNumeratorRate), denominator = Rate(kDenominatorRate);
    if (numerator != 0) Set(kTicksPerFrame, denominator * kTicks / numerator);
    if (Get(kClockEnable) == 0) return;
    constexpr uint32_t kCounting = 1u << 2 | 31u << 3 | 1u << 9 | 1u << 10;
    Set(kClockFlags, (Get(kClockFlags) & ~kCounting) | (denominator == 1001 ? kDropFrames : 0));
}

bool EncodeParams::Validate(const ParamContext& context) {
    if (Changed() & kPictureGroup && !ValidatePicture(context)) return false;
    if (Changed() & kRateGroup && !ValidateRate(context)) return false;
    if (Changed() & kMotionGroup) {
        const uint64_t columns = DivideUp(context.width, 16);
        if (columns == 3 || columns == 6 || context.height / 16 == 4) Set(kMotionParam + 20, 1);
    }
    if (Changed() & kVuiGroup) {
        Set(kBufferCountVui, 0);
        if (Get(kUnitsVui) == 0) return false;
    }
    return true;
}

bool EncodeParams::ValidatePicture(const ParamContext& context) {
    if (Get(kSliceParam) > context.macroblocks) Set(kSliceParam, context.macroblocks);
    if (Get(kBSwitchParam) == 2) Set(kBFramesParam, 0);
    const uint32_t bFrames = Get(kBFramesParam), refreshMode = Get(kRefreshModeParam);
    const uint32_t refresh = Get(kRefreshParam), order = Get(kOrderParam);
    constexpr size_t kPictureWord21 = 88;
    const bool refreshes = refreshMode != 0;
    return bFrames <= (context.allowsB ? QorGopManager::kMaxQueue : 0) &&
           !(bFrames != 0 && (refreshes || context.keepsLongTerm || order == 2)) && refreshMode <= 2 &&
           !(refreshes && (refresh == 0 || refresh > context.macroblocks)) && (order == 0 || order == 2) &&
           Get(kPictureWord21) <= 31 && Get(kAlignmentParam) % 4 == 0;
}

bool EncodeParams::ValidateRate(const ParamContext& context) {
    const auto get = [&](size_t offset) { return Rate(offset); };
    const auto set = [&](size_t offset, uint32_t value) { SetRate(offset, value); };
    const auto capsWord = [&](size_t offset) { return At<uint32_t>(*context.caps, offset); };
    constexpr size_t kMaxBitRateCaps = 16, kMethodCaps = 172;
    bool isKnown = false;
    for (uint32_t i = 0; i < capsWord(kMethodCaps); ++i) {
        isKnown = isKnown || capsWord(kMethodCaps + 4 + 4 * i) == get(kMethodRate);
    }
    if (!isKnown) return false;
    set(kFullnessRate, std::min(get(kFullnessRate), 64u));
    for (const size_t offset : {kQpOffsetRate + 0, kQpOffsetRate + 4}) {
        constexpr auto kLimit = static_cast<int32_t>(kHighestQp);
        set(offset, static_cast<uint32_t>(std::clamp(static_cast<int32_t>(get(offset)), -kLimit, kLimit)));
    }
    enum Method : uint32_t {
        kFixedQp = 0,
        kConstant = 3,
        kVariable = 4,
        kOtherConstant = 5,
        kOtherVariable = 6
    };
    switch (get(kMethodRate)) {
        case kFixedQp:
            for (size_t i = 0; i < 3; ++i) set(kQpRate + 4 * i, std::min(get(kQpRate + 4 * i), kHighestQp));
            return true;
        case kConstant:
        case kOtherConstant:
            set(kPeakRate, get(kBitRate));
            break;
        default:
            set(kPeakRate, std::max(get(kPeakRate), get(kBitRate)));
            break;
    }
    if (get(kMethodRate) == kOtherVariable && uint64_t{get(kBitRate)} * 11 > uint64_t{get(kPeakRate)} * 10) {
        set(kBitRate, static_cast<uint32_t>(uint64_t{get(kPeakRate)} * 10 / 11));
    }
    if (get(kPeriodRate) == 0) set(kPeriodRate, 1024);
    return get(kBitRate) <= capsWord(kMaxBitRateCaps) && (get(kKeepsTargetRate) != 1 || context.wasSent) &&
           get(kDenominatorRate) != 0 && get(kDenominatorRate) <= get(kNumeratorRate);
}

void EncodeParams::Merge(const EncodeParams& given) {
    uint32_t changed = Changed();
    const auto take = [&](const PlainGroup& group) {
        if (!(given.Changed() & group.group)) return false;
        std::ranges::copy(given.Bytes(group.offset, group.bytes), Bytes(group.offset, group.bytes).begin());
        changed |= group.group;
        return true;
    };
    const uint32_t oldPeriod = Get(kIdrPeriodParam), oldBuffers = Get(kBufferCountVui);
    if (take(kPictureRow) && Get(kIdrPeriodParam) != oldPeriod) {
        changed |= kRateGroup | kHrdGroup;
        Set(kHrdPeriod, Get(kIdrPeriodParam));
    }
    const uint32_t oldNumerator = Rate(kNumeratorRate);
    const uint32_t oldDenominator = Rate(kDenominatorRate);
    for (const PlainGroup& group : kPlainGroups) {
        if (!take(group)) continue;
        if (group.group == kRateGroup) {
            ComputeTargets();
            if (Rate(kMethodRate) == 0 || Rate(kKeepsTargetRate) == 1) continue;
            ComputeVui();
            Set(kHrdPeriod, std::min(Get(kHrdPeriod), Rate(kPeriodRate)));
            ComputeDelays();
            changed |= kVuiGroup | kHrdGroup;
            if (Rate(kNumeratorRate) == oldNumerator && Rate(kDenominatorRate) == oldDenominator) {
                continue;
            }
            changed |= kTimingGroup;
            ComputeTimingFlags();
        } else if (group.group == kVuiGroup && Get(kBufferCountVui) != oldBuffers) {
            changed |= kHrdGroup;
            ComputeDelays();
        }
    }
    SetChanged(changed);
}

bool EncodeParams::Write(TaskBlocks& blocks, const ParamContext& context) const {
    if (Changed() & kPictureGroup) {
        constexpr size_t kRefreshCaps = 277;
        constexpr uint32_t kRefreshCodes[] = {0, 6, 7};
        const uint32_t refreshMode = Get(kRefreshModeParam);
        if (refreshMode > 2 || (refreshMode == 2 && (*context.caps)[kRefreshCaps] == std::byte{0}))
            return false;
        const uint32_t bFrames = Get(kBFramesParam);
        blocks.Set(kPictureGroupSlot, std::array<uint32_t, 27>{Get(4),
                                                               Get(8),
                                                               Get(12),
                                                               Get(16),
                                                               Get(20),
                                                               Get(24),
                                                               Get(40),
                                                               Get(44),
                                                               Get(48),
                                                               Get(52),
                                                               Get(56),
                                                               Get(60),
                                                               kRefreshCodes[refreshMode],
                                                               Get(68),
                                                               Get(84),
                                                               QorGopManager::FrameNumberBits(bFrames),
                                                               Get(88),
                                                               Get(92),
                                                               Get(96),
                                                               Get(100),
                                                               Get(124),
                                                               bFrames != 0 ? 2u : 1u,
                                                               context.references,
                                                               1,
                                                               1,
                                                               Get(128),
                                                               Get(132)});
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
                     .countingPeriod = Rate(kPeriodRate),
                     .counts = Rate(kMethodRate) != 0,
                     .refreshOverlaps = Get(kOverlapParam) == 0};
    if (Get(kRefreshModeParam) != 0) {
        const uint64_t columns = DivideUp(Get(kRefreshParam), DivideUp(context.height, 16));
        config.refreshUnits = static_cast<uint32_t>(columns);
        config.refreshPeriod = static_cast<uint32_t>(DivideUp(DivideUp(context.width, 16), columns));
    }
    return config;
}

}  // namespace mmd
