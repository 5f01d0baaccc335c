/*
 * Parses syntax that H.264 and HEVC share, and records violations as texts in the caller's list.
 * The reader's constructor checks the escaped bytes, and the syntax elements then come from an
 * unescaped copy through one bit position, so they must be read in the order of the syntax. A
 * violation doesn't stop the parsing, and the value is stored as it was read. ReadMessages
 * consumes the rest of its unit and calls End itself, whereas SignalInformation::Read stops after
 * its last element.
 */
#include "support/strict_units.h"

#include <algorithm>
#include <utility>

#include "simulator/bitstream/nal_units.h"

namespace mmd::strict {

UnitReader::UnitReader(sim::ByteView unit, std::string name, Faults& faults)
    : name_(std::move(name)), faults_(faults), payload_(sim::Unescape(unit)), bits_(payload_) {
    // After two zero bytes only 3 may follow, the emulation prevention byte, and after that a byte up to 3 or
    // the end.
    for (size_t i = 2; i < unit.size(); ++i) {
        if (unit[i - 2] != std::byte{0} || unit[i - 1] != std::byte{0}) continue;
        const auto next = std::to_integer<uint32_t>(unit[i]);
        // 00 00 03 01 passes, as does 00 00 03 at the end; 00 00 03 04 and 00 00 01 are recorded.
        const bool isEscape =
            next == 3 && (i + 1 == unit.size() || std::to_integer<uint32_t>(unit[i + 1]) <= 3);
        Demand(next > 3 || isEscape, "two zero bytes without an emulation prevention byte");
    }
}

void UnitReader::End() {
    Demand(!bits_.Overrun(), "too short");
    // This must come before the stop bit is read below, because Flag moves the reader past it.
    Demand(!bits_.MoreData(), "data after its last syntax element");
    Demand(bits_.Flag(), "no rbsp_stop_one_bit");
}

std::vector<Message> ReadMessages(UnitReader& reader) {
    std::vector<Message> messages;
    while (reader.MoreData()) {
        // payloadType and payloadSize are sums of bytes, the last of which is the first one below 0xFF.
        const auto readNumber = [&reader] {
            uint32_t number = 0, byte = 0;
            // The bytes FF FF 05 give 255 + 255 + 5 = 515; a single 00 gives 0.
            do {
                byte = reader.Bits(8);
                number += byte;
            } while (byte == 0xFF);
            return number;
        };
        Message message{.type = readNumber(), .payload = {}};
        const uint32_t bytes = readNumber();
        // The size comes from the stream, so MoreData also bounds the loop. A message that is cut
        // short is recorded below and still returned, with the bytes that were there.
        for (uint32_t i = 0; i < bytes && reader.MoreData(); ++i) {
            message.payload.push_back(static_cast<std::byte>(reader.Bits(8)));
        }
        reader.Demand(message.payload.size() == bytes, "an SEI message is longer than its unit");
        messages.push_back(std::move(message));
    }
    reader.Demand(!messages.empty(), "no SEI message");
    reader.End();
    return messages;
}

// Members whose flag is 0 aren't assigned, so the defaults survive only in a newly made object.
void SignalInformation::Read(UnitReader& reader) {
    constexpr uint32_t kOwnRatio = 255, kLastRatio = 16;  // values of aspect_ratio_idc
    hasAspectRatio = reader.Flag();                       // aspect_ratio_info_present_flag
    if (hasAspectRatio) {
        aspectRatio.code = reader.Bits(8);  // aspect_ratio_idc
        // Only this code is followed by an explicit width and height; with the others, both stay
        // as they were.
        if (aspectRatio.code == kOwnRatio) {
            aspectRatio.width = reader.Bits(16);   // sar_width
            aspectRatio.height = reader.Bits(16);  // sar_height
            reader.Demand(aspectRatio.width != 0 && aspectRatio.height != 0, "an aspect ratio of 0");
        } else {
            reader.DemandMost(aspectRatio.code, kLastRatio, "the aspect ratio's code");
        }
    }
    hasOverscan = reader.Flag();                     // overscan_info_present_flag
    if (hasOverscan) isOverscanned = reader.Flag();  // overscan_appropriate_flag
    hasSignal = reader.Flag();                       // video_signal_type_present_flag
    if (hasSignal) {
        event.format = reader.Bits(3);  // video_format
        reader.DemandMost(event.format, 5, "the video format");
        event.isFullRange = reader.Flag();  // video_full_range_flag
        event.hasColors = reader.Flag();    // colour_description_present_flag
        if (event.hasColors) {
            event.primaries = reader.Bits(8);  // colour_primaries
            event.transfer = reader.Bits(8);   // transfer_characteristics
            event.matrix = reader.Bits(8);     // matrix_coefficients
            // Matrix 0 stands for RGB, which needs 4:4:4 chroma, hence the different text for the
            // matrix below.
            const auto isReserved = [](uint32_t code) { return code == 0 || code == 3; };
            reader.Demand(!isReserved(event.primaries) && (event.primaries <= 12 || event.primaries == 22),
                          "reserved primaries");
            reader.Demand(!isReserved(event.transfer) && event.transfer <= 18, "a reserved transfer curve");
            reader.Demand(!isReserved(event.matrix) && event.matrix <= 14,
                          "a matrix that is reserved or needs full chroma");
        }
    }
    hasChromaLocation = reader.Flag();  // chroma_loc_info_present_flag
    if (hasChromaLocation) {
        topChroma = reader.Unsigned();     // chroma_sample_loc_type_top_field
        bottomChroma = reader.Unsigned();  // chroma_sample_loc_type_bottom_field
        // Checking the larger of the two covers both fields with at most one fault: 2 and 7 report
        // 7.
        reader.DemandMost(std::max(topChroma, bottomChroma), 5, "the chroma's location");
    }
}

}  // namespace mmd::strict
