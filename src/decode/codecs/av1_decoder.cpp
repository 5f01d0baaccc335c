#include "decode/codecs/av1_decoder.h"

#include <algorithm>

#include "decode/codecs/av1_probabilities.h"
#include "decode/codecs/decoder_factory.h"
#include "decode/decode_caps.h"
#include "services/bytes.h"

namespace mmd {

std::unique_ptr<DecoderBase> CreateAv1Decoder(const DecodeEnvironment& environment,
                                              const DecodeStreamInfo& info) {
    return std::make_unique<Av1Decoder>(environment, info.width, info.height);
}

Av1Decoder::Av1Decoder(const DecodeEnvironment& environment, uint32_t width, uint32_t height)
    : VldDecoderBase(environment, EngineCodec::Av1, width, height) {
    bitstreamSizes_.maximum = 28'311'552;  // as large as the buffers that applications are told to make
    AddPictureBuffer(DecodeBuffer::Probabilities, std::as_bytes(std::span(&buffer_, 1)));
}

/// Where each reference is a surface of its own (`ArrayOfTextures`), the message lists their addresses.
std::unique_ptr<DecodeMessage> Av1Decoder::CreateMessage() const {
    using enum DecodeMessage::Record;
    return environment_.caps.Has(DecodeFeature::ArrayOfTextures)
               ? MakeMessage(codec_, {Picture, Av1, Stream, Output, References})
               : MakeMessage(codec_, {Picture, Av1, Stream, Output});
}

/// Returns the bytes for eight references and the present picture. In 4:2:0, each pixel takes 3/2 samples,
/// and a ten-bit sample takes 3/2 bytes. Any AV1 stream may have ten bits.
uint64_t Av1Decoder::GetReferenceMemorySize() const {
    constexpr uint64_t kPictures = 9;
    const uint64_t pixels =
        AlignUp(GetWidth(), targetGranularity_) * AlignUp(GetHeight(), targetGranularity_);
    return pixels * 3 / 2 * kPictures * 3 / 2;
}

/// Returns the bytes of the engine's work memory, which are the same for pictures of any size.
uint64_t Av1Decoder::GetWorkBufferSize() const { return 36'411'904; }

/// Returns the standard's default probabilities. The engine reads and adapts them in its work memory.
std::vector<std::byte> Av1Decoder::MakeWorkMemoryStart() const { return MakeDefaultAv1Probabilities(); }

/// Fills the engine's record and the picture's buffer. Returns nothing for invalid parameters.
std::optional<CodedPicture> Av1Decoder::ReadParameters(std::span<const std::byte> data) {
    constexpr uint8_t kFewestBits = 8, kMostBits = 12;
    HostAv1Parameters parameters;
    // `DecodeMessage::Form::Block`, the form for older GPUs, has no record for AV1: these can't decode it.
    if (!message_->Has(DecodeMessage::Record::Av1) || data.size() != sizeof parameters) return {};
    ReadRecord(data, parameters);
    if (parameters.width == 0 || parameters.height == 0) return {};
    if (parameters.bitDepth < kFewestBits || parameters.bitDepth > kMostBits) return {};
    if (!IsWithinStream(parameters.width, parameters.height)) return {};
    // The parameters are valid: fill what the engine reads.
    FillPictureRecord(parameters, record_);
    buffer_.segmentFeatures = parameters.segmentation.features;
    buffer_.segmentMasks = parameters.segmentation.masks;
    if (record_.grain.apply) MakeGrain(record_.grain, buffer_.grain);
    // Describe the picture for the base class.
    const HostAv1Status status{.feedbackNumber = parameters.feedbackNumber, .picture = parameters.picture};
    CodedPicture picture{
        .stream = Stream(),  // the memory stays as it was made, whatever size this picture has
        .width = parameters.width,
        .height = parameters.height,
        .status = PictureStatus::Of(parameters.feedbackNumber, status),
        .references = {.index = parameters.picture, .isHighBitDepth = parameters.bitDepth != kFewestBits},
    };
    // Keep the pictures in all reference slots: later pictures may refer to those that this one doesn't need.
    picture.references.references.fill(InternalTargets::kNoPicture);
    std::ranges::copy(parameters.slots, picture.references.references.begin());
    return picture;
}

/// Appends the whole buffer, and tells the engine where its tiles are. The application gives offsets in this
/// buffer. The engine needs offsets in the picture's bitstream, which may have begun in earlier buffers.
Status Av1Decoder::ProcessBitstream(std::span<const std::byte> bitstream,
                                    std::span<const std::byte> sliceControl) {
    if (!bitstream.data() || !sliceControl.data()) return Status::Failed;
    if (bitstreamBytes_ == 0) record_.tiles = {};  // the first buffer: forget the last picture's tiles
    HostAv1Tile tile;
    for (; ReadRecord(sliceControl, tile); sliceControl = sliceControl.subspan(sizeof tile)) {
        if (tile.bytes == 0) continue;
        if (uint64_t{tile.offset} + tile.bytes > bitstream.size()) return Status::Failed;
        const size_t index = size_t{tile.row} * record_.tileColumns + tile.column;
        if (index >= record_.tiles.size()) return Status::Failed;  // the engine takes no more tiles
        record_.tiles[index] = {tile.offset + bitstreamBytes_, tile.bytes};
    }
    AppendBitstream(bitstream);
    return Status::Ok;
}

/// Completes the message with chroma's pitch and the bit depth that the engine should write.
Status Av1Decoder::FinalizeMessage() {
    const auto pitch = static_cast<uint32_t>(AlignUp(Picture().width, targetGranularity_));
    message_->Set(DecodeMessage::Field::HalfPitch, pitch / 2);
    record_.output = ChooseOutputDepth(/*isTenBitDecoder=*/false);  // AV1 has one decoder for all depths
    // For AV1, the engine also expects this byte if it converts the samples.
    if (record_.output.converted[0] != 0) record_.output.asCoded[1] = 1;
    message_->Place(DecodeMessage::Record::Av1, std::as_bytes(std::span(&record_, 1)));
    return Status::Ok;
}

}  // namespace mmd
