#include "decode/codecs/hevc_decoder.h"

#include <algorithm>
#include <bit>

#include "decode/codecs/decoder_factory.h"
#include "decode/decode_caps.h"
#include "services/bytes.h"

namespace mmd {
namespace {

constexpr uint32_t kLog2LargestTree = 6;  // coding tree blocks have up to 64 x 64 samples

constexpr uint64_t CountMacroblockRows(uint32_t height) { return DivideUp(height, 16); }

/// Returns nothing for invalid parameters.
std::optional<StreamShape> ReadShape(const HostHevcParameters& parameters) {
    constexpr uint32_t kLog2SmallestTree = 4, kMostPictures = 16;
    const HostHevcParameters::Format& format = parameters.format;
    const uint32_t log2MinBlock = parameters.log2MinCodingBlockMinus3 + 3u;
    const uint32_t log2CodingTree = log2MinBlock + parameters.log2DiffCodingBlock;
    if (log2CodingTree < kLog2SmallestTree || log2CodingTree > kLog2LargestTree) return {};
    if (parameters.maxPicturesMinus1 >= kMostPictures) return {};
    if (parameters.widthInMinBlocks == 0 || parameters.heightInMinBlocks == 0) return {};
    return StreamShape{.width = uint32_t{parameters.widthInMinBlocks} << log2MinBlock,
                       .height = uint32_t{parameters.heightInMinBlocks} << log2MinBlock,
                       .references = parameters.maxPicturesMinus1 + 1u,
                       .log2CodingTree = log2CodingTree,
                       .isHighBitDepth = format.bitDepthLumaMinus8 != 0 || format.bitDepthChromaMinus8 != 0};
}

}  // namespace

std::unique_ptr<DecoderBase> CreateHevcDecoder(const DecodeEnvironment& environment,
                                               const DecodeStreamInfo& info) {
    const bool isTenBit = info.codec == CodecFlag::HevcMain10;
    return std::make_unique<HevcDecoder>(environment, isTenBit, info.width, info.height);
}

HevcDecoder::HevcDecoder(const DecodeEnvironment& environment, bool isTenBit, uint32_t width, uint32_t height)
    : VldDecoderBase(environment, EngineCodec::Hevc, width, height), isTenBit_(isTenBit) {
    const DecodeCaps& caps = environment.caps;
    awaitsMatrices_ = true;
    bitstreamSizes_.maximum = 7'077'888;  // as large as the buffers that applications are told to make
    if (isTenBit) targetGranularity_ = caps.GetTenBitTargetGranularity();
    record_.sequenceFlags.engineMark = caps.Has(DecodeFeature::HevcMark);
    AddPictureBuffer(DecodeBuffer::Matrices, std::as_bytes(std::span(&matrices_, 1)));
    AddScalerCoefficients();
}

/// Where each reference is a surface of its own (`ArrayOfTextures`), the message lists their addresses.
std::unique_ptr<DecodeMessage> HevcDecoder::CreateMessage() const {
    using enum DecodeMessage::Record;
    return environment_.caps.Has(DecodeFeature::ArrayOfTextures)
               ? MakeMessage(codec_, {Picture, Hevc, Output, References})
               : MakeMessage(codec_, {Picture, Hevc, Output});
}

/// Returns how many pictures the engine needs memory for: at least two. `StreamShape::references` is the size
/// of the DPB, and includes the present picture. Until the first picture gives the size, assumes 17, or 8 if
/// the pictures are large: up to level 5.2, the standard allows no more than 16 and 6.
uint32_t HevcDecoder::CountReferencePictures() const {
    constexpr uint64_t kPixelsOfLargePicture = 8'192'000;
    if (!Stream().references) return uint64_t{GetWidth()} * GetHeight() < kPixelsOfLargePicture ? 17 : 8;
    return std::max(*Stream().references, 2u);
}

/// Returns the bytes for `CountReferencePictures`. In 4:2:0, a pixel takes 6/4 bytes with eight bits, and 9/4
/// with ten. For the Main profile, each picture is aligned, for Main 10 only the sum.
uint64_t HevcDecoder::GetReferenceMemorySize() const {
    constexpr uint64_t kStep = 256;
    const uint64_t pictures = CountReferencePictures();
    if (isTenBit_) {
        const uint64_t samples =
            AlignUp(GetWidth(), targetGranularity_) * AlignUp(GetHeight(), targetGranularity_);
        return AlignUp(samples * pictures * 9 / 4, kStep);
    }
    const uint64_t pitch = AlignUp(AlignUp(GetWidth(), 16), targetGranularity_);
    // A stream may have more than eight bits though its decoder was made for the Main profile.
    const uint64_t quarterBytes = Stream().isHighBitDepth ? 9 : 6;  // for a pixel
    return AlignUp(pitch * AlignUp(GetHeight(), 16) * quarterBytes / 4, kStep) * pictures;
}

/// Returns the size of the engine's work memory. Engines that scale with coefficients from the library
/// (`ScalerTable`) also need some of it for that, for each row of macroblocks.
uint64_t HevcDecoder::GetWorkBufferSize() const {
    const uint64_t bytes = isTenBit_ ? GetTenBitWorkBytes() : GetWorkBytes();
    if (!environment_.caps.Has(DecodeFeature::ScalerTable)) return bytes;
    constexpr uint64_t kScalerRowBytes = 6144;
    return AlignUp(bytes, 256) + CountMacroblockRows(GetHeight()) * kScalerRowBytes;
}

/// Returns the work memory of a decoder for the Main profile: a fixed part and, for each picture, 16 bytes
/// per macroblock. The engine expects 15 more columns and rows of macroblocks than the picture has.
uint64_t HevcDecoder::GetWorkBytes() const {
    constexpr uint64_t kFixedBytes = 53'248, kMacroblockBytes = 16, kMargin = 15;
    const std::optional<uint32_t> references = Stream().references;
    const uint64_t pictures = references ? *references + 1 : CountReferencePictures();  // DPB and one more
    const uint64_t columns = DivideUp(GetWidth(), 16) + kMargin, rows = DivideUp(GetHeight(), 16) + kMargin;
    return columns * rows * kMacroblockBytes * pictures + kFixedBytes;
}

/// Returns the work memory of a decoder for the Main 10 profile. It has three parts:
/// - for each picture, 16 bytes per macroblock of its coding tree blocks, in aligned rows,
/// - a fixed part,
/// - the filters' part, which grows with the picture's height.
uint64_t HevcDecoder::GetTenBitWorkBytes() const {
    constexpr uint64_t kFixedBytes = 24'576, kMacroblock = 16;
    // Until the first picture tells more, assume what needs most memory.
    const bool isKnown = Stream().references.has_value();
    const uint64_t pictures = Stream().references.value_or(CountReferencePictures());
    const uint64_t treeSide = uint64_t{1} << (isKnown ? Stream().log2CodingTree : kLog2LargestTree);
    const bool isHighBitDepth = !isKnown || Stream().isHighBitDepth;

    const auto trees = [treeSide](uint32_t side) { return DivideUp(AlignUp(side, kMacroblock), treeSide); };
    const uint64_t treeMacroblocks = treeSide * treeSide / (kMacroblock * kMacroblock);
    const uint64_t rowBytes = AlignUp(trees(GetWidth()) * treeMacroblocks * 16, 256);
    const uint64_t filterPages = DivideUp(CountMacroblockRows(GetHeight()) * 128, 2048);
    const uint64_t filterBytes = (filterPages * 4096 + 1024) * (isHighBitDepth ? 2 : 1);
    return trees(GetHeight()) * rowBytes * pictures + kFixedBytes + filterBytes;
}

/// Fills the engine's record. Returns nothing for invalid parameters.
std::optional<CodedPicture> HevcDecoder::ReadParameters(std::span<const std::byte> data) {
    HostHevcParameters parameters;
    if (data.size() != sizeof parameters) return {};
    ReadRecord(data, parameters);
    const std::optional<StreamShape> stream = ReadShape(parameters);
    if (!stream) return {};

    FillPictureRecord(parameters, record_);
    // After a picture without scaling lists, none waits for matrices any more, not even those with lists.
    if (!parameters.tools.scalingLists) awaitsMatrices_ = false;
    const HostHevcStatus status{.feedbackNumber = static_cast<uint16_t>(parameters.feedbackNumber),
                                .picture = parameters.picture};
    CodedPicture picture{.stream = *stream,
                         .width = stream->width,
                         .height = stream->height,
                         .granularity = stream->isHighBitDepth ? kHighBitDepthGranularity : 0,
                         .status = PictureStatus::Of(parameters.feedbackNumber, status),
                         .references = {.index = record_.picture, .isHighBitDepth = stream->isHighBitDepth}};
    picture.status.numberMask = UINT16_MAX;  // `HostHevcStatus` has only 16 bits for the feedback number
    picture.references.references.fill(InternalTargets::kNoPicture);
    std::ranges::copy(record_.references, picture.references.references.begin());
    return picture;
}

Status HevcDecoder::ProcessCodecBuffer(const HostBuffer& buffer) {
    if (buffer.kind != SurfaceFormat::InverseQuantizationData || !ReadRecord(buffer.data, matrices_)) {
        return Status::Failed;
    }
    awaitsMatrices_ = false;
    return Status::Ok;
}

/// Appends the whole buffer: its slices have start codes, so the engine finds them without slice control.
Status HevcDecoder::ProcessBitstream(std::span<const std::byte> bitstream,
                                     std::span<const std::byte> /*sliceControl*/) {
    if (bitstream.empty()) return Status::Failed;
    AppendBitstream(bitstream);
    return Status::Ok;
}

/// Completes the engine's record with the scaling lists' DC factors and the bit depth that it should write.
Status HevcDecoder::FinalizeMessage() {
    record_.dc16x16 = matrices_.dc16x16;
    record_.dc32x32 = matrices_.dc32x32;
    record_.output = ChooseOutputDepth(isTenBit_);
    // An engine that scales the picture reads the bit depth in another field of the message as well.
    const auto depth = std::bit_cast<uint32_t>(record_.output);
    message_->Set(DecodeMessage::Field::OutputOptions, scaledOutput_ ? depth : 0);
    message_->Place(DecodeMessage::Record::Hevc, std::as_bytes(std::span(&record_, 1)));
    return Status::Ok;
}

}  // namespace mmd
