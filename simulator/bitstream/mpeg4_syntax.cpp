/*
 * Parses MPEG-4 layer, group and picture headers and writes layer headers. Many fields exist only
 * if earlier ones have certain values, so reading and writing must follow the same conditions in
 * the same order. ReadLayer has to come before ReadPicture, which needs the layer's time
 * resolution and interlacing to find its fields. ReadLayer gives up at features that it can't
 * represent instead of reading on at a wrong position.
 */
#include "simulator/bitstream/mpeg4_syntax.h"

#include <algorithm>
#include <bit>

namespace sim::mpeg4 {
namespace {

constexpr uint32_t kExtendedShape = 15, kRectangular = 0, kFirstVersion = 1;

/// A zero ends the list: all further coefficients are like the last one.
std::optional<Matrix> ReadMatrix(BitReader& bits) {
    if (!bits.Flag()) return {};
    Matrix matrix{};
    size_t count = 0;
    uint8_t last = 0;
    while (count < matrix.size()) {
        const auto coefficient = static_cast<uint8_t>(bits.Bits(8));
        if (coefficient == 0) break;
        matrix[count++] = last = coefficient;
    }
    // The bytes 8, 16, 0 give one 8 and 63 times 16. With a full matrix there is no closing zero
    // and nothing to fill.
    std::fill(matrix.begin() + static_cast<ptrdiff_t>(count), matrix.end(), last);
    return matrix;
}

void WriteMatrix(BitWriter& bits, const std::optional<Matrix>& matrix) {
    bits.Flag(matrix.has_value());
    if (!matrix) return;
    // All 64 coefficients are written, so the list needs no closing zero.
    for (const uint8_t coefficient : *matrix) bits.Bits(coefficient, 8);
}

// Ticks run from 0 to timeResolution - 1: with 25, the highest is 24, which takes 5 bits. A
// resolution of 1 still takes one bit. The resolution must not be zero, which ReadLayer checks
// before it calls this.
uint32_t TickBits(const Layer& layer) {
    return std::max(1u, static_cast<uint32_t>(std::bit_width(layer.timeResolution - 1)));
}

}  // namespace

std::optional<Layer> ReadLayer(ByteView unit) {
    BitReader bits(unit.subspan(1));
    Layer layer;
    bits.Skip(1);
    layer.objectType = static_cast<uint8_t>(bits.Bits(8));
    // Holds unless the header names a version, which decides below how wide the sprite field is
    // and whether quarterSample exists.
    layer.version = kFirstVersion;
    if (bits.Flag()) {
        layer.version = static_cast<uint8_t>(bits.Bits(4));
        bits.Skip(3);
    }
    // An extended shape is followed by its own width and height, 8 bits each.
    if (bits.Bits(4) == kExtendedShape) bits.Skip(16);
    if (bits.Flag()) {
        bits.Skip(2);
        layer.lowDelay = bits.Flag();
        // Buffer parameters, including their marker bits.
        if (bits.Flag()) bits.Skip(79);
    }
    if (bits.Bits(2) != kRectangular) return {};
    bits.Skip(1);
    layer.timeResolution = bits.Bits(16);
    if (layer.timeResolution == 0) return {};
    bits.Skip(1);
    // A fixed picture duration, as wide as the ticks in a picture header.
    if (bits.Flag()) bits.Skip(TickBits(layer));
    bits.Skip(1);
    layer.width = bits.Bits(13);
    bits.Skip(1);
    layer.height = bits.Bits(13);
    bits.Skip(1);
    layer.interlaced = bits.Flag();
    bits.Skip(1);  // obmc_disable
    // Sprites: one bit in the first version, two in later ones.
    if (bits.Bits(layer.version == kFirstVersion ? 1 : 2) != 0) return {};
    if (bits.Flag()) return {};  // not_8_bit
    layer.hasMatrices = bits.Flag();
    if (layer.hasMatrices) {
        layer.intra = ReadMatrix(bits);
        layer.inter = ReadMatrix(bits);
    }
    if (layer.version != kFirstVersion) layer.quarterSample = bits.Flag();
    // A set flag means that there are no complexity estimation data, which would have to be parsed
    // to reach the next fields.
    if (!bits.Flag()) return {};  // complexity estimation
    layer.withoutResyncMarkers = bits.Flag();
    layer.dataPartitioned = bits.Flag();
    if (layer.dataPartitioned) layer.reversibleVlc = bits.Flag();
    return layer;
}

uint32_t ReadGroup(ByteView unit) {
    BitReader bits(unit.subspan(1));
    const uint32_t hours = bits.Bits(5), minutes = bits.Bits(6);
    bits.Skip(1);
    // 1 hour, 2 minutes and 3 seconds give 62 * 60 + 3 = 3723. The skipped bit is a marker between
    // minutes and seconds.
    return (60 * hours + minutes) * 60 + bits.Bits(6);
}

Picture ReadPicture(ByteView unit, const Layer& layer) {
    BitReader bits(unit.subspan(1));
    Picture picture;
    // Behind the type, each one bit counts a whole second and a zero ends the count. The check for
    // overrun ends the loop in a truncated unit.
    picture.type = static_cast<PictureType>(bits.Bits(2));
    while (bits.Flag() && !bits.Overrun()) ++picture.seconds;
    bits.Skip(1);
    picture.ticks = bits.Bits(TickBits(layer));
    bits.Skip(1);
    picture.coded = bits.Flag();
    // Nothing but stuffing follows in such a picture, so the other fields keep their defaults.
    if (!picture.coded) return picture;
    if (picture.type == PictureType::Predicted) picture.roundingType = bits.Flag();
    picture.intraDcVlcThreshold = static_cast<uint8_t>(bits.Bits(3));
    if (layer.interlaced) {
        picture.topFieldFirst = bits.Flag();
        picture.alternateScan = bits.Flag();
    }
    picture.quantizer = static_cast<uint8_t>(bits.Bits(5));
    // Intra pictures have no vectors and thus no code for their range; bidirectional ones have a
    // second code.
    if (picture.type != PictureType::Intra) picture.forwardFCode = static_cast<uint8_t>(bits.Bits(3));
    if (picture.type == PictureType::Bidirectional) {
        picture.backwardFCode = static_cast<uint8_t>(bits.Bits(3));
    }
    return picture;
}

void Write(ByteList& stream, const Layer& layer) {
    constexpr uint32_t kSquarePixels = 1, k420 = 1;
    BitWriter bits;
    // Both start codes go through the same writer as the fields: 0x100 | code in 32 bits gives 00
    // 00 01 and the code.
    bits.Bits(0x100 | kObject, 32);
    bits.Bits(0x100 | kLayer, 32);
    bits.Flag(false);
    bits.Bits(layer.objectType, 8);
    // Announces the version, so that ReadLayer doesn't fall back to the first one.
    bits.Flag(true);
    bits.Bits(layer.version, 4);
    bits.Bits(1, 3);
    bits.Bits(kSquarePixels, 4);
    // Control parameters are present because lowDelay is stored among them; the false flag after
    // it leaves out the buffer parameters.
    bits.Flag(true);
    bits.Bits(k420, 2);
    bits.Flag(layer.lowDelay);
    bits.Flag(false);
    bits.Bits(kRectangular, 2);
    bits.Flag(true);
    bits.Bits(layer.timeResolution, 16);
    bits.Flag(true);
    // No fixed picture duration, so no ticks follow.
    bits.Flag(false);
    bits.Flag(true);
    bits.Bits(layer.width, 13);
    bits.Flag(true);
    bits.Bits(layer.height, 13);
    bits.Flag(true);
    bits.Flag(layer.interlaced);
    bits.Flag(true);
    bits.Bits(0, layer.version == kFirstVersion ? 1 : 2);
    bits.Flag(false);
    bits.Flag(layer.hasMatrices);
    if (layer.hasMatrices) {
        WriteMatrix(bits, layer.intra);
        WriteMatrix(bits, layer.inter);
    }
    if (layer.version != kFirstVersion) bits.Flag(layer.quarterSample);
    bits.Flag(true);
    bits.Flag(layer.withoutResyncMarkers);
    bits.Flag(layer.dataPartitioned);
    if (layer.dataPartitioned) bits.Flag(layer.reversibleVlc);
    if (layer.version != kFirstVersion) bits.Bits(0, 2);  // newpred_enable, reduced_resolution_vop_enable
    bits.Flag(false);
    // next_start_code: a zero, and ones up to the next whole byte.
    const auto last = static_cast<uint32_t>(8 - bits.Position() % 8);
    bits.Bits((1u << (last - 1)) - 1, last);
    stream.insert(stream.end(), bits.Bytes().begin(), bits.Bytes().end());
}

}  // namespace sim::mpeg4
