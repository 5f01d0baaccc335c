/*
 * Translates pictures that the clips have parsed and planned into the records an application hands
 * to a decoder. Surfaces and references come from the clip, the remaining fields mostly from the
 * headers stored with the picture. The bitstream is put together again from units whose start
 * codes were removed. For MPEG-4, there are two layouts of the same data, so a change to one
 * usually concerns the other.
 */
#include "simulator/player/mpeg_records.h"

#include <algorithm>
#include <bit>

namespace sim {
namespace {

// Marks an absent reference in the records.
constexpr uint16_t kNone = 0xFFFF;

uint16_t SurfaceOrNone(const std::optional<uint32_t>& surface) {
    return static_cast<uint16_t>(surface.value_or(kNone));
}

/// Matrices for intra and other blocks; chroma uses the same.
mmd::HostMpegMatrices DescribeMatrices(const std::optional<std::array<uint8_t, 64>>& intra,
                                       const std::optional<std::array<uint8_t, 64>>& inter) {
    mmd::HostMpegMatrices matrices;
    // Index 0 is the intra matrix, 1 the other one. If a matrix is absent, only its `isNew` is
    // cleared, and no coefficients are copied.
    for (const auto& [matrix, i] : {std::pair(&intra, 0), {&inter, 1}}) {
        matrices.isNew[i] = matrix->has_value();
        if (*matrix) std::ranges::copy(**matrix, matrices.coefficients[i].begin());
    }
    return matrices;
}

// Units come without the prefix 00 00 01, so it is put back in front of each. Appending lets the
// slices of a picture follow one another in one buffer.
void AppendWithCode(ByteList& bitstream, ByteView unit) {
    bitstream.insert(bitstream.end(), {std::byte{0}, std::byte{0}, std::byte{1}});
    bitstream.insert(bitstream.end(), unit.begin(), unit.end());
}

/// Flags for the engine that aren't in the stream, and always have these values.
constexpr uint32_t kMpeg4Marks = 1 << 1 | 1 << 6 | 1 << 13;

}  // namespace

Mpeg2Records DescribePicture(const Mpeg2Clip& clip, size_t index) {
    const Mpeg2Clip::Picture& picture = clip.Pictures()[index];
    const mpeg2::Sequence& sequence = picture.sequence;
    const mpeg2::Picture& header = picture.header;
    const bool isFrame = header.structure == mpeg2::Structure::Frame;
    // A field has half the lines of its frame. With 1080 lines, a frame has 68 rows of macroblocks
    // and a field 34, stored below as 67 and 33.
    const uint32_t height = isFrame ? sequence.height : sequence.height / 2;

    Mpeg2Records records;
    mmd::HostMpeg2Parameters& parameters = records.parameters;
    parameters.picture = static_cast<uint16_t>(picture.surface);
    parameters.forwardReference = SurfaceOrNone(picture.forward);
    parameters.backwardReference = SurfaceOrNone(picture.backward);
    parameters.widthInMacroblocksMinus1 = static_cast<uint16_t>((sequence.width + 15) / 16 - 1);
    parameters.heightInMacroblocksMinus1 = static_cast<uint16_t>((height + 15) / 16 - 1);
    parameters.structure = static_cast<uint8_t>(header.structure);
    parameters.isSecondField = picture.isSecondField;
    parameters.isIntra = header.type == mpeg2::PictureType::Intra;
    parameters.hasBackwardPrediction = header.type == mpeg2::PictureType::Bidirectional;
    parameters.chromaFormat = sequence.chromaFormat;
    parameters.scanMethod = header.alternateScan;
    // The header stores forward before backward and horizontal before vertical, the record the
    // reverse, hence the descending indices.
    parameters.fCodes = {.backwardVertical = header.fCodes[3],
                         .backwardHorizontal = header.fCodes[2],
                         .forwardVertical = header.fCodes[1],
                         .forwardHorizontal = header.fCodes[0]};
    // In 4:2:0 streams, MPEG-2 requires the chroma type flag to equal the progressive flag, so
    // both fields take the same value.
    parameters.coding = {.progressiveFrame = header.progressive,
                         .chroma420 = header.progressive,
                         .alternateScan = header.alternateScan,
                         .intraVlcFormat = header.intraVlcFormat,
                         .nonlinearQuantizer = header.nonlinearQuantizer,
                         .concealmentVectors = header.concealmentVectors,
                         .framePredictionAndDct = header.framePredictionAndDct,
                         .topFieldFirst = header.topFieldFirst,
                         .structure = static_cast<uint16_t>(header.structure),
                         .intraDcPrecision = header.intraDcPrecision};
    records.matrices = DescribeMatrices(sequence.matrices.intra, sequence.matrices.inter);

    // After the start code come 5 bits with the quantizer scale and one bit for extra information,
    // so the first macroblock is expected at bit 38 of the slice.
    constexpr uint16_t kStartCodeBits = 32, kHeaderBits = 6;
    for (const ByteView slice : picture.slices) {
        // Taken before appending, so that the location points to the start code, not to the data
        // behind it.
        const size_t start = records.bitstream.size();
        AppendWithCode(records.bitstream, slice);
        // The slice code gives the row, with the first code for row 0. The length includes the
        // start code: a unit of 10 bytes has 104 bits. Each slice is described as a full row of
        // macroblocks. The quantizer scale is in the upper 5 bits of the second byte, so 0x50
        // gives 10; Read made sure that this byte exists.
        records.slices.push_back(
            {.row = static_cast<uint16_t>(mpeg2::CodeOf(slice) - mpeg2::kFirstSlice),
             .bits = static_cast<uint32_t>(8 * (records.bitstream.size() - start)),
             .location = static_cast<uint32_t>(start),
             .firstMacroblockBit = kStartCodeBits + kHeaderBits,
             .macroblocks = static_cast<uint16_t>(parameters.widthInMacroblocksMinus1 + 1),
             .quantizerScale = static_cast<uint16_t>(std::to_integer<uint16_t>(slice[1]) >> 3)});
    }
    return records;
}

Mpeg4Records DescribePicture(const Mpeg4Clip& clip, size_t index) {
    using Parameters = mmd::HostMpeg4Parameters;
    const Mpeg4Clip::Picture& picture = clip.Pictures()[index];
    const mpeg4::Layer& layer = picture.layer;
    const mpeg4::Picture& header = picture.header;
    Mpeg4Records records;
    Parameters& parameters = records.parameters;
    parameters.codingType = static_cast<uint8_t>(header.type);
    parameters.quantizer = header.quantizer;
    parameters.picture = static_cast<uint16_t>(picture.surface);
    parameters.forwardReference = SurfaceOrNone(picture.forward);
    parameters.backwardReference = SurfaceOrNone(picture.backward);
    parameters.timeResolution = static_cast<uint16_t>(layer.timeResolution);
    // Distances only exist for B pictures. With references at ticks 100 and 103 and the picture at
    // 101, they are 1 and 3. Other pictures keep the defaults.
    if (header.type == mpeg4::PictureType::Bidirectional) {
        parameters.distances.fill(picture.distance);
        parameters.referenceDistances.fill(picture.referenceDistance);
    }
    // This only compiles while Flags takes exactly two bytes, so a new flag has to fit into them.
    parameters.flags = std::bit_cast<std::array<std::byte, 2>>(
        Parameters::Flags{.interlaced = layer.interlaced,
                          .hasMatrices = layer.hasMatrices,
                          .quarterSample = layer.quarterSample,
                          .withoutResyncMarkers = layer.withoutResyncMarkers,
                          .dataPartitioned = layer.dataPartitioned,
                          .reversibleVlc = layer.reversibleVlc,
                          .coded = header.coded,
                          .roundingType = header.roundingType,
                          .intraDcVlcThreshold = header.intraDcVlcThreshold,
                          .topFieldFirst = header.topFieldFirst,
                          .alternateScan = header.alternateScan});
    parameters.version = layer.version;
    parameters.width = static_cast<uint16_t>(layer.width);
    parameters.height = static_cast<uint16_t>(layer.height);
    parameters.fCodes = {.forward = header.forwardFCode, .backward = header.backwardFCode};
    // Counts from 1 in decoding order: the first picture has number 1. DescribePrivately uses the
    // same numbering.
    parameters.feedbackNumber = static_cast<uint16_t>(index + 1);
    records.matrices = DescribeMatrices(layer.intra, layer.inter);
    AppendWithCode(records.bitstream, picture.data);
    return records;
}

// Returns no bitstream; that of the other layout contains the whole picture.
mmd::HostMpeg4PrivateParameters DescribePrivately(const Mpeg4Clip& clip, size_t index) {
    const Mpeg4Clip::Picture& picture = clip.Pictures()[index];
    const mpeg4::Layer& layer = picture.layer;
    mmd::HostMpeg4PrivateParameters parameters;
    parameters.picture = picture.surface;
    // `value_or` widens the marker, so an absent reference is 0x0000FFFF here, not a value with
    // all 32 bits set.
    parameters.forwardReference = picture.forward.value_or(kNone);
    parameters.backwardReference = picture.backward.value_or(kNone);
    parameters.feedbackNumber = static_cast<uint32_t>(index + 1);
    parameters.stream[1] = layer.version;
    parameters.width = static_cast<uint16_t>(layer.width);
    parameters.height = static_cast<uint16_t>(layer.height);
    parameters.timeResolution = static_cast<uint16_t>(layer.timeResolution);
    // The marks occupy bits 1, 6 and 13, and the flags of the layer go between them. With only
    // interlacing and quarter samples set, the result is 8258 + 4 + 32 = 8294. Bits 3 and 4 tell
    // for each matrix whether it is present.
    parameters.flags = static_cast<uint16_t>(kMpeg4Marks | layer.interlaced << 2 |
                                             layer.intra.has_value() << 3 | layer.inter.has_value() << 4 |
                                             layer.quarterSample << 5 | layer.withoutResyncMarkers << 7 |
                                             layer.dataPartitioned << 8 | layer.reversibleVlc << 9);
    parameters.hasMatrices = layer.hasMatrices;
    // An absent matrix leaves its field at the default, with bit 3 or 4 above cleared.
    if (layer.intra) parameters.intraMatrix = *layer.intra;
    if (layer.inter) parameters.interMatrix = *layer.inter;
    return parameters;
}

}  // namespace sim
