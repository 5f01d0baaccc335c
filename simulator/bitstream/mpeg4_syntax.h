#pragma once

#include <array>
#include <optional>

#include "simulator/bitstream/bits.h"

/// The headers of MPEG-4 video as structures, for rectangular pictures without sprites.
namespace sim::mpeg4 {

/// The byte after 00 00 01.
enum StartCode : uint8_t { kObject = 0x00, kLayer = 0x20, kLastLayer = 0x2F, kGroup = 0xB3, kPicture = 0xB6 };

enum class PictureType : uint8_t { Intra, Predicted, Bidirectional, Sprite };

/// A quantiser matrix in zig-zag order.
using Matrix = std::array<uint8_t, 64>;

/// The video object layer: what all pictures of a stream have in common.
struct Layer {
    uint8_t objectType = 17;  // advanced simple
    uint8_t version = 5;
    bool lowDelay = false;
    uint32_t timeResolution = 25;  // vop_time_increment_resolution: ticks per second
    uint32_t width = 0, height = 0;
    bool interlaced = false;
    bool hasMatrices = false;  // quant_type 1: with the matrices below, or with those of the standard
    std::optional<Matrix> intra, inter;
    bool quarterSample = false;
    bool withoutResyncMarkers = true;
    bool dataPartitioned = false;
    bool reversibleVlc = false;
};

/// The header of a video object plane (VOP).
struct Picture {
    PictureType type = PictureType::Intra;
    uint32_t seconds = 0;  // since the GOV header, or since the last picture that isn't a B picture
    uint32_t ticks = 0;
    bool coded = true;  // false: repeats the last picture
    bool roundingType = false;
    uint8_t intraDcVlcThreshold = 0;
    bool topFieldFirst = false;
    bool alternateScan = false;
    uint8_t quantizer = 0;
    uint8_t forwardFCode = 0, backwardFCode = 0;
};

/// Units begin with the last byte of their start code. Returns nothing if the layer uses features that are
/// missing here.
std::optional<Layer> ReadLayer(ByteView unit);
Picture ReadPicture(ByteView unit, const Layer& layer);
/// Reads the time at which a group starts, in seconds.
uint32_t ReadGroup(ByteView unit);

/// Writes the header with its start codes.
void Write(ByteList& stream, const Layer& layer);

}  // namespace sim::mpeg4
