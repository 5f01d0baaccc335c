#pragma once

#include <array>
#include <optional>

#include "simulator/bitstream/bits.h"

/// The headers of MPEG-2 video, as far as a decode engine needs them.
namespace sim::mpeg2 {

/// The byte behind 00 00 01.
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

/// Coefficients in zig-zag order.
using Matrix = std::array<uint8_t, 64>;
/// Those that the stream brings; the others are the standard's own.
struct Matrices {
    std::optional<Matrix> intra, inter;
};

struct Sequence {
    uint32_t width = 0, height = 0;
    bool progressive = false;
    uint8_t chromaFormat = 1;
    bool isExtended = false;  // else this is MPEG-1
    Matrices matrices;

    /// Whether an engine can decode its pictures.
    bool IsSound() const;
};

/// A frame or a field.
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

/// The readers take units of their own kind. Extensions change what was read before, and say nothing to the
/// reader of the other header.
Sequence ReadSequence(ByteView unit);
void ReadExtension(ByteView unit, Sequence& sequence);
Picture ReadPicture(ByteView unit);
void ReadExtension(ByteView unit, Picture& picture);
void ReadExtension(ByteView unit, Matrices& matrices);
/// Whether the pictures behind this header of a group refer to none before it.
bool IsClosedGroup(ByteView unit);

/// With start codes and extensions.
void Write(ByteList& stream, const Sequence& sequence);
void Write(ByteList& stream, const Picture& picture);
/// The header of a group that refers to no picture before it.
void WriteClosedGroup(ByteList& stream);
void AppendCode(ByteList& stream, StartCode code);

}  // namespace sim::mpeg2
