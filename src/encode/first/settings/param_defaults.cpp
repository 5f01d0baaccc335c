#include <algorithm>
#include <array>

#include "encode/first/settings/encode_params.h"
#include "encode/framework/h264_levels.h"
#include "encode/framework/rgb_matrix.h"
#include "services/bytes.h"

// The initial parameters of a session, and those that are calculated from others.

namespace mmd::first {
namespace {

using engine::Rates;

constexpr uint32_t kUsualBitrate = 10'000'000;
constexpr uint32_t kTicksPerSecond = 90'000;  // of the clock in SEI messages
constexpr uint32_t kUnspecifiedFormat = 5;    // video_format of streams that don't say where they come from

/// The size of the players' buffer (CPB), if the application doesn't set it.
uint32_t UsualBufferBits(const ParamContext& context) {
    if (context.usage == kFastUsage) return 5'000'000;
    return context.usage == kNormalUsage ? 10'000'000 : LimitsOfLevel(context.level).bufferBits;
}

}  // namespace

void EncodeParams::SetDefaults(const ParamContext& context) {
    static_cast<ParamRecord&>(*this) = {};
    SetSearchDefaults(context);
    if (context.mode == EncodeMode::Display) {
        SetDisplayDefaults(context);
    } else {
        SetStreamDefaults(context);
    }
}

/// Sets the initial rate control: with temporal layers fixed quantisers, else a variable bit rate.
void EncodeParams::SetRateDefaults(const ParamContext& context, uint32_t layer) {
    const bool hasLayers = context.mode == EncodeMode::Layers;
    const uint32_t scale = PicturesOfLayer(layer);
    // Four layers have 1, 1, 2 and 4 of eight pictures, and the same share of the bit rate.
    const uint32_t bitrate = hasLayers ? kUsualBitrate / 8 * scale : kUsualBitrate;
    const uint32_t block = 2 * layer;  // the second block of each layer isn't used
    rates[block] = {.method = hasLayers ? Rates::kFixedQp : Rates::kVariable,
                    .bitrate = bitrate,
                    .peakBitrate = bitrate,
                    .rateNumerator = context.rateNumerator * scale,
                    .period = hasLayers ? 128 * scale : 1024,
                    .qps = {22, 22, 22},
                    .bufferBits = UsualBufferBits(context),
                    .rateDenominator = context.rateDenominator,
                    .fullness = 48,  // 64ths: three quarters
                    .highestQp = kHighestQp,
                    .qpOffsets = {4, 2}};
    ComputeTargets(block);
}

/// Gives a temporal layer its share of the stream's frame rate, which depends on the number of layers: the
/// lowest one has every picture, or every second, fourth or eighth one. If the rate isn't such a share, the
/// application has chosen it, and it stays. Returns whether the rate has changed.
bool EncodeParams::SplitFrameRate(const ParamContext& context, uint32_t layer) {
    Rates& rate = rates[2 * layer];
    const uint32_t whole = context.rateDenominator, share = whole << layers.highestLayer;
    const bool isUsual =
        rate.rateNumerator == context.rateNumerator * PicturesOfLayer(layer) &&
        std::ranges::count(std::array{whole, 2 * whole, 4 * whole, 8 * whole}, rate.rateDenominator);
    if (!isUsual || rate.rateDenominator == share) return false;
    rate.rateDenominator = share;
    ComputeTargets(2 * layer);
    return true;
}

/// Sets values for the motion search. Words 6 to 9 are its ranges; what the others mean isn't known.
void EncodeParams::SetSearchDefaults(const ParamContext& context) {
    const bool isBest = context.usage == kBestUsage, isNormal = context.usage == kNormalUsage;
    const uint32_t range = isBest ? 36 : 16;
    std::array<uint32_t, 24>& words = search.words;
    words[0] = words[1] = words[2] = 1;
    words[4] = words[12] = isBest;
    words[5] = context.mode == EncodeMode::Display ? 0 : 2;
    words[6] = words[7] = range;
    words[8] = words[9] = context.mode == EncodeMode::Full ? range : 0;
    words[13] = isBest ? 0 : isNormal ? 120 : 126;
    words[16] = words[17] = isNormal;
    words[18] = words[19] = 4;
}

/// Sets the initial parameters of streams that are made of the application's pictures.
void EncodeParams::SetStreamDefaults(const ParamContext& context) {
    picture.codesArithmetically = context.profile > kH264Baseline;
    picture.idrPeriod = 60;
    picture.macroblocksPerSlice = picture.refreshed = context.macroblocks;
    // Constrained Baseline, which more decoders support than the whole profile.
    constexpr uint32_t kConstrained = 0x40;  // constraint_set1_flag
    picture.constraintFlags = context.profile == kH264Baseline ? kConstrained : 0;
    picture.bSwitch = PictureParams::kAllowsB;

    uint32_t groups = kAllGroups & ~(kLayerGroup | kSoundGroup | kAllRateGroups);
    const bool hasLayers = context.mode == EncodeMode::Layers;
    if (hasLayers) groups |= kLayerGroup;
    for (uint32_t layer = 0; layer < (hasLayers ? kRateBlocks / 2 : 1); ++layer) {
        SetRateDefaults(context, layer);
        groups |= RateGroupOf(2 * layer);
    }

    usability = {.video_format = kUnspecifiedFormat,
                 .colour_primaries = kUnspecifiedMatrix,
                 .transfer_characteristics = kUnspecifiedMatrix,
                 .matrix_coefficients = kUnspecifiedMatrix,
                 // Recordings have no other clock. With layers, the rate of all together isn't known.
                 .timing_info_present_flag = !hasLayers,
                 .fixed_frame_rate_flag = 1,
                 .bit_rate_scale = 4,
                 .cpb_size_scale = 6,
                 .initial_cpb_removal_delay_length_minus1 = 23,
                 .cpb_removal_delay_length_minus1 = 23,
                 .dpb_output_delay_length_minus1 = 23,
                 .time_offset_length = 24,
                 // Without it, players delay pictures, as these might not be in output order.
                 .bitstream_restriction_flag = context.lowLatency || context.isWireless,
                 .motion_vectors_over_pic_boundaries_flag = 1,
                 .max_bytes_per_pic_denom = 2,
                 .max_bits_per_mb_denom = 1,
                 .log2_max_mv_length_horizontal = 16,
                 .log2_max_mv_length_vertical = 16};
    CorrectRestriction(context);
    ComputeUsability();

    bufferTiming.period = std::min(picture.idrPeriod, rates[0].period);
    ComputeDelays();
    pictureTiming.clock_timestamp_flag[0] = 1;
    pictureTiming.clocks[0] = engine::PictureTiming::kFullTimestamp;
    ComputeTimingFlags();
    regions.countMinus1 = 1;  // two, which are off, and begin with the size of the picture
    regions.right = {context.width >> 4, context.width >> 4};
    regions.bottom = {context.height >> 4, context.height >> 4};
    CorrectSearch(context);
    changed = groups;
}

/// Sets the initial parameters of streams of what a display shows.
void EncodeParams::SetDisplayDefaults(const ParamContext& context) {
    // Crop the lines that fill up macroblocks, at the bottom. The unit is two lines.
    picture.crop[3] = static_cast<uint32_t>(AlignUp(context.height, 16) - context.height) / 2;
    picture.macroblocksPerSlice = picture.refreshed = context.macroblocks;
    picture.bSwitch = PictureParams::kAllowsB;  // as for other streams, though displays have no B pictures

    SetRateDefaults(context, /*layer=*/0);
    const double bufferSeconds = 5.0 * context.rateDenominator / context.rateNumerator;  // five frames
    rates[0].bufferBits = static_cast<uint32_t>(bufferSeconds * kUsualBitrate);
    rates[0].word16 = 20;
    rates[0].keepsToBuffer = context.enforcesHrd;
    rates[0].qpOffsets = {};

    const bool hasSquarePixels =
        (context.width == 1280 && context.height == 720) || (context.width == 1920 && context.height == 1080);
    usability = {.aspect_ratio_info_present_flag = 1,
                 .aspect_ratio_idc = hasSquarePixels,  // 0: unspecified
                 // The engine converts the display's RGB. Applications can't set what players are told of it.
                 .video_signal_type_present_flag = 1,
                 .video_format = kUnspecifiedFormat,
                 .colour_description_present_flag = 1,
                 .colour_primaries = kUnspecifiedMatrix,
                 .transfer_characteristics = kUnspecifiedMatrix,
                 .matrix_coefficients = MatrixOfRgb(kUnspecifiedMatrix, context.width, context.height),
                 .timing_info_present_flag = 1,
                 .num_units_in_tick = context.rateDenominator,
                 .time_scale = 2 * context.rateNumerator,
                 .fixed_frame_rate_flag = 1};
    sound = 0x1241;  // LPCM, see `EncodeDisplaySettings::sound`
    changed = kPictureGroup | kRateGroup | kSearchGroup | kSecondSearchGroup | kToolGroup | kUsabilityGroup;
}

/// Calculates the size that pictures should have, and the most that they may have, from the bit rates.
void EncodeParams::ComputeTargets(uint32_t block) {
    Rates& rate = rates[block];
    const uint64_t numerator = rate.rateNumerator, denominator = rate.rateDenominator;
    if (rate.keepsBitsPerPicture == 1 || numerator == 0 || denominator == 0) return;
    const uint64_t peak = rate.peakBitrate * denominator;
    rate.bitsPerPicture = static_cast<uint32_t>(rate.bitrate * denominator / numerator);
    rate.peakBitsPerPicture = static_cast<uint32_t>(peak / numerator);
    rate.peakBitsFraction = static_cast<uint32_t>((peak % numerator << 32) / numerator);
}

/// Signals frame rate, bit rate and buffer size of the first rate control block in the VUI.
void EncodeParams::ComputeUsability() {
    const Rates& rate = rates[0];
    // These are the rates of the lowest layer, which has one of 1, 2, 4 or 8 pictures of the stream.
    const uint32_t parts = 1u << layers.highestLayer;
    const bool isDivided = rate.rateDenominator % parts == 0;
    usability.num_units_in_tick = isDivided ? rate.rateDenominator / parts : rate.rateDenominator;
    usability.time_scale = 2 * rate.rateNumerator * (isDivided ? 1 : parts);
    // Players receive data at the peak rate, which equals the target if the rate is constant.
    signaledPeakBitrate = rate.peakBitrate;
    signaledBufferBits = rate.bufferBits;
    const BufferValues values = ComputeBufferValues();
    for (size_t i = 0; i <= std::min(usability.cpb_cnt_minus1, 31u); ++i) {
        usability.bit_rate_value_minus1[i] = values.bit_rate_value_minus1;
        usability.cpb_size_value_minus1[i] = values.cpb_size_value_minus1;
        usability.cbr_flag[i] = rate.method == Rates::kConstant;
    }
}

/// Returns the signalled bit rate and buffer size in the VUI's units.
EncodeParams::BufferValues EncodeParams::ComputeBufferValues() const {
    // The usual scales, bit_rate_scale 4 and cpb_size_scale 6, stand for units of 1024 bits. Applications can
    // set others, which only count with nal_hrd_parameters_present_flag.
    const bool hasOwnScales = usability.nal_hrd_parameters_present_flag != 0;
    const uint32_t rateShift = hasOwnScales ? 6 + usability.bit_rate_scale : 10;
    const uint32_t sizeShift = hasOwnScales ? 4 + usability.cpb_size_scale : 10;
    const auto inUnits = [](uint32_t bits, uint32_t shift) { return std::max(bits >> shift, 1u) - 1; };
    return {inUnits(signaledPeakBitrate, rateShift), inUnits(signaledBufferBits, sizeShift)};
}

/// Converts the signalled bit rate and buffer size into the units of a VUI that the application has just set.
/// A buffer size stays if the application has chosen it, which shows in a value that doesn't follow from the
/// parameters `before`. It can't choose the bit rate in the VUI.
void EncodeParams::ConvertBufferValues(const EncodeParams& before) {
    const BufferValues values = ComputeBufferValues();
    usability.bit_rate_value_minus1[0] = values.bit_rate_value_minus1;
    uint32_t& size = usability.cpb_size_value_minus1[0];
    if (size == before.ComputeBufferValues().cpb_size_value_minus1) size = values.cpb_size_value_minus1;
}

/// Calculates how long players wait before they take the first picture out of their buffer: until it is as
/// full as `fullness` says, in 64ths, at the peak rate.
void EncodeParams::ComputeDelays() {
    const Rates& rate = rates[0];
    const uint32_t kilobits = rate.peakBitrate / 1000, buffer = rate.bufferBits / 1000;
    // Time in which a 64th of the buffer fills.
    const double unit = kilobits == 0 ? 0 : buffer * double{kTicksPerSecond} / (uint64_t{kilobits} * 64);
    const uint32_t fullness = std::min(rate.fullness, 64u);
    const auto ticks = [unit](uint32_t parts) { return static_cast<uint32_t>(std::min(parts * unit, 4e9)); };
    for (size_t i = 0; i <= std::min(usability.cpb_cnt_minus1, 31u); ++i) {
        bufferTiming.initial_cpb_removal_delay[i] = ticks(fullness);
        bufferTiming.initial_cpb_removal_delay_offset[i] = ticks(64 - fullness);
    }
}

/// Updates the pic_timing message for the frame rate: duration of a frame, and how clock timestamps count.
void EncodeParams::ComputeTimingFlags() {
    using Timing = engine::PictureTiming;
    // At 30,000/1001 frames a second, timestamps skip two frame numbers a minute to stay with the clock.
    constexpr uint32_t kDropsTwoPerMinute = 4 << 3;  // counting_type 4
    constexpr uint32_t kOtherFlags = Timing::kNuitFieldBased | Timing::kDiscontinuity | Timing::kCountDropped;
    const uint32_t numerator = usability.time_scale / 2, denominator = usability.num_units_in_tick;
    if (numerator != 0) {
        pictureTiming.ticksPerFrame =
            static_cast<uint32_t>(uint64_t{denominator} * kTicksPerSecond / numerator);
    }
    if (pictureTiming.clock_timestamp_flag[0] == 0) return;
    uint32_t& clock = pictureTiming.clocks[0];
    clock &= ~(kOtherFlags | Timing::kCountingType);
    if (denominator == 1001) clock |= kOtherFlags | kDropsTwoPerMinute;
}

}  // namespace mmd::first
