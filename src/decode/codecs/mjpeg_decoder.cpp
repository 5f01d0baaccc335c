#include "decode/codecs/mjpeg_decoder.h"

#include <algorithm>

#include "decode/codecs/decoder_factory.h"
#include "decode/decode_caps.h"
#include "decode/decode_output_converter.h"
#include "gpu/decode_stream_info.h"
#include "gpu/video_surface.h"
#include "mmd/mjpeg_records.h"
#include "services/bytes.h"
#include "services/trace.h"

namespace mmd {
namespace {

/// Nothing for a sampling that the engine doesn't know.
std::optional<SurfaceFormat> ChooseOutputFormat(const JpegFrame& frame) {
    const auto [luma, blue, red] = frame.sampling;
    if (blue != red) return {};
    switch (luma << 8 | blue) {
        case 0x2211:
            return SurfaceFormat::NV12;
        case 0x2111:
        case 0x1211:
        case 0x2212:
        case 0x2221:
        case 0x4111:
            return SurfaceFormat::YUY2;
        default:
            return {};
    }
}

/// The engine finds the lines of a field only where rows lie one after the other.
bool HasPlainFields(const VideoSurface& target) {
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
    bitstreamSizes_.maximum = std::max(7'077'888u, environment.caps.GetBitstreamSize());
    reportsStatus_ = false;
    shortTargetDescription_ = environment.caps.Has(DecodeFeature::ShortTargetDescription);
}

std::unique_ptr<DecodeMessage> MjpegDecoder::CreateMessage() const {
    using enum DecodeMessage::Record;
    return MakeMessage(codec_, {Picture, None, Stream, Output});
}

uint64_t MjpegDecoder::GetReferenceMemorySize() const { return 30 << 20; }

bool MjpegDecoder::NeedsIntermediateOutput(const VideoSurface* renderTarget) {
    outputConversionMode_ = OutputConversion::None;
    if (!outputFormat_ || !renderTarget) return false;
    const SurfaceFormat wanted = renderTarget->GetFormat();
    if (outputFormat_ == SurfaceFormat::YUY2 && IsNv12Layout(wanted)) {
        outputConversionMode_ = OutputConversion::Scaler;
    } else if (wanted == SurfaceFormat::YUY2 &&
               (outputFormat_ == SurfaceFormat::NV12 || !HasPlainFields(*renderTarget))) {
        outputConversionMode_ = OutputConversion::Format;
    } else if (outputFormat_ == SurfaceFormat::NV12 && lines_ != PlaneRole::Frame &&
               !HasPlainFields(*renderTarget)) {
        outputConversionMode_ = OutputConversion::Lines;
    }
    return outputConversionMode_ != OutputConversion::None;
}

void MjpegDecoder::FitOutput(VideoSurface& surface) const {
    if (outputConversionMode_ == OutputConversion::Lines) return;  // they are only copied
    const bool isPacked = outputFormat_ == SurfaceFormat::YUY2;
    // Downsampled chroma is the mean of two lines. With an even height, no line from below the picture
    // counts, and whole surfaces need only one program.
    if (isPacked && imageHeight_ % 2 == 0) return;
    const uint32_t width = imageWidth_ + imageWidth_ % 2;
    const uint32_t rows = isPacked ? imageHeight_ : imageHeight_ + imageHeight_ % 2;
    const uint32_t height = lines_ == PlaneRole::Frame ? rows : 2 * rows;
    surface.FitPicture(std::min(width, surface.GetWidth()), std::min(height, surface.GetHeight()));
}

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
                        .engineOption = lines_ != PlaneRole::Frame};
}

Status MjpegDecoder::ProcessBitstream(std::span<const std::byte> bitstream,
                                      std::span<const std::byte> /*sliceControl*/) {
    const std::optional<JpegHeaders> headers = JpegHeaders::Read(bitstream);
    if (bitstream.empty() || !headers) return Status::Failed;
    if (!headers->frame.empty()) {
        // The engine would decode the image that came before.
        if (bitstreamBytes_ != 0) return Status::Failed;
        if (const Status status = TakeFrame(headers->frame); status != Status::Ok) return status;
    }
    if (!headers->hasScan) return TakeTables(*headers);
    if (!headers->image.data()) return Status::Failed;

    const bool hasHuffmanTables = headers->IsInImage(headers->huffmanTables.All());
    const bool hasQuantizationTables = headers->IsInImage(headers->quantizationTables.All());
    AppendBitstream(kJpegStart);
    if (hasHuffmanTables && hasQuantizationTables) {
        huffmanTables_.Clear();
        quantizationTables_.Clear();
    } else if (!hasHuffmanTables) {
        const std::span<const std::byte> tables = huffmanTables_.Bytes();
        AppendBitstream(tables.empty() ? GetUsualHuffmanTables() : tables);
    }
    if (!hasQuantizationTables) AppendBitstream(quantizationTables_.Bytes());
    AppendBitstream(headers->image);
    return Status::Ok;
}

