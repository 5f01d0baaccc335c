#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace programs::first_encoder {

/// How the engine makes a transport stream of what a display shows and plays. Fields with a number or without
/// a comment have values that the engine needs for some streams; their meaning isn't known.
struct Multiplex {
    /// Where a table is in `tables`, in 32-bit values.
    struct Table {
        uint32_t place = 0;
        uint32_t size = 0;
    };

    uint32_t hasSound = 0;
    uint32_t isForSecondDisplays = 0;  ///< 1: PIDs and descriptors are those of `DisplayStream::kSecond`
    uint32_t reserved2 = 0;
    uint32_t hasVideo = 0;
    std::array<uint32_t, 2> reserved4{};
    uint32_t isPlain = 0;  ///< 1: video and sound aren't in transport packets, but separate
    uint32_t reserved7 = 0;
    uint32_t hasTables = 0;
    uint32_t word9 = 0;
    std::array<uint32_t, 2> reserved10{};
    std::array<uint32_t, 2> words12{};
    std::array<uint32_t, 8> reserved14{};
    uint32_t hasPlainSound = 0;
    std::array<uint32_t, 3> reserved23{};
    uint32_t videoPid = 0;
    uint32_t videoId = 0;       ///< stream_id of the video's PES packets
    uint32_t pictureTicks = 0;  ///< duration of a picture in 1/90,000 s
    uint32_t word29 = 0;
    uint32_t soundPid = 0;
    uint32_t soundId = 0;  ///< stream_id of the sound's PES packets
    // A PES packet of sound: size, duration in 1/90,000 s, and size of the header before the samples.
    uint32_t soundPacketBytes = 0;
    uint32_t soundTicks = 0;
    uint32_t soundHeaderBytes = 0;
    std::array<uint32_t, 2> reserved35{};
    uint32_t word37 = 0;
    uint32_t soundBytes = 0;            ///< bytes of samples in such a packet
    std::array<Table, 2> places{};      ///< program association table (PAT) and program map table (PMT)
    std::array<uint32_t, 64> tables{};  ///< each as a whole transport packet's header and section
    std::array<uint32_t, 23> reserved107{};
    std::array<uint32_t, 2> words130{};
    uint32_t reserved132 = 0;
    uint32_t pictureTickFraction = 0;  ///< what `pictureTicks` lacks, in 1/2^32 of a tick
    uint32_t sound = 0;                ///< format and channels, as in `EncodeDisplaySettings::sound`
    std::array<uint32_t, 4> reserved135{};
};
static_assert(sizeof(Multiplex) == 556 && offsetof(Multiplex, videoPid) == 4 * 26 &&
              offsetof(Multiplex, places) == 4 * 39 && offsetof(Multiplex, tables) == 4 * 43 &&
              offsetof(Multiplex, pictureTickFraction) == 4 * 133);

}  // namespace programs::first_encoder
