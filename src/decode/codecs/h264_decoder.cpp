#include "decode/codecs/h264_decoder.h"

#include <algorithm>

#include "decode/codecs/decoder_factory.h"
#include "module/device_services.h"
#include "services/bytes.h"
#include "services/settings.h"
#include "services/trace.h"

// The decode engine needs memory for a stream's references. Most of this file finds out how much: that
// depends on the size of frames, on their number (by the level, until the stream says it), and on the views.

namespace mmd {
namespace {

constexpr uint32_t kLevel30 = 30, kLevel41 = 41, kLevel51 = 51;  // 3.0, 4.1, 5.1
constexpr uint32_t kSamplesOfMacroblock = 384;                   // 4:2:0
constexpr uint32_t kMostFrames = 16;                             // that a picture may refer to

/// Returns the size of the largest DPB that the standard allows at a level, in bytes (MaxDpbMbs * 384), or 0
/// for levels that don't exist or are above 5.2. `level` is ten times the number.
constexpr uint32_t GetMaxDpbBytes(uint32_t level) {
    // Levels 1.0 to 1.3, then 2.0 to 2.2 and so on.
    constexpr uint32_t kBytes[][4] = {
        {152'064, 345'600, 912'384, 912'384}, {912'384, 1'824'768, 3'110'400},
        {3'110'400, 6'912'000, 7'864'320},    {12'582'912, 12'582'912, 13'369'344},
        {42'393'600, 70'778'880, 70'778'880},
    };
    const uint32_t row = level / 10 - 1, column = level % 10;
    return row < std::size(kBytes) && column < std::size(kBytes[0]) ? kBytes[row][column] : 0;
}

/// The largest pictures of the two generations of the engine. Larger ones are logged, but tried.
constexpr H264FrameSize kFirstLimit{1920, 1088}, kSecondLimit{4096, 4096};

/// Whether a slice, which isn't empty, begins with a start code: two or more zeros and a 1.
bool BeginsWithStartCode(std::span<const std::byte> slice) {
    const auto isZero = [](std::byte value) { return value == std::byte{}; };
    const auto first = std::ranges::find_if_not(slice.first(slice.size() - 1), isZero);
    return first - slice.begin() >= 2 && *first == std::byte{1};
}

EngineCodec ChooseEngine(const DecodeCaps& caps) {
    return caps.HasCodec(CodecFlag::NewH264Engine) ? EngineCodec::NewH264 : EngineCodec::H264;
}

}  // namespace

std::unique_ptr<DecoderBase> CreateH264Decoder(const DecodeEnvironment& environment,
                                               const DecodeStreamInfo& info) {
    using enum H264Decoder::Views;
    const H264Decoder::Views views = info.codec == CodecFlag::H264Stereo ? Stereo
                                     : info.codec == CodecFlag::H264View ? Private
                                                                         : None;
    return std::make_unique<H264Decoder>(environment, views, info.width, info.height);
}

H264Decoder::H264Decoder(const DecodeEnvironment& environment, Views views, uint32_t width, uint32_t height)
    : VldDecoderBase(environment, ChooseEngine(environment.caps), width, height),
      views_(views),
      hasFixedMemory_(SettingsOf(environment.device).IsOn(Setting::HWWim_DisableMemSizeChange)) {
    awaitsMatrices_ = true;
    if (!IsNewEngine()) return;
    constexpr uint32_t kHostFlag = 0x8000;  // only the host knows what it means
    referenceFlags_ = kHostFlag;
    AddPictureBuffer(DecodeBuffer::Matrices, std::as_bytes(std::span(&record_.scalingLists, 1)));
    AddScalerCoefficients();
}

/// Where each reference is a surface of its own (`ArrayOfTextures`), the message lists their addresses.
std::unique_ptr<DecodeMessage> H264Decoder::CreateMessage() const {
    using enum DecodeMessage::Record;
    const bool listsReferences = IsNewEngine() && environment_.caps.Has(DecodeFeature::ArrayOfTextures);
    return listsReferences ? MakeMessage(codec_, {Picture, H264, Stream, Output, References})
                           : MakeMessage(codec_, {Picture, H264, Stream, Output});
}

/// Makes all buffers. Only the first picture tells how many references the stream has. Until then, the engine
/// gets memory for as many as a level allows: level 5.1 with `Level51::ForLargePictures`, else level 4.1.
Status H264Decoder::AllocateCodecBuffers() {
    ChooseBitstreamSizes();
    level51Mode_ = hasFixedMemory_ ? Level51::Never : Level51{environment_.caps.GetH264Level51Mode()};
    const bool assumesLevel51 = level51Mode_ == Level51::ForLargePictures;
    SetMostFrames(assumesLevel51 ? kLevel51 : kLevel41);
    const Status status = VldDecoderBase::AllocateCodecBuffers();
    if (status == Status::Ok || IsNewEngine() || !assumesLevel51) return status;
    // There may be too little memory for level 5.1, so try 4.1, but only for the older engine.
    level51Mode_ = Level51::Never;
    SetMostFrames(kLevel41);
    return VldDecoderBase::AllocateCodecBuffers();
}

/// Chooses the sizes of the bitstream buffers by the size of the stream's pictures.
void H264Decoder::ChooseBitstreamSizes() {
    constexpr uint64_t kStandardDefinition = 768 * 576, kFullHd = 1920 * 1088, kLargest = 4096 * 4096;
    const uint64_t pixels = uint64_t{GetWidth()} * GetHeight();
    const bool mayBeSmall = !SettingsOf(environment_.device).IsOn(Setting::HWWim_UseHDBufferSizeForSD);
    if (mayBeSmall && pixels <= kStandardDefinition) {
        bitstreamSizes_ = {.maximum = 665'600, .base = 30'720, .step = 30'720};
        return;
    }
    // Pictures above the newer engine's limit get smaller buffers again.
    const bool isLarge = IsNewEngine() && pixels > kFullHd && pixels <= kLargest;
    const uint32_t maximum = isLarge ? 7'077'888 : 3'686'400;  // enough for Full HD without compression
    bitstreamSizes_ = {.maximum = maximum, .base = 512'000, .step = 51'200};
}

/// Computes how many reference frames a stream of this size may have at a level, in all of its views.
void H264Decoder::SetMostFrames(uint32_t level) {
    const uint64_t frameBytes = std::max<uint64_t>(CountMacroblocks(), 1) * kSamplesOfMacroblock;
    const uint64_t frames = uint64_t{ViewCount()} * GetMaxDpbBytes(level) / frameBytes;
    mostFrames_ = static_cast<uint32_t>(std::min<uint64_t>(frames, kMostFrames));
}

/// Returns the number of reference frames, in all views, that the engine gets memory for.
uint32_t H264Decoder::CountReferenceFrames() const {
    const std::optional<uint32_t> references = Stream().references;
    // `mostFrames_` is for all views, the stream's number for one.
    return references && !hasFixedMemory_ ? *references * ViewCount() : mostFrames_;
}

uint64_t H264Decoder::CountMacroblocks() const {
    return H264FrameSize{GetWidth(), GetHeight()}.CountMacroblocks();
}

/// Returns the bytes for all reference frames and for the present one of each view. Includes the engine's
/// work memory, 192 bytes per macroblock of each frame, unless the newer engine has a separate buffer for it.
uint64_t H264Decoder::GetReferenceMemorySize() const {
    const uint64_t macroblocks = CountMacroblocks();
    const uint64_t frames = CountReferenceFrames() + ViewCount();
    if (!IsNewEngine()) {
        // The older engine also needs 32 bytes per macroblock, once for all frames.
        const uint64_t sampleBytes = AlignUp(macroblocks * kSamplesOfMacroblock, 1024);
        return (macroblocks * 192 + sampleBytes) * frames + AlignUp(macroblocks * 32, 64);
    }
    const uint64_t frameBytes = AlignUp(GetWidth(), targetGranularity_) * AlignUp(GetHeight(), 16) * 3 / 2;
    const bool hasWorkBuffer = environment_.caps.Has(DecodeFeature::SeparateWorkBuffer);
    return frames * AlignUp(frameBytes, 1024) + (hasWorkBuffer ? 0 : GetWorkBytes());
}

/// Returns the size of the newer engine's work memory.
uint64_t H264Decoder::GetWorkBytes() const {
    return AlignUp(CountMacroblocks() * 192, 256) * (CountReferenceFrames() + ViewCount());
}

uint64_t H264Decoder::GetWorkBufferSize() const {
    const bool hasWorkBuffer = IsNewEngine() && environment_.caps.Has(DecodeFeature::SeparateWorkBuffer);
    return hasWorkBuffer ? GetWorkBytes() : 0;
}

/// If the application names the profile, references lie in the engine's memory on all GPUs.
bool H264Decoder::UsesInternalTargets() const {
    return VldDecoderBase::UsesInternalTargets() && !Stream().hasReferenceBuffer;
}

/// Takes scaling lists and, with `Views::Private`, the record that describes the views. Applications send the
/// latter as macroblock data, because there is no buffer kind for it.
Status H264Decoder::ProcessCodecBuffer(const HostBuffer& buffer) {
    if (buffer.kind == SurfaceFormat::InverseQuantizationData && ReadRecord(buffer.data, matrices_)) {
        awaitsMatrices_ = false;
        return Status::Ok;
    }
    const bool hasViews = buffer.kind == SurfaceFormat::MacroBlockData && views_ == Views::Private;
    return hasViews && ReadRecord(buffer.data, record_.views) ? Status::Ok : Status::Failed;
}

/// Fills the engine's record. Returns nothing for invalid parameters, or for views that it can't decode.
std::optional<CodedPicture> H264Decoder::ReadParameters(std::span<const std::byte> data) {
    // In stereo streams, the last field is replaced by `HostH264Views`, which is longer.
    constexpr size_t kViewsOffset = offsetof(HostH264Parameters, sliceGroupMap);
    const bool isStereo = views_ == Views::Stereo;
    HostH264Parameters parameters;
    if (data.size() != (isStereo ? kViewsOffset + sizeof(HostH264Views) : sizeof parameters)) return {};
    ReadRecord(data, parameters);
    if (parameters.referenceFrames > kMostFrames) return {};
    // Applications that know this library can name a profile (by an index) and a level.
    constexpr uint32_t kProfileWithViews = 3;
    const bool namesViews = parameters.options.hasProfile && parameters.profile.index == kProfileWithViews;
    if (namesViews && views_ == Views::None) return {};
    if (isStereo && !ReadViews(data.subspan(kViewsOffset))) return {};
    // The parameters are valid: fill the engine's record.
    const H264FrameSize size = ReadSize(parameters);
    FillPictureRecord(parameters, record_);
    record_.level = ChooseLevel(parameters, size);
    constexpr uint16_t kZigZagBits = 0xF;  // the application sets any of these
    hasZigZagLists_ = parameters.zigZagLists & kZigZagBits;
    return Describe(parameters, size);
}

/// Describes a picture for the base class. `size` is that of its frame.
CodedPicture H264Decoder::Describe(const HostH264Parameters& parameters, H264FrameSize size) const {
    const bool hasProfile = parameters.options.hasProfile;
    const HostH264Status status{.feedbackNumber = parameters.feedbackNumber,
                                .picture = parameters.picture,
                                .fieldPicture = static_cast<uint8_t>(parameters.flags.fieldPicture)};
    CodedPicture picture{
        .stream = {.width = size.width,
                   .height = size.height,
                   .references = parameters.referenceFrames,
                   // Only matters where it changes the place of references: see `UsesInternalTargets`.
                   .hasReferenceBuffer = hasProfile && message_->Has(DecodeMessage::Record::References)},
        .width = size.width,
        .height = size.height,
        .engineOption = hasProfile && parameters.options.forEngine,  // only the engine knows its meaning
        .hasFields = !parameters.flags.frameMbsOnly,
        .status = PictureStatus::Of(parameters.feedbackNumber, status),
        .references = {.index = parameters.picture.index},
    };
    std::ranges::transform(parameters.references, picture.references.references.begin(),
                           [](HostPicture reference) { return reference.index; });
    return picture;
}

/// Reads the views of a stereo stream into the engine's record. Returns false if they are invalid.
bool H264Decoder::ReadViews(std::span<const std::byte> data) {
    HostH264Views views;
    ReadRecord(data, views);
    const std::optional<H264ViewRecord> described = DescribeViews(views);
    if (described) record_.views = *described;
    return described.has_value();
}

/// Returns the size of the picture's frame. Logs one that is too large for the engine, but lets it try.
H264FrameSize H264Decoder::ReadSize(const HostH264Parameters& parameters) const {
    const H264FrameSize limit = IsNewEngine() ? kSecondLimit : kFirstLimit;
    // `GetFrameSize` needs the target's rows. They say nothing if the engine scales the picture into it.
    const bool isLimited = outputSurface_ && !scaledOutput_;
    const uint64_t mostRows = isLimited ? AlignUp(outputSurface_->GetHeight(), kTargetStep) : UINT32_MAX;
    const H264FrameSize size = GetFrameSize(parameters, {GetWidth(), GetHeight()}, mostRows);
    if (size.width > limit.width || size.height > limit.height) TraceFailure(TraceCategory::Decoding);
    return size;
}

/// Returns the level that the engine should assume: the one that the application names (up to 4.1 with
/// `Level51::Never`), or else 3.0 for small frames, and 4.1 or 5.1 (`ForLargePictures`) for others.
uint32_t H264Decoder::ChooseLevel(const HostH264Parameters& parameters, H264FrameSize size) const {
    if (parameters.options.hasProfile) {
        const uint32_t level = parameters.profile.level;
        if (GetMaxDpbBytes(level) == 0) TraceFailure(TraceCategory::Decoding);
        return level51Mode_ == Level51::Never ? std::min(level, kLevel41) : level;
    }
    constexpr uint64_t kMostMacroblocksOfLevel30 = 1620;
    const uint32_t largest = level51Mode_ == Level51::ForLargePictures ? kLevel51 : kLevel41;
    return size.CountMacroblocks() <= kMostMacroblocksOfLevel30 ? kLevel30 : largest;
}

/// Appends the slices that `sliceControl` lists, with the start codes that some applications leave out.
Status H264Decoder::ProcessBitstream(std::span<const std::byte> bitstream,
                                     std::span<const std::byte> sliceControl) {
    static constexpr std::array kStartCode{std::byte{0}, std::byte{0}, std::byte{1}};
    HostShortSlice slice;
    for (; ReadRecord(sliceControl, slice); sliceControl = sliceControl.subspan(sizeof slice)) {
        const uint32_t location = slice.location, bytes = slice.bytes;
        if (uint64_t{location} + bytes > bitstream.size()) return Status::Failed;
        const std::span<const std::byte> data = bitstream.subspan(location, bytes);
        if (slice.HasStart() && data.size() > kStartCode.size() && !BeginsWithStartCode(data)) {
            AppendBitstream(kStartCode);
        }
        AppendBitstream(data);
    }
    return Status::Ok;
}

Status H264Decoder::FinalizeMessage() {
    record_.scalingLists = SortScalingLists(matrices_, hasZigZagLists_);
    if (!UsesInternalTargets()) {
        // The engine must not use more frames than it has memory for.
        record_.referenceFrames =
            static_cast<uint8_t>(std::min(uint32_t{record_.referenceFrames}, CountReferenceFrames()));
    }
    message_->Set(DecodeMessage::Field::ExplicitProfile, record_.sequenceFlags.hasProfile);
    message_->Place(DecodeMessage::Record::H264, std::as_bytes(std::span(&record_, 1)));
    return Status::Ok;
}

}  // namespace mmd
