#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace programs::first_encoder {

/// How the first encode engine puts what a display shows and plays into a transport stream.
struct Multiplex {
    /// A table with its packet's header, in words of `tables`.
    struct Table {
        uint32_t place = 0;
        uint32_t size = 0;
    };

    uint32_t hasSound = 0;
    uint32_t isForSecondDisplays = 0;
    uint32_t reserved2 = 0;
    uint32_t hasVideo = 0;
    std::array<uint32_t, 2> reserved4{};
    uint32_t isPlain = 0;  ///< video and sound aren't in packets
    uint32_t reserved7 = 0;
    uint32_t hasTables = 0;
    uint32_t word9 = 0;
    std::array<uint32_t, 2> reserved10{};
    std::array<uint32_t, 2> words12{};
    std::array<uint32_t, 8> reserved14{};
    uint32_t hasPlainSound = 0;
    std::array<uint32_t, 3> reserved23{};
    uint32_t videoPid = 0;
    uint32_t videoId = 0;       ///< the standard's stream_id
    uint32_t pictureTicks = 0;  ///< of 1/90,000 s
    uint32_t word29 = 0;
    uint32_t soundPid = 0;
    uint32_t soundId = 0;
    // Of a block of sound.
    uint32_t soundPacketBytes = 0;
    uint32_t soundTicks = 0;
    uint32_t soundHeaderBytes = 0;
    std::array<uint32_t, 2> reserved35{};
    uint32_t word37 = 0;
    uint32_t soundBytes = 0;
    std::array<Table, 2> places{};  ///< of the programs' table, and of the program's own
    std::array<uint32_t, 64> tables{};
    std::array<uint32_t, 23> reserved107{};
    std::array<uint32_t, 2> words130{};
    uint32_t reserved132 = 0;
    uint32_t pictureTickFraction = 0;  ///< of 2^32
    uint32_t sound = 0;                ///< its format and channels, as applications tell them
    std::array<uint32_t, 4> reserved135{};
};
static_assert(sizeof(Multiplex) == 556 && offsetof(Multiplex, videoPid) == 4 * 26 &&
              offsetof(Multiplex, places) == 4 * 39 && offsetof(Multiplex, tables) == 4 * 43 &&
              offsetof(Multiplex, pictureTickFraction) == 4 * 133);

}  // namespace programs::first_encoder
