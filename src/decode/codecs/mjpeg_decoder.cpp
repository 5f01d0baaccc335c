#include "decode/codecs/mjpeg_decoder.h"

#include <algorithm>

#include "decode/codecs/decoder_factory.h"
#include "decode/decode_caps.h"
#include "decode/decode_output_converter.h"
#include "gpu/video_surface.h"
#include "mmd/mjpeg_records.h"
#include "services/bytes.h"
#include "services/trace.h"

namespace mmd {
namespace {

/// Returns the format in which the engine writes an image, or nothing if it can't decode the subsampling.
std::optional<SurfaceFormat> ChooseOutputFormat(const JpegFrame& frame) {
    const auto [luma, cb, cr] = frame.sampling;
    if (cb != cr) return {};
    // Hexadecimal digits: horizontal and vertical sampling factor of luma, then those of chroma.
    switch (luma << 8 | cb) {
        case 0x2211:  // 4:2:0
            return SurfaceFormat::NV12;
        case 0x2111:  // 4:2:2
        case 0x1211:  // 4:4:0
        case 0x2212:  // 4:2:2 as 0x2111, with both vertical factors doubled
        case 0x2221:  // 4:4:0 as 0x1211, with both horizontal factors doubled
        case 0x4111:  // 4:1:1
            return SurfaceFormat::YUY2;
        default: return {};
    }
}

/// Whether the target isn't tiled. The engine writes YUY2 and single NV12 fields only into such memory.
bool IsLinear(const VideoSurface& target) {
    const HwSurface* const plane = target.MainPlane();
    return plane && target.GetFormat() != SurfaceFormat::NV12Tiled && plane->IsLinear();
}

}  // namespace

std::unique_ptr<DecoderBase> CreateMjpegDecoder(const DecodeEnvironment& environment,
                                                const DecodeStreamInfo& info) {
    return std::make_unique<MjpegDecoder>(environment, info.width, info.height);
}

bool MjpegDecoder::Tables::Fit(std::span<const JpegSegment> segments) {
    size_t bytes = 0;
    for (const JpegSegment segment : segments) bytes += segment.size();
    return bytes <= kMostBytes;
}

void MjpegDecoder::Tables::Assign(std::span<const JpegSegment> segments) {
    auto end = data_.begin();
    for (const JpegSegment segment : segments) end = std::ranges::copy(segment, end).out;
    bytes_ = static_cast<size_t>(end - data_.begin());
}

MjpegDecoder::MjpegDecoder(const DecodeEnvironment& environment, uint32_t width, uint32_t height)
    : VldDecoderBase(environment, EngineCodec::MotionJpeg, width, height) {
    // At least as large as the buffers that applications are told to make.
    bitstreamSizes_.maximum = std::max(7'077'888u, environment.caps.GetBitstreamSize());
    reportsStatus_ = false;
    shortTargetDescription_ = environment.caps.Has(DecodeFeature::ShortTargetDescription);
}

/// Newer engines get a short message without these records, which only decide how large its buffer is.
std::unique_ptr<DecodeMessage> MjpegDecoder::CreateMessage() const {
    using enum DecodeMessage::Record;
    return MakeMessage(codec_, {Picture, None, Stream, Output});
}

/// Images refer to no others, but the engine gets memory for references with every codec.
uint64_t MjpegDecoder::GetReferenceMemorySize() const { return 30 << 20; }

/// Chooses how to convert the engine's output for the target, and returns whether that is needed at all:
///
/// | engine writes | target             | conversion                             |
/// |---------------|--------------------|----------------------------------------|
/// | YUY2          | any layout of NV12 | `ToNv12`                               |
/// | NV12          | YUY2               | `ToYuy2`                               |
/// | YUY2          | YUY2 in tiles      | `ToYuy2`, which here only copies       |
/// | NV12, a field | NV12 in tiles      | `CopyField`, which copies its lines    |
bool MjpegDecoder::NeedsIntermediateOutput(const VideoSurface* renderTarget) {
    outputConversionMode_ = OutputConversion::None;
    if (!outputFormat_ || !renderTarget) return false;
    const SurfaceFormat wanted = renderTarget->GetFormat();
    if (outputFormat_ == SurfaceFormat::YUY2 && IsNv12Layout(wanted)) {
        outputConversionMode_ = OutputConversion::ToNv12;
    } else if (wanted == SurfaceFormat::YUY2 &&
               (outputFormat_ == SurfaceFormat::NV12 || !IsLinear(*renderTarget))) {
        outputConversionMode_ = OutputConversion::ToYuy2;
    } else if (outputFormat_ == SurfaceFormat::NV12 && lines_ != PlaneRole::Frame &&
               !IsLinear(*renderTarget)) {
        outputConversionMode_ = OutputConversion::CopyField;
    }
    return outputConversionMode_ != OutputConversion::None;
}

/// Crops `surface` to the image if a conversion would filter in samples that the engine hasn't written.
void MjpegDecoder::FitOutput(VideoSurface& surface) const {
    if (outputConversionMode_ == OutputConversion::CopyField) return;  // copies lines without filtering
    if (imageWidth_ == 0 || imageHeight_ == 0) return;  // a header may leave the height to a later marker
    const bool isPacked = outputFormat_ == SurfaceFormat::YUY2;
    // From YUY2 to NV12, chroma becomes the mean of two lines. If the height is even, both are always in the
    // image. Don't crop `surface` then: the conversion is faster, with one GPU program instead of two.
    if (isPacked && imageHeight_ % 2 == 0) return;
    const uint32_t width = imageWidth_ + imageWidth_ % 2;
    const uint32_t rows = isPacked ? imageHeight_ : imageHeight_ + imageHeight_ % 2;
    const uint32_t height = lines_ == PlaneRole::Frame ? rows : 2 * rows;
    surface.FitPicture(std::min(width, surface.GetWidth()), std::min(height, surface.GetHeight()));
}

/// Reads the picture's size, and whether it is a frame or one of its fields.
std::optional<CodedPicture> MjpegDecoder::ReadParameters(std::span<const std::byte> data) {
    HostMjpegParameters parameters;
    if (data.size() != sizeof parameters) return {};
    ReadRecord(data, parameters);
    lines_ = parameters.structure == HostMjpegParameters::kTopField      ? PlaneRole::TopField
             : parameters.structure == HostMjpegParameters::kBottomField ? PlaneRole::BottomField
                                                                         : PlaneRole::Frame;
    return CodedPicture{.stream = Stream(),
                        .width = parameters.widthMinus1 + 1u,
                        .height = parameters.heightMinus1 + 1u,
                        .engineOption = lines_ != PlaneRole::Frame};  // submitters don't use it
}

/// Appends an image, with the tables that it lacks. A buffer without a scan only has tables, which are kept
/// for later images. A frame header sets the output format.
Status MjpegDecoder::ProcessBitstream(std::span<const std::byte> bitstream,
                                      std::span<const std::byte> /*sliceControl*/) {
    const std::optional<JpegHeaders> headers = JpegHeaders::Read(bitstream);
    if (bitstream.empty() || !headers) return Status::Failed;
    if (!headers->frame.empty()) {
        // Refuse a second image for the same picture: the engine would decode the first.
        if (bitstreamBytes_ != 0) return Status::Failed;
        if (const Status status = TakeFrame(headers->frame); status != Status::Ok) return status;
    }
    if (!headers->hasScan) return TakeTables(*headers);
    if (!headers->image.data()) return Status::Failed;

    const bool hasHuffmanTables = headers->IsInImage(headers->huffmanTables.All());
    const bool hasQuantizationTables = headers->IsInImage(headers->quantizationTables.All());
    AppendBitstream(kJpegStart);
    // An image with both kinds of tables ends the use of those that were sent on their own before.
    if (hasHuffmanTables && hasQuantizationTables) {
        huffmanTables_.Clear();
        quantizationTables_.Clear();
    } else if (!hasHuffmanTables) {
        const std::span<const std::byte> tables = huffmanTables_.Bytes();
        AppendBitstream(tables.empty() ? GetStandardHuffmanTables() : tables);
    }
    if (!hasQuantizationTables) AppendBitstream(quantizationTables_.Bytes());
    AppendBitstream(headers->image);
    return Status::Ok;
}

/// Reads size and output format from an image's frame header.
Status MjpegDecoder::TakeFrame(JpegSegment header) {
    const std::optional<JpegFrame> frame = JpegFrame::Read(header);
    const std::optional<SurfaceFormat> format = frame ? ChooseOutputFormat(*frame) : std::nullopt;
    if (!format) {
        TraceFailure(TraceCategory::JpegDecoding);  // such as grey images, or those in 4:4:4
        return Status::Failed;
    }
    outputFormat_ = format;
    imageWidth_ = frame->width;
    imageHeight_ = frame->height;
    return Status::Ok;
}

/// Keeps the tables of a buffer without an image, for the images that follow.
Status MjpegDecoder::TakeTables(const JpegHeaders& headers) {
    const auto huffmanTables = headers.huffmanTables.All();
    const auto quantizationTables = headers.quantizationTables.All();
    if (!Tables::Fit(huffmanTables) || !Tables::Fit(quantizationTables)) return Status::Failed;
    huffmanTables_.Assign(huffmanTables);
    quantizationTables_.Assign(quantizationTables);
    return Status::Ok;
}

/// Tells the engine where to write. YUY2 and single fields have only pitches and offsets, as they are linear.
void MjpegDecoder::WriteTargetDescription(VideoSurface& target) {
    using Field = DecodeMessage::Field;
    if (lines_ == PlaneRole::Frame && outputFormat_ != SurfaceFormat::YUY2) {
        VldDecoderBase::WriteTargetDescription(target);
        return;
    }
    const SurfaceView* const view = target.GetPlane(lines_);
    const HwSurface* const plane = view ? view->GetPlaneResource(0) : nullptr;
    const HwSurface* const chroma = view ? view->GetPlaneResource(1) : nullptr;
    // Clear what an earlier frame may have left in the message. The fields that matter are set below.
    for (const Field field :
         {Field::ChromaPitch, Field::TileMode, Field::TileInfo, Field::TiledMark, Field::StackedMark,
          Field::LumaTiling, Field::ChromaTiling, Field::BottomLumaOffset, Field::BottomChromaOffset}) {
        message_->Set(field, 0);
    }
    if (plane && chroma) {  // a field of NV12
        message_->Set(Field::LumaPitch, plane->pitch);
        message_->Set(Field::ChromaPitch, chroma->pitch);
        message_->Set(Field::LumaOffset, static_cast<uint32_t>(plane->offset));
        message_->Set(Field::ChromaOffset, static_cast<uint32_t>(chroma->offset));
        return;
    }
    // YUY2 has two bytes per pixel, and the engine counts its pitch in pixels.
    const uint32_t pitch = plane ? plane->GetPitchInFormat(HwFormat::R8G8) : 0;
    // The bottom field begins one line after the top field. If a line has 200 bytes, a field's pitch is 400
    // bytes, or 200 pixels: so the pitch in pixels is also the bottom field's offset in bytes.
    const uint32_t start = lines_ == PlaneRole::BottomField ? pitch : 0;
    message_->Set(Field::LumaPitch, pitch);
    message_->Set(Field::LumaOffset, start);
    message_->Set(Field::ChromaOffset, start);
}

/// Writes the aligned size of the picture into the message. Fails if the image is larger than its target.
Status MjpegDecoder::FinalizeMessage() {
    constexpr uint32_t kWidthStep = 16, kHeightStep = 32;
    const uint32_t pitch = AlignUp(Picture().width, kWidthStep),
                   rows = AlignUp(Picture().height, kHeightStep);
    // `FitsInto` has checked the size that the application gives (`Picture`) against the target. But the
    // engine decodes the size that the image says, so check that, too. A field has half the target's rows.
    const uint32_t targetRows = AlignUp(outputSurface_->GetHeight(), kTargetStep);
    const uint32_t mostRows = lines_ == PlaneRole::Frame ? rows : std::min(rows, targetRows / 2);
    if (imageWidth_ > AlignUp(Picture().width, kTargetStep) || imageHeight_ > mostRows) return Status::Failed;
    message_->Set(DecodeMessage::Field::Pitch, pitch);
    message_->Set(DecodeMessage::Field::AlignedHeight, rows);
    return Status::Ok;
}

}  // namespace mmd
