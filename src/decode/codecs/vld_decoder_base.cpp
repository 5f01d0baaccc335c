#include "decode/codecs/vld_decoder_base.h"

#include <algorithm>

#include "decode/decode_caps.h"
#include "decode/decode_config.h"
#include "decode/decode_target.h"
#include "gpu/surface_lock.h"
#include "mmd/mpeg2_records.h"
#include "module/device_services.h"
#include "services/bytes.h"
#include "services/trace.h"

// An application sends a picture in several buffers: parameters, bitstream, slice control. This class makes
// a message for the GPU's decode engine from them, and the memory in which the engine keeps references.

namespace mmd {
namespace {

constexpr uint64_t kPaddingStep = 128;  ///< padded bitstreams have a multiple of these bytes

/// Returns the bytes of the luma and the chroma plane of a surface in a semi-planar format.
uint32_t GetPlaneBytes(VideoSurface& surface) {
    SurfaceView* const frame = surface.GetPlane(PlaneRole::Frame);
    uint32_t bytes = 0;
    for (size_t i = 0; frame && i < 2; ++i) {
        if (const HwSurface* plane = frame->GetPlaneResource(i)) bytes += plane->GetSizeBytes();
    }
    return bytes;
}

/// Returns how the engine should scale: two numbers for the height, then two for the width. The first one is
/// the part of the ratio of coded to scaled size above 1, with 23 fractional bits, the second one the whole
/// ratio with 24. The engine expects the lowest five bits to be 0, so compute 18 and 19 bits.
std::array<uint32_t, 4> GetScalerRatios(ScalerCoefficients::Size coded, ScalerCoefficients::Size scaled) {
    constexpr uint64_t kStep = 1 << 5;
    const auto excess = [](uint64_t from, uint64_t to) {
        return static_cast<uint32_t>(((from > to ? from - to : 0) << 18) / to * kStep);
    };
    const auto ratio = [](uint64_t from, uint64_t to) {
        return static_cast<uint32_t>((from << 19) / to * kStep);
    };
    return {excess(coded.height, scaled.height), ratio(coded.height, scaled.height),
            excess(coded.width, scaled.width), ratio(coded.width, scaled.width)};
}

/// Returns `Failed`, and logs the line that calls this function.
Status Refuse(const std::source_location& place = std::source_location::current()) {
    TraceFailure(TraceCategory::Decoding, place);
    return Status::Failed;
}

}  // namespace

VldDecoderBase::VldDecoderBase(const DecodeEnvironment& environment, EngineCodec codec, uint32_t width,
                               uint32_t height)
    : DecoderBase(environment, width, height),
      codec_(codec),
      createdSize_{width, height},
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

Status VldDecoderBase::PrepareScaler(uint32_t width, uint32_t height) {
    if (!coefficients_) return Status::NotSupported;
    return coefficients_->Build({GetWidth(), GetHeight()}, {width, height});
}

/// Makes the buffers that each picture fills anew, then the engine's own memory.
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

/// Writes the record that is the same for all pictures of a stream. It is 0 but for one 32-bit value, which
/// the engine expects there; newer engines (`StreamMark`) expect another one.
void VldDecoderBase::WriteStreamRecord() {
    constexpr size_t kOldMark = 13, kNewMark = 14;  // indices in the record
    std::array<uint32_t, 17> record{};
    if (environment_.caps.Has(DecodeFeature::StreamMark)) {
        record[kNewMark] = 0x01000000;
    } else {
        record[kOldMark] = 0x80000000;
    }
    message_->Place(DecodeMessage::Record::Stream, std::as_bytes(std::span(record)));
}

/// Makes the engine's memory for references and its work memory as large as the stream needs them now.
Status VldDecoderBase::AllocateEngineMemory() {
    const DecodeHeaps& heaps = environment_.caps.Heaps();
    referenceBytes_ = GetReferenceMemorySize();  // `HasRoomForReferences` needs it in any case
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
    if (workBytes == work_.bytes) return Status::Ok;  // saves `MakeWorkMemoryStart`, which may be slow
    return Resize(work_, workBytes, heaps.workMemory, 0, MakeWorkMemoryStart());
}

/// Replaces `memory` if its size or its protection changes; 0 bytes release it. `flags` are further
/// `SurfaceRequest::Flags`. New memory begins with `start` and zeros, or holds anything if `start` is empty.
Status VldDecoderBase::Resize(EngineMemory& memory, uint64_t bytes, HeapType heap, uint32_t flags,
                              std::span<const std::byte> start) {
    if (environment_.caps.Has(DecodeFeature::SizesTo256)) bytes = AlignUp(bytes, 256);
    const bool isProtected = flags & SurfaceRequest::kProtected;
    if (bytes == memory.bytes && (!memory.buffer || memory.buffer->IsProtected() == isProtected))
        return Status::Ok;
    // Release the old memory first: there may not be enough for both.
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

/// Fills the first `bytes` of a buffer with `start`, followed by zeros.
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

/// Describes the stream for the message that opens it. With HEVC and with the newer engine for H.264, this
/// includes a setting, the performance mode.
DecodeMessage::Opening VldDecoderBase::DescribeStream() const {
    constexpr uint32_t kPerformanceModeShift = 8;  // it is the second byte of `option`
    const bool hasPerformanceMode = codec_ == EngineCodec::NewH264 || codec_ == EngineCodec::Hevc;
    return {.codec = codec_,
            .option = hasPerformanceMode ? environment_.config.performanceMode << kPerformanceModeShift : 0,
            .width = GetWidth(),
            .height = GetHeight(),
            .referenceBytes = static_cast<uint32_t>(GetReferenceMemorySize())};
}

Status VldDecoderBase::Reconfigure() {
    isProtected_ = WritesProtected();
    if (const Status status = AllocateEngineMemory(); status != Status::Ok) return status;
    ConfirmStream();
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

/// Takes the buffers of one call of the application, which may send a picture in several calls. Buffers
/// without data are ignored. The order of the list doesn't matter: first come the picture parameters, which
/// say how to read all others, then matrices and the like, then bitstreams.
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
        const bool isOfAllCodecs = buffer.kind == SurfaceFormat::PictureParamsData ||
                                   buffer.kind == SurfaceFormat::BitStreamData ||
                                   buffer.kind == SurfaceFormat::SliceControlData;
        if (!isOfAllCodecs && buffer.data.data() && ProcessCodecBuffer(buffer) != Status::Ok) return Refuse();
    }
    return TakeBitstreams(buffers);
}

/// Passes on each bitstream buffer with its slice control, which is the next buffer in the list or the one
/// before. For example, "bitstream, control, control, bitstream, bitstream" are two pairs, and a bitstream
/// without slice control. Slice control without a bitstream is ignored.
Status VldDecoderBase::TakeBitstreams(std::span<const HostBuffer> buffers) {
    std::span<const std::byte> bitstream, sliceControl;
    for (const HostBuffer& buffer : buffers) {
        if (!buffer.data.data()) continue;
        if (buffer.kind == SurfaceFormat::SliceControlData) {
            sliceControl = buffer.data;
        } else if (buffer.kind == SurfaceFormat::BitStreamData) {
            if (bitstream.data()) {
                if (const Status status = TakeBitstream(bitstream, {}); status != Status::Ok) return status;
            }
            bitstream = buffer.data;
        }
        if (!bitstream.data() || !sliceControl.data()) continue;
        if (const Status status = TakeBitstream(bitstream, sliceControl); status != Status::Ok) return status;
        bitstream = sliceControl = {};
    }
    return bitstream.data() ? TakeBitstream(bitstream, {}) : Status::Ok;
}

/// Has the codec find the slices in a bitstream buffer, and copies them, or those before an invalid one.
Status VldDecoderBase::TakeBitstream(std::span<const std::byte> bitstream,
                                     std::span<const std::byte> sliceControl) {
    chunks_.clear();
    const Status processed = ProcessBitstream(bitstream, sliceControl);
    const Status copied = CopyChunks();
    if (processed == Status::Ok) return copied;
    TraceFailure(TraceCategory::Decoding);
    return processed;
}

/// Appends the slices that `sliceControl` lists. Codecs with another form of slice control override this.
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

/// Copies all chunks that the codec has appended into the staging memory or, if there is none, into a GPU
/// buffer with space for the picture's whole bitstream so far.
Status VldDecoderBase::CopyChunks() {
    uint64_t bytes = bitstreamBytes_;
    for (const auto& chunk : chunks_) bytes += chunk.size();
    if (chunks_.empty()) return Status::Ok;
    if (!staging_.empty()) {
        if (bytes > staging_.size()) return Status::Failed;
    } else if (const Status status = OpenBitstream(bytes); status != Status::Ok) {
        return status;
    }
    for (const auto& chunk : chunks_) {
        if (const Status status = CopyChunk(chunk); status != Status::Ok) return status;
    }
    bitstreamReceived_ = true;
    return Status::Ok;
}

/// Appends a chunk. A setting reverses the bytes of each 32-bit word, except for up to three at the end.
Status VldDecoderBase::CopyChunk(std::span<const std::byte> chunk) {
    if (!environment_.caps.SwapsBitstreamBytes()) return Store(chunk);
    std::array<std::byte, 4096> swapped;
    while (!chunk.empty()) {
        const auto part = chunk.first(std::min(chunk.size(), swapped.size()));
        std::ranges::copy(part, swapped.begin());
        for (size_t i = 0; i + 4 <= part.size(); i += 4) {
            std::reverse(swapped.begin() + i, swapped.begin() + i + 4);
        }
        if (const Status status = Store(std::span(swapped).first(part.size())); status != Status::Ok) {
            return status;
        }
        chunk = chunk.subspan(part.size());
    }
    return Status::Ok;
}

/// Appends `data` to the staging memory, or right to the GPU buffer if there is none.
Status VldDecoderBase::Store(std::span<const std::byte> data) {
    if (!staging_.empty()) {
        std::ranges::copy(data, staging_.begin() + bitstreamBytes_);
    } else if (const Status status = bitstream_->Append(data); status != Status::Ok) {
        return status;
    }
    bitstreamBytes_ += static_cast<uint32_t>(data.size());
    return Status::Ok;
}

/// Gets a GPU buffer with space for a picture's whole bitstream, which has `bytes`, and for its padding.
Status VldDecoderBase::OpenBitstream(uint64_t bytes) {
    return bitstream_.Reserve(padBitstream_ ? AlignUp(bytes, kPaddingStep) : bytes);
}

/// Completes the bitstream in its GPU buffer: copies it there from the staging memory, if any, and pads it.
Status VldDecoderBase::FinishBitstream() {
    if (bitstreamBytes_ == 0 && environment_.caps.Has(DecodeFeature::RefusesEmptyBitstream)) {
        return Status::Failed;
    }
    if (!bitstream_) {  // so far, the data are only in the staging memory
        if (const Status status = OpenBitstream(bitstreamBytes_); status != Status::Ok) return status;
    }
    if (!staging_.empty()) {
        const Status status = bitstream_->Write(std::span(staging_).first(bitstreamBytes_));
        if (status != Status::Ok) return status;
    }
    return padBitstream_ ? bitstream_->PadTo(static_cast<uint32_t>(AlignUp(bitstreamBytes_, kPaddingStep)))
                         : Status::Ok;
}

/// Whether the target has memory for all that the engine will write: a picture in its coded size, or in the
/// size that it is scaled to. The message has eight integer bits for the ratio, so that must be below 256.
bool VldDecoderBase::FitsInto(const VideoSurface& output) const {
    constexpr uint32_t kRatioLimit = 256;
    const uint32_t width = scaledOutput_ ? outputWidth_ : Picture().width;
    const uint32_t height = scaledOutput_ ? outputHeight_ : Picture().height;
    if (scaledOutput_ &&
        (Picture().width / width >= kRatioLimit || Picture().height / height >= kRatioLimit)) {
        return false;
    }
    return width <= AlignUp(output.GetWidth(), kTargetStep) &&
           height <= AlignUp(output.GetHeight(), kTargetStep);
}

/// Whether the engine's memory is large enough for the references of the present picture. It may not be if
/// the setting `HWWim_DisableMemSizeChange` has prevented the reset for a stream that grew. That holds for
/// internal targets, too: the engine's stream was still opened for smaller pictures.
bool VldDecoderBase::HasRoomForReferences() const {
    return (UsesInternalTargets() || references_.buffer) && GetReferenceMemorySize() <= referenceBytes_;
}

/// Completes the bitstream and the message of a picture that the engine will decode into `output`.
Status VldDecoderBase::EndPicture(VideoSurface& output) {
    if (!IsInitialized()) return Status::Failed;
    if (!parametersReceived_ || !bitstreamReceived_ || awaitsMatrices_) return kPictureIncomplete;
    if (!FitsInto(output) || !HasRoomForReferences()) return Refuse();
    if (const Status status = FinishBitstream(); status != Status::Ok) return status;

    WriteMessageFields(output);
    if (scaledOutput_) {
        const Status status = WriteScaledTargetDescription(environment_, output, *message_);
        if (status != Status::Ok) return status;
    } else {
        WriteTargetDescription(output);
    }
    if (UsesInternalTargets()) {
        if (const Status status = WriteReferenceSurfaces(); status != Status::Ok) return status;
    }
    if (const Status status = FinalizeMessage(); status != Status::Ok) return status;
    if (const Status status = HandOver(output); status != Status::Ok) return status;
    messageReady_ = true;
    ConfirmStream();
    return Status::Ok;
}

/// Finds one of the `InternalTargets`, which replace the reference buffer on some GPUs, for this picture.
/// Writes its address into the message, with those of the pictures that this one refers to.
Status VldDecoderBase::WriteReferenceSurfaces() {
    const uint64_t width = AlignUp(GetWidth(), targetGranularity_);
    const uint64_t height = AlignUp(GetHeight(), targetGranularity_);
    const Status status = internalTargets_.Prepare(Picture().references, static_cast<uint32_t>(width),
                                                   static_cast<uint32_t>(height), isProtected_);
    if (status != Status::Ok) return status;
    const InternalTargets::Record record = internalTargets_.Describe();
    message_->Place(DecodeMessage::Record::References, std::as_bytes(std::span(&record, 1)));
    return Status::Ok;
}

OutputDepth VldDecoderBase::ChooseOutputDepth(bool isTenBitDecoder) const {
    const bool isHighBitDepth = Picture().references.isHighBitDepth;
    if (NarrowsSamples()) return isHighBitDepth ? kConvertedDepth : OutputDepth{};
    return isTenBitDecoder || isHighBitDepth ? kCodedDepth : OutputDepth{};
}

/// Writes the fields of the message that all codecs have.
void VldDecoderBase::WriteMessageFields(VideoSurface& output) {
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
    // Only engines that need sizes in multiples of 256 get the size of the work memory.
    const bool sendsWorkBytes = work_.buffer && caps.Has(DecodeFeature::SizesTo256);
    message.Set(Field::WorkBytes, sendsWorkBytes ? GetBufferBytes(*work_.buffer) : 0);
    message.Set(Field::AuxBytes, auxBuffer_ ? kAuxBytes : 0);
    message.Set(Field::TargetBytes, IsTwoPlane420(output.GetFormat()) ? GetPlaneBytes(output) : 0);
    message.Set(Field::EngineMark, caps.Has(DecodeFeature::EngineMark));
    WriteScalerFields(output);
}

/// Returns the size of the part of the coded picture that the engine scales to the requested output size.
///
/// Coded pictures are filled up to whole blocks: 1088 rows for 1080. If the application has created the
/// decoder for 1080 rows, and wants 540, the engine should scale 1080 rows to 540. It then writes four more
/// rows for the other eight. If the target has no memory for these, all 1088 rows are scaled to 540 instead.
ScalerCoefficients::Size VldDecoderBase::GetScaledSource(const VideoSurface& output) const {
    const auto chooseSide = [](uint32_t coded, uint32_t created, uint64_t scaled, uint32_t target) {
        const bool hasPadding = created <= coded && coded <= AlignUp(created, kTargetStep);
        const bool fits = hasPadding && DivideUp(coded * scaled, created) <= AlignUp(target, kTargetStep);
        return fits ? created : coded;
    };
    return {chooseSide(Picture().width, createdSize_.width, outputWidth_, output.GetWidth()),
            chooseSide(Picture().height, createdSize_.height, outputHeight_, output.GetHeight())};
}

/// Tells the engine how to scale the picture, and updates the filters. Without scaling, all fields are 0.
void VldDecoderBase::WriteScalerFields(const VideoSurface& output) {
    using Field = DecodeMessage::Field;
    constexpr uint32_t kOne = 1 << 12;  // 1 with 12 fractional bits
    std::array<uint32_t, 17> phases{};
    std::array<uint32_t, 4> ratios{};
    uint32_t rows = 0;
    if (scaledOutput_) {
        const ScalerCoefficients::Size source = GetScaledSource(output), scaled{outputWidth_, outputHeight_};
        // A stream may have become smaller than its output. Filters can't enlarge, so use a ratio of 1.
        if (coefficients_)
            coefficients_->Build(
                {std::max(source.width, scaled.width), std::max(source.height, scaled.height)}, scaled);
        // The engine expects these values for any size.
        phases = {1, 0, 0, 0, kOne, 0, 0, 0, kOne, 0, 0, 0, kOne, 0, 0, 0, kOne};
        rows = static_cast<uint32_t>(DivideUp(Picture().height, 16) * kOne);  // of macroblocks
        ratios = GetScalerRatios(source, scaled);
    }
    const uint32_t isOn = scaledOutput_;
    message_->Set(Field::ScalerOn, {isOn, isOn});
    message_->Set(Field::ScalerPhases, phases);
    message_->Set(Field::ScalerRows, rows);
    message_->Set(Field::ScalerRatios, ratios);
}

/// Writes the remaining buffers, closes all for the engine, and queues the picture for the engine's report.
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

/// Lists the picture's message, and all buffers that the engine needs with it.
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
