#include "decode/codecs/vld_decoder_base.h"

#include <algorithm>
#include <array>

#include "decode/decode_caps.h"
#include "decode/decode_config.h"
#include "decode/decode_target.h"
#include "gpu/surface_lock.h"
#include "mmd/mpeg2_records.h"
#include "module/device_services.h"
#include "services/bytes.h"
#include "services/trace.h"

namespace mmd {
namespace {

constexpr uint64_t kPaddedStep = 128;  ///< bytes; padded bitstreams fill whole ones

/// Of the two-plane formats.
uint32_t GetPlaneBytes(VideoSurface& surface) {
    SurfaceView* const frame = surface.GetPlane(PlaneRole::Frame);
    uint32_t bytes = 0;
    for (size_t i = 0; frame && i < 2; ++i) {
        if (const HwSurface* plane = frame->GetPlaneResource(i)) bytes += plane->GetSizeBytes();
    }
    return bytes;
}

/// The event log tells where.
Status Refuse(const std::source_location& place = std::source_location::current()) {
    TracePoint(TraceCategory::Decoding, place);
    return Status::Failed;
}

}  // namespace

VldDecoderBase::VldDecoderBase(const DecodeEnvironment& environment, EngineCodec codec, uint32_t width,
                               uint32_t height)
    : DecoderBase(environment, width, height),
      codec_(codec),
      created_{width, height},
      internalTargets_(environment),
      bitstream_(environment) {}

void VldDecoderBase::AddPictureBuffer(DecodeBuffer role, std::span<const std::byte> contents,
                                      bool onlyScaled) {
    pictureBuffers_.push_back({role, contents, onlyScaled, DecodeBufferRing(environment_)});
}

void VldDecoderBase::AddScalerCoefficients() {
    if (!environment_.caps.Has(DecodeFeature::ScalerTable)) return;
    AddPictureBuffer(DecodeBuffer::ScalerCoefficients, coefficients_.emplace().Bytes(), true);
}

bool VldDecoderBase::IsWithinStream(uint32_t width, uint32_t height) const {
    return width <= AlignUp(GetWidth(), targetGranularity_) &&
           height <= AlignUp(GetHeight(), targetGranularity_);
}

Status VldDecoderBase::SetScaledOutputSize(uint32_t width, uint32_t height) {
    if (!coefficients_) return Status::NotSupported;
    return coefficients_->Build({GetWidth(), GetHeight()}, {width, height});
}

Status VldDecoderBase::AllocateCodecBuffers() {
    WriteStreamRecord();
    const HeapType heap = environment_.caps.Heaps().bitstream;
    if (environment_.config.useIntermediateBuffers) staging_.resize(bitstreamSizes_.maximum);

    Status status = bitstream_.Create(RingKind(), queueLength_, bitstreamSizes_);
    for (PictureBuffer& buffer : pictureBuffers_) {
        if (status != Status::Ok) break;
        status = buffer.ring.Create(RingKind(), queueLength_,
                                    {.bytes = static_cast<uint32_t>(buffer.contents.size()), .heap = heap});
    }
    if (status == Status::Ok) status = AllocateEngineMemory();
    if (status != Status::Ok) VldDecoderBase::ReleaseCodecBuffers();
    return status;
}

void VldDecoderBase::ReleaseCodecBuffers() {
    bitstream_.Release();
    staging_ = {};
    for (PictureBuffer& buffer : pictureBuffers_) buffer.ring.Release();
    references_ = {};
    work_ = {};
    internalTargets_.Release();
}

void VldDecoderBase::WriteStreamRecord() {
    std::array<uint32_t, 17> record{};
    if (environment_.caps.Has(DecodeFeature::StreamMark)) {
        record[14] = 0x01000000;
    } else {
        record[13] = 0x80000000;
    }
    message_->Place(DecodeMessage::Record::Stream, std::as_bytes(std::span(record)));
}

Status VldDecoderBase::AllocateEngineMemory() {
    const DecodeHeaps& heaps = environment_.caps.Heaps();
    referenceBytes_ = GetReferenceMemorySize();
    if (UsesInternalTargets()) {
        references_ = {};
    } else {
        if (referenceBytes_ == 0) return Status::Failed;
        const HeapType heap = PictureHeap(InfoOf(environment_.device), heaps.references, isProtected_);
        const uint32_t protection = isProtected_ ? uint32_t{SurfaceRequest::kProtected} : 0;
        const Status status = Resize(references_, referenceBytes_, heap, referenceFlags_ | protection);
        if (status != Status::Ok) return status;
    }
    const uint64_t workBytes = GetWorkBufferSize();
    if (workBytes == work_.bytes) return Status::Ok;
    return Resize(work_, workBytes, heaps.codecBuffer, 0, MakeWorkMemoryStart());
}

Status VldDecoderBase::Resize(EngineMemory& memory, uint64_t bytes, HeapType heap, uint32_t flags,
                              std::span<const std::byte> start) {
    if (environment_.caps.Has(DecodeFeature::SizesTo256)) bytes = AlignUp(bytes, 256);
    const bool isProtected = flags & SurfaceRequest::kProtected;
    if (bytes == memory.bytes && (!memory.buffer || memory.buffer->IsProtected() == isProtected))
        return Status::Ok;
    // The old memory goes first: both together may be more than there is.
    memory = {};
    if (bytes == 0) return Status::Ok;
    if (bytes > INT32_MAX) return Status::Failed;
    const DecodeBufferRequest request{.bytes = static_cast<uint32_t>(bytes),
                                      .heap = heap,
                                      .cpuUse = start.empty() ? CpuUse::None : CpuUse::Writes,
                                      .flags = flags};
    Status status = AllocateDecodeBuffer(environment_, request, memory.buffer);
    if (status == Status::Ok && !start.empty()) status = FillMemory(*memory.buffer, bytes, start);
    if (status == Status::Ok) memory.bytes = bytes;
    return status;
}

/// With `start` and zeros behind it.
Status VldDecoderBase::FillMemory(VideoSurface& buffer, uint64_t bytes, std::span<const std::byte> start) {
    static constexpr std::array<std::byte, 4096> kZeros{};
    SurfaceLock lock(buffer, VideoSurface::kDoNotFlush);
    if (lock.Result() != Status::Ok) return lock.Result();
    std::byte* const memory = lock.Bytes().first(bytes).data();
    CopyToBuffer(environment_, memory, start);
    for (uint64_t at = start.size(); at < bytes; at += kZeros.size()) {
        CopyToBuffer(environment_, memory + at,
                     std::span(kZeros).first(std::min<uint64_t>(kZeros.size(), bytes - at)));
    }
    return lock.Unlock();
}

DecodeMessage::Opening VldDecoderBase::DescribeStream() const {
    return {.codec = codec_,
            .width = GetWidth(),
            .height = GetHeight(),
            .referenceBytes = static_cast<uint32_t>(GetReferenceMemorySize())};
}

Status VldDecoderBase::Reconfigure() {
    isProtected_ = WritesProtected();
    if (const Status status = AllocateEngineMemory(); status != Status::Ok) return status;
    KeepStream();
    resetRequested_ = false;
    return Status::Ok;
}

Status VldDecoderBase::BeginPicture() {
    if (!IsInitialized()) return Status::Failed;
    parametersReceived_ = false;
    bitstreamReceived_ = false;
    messageReady_ = false;
    bitstreamBytes_ = 0;
    if (const Status status = OpenPictureBuffers(); status != Status::Ok) return status;
    if (const Status status = bitstream_.BeginPicture(); status != Status::Ok) return status;
    for (PictureBuffer& buffer : pictureBuffers_) {
        if (const Status status = buffer.ring.Open(); status != Status::Ok) return status;
    }
    return Status::Ok;
}

/// Applications list the buffers in any order, but the parameters tell what the others mean.
Status VldDecoderBase::ExecuteBuffers(std::span<const HostBuffer> buffers) {
    if (!IsInitialized()) return Status::Failed;
    for (const HostBuffer& buffer : buffers) {
        if (buffer.kind != SurfaceFormat::PictureParamsData || !buffer.data.data()) continue;
        const std::optional<CodedPicture> picture = ReadParameters(buffer.data);
        if (!picture) return Refuse();
        TakePicture(*picture);
        parametersReceived_ = true;
    }
    for (const HostBuffer& buffer : buffers) {
        const bool isOwn = buffer.kind != SurfaceFormat::PictureParamsData &&
                           buffer.kind != SurfaceFormat::BitStreamData &&
                           buffer.kind != SurfaceFormat::SliceControlData;
        if (isOwn && buffer.data.data() && ProcessCodecBuffer(buffer) != Status::Ok) return Refuse();
    }

    std::span<const std::byte> bitstream, sliceControl;
    for (const HostBuffer& buffer : buffers) {
        if (!buffer.data.data()) continue;
        if (buffer.kind == SurfaceFormat::SliceControlData) {
            sliceControl = buffer.data;
        } else if (buffer.kind == SurfaceFormat::BitStreamData) {
            if (bitstream.data()) {
                const Status status = TakeBitstream(bitstream, {});
                if (status != Status::Ok) return status;
            }
            bitstream = buffer.data;
        }
        if (!bitstream.data() || !sliceControl.data()) continue;
        const Status status = TakeBitstream(bitstream, sliceControl);
        if (status != Status::Ok) return status;
        bitstream = sliceControl = {};
    }
    return bitstream.data() ? TakeBitstream(bitstream, {}) : Status::Ok;
}

Status VldDecoderBase::TakeBitstream(std::span<const std::byte> bitstream,
                                     std::span<const std::byte> sliceControl) {
    pieces_.clear();
    // Good slices before a bad one are kept.
    const Status processed = ProcessBitstream(bitstream, sliceControl);
    const Status copied = CopyPieces();
    if (processed == Status::Ok) return copied;
    TracePoint(TraceCategory::Decoding);
    return processed;
}

Status VldDecoderBase::ProcessBitstream(std::span<const std::byte> bitstream,
                                        std::span<const std::byte> sliceControl) {
    if (!sliceControl.data()) return Status::Failed;
    HostSlice slice;
    for (; ReadRecord(sliceControl, slice); sliceControl = sliceControl.subspan(sizeof slice)) {
        const uint32_t location = slice.location, bytes = slice.bits / 8;
        if (uint64_t{location} + bytes > bitstream.size()) return Status::Failed;
        AppendBitstream(bitstream.subspan(location, bytes));
    }
    return Status::Ok;
}

Status VldDecoderBase::CopyPieces() {
    uint64_t bytes = bitstreamBytes_;
    for (const auto& piece : pieces_) bytes += piece.size();
    if (pieces_.empty()) return Status::Ok;
    if (!staging_.empty()) {
        if (bytes > staging_.size()) return Status::Failed;
    } else if (const Status status = OpenBitstream(bytes); status != Status::Ok) {
        return status;
    }
    for (const auto& piece : pieces_) {
        if (const Status status = CopyPiece(piece); status != Status::Ok) return status;
    }
    bitstreamReceived_ = true;
    return Status::Ok;
}

Status VldDecoderBase::CopyPiece(std::span<const std::byte> piece) {
    if (!environment_.caps.SwapsBitstreamBytes()) return Store(piece);
    std::array<std::byte, 4096> swapped;
    while (!piece.empty()) {
        const auto part = piece.first(std::min(piece.size(), swapped.size()));
        std::ranges::copy(part, swapped.begin());
        for (size_t i = 0; i + 4 <= part.size(); i += 4) {
            std::reverse(swapped.begin() + i, swapped.begin() + i + 4);
        }
        if (const Status status = Store(std::span(swapped).first(part.size())); status != Status::Ok) {
            return status;
        }
        piece = piece.subspan(part.size());
    }
    return Status::Ok;
}

Status VldDecoderBase::Store(std::span<const std::byte> data) {
    if (!staging_.empty()) {
        std::ranges::copy(data, staging_.begin() + bitstreamBytes_);
    } else if (const Status status = bitstream_->Append(data); status != Status::Ok) {
        return status;
    }
    bitstreamBytes_ += static_cast<uint32_t>(data.size());
    return Status::Ok;
}

Status VldDecoderBase::OpenBitstream(uint64_t bytes) {
    return bitstream_.Reserve(padBitstream_ ? AlignUp(bytes, kPaddedStep) : bytes);
}

Status VldDecoderBase::FinishBitstream() {
    if (bitstreamBytes_ == 0 && environment_.caps.Has(DecodeFeature::RefusesEmptyBitstream)) {
        return Status::Failed;
    }
    if (!bitstream_) {
        if (const Status status = OpenBitstream(bitstreamBytes_); status != Status::Ok) return status;
    }
    if (!staging_.empty()) {
        const Status status = bitstream_->Write(std::span(staging_).first(bitstreamBytes_));
        if (status != Status::Ok) return status;
    }
    return padBitstream_ ? bitstream_->PadTo(static_cast<uint32_t>(AlignUp(bitstreamBytes_, kPaddedStep)))
                         : Status::Ok;
}

/// What the engine writes goes by the stream or by the size that it scales to, so neither must be larger than
/// the memory behind the target. The message tells the latter as a ratio, which stays below 256.
bool VldDecoderBase::FitsInto(const VideoSurface& output) const {
    constexpr uint32_t kRatios = 256;
    const uint32_t width = scaledOutput_ ? outputWidth_ : Picture().width;
    const uint32_t height = scaledOutput_ ? outputHeight_ : Picture().height;
    if (scaledOutput_ && (Picture().width / width >= kRatios || Picture().height / height >= kRatios)) {
        return false;
    }
    return width <= AlignUp(output.GetWidth(), kTargetStep) &&
           height <= AlignUp(output.GetHeight(), kTargetStep);
}

/// Where a setting keeps streams from being reset, a picture may have outgrown the engine's memory.
bool VldDecoderBase::HasRoomForReferences() const {
    return (UsesInternalTargets() || references_.buffer) && GetReferenceMemorySize() <= referenceBytes_;
}

Status VldDecoderBase::EndPicture(VideoSurface& output) {
    if (!IsInitialized()) return Status::Failed;
    if (!IsPictureComplete()) return kPictureIncomplete;
    if (!FitsInto(output) || !HasRoomForReferences()) return Refuse();
    if (const Status status = FinishBitstream(); status != Status::Ok) return status;

    WriteFields(output);
    if (scaledOutput_) {
        const Status status = WriteScaledTargetDescription(environment_, output, *message_);
        if (status != Status::Ok) return status;
    } else {
        WriteTargetDescription(output);
    }
    if (UsesInternalTargets()) {
        const uint64_t width = AlignUp(GetWidth(), targetGranularity_);
        const uint64_t height = AlignUp(GetHeight(), targetGranularity_);
        const Status status = internalTargets_.Prepare(Picture().references, static_cast<uint32_t>(width),
                                                       static_cast<uint32_t>(height), isProtected_);
        if (status != Status::Ok) return status;
        const InternalTargets::Record record = internalTargets_.Describe();
        message_->Place(DecodeMessage::Record::References, std::as_bytes(std::span(&record, 1)));
    }
    if (const Status status = FinalizeMessage(); status != Status::Ok) return status;
    if (const Status status = HandOver(output); status != Status::Ok) return status;
    messageReady_ = true;
    KeepStream();
    return Status::Ok;
}

void VldDecoderBase::WriteFields(VideoSurface& output) {
    using Field = DecodeMessage::Field;
    const DecodeCaps& caps = environment_.caps;
    DecodeMessage& message = *message_;
    const CodedPicture& picture = Picture();
    message.Set(Field::FeedbackNumber, picture.status.feedbackNumber);
    message.Set(Field::Codec, static_cast<uint32_t>(codec_));
    message.SetBits(Field::PictureFlags, DecodeMessage::kInternalTargets, UsesInternalTargets());
    message.SetBits(Field::PictureFlags, DecodeMessage::kExternalBuffer, externalBufferAttached_);
    message.Set(Field::Width, picture.width);
    message.Set(Field::Height, picture.height);
    message.Set(Field::Pitch, static_cast<uint32_t>(AlignUp(picture.width, targetGranularity_)));
    message.Set(Field::BitstreamBytes, bitstream_->Used());
    message.Set(Field::ReferenceBytes, references_.buffer ? GetBufferBytes(*references_.buffer) : 0);
    const bool tellsWork = work_.buffer && caps.Has(DecodeFeature::SizesTo256);
    message.Set(Field::WorkBytes, tellsWork ? GetBufferBytes(*work_.buffer) : 0);
    message.Set(Field::AuxBytes, auxBuffer_ ? kAuxBytes : 0);
    message.Set(Field::TargetBytes, IsTwoPlane420(output.GetFormat()) ? GetPlaneBytes(output) : 0);
    message.Set(Field::EngineMark, caps.Has(DecodeFeature::EngineMark));
    WriteScalerFields(output);
}

/// What comes out as large as the application wants it: the picture without what only fills up its last
/// blocks, if the decoder was made for that. The engine scales the rest, too, which must have room.
ScalerCoefficients::Size VldDecoderBase::GetScaledPart(const VideoSurface& output) const {
    const auto find = [](uint32_t coded, uint32_t created, uint64_t scaled, uint32_t room) {
        const bool isFilledUp = created <= coded && coded <= AlignUp(created, kTargetStep);
        const bool fits = isFilledUp && DivideUp(coded * scaled, created) <= AlignUp(room, kTargetStep);
        return fits ? created : coded;
    };
    return {find(Picture().width, created_.width, outputWidth_, output.GetWidth()),
            find(Picture().height, created_.height, outputHeight_, output.GetHeight())};
}

void VldDecoderBase::WriteScalerFields(const VideoSurface& output) {
    using Field = DecodeMessage::Field;
    constexpr uint32_t kOne = 4096;
    std::array<uint32_t, 17> phases{};
    std::array<uint32_t, 4> ratios{};
    uint32_t rows = 0;
    if (scaledOutput_) {
        const auto [width, height] = GetScaledPart(output);
        // Streams may have become smaller than their output. Such a side needs no smoothing.
        if (coefficients_)
            coefficients_->Build({std::max(width, outputWidth_), std::max(height, outputHeight_)},
                                 {outputWidth_, outputHeight_});
        phases = {1, 0, 0, 0, kOne, 0, 0, 0, kOne, 0, 0, 0, kOne, 0, 0, 0, kOne};
        rows = static_cast<uint32_t>(DivideUp(Picture().height, 16) * kOne);
        // Fractions with 23 and 24 binary digits, of which the last five are not used.
        const auto excess = [](uint64_t from, uint64_t to) {
            return static_cast<uint32_t>((from > to ? from - to : 0) * 0x40000 / to * 32);
        };
        const auto ratio = [](uint64_t from, uint64_t to) {
            return static_cast<uint32_t>(from * 0x80000 / to * 32);
        };
        ratios = {excess(height, outputHeight_), ratio(height, outputHeight_), excess(width, outputWidth_),
                  ratio(width, outputWidth_)};
    }
    const uint32_t on = scaledOutput_;
    message_->Set(Field::ScalerOn, {on, on});
    message_->Set(Field::ScalerPhases, phases);
    message_->Set(Field::ScalerRows, rows);
    message_->Set(Field::ScalerRatios, ratios);
}

Status VldDecoderBase::HandOver(const VideoSurface& output) {
    Status status = messageRing_.Write(message_->Bytes());
    if (status == Status::Ok) status = messageRing_.Close();
    if (status == Status::Ok) status = bitstream_->Close();
    for (PictureBuffer& buffer : pictureBuffers_) {
        if (status == Status::Ok) status = buffer.ring.Write(buffer.contents);
        if (status == Status::Ok) status = buffer.ring.Close();
    }
    if (status != Status::Ok) return status;
    return feedback_.Push({output.GetTicket(), Picture().status}, environment_.caps.GetFirmwareLogMode());
}

Status VldDecoderBase::BuildDecodeMessage(DecodeSubmission& submission) {
    if (!IsInitialized() || !messageReady_) return Status::Failed;
    submission = {};
    submission[DecodeBuffer::Message] = messageRing_.Current();
    submission[DecodeBuffer::Bitstream] = bitstream_->Current();
    submission.capacities[static_cast<size_t>(DecodeBuffer::Bitstream)] = bitstream_->Capacity();
    submission.bitstreamBytes = bitstream_->Used();
    submission[DecodeBuffer::Aux] = auxBuffer_.get();
    submission[DecodeBuffer::Feedback] = feedback_.NewestBuffer();
    submission[DecodeBuffer::Reference] = references_.buffer.get();
    submission[DecodeBuffer::Work] = work_.buffer.get();
    submission[scaledOutput_ ? DecodeBuffer::ScaledTarget : DecodeBuffer::Target] = outputSurface_.Get();
    for (const PictureBuffer& buffer : pictureBuffers_) {
        if (buffer.onlyScaled && !scaledOutput_) continue;
        submission[buffer.role] = buffer.ring.Current();
        submission.capacities[static_cast<size_t>(buffer.role)] = buffer.ring.Capacity();
    }
    if (UsesInternalTargets()) internalTargets_.List(submission.internalTargets);
    submission.engineOption = Picture().engineOption;
    submission.hasFields = Picture().hasFields;
    return Status::Ok;
}

}  // namespace mmd
