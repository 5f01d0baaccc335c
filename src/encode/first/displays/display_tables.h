#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "programs/engines/first_encoder/multiplex.h"

namespace mmd::first {

namespace engine = programs::first_encoder;

/// What a display's stream is put into packets with.
struct DisplayStream {
    /// Which displays it is for: each has numbers of its own for the parts of the stream.
    enum Flavour : uint32_t { kFirst = 0, kSecond = 1, kThird = 2 };
    enum AudioFormat : uint32_t { kLpcm = 1, kAac = 2, kAc3 = 3 };

    Flavour flavour = kFirst;
    /// Which of the engine's outputs hold what.
    uint32_t kind = 1;
    uint32_t profile = 0, level = 0;
    uint32_t rateNumerator = 0, rateDenominator = 0;
    uint32_t protection = 0;  ///< version of the link's content protection, in BCD; 0: there is none
    uint32_t audio = 0;       ///< the format in the lowest five bits, channels in bits 12 to 15
    uint32_t tablesVersion = 0;

    AudioFormat Audio() const { return static_cast<AudioFormat>(audio & 31); }
    uint32_t VideoPid() const { return flavour == kSecond ? 0x1011 : 0x1021; }
    uint32_t AudioPid() const { return flavour == kSecond ? 0x1100 : 0x1026; }
    /// Streams of one kind are never put into packets.
    bool HasTables() const { return kind != 4; }
};

/// A section with its packet's header. The rest of its place is filled up.
using DisplayTable = std::array<std::byte, 128>;
DisplayTable MakeProgramAssociation();
DisplayTable MakeProgramMap(const DisplayStream& stream);

/// All that the engine has to know for that.
engine::Multiplex MakeMultiplex(const DisplayStream& stream);

}  // namespace mmd::first
