/*
 * Writes the VUI of a sequence parameter set and the SEI unit of a picture, field by field, from
 * structures that the caller owns. One unit takes up to three messages, in the order buffering
 * period, picture timing and recovery point. Each payload is first gathered on its own, because
 * its size stands before it. Which fields are there, and how wide they are, follows from
 * `usability` in both places, so the SEI messages fit the VUI only if both are written from the
 * same settings.
 */
#include "simulator/gpu/engines/h264_messages.h"

#include <array>

#include "simulator/bitstream/nal_units.h"

namespace sim {
namespace {

class Message {
public:
    enum Type : uint32_t { BufferingPeriod = 0, PictureTiming = 1, RecoveryPoint = 6 };

    BitWriter bits;

    void AppendTo(BitWriter& unit, Type type) {
        // The size counts whole bytes, so a payload that ends within a byte is closed first. One
        // that already ends at a byte gets nothing added.
        if (bits.Position() % 8 != 0) bits.Close();
        unit.Bits(type, 8);
        // A single byte can only tell sizes up to 254, since 255 announces a further size byte in
        // SEI syntax.
        unit.Bits(static_cast<uint32_t>(bits.Bytes().size()), 8);
        for (const std::byte byte : bits.Bytes()) unit.Bits(std::to_integer<uint32_t>(byte), 8);
    }
};

void WriteBufferModel(BitWriter& out, const programs::first_encoder::Usability& vui) {
    out.Unsigned(vui.cpb_cnt_minus1);
    out.Bits(vui.bit_rate_scale, 4);
    out.Bits(vui.cpb_size_scale, 4);
    // Counts are stored minus 1, so the loop also runs for 0, which means one buffer.
    for (size_t i = 0; i <= vui.cpb_cnt_minus1; ++i) {
        out.Unsigned(vui.bit_rate_value_minus1[i]);
        out.Unsigned(vui.cpb_size_value_minus1[i]);
        out.Flag(vui.cbr_flag[i] != 0);
    }
    // A reader of the SEI messages needs these widths: 23 in a delay's length means that
    // `AppendTo` writes that delay with 24 bits. Only the last one, for time offsets, is not
    // stored minus 1.
    for (const uint32_t length :
         {vui.initial_cpb_removal_delay_length_minus1, vui.cpb_removal_delay_length_minus1,
          vui.dpb_output_delay_length_minus1, vui.time_offset_length}) {
        out.Bits(length, 5);
    }
}

}  // namespace

bool H264Messages::HasBufferModel() const {
    return usability && usability->nal_hrd_parameters_present_flag != 0;
}

// `usability` must not be null here.
void H264Messages::WriteUsability(BitWriter& out) const {
    const auto& vui = *usability;
    // Writes a flag and returns it, so that one condition both writes the flag and guards the
    // fields that depend on it.
    const auto begin = [&](uint32_t flag) {
        out.Flag(flag != 0);
        return flag != 0;
    };
    constexpr uint32_t kOwnAspect = 255;
    if (begin(vui.aspect_ratio_info_present_flag)) {
        out.Bits(vui.aspect_ratio_idc, 8);
        if (vui.aspect_ratio_idc == kOwnAspect) {
            out.Bits(vui.sar_width, 16);
            out.Bits(vui.sar_height, 16);
        }
    }
    if (begin(vui.overscan_info_present_flag)) begin(vui.overscan_appropriate_flag);
    if (begin(vui.video_signal_type_present_flag)) {
        out.Bits(vui.video_format, 3);
        begin(vui.video_full_range_flag);
        if (begin(vui.colour_description_present_flag)) {
            out.Bits(vui.colour_primaries, 8);
            out.Bits(vui.transfer_characteristics, 8);
            out.Bits(vui.matrix_coefficients, 8);
        }
    }
    if (begin(vui.chroma_loc_info_present_flag)) {
        out.Unsigned(vui.chroma_sample_loc_type_top_field);
        out.Unsigned(vui.chroma_sample_loc_type_bottom_field);
    }
    if (begin(vui.timing_info_present_flag)) {
        out.Bits(vui.num_units_in_tick, 32);
        out.Bits(vui.time_scale, 32);
        begin(vui.fixed_frame_rate_flag);
    }
    if (begin(vui.nal_hrd_parameters_present_flag)) WriteBufferModel(out, vui);
    out.Flag(false);  // the other buffer model
    // This flag exists only if there is a buffer model. The second model is never written, so the
    // first decides alone.
    if (HasBufferModel()) begin(vui.low_delay_hrd_flag);
    begin(vui.pic_struct_present_flag);
    if (begin(vui.bitstream_restriction_flag)) {
        begin(vui.motion_vectors_over_pic_boundaries_flag);
        for (const uint32_t value :
             {vui.max_bytes_per_pic_denom, vui.max_bits_per_mb_denom, vui.log2_max_mv_length_horizontal,
              vui.log2_max_mv_length_vertical, vui.max_num_reorder_frames, vui.max_dec_frame_buffering}) {
            out.Unsigned(value);
        }
    }
}

void H264Messages::WriteStructure(BitWriter& out, uint32_t field) const {
    using Timing = programs::first_encoder::PictureTiming;
    constexpr uint32_t kFirstOfFrames = 3;
    constexpr std::array<size_t, 9> kClocks{1, 1, 1, 2, 2, 3, 3, 2, 3};  // by structure
    const bool isOn = clock && clock->isOn != 0;
    uint32_t structure = field;
    // The clock's structure counts only for frames and only from 3 to 8. Otherwise `field` stays,
    // so a top field with pic_struct 4 still writes 1, and a frame with pic_struct 9 writes 0.
    // This also keeps the index into `kClocks` in range.
    if (isOn && field == 0 && clock->pic_struct >= kFirstOfFrames && clock->pic_struct < kClocks.size())
        structure = clock->pic_struct;
    out.Bits(structure, 4);
    for (size_t i = 0; i < kClocks[structure]; ++i) {
        out.Flag(isOn && clock->clock_timestamp_flag[i] != 0);
        if (!isOn || clock->clock_timestamp_flag[i] == 0) continue;
        // Writes the lowest bits and shifts them out, so the order of the calls decides which bits
        // each field gets.
        const auto take = [&out](uint32_t& from, uint32_t bits) {
            out.Bits(from & ((1u << bits) - 1), bits);
            from >>= bits;
        };
        uint32_t flags = clock->clocks[i], time = clock->times[i];
        // Has to be read before `take` shifts the flags away.
        const bool isFull = (flags & Timing::kFullTimestamp) != 0;
        for (const uint32_t bits : {2, 1, 5, 1, 1, 1, 8}) take(flags, bits);
        for (const uint32_t bits : {6, 6, 5}) {  // seconds, minutes, hours: each only after the one before
            // A short timestamp has a flag before each part, taken from the bits after the first
            // 19. The first flag that is 0 ends the time.
            if (!isFull) {
                const bool isThere = (flags & 1) != 0;
                take(flags, 1);
                if (!isThere) break;
            }
            take(time, bits);
        }
        // Without a buffer model, the offset has the standard's default of 24 bits.
        if (const uint32_t length = HasBufferModel() ? usability->time_offset_length : 24; length != 0)
            out.Bits(clock->time_offset[i] & ((uint64_t{1} << length) - 1), length);
    }
}

void H264Messages::AppendTo(ByteList& units, const Picture& picture) const {
    BitWriter unit;
    constexpr uint32_t kMessages = 6;
    unit.Bits(kMessages, 8);
    // The position after the header, which tells at the end whether a message was added.
    const size_t empty = unit.Position();
    if (HasBufferModel() && picture.beginsPeriod) {
        Message message;
        message.bits.Unsigned(0);
        const uint32_t length = usability->initial_cpb_removal_delay_length_minus1 + 1;
        for (size_t i = 0; i <= usability->cpb_cnt_minus1; ++i) {
            // Without `timing` the delays are 0 but keep their width, as the reader expects them
            // anyway.
            message.bits.Bits(timing ? timing->initial_cpb_removal_delay[i] : 0, length);
            message.bits.Bits(timing ? timing->initial_cpb_removal_delay_offset[i] : 0, length);
        }
        message.AppendTo(unit, Message::BufferingPeriod);
    }
    const bool hasStructure = usability && usability->pic_struct_present_flag != 0;
    if (HasBufferModel() || hasStructure) {
        Message message;
        if (HasBufferModel()) {
            // Delays are written in ticks of one field, and a frame takes two: a removal delay of
            // 3 pictures becomes 6 for frames and 3 for fields.
            const uint32_t ticks = picture.field == 0 ? 2 : 1;
            message.bits.Bits(ticks * picture.removalDelay, usability->cpb_removal_delay_length_minus1 + 1);
            message.bits.Bits(ticks * picture.showDelay, usability->dpb_output_delay_length_minus1 + 1);
        }
        if (hasStructure) WriteStructure(message.bits, picture.field);
        message.AppendTo(unit, Message::PictureTiming);
    }
    if (picture.framesToRecover != 0) {
        Message message;
        // The count is kept plus 1, as 0 means no recovery point: 1 is written as 0, so recovery
        // is complete at this very picture.
        message.bits.Unsigned(picture.framesToRecover - 1);
        message.bits.Bits(0b1000, 4);  // exact_match_flag, no broken link, no slice groups
        message.AppendTo(unit, Message::RecoveryPoint);
    }
    if (unit.Position() == empty) return;
    unit.Close();
    AppendUnit(units, unit.Bytes());
}

}  // namespace sim
