#include "decode/codecs/vp9_decoder.h"

#include <algorithm>

#include "decode/codecs/decoder_factory.h"
#include "decode/decode_caps.h"
#include "decode/decode_config.h"
#include "services/bytes.h"

// The GPU decides where references are: each in a surface of its own (`ArrayOfTextures`), or all in one piece
// of memory. Some engines need a description of how that is laid out (`Vp9References`).

namespace mmd {
namespace {

constexpr uint32_t kReferences = 9;                // the eight that a stream keeps, and the present picture
constexpr uint64_t kLargestPicture = 8192 * 4320;  // in pixels

/// What the engine reads about the memory for references, all of which have the same size.
struct Vp9ReferenceLayout {
    uint32_t reserved0 = 0;
    uint32_t lumaPitch = 0, lumaHeight = 0, lumaBytes = 0;  ///< pitches are in samples
    uint32_t chromaPitch = 0, chromaHeight = 0, chromaBytes = 0;
    uint8_t references = kReferences;
    std::array<uint8_t, 17> reserved29{};
    uint8_t granularity = 0;  ///< widths and heights are multiples of this
    std::array<uint8_t, 69> reserved47{};
};
static_assert(sizeof(Vp9ReferenceLayout) == 116 && offsetof(Vp9ReferenceLayout, granularity) == 46);

/// Returns the bytes for all references of a size. In 4:2:0, a pixel takes 6/4 bytes, with ten bits 9/4.
constexpr uint64_t CountReferenceBytes(uint64_t pixels, bool hasTenBits) {
    return pixels * (hasTenBits ? 9 : 6) / 4 * kReferences;
}

}  // namespace

std::unique_ptr<DecoderBase> CreateVp9Decoder(const DecodeEnvironment& environment,
                                              const DecodeStreamInfo& info) {
    const bool isTenBit = info.codec == CodecFlag::Vp9Profile2;
    return std::make_unique<Vp9Decoder>(environment, isTenBit, info.width, info.height);
}

Vp9Decoder::Vp9Decoder(const DecodeEnvironment& environment, bool isTenBit, uint32_t width, uint32_t height)
    : VldDecoderBase(environment, EngineCodec::Vp9, width, height), isTenBit_(isTenBit) {
    bitstreamSizes_.maximum = std::max(7'077'888u, environment.caps.GetBitstreamSize());
    if (isTenBit) targetGranularity_ = environment.caps.GetTenBitTargetGranularity();
    AddPictureBuffer(DecodeBuffer::Probabilities, std::as_bytes(std::span(&buffer_, 1)));
}

/// Some GPUs want to know in the message where references are: in separate surfaces (`References`), or one
/// after the other in the engine's memory (`ReferenceLayout`).
std::unique_ptr<DecodeMessage> Vp9Decoder::CreateMessage() const {
    using enum DecodeMessage::Record;
    const DecodeCaps& caps = environment_.caps;
    if (caps.Has(DecodeFeature::ArrayOfTextures))
        return MakeMessage(codec_, {Picture, Vp9, Output, References});
    if (caps.Has(DecodeFeature::Vp9References))
        return MakeMessage(codec_, {Picture, Vp9, Output, ReferenceLayout});
    return MakeMessage(codec_, {Picture, Vp9, Output});
}

/// Returns the bytes for references of the stream's size or, if the message doesn't say how these lie in one
/// piece of memory (without `DecodeFeature::Vp9References`), for the largest pictures of all.
uint64_t Vp9Decoder::GetReferenceMemorySize() const {
    const bool isForLargest = !environment_.caps.Has(DecodeFeature::Vp9References);
    return CountReferenceBytes(isForLargest ? kLargestPicture : CountPixels(GetWidth(), GetHeight()),
                               isTenBit_);
}

/// Counts the pixels of a picture whose sides are aligned for the engine.
uint64_t Vp9Decoder::CountPixels(uint32_t width, uint32_t height) const {
    return AlignUp(width, targetGranularity_) * AlignUp(height, targetGranularity_);
}

/// Returns the bytes of work memory. Engines that can decode 8K need more, whatever size the stream has.
uint64_t Vp9Decoder::GetWorkBufferSize() const {
    const CodecFlag codec = isTenBit_ ? CodecFlag::Vp9Profile2 : CodecFlag::Vp9;
    if (environment_.caps.IsSizeSupported(8192, 4352, codec)) return 10'857'728;
    return isTenBit_ ? 5'123'328 : 5'057'792;
}

/// Returns the standard's default probabilities. The engine reads and adapts them in its work memory.
std::vector<std::byte> Vp9Decoder::MakeWorkMemoryStart() const {
    const auto bytes = std::as_bytes(std::span(&kDefaultVp9Probabilities, 1));
    return {bytes.begin(), bytes.end()};
}

/// Whether the engine's memory for references is large enough for pictures like this one. If the message
/// describes the references, both sides have to be within the stream's, too.
bool Vp9Decoder::HasRoomFor(uint32_t width, uint32_t height, bool isHighBitDepth) const {
    constexpr uint32_t kLongestSide = 0x10000;  // the bitstream has 16 bits for each side minus 1
    if (width > kLongestSide || height > kLongestSide) return false;
    if (UsesInternalTargets()) return IsWithinStream(width, height);
    if (environment_.caps.Has(DecodeFeature::Vp9References) && !IsWithinStream(width, height)) return false;
    return CountReferenceBytes(CountPixels(width, height), isHighBitDepth) <= GetReferenceMemorySize();
}

/// Fills the engine's record. Returns nothing for invalid parameters, and for pictures that are too large.
std::optional<CodedPicture> Vp9Decoder::ReadParameters(std::span<const std::byte> data) {
    HostVp9Parameters parameters;
    if (data.size() != sizeof parameters) return {};
    ReadRecord(data, parameters);
    if (!parameters.flags.subsamplingX || !parameters.flags.subsamplingY) return {};  // not 4:2:0
    if (parameters.width == 0 || parameters.height == 0) return {};
    const bool isHighBitDepth = parameters.bitDepthLumaMinus8 != 0 || parameters.bitDepthChromaMinus8 != 0;
    if (!HasRoomFor(parameters.width, parameters.height, isHighBitDepth)) return {};

    FillPictureRecord(parameters, record_);
    buffer_.segments = DescribeSegments(parameters);
    const HostVp9Status status{.feedbackNumber = parameters.feedbackNumber, .picture = parameters.picture};
    CodedPicture picture{.stream = Stream(),
                         .width = parameters.width,
                         .height = parameters.height,
                         .granularity = isHighBitDepth ? kHighBitDepthGranularity : 0,
                         .status = PictureStatus::Of(parameters.feedbackNumber, status),
                         .references = {.index = record_.picture, .isHighBitDepth = isHighBitDepth}};
    picture.references.references.fill(InternalTargets::kNoPicture);
    std::ranges::copy(record_.slots, picture.references.references.begin());
    return picture;
}

/// Appends the whole buffer, which begins with the picture's header. The engine needs no slice control.
Status Vp9Decoder::ProcessBitstream(std::span<const std::byte> bitstream,
                                    std::span<const std::byte> /*sliceControl*/) {
    AppendBitstream(bitstream);
    return Status::Ok;
}

/// Completes the engine's record with the bit depth that it should write, and the size of the bitstream.
Status Vp9Decoder::FinalizeMessage() {
    using Field = DecodeMessage::Field;
    constexpr uint64_t kHeightStep = 64;
    const DecodeConfig& config = environment_.config;
    message_->Set(Field::AlignedHeight, static_cast<uint32_t>(AlignUp(Picture().height, kHeightStep)));
    record_.output = ChooseOutputDepth(isTenBit_);
    // This record has the size only in `Form::Items`, and if the bitstream was collected in the CPU's memory
    // or in a buffer from the pool; else 0. The message has the size in any case.
    const bool isCounted =
        MessageForm() == DecodeMessage::Form::Items &&
        (config.useIntermediateBuffers || config.bitstreamBufferType == DecodeConfig::BufferType::Pool);
    record_.bitstreamBytes = isCounted ? bitstreamBytes_ : 0;
    message_->Place(DecodeMessage::Record::Vp9, std::as_bytes(std::span(&record_, 1)));
    if (message_->Has(DecodeMessage::Record::ReferenceLayout)) WriteReferenceLayout();
    return Status::Ok;
}

/// Tells the engine how references lie in its memory: one after the other, each as large as this picture.
void Vp9Decoder::WriteReferenceLayout() {
    const auto width = static_cast<uint32_t>(AlignUp(Picture().width, targetGranularity_));
    const auto height = static_cast<uint32_t>(AlignUp(Picture().height, targetGranularity_));
    const bool isHighBitDepth = isTenBit_ || Picture().references.isHighBitDepth;
    // The engine packs ten-bit samples into half as much memory again as eight-bit ones.
    const auto bytes = [isHighBitDepth](uint32_t samples) {
        return isHighBitDepth ? samples * 3 / 2 : samples;
    };
    const Vp9ReferenceLayout layout{.lumaPitch = width,
                                    .lumaHeight = height,
                                    .lumaBytes = bytes(width * height),
                                    .chromaPitch = width / 2,
                                    .chromaHeight = height / 2,
                                    .chromaBytes = bytes(width / 2 * (height / 2) * 2),
                                    .granularity = static_cast<uint8_t>(targetGranularity_)};
    // The bit says that the message describes the references, which aren't internal targets in this case.
    message_->SetBits(DecodeMessage::Field::PictureFlags, DecodeMessage::kInternalTargets, true);
    message_->Place(DecodeMessage::Record::ReferenceLayout, std::as_bytes(std::span(&layout, 1)));
}

}  // namespace mmd
