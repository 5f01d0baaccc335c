#include "encode/first/settings/encode_params.h"

#include <algorithm>

#include "encode/first/pictures/gop_manager.h"
#include "encode/framework/h264_levels.h"
#include "mmd/h264_encoder_settings.h"
#include "services/bytes.h"

namespace mmd::first {
namespace {

using engine::PictureTiming, engine::Rates, engine::Usability;
using Pictures = EncodeH264PictureSettings;

}  // namespace

/// Checks the changed groups, and corrects what can be corrected. False for what can't.
bool EncodeParams::Validate(const ParamContext& context) {
    const bool isDisplay = context.mode == EncodeMode::Display;
    if (changed & kPictureGroup &&
        !(isDisplay ? ValidateDisplayPicture(context) : ValidatePicture(context))) {
        return false;
    }
    if (context.mode == EncodeMode::Layers && changed & kLayerGroup &&
        // No engine has layers of quality, and only these have base pictures to mark.
        (layers.highestQuality > 0 || layers.marksBase != 0 || layers.highestLayer >= context.mostLayers)) {
        return false;
    }
    for (uint32_t block = 0; block < kRateBlocks; ++block) {
        if (changed & RateGroupOf(block) && !ValidateRate(context, block)) return false;
    }
    if (changed & kSearchGroup && !isDisplay) CorrectSearch(context);
    if (changed & kSecondSearchGroup && context.isWireless) secondSearch[12] = 0;
    if (changed & kUsabilityGroup) {
        if (!isDisplay) usability.cpb_cnt_minus1 = 0;  // streams have one set of HRD parameters
        if (!IsUsabilityValid(context)) return false;
    }
    return true;
}

/// Replaces values of the motion search: one for pictures with certain numbers of macroblocks, and one for
/// wireless displays.
void EncodeParams::CorrectSearch(const ParamContext& context) {
    const uint64_t columns = DivideUp(context.width, 16);
    if (columns == 3 || columns == 6 || context.height / 16 == 4) search.words[5] = 1;
    if (context.isWireless) search.words[13] &= ~0x80u;
}

/// Whether the VUI has values that the standard allows. Some players show nothing otherwise.
bool EncodeParams::IsUsabilityValid(const ParamContext& context) const {
    constexpr uint32_t kLastAspect = 16, kExtendedSar = 255;  // of aspect_ratio_idc
    struct Limit {
        uint32_t Usability::*value;
        uint32_t most;
    };
    constexpr Limit kLimits[] = {{&Usability::video_format, 7},
                                 {&Usability::colour_primaries, 255},
                                 {&Usability::transfer_characteristics, 255},
                                 {&Usability::matrix_coefficients, 255},
                                 {&Usability::chroma_sample_loc_type_top_field, 5},
                                 {&Usability::chroma_sample_loc_type_bottom_field, 5},
                                 {&Usability::max_bytes_per_pic_denom, 16},
                                 {&Usability::max_bits_per_mb_denom, 16},
                                 {&Usability::log2_max_mv_length_horizontal, 16},
                                 {&Usability::log2_max_mv_length_vertical, 16}};
    // These only count with nal_hrd_parameters_present_flag.
    constexpr Limit kLimitsOfModel[] = {{&Usability::bit_rate_scale, 15},
                                        {&Usability::cpb_size_scale, 15},
                                        {&Usability::initial_cpb_removal_delay_length_minus1, 31},
                                        {&Usability::cpb_removal_delay_length_minus1, 31},
                                        {&Usability::dpb_output_delay_length_minus1, 31},
                                        {&Usability::time_offset_length, 31}};
    const auto fits = [&](const Limit& limit) { return usability.*limit.value <= limit.most; };
    if (usability.bitstream_restriction_flag != 0) {
        const auto frame = static_cast<uint32_t>(DivideUp(context.width, 16) * DivideUp(context.height, 16));
        const uint32_t most = MostStoredFrames(LimitsOfLevel(context.level), frame);
        if (std::max(usability.max_num_reorder_frames, usability.max_dec_frame_buffering) > most)
            return false;
    }
    if (usability.timing_info_present_flag != 0 && usability.time_scale == 0) return false;
    if (usability.nal_hrd_parameters_present_flag != 0 && usability.cpb_size_value_minus1[0] == UINT32_MAX)
        return false;  // the only value that the syntax element ue(v) can't hold
    const uint32_t aspect = usability.aspect_ratio_idc;
    return usability.num_units_in_tick != 0 && (aspect <= kLastAspect || aspect == kExtendedSar) &&
           std::ranges::all_of(kLimits, fits) &&
           (usability.nal_hrd_parameters_present_flag == 0 || std::ranges::all_of(kLimitsOfModel, fits));
}

/// Raises the DPB size that the VUI signals if it is too small for all references, and the reordering if
/// there are B pictures, as these come after a picture that is shown later. Returns whether it did.
bool EncodeParams::CorrectRestriction(const ParamContext& context) {
    if (usability.bitstream_restriction_flag == 0) return false;
    uint32_t& reordered = usability.max_num_reorder_frames;
    uint32_t& buffered = usability.max_dec_frame_buffering;
    const std::array before{reordered, buffered};
    reordered = std::max(reordered, uint32_t{picture.bFrames != 0});
    buffered = std::max({buffered, context.references, reordered});
    return before != std::array{reordered, buffered};
}

/// Checks the picture group of streams that are made of the application's pictures.
bool EncodeParams::ValidatePicture(const ParamContext& context) {
    const bool hasLayers = context.mode == EncodeMode::Layers;
    if (context.profile == kH264Baseline) picture.codesArithmetically = picture.bFrames = 0;
    if (picture.macroblocksPerSlice > context.macroblocks) {
        if (hasLayers) return false;
        picture.macroblocksPerSlice = context.macroblocks;
    }
    if (!hasLayers && picture.bSwitch == PictureParams::kForbidsB) picture.bFrames = 0;
    const bool refreshes = picture.refresh != Pictures::kNoRefresh;
    const bool isInOrder = picture.orderCountType == 2;  // output order is coding order
    const bool areBFramesValid =
        picture.bFrames == 0 || (context.allowsB && picture.bFrames <= GopManager::kMaxQueue && !refreshes &&
                                 !context.keepsLongTerm && !isInOrder);
    const bool isRefreshValid = !refreshes || (!hasLayers && CanRefresh(context));
    // The last two bits of `constraintFlags` are reserved_zero_2bits.
    return areBFramesValid && isRefreshValid && (picture.orderCountType == 0 || isInOrder) &&
           picture.word21 <= 31 && picture.constraintFlags % 4 == 0 && LeavesVisiblePart(context);
}

/// Whether the crop leaves any of the picture. Its unit is two samples or lines, an eighth of a macroblock.
bool EncodeParams::LeavesVisiblePart(const ParamContext& context) const {
    const uint64_t columns = DivideUp(context.width, 16), rows = context.macroblocks / columns;
    const auto& [left, right, top, bottom] = picture.crop;
    return uint64_t{left} + right < 8 * columns && uint64_t{top} + bottom < 8 * rows;
}

/// Checks the picture group of streams of what a display shows.
bool EncodeParams::ValidateDisplayPicture(const ParamContext& context) const {
    const bool refreshes = picture.refresh == Pictures::kFirstRefresh;
    return picture.macroblocksPerSlice <= context.macroblocks && picture.bFrames == 0 &&
           LeavesVisiblePart(context) && !(refreshes && !CanRefresh(context));
}

/// Whether an intra refresh has a valid number of macroblocks for each picture.
bool EncodeParams::CanRefresh(const ParamContext& context) const {
    return picture.refreshed != 0 && picture.refreshed <= context.macroblocks;
}

/// Checks and corrects a block of rate control. False for what can't be corrected.
bool EncodeParams::ValidateRate(const ParamContext& context, uint32_t block) {
    Rates& rate = rates[block];
    const bool isFull = context.mode == EncodeMode::Full, isDisplay = context.mode == EncodeMode::Display;
    if (!IsListed(context.caps->methods, rate.method)) return false;
    rate.fullness = std::min(rate.fullness, 64u);         // in 64ths of the buffer
    if (context.isWireless && rate.rateNumerator != 0) {  // the buffer holds five frames
        const double seconds = 5.0 * rate.rateDenominator / rate.rateNumerator;
        rate.bufferBits = static_cast<uint32_t>(std::min(seconds * rate.bitrate, 4e9));  // fits into 32 bits
    }
    if (isFull) {
        constexpr auto kLimit = static_cast<int32_t>(kHighestQp);
        for (int32_t& offset : rate.qpOffsets) offset = std::clamp(offset, -kLimit, kLimit);
    }
    if (rate.method == Rates::kFixedQp) {
        const size_t types = isDisplay ? 2 : 3;  // I, P and B pictures; displays have no B pictures
        for (uint32_t& qp : std::span(rate.qps).first(types)) qp = std::min(qp, kHighestQp);
        return true;
    }
    CorrectRates(context, block);
    // A stream has at least one frame a second. The lowest of four layers has only every eighth frame.
    const uint64_t mostSeconds = context.mode == EncodeMode::Layers ? 8 : 1;  // from frame to frame
    const bool isFrameRateValid =
        rate.rateDenominator != 0 && rate.rateDenominator <= mostSeconds * rate.rateNumerator;
    // Pictures can't keep their size before the engine has got one.
    const bool isSizeKnown = rate.keepsBitsPerPicture != 1 || context.wasSent;
    return rate.bitrate <= context.caps->highestBitrate && isFrameRateValid && isSizeKnown;
}

/// Corrects bit rates and counting period for the method, and replaces the methods of older applications.
void EncodeParams::CorrectRates(const ParamContext& context, uint32_t block) {
    Rates& rate = rates[block];
    const bool isFull = context.mode == EncodeMode::Full;
    switch (rate.method) {
        case Rates::kOldConstant:
        case Rates::kConstant:
        case Rates::kOtherConstant:
            if (rate.method == Rates::kOldConstant) rate.method = Rates::kConstant;
            rate.peakBitrate = rate.bitrate;
            break;
        default:
            if (rate.method == Rates::kOldVariable) rate.method = Rates::kVariable;
            rate.peakBitrate = std::max(rate.peakBitrate, rate.bitrate);
            if (context.isWireless) rate.word16 = 20;  // as for displays
            break;
    }
    // With this method, the engine needs a peak that is at least a tenth above the bit rate.
    if (isFull && rate.method == Rates::kOtherVariable &&
        uint64_t{rate.bitrate} * 11 > uint64_t{rate.peakBitrate} * 10) {
        rate.bitrate = static_cast<uint32_t>(uint64_t{rate.peakBitrate} * 10 / 11);
    }
    if (rate.period == 0 && context.mode != EncodeMode::Display) {
        // With layers, the period is as long as 128 pictures of the lowest one. Each layer has two blocks.
        rate.period = isFull ? 1024 : 128 * PicturesOfLayer(block / 2);
    }
}

/// Updates the VUI and SEI messages after a change of the first block of rate control. Returns their groups.
uint32_t EncodeParams::DeriveFromRate(const EncodeParams& before, const ParamContext& context) {
    const Rates &rate = rates[0], &old = before.rates[0];
    // Without a bit rate, or while pictures keep their size, the VUI stays as it is.
    if (rate.method == Rates::kFixedQp || rate.keepsBitsPerPicture == 1) return 0;
    uint32_t groups = kUsabilityGroup;
    ComputeUsability();
    if (context.mode == EncodeMode::Full) {
        bufferTiming.period = std::min(bufferTiming.period, rate.period);
        ComputeDelays();
        groups |= kBufferTimingGroup;
    }
    if (rate.rateNumerator == old.rateNumerator && rate.rateDenominator == old.rateDenominator) return groups;
    ComputeTimingFlags();
    return groups | kPictureTimingGroup;
}

/// Copies the groups that `given` marks as changed, and updates and marks others that depend on them.
void EncodeParams::Merge(const EncodeParams& given, const ParamContext& context) {
    const EncodeParams before = *this;
    // These only differ if the stream turns to fields, and takes the parameters of its frames.
    signaledPeakBitrate = given.signaledPeakBitrate;
    signaledBufferBits = given.signaledBufferBits;
    // Copies a group if `given` marks it as changed, and returns whether it does.
    const auto take = [&](uint32_t group, auto& own, const auto& other) {
        if (!(given.changed & group)) return false;
        own = other;
        changed |= group;
        return true;
    };
    const bool isFull = context.mode == EncodeMode::Full;
    // With a new IDR period, rate control is sent again, and buffering period messages get that period.
    if (take(kPictureGroup, picture, given.picture) && picture.idrPeriod != before.picture.idrPeriod) {
        changed |= kRateGroup;
        if (isFull) {
            changed |= kBufferTimingGroup;
            bufferTiming.period = picture.idrPeriod;
        }
    }
    // With another number of layers, each has another share of the pictures.
    if (context.mode == EncodeMode::Layers && take(kLayerGroup, layers, given.layers)) {
        for (uint32_t layer = 0; layer <= layers.highestLayer; ++layer) {
            if (SplitFrameRate(context, layer) || layers.highestLayer != before.layers.highestLayer)
                changed |= RateGroupOf(2 * layer);
        }
    }
    for (uint32_t block = 0; block < kRateBlocks; ++block) {
        if (!take(RateGroupOf(block), rates[block], given.rates[block])) continue;
        if (context.mode == EncodeMode::Layers && block % 2 == 0) SplitFrameRate(context, block / 2);
        ComputeTargets(block);
        if (block == 0) changed |= DeriveFromRate(before, context);
    }
    take(kSearchGroup, search, given.search);
    take(kSecondSearchGroup, secondSearch, given.secondSearch);
    take(kToolGroup, tools, given.tools);
    if (take(kUsabilityGroup, usability, given.usability)) {
        ConvertBufferValues(before);
        if (isFull && usability.cpb_cnt_minus1 != before.usability.cpb_cnt_minus1) {
            changed |= kBufferTimingGroup;
            ComputeDelays();
        }
    }
    take(kBufferTimingGroup, bufferTiming, given.bufferTiming);
    take(kPictureTimingGroup, pictureTiming, given.pictureTiming);
    take(kRegionGroup, regions, given.regions);
    take(kSwitchGroup, switches, given.switches);
    take(kExtraGroup, extra, given.extra);
    take(kSoundGroup, sound, given.sound);
    if (CorrectRestriction(context)) changed |= kUsabilityGroup;
}

/// Adds the picture group to a task. False if the engine doesn't have the chosen kind of intra refresh.
bool EncodeParams::WritePictureGroup(TaskBlocks& blocks, const ParamContext& context) const {
    if (picture.refresh == Pictures::kSecondRefresh && !EncoderCaps::kAbilities.secondRefresh) return false;
    // The POC gets 16 bits, the most that are possible, as many pictures may be lost or wait for an anchor.
    blocks.Set(kPictureGroupSlot,
               engine::PictureSettings{.word0 = picture.word0,
                                       .codesArithmetically = picture.codesArithmetically,
                                       .word2 = picture.word2,
                                       .refreshesOnce = picture.refreshesOnce,
                                       .word4 = picture.word4,
                                       .word5 = picture.word5,
                                       .crop = picture.crop,
                                       .macroblocksPerSlice = picture.macroblocksPerSlice,
                                       .refreshed = picture.refreshed,
                                       .refresh = picture.refresh,
                                       .word16 = picture.word16,
                                       .pic_order_cnt_type = picture.orderCountType,
                                       .log2_max_pic_order_cnt_lsb_minus4 = 12,
                                       .word21 = picture.word21,
                                       .word22 = picture.word22,
                                       .constraintFlags = picture.constraintFlags,
                                       .bFrames = picture.bFrames,
                                       .word30 = picture.word30,
                                       .reorders = picture.bFrames != 0 ? 2u : 1u,  // yes or no
                                       .references = context.references,
                                       .bSwitch = picture.bSwitch,
                                       .word32 = picture.word32});
    if (context.mode == EncodeMode::Display) {
        blocks.Set(kDisplayGroupSlot,
                   engine::DisplaySettings{.idrPeriod = picture.idrPeriod, .word19 = picture.word19});
    }
    return true;
}

/// Adds the changed groups to a task's `blocks`. False if the engine lacks an ability that they need.
bool EncodeParams::Write(TaskBlocks& blocks, const ParamContext& context) const {
    if (changed & kPictureGroup && !WritePictureGroup(blocks, context)) return false;
    const auto write = [&](uint32_t group, uint8_t slot, const auto& record) {
        if (changed & group) blocks.Set(slot, record);
    };
    engine::LayerSettings layerSettings{.highestQuality = layers.highestQuality,
                                        .highestLayer = layers.highestLayer,
                                        .words2 = layers.words2,
                                        .word14 = layers.word14};
    std::ranges::transform(layers.bytes, layerSettings.bytes.begin(),
                           [](uint32_t value) { return static_cast<uint8_t>(value); });
    write(kLayerGroup, kLayerGroupSlot, layerSettings);
    for (uint32_t block = 0; block < kRateBlocks; ++block) {
        write(RateGroupOf(block), static_cast<uint8_t>(kRateControlSlot + block), rates[block]);
    }
    write(kSearchGroup, kSearchSlot, search);
    write(kSecondSearchGroup, kSecondSearchSlot, engine::SecondSearch{.words = secondSearch});
    write(kToolGroup, kToolSlot, tools);
    write(kUsabilityGroup, kUsabilitySlot, usability);
    write(kBufferTimingGroup, kBufferTimingSlot, bufferTiming);
    PictureTiming timing = pictureTiming;
    for (uint32_t& clock : timing.clocks) clock &= PictureTiming::kClock;
    for (uint32_t& time : timing.times) time &= PictureTiming::kTime;
    write(kPictureTimingGroup, kPictureTimingSlot, timing);
    write(kRegionGroup, kRegionSlot, regions);
    write(kSwitchGroup, kSwitchSlot, switches);
    write(kExtraGroup, kExtraWordSlot, extra);
    return true;
}

/// Returns the settings of the GOP manager that follow from the parameters.
GopConfig EncodeParams::MakeGopConfig(const ParamContext& context) const {
    // Of `dropsBFrames` and `hasWholeUnits`, only the lowest byte counts. Each layer has two blocks in
    // `rates`, of which only the first is used.
    GopConfig config{.codesInOrder = picture.orderCountType == 2,
                     .bFrames = picture.bFrames,
                     .bReferences = (picture.dropsBFrames & 0xFF) == 0,
                     .idrPeriod = picture.idrPeriod,
                     .iPeriod = picture.iPeriod,
                     .headerPeriod = picture.headerPeriod,
                     .countingPeriods = {rates[0].period, rates[2].period, rates[4].period, rates[6].period},
                     .counts = rates[0].method != Rates::kFixedQp,
                     .refreshOverlaps = picture.refreshesOnce == 0,
                     .layers = layers.highestLayer + 1,
                     .wholeUnits = (layers.hasWholeUnits & 0xFF) != 0};
    if (picture.refresh != Pictures::kNoRefresh) {
        // An intra refresh goes over the pictures column by column, so round `refreshed` up to whole columns.
        const uint64_t width = DivideUp(context.width, 16);
        const uint64_t columns = DivideUp(picture.refreshed, context.macroblocks / width);
        config.refreshColumns = static_cast<uint32_t>(columns);
        config.refreshPeriod = static_cast<uint32_t>(DivideUp(width, columns));
        // A refresh begins with each IDR or I period. Without these, the next one begins when one has ended.
        const bool hasPeriods = config.idrPeriod != 0 || config.iPeriod != 0;
        if (!hasPeriods && config.refreshPeriod > 1) config.iPeriod = config.refreshPeriod;
    }
    return config;
}

/// Whether decoders need no new SPS and PPS after those with the parameters `signaled`.
bool EncodeParams::HasSameHeaders(const EncodeParams& signaled) const {
    // The VUI without values that aren't written into the stream.
    const auto shown = [](Usability vui) {
        if (vui.timing_info_present_flag == 0) {
            vui.num_units_in_tick = vui.time_scale = vui.fixed_frame_rate_flag = 0;
        }
        if (vui.nal_hrd_parameters_present_flag == 0) {
            vui.bit_rate_value_minus1 = vui.cpb_size_value_minus1 = vui.cbr_flag = {};
            vui.cpb_cnt_minus1 = vui.bit_rate_scale = vui.cpb_size_scale = 0;
            vui.initial_cpb_removal_delay_length_minus1 = vui.cpb_removal_delay_length_minus1 = 0;
            vui.dpb_output_delay_length_minus1 = vui.time_offset_length = 0;
            vui.low_delay_hrd_flag = 0;
        }
        return vui;
    };
    // With temporal layers, the SPS also allows gaps in frame_num.
    return (layers.highestLayer != 0) == (signaled.layers.highestLayer != 0) &&
           shown(usability) == shown(signaled.usability) && picture.crop == signaled.picture.crop &&
           picture.constraintFlags == signaled.picture.constraintFlags;
}

}  // namespace mmd::first
