/*
 * Converts MPEG-2 headers between bits and structures. A unit starts with its code byte, which the
 * readers skip before they take fields in stream order. Sequence data is spread over several
 * units: ReadSequence must come first, then the extensions are merged into its result. The writers
 * put a start code before each header and emit the extension right behind it, with fixed values
 * for fields that the structures don't hold. Nothing is validated while reading; IsSound does that
 * afterwards.
 */
#include "simulator/bitstream/mpeg2_syntax.h"

namespace sim::mpeg2 {
namespace {

enum Extension : uint32_t { kOfSequence = 1, kOfMatrices = 3, kOfPicture = 8 };

// An empty result means that the flag was unset and no coefficients follow, which ReadExtension
// relies on to keep earlier matrices.
std::optional<Matrix> ReadMatrix(BitReader& bits) {
    if (!bits.Flag()) return {};
    Matrix matrix;
    for (uint8_t& coefficient : matrix) coefficient = static_cast<uint8_t>(bits.Bits(8));
    return matrix;
}

void WriteMatrix(BitWriter& bits, const std::optional<Matrix>& matrix) {
    bits.Flag(matrix.has_value());
    if (!matrix) return;
    for (const uint8_t coefficient : *matrix) bits.Bits(coefficient, 8);
}

void Append(ByteList& stream, const BitWriter& bits) {
    stream.insert(stream.end(), bits.Bytes().begin(), bits.Bytes().end());
}

}  // namespace

bool Sequence::IsSound() const {
    constexpr uint32_t kLargestSide = 8192;
    // The subtraction is unsigned: a side of 0 wraps to the largest value and fails the same
    // comparison that rejects sides above 8192.
    return width - 1 < kLargestSide && height - 1 < kLargestSide && chromaFormat == 1;
}

bool Picture::IsSound() const {
    // The fields are cast from three and two bits without a check, so values outside the
    // enumerations, such as structure 0, can get here.
    return type >= PictureType::Intra && type <= PictureType::Bidirectional &&
           structure >= Structure::TopField && structure <= Structure::Frame;
}

// The unit must have at least one byte; SplitMpegUnits leaves out empty ones.
StartCode CodeOf(ByteView unit) { return static_cast<StartCode>(unit[0]); }
bool IsSlice(ByteView unit) { return CodeOf(unit) >= kFirstSlice && CodeOf(unit) <= kLastSlice; }

Sequence ReadSequence(ByteView unit) {
    BitReader bits(unit.subspan(1));
    Sequence sequence;
    sequence.width = bits.Bits(12);
    sequence.height = bits.Bits(12);
    // These 38 bits must be passed in full, since the matrix flags follow directly.
    bits.Skip(4 + 4 + 18 + 1 + 10 + 1);  // shape of pixels, rates, buffer size
    sequence.matrices.intra = ReadMatrix(bits);
    sequence.matrices.inter = ReadMatrix(bits);
    return sequence;
}

void ReadExtension(ByteView unit, Sequence& sequence) {
    BitReader bits(unit.subspan(1));
    const uint32_t kind = bits.Bits(4);
    if (kind == kOfSequence) {
        // Profile and level.
        bits.Skip(8);
        sequence.progressive = bits.Flag();
        sequence.chromaFormat = static_cast<uint8_t>(bits.Bits(2));
        // The sequence header holds the lower 12 bits and the extension the upper two. For a width
        // of 5120, the header gives 1024 and the extension 1, which adds 4096. The OR needs these
        // upper bits to be still zero.
        sequence.width |= bits.Bits(2) << 12;
        sequence.height |= bits.Bits(2) << 12;
        sequence.isExtended = true;
    }
    // The other overload reads the kind again from the start of the unit, so matrix extensions
    // reach the sequence's matrices and other kinds leave them alone.
    ReadExtension(unit, sequence.matrices);
}

void ReadExtension(ByteView unit, Matrices& matrices) {
    BitReader bits(unit.subspan(1));
    if (bits.Bits(4) != kOfMatrices) return;
    // A matrix that is absent here leaves the earlier one in force.
    if (const auto matrix = ReadMatrix(bits)) matrices.intra = matrix;
    if (const auto matrix = ReadMatrix(bits)) matrices.inter = matrix;
}

bool IsClosedGroup(ByteView unit) {
    BitReader bits(unit.subspan(1));
    bits.Skip(25);  // its time
    return bits.Flag();
}

Picture ReadPicture(ByteView unit) {
    BitReader bits(unit.subspan(1));
    Picture picture;
    picture.temporalReference = bits.Bits(10);
    picture.type = static_cast<PictureType>(bits.Bits(3));
    return picture;
}

void ReadExtension(ByteView unit, Picture& picture) {
    BitReader bits(unit.subspan(1));
    if (bits.Bits(4) != kOfPicture) return;
    for (uint8_t& code : picture.fCodes) code = static_cast<uint8_t>(bits.Bits(4));
    picture.intraDcPrecision = static_cast<uint8_t>(bits.Bits(2));
    picture.structure = static_cast<Structure>(bits.Bits(2));
    // The order of this list is the order of the bits in the stream, not that of the members in
    // the structure. Write must keep to the same order.
    for (bool* flag : {&picture.topFieldFirst, &picture.framePredictionAndDct, &picture.concealmentVectors,
                       &picture.nonlinearQuantizer, &picture.intraVlcFormat, &picture.alternateScan}) {
        *flag = bits.Flag();
    }
    bits.Skip(2);  // repeated fields, chroma of progressive frames
    picture.progressive = bits.Flag();
}

void Write(ByteList& stream, const Sequence& sequence) {
    constexpr uint32_t kSquarePixels = 1, k25Hz = 3, kAnyRate = 0x3FFFF, kBufferSize = 112;
    BitWriter header;
    // The mask leaves the lower 12 bits; the upper two go into the extension below.
    header.Bits(sequence.width & 0xFFF, 12);
    header.Bits(sequence.height & 0xFFF, 12);
    header.Bits(kSquarePixels, 4);
    header.Bits(k25Hz, 4);
    header.Bits(kAnyRate, 18);
    // A marker bit, which has to be one.
    header.Flag(true);
    header.Bits(kBufferSize, 10);
    header.Flag(false);
    WriteMatrix(header, sequence.matrices.intra);
    WriteMatrix(header, sequence.matrices.inter);
    AppendCode(stream, kSequence);
    Append(stream, header);

    constexpr uint32_t kMainProfileHighLevel = 0x44;
    BitWriter extension;
    extension.Bits(kOfSequence, 4);
    extension.Bits(kMainProfileHighLevel, 8);
    extension.Flag(sequence.progressive);
    extension.Bits(sequence.chromaFormat, 2);
    extension.Bits(sequence.width >> 12, 2);
    extension.Bits(sequence.height >> 12, 2);
    // The upper bits of the bit rate, followed by another marker bit.
    extension.Bits(0, 12);
    extension.Flag(true);
    // Upper bits of the buffer size, the low delay flag, and the two parts of the frame rate
    // extension.
    extension.Bits(0, 8 + 1 + 2 + 5);
    AppendCode(stream, kExtension);
    Append(stream, extension);
}

void WriteClosedGroup(ByteList& stream) {
    BitWriter header;
    // The time code takes 25 bits, all zero but for the marker bit after hours and minutes. The
    // next flag is closed_gop, the one that IsClosedGroup reads; the last six bits fill up the
    // fourth byte.
    header.Bits(0, 12);
    header.Flag(true);
    header.Bits(0, 12);
    header.Flag(true);
    header.Bits(0, 6);
    AppendCode(stream, kGroup);
    Append(stream, header);
}

void Write(ByteList& stream, const Picture& picture) {
    constexpr uint32_t kNoDelay = 0xFFFF, kNoOldCode = 7;
    AppendCode(stream, kPicture);
    BitWriter header;
    header.Bits(picture.temporalReference, 10);
    header.Bits(static_cast<uint32_t>(picture.type), 3);
    header.Bits(kNoDelay, 16);
    // Intra pictures have no old vector code, predicted ones have one and bidirectional ones two.
    // Each is a zero flag and three ones, hence 7 in four bits, because the real codes are in the
    // extension.
    const int directions = static_cast<int>(picture.type) - 1;
    for (int i = 0; i < directions; ++i) header.Bits(kNoOldCode, 4);
    header.Flag(false);
    Append(stream, header);

    BitWriter extension;
    extension.Bits(kOfPicture, 4);
    for (const uint8_t code : picture.fCodes) extension.Bits(code, 4);
    extension.Bits(picture.intraDcPrecision, 2);
    extension.Bits(static_cast<uint32_t>(picture.structure), 2);
    // Behind alternateScan come the flag for repeated fields, then progressive twice: 4:2:0 needs
    // the chroma flag to equal the one for progressive frames. The last flag says that no
    // composite display data follows.
    for (const bool flag : {picture.topFieldFirst, picture.framePredictionAndDct, picture.concealmentVectors,
                            picture.nonlinearQuantizer, picture.intraVlcFormat, picture.alternateScan, false,
                            picture.progressive, picture.progressive, false}) {
        extension.Flag(flag);
    }
    AppendCode(stream, kExtension);
    Append(stream, extension);
}

void AppendCode(ByteList& stream, StartCode code) {
    for (const uint32_t byte : {0u, 0u, 1u, uint32_t{code}}) stream.push_back(static_cast<std::byte>(byte));
}

}  // namespace sim::mpeg2
