#pragma once

#include <array>
#include <optional>

#include "simulator/bitstream/bits.h"

/// The headers of MPEG-4 video with rectangular pictures and no sprites.
namespace sim::mpeg4 {

/// The byte behind 00 00 01.
enum StartCode : uint8_t { kObject = 0x00, kLayer = 0x20, kLastLayer = 0x2F, kGroup = 0xB3, kPicture = 0xB6 };

enum class PictureType : uint8_t { Intra, Predicted, Bidirectional, Sprite };

/// Coefficients in zig-zag order.
using Matrix = std::array<uint8_t, 64>;

/// What all pictures of a stream share.
struct Layer {
    uint8_t objectType = 17;  // advanced simple
    uint8_t version = 5;
    bool lowDelay = false;
    uint32_t timeResolution = 25;  // ticks of a second
    uint32_t width = 0, height = 0;
    bool interlaced = false;
    bool hasMatrices = false;  // quantises as MPEG-2 does, with the standard's matrices or these
    std::optional<Matrix> intra, inter;
    bool quarterSample = false;
    bool withoutResyncMarkers = true;
    bool dataPartitioned = false;
    bool reversibleVlc = false;
};

struct Picture {
    PictureType type = PictureType::Intra;
    uint32_t seconds = 0;  // since the time of the group or of the last picture that is no B picture
    uint32_t ticks = 0;
    bool coded = true;  // otherwise it repeats the last one
    bool roundingType = false;
    uint8_t intraDcVlcThreshold = 0;
    bool topFieldFirst = false;
    bool alternateScan = false;
    uint8_t quantizer = 0;
    uint8_t forwardFCode = 0, backwardFCode = 0;
};

/// Units begin with the last byte of their start code. Nothing for a layer with other tools.
std::optional<Layer> ReadLayer(ByteView unit);
Picture ReadPicture(ByteView unit, const Layer& layer);
/// The time at which a group starts, in seconds.
uint32_t ReadGroup(ByteView unit);

/// With the start codes in front of it.
void Write(ByteList& stream, const Layer& layer);

}  // namespace sim::mpeg4
