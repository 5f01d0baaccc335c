#include <algorithm>
#include <array>

#include "encode/first/settings/encode_params.h"
#include "encode/framework/h264_levels.h"
#include "encode/framework/rgb_matrix.h"
#include "services/bytes.h"

namespace mmd::first {
namespace {

constexpr uint32_t kUsualBitrate = 10'000'000, kSpeedUsage = 1, kNormalUsage = 5, kBestUsage = 10;
constexpr uint32_t kTicks = 90'000;  ///< of a second

uint32_t UsualBufferBits(const ParamContext& context) {
    if (context.usage == kSpeedUsage) return 5'000'000;
    return context.usage == kNormalUsage ? 10'000'000 : LimitsOfLevel(context.level).bufferBits;
}

}  // namespace

void EncodeParams::SetDefaults(const ParamContext& context) {
    words_.fill(0);
    SetMotionDefaults(context);
    if (context.mode == EncodeMode::Display) {
        SetDisplayDefaults(context);
    } else {
        SetStreamDefaults(context);
    }
}

void EncodeParams::SetRateDefaults(const ParamContext& context, uint32_t layer) {
    const bool hasLayers = context.mode == EncodeMode::Layers;
    // Each layer doubles the pictures.
    const uint32_t scale = layer == 0 ? 1 : 1u << (layer - 1);
    const uint32_t bitrate = hasLayers ? kUsualBitrate / 8 * scale : kUsualBitrate;
    const uint32_t block = 2 * layer;
    const auto set = [&](size_t offset, uint32_t value) { Set(RateBlock(block) + offset, value); };
    set(kMethodRate, hasLayers ? kFixedQp : kVariable);
    set(kBitrate, bitrate);
    set(kPeakRate, bitrate);
    set(kNumeratorRate, context.rateNumerator * scale);
    set(kDenominatorRate, context.rateDenominator);
    set(kPeriodRate, hasLayers ? 128 * scale : 1024);
    for (size_t i = 0; i < 3; ++i) set(kQpRate + 4 * i, 22);
    set(kBufferRate, UsualBufferBits(context));
    set(kFullnessRate, 48);
    set(kMaxQpRate, kHighestQp);
    set(kQpOffsetRate, 4);
    set(kQpOffsetRate + 4, 2);
    ComputeTargets(block);
}

void EncodeParams::SetMotionDefaults(const ParamContext& context) {
    const bool isBest = context.usage == kBestUsage, isNormal = context.usage == kNormalUsage;
    const uint32_t range = isBest ? 36 : 16;
    const uint32_t secondRange = context.mode == EncodeMode::Full ? range : 0;
    const uint32_t steps = context.mode == EncodeMode::Display ? 0 : 2;
    const std::array<uint32_t, 24> motion{
        1,     1,           1,           0,        isBest, steps,  range,
        range, secondRange, secondRange, 0,        0,      isBest, isBest ? 0u : isNormal ? 120u : 126u,
        0,     0,           isNormal,    isNormal, 4,      4};
    std::ranges::copy(motion, words_.begin() + kMotionParam / 4);
}

void EncodeParams::SetStreamDefaults(const ParamContext& context) {
    Set(kEntropyParam, context.profile > kH264Baseline);
    Set(kIdrPeriodParam, 60);
    Set(kSliceParam, context.macroblocks);
    Set(kRefreshParam, context.macroblocks);
    Set(kAlignmentParam, context.profile == kH264Baseline ? 64 : 0);
    Set(kBSwitchParam, 1);

    uint32_t changed = kAllGroups & ~(kLayerGroup | kAudioGroup | kAllRateGroups);
    const bool hasLayers = context.mode == EncodeMode::Layers;
    if (hasLayers) changed |= kLayerGroup;
    for (uint32_t layer = 0; layer < (hasLayers ? kRateBlocks / 2 : 1); ++layer) {
        SetRateDefaults(context, layer);
        changed |= uint32_t{kRateGroup} << (2 * layer);
    }

    constexpr std::pair<size_t, uint32_t> kVui[] = {
        {1212, 5},  {1224, 2},  {1228, 2},  {1232, 2}, {1260, 1}, {1272, 4}, {1276, 6},  {1664, 23},
        {1668, 23}, {1672, 23}, {1676, 24}, {1692, 1}, {1696, 2}, {1700, 1}, {1704, 16}, {1708, 16}};
    for (const auto& [offset, value] : kVui) Set(offset, value);
    // Recordings have no other clock. The rate of all layers together is the application's to tell.
    Set(kHasTimingParam, !hasLayers);
    // Players that don't know that pictures come in order hold some back.
    Set(kHasRestrictionParam, context.lowLatency || context.isWireless);
    CorrectRestriction(context);
    ComputeVui();

    const uint32_t periods[] = {Get(kIdrPeriodParam), Rate(kPeriodRate)};
    Set(kHrdPeriodParam, periods[0] != 0 && periods[1] != 0 ? std::min(periods[0], periods[1])
                                                            : std::max(periods[0], periods[1]));
    ComputeDelays();
    constexpr uint32_t kFullTimestamp = 1u << 8;
    Set(kClockEnableParam, 1);
    Set(kClockFlagsParam, kFullTimestamp);
    ComputeTimingFlags();
    Set(2068, 1);
    for (size_t i = 0; i < 2; ++i) {
        Set(2084 + 4 * i, context.width >> 4);
        Set(2108 + 4 * i, context.height >> 4);
    }
    CorrectSearch(context);
    SetChanged(changed);
}

void EncodeParams::SetDisplayDefaults(const ParamContext& context) {
    Set(kPaddingParam, (AlignUp(context.height, 16) - context.height) / 2);
    Set(kSliceParam, context.macroblocks);
    Set(kRefreshParam, context.macroblocks);
    Set(kBSwitchParam, 1);

    SetRateDefaults(context, 0);
    const double frames = 5.0 * context.rateDenominator / context.rateNumerator;
    SetRate(kBufferRate, static_cast<uint32_t>(frames * kUsualBitrate));
    SetRate(kSmoothingRate, 20);
    SetRate(kHrdRate, context.enforcesHrd);
    SetRate(kQpOffsetRate, 0);
    SetRate(kQpOffsetRate + 4, 0);

    constexpr size_t kAspect = kVuiParam + 4;
    const bool isUsualSize =
        (context.width == 1280 && context.height == 720) || (context.width == 1920 && context.height == 1080);
    Set(kVuiParam, 1);
    Set(kAspect, isUsualSize);
    Set(kHasTimingParam, 1);
    Set(kUnitsParam, context.rateDenominator);
    Set(kTimeScaleParam, 2 * context.rateNumerator);
    Set(kFixedRateParam, 1);
    // Applications can't tell players what the engine makes of a display's colours.
    constexpr uint32_t kUnspecifiedFormat = 5;
    Set(kHasSignalParam, 1);
    Set(kHasSignalParam + 4, kUnspecifiedFormat);
    Set(kHasColorsParam, 1);
    Set(kPrimariesParam, kUnspecifiedMatrix);
    Set(kTransferParam, kUnspecifiedMatrix);
    Set(kMatrixParam, MatrixOfRgb(kUnspecifiedMatrix, context.width, context.height));
    Set(kAudioParam, 0x1241);
    SetChanged(kPictureGroup | kRateGroup | kMotionGroup | kSecondMotionGroup | kToolGroup | kVuiGroup);
}

void EncodeParams::ComputeTargets(uint32_t block) {
    const size_t at = RateBlock(block);
    const uint64_t numerator = Get(at + kNumeratorRate), denominator = Get(at + kDenominatorRate);
    if (Get(at + kKeepsTargetRate) == 1 || numerator == 0 || denominator == 0) return;
    const uint64_t peak = Get(at + kPeakRate) * denominator;
    Set(at + kTargetRate, static_cast<uint32_t>(Get(at + kBitrate) * denominator / numerator));
    Set(at + kPeakBitsRate, static_cast<uint32_t>(peak / numerator));
    Set(at + kPeakBitsRate + 4, static_cast<uint32_t>((peak % numerator << 32) / numerator));
}

void EncodeParams::ComputeVui() {
    Set(kUnitsParam, Rate(kDenominatorRate));
    Set(kTimeScaleParam, 2 * Rate(kNumeratorRate));
    // Data come in no faster than at the peak rate, which is the target where the rate is constant.
    const auto inKilobits = [&](size_t offset) { return std::max(Rate(offset) >> 10, 1u) - 1; };
    for (size_t i = 0; i <= std::min(Get(kBufferCountParam), 31u); ++i) {
        constexpr size_t kBitrates = 1280, kBufferSizes = 1408, kConstantRates = 1536;
        Set(kBitrates + 4 * i, inKilobits(kPeakRate));
        Set(kBufferSizes + 4 * i, inKilobits(kBufferRate));
        Set(kConstantRates + 4 * i, Rate(kMethodRate) == kConstant);
    }
}

void EncodeParams::ComputeDelays() {
    const uint32_t kilobits = Rate(kPeakRate) / 1000, buffer = Rate(kBufferRate) / 1000;
    const double unit = kilobits == 0 ? 0 : buffer * double{kTicks} / (uint64_t{kilobits} * 64);
    const uint32_t fullness = std::min(Rate(kFullnessRate), 64u);
    for (size_t i = 0; i <= std::min(Get(kBufferCountParam), 31u); ++i) {
        constexpr size_t kFirstDelays = 1732, kFirstDelayOffsets = 1860;
        Set(kFirstDelays + 4 * i, static_cast<uint32_t>(std::min(fullness * unit, 4e9)));
        Set(kFirstDelayOffsets + 4 * i, static_cast<uint32_t>(std::min((64 - fullness) * unit, 4e9)));
    }
}

void EncodeParams::ComputeTimingFlags() {
    constexpr size_t kTicksPerFrame = 1992;
    // Bits of the clock timestamp; frames are left out of the count at 1,000/1,001 of a whole rate.
    constexpr uint32_t kCounting = 1u << 2 | 31u << 3 | 1u << 9 | 1u << 10;
    constexpr uint32_t kDropFrames = 1u << 2 | 4u << 3 | 1u << 9 | 1u << 10;
    const uint32_t numerator = Rate(kNumeratorRate), denominator = Rate(kDenominatorRate);
    if (numerator != 0) {
        Set(kTicksPerFrame, static_cast<uint32_t>(uint64_t{denominator} * kTicks / numerator));
    }
    if (Get(kClockEnableParam) == 0) return;
    Set(kClockFlagsParam, (Get(kClockFlagsParam) & ~kCounting) | (denominator == 1001 ? kDropFrames : 0));
}

}  // namespace mmd::first
