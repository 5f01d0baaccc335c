#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "simulator/bitstream/bits.h"

namespace mmd::strict {

/// The violations of the standard that were found in a stream, as texts.
using Faults = std::vector<std::string>;

inline std::string NameInPicture(const char* unit, size_t picture) {
    return std::string(unit) + " of picture " + std::to_string(picture);
}

/// Reads the syntax elements of a NAL unit, and records what the standard forbids.
class UnitReader {
public:
    /// `unit` begins with the NAL unit's header. `name` is put in front of each fault.
    UnitReader(sim::ByteView unit, std::string name, Faults& faults);

    uint32_t Bits(uint32_t count) { return bits_.Bits(count); }
    bool Flag() { return bits_.Flag(); }
    uint32_t Unsigned() { return bits_.Unsigned(); }
    int32_t Signed() { return bits_.Signed(); }
    size_t Position() const { return bits_.Position(); }
    bool MoreData() const { return bits_.MoreData(); }
    void Skip(size_t bits) { bits_.Skip(bits); }

    /// Records a violation unless the condition is met.
    void Demand(bool isMet, const std::string& what) {
        if (!isMet) faults_.push_back(name_ + ": " + what);
    }
    /// Records a violation if the value is greater than `most`.
    void DemandMost(uint32_t value, uint32_t most, const std::string& what) {
        Demand(value <= most, what + " is " + std::to_string(value));
    }
    /// Checks that only the trailing bits, a 1 and zeros, are left.
    void End();

private:
    const std::string name_;
    Faults& faults_;
    const sim::ByteList payload_;
    sim::BitReader bits_;
};

/// An SEI message. A NAL unit may hold several.
struct Message {
    uint32_t type = 0;
    sim::ByteList payload;
};
/// Reads all messages of a unit. `reader` is past the unit's header.
std::vector<Message> ReadMessages(UnitReader& reader);

/// HRD parameters.
struct BufferModel {
    struct Schedule {
        uint64_t bitRate = 0;     ///< bits per second
        uint64_t bufferBits = 0;  ///< size of the coded picture buffer
        bool isConstant = false;  ///< cbr_flag
    };
    std::vector<Schedule> schedules;
    // Lengths of fields in SEI messages.
    uint32_t initialDelayBits = 24, removalDelayBits = 24, outputDelayBits = 24, timeOffsetBits = 24;
};

/// The VUI parameters that H.264 and HEVC share. Those that aren't signalled keep these defaults.
struct SignalInformation {
    struct AspectRatio {
        uint32_t code = 0;               ///< aspect_ratio_idc
        uint32_t width = 0, height = 0;  ///< sar_width, sar_height: of a sample
    };
    struct Signal {
        uint32_t format = 5;                               ///< video_format; 5: unspecified
        bool isFullRange = false;                          ///< video_full_range_flag
        bool hasColors = false;                            ///< colour_description_present_flag
        uint32_t primaries = 2, transfer = 2, matrix = 2;  ///< 2: unspecified
    };
    // Which of the following are signalled.
    bool hasAspectRatio = false, hasOverscan = false, hasSignal = false, hasChromaLocation = false;
    AspectRatio aspectRatio;
    bool isOverscanned = false;                ///< overscan_appropriate_flag
    Signal event;                              ///< type of the video signal
    uint32_t topChroma = 0, bottomChroma = 0;  ///< chroma_sample_loc_type of both fields

    void Read(UnitReader& reader);
};

}  // namespace mmd::strict
