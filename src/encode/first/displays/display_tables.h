#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "programs/engines/first_encoder/multiplex.h"

namespace mmd::first {

namespace engine = programs::first_encoder;

/// What the transport stream to a wireless display depends on.
struct DisplayStream {
    /// Kinds of wireless displays, as applications number them. Each expects other PIDs and descriptors.
    enum Flavour : uint32_t { kFirst = 0, kSecond = 1, kThird = 2 };
    enum AudioFormat : uint32_t { kLpcm = 1, kAac = 2, kAc3 = 3 };

    Flavour flavour = kFirst;
    uint32_t kind = 1;                ///< an `EncodeDisplayRequest::Kind`
    uint32_t profile = 0, level = 0;  ///< profile_idc and level_idc
    uint32_t rateNumerator = 0, rateDenominator = 0;
    uint32_t protection = 0;     ///< version of the link's content protection, in BCD; 0: there is none
    uint32_t audio = 0;          ///< the format in the lowest five bits, channels in bits 12 to 15
    uint32_t tablesVersion = 0;  ///< version_number of the program map table, 0 to 31

    AudioFormat Audio() const { return static_cast<AudioFormat>(audio & 31); }
    uint32_t VideoPid() const { return flavour == kSecond ? 0x1011 : 0x1021; }
    uint32_t AudioPid() const { return flavour == kSecond ? 0x1100 : 0x1026; }
    /// Whether there are a PAT and a PMT. Only streams of video without packets (kind 4) have none.
    bool HasTables() const { return kind != 4; }
};

/// A table of a transport stream (PAT or PMT) as a packet's header and section. The rest is filled with 0xFF.
using DisplayTable = std::array<std::byte, 128>;
DisplayTable MakeProgramAssociation();
DisplayTable MakeProgramMap(const DisplayStream& stream);

engine::Multiplex MakeMultiplex(const DisplayStream& stream);

}  // namespace mmd::first