Status MjpegDecoder::TakeFrame(JpegSegment header) {
    const std::optional<JpegFrame> frame = JpegFrame::Read(header);
    const std::optional<SurfaceFormat> format = frame ? ChooseOutputFormat(*frame) : std::nullopt;
    if (!format) {
        TracePoint(TraceCategory::JpegDecoding);  // grey, or not sampled as the engine wants it
        return Status::Failed;
    }
    outputFormat_ = format;
    imageWidth_ = frame->width;
    imageHeight_ = frame->height;
    return Status::Ok;
}

/// The stream has sent them apart from its images.
Status MjpegDecoder::TakeTables(const JpegHeaders& headers) {
    const auto huffmanTables = headers.huffmanTables.All();
    const auto quantizationTables = headers.quantizationTables.All();
    if (!Tables::Fit(huffmanTables) || !Tables::Fit(quantizationTables)) return Status::Failed;
    huffmanTables_.Assign(huffmanTables);
    quantizationTables_.Assign(quantizationTables);
    return Status::Ok;
}

void MjpegDecoder::WriteTargetDescription(VideoSurface& target) {
    using Field = DecodeMessage::Field;
    if (lines_ == PlaneRole::Frame && outputFormat_ != SurfaceFormat::YUY2) {
        VldDecoderBase::WriteTargetDescription(target);
        return;
    }
    const SurfaceView* const view = target.GetPlane(lines_);
    const HwSurface* const plane = view ? view->GetPlaneResource(0) : nullptr;
    const HwSurface* const chroma = view ? view->GetPlaneResource(1) : nullptr;
    for (const Field field :
         {Field::ChromaPitch, Field::TileMode, Field::TileInfo, Field::TiledMark, Field::StackedMark,
          Field::LumaTiling, Field::ChromaTiling, Field::WholeLumaOffset, Field::WholeChromaOffset}) {
        message_->Set(field, 0);
    }
    if (plane && chroma) {
        message_->Set(Field::LumaPitch, plane->pitch);
        message_->Set(Field::ChromaPitch, chroma->pitch);
        message_->Set(Field::LumaOffset, static_cast<uint32_t>(plane->offset));
        message_->Set(Field::ChromaOffset, static_cast<uint32_t>(chroma->offset));
        return;
    }
    // Packed pixels have two bytes each.
    const uint32_t pitch = plane ? plane->GetPitchInFormat(HwFormat::R8G8) : 0;
    // A field's pitch is that of two lines, so its count of pixels is the bytes of one line.
    const uint32_t start = lines_ == PlaneRole::BottomField ? pitch : 0;
    message_->Set(Field::LumaPitch, pitch);
    message_->Set(Field::LumaOffset, start);
    message_->Set(Field::ChromaOffset, start);
}

Status MjpegDecoder::FinalizeMessage() {
    constexpr uint32_t kWidthStep = 16, kHeightStep = 32;
    const uint32_t pitch = AlignUp(Picture().width, kWidthStep),
                   rows = AlignUp(Picture().height, kHeightStep);
    // The engine goes by the image, which must not be larger than what the application made room for. A field
    // has every other line of the target.
    const uint32_t targetRows = AlignUp(outputSurface_->GetHeight(), kHeightStep);
    const uint32_t room = lines_ == PlaneRole::Frame ? rows : std::min(rows, targetRows / 2);
    if (imageWidth_ > AlignUp(Picture().width, kHeightStep) || imageHeight_ > room) return Status::Failed;
    message_->Set(DecodeMessage::Field::Pitch, pitch);
    message_->Set(DecodeMessage::Field::AlignedHeight, rows);
    return Status::Ok;
}

}  // namespace mmd
