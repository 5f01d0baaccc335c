/*
 * Turns an application's description of each MPEG-4 picture into the record that the engine reads,
 * and passes the bitstream on unparsed. The factory function fixes the layout of the parameters
 * for the decoder's life. `ReadParameters` picks the matching `Read`, which has `Describe` check
 * the size and then overwrites `record_`. For public parameters, `ProcessCodecBuffer` may add
 * matrices to that record afterwards, so it has to follow `ReadParameters`. `FinalizeMessage` puts
 * the finished record into the message.
 */
#include "decode/codecs/mpeg4_decoder.h"

#include <algorithm>
#include <bit>

#include "decode/codecs/decoder_factory.h"
#include "decode/decode_caps.h"
#include "services/bytes.h"

namespace mmd {
namespace {

/// Bytes of the engine's memory for reference pictures, whatever the size of the stream.
constexpr uint64_t kReferenceBytes = 30 << 20;

// Rounds a side up to whole macroblocks of 16 samples: 1080 becomes 1088, while 1920 stays. A side
// of 0 stays 0, which `Describe` relies on to refuse empty pictures.
constexpr uint16_t AlignUpToMacroblock(uint32_t side) { return static_cast<uint16_t>(AlignUp(side, 16)); }

/// Returns the flags but those of the matrices, which `ProcessCodecBuffer` sets.
Mpeg4PictureRecord::Flags FlagsOf(const HostMpeg4Parameters& parameters) {
    const auto flags = std::bit_cast<HostMpeg4Parameters::Flags>(parameters.flags);
    // The engine's field has one bit, so only the lowest bit of `shortHeader` counts: 1 sets it, 2
    // doesn't.
    return {.shortHeader = parameters.shortHeader & 1u,
            .mark1 = 1,
            .interlaced = flags.interlaced,
            .quarterSample = flags.quarterSample,
            .mark6 = 1,
            .withoutResyncMarkers = flags.withoutResyncMarkers,
            .dataPartitioned = flags.dataPartitioned,
            .reversibleVlc = flags.reversibleVlc,
            .reducedResolution = flags.reducedResolution,
            .mark13 = 1};
}

}  // namespace

// Returns null for a private stream with a side above 2304, so callers have to check the result. A
// side of exactly 2304 is accepted, and public streams have no such limit here.
std::unique_ptr<DecoderBase> CreateMpeg4Decoder(const DecodeEnvironment& environment,
                                                const DecodeStreamInfo& info) {
    constexpr uint32_t kLargestPrivateSide = 2304;
    const bool isPrivate = info.codec == CodecFlag::Mpeg4Vendor;
    if (isPrivate && std::max(info.width, info.height) > kLargestPrivateSide) return nullptr;
    using enum Mpeg4Decoder::Parameters;
    return std::make_unique<Mpeg4Decoder>(environment, isPrivate ? Private : Public, info.width, info.height);
}

Mpeg4Decoder::Mpeg4Decoder(const DecodeEnvironment& environment, Parameters parameters, uint32_t width,
                           uint32_t height)
    : VldDecoderBase(environment, EngineCodec::Mpeg4, width, height), parameters_(parameters) {
    // These members are inherited, so they can't be in the initialiser list and are set once the
    // base class is constructed.
    resetsAfterErrors_ = false;
    shortTargetDescription_ = environment.caps.Has(DecodeFeature::ShortTargetDescription);
}

// The message needs the `Mpeg4` record, because `FinalizeMessage` places `record_` there.
std::unique_ptr<DecodeMessage> Mpeg4Decoder::CreateMessage() const {
    using enum DecodeMessage::Record;
    return MakeMessage(codec_, {Picture, Mpeg4, Output});
}

// `Describe` checks pictures against the same constant, so the limit and the memory size have to
// change together.
uint64_t Mpeg4Decoder::GetReferenceMemorySize() const { return kReferenceBytes; }

/// Reads the record that the application's profile has. Returns nothing for invalid parameters.
std::optional<CodedPicture> Mpeg4Decoder::ReadParameters(std::span<const std::byte> data) {
    if (parameters_ == Parameters::Private) {
        HostMpeg4PrivateParameters parameters;
        // The size has to match exactly: longer data are refused too, not cut.
        if (data.size() != sizeof parameters || !ReadRecord(data, parameters)) return {};
        return Read(parameters);
    }
    HostMpeg4Parameters parameters;
    if (data.size() != sizeof parameters || !ReadRecord(data, parameters)) return {};
    return Read(parameters);
}

/// Fills the engine's record, without matrices: the application sends these later, in a buffer of their own.
std::optional<CodedPicture> Mpeg4Decoder::Read(const HostMpeg4Parameters& parameters) {
    const HostMpeg4Status status{.feedbackNumber = parameters.feedbackNumber};
    auto picture =
        Describe(parameters.width, parameters.height, PictureStatus::Of(status.feedbackNumber, status));
    // Leaving before the assignment keeps `record_` as it was when a picture is refused.
    if (!picture) return {};

    const auto flags = std::bit_cast<HostMpeg4Parameters::Flags>(parameters.flags);
    const auto sprite = std::bit_cast<HostMpeg4Parameters::Sprite>(parameters.sprite);
    const auto isGiven = [](uint32_t distance) { return distance != HostMpeg4Parameters::kNoDistance; };
    // Assigning a whole new record resets each field not named here to its default. Matrices and
    // their flags from the previous picture are thus cleared, and `engineMark` is 3 again.
    record_ = {
        .picture = parameters.picture,
        .forwardReference = parameters.forwardReference,
        .backwardReference = parameters.backwardReference,
        .profileAndLevel = parameters.profileAndLevel,
        .version = parameters.version,
        .width = AlignUpToMacroblock(parameters.width),
        .height = AlignUpToMacroblock(parameters.height),
        .timeResolution = parameters.timeResolution,
        .flags = FlagsOf(parameters),
        .hasMatrices = static_cast<uint8_t>(flags.hasMatrices),
        .spriteEnabled = static_cast<uint8_t>(sprite.enabled),
        .warpingPoints = static_cast<uint8_t>(sprite.warpingPoints),
        .warpingAccuracy = static_cast<uint8_t>(sprite.warpingAccuracy),
        .hasDistances = std::ranges::any_of(parameters.distances, isGiven) ||
                        std::ranges::any_of(parameters.referenceDistances, isGiven),
        .codingType = parameters.codingType,
        .quantizer = parameters.quantizer,
        .coded = static_cast<uint8_t>(flags.coded),
        .roundingType = static_cast<uint8_t>(flags.roundingType),
        .intraDcVlcThreshold = static_cast<uint8_t>(flags.intraDcVlcThreshold),
        .topFieldFirst = static_cast<uint8_t>(flags.topFieldFirst),
        .alternateScan = static_cast<uint8_t>(flags.alternateScan),
        .forwardFCode = parameters.fCodes.forward,
        .backwardFCode = parameters.fCodes.backward,
    };
    // Distances are copied even where they are `kNoDistance`; `hasDistances` says only that at
    // least one of them was given.
    std::ranges::copy(parameters.distances, record_.distances.begin());
    std::ranges::copy(parameters.referenceDistances, record_.referenceDistances.begin());
    picture->hasFields = record_.flags.interlaced;
    return picture;
}

/// Copies private parameters into the engine's record, most of them without knowing what they mean.
std::optional<CodedPicture> Mpeg4Decoder::Read(const HostMpeg4PrivateParameters& parameters) {
    // The status record gets the lower 16 bits of both numbers, while `PictureStatus::Of` receives
    // the feedback number uncut.
    const HostMpeg4PrivateStatus status{.feedbackNumber = static_cast<uint16_t>(parameters.feedbackNumber),
                                        .picture = static_cast<uint16_t>(parameters.picture)};
    auto picture =
        Describe(parameters.width, parameters.height, PictureStatus::Of(parameters.feedbackNumber, status));
    if (!picture) return {};

    constexpr uint32_t kOptions = 7;  // the engine gets only the lowest three bits
    // The flags are widened to 32 bits and taken over bit by bit: a value of 5 sets `shortHeader`
    // and `interlaced`, and the latter then decides `hasFields`. Of the options, 13 would become
    // 5. The matrices come from the parameters themselves, so no later buffer is needed.
    record_ = {
        .picture = parameters.picture,
        .forwardReference = parameters.forwardReference,
        .backwardReference = parameters.backwardReference,
        .profileAndLevel = parameters.stream[0],
        .version = parameters.stream[1],
        .privateStreamByte = parameters.stream[2],
        .width = AlignUpToMacroblock(parameters.width),
        .height = AlignUpToMacroblock(parameters.height),
        .timeResolution = parameters.timeResolution,
        .flags = std::bit_cast<Mpeg4PictureRecord::Flags>(uint32_t{parameters.flags}),
        .hasMatrices = parameters.hasMatrices,
        .matrices = {parameters.intraMatrix, parameters.interMatrix},
        .spriteEnabled = parameters.spriteEnabled,
        .warpingPoints = parameters.sprite[0],
        .warpingAccuracy = parameters.sprite[1],
        .privateSpriteBytes = {parameters.sprite[2], parameters.sprite[3]},
        .options = parameters.options & kOptions,
        .lastOption = parameters.lastOption,
    };
    std::ranges::copy(parameters.spriteGeometry, record_.spriteGeometry.begin());
    picture->hasFields = record_.flags.interlaced;
    return picture;
}

/// Describes a picture for the base class. Returns nothing if the memory can't hold two of its size.
std::optional<CodedPicture> Mpeg4Decoder::Describe(uint32_t width, uint32_t height,
                                                   const PictureStatus& status) const {
    constexpr uint64_t kReferences = 2;
    // Widening the first factor makes the product 64 bits wide; two large 16-bit sides would
    // overflow an `int`.
    const uint64_t samples = uint64_t{AlignUpToMacroblock(width)} * AlignUpToMacroblock(height);
    // The factor 3 / 2 adds the chroma of 4:2:0 with eight bits. A picture of 1920x1088 has
    // 2,088,960 samples, so two take 6,266,880 of the 31,457,280 bytes. The largest that fits has
    // 10,485,760 samples, such as 4096x2560.
    if (samples == 0 || kReferences * samples * 3 / 2 > kReferenceBytes) return {};
    // The base class gets the size as the application gave it; only the engine's record has the
    // rounded one.
    return CodedPicture{.stream = Stream(), .width = width, .height = height, .status = status};
}

/// Takes the quantiser matrices of the picture whose parameters came before.
Status Mpeg4Decoder::ProcessCodecBuffer(const HostBuffer& buffer) {
    // Private parameters already include their matrices, so a separate buffer is an error with
    // them.
    if (parameters_ == Parameters::Private || buffer.kind != SurfaceFormat::InverseQuantizationData) {
        return Status::Failed;
    }
    const std::optional<MpegMatrices> matrices = ReadMpegMatrices(buffer.data);
    if (!matrices) return Status::Failed;
    const auto& [intra, inter] = *matrices;
    // Each matrix is taken on its own. If only the intra matrix is marked as new, `hasIntraMatrix`
    // becomes 1 and the inter matrix and its flag keep their values.
    if (intra) {
        record_.flags.hasIntraMatrix = 1;
        record_.matrices[0] = *intra;
    }
    if (inter) {
        record_.flags.hasInterMatrix = 1;
        record_.matrices[1] = *inter;
    }
    return Status::Ok;
}

/// Appends the whole buffer, since the engine finds the picture's parts itself.
Status Mpeg4Decoder::ProcessBitstream(std::span<const std::byte> bitstream,
                                      std::span<const std::byte> /*sliceControl*/) {
    AppendBitstream(bitstream);
    return Status::Ok;
}

// The record is placed only at the end, since a matrix buffer can still change it after
// `ReadParameters`.
Status Mpeg4Decoder::FinalizeMessage() {
    message_->Place(DecodeMessage::Record::Mpeg4, std::as_bytes(std::span(&record_, 1)));
    return Status::Ok;
}

}  // namespace mmd
