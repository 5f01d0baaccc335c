#include "decode/codecs/mpeg2_decoder.h"

#include <algorithm>

#include "decode/codecs/decoder_factory.h"
#include "decode/codecs/mpeg_matrices.h"
#include "decode/decode_caps.h"
#include "gpu/video_surface.h"
#include "services/bytes.h"

namespace mmd {
namespace {

/// Returns the picture_coding_type. Applications say whether a picture is intra coded or predicted backward.
uint8_t GetCodingType(const HostMpeg2Parameters& parameters) {
    enum CodingType : uint8_t { kIntra = 1, kPredicted, kBidirectional };
    return parameters.isIntra ? kIntra : parameters.hasBackwardPrediction ? kBidirectional : kPredicted;
}

/// Returns the picture_structure. Applications should give it in two places, but some leave one at 0.
uint32_t GetStructure(const HostMpeg2Parameters& parameters) {
    return parameters.coding.structure != 0 ? parameters.coding.structure : parameters.structure;
}

/// Copies the application's parameters into the engine's record, and leaves the matrices as they are.
void FillPictureRecord(const HostMpeg2Parameters& parameters, Mpeg2PictureRecord& record) {
    const HostMpeg2Parameters::FCodes& fCodes = parameters.fCodes;
    const HostMpeg2Parameters::Coding& coding = parameters.coding;
    record.picture = parameters.picture;
    record.forwardReference = parameters.forwardReference;
    record.backwardReference = parameters.backwardReference;
    record.chromaFormat = parameters.chromaFormat;
    record.codingType = GetCodingType(parameters);
    record.reservedBits = parameters.reservedBits;
    record.forwardHorizontalFCode = fCodes.forwardHorizontal;
    record.forwardVerticalFCode = fCodes.forwardVertical;
    record.backwardHorizontalFCode = fCodes.backwardHorizontal;
    record.backwardVerticalFCode = fCodes.backwardVertical;
    record.intraDcPrecision = coding.intraDcPrecision;
    record.structure = static_cast<uint8_t>(GetStructure(parameters));
    record.topFieldFirst = coding.topFieldFirst;
    record.framePredictionAndDct = coding.framePredictionAndDct;
    record.concealmentVectors = coding.concealmentVectors;
    record.nonlinearQuantizer = coding.nonlinearQuantizer;
    record.intraVlcFormat = coding.intraVlcFormat;
    record.alternateScan = coding.alternateScan;
}

}  // namespace

std::unique_ptr<DecoderBase> CreateMpeg2Decoder(const DecodeEnvironment& environment,
                                                const DecodeStreamInfo& info) {
    constexpr uint32_t kLargestSide = 2048;
    if (std::max(info.width, info.height) > kLargestSide) return nullptr;
    return std::make_unique<Mpeg2Decoder>(environment, info.width, info.height);
}

Mpeg2Decoder::Mpeg2Decoder(const DecodeEnvironment& environment, uint32_t width, uint32_t height)
    : VldDecoderBase(environment, EngineCodec::Mpeg2, width, height) {
    padBitstream_ = false;
    reportsStatus_ = false;
    shortTargetDescription_ = environment.caps.Has(DecodeFeature::ShortTargetDescription);
}

std::unique_ptr<DecodeMessage> Mpeg2Decoder::CreateMessage() const {
    using enum DecodeMessage::Record;
    return MakeMessage(codec_, {Picture, Mpeg2, Output});
}

/// Returns the bytes for four frames in 4:2:0. A row of macroblocks has 16 lines, so each frame takes 24
/// bytes (16 x 3/2) for each pixel of such a row's width, and four frames take 96.
uint64_t Mpeg2Decoder::GetReferenceMemorySize() const {
    return AlignUp(AlignUp(GetWidth(), 16), targetGranularity_) * (DivideUp(GetHeight(), 16)) * 96;
}

/// Fills the engine's record, and limits the picture's size to that of its target.
std::optional<CodedPicture> Mpeg2Decoder::ReadParameters(std::span<const std::byte> data) {
    HostMpeg2Parameters parameters;
    if (data.size() != sizeof parameters) return {};
    ReadRecord(data, parameters);
    const bool isField = GetStructure(parameters) != HostMpeg2Parameters::kFrame;
    uint32_t width = (parameters.macroblockWidthMinus1 + 1u) * (parameters.widthInMacroblocksMinus1 + 1u);
    uint32_t height = (parameters.macroblockHeightMinus1 + 1u) * (parameters.heightInMacroblocksMinus1 + 1u);
    uint32_t streamHeight = isField ? 2 * height : height;
    // The size is that of whole macroblocks, which may exceed the target: 1088 rows for 1080. Fields and
    // frames of a stream must result in the same `streamHeight`, or the stream would be reset between them.
    if (outputSurface_) {
        const uint32_t rows = outputSurface_->GetHeight();
        width = std::min(width, outputSurface_->GetWidth());
        height = std::min(height, isField ? (rows + 1) / 2 : rows);
        streamHeight = std::min(streamHeight, rows);
    }
    FillPictureRecord(parameters, record_);
    return CodedPicture{.stream = {.width = width, .height = streamHeight},
                        .width = width,
                        .height = height,
                        .hasFields = isField || !parameters.coding.progressiveFrame};
}

/// Takes new quantiser matrices, which hold for all later pictures of the stream.
Status Mpeg2Decoder::ProcessCodecBuffer(const HostBuffer& buffer) {
    if (buffer.kind != SurfaceFormat::InverseQuantizationData) return Status::Failed;
    const std::optional<MpegMatrices> matrices = ReadMpegMatrices(buffer.data);
    if (!matrices) return Status::Failed;
    for (size_t i = 0; i < matrices->size(); ++i) {
        if (!(*matrices)[i]) continue;
        record_.hasMatrix[i] = 1;
        record_.matrices[i] = *(*matrices)[i];
    }
    return Status::Ok;
}

Status Mpeg2Decoder::FinalizeMessage() {
    // A field has half of the target's rows. Check that now: `ReadParameters` may have had another target.
    const bool isField = record_.structure != HostMpeg2Parameters::kFrame;
    const uint64_t rows = AlignUp(outputSurface_->GetHeight(), kTargetStep);
    if (isField && Picture().height > rows / 2) return Status::Failed;
    message_->Place(DecodeMessage::Record::Mpeg2, std::as_bytes(std::span(&record_, 1)));
    return Status::Ok;
}

}  // namespace mmd
