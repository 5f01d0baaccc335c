#pragma once

#include <array>
#include <optional>

#include "simulator/bitstream/bits.h"

/// The headers of MPEG-2 video as structures, as far as a decode engine needs them.
namespace sim::mpeg2 {

/// The byte after 00 00 01.
enum StartCode : uint8_t {
    kPicture = 0x00,
    kFirstSlice = 0x01,
    kLastSlice = 0xAF,
    kSequence = 0xB3,
    kExtension = 0xB5,
    kSequenceEnd = 0xB7,
    kGroup = 0xB8,
};

enum class PictureType : uint8_t { Intra = 1, Predicted = 2, Bidirectional = 3 };
enum class Structure : uint8_t { TopField = 1, BottomField = 2, Frame = 3 };

/// A quantiser matrix in zig-zag order.
using Matrix = std::array<uint8_t, 64>;
/// Matrices that the stream contains; empty: those of the standard.
struct Matrices {
    std::optional<Matrix> intra, inter;
};

struct Sequence {
    uint32_t width = 0, height = 0;
    bool progressive = false;
    uint8_t chromaFormat = 1;
    bool isExtended = false;  // else this is MPEG-1
    Matrices matrices;

    /// Whether the values are valid for an engine.
    bool IsSound() const;
};

/// Header and coding extension of a frame or field.
struct Picture {
    uint32_t temporalReference = 0;
    PictureType type = PictureType::Intra;
    std::array<uint8_t, 4> fCodes{15, 15, 15, 15};  // forward and backward, each horizontal first
    uint8_t intraDcPrecision = 0;
    Structure structure = Structure::Frame;
    bool topFieldFirst = false;
    bool framePredictionAndDct = false;
    bool concealmentVectors = false;
    bool nonlinearQuantizer = false;
    bool intraVlcFormat = false;
    bool alternateScan = false;
    bool progressive = false;

    bool IsSound() const;
};

/// Units begin with the last byte of their start code.
StartCode CodeOf(ByteView unit);
bool IsSlice(ByteView unit);

/// Read the unit of the header that they are named after. Extensions add to what was read before; those of
/// another header change nothing.
Sequence ReadSequence(ByteView unit);
void ReadExtension(ByteView unit, Sequence& sequence);
Picture ReadPicture(ByteView unit);
void ReadExtension(ByteView unit, Picture& picture);
void ReadExtension(ByteView unit, Matrices& matrices);
/// closed_gop: whether the pictures after this GOP header refer to none before it.
bool IsClosedGroup(ByteView unit);

/// Write headers with their start codes and extensions.
void Write(ByteList& stream, const Sequence& sequence);
void Write(ByteList& stream, const Picture& picture);
/// Writes the header of a closed GOP.
void WriteClosedGroup(ByteList& stream);
void AppendCode(ByteList& stream, StartCode code);

}  // namespace sim::mpeg2
