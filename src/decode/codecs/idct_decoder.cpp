#include "decode/codecs/idct_decoder.h"

#include "decode/codecs/decoder_factory.h"
#include "decode/codecs/vc1_size.h"
#include "decode/decode_caps.h"
#include "decode/decode_config.h"
#include "mmd/mpeg2_records.h"
#include "module/device_services.h"
#include "services/bytes.h"

namespace mmd {
namespace {

constexpr uint32_t kParameterBytes = 44;  // of `HostMpeg2Parameters`, and of `HostVc1Parameters`

// The most bytes that an application sends for a macroblock: macroblock control, then six blocks of 64
// coefficients of four bytes each, then deblocking data (VC-1 only).
constexpr uint32_t kMacroblockBytes = 32, kCoefficientBytes = 1536, kDeblockingBytes = 6;

uint32_t GetLumaBytes(VideoSurface& surface) { return surface.MainPlane()->GetSizeBytes(); }
uint32_t GetChromaBytes(VideoSurface& surface) {
    return surface.GetPlane(PlaneRole::Frame)->GetPlaneResource(1)->GetSizeBytes();
}

}  // namespace

std::unique_ptr<DecoderBase> CreateIdctDecoder(const DecodeEnvironment& environment,
                                               const DecodeStreamInfo& info) {
    if (info.width > kIdctLimit.width || info.height > kIdctLimit.height) return nullptr;
    const EngineCodec codec =
        info.codec == CodecFlag::Vc1Idct ? EngineCodec::Vc1Idct : EngineCodec::Mpeg2Idct;
    return std::make_unique<IdctDecoder>(environment, codec, info.width, info.height);
}

IdctDecoder::IdctDecoder(const DecodeEnvironment& environment, EngineCodec codec, uint32_t width,
                         uint32_t height)
    : DecoderBase(environment, width, height),
      codec_(codec),
      parts_{DecodeBufferRing(environment), DecodeBufferRing(environment), DecodeBufferRing(environment)},
      coefficients_(environment) {
    reportsStatus_ = false;
    shortTargetDescription_ = environment.caps.Has(DecodeFeature::ShortTargetDescription);
}

std::unique_ptr<DecodeMessage> IdctDecoder::CreateMessage() const {
    using enum DecodeMessage::Record;
    return MakeMessage(codec_, {Picture, Output});
}

DecodeMessage::Opening IdctDecoder::DescribeStream() const {
    return {.codec = codec_,
            .width = GetWidth(),
            .height = GetHeight(),
            .referenceBytes = GetLumaBytes(*references_)};
}

uint32_t IdctDecoder::CountMacroblocks() const {
    return DivideUp(GetWidth(), 16) * DivideUp(GetHeight(), 16);
}

/// Makes buffers for the largest pictures that an application can send, and the engine's references.
Status IdctDecoder::AllocateCodecBuffers() {
    // For the sizes of the smaller coefficient buffers: see `BitstreamPool::Sizes`.
    constexpr uint32_t kBase = 512'000, kStep = 51'200;
    const HeapType heap = environment_.caps.Heaps().bitstream;
    // Some applications send one macroblock too many.
    const uint32_t macroblocks = CountMacroblocks() + 1;
    const std::array<uint32_t, kParts> sizes{
        kParameterBytes, static_cast<uint32_t>(AlignUp(uint64_t{macroblocks} * kMacroblockBytes, 1024)),
        IsVc1() ? macroblocks * kDeblockingBytes : 0};
    for (size_t i = 0; i < kParts; ++i) {
        if (sizes[i] == 0) continue;
        const Status status = parts_[i].Create(RingKind(), queueLength_, {.bytes = sizes[i], .heap = heap});
        if (status != Status::Ok) return status;
    }
    const uint32_t bytes = macroblocks * kCoefficientBytes;
    const Status status =
        coefficients_.Create(RingKind(), queueLength_, {.maximum = bytes, .base = kBase, .step = kStep});
    return status == Status::Ok ? AllocateReferences() : status;
}

/// Makes the NV12 surface for the engine's references. It is 4.5 times as high as a picture: its luma plane
/// alone has the bytes of three pictures in 4:2:0 (3 x 3/2).
Status IdctDecoder::AllocateReferences() {
    const DecodeCaps& caps = environment_.caps;
    uint64_t width = AlignUp(GetWidth(), 16), height = AlignUp(GetHeight(), 16) * 9 / 2;
    if (!IsVc1()) {
        width = AlignUp(width, targetGranularity_);
        if (caps.Has(DecodeFeature::SizesTo256)) height = AlignUp(height, 16);
    }
    uint32_t flags = PictureRequest(isProtected_).flags | SurfaceRequest::kUseHeapType;
    if (caps.Has(DecodeFeature::PhysicalAccess)) flags |= SurfaceRequest::kPhysicalAccess;
    const HeapType heap = PictureHeap(InfoOf(environment_.device), caps.Heaps().references, isProtected_);
    return CreateSurface(environment_.device, references_, static_cast<uint32_t>(width),
                         static_cast<uint32_t>(height), SurfaceFormat::NV12,
                         {.heapType = heap, .flags = flags});
}

void IdctDecoder::ReleaseCodecBuffers() {
    for (DecodeBufferRing& part : parts_) part.Release();
    coefficients_.Release();
    references_.reset();
}

/// Replaces the references if the target's protection has changed. The stream's size never does.
Status IdctDecoder::Reconfigure() {
    resetRequested_ = false;
    if (references_ && isProtected_ == WritesProtected()) return Status::Ok;
    isProtected_ = WritesProtected();
    references_.reset();
    return AllocateReferences();
}

Status IdctDecoder::BeginPicture() {
    if (!IsInitialized()) return Status::Failed;
    parametersReceived_ = false;
    macroblocksReceived_ = 0;
    messageReady_ = false;
    if (const Status status = OpenPictureBuffers(); status != Status::Ok) return status;
    for (DecodeBufferRing& part : parts_) {
        if (!part.IsReady()) continue;
        if (const Status status = part.Open(); status != Status::Ok) return status;
    }
    return coefficients_.BeginPicture();
}

/// Takes the buffers of one call; the application may send a picture in several. Ignores macroblocks whose
/// coefficients or (VC-1) deblocking data come in another call, and those before the picture's parameters.
Status IdctDecoder::ExecuteBuffers(std::span<const HostBuffer> buffers) {
    if (!IsInitialized()) return Status::Failed;
    // If a call has several buffers of a kind, take the last one with data.
    HostBuffer parameters, macroblocks, coefficients, deblocking;
    for (const HostBuffer& buffer : buffers) {
        HostBuffer* const latest = buffer.kind == SurfaceFormat::PictureParamsData           ? &parameters
                                   : buffer.kind == SurfaceFormat::MacroBlockData            ? &macroblocks
                                   : buffer.kind == SurfaceFormat::ResidualDifferenceData    ? &coefficients
                                   : buffer.kind == SurfaceFormat::DeblockingData && IsVc1() ? &deblocking
                                                                                             : nullptr;
        if (!latest) return Status::Failed;
        if (buffer.data.data()) *latest = buffer;
    }
    if (parameters.data.data()) {
        const std::optional<CodedPicture> picture = ReadParameters(parameters.data);
        if (!picture) return Status::Failed;
        if (const Status status = parts_[kParameters].Write(parameters.data); status != Status::Ok)
            return status;
        TakePicture(*picture);
        parametersReceived_ = true;
    }
    const bool isComplete =
        macroblocks.data.data() && coefficients.data.data() && (deblocking.data.data() || !IsVc1());
    if (!parametersReceived_ || !isComplete) return Status::Ok;
    return TakeMacroblocks(macroblocks, coefficients.data, deblocking.data);
}

/// Reads the picture's size and whether it is a field. The engine reads all else in the parameters itself.
std::optional<CodedPicture> IdctDecoder::ReadParameters(std::span<const std::byte> data) {
    if (data.size() != kParameterBytes) return {};
    Vc1Size size;
    bool hasFields = false;
    if (IsVc1()) {
        HostVc1Parameters parameters;
        ReadRecord(data, parameters);
        const std::optional<Vc1Size> known = GetVc1Size(parameters, {GetWidth(), GetHeight()});
        if (!known) return {};
        size = *known;
        frameHeight_ = size.height;
        hasFields = HasFields(parameters);
    } else {
        HostMpeg2Parameters parameters;
        ReadRecord(data, parameters);
        size = {(parameters.macroblockWidthMinus1 + 1u) * (parameters.widthInMacroblocksMinus1 + 1u),
                (parameters.macroblockHeightMinus1 + 1u) * (parameters.heightInMacroblocksMinus1 + 1u)};
        // Frames are taken for progressive, as only their macroblocks say whether they are interlaced.
        hasFields = parameters.structure == HostMpeg2Parameters::kTopField ||
                    parameters.structure == HostMpeg2Parameters::kBottomField;
        frameHeight_ = hasFields ? 2 * size.height : size.height;
    }
    return CodedPicture{
        .stream = Stream(), .width = size.width, .height = size.height, .hasFields = hasFields};
}

/// Appends macroblocks, with their coefficients and deblocking data, to the picture's buffers. Appends
/// nothing if one of them is full: the engine reads the buffers side by side, so they must stay in step.
Status IdctDecoder::TakeMacroblocks(const HostBuffer& macroblocks, std::span<const std::byte> coefficients,
                                    std::span<const std::byte> deblocking) {
    const auto hasRoom = [](const DecodeBufferRing& ring, std::span<const std::byte> data) {
        return data.size() <= ring.Capacity() - ring.Used();
    };
    if (!hasRoom(parts_[kMacroblocks], macroblocks.data)) return Status::Failed;
    if (IsVc1() && !hasRoom(parts_[kDeblocking], deblocking)) return Status::Failed;
    const uint64_t bytes = (coefficients_ ? coefficients_->Used() : 0) + uint64_t{coefficients.size()};
    Status status = coefficients_.Reserve(bytes);
    if (status == Status::Ok) status = coefficients_->Append(coefficients);
    if (status == Status::Ok) status = parts_[kMacroblocks].Append(macroblocks.data);
    if (status == Status::Ok && IsVc1()) status = parts_[kDeblocking].Append(deblocking);
    if (status == Status::Ok) macroblocksReceived_ += macroblocks.macroblocks;
    return status;
}

/// Whether the picture fits into the engine's references, made for the stream's size, and into its target.
bool IdctDecoder::FitsInto(const VideoSurface& output) const {
    constexpr uint32_t kMacroblock = 16;
    const uint64_t width = Picture().width, height = frameHeight_;
    return width <= AlignUp(GetWidth(), kMacroblock) && height <= AlignUp(GetHeight(), kTargetStep) &&
           width <= AlignUp(output.GetWidth(), kTargetStep) &&
           height <= AlignUp(output.GetHeight(), kTargetStep);
}

/// Writes the message for a picture that the engine will decode into `output`.
Status IdctDecoder::EndPicture(VideoSurface& output) {
    if (!IsInitialized()) return Status::Failed;
    // If a VC-1 picture ends twice, which `DecodeSession` never does, it loses its message.
    if (IsVc1() && messageReady_) {
        messageReady_ = false;
        return Status::Ok;
    }
    if (macroblocksReceived_ == 0) return kPictureIncomplete;
    if (!FitsInto(output)) return Status::Failed;
    WriteMessageFields();
    WriteTargetDescription(output);
    // Write the message, unlock all buffers for the engine, and queue the picture for the engine's report.
    Status status = messageRing_.Write(message_->Bytes());
    if (status == Status::Ok) status = messageRing_.Close();
    for (DecodeBufferRing& part : parts_) {
        if (status == Status::Ok && part.IsReady()) status = part.Close();
    }
    if (status == Status::Ok) status = coefficients_->Close();
    if (status == Status::Ok) status = feedback_.Push({output.GetTicket(), Picture().status});
    messageReady_ = status == Status::Ok;
    return status;
}

/// Writes the picture's size and those of its buffers. The engine needs an aligned height only for VC-1.
void IdctDecoder::WriteMessageFields() {
    using Field = DecodeMessage::Field;
    const CodedPicture& picture = Picture();
    DecodeMessage& message = *message_;
    message.Set(Field::Codec, static_cast<uint32_t>(codec_));
    message.Set(Field::Width, picture.width);
    message.Set(Field::Height, picture.height);
    if (IsVc1()) {
        message.Set(Field::Pitch, static_cast<uint32_t>(AlignUp(picture.width, 16)));
        message.Set(Field::AlignedHeight, static_cast<uint32_t>(AlignUp(picture.height, 32)));
    } else {
        message.Set(Field::Pitch, static_cast<uint32_t>(AlignUp(picture.width, targetGranularity_)));
    }
    message.Set(Field::ReferenceBytes, GetLumaBytes(*references_) + GetChromaBytes(*references_));
    message.Set(Field::BitstreamBytes, coefficients_->Used());  // in place of a bitstream
    message.Set(Field::ParameterBytes, parts_[kParameters].Used());
    message.Set(Field::MacroblockBytes, parts_[kMacroblocks].Used());
}

Status IdctDecoder::BuildDecodeMessage(DecodeSubmission& submission) {
    if (!IsInitialized() || !messageReady_) return Status::Failed;
    submission = {};
    submission[DecodeBuffer::Message] = messageRing_.Current();
    submission[DecodeBuffer::Aux] = auxBuffer_.get();
    submission[DecodeBuffer::Feedback] = feedback_.NewestBuffer();
    submission[DecodeBuffer::Reference] = references_.get();
    submission[DecodeBuffer::Target] = outputSurface_.Get();
    const auto add = [&](DecodeBuffer role, const DecodeBufferRing& ring) {
        submission[role] = ring.Current();
        submission.capacities[static_cast<size_t>(role)] = ring.Capacity();
    };
    add(DecodeBuffer::PictureParameters, parts_[kParameters]);
    add(DecodeBuffer::MacroblockControl, parts_[kMacroblocks]);
    add(DecodeBuffer::Residual, *coefficients_);
    if (IsVc1()) add(DecodeBuffer::Deblocking, parts_[kDeblocking]);
    // For statistics. They count the whole buffer for macroblocks, though it may not be full.
    submission.bitstreamBytes = coefficients_->Used() + parts_[kMacroblocks].Capacity();
    submission.engineOption = Picture().engineOption;
    submission.hasFields = Picture().hasFields;
    return Status::Ok;
}

}  // namespace mmd
