#include "decode/codecs/vc1_decoder.h"

#include <algorithm>

#include "decode/codecs/decoder_factory.h"
#include "decode/codecs/vc1_size.h"
#include "decode/decode_caps.h"
#include "mmd/mpeg2_records.h"
#include "services/bytes.h"

namespace mmd {
namespace {

/// Returns the profile that the engine should assume. Applications that know this library can choose it.
uint32_t GetProfile(const HostVc1Parameters& parameters) {
    constexpr uint32_t kNoChoice = 3;  // `choice.profile`: leave it to the library
    const uint32_t choice = parameters.choice.isOn ? parameters.choice.profile : kNoChoice;
    if (choice != kNoChoice) return choice;
    return parameters.profile.isAdvanced ? Vc1PictureRecord::kAdvanced : Vc1PictureRecord::kMain;
}

/// Copies the syntax elements about how to display pictures. Bit 0 isn't one: EXTENDED_DMV is a coding tool.
Vc1PictureRecord::Display GetDisplay(const HostVc1Parameters& parameters) {
    return {.elements = parameters.profile.isAdvanced ? parameters.display >> 1 & 0x7Fu : 0,
            .choosesProfile = parameters.choice.isOn};
}

/// Copies the syntax elements about coding tools, which the application has in bits of several bytes.
Vc1PictureRecord::Tools GetTools(const HostVc1Parameters& parameters) {
    const bool isAdvanced = parameters.profile.isAdvanced;
    return {.sequence = parameters.sequenceTools & 0x3Fu,                       // VSTRANSFORM to LOOPFILTER
            .entryPoint = isAdvanced ? parameters.sequenceTools >> 6 & 3u : 0,  // REFDIST_FLAG, PANSCAN_FLAG
            .extendedDmv = isAdvanced ? parameters.display & 1u : 0,            // EXTENDED_DMV
            .quantizer = parameters.quantizerAndFrames >> 6 & 3u,
            .overlap = parameters.filters >> 6 & 1u,
            .mainSequence = isAdvanced ? 0 : parameters.quantizerAndFrames & 0x3Fu,  // MAXBFRAMES to MULTIRES
            .rangeMapping = parameters.rangeMapping};
}

}  // namespace

std::unique_ptr<DecoderBase> CreateVc1Decoder(const DecodeEnvironment& environment,
                                              const DecodeStreamInfo& info) {
    constexpr uint32_t kLargestSide = 2048;
    if (std::max(info.width, info.height) > kLargestSide) return nullptr;
    return std::make_unique<Vc1Decoder>(environment, info.width, info.height);
}

Vc1Decoder::Vc1Decoder(const DecodeEnvironment& environment, uint32_t width, uint32_t height)
    : VldDecoderBase(environment, EngineCodec::Vc1, width, height) {
    resetsAfterErrors_ = false;
    shortTargetDescription_ = environment.caps.Has(DecodeFeature::ShortTargetDescription);
}

std::unique_ptr<DecodeMessage> Vc1Decoder::CreateMessage() const {
    using enum DecodeMessage::Record;
    return MakeMessage(codec_, {Picture, Vc1, Output});
}

/// Returns the bytes that the engine needs for a stream. The last term is for four frames in 4:2:0, as with
/// MPEG-2: each has 24 bytes (16 lines x 3/2) per pixel column of a row of macroblocks.
uint64_t Vc1Decoder::GetReferenceMemorySize() const {
    const uint64_t columns = DivideUp(GetWidth(), 16);  // of macroblocks, as the rows
    const uint64_t rows = AlignUp(DivideUp(GetHeight(), 16), 2);
    return columns * 192 + AlignUp(std::max(columns, rows) * 16, 64) * 7 + rows * columns * 128 +
           AlignUp(columns * 16, targetGranularity_) * rows * 96;
}

/// Fills the engine's record. Returns nothing for invalid parameters.
std::optional<CodedPicture> Vc1Decoder::ReadParameters(std::span<const std::byte> data) {
    HostVc1Parameters parameters;
    if (data.size() != sizeof parameters) return {};
    ReadRecord(data, parameters);
    const auto size = GetVc1Size(parameters, {GetWidth(), GetHeight()});
    if (!size) return {};
    // The parameters are valid: fill the engine's record, then describe the picture for the base class.
    isAdvanced_ = parameters.profile.isAdvanced;
    choosesProfile_ = parameters.choice.isOn;
    record_ = {.profile = GetProfile(parameters),
               .display = GetDisplay(parameters),
               .tools = GetTools(parameters),
               .structure = parameters.structure,
               .chromaFormat = parameters.chromaFormat,
               .picture = parameters.picture,
               .deblockedPicture = parameters.deblockedPicture,
               .forwardReference = parameters.forwardReference,
               .backwardReference = parameters.backwardReference,
               .quantizer = parameters.quantizer & Vc1PictureRecord::kQuantizerBit};
    const HostVc1Status status{.feedbackNumber = parameters.FeedbackNumber(),
                               .picture = parameters.picture,
                               .deblockedPicture = parameters.deblockedPicture,
                               .structure = parameters.structure};
    // If the application makes no choice, the engine's option stays as it was.
    return CodedPicture{
        .stream = Stream(),
        .width = size->width,
        .height = size->height,
        .engineOption = choosesProfile_ ? parameters.choice.engineOption != 0 : Picture().engineOption,
        .hasFields = HasFields(parameters),
        .status = PictureStatus::Of(status.feedbackNumber, status)};
}

/// Appends the slices that `sliceControl` lists. In the advanced profile, those without a start code get one.
Status Vc1Decoder::ProcessBitstream(std::span<const std::byte> bitstream,
                                    std::span<const std::byte> sliceControl) {
    static constexpr std::array kFrameCode{std::byte{0}, std::byte{0}, std::byte{1}, std::byte{0x0D}};
    constexpr size_t kPrefix = 3;  // bytes that all start codes begin with
    HostSlice slice;
    for (; ReadRecord(sliceControl, slice); sliceControl = sliceControl.subspan(sizeof slice)) {
        const uint32_t bytes = slice.bits / 8, location = slice.location;
        if (uint64_t{location} + bytes > bitstream.size()) return Status::Failed;
        const std::span<const std::byte> data = bitstream.subspan(location, bytes);
        const bool hasCode = data.size() > kPrefix &&
                             std::ranges::equal(data.first(kPrefix), std::span(kFrameCode).first(kPrefix));
        if (isAdvanced_ && slice.HasStart() && !hasCode) AppendBitstream(kFrameCode);
        AppendBitstream(data);
    }
    return Status::Ok;
}

Status Vc1Decoder::FinalizeMessage() {
    // The engine wants the pitch of the stream, not that of the picture.
    const uint64_t pitch = AlignUp(GetWidth(), targetGranularity_);
    message_->Set(DecodeMessage::Field::Pitch, static_cast<uint32_t>(pitch));
    message_->Set(DecodeMessage::Field::ExplicitProfile, choosesProfile_);
    message_->Place(DecodeMessage::Record::Vc1, std::as_bytes(std::span(&record_, 1)));
    return Status::Ok;
}

}  // namespace mmd
